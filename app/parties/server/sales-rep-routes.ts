/*
 * Ties the HTTP calls for sales reps to the functions that do the work. The handlers pass on the
 * caller's company or author, the rep's id from the path and the body as it came; checks on the
 * body's fields and refusals are left to those functions.
 */
import { authorOf } from '../../frame/server/audit.ts';
import { database } from '../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import { createMatchingVendor, createSalesRep, deleteSalesRep, readSalesReps, updateSalesRep } from './sales-reps.ts';

const repId = (call: CompanyCall) => pathId(call, 'Sales rep not found');

export const salesRepRoutes: Route[] = [
  { method: 'GET', path: '/api/sales-reps', handle: ({ companyId }) => readSalesReps(database, companyId) },
  {
    method: 'POST',
    path: '/api/sales-reps',
    handle: async ({ companyId, body }) => created(await createSalesRep(companyId, body)),
  },
  {
    method: 'PATCH',
    path: '/api/sales-reps/:id',
    handle: (call) => updateSalesRep(authorOf(call), repId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/sales-reps/:id/create-vendor',
    handle: async (call) => {
      const vendor = await createMatchingVendor(call.companyId, repId(call));
      return created({ success: true, vendor, sales_rep_id: repId(call) });
    },
  },
  {
    method: 'DELETE',
    path: '/api/sales-reps/:id',
    // deleteSalesRep throws when no row was deleted, so the message is reached only after a real
    // deletion.
    handle: async (call) => {
      await deleteSalesRep(call.companyId, repId(call));
      return { message: 'Sales rep deleted' };
    },
  },
];
