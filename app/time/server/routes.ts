/*
 * Gathers the HTTP routes for projects, time entries and the time clock into one list, and adds
 * one that reads an invoice's billing detail with the caller's company id.
 */
import { pathId, type Route } from '../../frame/server/routes.ts';
import { readBillingDetail } from './billing-detail.ts';
import { clockRoutes } from './clock/clock-routes.ts';
import { entryRoutes } from './entries/entry-routes.ts';
import { projectRoutes } from './projects/project-routes.ts';

export const routes: Route[] = [
  {
    method: 'GET',
    path: '/api/invoices/:id/billing-detail',
    failure: 'Failed to fetch billing detail',
    handle: (call) => readBillingDetail(call.companyId, pathId(call, 'Invoice not found')),
  },
  ...projectRoutes,
  ...entryRoutes,
  ...clockRoutes,
];
