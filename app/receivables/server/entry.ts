/*
 * Joins the route lists of the receivables features into one flat list and offers it, with the
 * schema and the jobs, as a single `Area` value.
 */
import type { Area } from '../../frame/server/area.ts';
import { accountRoutes } from './account-routes.ts';
import { creditRoutes } from './credits/credit-routes.ts';
import { depositRoutes } from './deposits/deposit-routes.ts';
import { gatewayRoutes } from './gateways/gateway-routes.ts';
import { jobs } from './jobs.ts';
import { paymentRoutes } from './payments/payment-routes.ts';
import { planRoutes } from './plans/plan-routes.ts';
import { receiptRoutes } from './receipts/receipt-routes.ts';
import { refundRoutes } from './refunds/refund-routes.ts';
import { reminderRoutes } from './reminders/reminder-routes.ts';
import { schema } from './schema.ts';
import { subscriptionRoutes } from './subscriptions/subscription-routes.ts';

/**
 * Spreading copies the lists once, when this module loads, so a route pushed to one of them later
 * would not show up in `routes`. The copy keeps the order written here.
 */
export const area: Area = {
  name: 'receivables',
  schema,
  routes: [
    ...paymentRoutes,
    ...gatewayRoutes,
    ...refundRoutes,
    ...subscriptionRoutes,
    ...accountRoutes,
    ...depositRoutes,
    ...creditRoutes,
    ...receiptRoutes,
    ...planRoutes,
    ...reminderRoutes,
  ],
  jobs,
};
