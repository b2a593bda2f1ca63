// What a signed-in customer subscribes to, and what they change about it themselves. Stripe hears of each change first, by the
// same operations that the company uses.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database, query } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { SubscriptionPlan } from '../../../receivables/common/subscriptions.ts';
import { getCompanyStripeGateway } from '../../../receivables/server/gateways/stripe-client.ts';
import {
  cancelSubscription,
  changeSubscriptionCard,
  pauseSubscription,
  reactivateSubscription,
  resumeSubscription,
} from '../../../receivables/server/subscriptions/subscriptions.ts';
import type { PortalSubscription, SubscriptionBill } from '../../common/portal.ts';
import { actorOf, logActivity, type PortalCall } from '../accounts/activity.ts';

/**
 * A row of ownSql. Bills are left out because they come from a second query. The columns added
 * here serve the handlers: the list strips them, while the single view passes on the start date
 * and the gateway's id under other names.
 */
interface OwnSubscription extends Omit<PortalSubscription, 'recentInvoices'> {
  subscription_plan_id: number;
  start_date: string | null;
  gateway_subscription_id: string | null;
}

// Enrolments in services that are booked by appointment share these tables; they renew at no interval.
const ownSql = `SELECT subscription.id, status, start_date, current_period_start, current_period_end, subscription.amount,
    cancel_at_period_end, canceled_at, subscription.created_at, plan_name, plan.description AS plan_description,
    billing_interval, subscription_plan_id, gateway_subscription_id
  FROM customer_subscriptions subscription JOIN subscription_plans plan ON plan.id = subscription_plan_id
  WHERE subscription.company_id = $1 AND customer_id = $2
    AND billing_interval IS NOT NULL AND current_period_end IS NOT NULL`;

/**
 * Counts for each subscription by itself, not for the whole answer: three subscriptions can bring
 * up to 36 bills.
 */
const shownBills = 12;

/**
 * Takes two queries however many subscriptions there are: one for the rows, one for the bills of
 * them all.
 */
export async function listSubscriptions({ customer: { companyId, customerId } }: PortalCall) {
  const { rows } = await query<OwnSubscription>(
    `${ownSql} ORDER BY subscription.created_at DESC, subscription.id DESC`,
    [companyId, customerId],
  );
  const bills = await readBills(
    companyId,
    rows.map(({ id }) => id),
  );
  const subscriptions = rows.map(
    ({ subscription_plan_id: _, gateway_subscription_id: __, start_date: ___, ...shown }) => ({
      ...shown,
      recentInvoices: bills.get(shown.id) ?? [],
    }),
  );
  return { subscriptions };
}

/**
 * The lateral join runs the inner query once for each id, which is what lets LIMIT apply to each
 * subscription; a plain LIMIT would cut the combined list. No ids give no rows and an empty map.
 */
async function readBills(companyId: number, ids: readonly number[]): Promise<Map<number, SubscriptionBill[]>> {
  const { rows } = await database.query<SubscriptionBill & { subscription_id: number }>(
    `SELECT bill.* FROM unnest($2::integer[]) AS asked (id) CROSS JOIN LATERAL (
       SELECT subscription_id, id, period_start, period_end, amount, status, created_at, payment_succeeded_at,
         payment_failed_at
       FROM subscription_invoices WHERE company_id = $1 AND subscription_id = asked.id
       ORDER BY created_at DESC, id DESC LIMIT ${shownBills}
     ) bill`,
    [companyId, ids],
  );
  // Each id gets a list first, so a subscription without bills has an empty one, and the lookup
  // below finds a list for each row, whose subscription_id comes from these ids.
  const bills = new Map<number, SubscriptionBill[]>(ids.map((id) => [id, []]));
  for (const { subscription_id, ...bill } of rows) bills.get(subscription_id)!.push(bill);
  return bills;
}

/**
 * The gate that the handlers for a single subscription go through before anything else. Company
 * and customer come from the session and only the id from the address, so somebody else's
 * subscription, or an enrolment without an interval, gets the same 404 as an id that doesn't
 * exist.
 */
