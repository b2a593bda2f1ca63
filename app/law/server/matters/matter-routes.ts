/*
 * Binds the paths of matters and conflict checks to the functions that read and write them. Reads
 * get the company's id and query directly, while each write gets the client of a transaction, so
 * that its statements stand or fall together. New records go through `saveOnce`, which is given
 * the company and the body; changes and withdrawals run in `transaction`. The handlers keep no
 * rules of their own beyond the sentence for a bad id: refusals come from the functions they call.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { transaction } from '../../../frame/server/database.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { checkConflicts, decideConflict, listConflictChecks } from './conflict-checks.ts';
import { listMatters, readMatter } from './matter-reads.ts';
import { changeMatter, createMatter, withdrawMatter } from './matters.ts';

/**
 * Shared by the three routes that name one matter, so that they refuse with the same sentence.
 */
const matterId = (call: CompanyCall) => pathId(call, 'Matter not found');

export const matterRoutes: Route[] = [
  { method: 'GET', path: '/api/conflict-checks', handle: ({ companyId }) => listConflictChecks(companyId) },
  {
    method: 'POST',
    path: '/api/conflict-checks',
    // Everything the check writes must go through the client passed in here, or it would fall
    // outside the save. `created` gets the awaited result, not a promise.
    handle: async (call) =>
      created(await saveOnce(call.companyId, call.body, (client) => checkConflicts(client, authorOf(call), call.body))),
  },
  {
    method: 'PATCH',
    path: '/api/conflict-checks/:id',
    handle: (call) =>
      transaction((client) =>
        decideConflict(client, authorOf(call), pathId(call, 'Conflict check not found'), call.body),
      ),
  },
  { method: 'GET', path: '/api/matters', handle: ({ companyId, query }) => listMatters(companyId, query) },
  {
    method: 'POST',
    path: '/api/matters',
    handle: async (call) =>
      created(await saveOnce(call.companyId, call.body, (client) => createMatter(client, authorOf(call), call.body))),
  },
  { method: 'GET', path: '/api/matters/:id', handle: (call) => readMatter(call.companyId, matterId(call)) },
  {
    method: 'PATCH',
    path: '/api/matters/:id',
    handle: (call) => transaction((client) => changeMatter(client, authorOf(call), matterId(call), call.body)),
  },
  {
    method: 'DELETE',
    path: '/api/matters/:id',
    // No row is deleted: the matter gets the status `withdrawn`, and is refused with 422 as long
    // as its trust balance isn't zero.
    handle: (call) => transaction((client) => withdrawMatter(client, authorOf(call), matterId(call))),
  },
];
