/*
 * Gathers the database schema of the sales area and the routes for invoices, attachments,
 * estimates, acceptance, mails and schedules into one `Area` value, through which the rest of the
 * server can take them in.
 */
import type { Area } from '../../frame/server/area.ts';
import { acceptanceRoutes } from './estimates/acceptance-routes.ts';
import { estimateRoutes } from './estimates/estimate-routes.ts';
import { attachmentRoutes } from './invoices/attachment-routes.ts';
import { invoiceRoutes } from './invoices/invoice-routes.ts';
import { mailRoutes } from './mail-routes.ts';
import { scheduleRoutes } from './schedule-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'sales',
  schema,
  routes: [
    ...invoiceRoutes,
    ...attachmentRoutes,
    ...estimateRoutes,
    ...acceptanceRoutes,
    ...mailRoutes,
    ...scheduleRoutes,
  ],
};
