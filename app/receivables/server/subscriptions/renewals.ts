// The invoice of one period of a subscription: written once, sent by e-mail, and followed by the next period.
import { addDays, formatDateOnPaper } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, actAs } from '../../../frame/server/audit.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { emailInvoice } from '../../../sales/server/document-mails.ts';
import { insertInvoice } from '../../../sales/server/invoices/invoices.ts';
import { authorOfCompany } from '../company-author.ts';
import { findPayLink } from '../gateways/pay-links.ts';
import { wantsMailOf } from '../payers/mail-choices.ts';
import { nextSubscriptionPeriod } from './billing-periods.ts';
import type { SubscriptionRow } from './subscriptions.ts';

/** A subscription with what its invoice says. */
export interface BilledSubscription extends SubscriptionRow {
  current_period_start: string;
  current_period_end: string;
  amount: string;
  plan_name: string;
  billing_interval: string | null;
  income_account_id: number | null;
  customer_name: string;
  customer_email: string | null;
  /** The company's usual terms, if it has any. */
  term_name: string | null;
  net_days: number | null;
  company_name: string;
}

export const billedSql = `SELECT subscription.*, plan_name, billing_interval, income_account_id, customer_name,
    customer.email AS customer_email, term_name, net_days, company.name AS company_name
  FROM customer_subscriptions subscription JOIN subscription_plans plan ON plan.id = subscription_plan_id
    JOIN customers customer ON customer.id = subscription.customer_id
    JOIN companies company ON company.id = subscription.company_id
    LEFT JOIN LATERAL (
      SELECT term_name, net_days FROM payment_terms
      WHERE company_id = company.id AND is_default AND is_active ORDER BY id LIMIT 1
    ) term ON TRUE`;

export async function readBilled(id: number): Promise<BilledSubscription | null> {
  const { rows } = await query<BilledSubscription>(`${billedSql} WHERE subscription.id = $1`, [id]);
  return rows[0] ?? null;
}

export interface RenewalInvoice {
  invoiceId: number;
  invoiceNumber: string;
}

/**
 * Bills the period that has ended, moves to the next one, and sends the invoice. Null when there was nothing to bill: the
 * period was a trial, the subscription ends with it, or somebody has billed it at the same moment.
 */
export async function createSubscriptionRenewalInvoice(
  subscription: BilledSubscription,
): Promise<RenewalInvoice | null> {
  const author = await authorOfCompany(subscription.company_id);
  return actAs(author.actor, async () => {
    const renewal = await journalTransaction((client) => renew(client, author, subscription)).catch(deferIfLocked);
    if (renewal && subscription.customer_email) await sendInvoice(author, renewal.invoiceId);
    return renewal;
  });
}

async function renew(
  client: Transaction,
  author: Author,
  subscription: BilledSubscription,
): Promise<RenewalInvoice | null> {
  const { id, current_period_start: periodStart, current_period_end: periodEnd, amount } = subscription;
  const { rows } = await client.query<SubscriptionRow>(
    `SELECT * FROM customer_subscriptions
     WHERE id = $1 AND current_period_start = $2 AND current_period_end = $3 AND status IN ('active', 'trialing')
     FOR NO KEY UPDATE`,
    [id, periodStart, periodEnd],
  );
  const [held] = rows;
  if (!held) return null;
  if (held.cancel_at_period_end) {
    await client.query(
      `UPDATE customer_subscriptions SET status = 'canceled', canceled_at = now(), updated_at = now() WHERE id = $1`,
      [id],
    );
    return null;
  }
  const renewal =
    held.status === 'trialing'
      ? null
      : await postSubscriptionInvoice(client, subscription, { amount, periodStart, periodEnd }, author);
  const { nextPeriodStart, nextPeriodEnd } = nextSubscriptionPeriod(subscription);
  await client.query(
    `UPDATE customer_subscriptions
     SET status = 'active', current_period_start = $2, current_period_end = $3, updated_at = now() WHERE id = $1`,
    [id, nextPeriodStart, nextPeriodEnd],
  );
  return renewal;
}

export interface BilledPeriod {
  amount: string;
  periodStart: string;
  periodEnd: string;
  /** Where Stripe wrote an invoice for it. */
  gatewayInvoiceId?: string;
}

/** A locked day refuses every new invoice. The mark on the error says that the next night tries again. */
function deferIfLocked(error: unknown): never {
  if (error instanceof Refusal && error.status === 403) Object.assign(error, { lockDeferred: true });
  throw error;
}

/** Writes the invoice of a period, dated today. */
export async function postSubscriptionInvoice(
  client: Transaction,
  subscription: BilledSubscription,
  { amount, periodStart, periodEnd, gatewayInvoiceId }: BilledPeriod,
  author: Author,
): Promise<RenewalInvoice> {
  const { plan_name, customer_id, income_account_id: account_id, company_id, id } = subscription;
  const invoice_date = todayLocal();
  const period = `${formatDateOnPaper(periodStart)} – ${formatDateOnPaper(periodEnd)}`;
  const content = {
    customer_id,
    invoice_date,
    due_date: addDays(invoice_date, subscription.net_days ?? 0),
    payment_terms: subscription.term_name,
    items: [{ description: `${plan_name}, ${period}`, quantity: 1, unit_price: amount, account_id }],
  };
  const invoice = await insertInvoice(client, author, content, 'program').catch(deferIfLocked);
  await client.query(
    `INSERT INTO subscription_invoices
       (company_id, subscription_id, invoice_id, period_start, period_end, amount, gateway_invoice_id)
     VALUES ($1, $2, $3, $4, $5, $6, $7)`,
    [company_id, id, invoice.id, periodStart, periodEnd, amount, gatewayInvoiceId ?? null],
  );
  return { invoiceId: invoice.id, invoiceNumber: invoice.invoice_number };
}

/** The invoice stands, whether or not its message leaves. Customers may do without these. */
export async function sendInvoice(author: Author, invoiceId: number): Promise<void> {
  try {
    if (!(await wantsMailOf(invoiceId, 'email_invoices'))) return;
    await emailInvoice(author, invoiceId, {}, findPayLink);
  } catch (error) {
    console.warn(`Invoice #${invoiceId} was not sent: ${(error as Error).message}`);
  }
}
