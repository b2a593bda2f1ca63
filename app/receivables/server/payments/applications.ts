// Which invoices a payment or credit pays. An invoice is paid in its own currency, while its receivable falls by dollars,
// as the books are kept. Both are worked out here, with the invoices locked, so that nobody pays what is paid already.
import { dollarCents } from '../../../documents/common/totals.ts';
import { readAmount } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { unissuedStatuses } from '../../../sales/server/invoices/invoice-kind.ts';
import { moveAmountsPaid } from '../../../sales/server/invoices/paid-state.ts';

/** A part of an invoice, in the invoice's currency. */
export interface Application {
  invoice_id: number;
  cents: number;
}

export interface PricedApplication extends Application {
  /** By so much the customer's receivable falls. */
  dollarCents: number;
}

export interface HeldInvoice {
  id: number;
  customer_id: number | null;
  invoice_number: string;
  status: string;
  currency: string | null;
  exchange_rate: string | null;
  total_amount: string;
  amount_paid: string;
  ar_account_id: number | null;
}

/** The two tables that say what pays an invoice, by the column that names the payment or the credit. */
export type Payer = { column: 'payment_id' | 'credit_id'; id: number };

const tableOf = (payer: Payer) =>
  payer.column === 'payment_id' ? 'customer_payment_applications' : 'customer_credit_applications';

/** The list `applications` of a body. */
export function readApplications(value: unknown): Application[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw badRequest('applications must be an array');
  const applications = value.map((each) => {
    const { invoice_id, amount_applied } = fieldsOf(each);
    const id = readId(invoice_id);
    const cents = readAmount(amount_applied);
    if (id === null) throw badRequest('An application names no invoice');
    if (cents === null) throw badRequest('The amount applied to an invoice must be above 0');
    return { invoice_id: id, cents };
  });
  if (new Set(applications.map((each) => each.invoice_id)).size < applications.length)
    throw badRequest('An invoice is named twice');
  return applications;
}

/** Locks invoices of the company by id, as everybody does who pays several. */
export async function holdInvoices(
  client: Transaction,
  companyId: number,
  ids: readonly number[],
): Promise<Map<number, HeldInvoice>> {
  if (ids.length === 0) return new Map();
  const { rows } = await client.query<HeldInvoice>(
    `SELECT id, customer_id, invoice_number, status, currency, exchange_rate, total_amount, amount_paid, ar_account_id
     FROM invoices WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR NO KEY UPDATE`,
    [companyId, ids],
  );
  return new Map(rows.map((invoice) => [invoice.id, invoice]));
}

