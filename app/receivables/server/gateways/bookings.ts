// What is to be recorded once a gateway has taken money. It is tried out before the gateway is asked, since afterwards no
// refusal of the books can stop the money; and it is kept where it can't be recorded then.
import { dollarCents } from '../../../documents/common/totals.ts';
import { holdSeries } from '../../../documents/server/numbers.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, isConnectionError, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { openPostingDate } from '../../../ledger/server/year-end/period-lock.ts';
import type { GatewayProvider } from '../../common/gateways.ts';
import {
  type Application,
  type HeldInvoice,
  holdInvoices,
  openCents,
  readApplications,
} from '../payments/applications.ts';
import type { Charge } from '../payments/charges.ts';
import { paymentNumbering, receiveCustomerPayment } from '../payments/customer-payments.ts';
import { holdGatewayId, recordGatewayInvoicePayment } from '../payments/gateway-payments.ts';
import { insertSalesReceipt } from '../receipts/sales-receipts.ts';
import type { GatewayRow } from './gateway-row.ts';
import { providerNames, subscriptionDepositAccountId } from './gateway-settings.ts';

type Fields = Record<string, unknown>;

/** Bodies are those of the forms. Whatever the gateway says of the money itself comes later. */
export type Booking =
  | { type: 'payment'; customerId: number; body: Fields; purpose?: Purpose }
  | { type: 'receipt'; body: Fields }
  | {
      type: 'invoice';
      invoiceId: number;
      /** Keeps the money when the invoice is deleted meanwhile. */
      customerId?: number | null;
      body: { payment_date: string | null; deposit_account_id: number; memo: string | null };
    };

/** What the money is for, where a later area keeps it: its records by their ids, such as `tripId`. */
export type Purpose = Readonly<Record<string, number>>;

/**
 * Hears of each payment that has a purpose, in the transaction that books it: whoever finishes a charge, its record knows. It
 * also runs when the booking is only tried out, and may refuse then; once the money is taken, nothing may.
 */
type PurposeListener = (
  client: Transaction,
  author: Author,
  purpose: Purpose,
  booked: Booked,
  isTaken: boolean,
) => Promise<void>;

const purposeListeners = new Set<PurposeListener>();

export function whenPaidFor(listener: PurposeListener): void {
  purposeListeners.add(listener);
}

/** Money that has arrived, with amounts in its own currency. */
export interface ReceivedMoney {
  provider: GatewayProvider;
  /** The id under which it is booked, once. */
  transactionId: string;
  /** What refunds and statements name. */
  reference: string;
  method: string;
  cents: number;
  currency: string;
  /** What the gateway kept. */
  feeCents: number;
  feeAccountId: number | null;
}

export interface Booked {
  type: 'payment' | 'receipt';
  id: number;
  /** The payment's or the receipt's. */
  number: string;
  alreadyRecorded: boolean;
  /** An earlier request has taken the money, and this one none. */
  isRepeated?: boolean;
  reopenedYears: ReopenedYear[];
}

/** Books money that pays one invoice, where the gateway's money goes unless the caller has chosen another account. */
export async function bookingOfInvoice(
  gateway: GatewayRow,
  { id: invoiceId, customer_id: customerId }: Pick<HeldInvoice, 'id' | 'customer_id'>,
  { payment_date, memo }: { payment_date: string | null; memo: string | null },
  chosenAccountId: number | null = null,
): Promise<Booking> {
  const { company_id: companyId, gateway_provider: provider } = gateway;
  const deposit_account_id = chosenAccountId ?? (await subscriptionDepositAccountId(database, companyId, gateway));
  if (deposit_account_id === null)
    throw new BooksRefusal(
      400,
      `Choose a deposit account for the ${providerNames[provider]} gateway first: there is no Undeposited Funds account either`,
      { success: false },
    );
  return { type: 'invoice', invoiceId, customerId, body: { payment_date, deposit_account_id, memo } };
}

/** What the booking of an amount pays of which invoice. */
export function sharesOf(booking: Booking, cents: number): Application[] {
  if (booking.type === 'invoice') return [{ invoice_id: booking.invoiceId, cents }];
  return booking.type === 'payment' ? readApplications(booking.body.applications) : [];
}

