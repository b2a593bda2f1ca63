// What is kept beside an employee's record: whom to call, how the pay has changed, and papers. Whoever changes one of them
// holds the employee first, so that there is never a second primary contact.
import { readFile } from 'node:fs/promises';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import type { ServedFile } from '../../../frame/server/downloads.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { readMediaType, type UploadedFile } from '../../../frame/server/uploads.ts';
import type { EmergencyContact, EmployeeDocument } from '../../common/employees.ts';
import { auditEmployee, holdEmployee, missingEmployee, readPayRate, readPayType } from './employees.ts';

/**
 * Exported for the routes, which hand the same wording to `pathId`.
 */
export const missingContact = 'Contact not found';
export const missingDocument = 'Document not found';

export function addContact({ companyId, actor }: Author, id: number, body: unknown): Promise<EmergencyContact> {
  const contact = readContact(body);
  // The employee's id comes from the path, so it is added to what `saveOnce` gets; otherwise equal
  // bodies for two employees would look the same there. It stands last and so wins over a field of
  // that name in the body.
  return saveOnce(companyId, { ...fieldsOf(body), employeeId: id }, async (client) => {
    // Has to come before the marks are touched. Two requests at once could otherwise both clear
    // the old mark and then each store a primary contact.
    const employee = await holdEmployee(client, companyId, id);
    // Before the insert, since it clears the mark on whatever contacts the employee has;
    // afterwards it would take the new one's mark as well.
    if (contact.is_primary) await clearPrimary(client, id);
    const { rows } = await client.query<EmergencyContact>(
      `INSERT INTO employee_emergency_contacts (employee_id, name, relationship, phone, is_primary)
       VALUES ($1, $2, $3, $4, $5) RETURNING *`,
      [id, contact.name, contact.relationship, contact.phone, contact.is_primary],
    );
    auditEmployee(client, companyId, actor, employee, 'update', 'changed: emergency contact added');
    return rows[0]!;
  });
}

/** Replaces the contact by what the body says. */
export function changeContact(
  { companyId, actor }: Author,
  id: number,
  contactId: number,
  body: unknown,
): Promise<EmergencyContact> {
  // Read ahead of the transaction, so a body without a name is refused before the employee is
  // held.
  const contact = readContact(body);
  return transaction(async (client) => {
    const employee = await holdEmployee(client, companyId, id);
    // Selects no columns, as only the number of rows matters. Asking for both ids makes another
    // employee's contact count as not found.
    const { rowCount } = await client.query(
      'SELECT FROM employee_emergency_contacts WHERE id = $1 AND employee_id = $2',
      [contactId, id],
    );
    if (rowCount === 0) throw notFound(missingContact);
    // This may clear the very contact being changed; the update below marks it again. A change
    // that unmarks the primary contact leaves the employee with none, as no other moves up.
    if (contact.is_primary) await clearPrimary(client, id);
    // The id alone is enough here, because the query above has tied the contact to the employee.
    const { rows } = await client.query<EmergencyContact>(
      `UPDATE employee_emergency_contacts SET name = $2, relationship = $3, phone = $4, is_primary = $5
       WHERE id = $1 RETURNING *`,
      [contactId, contact.name, contact.relationship, contact.phone, contact.is_primary],
    );
    auditEmployee(client, companyId, actor, employee, 'update', 'changed: emergency contact');
    return rows[0]!;
  });
}

export function removeContact({ companyId, actor }: Author, id: number, contactId: number): Promise<void> {
  return transaction(async (client) => {
    const employee = await holdEmployee(client, companyId, id);
    const { rowCount } = await client.query(
      'DELETE FROM employee_emergency_contacts WHERE id = $1 AND employee_id = $2',
      [contactId, id],
    );
    // A contact that is already gone is no error: nothing is logged and the call ends normally.
    // `removeDocument` refuses in that case.
    if (rowCount > 0) auditEmployee(client, companyId, actor, employee, 'update', 'changed: emergency contact removed');
  });
}

/**
 * Serves adding and changing alike, so a change needs the whole contact and not only the fields
 * that differ.
 */
function readContact(body: unknown) {
  const { name, relationship, phone, is_primary } = fieldsOf(body);
  const contact = {
    name: readText(name),
    relationship: readText(relationship),
    phone: readText(phone),
    is_primary: is_primary === true,
  };
  if (!contact.name) throw badRequest('The contact needs a name');
  return contact;
}

/**
 * Needs the client of the transaction that holds the employee, so that clearing and the write
 * after it take effect together.
 */
