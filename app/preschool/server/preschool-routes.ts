/*
 * Ties the preschool's addresses to the functions that do the work, and puts around them what they
 * need: the company or author of the call, the id from the path and a database transaction.
 * Creations go through `saveOnce`; changes to a room, plan or child go through `transaction`. Both
 * hand a client to the function, which must use it for its statements to succeed or fail together.
 * Saving settings, removing a charge and running tuition get no client from here.
 */
import { authorOf } from '../../frame/server/audit.ts';
import { type Transaction, transaction } from '../../frame/server/database.ts';
import { answerPdf } from '../../frame/server/downloads.ts';
import { saveOnce } from '../../frame/server/request-keys.ts';
import { type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import { changeChild, createChild, listChildren, withdrawChild } from './records/children.ts';
import {
  changeRecord,
  classroomKind,
  createRecord,
  listClassrooms,
  listPlans,
  missingSentence,
  planKind,
} from './records/rooms-and-plans.ts';
import { getPsSettings, savePsSettings } from './records/settings.ts';
import { drawStatement, listStatements } from './reports/care-statements.ts';
import { listFamilies, readAging, readEnrollment } from './reports/reports.ts';
import { addCharge, listCharges, removeCharge } from './tuition/charges.ts';
import { runTuition } from './tuition/tuition-run.ts';

/**
 * The whole body goes to `saveOnce`, since the `request_key` of the forms is in it. `create` must
 * do its writing with the client it is given, and answer with an object that has an `id`.
 */
const creating = (
  path: string,
  create: (client: Transaction, call: CompanyCall) => Promise<{ id: number }>,
): Route => ({
  method: 'POST',
  path,
  handle: async (call: CompanyCall) =>
    created(await saveOnce(call.companyId, call.body, (client) => create(client, call))),
});

/**
 * Rooms and plans differ in their `kind` and their list, and share the rest. The type is that of
 * `classroomKind`, so `planKind` must have the same shape.
 */
const recordRoutes = (
  path: string,
  kind: typeof classroomKind,
  list: (companyId: number) => Promise<object[]>,
): Route[] => [
  { method: 'GET', path, handle: ({ companyId }) => list(companyId) },
  creating(path, (client, { companyId, body }) => createRecord(client, companyId, kind, body)),
  {
    method: 'PATCH',
    path: `${path}/:id`,
    // The sentence for an unknown id depends on the kind, such as 'Plan not found'.
    handle: (call) =>
      transaction((client) =>
        changeRecord(client, call.companyId, kind, pathId(call, missingSentence(kind)), call.body),
      ),
  },
];

export const preschoolRoutes: Route[] = [
  { method: 'GET', path: '/api/preschool/settings', handle: ({ companyId }) => getPsSettings(companyId) },
  { method: 'PUT', path: '/api/preschool/settings', handle: ({ companyId, body }) => savePsSettings(companyId, body) },
  ...recordRoutes('/api/preschool/classrooms', classroomKind, listClassrooms),
  ...recordRoutes('/api/preschool/plans', planKind, listPlans),
  { method: 'GET', path: '/api/preschool/children', handle: ({ companyId, query }) => listChildren(companyId, query) },
  creating('/api/preschool/children', (client, call) => createChild(client, authorOf(call), call.body)),
  {
    method: 'PATCH',
    path: '/api/preschool/children/:id',
    handle: (call) =>
      transaction((client) => changeChild(client, authorOf(call), pathId(call, 'Child not found'), call.body)),
  },
  {
    method: 'POST',
    path: '/api/preschool/children/:id/withdraw',
    // One sentence serves both cases, because a second withdrawal is refused in the same way as an
    // unknown child, with a 404.
    handle: (call) =>
      transaction((client) =>
        withdrawChild(client, authorOf(call), pathId(call, 'Child not found or already withdrawn'), call.body),
      ),
  },
  {
    method: 'GET',
    path: '/api/preschool/charges',
    // The query values are passed on as they came, here and in the reports; reading them is up to
    // the function called.
    handle: ({ companyId, query }) => listCharges(companyId, query.all),
  },
  creating('/api/preschool/charges', (client, call) => addCharge(client, authorOf(call), call.body)),
  {
    method: 'DELETE',
    path: '/api/preschool/charges/:id',
    handle: (call) => removeCharge(call.companyId, pathId(call, 'Charge not found')),
  },
  { method: 'POST', path: '/api/preschool/tuition-run', handle: (call) => runTuition(authorOf(call), call.body) },
  { method: 'GET', path: '/api/preschool/families', handle: ({ companyId }) => listFamilies(companyId) },
  { method: 'GET', path: '/api/preschool/reports/enrollment', handle: ({ companyId }) => readEnrollment(companyId) },
  {
    method: 'GET',
    path: '/api/preschool/reports/aging',
    handle: ({ companyId, query }) => readAging(companyId, query.as_of),
  },
  {
    method: 'GET',
    path: '/api/preschool/tax-statements',
    handle: ({ companyId, query }) => listStatements(companyId, query.year),
  },
  {
    method: 'GET',
    path: '/api/preschool/tax-statements/:familyId.pdf',
    handle: async (call) => {
      // The parameter isn't called `id` in this path, so its name has to be given.
      const familyId = pathId(call, 'Family not found', 'familyId');
      // The company id goes along with the family id, because the latter comes from the address
      // and says nothing about whose customer it is.
      const { name, content } = await drawStatement(call.companyId, familyId, call.query.year);
      return answerPdf(call, name, content);
    },
  },
];
