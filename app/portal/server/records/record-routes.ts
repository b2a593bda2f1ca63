/*
 * Binds the portal's record addresses to their handlers. The whole list passes through behind()
 * with authenticateCustomerPortal, so a route added inside the array gets the same sign-in check,
 * and the handlers rely on the customer that it leaves in the call to narrow their queries. A
 * failure sentence belongs to its route; those for changes to a subscription are repeated word for
 * word in the handlers, which put them on refusals raised midway, so the two places have to be
 * edited together.
 */
import { behind, type Route } from '../../../frame/server/routes.ts';
import { authenticateCustomerPortal } from '../accounts/sessions.ts';
import { listInvoices, listPayments, payInvoice, readDashboard, readInvoice } from './invoices.ts';
import {
  cancel,
  changeCard,
  listOtherPlans,
  listSubscriptions,
  pause,
  reactivate,
  readSubscription,
  resume,
} from './subscriptions.ts';

/**
 * The name :id matters: handlers read it as params.id, and the answers to pause, resume, cancel
 * and reactivate echo it as the text that stood in the address.
 */
const subscription = '/api/portal/subscriptions/:id';

/** What signed-in customers see of their own records, and what they do with them. */
export const recordRoutes: Route[] = behind(authenticateCustomerPortal, [
  { method: 'GET', path: '/api/portal/dashboard', failure: 'Failed to load dashboard', handle: readDashboard },
  { method: 'GET', path: '/api/portal/invoices', failure: 'Failed to load invoices', handle: listInvoices },
  {
    method: 'GET',
    path: '/api/portal/invoices/:id',
    failure: 'Failed to load invoice details',
    handle: readInvoice,
  },
  {
    method: 'POST',
    path: '/api/portal/invoices/:id/payment-link',
    failure: 'Failed to generate payment link',
    handle: payInvoice,
  },
  { method: 'GET', path: '/api/portal/payments', failure: 'Failed to load payment history', handle: listPayments },
  {
    method: 'GET',
    path: '/api/portal/subscriptions',
    failure: 'Failed to load subscriptions',
    handle: listSubscriptions,
  },
  { method: 'GET', path: subscription, failure: 'Failed to load subscription details', handle: readSubscription },
  { method: 'POST', path: `${subscription}/pause`, failure: 'Failed to pause subscription', handle: pause },
  { method: 'POST', path: `${subscription}/resume`, failure: 'Failed to resume subscription', handle: resume },
  { method: 'POST', path: `${subscription}/cancel`, failure: 'Failed to cancel subscription', handle: cancel },
  {
    method: 'POST',
    path: `${subscription}/reactivate`,
    failure: 'Failed to reactivate subscription',
    handle: reactivate,
  },
  {
    method: 'POST',
    path: `${subscription}/payment-method`,
    failure: 'Failed to update payment method',
    handle: changeCard,
  },
  {
    method: 'GET',
    path: `${subscription}/available-plans`,
    failure: 'Failed to load available plans',
    handle: listOtherPlans,
  },
]);