async function clearPrimary(client: Transaction, id: number): Promise<void> {
  await client.query(
    'UPDATE employee_emergency_contacts SET is_primary = FALSE WHERE employee_id = $1 AND is_primary',
    [id],
  );
}

/** The new pay counts at once, whatever the day from which it is agreed. */
export function changePay({ companyId, userId, actor }: Author, id: number, body: unknown): Promise<object> {
  const fields = fieldsOf(body);
  const [day, type, rate] = [
    readDate(fields.effective_date),
    readPayType(fields.pay_type),
    readPayRate(fields.pay_rate),
  ];
  if (!day) throw badRequest('A valid effective date is required');
  // A rate means nothing without its type: 30 could be for an hour or for a year.
  if (!type || !rate) throw badRequest('Pay type and pay rate are required');
  return saveOnce(companyId, { ...fields, employeeId: id }, async (client) => {
    const employee = await holdEmployee(client, companyId, id);
    // The history and the employee's record are written in one transaction, so that the current
    // pay has its entry in the history.
    await client.query(
      `INSERT INTO employee_pay_history (employee_id, effective_date, pay_type, pay_rate, reason, created_by)
       VALUES ($1, $2, $3, $4, $5, $6)`,
      [id, day, type, rate, readText(fields.reason), userId],
    );
    // The change entered last wins, not the one with the latest day. If 30 from July is entered
    // first and 28 from January after it, the record says 28.
    await client.query('UPDATE employees SET pay_type = $2, pay_rate = $3, updated_at = now() WHERE id = $1', [
      id,
      type,
      rate,
    ]);
    auditEmployee(client, companyId, actor, employee, 'update', 'changed: pay');
    // The employee's id, not that of the new history entry.
    return { id };
  });
}

export async function addDocument(
  { companyId, userId, actor }: Author,
  id: number | null,
  body: unknown,
  file: UploadedFile | undefined,
): Promise<EmployeeDocument> {
  // The file is checked before the employee, so a request that lacks both is told about the file.
  if (!file) throw badRequest('No file uploaded');
  if (id === null) throw notFound(missingEmployee);
  // Read before the transaction begins, so that the employee isn't held while the disk is busy.
  // The whole file is in memory from here on.
  const content = await readFile(file.path);
  const type = readText(fieldsOf(body).document_type) ?? 'Other';
  const name = readText(file.filename) ?? 'Document';
  return transaction(async (client) => {
    const employee = await holdEmployee(client, companyId, id);
    // The size is counted from the bytes that were read. `RETURNING` names its columns to keep the
    // file's content out of the answer.
    const { rows } = await client.query<EmployeeDocument>(
      `INSERT INTO employee_documents (employee_id, document_type, file_name, file_size, file_type, file_data, uploaded_by)
       VALUES ($1, $2, $3, $4, $5, $6, $7) RETURNING id, document_type, file_name, file_size, uploaded_at`,
      [id, type, name, content.length, readMediaType(file.mimetype), content, userId],
    );
    auditEmployee(client, companyId, actor, employee, 'update', 'changed: document added');
    return rows[0]!;
  });
}

export async function readDocumentFile(companyId: number, id: number, documentId: number): Promise<ServedFile> {
  // The query below knows the employee but not the company, so the company's claim to the employee
  // has to be settled first.
  await requireOwn(database, companyId, { employees: [id] });
  const { rows } = await database.query<{ file_name: string; file_type: string | null; file_data: Buffer }>(
    'SELECT file_name, file_type, file_data FROM employee_documents WHERE id = $1 AND employee_id = $2',
    [documentId, id],
  );
  if (!rows[0]) throw notFound(missingDocument);
  const { file_name: name, file_type: type, file_data: content } = rows[0];
  // Files stored with no type, null or empty, go out as plain bytes.
  return { name, type: type || 'application/octet-stream', content };
}

export function removeDocument({ companyId, actor }: Author, id: number, documentId: number): Promise<void> {
  return transaction(async (client) => {
    const employee = await holdEmployee(client, companyId, id);
    const { rowCount } = await client.query('DELETE FROM employee_documents WHERE id = $1 AND employee_id = $2', [
      documentId,
      id,
    ]);
    // Thrown before the log entry, so that no removal is recorded that didn't happen.
    if (rowCount === 0) throw notFound(missingDocument);
    auditEmployee(client, companyId, actor, employee, 'update', 'changed: document removed');
  });
}
