// What customers subscribe to. Most are billed by invoice; a subscription of the company's own Stripe account is billed and
// collected there, so whatever stops or goes on here is told to Stripe first.

import type Stripe from 'stripe';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Actor, auditChange, logAuditEvent } from '../../../frame/server/audit.ts';
import { database, query } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Columns, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import type { Subscription, SubscriptionPlan, SubscriptionStatus } from '../../common/subscriptions.ts';
import { getCompanyStripeGateway, isStripeRefusal, stripeRefusal } from '../gateways/stripe-client.ts';
import { addBillingInterval } from './billing-periods.ts';

/** A row of `customer_subscriptions`. */
export interface SubscriptionRow
  extends Omit<
    Subscription,
    'customer_name' | 'plan_name' | 'plan_amount' | 'billing_interval' | 'canceled_at' | 'created_at'
  > {
  company_id: number;
  anchor_day: number | null;
  paused_on: string | null;
}

export async function listSubscriptions(
  companyId: number,
  { customer_id, status }: Record<string, string | undefined>,
): Promise<Subscription[]> {
  const { rows } = await query<Subscription>(
    `SELECT subscription.*, customer_name, plan_name, plan.amount AS plan_amount, billing_interval
     FROM customer_subscriptions subscription JOIN customers customer ON customer.id = customer_id
       JOIN subscription_plans plan ON plan.id = subscription_plan_id
     WHERE subscription.company_id = $1 AND current_period_end IS NOT NULL
       AND ($2::integer IS NULL OR customer_id = $2) AND ($3::text IS NULL OR status = $3)
     ORDER BY subscription.created_at DESC, subscription.id DESC`,
    [companyId, customer_id ? (readId(customer_id) ?? 0) : null, status || null],
  );
  return rows;
}

/** Begins on the start date, after the plan's trial. `gateway_subscription_id` names one that Stripe bills already. */
export async function createSubscription(companyId: number, actor: Actor, body: unknown): Promise<SubscriptionRow> {
  const fields = fieldsOf(body);
  const start_date = readDate(fields.start_date);
  if (!start_date) throw badRequest('A valid start date is required');
  const gateway_subscription_id = readText(fields.gateway_subscription_id);
  if (fields.payment_method === 'stripe' && !gateway_subscription_id)
    throw badRequest('Enter the id of the subscription at Stripe. It begins with "sub_".');
  if (gateway_subscription_id) {
    const { currency } = await askStripe(companyId, (client) => client.subscriptions.retrieve(gateway_subscription_id));
    if (currency !== 'usd')
      throw badRequest(`Subscriptions are billed in US dollars here, and this one is in ${currency.toUpperCase()}`);
  }
  return saveOnce(companyId, body, async (client) => {
    const customer_id = readId(fields.customer_id) ?? 0;
    await requireOwn(client, companyId, { customers: [customer_id] });
    const { rows } = await client.query<SubscriptionPlan>(
      'SELECT * FROM subscription_plans WHERE id = $1 AND company_id = $2 FOR KEY SHARE',
      [readId(fields.plan_id), companyId],
    );
    const [plan] = rows;
    if (!plan) throw notFound('Subscription plan not found');
    if (!plan.billing_interval)
      throw badRequest(`The plan "${plan.plan_name}" is for appointments, and is billed by nobody`);
    if (!plan.is_active) throw badRequest(`The plan "${plan.plan_name}" is not offered any more`);
    const created = await insertRow<SubscriptionRow>(client, 'customer_subscriptions', companyId, {
      customer_id,
      subscription_plan_id: plan.id,
      start_date,
      amount: plan.amount,
      notes: readText(fields.notes),
      gateway_subscription_id,
      ...firstPeriod(plan, start_date),
    });
    auditChange(client, companyId, actor, 'subscription', created.id, 'create', 'Subscription created');
    return created;
  });
}

/** A trial is a period of its own, which costs nothing. */
function firstPeriod({ trial_period_days: trial, billing_interval }: SubscriptionPlan, start: string) {
  const firstPaidDay = addDays(start, trial);
  const anchor_day = Number(firstPaidDay.slice(8));
  return {
    status: trial > 0 ? 'trialing' : 'active',
    current_period_start: start,
    current_period_end: trial > 0 ? firstPaidDay : addBillingInterval(start, billing_interval, anchor_day),
    anchor_day,
  };
}

/** Set where the customer asks for a change, and nobody of the company. */
interface CustomerWish {
  /** For Stripe's own record. */
  comment?: string;
}

interface Changed {
  message: string;
  subscription: SubscriptionRow;
}

export async function cancelSubscription(
  companyId: number,
  actor: Actor,
  id: number,
  atPeriodEnd: boolean,
  wish?: CustomerWish,
): Promise<Changed> {
  const stored = await findSubscription(companyId, id, 'Subscription not found');
  await tellStripe(stored, wish, (client, gatewayId) =>
    atPeriodEnd
      ? client.subscriptions.update(gatewayId, {
          cancel_at_period_end: true,
          ...(wish?.comment && { cancellation_details: { comment: wish.comment } }),
        })
      : client.subscriptions.cancel(gatewayId),
  );
  return atPeriodEnd
    ? change(stored, actor, 'Subscription will be canceled at end of current period', { cancel_at_period_end: true })
    : change(stored, actor, 'Subscription canceled immediately', { status: 'canceled', canceled_at: new Date() });
}

