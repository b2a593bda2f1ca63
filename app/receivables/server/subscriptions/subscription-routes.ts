/*
 * Maps the HTTP calls on a company's subscription plans and subscriptions to the functions that
 * carry them out, and shapes their results into answers. Rules about names, states and ownership
 * are left to those functions, so a handler here does little more than pick the id, the actor and
 * the body from the call. After a subscription is created or a payment is retried, the handler
 * also reads from Stripe what was billed there, so that the books follow at once.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { changePlan, createPlan, deletePlan, listPlans } from './plans.ts';
import { readBilled } from './renewals.ts';
import { syncGatewaySubscription } from './stripe-subscriptions.ts';
import {
  cancelSubscription,
  createSubscription,
  listSubscriptions,
  pauseSubscription,
  resumeSubscription,
  retryPayment,
} from './subscriptions.ts';

/**
 * Both helpers take the id from the path and differ in the message meant for an id that leads
 * nowhere.
 */
const planId = (call: CompanyCall) => pathId(call, 'Subscription plan not found');
const subscriptionId = (call: CompanyCall) => pathId(call, 'Subscription not found');

export const subscriptionRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/subscription-plans',
    failure: 'Failed to fetch subscription plans',
    handle: ({ companyId }) => listPlans(companyId),
  },
  {
    method: 'POST',
    path: '/api/subscription-plans',
    failure: 'Failed to create subscription plan',
    handle: async ({ companyId, body }) => {
      const plan = await createPlan(companyId, body);
      return created({ message: 'Subscription plan created successfully', plan });
    },
  },
  {
    method: 'PUT',
    path: '/api/subscription-plans/:id',
    failure: 'Failed to update subscription plan',
    handle: async (call) => {
      const plan = await changePlan(call.companyId, planId(call), call.body);
      return { message: 'Subscription plan updated successfully', plan };
    },
  },
  {
    method: 'DELETE',
    path: '/api/subscription-plans/:id',
    failure: 'Failed to delete subscription plan',
    handle: async (call) => {
      await deletePlan(call.companyId, planId(call));
      return { message: 'Subscription plan deleted successfully' };
    },
  },
  {
    method: 'GET',
    path: '/api/subscriptions',
    failure: 'Failed to fetch subscriptions',
    handle: (call) => listSubscriptions(call.companyId, call.query),
  },
  {
    method: 'POST',
    path: '/api/subscriptions',
    failure: 'Failed to create subscription',
    handle: async (call) => {
      const subscription = await createSubscription(call.companyId, actorOf(call), call.body);
      // The row has to be stored first, because the read looks it up by its id. The answer carries
      // the row as it was inserted; what the read changes shows up at the next fetch.
      await readFromStripe(subscription);
      return created({ message: 'Subscription created successfully', subscription });
    },
  },
  {
    method: 'POST',
    path: '/api/subscriptions/:id/cancel',
    failure: 'Failed to cancel subscription',
    handle: (call) => {
      // Just the boolean true waits for the period's end. A missing field, the text "true" or a 1
      // cancels immediately.
      const atPeriodEnd = fieldsOf(call.body).cancel_at_period_end === true;
      return cancelSubscription(call.companyId, actorOf(call), subscriptionId(call), atPeriodEnd);
    },
  },
  {
    method: 'POST',
    path: '/api/subscriptions/:id/pause',
    failure: 'Failed to pause subscription',
    handle: (call) => pauseSubscription(call.companyId, actorOf(call), subscriptionId(call)),
  },
  {
    method: 'POST',
    path: '/api/subscriptions/:id/resume',
    failure: 'Failed to resume subscription',
    // No customer wish is passed, so resuming also withdraws a cancellation planned for the
    // period's end.
    handle: (call) => resumeSubscription(call.companyId, actorOf(call), subscriptionId(call)),
  },
  {
    method: 'POST',
    path: '/api/subscriptions/:id/retry-payment',
    failure: 'Failed to retry payment',
    handle: async (call) => {
      // The retry refuses a subscription without an id at Stripe, so there is one to read here.
      await readFromStripe(await retryPayment(call.companyId, subscriptionId(call)));
      return { message: 'Payment retry initiated successfully' };
    },
  },
];

/** What Stripe has billed and collected by now. The nightly run reads the rest. */
async function readFromStripe({ id, gateway_subscription_id }: { id: number; gateway_subscription_id: string | null }) {
  // A null id means the subscription is billed by invoice, and Stripe is not asked.
  const billed = gateway_subscription_id ? await readBilled(id) : null;
  if (billed) await syncGatewaySubscription(billed);
}
