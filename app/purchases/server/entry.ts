/*
 * Gathers the routes of bills, payments, credits, orders and vendors with the purchases schema
 * into one area object. It does nothing but combine them, so a new group of routes has to be
 * spread in here.
 */
import type { Area } from '../../frame/server/area.ts';
import { billRoutes } from './bills/bill-routes.ts';
import { creditRoutes } from './credits/credit-routes.ts';
import { orderRoutes } from './orders/order-routes.ts';
import { paymentRoutes } from './payments/payment-routes.ts';
import { schema } from './schema.ts';
import { vendorActivityRoutes } from './vendor-activity.ts';
import { vendorHistoryRoutes } from './vendor-history.ts';

export const area: Area = {
  name: 'purchases',
  schema,
  routes: [
    ...billRoutes,
    ...paymentRoutes,
    ...creditRoutes,
    ...orderRoutes,
    ...vendorActivityRoutes,
    ...vendorHistoryRoutes,
  ],
};
