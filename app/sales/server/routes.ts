import type { Route } from '../../frame/server/routes.ts';
import { acceptanceRoutes } from './estimates/acceptance-routes.ts';
import { estimateRoutes } from './estimates/estimate-routes.ts';
import { invoiceRoutes } from './invoices/invoice-routes.ts';
import { scheduleRoutes } from './schedule-routes.ts';

export const routes: Route[] = [...invoiceRoutes, ...estimateRoutes, ...acceptanceRoutes, ...scheduleRoutes];
