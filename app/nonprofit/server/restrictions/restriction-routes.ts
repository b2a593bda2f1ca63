/*
 * Maps the requests under one path to the functions that read, create, change, delete and release
 * restrictions. The company and the user come from the call, and an id from the path goes through
 * `validId` before anything is looked up. Reads are handed `database` directly, while writes get
 * an author and see to their own transaction. The handlers keep no state and hold no rules about
 * money.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, type Route, readId } from '../../../frame/server/routes.ts';
import { journalFor } from '../../../ledger/server/journal/journal-view.ts';
import { releaseRestriction } from './releases.ts';
import {
  createRestriction,
  deleteRestriction,
  readRestrictedEntries,
  readRestriction,
  readRestrictions,
  updateRestriction,
} from './restrictions.ts';

/** The id in the path. */
export function validId({ params }: CompanyCall): number {
  const id = readId(params.id);
  if (id === null) throw badRequest('Invalid ID');
  return id;
}

const path = '/api/donor-restrictions';

export const restrictionRoutes: Route[] = [
  {
    method: 'GET',
    path,
    failure: 'Failed to load donor restrictions',
    // Only the exact text `true` brings in the released ones; any other value leaves them out.
    handle: async ({ companyId, query }) => ({
      restrictions: await readRestrictions(database, companyId, { withReleased: query.include_released === 'true' }),
    }),
  },
  {
    method: 'GET',
    path: `${path}/:id`,
    failure: 'Failed to load donor restriction',
    // This handler is not async, so a bad id throws at once instead of rejecting a promise. The
    // same goes for the PATCH and release handlers.
    handle: (call) => readRestriction(database, call.companyId, validId(call)),
  },
  {
    method: 'GET',
    path: `${path}/:id/transactions`,
    failure: 'Failed to load transactions',
    // The role decides through `journalFor` which view of the journal the entries are read from.
    handle: async (call) => ({
      transactions: await readRestrictedEntries(database, call.companyId, journalFor(call.userRole), validId(call)),
    }),
  },
  { method: 'POST', path, handle: async (call) => created(await createRestriction(authorOf(call), call.body)) },
  {
    method: 'PATCH',
    path: `${path}/:id`,
    handle: (call) => updateRestriction(authorOf(call), validId(call), call.body),
  },
  {
    method: 'DELETE',
    path: `${path}/:id`,
    failure: 'Failed to delete donor restriction',
    // The deletion answers nothing, so the id is kept here for the reply.
    handle: async (call) => {
      const id = validId(call);
      await deleteRestriction(authorOf(call), id);
      return { message: 'Donor restriction deleted', id };
    },
  },
  {
    method: 'POST',
    path: `${path}/:id/release`,
    failure: 'Failed to release restriction',
    // The role goes along because the release submits its entry for approval.
    handle: (call) => releaseRestriction(authorOf(call), call.userRole, validId(call), call.body),
  },
];