/** The books would not take the money. Its sentence is for members: it may tell of accounts and periods. */
export class BooksRefusal extends Refusal {}

/** Finds out whether the books would take this money. Nothing stays of it. */
export async function rehearse(author: Author, booking: Booking, money: ReceivedMoney): Promise<void> {
  try {
    await tryOut((client) => record(client, author, booking, money, false));
  } catch (error) {
    throw error instanceof Refusal ? new BooksRefusal(error.status, error.message, error.flags) : error;
  }
}

/** Does the work and takes it back, so that whatever would refuse it does so before money moves. */
export async function tryOut(work: (client: Transaction) => Promise<unknown>): Promise<void> {
  const done = new Error('The rehearsal is over');
  await journalTransaction(async (client) => {
    await work(client);
    throw done;
  }).catch((error: unknown) => {
    if (error !== done) throw error;
  });
}

/**
 * Records money that has arrived, once. What the books refuse now is kept, and told to the user as what it is: money that
 * must not be taken again. A database that is away refuses nothing: as after a lost answer of the gateway, the caller's charge
 * stays open, and whoever asks for it next books it.
 */
export async function book(author: Author, booking: Booking, money: ReceivedMoney, source: string): Promise<Booked> {
  const attempt = () => journalTransaction((client) => record(client, author, booking, money, true));
  try {
    return await attempt().catch((error: unknown) => {
      // The lock date moved after the day was chosen: the next attempt takes the new first open day.
      if (error instanceof Refusal && error.status === 403) return attempt();
      throw error;
    });
  } catch (error) {
    const amount = formatMoney(money.cents, money.currency === 'USD' ? '$' : `${money.currency} `);
    const taken = `${providerNames[money.provider]} has taken ${amount}`;
    if (isConnectionError(error) || !(await keepUnbooked(author.companyId, booking, money, source, error)))
      throw new Refusal(
        502,
        `${taken}, but the books could not be reached. Do not take the money again: the payment appears here by itself within half an hour.`,
        { success: false, willBeBooked: true },
      );
    throw new Refusal(
      409,
      `${taken}, but this could not be recorded in the books. Do not take the money again: it is kept in the list of payments to be recorded. ${error instanceof Refusal ? error.message : ''}`.trim(),
      { success: false, charged: true, gateway_transaction_id: money.transactionId },
    );
  }
}

/** A row of `gateway_payments_unbooked`. */
interface UnbookedPayment {
  id: number;
  invoice_id: number | null;
  amount: string;
  gateway_provider: GatewayProvider;
  gateway_transaction_id: string;
  booking: { booking: Booking; money: ReceivedMoney } | null;
  day: string;
}

/** Records money that waits in the list of unbooked payments, as it would have been when it arrived. */
export async function bookListedPayment(client: Transaction, author: Author, id: number): Promise<Booked> {
  const { rows } = await client.query<UnbookedPayment>(
    'SELECT *, created_at::date AS day FROM gateway_payments_unbooked WHERE id = $1 AND company_id = $2',
    [id, author.companyId],
  );
  const [listed] = rows;
  if (!listed) throw badRequest('This payment is in the books already');
  const { booking, money } = listed.booking ?? (await describePortalPayment(client, author.companyId, listed));
  if (booking.type === 'payment') await fitApplications(client, author.companyId, booking.body);
  return record(client, author, booking, money, true);
}

/** Invoices may have been paid otherwise since: what they no longer owe stays with the customer. */
async function fitApplications(client: Transaction, companyId: number, body: Fields): Promise<void> {
  const asked = readApplications(body.applications);
  await holdSeries(client, companyId, paymentNumbering);
  const ids = asked.map((application) => application.invoice_id);
  const invoices = await holdInvoices(client, companyId, ids);
  body.applications = asked.flatMap(({ invoice_id, cents }) => {
    const invoice = invoices.get(invoice_id);
    const open = invoice ? Math.min(cents, openCents(invoice)) : 0;
    return open > 0 ? [{ invoice_id, amount_applied: centsToDecimal(open) }] : [];
  });
}

