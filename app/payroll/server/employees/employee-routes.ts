// Names, jobs and departments are for everybody in the company. All else is for those who run the payroll, and for the
// employee.
import { authorOf } from '../../../frame/server/audit.ts';
import { answerStoredFile } from '../../../frame/server/downloads.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { payrollRoles as roles, seesPay } from '../../../ledger/common/pay-readers.ts';
import {
  addContact,
  addDocument,
  changeContact,
  changePay,
  missingContact,
  missingDocument,
  readDocumentFile,
  removeContact,
  removeDocument,
} from './employee-files.ts';
import {
  archiveEmployee,
  changeEmployee,
  countEmployees,
  createEmployee,
  deleteEmployee,
  listEmployees,
  missingEmployee,
  readEmployee,
} from './employees.ts';

/**
 * These read the ids from the path, each with the message for its own kind of record. Where a
 * route needs two, the employee's is read first, so its refusal comes first.
 */
const employeeId = (call: CompanyCall) => pathId(call, missingEmployee);
const contactId = (call: CompanyCall) => pathId(call, missingContact, 'contactId');
const documentId = (call: CompanyCall) => pathId(call, missingDocument, 'docId');

/**
 * Routes with `roles` are for those who run the payroll. The three without it, the list, the count
 * and the single record, are open to the company, and the list and the record narrow their answer
 * through `seesPay`.
 */
export const employeeRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/employees',
    failure: 'Failed to fetch employees',
    // No one is turned away here; the role only decides how much of each employee the list
    // contains.
    handle: async ({ companyId, query, userRole }) => ({
      success: true,
      ...(await listEmployees(companyId, query, seesPay(userRole))),
    }),
  },
  {
    method: 'GET',
    path: '/api/employees/count',
    failure: 'Failed to get employee count',
    handle: async ({ companyId }) => ({ success: true, count: await countEmployees(companyId) }),
  },
  {
    method: 'GET',
    path: '/api/employees/:id',
    failure: 'Failed to fetch employee',
    handle: async (call) => {
      // Null stands for a reader who may see any employee. Others are passed on with their login
      // id, by which `readEmployee` can tell whether the record is their own.
      const reader = seesPay(call.userRole) ? null : call.user.id;
      return { success: true, ...(await readEmployee(call.companyId, employeeId(call), reader)) };
    },
  },
  {
    method: 'POST',
    path: '/api/employees',
    roles,
    failure: 'Failed to create employee',
    handle: async (call) => {
      const { id } = await createEmployee(authorOf(call), call.body);
      // Creating gives back only the id, so the record is read again for the answer. The reader is
      // null because `roles` has already settled who may call this.
      const { employee } = await readEmployee(call.companyId, id, null);
      return created({ success: true, id, employee });
    },
  },
  {
    method: 'PUT',
    path: '/api/employees/:id',
    roles,
    failure: 'Failed to update employee',
    handle: async (call) => {
      const id = employeeId(call);
      // Awaited before the record is read, so that the answer shows what was stored and not what
      // was sent.
      await changeEmployee(authorOf(call), id, call.body);
      return { success: true, employee: (await readEmployee(call.companyId, id, null)).employee };
    },
  },
  {
    method: 'DELETE',
    path: '/api/employees/:id',
    roles,
    failure: 'Failed to delete employee',
    handle: async (call) => {
      // Only the exact text 'true' deletes for good. Without it, or with '1' or 'TRUE', the
      // employee is merely archived.
      const isForGood = call.query.permanent === 'true';
      const id = readId(call.params.id);
      // An id that can't be read belongs to no employee: nothing is done, and the answer is the
      // same as after a removal.
      if (id !== null) await (isForGood ? deleteEmployee : archiveEmployee)(authorOf(call), id);
      return { success: true, message: isForGood ? 'Employee permanently deleted' : 'Employee deactivated' };
    },
  },
  {
    method: 'POST',
    path: '/api/employees/:id/emergency-contacts',
    roles,
    failure: 'Failed to add emergency contact',
    handle: async (call) => ({
      success: true,
      contact: await addContact(authorOf(call), employeeId(call), call.body),
    }),
  },
  {
    method: 'PUT',
    path: '/api/employees/:id/emergency-contacts/:contactId',
    roles,
    failure: 'Failed to update emergency contact',
    // The contact's id is read after the employee's, and `changeContact` then checks that the two
    // belong together.
    handle: async (call) => ({
      success: true,
      contact: await changeContact(authorOf(call), employeeId(call), contactId(call), call.body),
    }),
  },
  {
    method: 'DELETE',
    path: '/api/employees/:id/emergency-contacts/:contactId',
    roles,
    failure: 'Failed to delete emergency contact',
    handle: async (call) => {
      // Also succeeds when the contact was gone already, so the call can be repeated.
      await removeContact(authorOf(call), employeeId(call), contactId(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/employees/:id/pay-change',
    roles,
    failure: 'Failed to record pay change',
    handle: async (call) => {
      // The id that `changePay` returns is dropped. A page that wants the new rate or the history
      // has to fetch the employee again.
      await changePay(authorOf(call), employeeId(call), call.body);
      return { success: true, message: 'Pay change recorded' };
    },
  },
  {
    method: 'POST',
    path: '/api/employees/:id/documents',
    access: 'upload',
    roles,
    fileLimit: 10 * 1024 * 1024,
    accepts: { field: 'file', most: 1 },
    failure: 'Failed to upload document',
    // Uses `readId`, which leaves a bad id as null, where the other routes use `employeeId`.
    // `addDocument` can then complain about a missing file first and about the employee second.
    // The answer is the document itself, without a `success` field.
    handle: async (call) =>
      created(await addDocument(authorOf(call), readId(call.params.id), call.body, call.files[0])),
  },
  {
    method: 'GET',
    path: '/api/employees/:id/documents/:docId',
    roles,
    failure: 'Failed to download document',
    // Hands over a function and not a finished result, so the ids are read and the file is loaded
    // only when `answerStoredFile` calls it. A refusal from either then arises inside that call.
    handle: (call) =>
      answerStoredFile(call, () => readDocumentFile(call.companyId, employeeId(call), documentId(call))),
  },
  {
    method: 'DELETE',
    path: '/api/employees/:id/documents/:docId',
    roles,
    failure: 'Failed to delete document',
    handle: async (call) => {
      await removeDocument(authorOf(call), employeeId(call), documentId(call));
      // Has no `success` field, unlike the removal of a contact, so a caller can't test for one
      // here.
      return { message: 'Document deleted successfully' };
    },
  },
];
