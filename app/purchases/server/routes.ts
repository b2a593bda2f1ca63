/*
 * Joins the route lists of bills, payments, credits, orders and the two vendor modules into one,
 * so a route added to one of those lists needs no change here.
 */
import type { Route } from '../../frame/server/routes.ts';
import { billRoutes } from './bills/bill-routes.ts';
import { creditRoutes } from './credits/credit-routes.ts';
import { orderRoutes } from './orders/order-routes.ts';
import { paymentRoutes } from './payments/payment-routes.ts';
import { vendorActivityRoutes } from './vendor-activity.ts';
import { vendorHistoryRoutes } from './vendor-history.ts';

export const routes: Route[] = [
  ...billRoutes,
  ...paymentRoutes,
  ...creditRoutes,
  ...orderRoutes,
  ...vendorActivityRoutes,
  ...vendorHistoryRoutes,
];
