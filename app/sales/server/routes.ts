import type { Route } from '../../frame/server/routes.ts';
import { invoiceRoutes } from './invoices/invoice-routes.ts';

export const routes: Route[] = [...invoiceRoutes];
