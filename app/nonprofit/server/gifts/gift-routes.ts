/*
 * Ties the addresses for donors and contributions to the functions that do the work. Each handler
 * takes the company or the author from the call, and ids from the path go through validId first.
 * Bodies are handed on as they came, so checking their fields is up to the functions called.
 * Donors are written for a company alone, contributions in the name of an author.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { created, type Route } from '../../../frame/server/routes.ts';
import { validId } from '../restrictions/restriction-routes.ts';
import { readYear } from '../years.ts';
import { attributeEntry, deleteContribution, findContribution, recordContribution } from './contributions.ts';
import { createDonor, readDonors, removeDonor, updateDonor } from './donors.ts';

export const giftRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/donors',
    failure: 'Failed to load donors',
    // Only the exact text 'true' brings in inactive donors; '1' or 'TRUE' leaves them out.
    handle: async ({ companyId, query }) => {
      const asked = { year: readYear(query.year), withInactive: query.include_inactive === 'true' };
      return { donors: await readDonors(database, companyId, asked) };
    },
  },
  {
    method: 'POST',
    path: '/api/donors',
    handle: async (call) => created({ donor: await createDonor(call.companyId, call.body) }),
  },
  {
    method: 'PATCH',
    path: '/api/donors/:id',
    // Being async, the handler turns a refusal that updateDonor throws at once into a rejected
    // promise.
    handle: async (call) => ({ donor: await updateDonor(call.companyId, validId(call), call.body) }),
  },
  { method: 'DELETE', path: '/api/donors/:id', handle: (call) => removeDonor(call.companyId, validId(call)) },
  {
    method: 'POST',
    path: '/api/contributions',
    failure: 'Failed to record contribution',
    handle: async (call) => created(await recordContribution(authorOf(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/contributions/attribute',
    handle: async (call) => ({ contribution: await attributeEntry(authorOf(call), call.body) }),
  },
  {
    method: 'GET',
    path: '/api/contributions/:id',
    handle: (call) => findContribution(call.companyId, validId(call)),
  },
  {
    method: 'DELETE',
    path: '/api/contributions/:id',
    handle: (call) => deleteContribution(authorOf(call), validId(call)),
  },
];