export async function pauseSubscription(
  companyId: number,
  actor: Actor,
  id: number,
  wish?: CustomerWish,
): Promise<Changed> {
  const stored = await findSubscription(companyId, id, 'Subscription not found or cannot be paused', ['active']);
  await tellStripe(stored, wish, (client, gatewayId) =>
    client.subscriptions.update(gatewayId, { pause_collection: { behavior: 'mark_uncollectible' } }),
  );
  return change(stored, actor, 'Subscription paused successfully', { status: 'paused', paused_on: todayLocal() });
}

/** Somebody of the company withdraws a planned cancellation by it; a customer has a way of their own for that. */
export async function resumeSubscription(
  companyId: number,
  actor: Actor,
  id: number,
  wish?: CustomerWish,
): Promise<Changed> {
  const missing = 'Subscription not found or cannot be resumed';
  const stored = await findSubscription(companyId, id, missing, ['paused', 'past_due']);
  const withdrawn = wish ? {} : { cancel_at_period_end: false };
  await tellStripe(stored, wish, (client, gatewayId) =>
    client.subscriptions.update(gatewayId, { pause_collection: '', ...withdrawn }),
  );
  return change(stored, actor, 'Subscription resumed successfully', {
    status: 'active',
    ...withdrawn,
    paused_on: null,
    ...(!stored.gateway_subscription_id && periodWithoutPause(stored)),
  });
}

/** Nobody pays for days on which the subscription was paused: its period ends later by so many. */
function periodWithoutPause({ paused_on, current_period_end: end }: SubscriptionRow) {
  const days = paused_on ? Math.round((Date.parse(todayLocal()) - Date.parse(paused_on)) / 86_400_000) : 0;
  if (days <= 0 || !end) return {};
  const current_period_end = addDays(end, days);
  return { current_period_end, anchor_day: Number(current_period_end.slice(8)) };
}

/** Withdraws a cancellation that was planned for the period's end. */
export async function reactivateSubscription(
  companyId: number,
  actor: Actor,
  id: number,
  wish: CustomerWish,
): Promise<Changed> {
  const stored = await findSubscription(companyId, id, 'Subscription not found');
  const cancel_at_period_end = false;
  await tellStripe(stored, wish, (client, gatewayId) =>
    client.subscriptions.update(gatewayId, { cancel_at_period_end }),
  );
  return change(stored, actor, 'Subscription reactivated successfully', { cancel_at_period_end });
}

/** From now on Stripe collects from that card. The subscription there names its customer. */
export async function changeSubscriptionCard(companyId: number, gatewayId: string, card: string): Promise<void> {
  await askStripe(companyId, async (client) => {
    const { customer } = await client.subscriptions.retrieve(gatewayId);
    const customerId = typeof customer === 'string' ? customer : customer.id;
    await client.paymentMethods.attach(card, { customer: customerId });
    await client.customers.update(customerId, { invoice_settings: { default_payment_method: card } });
    await client.subscriptions.update(gatewayId, { default_payment_method: card });
  });
}

/** Has Stripe try the card again now. What it collects is booked when it says so. */
export async function retryPayment(companyId: number, id: number): Promise<SubscriptionRow> {
  const stored = await findSubscription(companyId, id, 'Subscription not found');
  const { gateway_subscription_id: subscription } = stored;
  if (!subscription)
    throw badRequest('This subscription is paid by invoice. Send the customer a reminder of the open one instead.');
  await askStripe(companyId, async (client) => {
    const { data } = await client.invoices.list({ subscription, status: 'open', limit: 1 });
    if (!data[0]) throw badRequest('Stripe has no open invoice for this subscription');
    await client.invoices.pay(data[0].id);
  });
  return stored;
}

async function change(stored: SubscriptionRow, actor: Actor, message: string, columns: Columns): Promise<Changed> {
  const { company_id: companyId, id } = stored;
  const changes = { ...columns, updated_at: new Date() };
  const subscription = await updateRow<SubscriptionRow>(database, 'customer_subscriptions', companyId, id, changes);
  if (!subscription) throw notFound('Subscription not found');
  await logAuditEvent(companyId, actor.id, 'subscription', id, 'update', { summary: message }, actor.ip);
  return { message, subscription };
}

async function findSubscription(
  companyId: number,
  id: number,
  missing: string,
  statuses?: SubscriptionStatus[],
): Promise<SubscriptionRow> {
  const { rows } = await query<SubscriptionRow>(
    `SELECT * FROM customer_subscriptions
     WHERE company_id = $1 AND id = $2 AND ($3::text[] IS NULL OR status = ANY ($3))`,
    [companyId, id, statuses ?? null],
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

/** If Stripe refuses, nothing changes here either: it would go on charging a subscription that looks canceled. */
async function tellStripe(
  { company_id: companyId, gateway_subscription_id: id }: SubscriptionRow,
  wish: CustomerWish | undefined,
  change: (client: Stripe, id: string) => Promise<unknown>,
): Promise<void> {
  if (!id) return;
  await askStripe(
    companyId,
    (client) =>
      change(client, id).catch((error: unknown) => {
        // It is gone there already.
        if (!isStripeRefusal(error) || error.code !== 'resource_missing') throw error;
      }),
    wish !== undefined,
  );
}

/**
 * A customer is heard also where the gateway was switched off, since Stripe would go on charging. Members are not: what they
 * look at may be a copy of the company, whose gateway is off so that it changes nothing outside.
 */
async function askStripe<T>(
  companyId: number,
  question: (client: Stripe) => Promise<T>,
  isAlsoClosed = false,
): Promise<T> {
  const stripe = await getCompanyStripeGateway(companyId, isAlsoClosed);
  if (!stripe) throw badRequest('Stripe bills this subscription, and the company has no active Stripe gateway');
  try {
    return await question(stripe.client);
  } catch (error) {
    throw error instanceof Refusal ? error : stripeRefusal(error);
  }
}