/** One invoice as it stands now, for what is asked before money moves. */
export async function readPayableInvoice(companyId: number, id: number | null): Promise<HeldInvoice> {
  const { rows } = await database.query<HeldInvoice>('SELECT * FROM invoices WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  if (!rows[0]) throw notFound('Invoice not found');
  return rows[0];
}

export const currencyOf = (invoice: HeldInvoice): string => invoice.currency || 'USD';

/** Drafts owe nothing yet, void invoices nothing any more. */
export const isOwed = (invoice: HeldInvoice): boolean => !unissuedStatuses.includes(invoice.status.toLowerCase());

/** What an invoice still owes, in its currency. */
export function openCents(invoice: HeldInvoice): number {
  return isOwed(invoice) ? Math.max(toCents(invoice.total_amount)! - toCents(invoice.amount_paid)!, 0) : 0;
}

/** Refuses invoices of others and more than an invoice owes. */
export function requirePayable(
  invoices: Map<number, HeldInvoice>,
  customerId: number | null,
  applications: readonly Application[],
): void {
  for (const { invoice_id, cents } of applications) {
    const invoice = invoices.get(invoice_id);
    if (!invoice) throw notFound('Invoice not found');
    const name = `Invoice ${invoice.invoice_number}`;
    if (invoice.customer_id !== customerId) throw badRequest(`${name} belongs to another customer`);
    if (!isOwed(invoice)) throw badRequest(`${name} is ${invoice.status} and cannot take a payment`);
    const open = openCents(invoice);
    if (cents > open)
      throw badRequest(
        `${name} owes ${formatMoney(open, '')} only, less than the ${formatMoney(cents, '')} applied to it`,
      );
  }
}

/** Adds what each application takes off the receivable. The last one of an invoice takes the cents that converting left. */
export async function priceApplications(
  client: Transaction,
  invoices: Map<number, HeldInvoice>,
  applications: readonly Application[],
): Promise<PricedApplication[]> {
  const foreign = applications.filter(({ invoice_id }) => currencyOf(invoices.get(invoice_id)!) !== 'USD');
  const credited = foreign.length > 0 ? await readCredited(client, foreign) : new Map<number, Credited>();
  return applications.map((application) => {
    const { invoice_id, cents } = application;
    const invoice = invoices.get(invoice_id)!;
    const dollars = dollarCents(cents, invoice.exchange_rate);
    const before = credited.get(invoice_id);
    if (!before || cents < openCents(invoice)) return { ...application, dollarCents: dollars };
    const left = dollarCents(toCents(invoice.total_amount)!, invoice.exchange_rate) - before.cents;
    // More than rounding has left comes from elsewhere, such as an older payment.
    return { ...application, dollarCents: Math.abs(left - dollars) <= before.count ? left : dollars };
  });
}

interface Credited {
  cents: number;
  count: number;
}

/** What has been taken off the receivables of these invoices so far. */
async function readCredited(client: Transaction, applications: readonly Application[]): Promise<Map<number, Credited>> {
  const { rows } = await client.query<{ invoice_id: number; dollars: string; count: number }>(
    `SELECT invoice_id, sum(base_currency_amount) AS dollars, count(*)::integer AS count
     FROM (
       SELECT invoice_id, base_currency_amount FROM customer_payment_applications
       WHERE invoice_id = ANY ($1) AND NOT is_reversed
       UNION ALL
       SELECT invoice_id, base_currency_amount FROM customer_credit_applications
       WHERE invoice_id = ANY ($1) AND NOT is_reversed
     ) application GROUP BY invoice_id`,
    [applications.map((each) => each.invoice_id)],
  );
  return new Map(rows.map((row) => [row.invoice_id, { cents: toCents(row.dollars)!, count: row.count }]));
}

/** Keeps what is applied and moves the invoices. They are locked already. */
export async function storeApplications(
  client: Transaction,
  companyId: number,
  payer: Payer,
  applications: readonly PricedApplication[],
  paymentDate: string,
): Promise<void> {
  if (applications.length === 0) return;
  await client.query(
    `INSERT INTO ${tableOf(payer)} (company_id, ${payer.column}, invoice_id, amount_applied, base_currency_amount)
     SELECT $1, $2, invoice_id, amount, dollars
     FROM unnest($3::integer[], $4::numeric[], $5::numeric[]) AS given (invoice_id, amount, dollars)`,
    [
      companyId,
      payer.id,
      applications.map((each) => each.invoice_id),
      applications.map((each) => centsToDecimal(each.cents)),
      applications.map((each) => centsToDecimal(each.dollarCents)),
    ],
  );
  await moveAmountsPaid(client, companyId, applications, paymentDate);
}

/** What the payment or credit pays at present, each invoice once. */
export async function readLiveApplications(client: Transaction, payer: Payer): Promise<PricedApplication[]> {
  const { rows } = await client.query<{ invoice_id: number; amount_applied: string; base_currency_amount: string }>(
    `SELECT invoice_id, sum(amount_applied) AS amount_applied, sum(base_currency_amount) AS base_currency_amount
     FROM ${tableOf(payer)} WHERE ${payer.column} = $1 AND NOT is_reversed GROUP BY invoice_id`,
    [payer.id],
  );
  return rows.map((row) => ({
    invoice_id: row.invoice_id,
    cents: toCents(row.amount_applied)!,
    dollarCents: toCents(row.base_currency_amount)!,
  }));
}

/** Lets these invoices, which are locked already, owe again what was applied. */
export async function reverseApplications(
  client: Transaction,
  companyId: number,
  payer: Payer,
  invoices: Map<number, HeldInvoice>,
  applications: readonly Application[],
): Promise<void> {
  if (applications.length === 0) return;
  await client.query(
    `UPDATE ${tableOf(payer)} SET is_reversed = TRUE
     WHERE ${payer.column} = $1 AND NOT is_reversed AND invoice_id = ANY ($2)`,
    [payer.id, applications.map((each) => each.invoice_id)],
  );
  const moves = applications.map(({ invoice_id, cents }) => ({ invoice_id, cents: -cents }));
  for (const { id, amount_paid } of await moveAmountsPaid(client, companyId, moves))
    invoices.get(id)!.amount_paid = amount_paid;
}

export const dollarsOf = (applications: readonly PricedApplication[]): number =>
  applications.reduce((sum, each) => sum + each.dollarCents, 0);
