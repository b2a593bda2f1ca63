// Subscriptions that Stripe bills and collects. What it did is read back and booked; nothing here charges a card.
import type Stripe from 'stripe';
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { actAs } from '../../../frame/server/audit.ts';
import { database, query } from '../../../frame/server/database.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { authorOfCompany } from '../company-author.ts';
import { subscriptionDepositAccountId } from '../gateways/gateway-settings.ts';
import { fromMinorUnits } from '../gateways/minor-units.ts';
import {
  chargeStamp,
  getCompanyStripeGateway,
  type StripeGateway,
  stripeInvoiceFee,
} from '../gateways/stripe-client.ts';
import { recordGatewayInvoicePayment } from '../payments/gateway-payments.ts';
import { type BilledSubscription, postSubscriptionInvoice } from './renewals.ts';

/**
 * What one reading of one subscription did. recorded and paid count what is new, but failed counts
 * all unpaid invoices that Stripe has tried to collect, also those known from earlier runs.
 * skipped holds reasons in words, for the log.
 */
export interface SyncResult {
  recorded: number;
  paid: number;
  failed: number;
  skipped: string[];
}

/** Reads what Stripe has billed since the subscription began here, and follows its state. */
export async function syncGatewaySubscription(subscription: BilledSubscription): Promise<SyncResult> {
  // syncInvoice adds to this same object, so what was counted before an error is kept.
  const result: SyncResult = { recorded: 0, paid: 0, failed: 0, skipped: [] };
  const { company_id: companyId, gateway_subscription_id: gatewayId, start_date } = subscription;
  const stripe = await getCompanyStripeGateway(companyId);
  // Nothing is read and the subscription stays as it is. The reason goes to the log by way of
  // skipped.
  if (!stripe) return { ...result, skipped: ['the company has no active Stripe gateway'] };
  // Stripe wants seconds, and Date.parse gives milliseconds. The text has no zone, so the day
  // begins at local midnight. One page is read, the newest 24: two years of a monthly plan, or 24
  // days of a daily one.
  const { data } = await stripe.client.invoices.list({
    subscription: gatewayId!,
    created: { gte: Math.floor(Date.parse(`${start_date}T00:00:00`) / 1000) },
    limit: 24,
  });
  // Stripe lists the newest first. Turned round, older periods are booked before later ones.
  const invoices = data.toReversed();
  for (const invoice of invoices) {
    // Invoices over nothing, as for a trial, are not booked, nor are drafts and voided ones.
    if (!invoice.total || !['open', 'paid', 'uncollectible'].includes(invoice.status ?? '')) continue;
    try {
      await syncInvoice(stripe, subscription, invoice, result);
    } catch (error) {
      // One invoice that cannot be booked does not keep the others from it, nor the state of the
      // subscription from being followed below.
      result.skipped.push(`${invoice.number ?? invoice.id}: ${(error as Error).message}`);
    }
  }
  // A draft becomes an invoice within the hour: the period stays due until it was read.
  await followStripe(
    stripe.client,
    subscription,
    invoices.some((invoice) => invoice.status === 'draft'),
  );
  return result;
}

/**
 * Brings one invoice of Stripe into the books and then its outcome. It may run for the same
 * invoice any number of times: the stored row says what was done already, and only the missing
 * steps follow.
 */
async function syncInvoice(
  stripe: StripeGateway,
  subscription: BilledSubscription,
  invoice: Stripe.Invoice,
  result: SyncResult,
): Promise<void> {
  const { rows } = await query<{ invoice_id: number | null; status: string }>(
    'SELECT invoice_id, status FROM subscription_invoices WHERE subscription_id = $1 AND gateway_invoice_id = $2',
    [subscription.id, invoice.id],
  );
  const known = rows[0];
  // A known row can have no invoice any more, since deleting the invoice sets the column to null.
  // It is then not written anew, and no payment is booked for it.
  const invoiceId = known ? known.invoice_id : await recordInvoice(subscription, invoice);
  if (!known) result.recorded += 1;
  if (invoice.status !== 'paid') {
    // Not tried yet, so the row stays pending, which brings the subscription back into the billing
    // run.
    if (!invoice.attempted) return;
    result.failed += 1;
    // Noted once for each invoice. Otherwise every nightly reading of the same failure would raise
    // failed_payment_count.
    if (known?.status !== 'failed') await handleInvoicePaymentFailed(invoice);
  } else if (known?.status !== 'paid' && invoiceId !== null) {
    // A row marked as failed comes here too, when a later attempt of Stripe has succeeded.
    result.paid += await recordPayments(stripe, subscription, invoice, invoiceId);
  }
}

