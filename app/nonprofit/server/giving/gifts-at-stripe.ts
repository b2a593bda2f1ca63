// What was given through a church's links, as its account at Stripe has it.
import type Stripe from 'stripe';
import { query } from '../../../frame/server/database.ts';
import { markCharge } from '../../../receivables/server/subscriptions/stripe-subscriptions.ts';

export interface FoundGift {
  paymentId: string;
  invoiceId: string | null;
  subscriptionId: string | null;
  fundId: number;
  feeCovered: boolean;
  name: string | null;
  email: string | null;
}

/** An invoice may be paid long after Stripe wrote it, while it tries the card again. */
const slowestPayment = 60 * 86_400;

/** Several companies may take their money through one account. */
export const isOfPage = (companyId: number, metadata: Stripe.Metadata | null | undefined): boolean =>
  metadata?.cv_giving === '1' && metadata.cv_company_id === String(companyId);

/** Those that the books don't have yet, made since a moment in seconds; oldest first. */
export async function findNewGifts(client: Stripe, companyId: number, since: number): Promise<FoundGift[]> {
  const found: FoundGift[] = [];
  for await (const { id, status, metadata } of client.paymentIntents.list({ created: { gte: since }, limit: 100 })) {
    if (status !== 'succeeded' || !isOfPage(companyId, metadata)) continue;
    found.push({
      paymentId: id,
      invoiceId: null,
      subscriptionId: null,
      name: null,
      email: null,
      ...choiceOf(metadata),
    });
  }
  const known = await findKnown(
    companyId,
    'stripe_payment_id',
    found.map((gift) => gift.paymentId),
  );
  const { rowCount } = await query("SELECT FROM ch_giving_links WHERE company_id = $1 AND mode = 'monthly' LIMIT 1", [
    companyId,
  ]);
  const monthly = rowCount > 0 ? await findMonthlyGifts(client, companyId, since - slowestPayment) : [];
  return [...found.filter((gift) => !known.has(gift.paymentId)), ...monthly].reverse();
}

const choiceOf = (metadata: Stripe.Metadata) => ({
  fundId: Number(metadata.cv_fund_id),
  feeCovered: metadata.cv_fee_covered === '1',
});

async function findKnown(
  companyId: number,
  column: 'stripe_payment_id' | 'stripe_invoice_id',
  ids: readonly string[],
): Promise<Set<string>> {
  const { rows } = await query<{ id: string }>(
    `SELECT ${column} AS id FROM ch_online_gifts WHERE company_id = $1 AND ${column} = ANY ($2)`,
    [companyId, ids],
  );
  return new Set(rows.map((row) => row.id));
}

/** Their payments don't say what they are for; the invoices that Stripe writes each month do. */
async function findMonthlyGifts(client: Stripe, companyId: number, since: number): Promise<FoundGift[]> {
  const invoices: Stripe.Invoice[] = [];
  for await (const invoice of client.invoices.list({ status: 'paid', created: { gte: since }, limit: 100 }))
    if (isOfPage(companyId, invoice.parent?.subscription_details?.metadata)) invoices.push(invoice);
  const known = await findKnown(
    companyId,
    'stripe_invoice_id',
    invoices.map((invoice) => invoice.id),
  );
  const found: FoundGift[] = [];
  for (const invoice of invoices) {
    if (known.has(invoice.id)) continue;
    const { subscription, metadata } = invoice.parent!.subscription_details!;
    const { data: payments } = await client.invoicePayments.list({
      invoice: invoice.id,
      status: 'paid',
      limit: 5,
      expand: ['data.payment.payment_intent'],
    });
    for (const { payment } of payments) {
      const intent = payment.payment_intent as Stripe.PaymentIntent | undefined;
      if (!intent) continue;
      await markCharge(client, intent);
      found.push({
        paymentId: intent.id,
        invoiceId: invoice.id,
        subscriptionId: typeof subscription === 'string' ? subscription : subscription.id,
        name: invoice.customer_name,
        email: invoice.customer_email,
        ...choiceOf(metadata!),
      });
    }
  }
  return found;
}