async function describePortalPayment(
  client: Transaction,
  companyId: number,
  { invoice_id, amount, gateway_provider: provider, gateway_transaction_id: transactionId, day }: UnbookedPayment,
): Promise<{ booking: Booking; money: ReceivedMoney }> {
  if (invoice_id === null) throw badRequest('The invoice that was paid does not exist any more');
  const { rows } = await client.query<Pick<GatewayRow, 'deposit_to_account_id' | 'fee_expense_account_id'>>(
    `SELECT deposit_to_account_id, fee_expense_account_id FROM payment_gateway_settings
     WHERE company_id = $1 AND gateway_provider = $2 ORDER BY is_active DESC, id LIMIT 1`,
    [companyId, provider],
  );
  const depositAccountId = await subscriptionDepositAccountId(client, companyId, rows[0] ?? {});
  if (depositAccountId === null)
    throw badRequest(
      'There is no account to deposit this payment to. Set a deposit account on the payment gateway (or add an Undeposited Funds account), then scan again.',
    );
  const { rows: invoices } = await client.query<{ currency: string }>(
    "SELECT COALESCE(currency, 'USD') AS currency FROM invoices WHERE id = $1",
    [invoice_id],
  );
  return {
    booking: {
      type: 'invoice',
      invoiceId: invoice_id,
      body: { payment_date: day, deposit_account_id: depositAccountId, memo: null },
    },
    money: {
      provider,
      transactionId,
      reference: transactionId,
      method: providerNames[provider],
      cents: toCents(amount)!,
      currency: invoices[0]!.currency,
      feeCents: 0,
      feeAccountId: rows[0]?.fee_expense_account_id ?? null,
    },
  };
}

async function record(
  client: Transaction,
  author: Author,
  booking: Booking,
  money: ReceivedMoney,
  isTaken: boolean,
): Promise<Booked> {
  const { companyId } = author;
  await holdGatewayId(client, companyId, money.transactionId);
  const known = await findBooked(client, companyId, money.transactionId);
  const booked = known ?? (await recordNew(client, author, booking, money, isTaken));
  if (!known && booking.type === 'payment' && booking.purpose)
    for (const listener of purposeListeners) await listener(client, author, booking.purpose, booked, isTaken);
  await client.query('DELETE FROM gateway_payments_unbooked WHERE company_id = $1 AND gateway_transaction_id = $2', [
    companyId,
    money.transactionId,
  ]);
  return booked;
}

async function findBooked(client: Transaction, companyId: number, transactionId: string): Promise<Booked | null> {
  const { rows } = await client.query<Pick<Booked, 'type' | 'id' | 'number'>>(
    `SELECT 'payment' AS type, id, payment_number AS number FROM customer_payments
     WHERE company_id = $1 AND gateway_transaction_id = $2
     UNION ALL
     SELECT 'receipt', id, receipt_number FROM sales_receipts WHERE company_id = $1 AND gateway_transaction_id = $2`,
    [companyId, transactionId],
  );
  return rows[0] ? { ...rows[0], alreadyRecorded: true, reopenedYears: [] } : null;
}

async function recordNew(
  client: Transaction,
  author: Author,
  booking: Booking,
  money: ReceivedMoney,
  isTaken: boolean,
): Promise<Booked> {
  if (booking.type === 'invoice') {
    const isThere = await client.query('SELECT FROM invoices WHERE id = $1', [booking.invoiceId]);
    if (isThere.rowCount > 0 || !booking.customerId) return recordInvoicePayment(client, author, booking, money);
    return recordNew(client, author, unapplied(booking, booking.customerId, money), money, isTaken);
  }
  const charge: Charge = {
    provider: money.provider,
    transactionId: money.transactionId,
    feeCents: await feeInDollars(client, booking, money),
    feeAccountId: money.feeAccountId,
  };
  const common = { payment_method: money.method, reference_number: money.reference };
  // Before the money moves, a locked day is the user's to mend; afterwards the next open one takes it.
  const dayOf = async (date: unknown) =>
    isTaken ? openPostingDate(author.companyId, date as string | null, client) : { date, note: '' };
  if (booking.type === 'receipt') {
    const { date: receipt_date, note } = await dayOf(booking.body.receipt_date);
    const body = { ...booking.body, ...common, receipt_date, notes: joinNotes(booking.body.notes, note) };
    const { id, number, reopenedYears } = await insertSalesReceipt(client, author, body, charge);
    return { type: 'receipt', id, number, alreadyRecorded: false, reopenedYears };
  }
  const { date: payment_date, note } = await dayOf(booking.body.payment_date);
  const body = { ...booking.body, ...common, payment_date, memo: joinNotes(booking.body.memo, note) };
  const payment = await receiveCustomerPayment(client, author, booking.customerId, body, charge);
  const { id, payment_number: number, reopenedYears } = payment;
  return { type: 'payment', id, number, alreadyRecorded: false, reopenedYears };
}

