// Books what customers paid through pay links: every half hour, and when somebody wants to know it at once.
import type Stripe from 'stripe';
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { notFound, Refusal } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import { type GatewayPayment, recordGatewayInvoicePayment } from '../payments/gateway-payments.ts';
import { book } from './bookings.ts';
import { subscriptionDepositAccountId } from './gateway-settings.ts';
import { fromMinorUnits } from './minor-units.ts';
import { type PayLink, readLinks, readState } from './pay-links.ts';
import { feeCentsOf, getCompanyStripeGateway, type StripeGateway } from './stripe-client.ts';

/**
 * The part of an invoice that syncing needs. stripe_payment_link_id is its present link; former
 * ones are found in invoice_pay_links.
 */
export interface LinkedInvoice {
  id: number;
  company_id: number;
  invoice_number: string;
  stripe_payment_link_id: string | null;
}

/** What became of one completed checkout. */
export type SyncedSession = { session_id: string } & (GatewayPayment | { error: string });

const noAccount = 'no deposit account is set on the Stripe gateway and there is no Undeposited Funds account';

/** Books the completed checkouts of all links that the invoice ever had, each once and by itself. */
export async function syncStripeInvoicePaymentLink(
  invoice: LinkedInvoice,
  stripe: StripeGateway,
  userId: number | null,
): Promise<SyncedSession[]> {
  const links = await readLinks(invoice.company_id, invoice.id);
  // The present link is usually among the kept ones too, and the set makes sure that it is asked
  // about once. An invoice without a present link adds a null, which the loop skips.
  const ids = new Set([invoice.stripe_payment_link_id, ...links.map((link) => link.stripe_link_id)]);
  const results: SyncedSession[] = [];
  for (const id of ids) {
    if (!id) continue;
    // Null when the invoice names a link of which no row is kept: then no surcharge is known and
    // there is nothing to settle.
    const link = links.find((each) => each.stripe_link_id === id) ?? null;
    for (const session of await readPaidSessions(stripe.client, id)) {
      const result = await bookSession(invoice, stripe, userId, session, link);
      results.push({ session_id: session.id, ...result });
      // A link is settled after its session is booked. When booking fails it stays open, so the
      // next run finds the invoice again and tries once more.
      if (link && !('error' in result)) await settleLink(link);
    }
  }
  return results;
}

/**
 * Whether somebody has used a pay link of the invoice, which the half-hourly job would find out later: who pays elsewhere now
 * would pay twice. What has arrived is booked; a bank payment takes days.
 */
export async function isPaidByLink(companyId: number, invoiceId: number, userId: number | null): Promise<boolean> {
  // Settled links are left out, and without an open one or an active gateway the answer is false
  // before Stripe is asked for anything.
  const links = (await readLinks(companyId, invoiceId)).filter((link) => link.settled_at === null);
  const stripe = links.length > 0 ? await getCompanyStripeGateway(companyId) : null;
  if (!stripe) return false;
  const states = await Promise.all(links.map((link) => readState(stripe, link)));
  if (!states.includes('paying')) return false;
  const { rows } = await database.query<LinkedInvoice>(
    'SELECT id, company_id, invoice_number, stripe_payment_link_id FROM invoices WHERE id = $1 AND company_id = $2',
    [invoiceId, companyId],
  );
  // The results are not looked at: the customer has used the link even if booking failed or the
  // money is still clearing, so the answer is true either way.
  await syncStripeInvoicePaymentLink(rows[0]!, stripe, userId);
  return true;
}

/** A bank payment isn't paid until it has cleared. */
async function readPaidSessions(client: Stripe, linkId: string): Promise<Stripe.Checkout.Session[]> {
  // Expanding brings the payment intent, its charge and the charge's balance transaction along in
  // one request. Without it Stripe sends ids in their place, and factsOf would find neither the
  // fee nor the method.
  const { data } = await client.checkout.sessions.list({
    payment_link: linkId,
    limit: 20,
    expand: ['data.payment_intent.latest_charge.balance_transaction'],
  });
  // Sessions over nothing are dropped, as there is no money to book.
  return data.filter((session) => session.payment_status === 'paid' && session.amount_total);
}