async function recordInvoice(subscription: BilledSubscription, invoice: Stripe.Invoice): Promise<number> {
  // For a renewal, the period on Stripe's invoice itself looks back at the time before it, while
  // that of the line is what the customer pays for. The invoice's own period serves only where
  // there is no line.
  const period = invoice.lines.data[0]?.period;
  const author = await authorOfCompany(subscription.company_id);
  // Stripe gives amounts in the smallest unit of the currency: 1999 in US dollars becomes 19.99.
  const billed = {
    amount: centsToDecimal(fromMinorUnits(invoice.total, invoice.currency)),
    periodStart: dayOf(period?.start ?? invoice.period_start),
    periodEnd: dayOf(period?.end ?? invoice.period_end),
    gatewayInvoiceId: invoice.id,
  };
  const { invoiceId } = await actAs(author.actor, () =>
    journalTransaction((client) => postSubscriptionInvoice(client, subscription, billed, author)),
  );
  return invoiceId;
}

/**
 * Stripe counts seconds and Date milliseconds. The answer is the local day, which can differ from
 * the day in UTC.
 */
const dayOf = (seconds: number) => localDateStr(new Date(seconds * 1000));

/** Answers how many payments are new. */
async function recordPayments(
  { client, gateway }: StripeGateway,
  subscription: BilledSubscription,
  invoice: Stripe.Invoice,
  invoiceId: number,
): Promise<number> {
  const { company_id: companyId, id } = subscription;
  // Without expand, Stripe would give only the id of the payment intent, and the cast below and
  // the charge in markCharge need the whole object.
  const { data: payments } = await client.invoicePayments.list({
    invoice: invoice.id,
    status: 'paid',
    limit: 5,
    expand: ['data.payment.payment_intent'],
  });
  // Nothing tells where this money went, so no payment is booked. The error ends in skipped, and
  // the invoice stays recorded without being marked as paid.
  if (payments.length === 0) throw new Error('it was paid outside of Stripe');
  const { userId } = await authorOfCompany(companyId);
  const paidAt = invoice.status_transitions?.paid_at ?? invoice.created;
  // One fee for the whole invoice. It is booked with the first payment and set to 0 after it, so
  // that two payments do not carry it twice.
  let fee = await stripeInvoiceFee(client, invoice.id);
  let booked = 0;
  for (const { amount_paid, payment } of payments) {
    const intent = payment.payment_intent as Stripe.PaymentIntent | undefined;
    if (!intent || !amount_paid) continue;
    // The stamp comes before the booking. The other way round, a failed call to Stripe would leave
    // a payment in the books whose charge bears no stamp.
    await markCharge(client, intent);
    // Each payment has a transaction of its own. If the second fails, the first stays booked, and
    // the next reading finds it as alreadyRecorded and does not count it again.
    const recorded = await journalTransaction(async (tx) => {
      const depositAccountId = await subscriptionDepositAccountId(tx, companyId, gateway);
      if (depositAccountId === null) throw new Error('there is no deposit account for the Stripe gateway');
      return recordGatewayInvoicePayment(tx, {
        companyId,
        invoiceId,
        amount: centsToDecimal(fromMinorUnits(amount_paid, invoice.currency)),
        currency: invoice.currency.toUpperCase(),
        paymentDate: dayOf(paidAt),
        depositAccountId,
        fee,
        feeAccountId: gateway.fee_expense_account_id,
        gatewayProvider: 'stripe',
        gatewayTransactionId: intent.id,
        method: 'Credit Card',
        reference: intent.id,
        memo: `Collected by Stripe for ${subscription.plan_name}`,
        userId,
      });
    });
    if (!recorded.alreadyRecorded) booked += 1;
    fee = 0;
  }
  // Comes last: an error above leaves the row unpaid, and the next reading takes up the payments
  // again.
  await query(
    `UPDATE subscription_invoices SET status = 'paid', payment_succeeded_at = to_timestamp($3)
     WHERE subscription_id = $1 AND gateway_invoice_id = $2`,
    [id, invoice.id, paidAt],
  );
  return booked;
}

