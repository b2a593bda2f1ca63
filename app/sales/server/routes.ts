/*
 * Joins the route lists of invoices, estimates, mail and payment schedules into one flat list.
 */
import type { Route } from '../../frame/server/routes.ts';
import { acceptanceRoutes } from './estimates/acceptance-routes.ts';
import { estimateRoutes } from './estimates/estimate-routes.ts';
import { attachmentRoutes } from './invoices/attachment-routes.ts';
import { invoiceRoutes } from './invoices/invoice-routes.ts';
import { mailRoutes } from './mail-routes.ts';
import { scheduleRoutes } from './schedule-routes.ts';

/**
 * The spreads keep each list's own order, and a further list joins in only when it is spread here
 * too.
 */
export const routes: Route[] = [
  ...invoiceRoutes,
  ...attachmentRoutes,
  ...estimateRoutes,
  ...acceptanceRoutes,
  ...mailRoutes,
  ...scheduleRoutes,
];