async function bookSession(
  invoice: LinkedInvoice,
  { gateway }: StripeGateway,
  userId: number | null,
  session: Stripe.Checkout.Session,
  link: PayLink | null,
): Promise<GatewayPayment | { error: string }> {
  const { company_id: companyId, invoice_number: number } = invoice;
  const facts = factsOf(session);
  // The surcharge is part of what was paid, so it may not exceed the total. With 103.00 paid and a
  // surcharge of 3.00, 100.00 goes to the invoice and 3.00 is handed on separately.
  const surcharge = Math.min(toCents(link?.surcharge) ?? 0, facts.cents);
  try {
    return await journalTransaction(async (client) => {
      const depositAccountId = await subscriptionDepositAccountId(client, companyId, gateway);
      // Thrown rather than returned, so that it leaves the transaction and becomes an error result
      // like any other failure.
      if (depositAccountId === null) throw new Refusal(400, noAccount);
      return recordGatewayInvoicePayment(client, {
        companyId,
        invoiceId: invoice.id,
        amount: centsToDecimal(facts.cents - surcharge),
        currency: facts.currency,
        paymentDate: facts.date,
        depositAccountId,
        fee: centsToDecimal(facts.feeCents),
        feeAccountId: gateway.fee_expense_account_id,
        surcharge: centsToDecimal(surcharge),
        gatewayProvider: 'stripe',
        gatewayTransactionId: session.id,
        method: facts.method,
        reference: facts.reference,
        memo: `Paid online through the Stripe link on invoice ${number}`,
        userId,
      });
    });
  } catch (error) {
    // The failure becomes a result, so the other sessions of the invoice still get their turn and
    // the caller decides whether to log or to refuse.
    return { error: (error as Error).message };
  }
}

/**
 * The payment intent and its charge may be null, a bare id or the whole object, and just the
 * object is of use. For the rest there are fallbacks, such as the session's own id and date.
 */
function factsOf(session: Stripe.Checkout.Session) {
  const intent = typeof session.payment_intent === 'object' ? session.payment_intent : null;
  const charge = typeof intent?.latest_charge === 'object' ? intent.latest_charge : null;
  const currency = (session.currency ?? 'usd').toUpperCase();
  return {
    cents: fromMinorUnits(session.amount_total ?? 0, currency),
    currency,
    date: localDateStr(new Date((charge?.created ?? session.created) * 1000)),
    method: charge?.payment_method_details?.type === 'us_bank_account' ? 'ACH' : 'Credit Card',
    reference: intent?.id ?? session.id,
    feeCents: feeCentsOf(charge),
  };
}

/**
 * A settled link is no longer looked for by the queries below. If it was switched off before, that
 * earlier time is kept.
 */
async function settleLink({ id }: PayLink): Promise<void> {
  await database.query(
    'UPDATE invoice_pay_links SET settled_at = now(), switched_off_at = COALESCE(switched_off_at, now()) WHERE id = $1',
    [id],
  );
}

/** Answers a user who knows that a customer has paid. */
export async function checkInvoicePayment(companyId: number, invoiceId: number, userId: number | null) {
  const { rows } = await database.query<LinkedInvoice>(
    'SELECT id, company_id, invoice_number, stripe_payment_link_id FROM invoices WHERE id = $1 AND company_id = $2',
    [invoiceId, companyId],
  );
  const [invoice] = rows;
  if (!invoice) throw notFound('Invoice not found');
  // Looks at the present link alone, so an invoice without one is answered before Stripe is asked.
  if (!invoice.stripe_payment_link_id) return { paid: false, reason: 'No payment link created for this invoice' };
  const stripe = await getCompanyStripeGateway(companyId);
  if (!stripe) return { paid: false, reason: 'Stripe not configured' };
  return answerOf(invoice, await syncStripeInvoicePaymentLink(invoice, stripe, userId));
}

/**
 * The order of the cases decides the answer: newly booked payments first, then those known
 * already, then a failure, and last that nothing was paid. A failure is thus reported when no
 * session of the invoice could be booked.
 */
function answerOf({ invoice_number }: LinkedInvoice, results: readonly SyncedSession[]) {
  const booked = results.flatMap((result) => ('error' in result ? [] : [result]));
  const payments = booked
    .filter((result) => !result.alreadyRecorded)
    .map(({ paymentNumber: payment_number, applied, overpaid }) => ({ payment_number, applied, overpaid }));
  if (payments.length > 0) {
    const noun = payments.length === 1 ? 'payment' : 'payments';
    const message = `Recorded ${payments.length} online ${noun} for invoice ${invoice_number}`;
    return { paid: true, payments, invoice_number, message };
  }
  if (booked.length > 0) return { paid: true, already_recorded: true, message: 'Payment was already recorded' };
  // With nothing booked, whatever results there are must be errors, so the first can speak for
  // them.
  const [failed] = results;
  if (failed && 'error' in failed)
    throw new Refusal(409, `Paid in Stripe but not recorded: ${failed.error}`, { paid: true, recorded: false });
  return { paid: false, reason: 'No completed payment found' };
}

/** Asks Stripe for the payments of all companies. */
export async function syncStripeInvoicePayments(): Promise<void> {
  // Nobody waits for the answer of this job, so what goes wrong is logged here instead of being
  // thrown.
  try {
    // Companies without a creator are passed over, because the payments are booked in that user's
    // name.
    const { rows: companies } = await database.query<{ id: number; created_by: number }>(
      `SELECT id, created_by FROM companies
       WHERE created_by IS NOT NULL AND id IN (
         SELECT company_id FROM payment_gateway_settings
         WHERE gateway_provider = 'stripe' AND is_active AND api_key_secret <> ''
       ) ORDER BY id`,
    );
    for (const { id, created_by } of companies) {
      const stripe = await getCompanyStripeGateway(id);
      if (stripe) await syncCompany(id, stripe, created_by);
    }
    // Comes after the companies, so that an old link is asked about once more before it is given
    // up.
    await forgetOldLinks();
  } catch (error) {
    console.error('[Stripe pay links] sync failed:', error);
  }
}