async function findOwn({ customer: { companyId, customerId }, params }: PortalCall): Promise<OwnSubscription> {
  const { rows } = await query<OwnSubscription>(`${ownSql} AND subscription.id = $3`, [
    companyId,
    customerId,
    readId(params.id),
  ]);
  if (!rows[0]) throw notFound('Subscription not found');
  return rows[0];
}

export async function readSubscription(call: PortalCall) {
  const own = await findOwn(call);
  const bills = await readBills(call.customer.companyId, [own.id]);
  return {
    subscription: {
      id: own.id,
      planName: own.plan_name,
      status: own.status,
      billingInterval: own.billing_interval,
      amount: own.amount,
      startDate: own.start_date,
      currentPeriodStart: own.current_period_start,
      currentPeriodEnd: own.current_period_end,
      cancelAtPeriodEnd: own.cancel_at_period_end,
      canceledAt: own.canceled_at,
      gatewaySubscriptionId: own.gateway_subscription_id,
    },
    upcomingInvoice: own.status === 'active' ? upcomingOf(own) : null,
    billingHistory: (bills.get(own.id) ?? []).map(({ payment_failed_at: _, ...bill }) => bill),
  };
}

/**
 * Dates without a time parse as midnight UTC, so a change of the clocks can't shift the count:
 * from 2026-03-08 to 2026-04-05 is 28 days. A period end already past gives a negative number.
 */
function upcomingOf({ amount, current_period_end: end }: OwnSubscription) {
  const days = Math.round((Date.parse(end) - Date.parse(todayLocal())) / 86_400_000);
  return { amount, billing_date: end, days_until_billing: days };
}

/** What goes wrong on the way is told beside the sentence. */
async function change<T>(failure: string, work: () => Promise<T>): Promise<T> {
  try {
    // The await is needed: returning the bare promise would let its rejection pass by the catch.
    return await work();
  } catch (error) {
    // A refusal from the shared operations becomes a 500 with the portal's own sentence, its
    // message moving to details. Other errors go on unchanged. Checks that should keep their 400
    // or 404 must therefore stay outside the callback.
    throw error instanceof Refusal ? new Refusal(500, failure, { details: error.message }) : error;
  }
}

/**
 * Checks, then the shared operation, then the log: if the operation throws, no activity is
 * written. The status in the answer is set here, not read back from the row.
 */
export async function pause(call: PortalCall) {
  const { id, status, plan_name } = await findOwn(call);
  if (status !== 'active') throw badRequest('Only active subscriptions can be paused');
  const { companyId } = call.customer;
  await change('Failed to pause subscription', () => pauseSubscription(companyId, actorOf(call), id, {}));
  await logActivity(database, call, call.customer, 'subscription_paused', `Paused ${plan_name}`);
  const subscription = { id: call.params.id, status: 'paused' };
  return { success: true, message: 'Subscription paused successfully', subscription };
}

/**
 * Leaves a scheduled cancellation standing: a subscription resumed after such a cancellation is
 * active and still ends with its period. Withdrawing that is the work of reactivate().
 */
export async function resume(call: PortalCall) {
  const { id, status, plan_name } = await findOwn(call);
  if (status !== 'paused') throw badRequest('Only paused subscriptions can be resumed');
  const { companyId } = call.customer;
  await change('Failed to resume subscription', () => resumeSubscription(companyId, actorOf(call), id, {}));
  await logActivity(database, call, call.customer, 'subscription_resumed', `Resumed ${plan_name}`);
  const subscription = { id: call.params.id, status: 'active' };
  return { success: true, message: 'Subscription resumed successfully', subscription };
}