/** Stripe made this charge by itself, so it lacks the stamp that keeps it from being recorded again. */
export async function markCharge(client: Stripe, { id, latest_charge }: Stripe.PaymentIntent): Promise<void> {
  const charge = typeof latest_charge === 'string' ? latest_charge : latest_charge?.id;
  // Stripe merges metadata by key, so other entries stay. The intent and its charge both get the
  // stamp.
  await client.paymentIntents.update(id, { metadata: chargeStamp });
  if (charge) await client.charges.update(charge, { metadata: chargeStamp });
}

/**
 * The states of Stripe in the words of customer_subscriptions. One that is not listed leaves the
 * status as it was read.
 */
const statuses: Record<string, string> = {
  active: 'active',
  trialing: 'trialing',
  past_due: 'past_due',
  unpaid: 'past_due',
  incomplete: 'past_due',
  canceled: 'canceled',
  incomplete_expired: 'canceled',
};

/**
 * Takes over status, cancellation and period from Stripe. The dates are not worked out here with
 * nextSubscriptionPeriod, because Stripe decides when a period begins.
 */
async function followStripe(client: Stripe, subscription: BilledSubscription, isBilling: boolean): Promise<void> {
  const state = await client.subscriptions.retrieve(subscription.gateway_subscription_id!);
  const [item] = state.items.data;
  // Checked first, because Stripe keeps calling a subscription active while its collection is
  // paused.
  const status = state.pause_collection ? 'paused' : (statuses[state.status] ?? subscription.status);
  // Null keeps the stored dates through COALESCE. Say a period ended on 1 May and the invoice is
  // still a draft that night: the end stays 1 May, the next night finds the subscription again,
  // and only then do the dates move on.
  const period = isBilling || !item ? null : item;
  // A subscription canceled here is not revived by what Stripe says, and canceled_at keeps the
  // first moment it was given.
  await database.query(
    `UPDATE customer_subscriptions SET status = $2, cancel_at_period_end = $3, updated_at = now(),
       canceled_at = CASE WHEN $2 = 'canceled' THEN COALESCE(canceled_at, now()) ELSE canceled_at END,
       current_period_start = COALESCE($4, current_period_start), current_period_end = COALESCE($5, current_period_end)
     WHERE id = $1 AND status <> 'canceled'`,
    [
      subscription.id,
      status,
      state.cancel_at_period_end,
      period && dayOf(period.current_period_start),
      period && dayOf(period.current_period_end),
    ],
  );
}

/** The Stripe subscription that an invoice of Stripe belongs to, if any. */
export function stripeInvoiceSubscriptionId(invoice: Stripe.Invoice): string | null {
  // Stripe gives an id, or the whole object where it was expanded.
  const subscription = invoice.parent?.subscription_details?.subscription;
  return (typeof subscription === 'string' ? subscription : subscription?.id) ?? null;
}

/** Notes that Stripe could not collect a period. A canceled subscription stays canceled. */
export async function handleInvoicePaymentFailed(invoice: Stripe.Invoice): Promise<void> {
  const gatewayId = stripeInvoiceSubscriptionId(invoice);
  // An invoice that belongs to no subscription changes nothing.
  if (!gatewayId) return;
  // The Stripe id is unique only within a company, so more than one row can come back, hence the
  // loop.
  const { rows } = await query<{ id: number }>(
    `UPDATE customer_subscriptions SET failed_payment_count = failed_payment_count + 1, last_payment_attempt = now(),
       status = CASE WHEN status = 'canceled' THEN status ELSE 'past_due' END, updated_at = now()
     WHERE gateway_subscription_id = $1 RETURNING id`,
    [gatewayId],
  );
  for (const { id } of rows) {
    // Only a pending row is marked, so one already paid is left alone. True sorts above false in
    // descending order, which puts the row with this very Stripe invoice first. With no pending
    // row the inner query gives null, and nothing changes.
    await query(
      `UPDATE subscription_invoices SET status = 'failed', payment_failed_at = now(), gateway_invoice_id = $2,
         failure_reason = 'Stripe payment failed'
       WHERE id = (
         SELECT id FROM subscription_invoices WHERE subscription_id = $1 AND status = 'pending'
         ORDER BY gateway_invoice_id IS NOT DISTINCT FROM $2 DESC, created_at DESC, id DESC LIMIT 1
       )`,
      [id, invoice.id],
    );
    console.log(`Payment of subscription #${id} failed; it is past due`);
  }
}