/** The invoice was deleted while it was being paid: the money stays with the customer. */
function unapplied(
  { body }: Extract<Booking, { type: 'invoice' }>,
  customerId: number,
  { cents, currency }: ReceivedMoney,
): Booking {
  const { deposit_account_id: deposit_to_account_id, memo } = body;
  return {
    type: 'payment',
    customerId,
    body: {
      payment_date: body.payment_date ?? todayLocal(),
      payment_amount: centsToDecimal(cents),
      currency,
      deposit_to_account_id,
      memo: joinNotes(memo, 'The invoice was deleted meanwhile'),
    },
  };
}

async function recordInvoicePayment(
  client: Transaction,
  { companyId, userId }: Author,
  { invoiceId, body }: Extract<Booking, { type: 'invoice' }>,
  money: ReceivedMoney,
): Promise<Booked> {
  const { paymentId: id, paymentNumber: number } = await recordGatewayInvoicePayment(client, {
    companyId,
    invoiceId,
    amount: centsToDecimal(money.cents),
    currency: money.currency,
    paymentDate: body.payment_date,
    depositAccountId: body.deposit_account_id,
    fee: centsToDecimal(money.feeCents),
    feeAccountId: money.feeAccountId,
    gatewayProvider: money.provider,
    gatewayTransactionId: money.transactionId,
    method: money.method,
    reference: money.reference,
    memo: body.memo,
    userId,
  });
  return { type: 'payment', id, number, alreadyRecorded: false, reopenedYears: [] };
}

const joinNotes = (own: unknown, note: string) => [own, note].filter(Boolean).join('. ') || null;

/** A payment in another currency is worth what its invoices were booked at, and so is its fee. */
async function feeInDollars(client: Transaction, { body }: Booking, money: ReceivedMoney): Promise<number> {
  const [first] = Array.isArray((body as Fields).applications) ? ((body as Fields).applications as unknown[]) : [];
  if (money.currency === 'USD' || !first) return money.feeCents;
  const { rows } = await client.query<{ exchange_rate: string | null }>(
    'SELECT exchange_rate FROM invoices WHERE id = $1',
    [readId(fieldsOf(first).invoice_id)],
  );
  return dollarCents(money.feeCents, rows[0]?.exchange_rate ?? null);
}

/** Lists money that the gateway has taken and the books refuse, so that it is recorded later. False when it could not. */
async function keepUnbooked(
  companyId: number,
  booking: Booking,
  money: ReceivedMoney,
  source: string,
  error: unknown,
): Promise<boolean> {
  const { provider, transactionId, cents } = money;
  const invoiceId = booking.type === 'invoice' ? booking.invoiceId : null;
  const reason = (error instanceof Error ? error.message : String(error)).slice(0, 1000);
  const content = JSON.stringify({ booking, money });
  try {
    await database.query(
      `INSERT INTO gateway_payments_unbooked
         (company_id, invoice_id, amount, gateway_provider, gateway_transaction_id, source, error, booking)
       VALUES ($1, (SELECT id FROM invoices WHERE id = $2 AND company_id = $1), $3, $4, $5, $6, $7, $8)
       ON CONFLICT (company_id, gateway_transaction_id) DO UPDATE SET error = EXCLUDED.error`,
      [companyId, invoiceId, centsToDecimal(cents), provider, transactionId, source, reason, content],
    );
    return true;
  } catch (failure) {
    console.error(`The payment ${transactionId} was taken, but neither booked nor listed:`, (failure as Error).message);
    return false;
  }
}