export async function cancel(call: PortalCall) {
  const { id, status, plan_name, current_period_end: currentPeriodEnd } = await findOwn(call);
  if (!['active', 'paused', 'trialing'].includes(status)) throw badRequest('Subscription cannot be canceled');
  const { cancelImmediately, cancellationReason } = fieldsOf(call.body);
  // Nothing but a literal true ends it at once; the text 'true' or a 1 falls back to the end of
  // the period.
  const isNow = cancelImmediately === true;
  const comment = readText(cancellationReason) ?? 'Customer requested cancellation';
  const { companyId } = call.customer;
  // The operation's flag means at the end of the period, the reverse of isNow.
  await change('Failed to cancel subscription', () =>
    cancelSubscription(companyId, actorOf(call), id, !isNow, { comment }),
  );
  await logActivity(database, call, call.customer, 'subscription_canceled', `Canceled ${plan_name}`);
  if (isNow) {
    const subscription = { id: call.params.id, status: 'canceled', canceledAt: new Date() };
    return { success: true, message: 'Subscription canceled immediately', subscription };
  }
  // The status found at the start is returned as it was, because the subscription runs on until
  // currentPeriodEnd.
  const subscription = { id: call.params.id, status, cancelAtPeriodEnd: true, currentPeriodEnd };
  const message = 'Subscription will be canceled at the end of the current billing period';
  return { success: true, message, subscription };
}

export async function reactivate(call: PortalCall) {
  const { id, status, plan_name, cancel_at_period_end: isScheduled } = await findOwn(call);
  // Tested before the status, so a cancelled subscription with no schedule is told that nothing is
  // scheduled; the next line speaks to one whose flag is still set.
  if (!isScheduled) throw badRequest('Subscription is not scheduled for cancellation');
  if (status === 'canceled') throw badRequest('Cannot reactivate already canceled subscription');
  const { companyId } = call.customer;
  await change('Failed to reactivate subscription', () => reactivateSubscription(companyId, actorOf(call), id, {}));
  await logActivity(database, call, call.customer, 'subscription_reactivated', `Kept ${plan_name}`);
  const subscription = { id: call.params.id, status, cancelAtPeriodEnd: false };
  return { success: true, message: 'Subscription reactivated successfully', subscription };
}

/**
 * Works on the gateway's id, not the row's, so a subscription without one is refused first. The
 * gateway and the card are checked before change(), which keeps those refusals at 400.
 */
export async function changeCard(call: PortalCall) {
  const { gateway_subscription_id: gatewayId, plan_name } = await findOwn(call);
  if (!gatewayId) throw badRequest('Subscription not linked to payment gateway');
  const { companyId } = call.customer;
  if (!(await getCompanyStripeGateway(companyId))) throw badRequest('Payment gateway not configured');
  const card = readText(fieldsOf(call.body).paymentMethodId);
  if (!card) throw badRequest('Please enter the card first');
  await change('Failed to update payment method', () => changeSubscriptionCard(companyId, gatewayId, card));
  await logActivity(database, call, call.customer, 'payment_method_changed', `Changed the card of ${plan_name}`);
  return { success: true, message: 'Payment method updated successfully' };
}

export async function listOtherPlans(call: PortalCall) {
  const { subscription_plan_id: ownId } = await findOwn(call);
  // AND binds tighter than OR, so the customer's own plan comes back even when it is no longer
  // active; the lookup of own below depends on that.
  const { rows } = await query<Pick<SubscriptionPlan, 'id' | 'plan_name' | 'description' | 'amount'>>(
    `SELECT id, plan_name, description, amount, billing_interval, is_active FROM subscription_plans
     WHERE company_id = $1 AND (id = $2 OR is_active AND billing_interval IS NOT NULL) ORDER BY amount, id`,
    [call.customer.companyId, ownId],
  );
  const own = rows.find(({ id }) => id === ownId)!;
  // Amounts arrive as text, and as text '100.00' would sort below '60.00'. Strict comparison then
  // drops the own plan and others of equal price from both lists.
  const amount = Number(own.amount);
  return {
    currentPlan: { id: own.id, name: own.plan_name, amount },
    upgrades: rows.filter((plan) => Number(plan.amount) > amount),
    downgrades: rows.filter((plan) => Number(plan.amount) < amount),
  };
}
