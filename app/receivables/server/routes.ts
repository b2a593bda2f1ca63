/*
 * Joins the route lists of the receivables features into one list and adds two lookups about a
 * single customer. Those two take the company from the call and the customer from the path, then
 * leave the work to the history and balance readers.
 */
import { readPaging } from '../../frame/server/paging.ts';
import { type CompanyCall, pathId, type Route } from '../../frame/server/routes.ts';
import { readPartyHistory } from '../../parties/server/party-history.ts';
import { accountRoutes } from './account-routes.ts';
import { creditRoutes } from './credits/credit-routes.ts';
import { customerHistory, readCustomerBalance } from './customer-history.ts';
import { depositRoutes } from './deposits/deposit-routes.ts';
import { gatewayRoutes } from './gateways/gateway-routes.ts';
import { paymentRoutes } from './payments/payment-routes.ts';
import { planRoutes } from './plans/plan-routes.ts';
import { receiptRoutes } from './receipts/receipt-routes.ts';
import { refundRoutes } from './refunds/refund-routes.ts';
import { reminderRoutes } from './reminders/reminder-routes.ts';
import { subscriptionRoutes } from './subscriptions/subscription-routes.ts';

/**
 * Shared by both customer routes, so that a path id that can't be used is refused in the same
 * words by each.
 */
const customerId = (call: CompanyCall) => pathId(call, 'Customer not found');

/**
 * A feature's routes take part only when its list is spread in here; exporting them from their own
 * module is not enough.
 */
export const routes: Route[] = [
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
  {
    method: 'GET',
    path: '/api/customers/:id/history',
    failure: 'Failed to load the history',
    // The query is used twice: whole, for the history to read its own parameters from, and through
    // readPaging for the page. What is particular to customers is in customerHistory, while the
    // reader itself belongs to parties.
    handle: (call) =>
      readPartyHistory(customerHistory, call.companyId, customerId(call), call.query, readPaging(call.query, 100)),
  },
  {
    method: 'GET',
    path: '/api/customers/:id/balance',
    failure: 'Failed to load what the customer owes',
    // The company is passed along with the id, since the id comes from the path and says nothing
    // about whose customer it is.
    handle: (call) => readCustomerBalance(call.companyId, customerId(call)),
  },
];