async function syncCompany(companyId: number, stripe: StripeGateway, ownerId: number): Promise<void> {
  // Errors are caught for each invoice, so one that fails doesn't keep the others, or the deleted
  // ones below, from being booked.
  for (const invoice of await findLinkedInvoices(companyId)) {
    const name = `[Stripe pay links] invoice ${invoice.invoice_number}`;
    try {
      for (const result of await syncStripeInvoicePaymentLink(invoice, stripe, ownerId)) {
        if ('error' in result) console.warn(`${name}: not recorded — ${result.error}`);
        else if (!result.alreadyRecorded) console.log(`${name}: recorded ${result.paymentNumber}`);
      }
    } catch (error) {
      console.warn(`${name}: ${(error as Error).message}`);
    }
  }
  // When an invoice is deleted its link remains without an invoice_id, but with the customer and
  // the number that bookOrphan needs.
  const { rows: orphans } = await database.query<PayLink>(
    'SELECT * FROM invoice_pay_links WHERE company_id = $1 AND invoice_id IS NULL AND settled_at IS NULL ORDER BY id',
    [companyId],
  );
  for (const link of orphans) {
    try {
      await bookOrphan(stripe, ownerId, link);
    } catch (error) {
      console.warn(`[Stripe pay links] deleted invoice ${link.invoice_number}: ${(error as Error).message}`);
    }
  }
}

/** Those that may still be paid: through their present link, or through a former one whose payment is clearing. */
async function findLinkedInvoices(companyId: number): Promise<LinkedInvoice[]> {
  // Two kinds are found. An unsettled link counts even if the invoice is paid, since a payment
  // through it may still arrive. An invoice of whose links no row is kept has just its own link
  // id, so it is asked about as long as something is owed.
  const { rows } = await database.query<LinkedInvoice>(
    `SELECT id, company_id, invoice_number, stripe_payment_link_id FROM invoices
     WHERE company_id = $1 AND (
       id IN (SELECT invoice_id FROM invoice_pay_links WHERE company_id = $1 AND settled_at IS NULL)
       OR (stripe_payment_link_id IS NOT NULL AND total_amount > amount_paid AND ${isOwedSql()}
         AND NOT EXISTS (SELECT FROM invoice_pay_links WHERE invoice_id = invoices.id))
     ) ORDER BY id`,
    [companyId],
  );
  return rows;
}

/** The invoice was deleted while its payment was on the way: the money stays with the customer. */
async function bookOrphan({ gateway, client }: StripeGateway, ownerId: number, link: PayLink): Promise<void> {
  const { company_id: companyId, customer_id, invoice_number: number } = link;
  for (const session of await readPaidSessions(client, link.stripe_link_id)) {
    // The date goes into the body; amount, currency, fee, method and reference stay together and
    // are passed on as what the gateway received.
    const { date, ...money } = factsOf(session);
    // No invoice is named in the payment, so the whole amount remains as the customer's credit.
    const body = {
      payment_date: date,
      payment_amount: centsToDecimal(money.cents),
      currency: money.currency,
      deposit_to_account_id: await subscriptionDepositAccountId(database, companyId, gateway),
      memo: `Paid online for invoice ${number}, which was deleted`,
    };
    const author = { companyId, userId: ownerId, actor: { id: ownerId, ip: '' } };
    const feeAccountId = gateway.fee_expense_account_id;
    const received = { provider: 'stripe', transactionId: session.id, feeAccountId, ...money } as const;
    await book(author, { type: 'payment', customerId: customer_id ?? 0, body }, received, 'pay link').catch(
      async (error: unknown) => {
        // What the books refuse is listed. Otherwise this link is all that knows of the money.
        if (error instanceof Refusal && error.flags.charged === true) await settleLink(link);
        // Thrown on so that syncCompany logs it. After an error other than such a refusal the link
        // is still unsettled, and the next run tries again.
        throw error;
      },
    );
    // Reached once a paid session is booked. A link without one stays open, as its payment may
    // still be clearing.
    await settleLink(link);
  }
}

/** Bank payments clear within days. */
async function forgetOldLinks(): Promise<void> {
  // Counts from the day a link was switched off. Links that are still on have no such time, and a
  // comparison with null doesn't hold in SQL, so they are kept however old they are.
  await database.query(
    `UPDATE invoice_pay_links SET settled_at = now()
     WHERE settled_at IS NULL AND switched_off_at < now() - interval '30 days'`,
  );
}
