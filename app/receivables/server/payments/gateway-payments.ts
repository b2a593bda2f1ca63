// Money that a gateway has confirmed. It has arrived, so it is booked whatever the books say: on the first open day, and
// what the invoice no longer owes stays with the customer.
import { dollarCents } from '../../../documents/common/totals.ts';
import { toCents } from '../../../frame/common/money.ts';
import { currentActor } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { openPostingDate } from '../../../ledger/server/year-end/period-lock.ts';
import { currencyOf, dollarsOf, holdInvoices, openCents, priceApplications } from './applications.ts';
import { insertPayment, takePaymentNumber } from './customer-payments.ts';

type Amount = number | string;

export interface GatewayPaymentRequest {
  companyId: number;
  invoiceId: number;
  /** What the invoice gets, in its currency unless `currency` says US dollars. */
  amount: Amount;
  currency?: string;
  /** The day on which the money moved. */
  paymentDate: string | null;
  depositAccountId: number;
  /** What the gateway kept, in the currency of the amount; 0 when unknown. */
  fee: Amount;
  /** Without one the fee goes to "Merchant Fees". */
  feeAccountId: number | null;
  /** What the customer paid on top of the amount for that fee. */
  surcharge?: Amount;
  gatewayProvider: 'stripe' | 'paypal';
  gatewayTransactionId: string;
  method: string;
  reference: string | null;
  memo: string | null;
  userId: number | null;
}

export interface GatewayPayment {
  paymentId: number;
  paymentNumber: string;
  /** What the invoice took of the amount, as a decimal number in its currency. */
  applied: number;
  overpaid: number;
  /** The gateway's id was booked before: nothing was written now. */
  alreadyRecorded: boolean;
  transactionId: number;
  postedDate: string;
}

/** Books one payment of one invoice, once for each id of the gateway. Called before the transaction locks anything. */
export async function recordGatewayInvoicePayment(
  client: Transaction,
  request: GatewayPaymentRequest,
): Promise<GatewayPayment> {
  const { companyId, invoiceId, gatewayProvider: provider, gatewayTransactionId: transactionId, userId } = request;
  const known = await findRecorded(client, companyId, transactionId);
  if (known) return known;
  const cents = toCents(request.amount);
  if (cents === null || cents <= 0) throw badRequest('The payment amount must be above 0');
  const posting = await openPostingDate(companyId, request.paymentDate, client);
  const number = await takePaymentNumber(client, companyId);
  const invoices = await holdInvoices(client, companyId, [invoiceId]);
  const invoice = invoices.get(invoiceId);
  if (!invoice) throw notFound('Invoice not found');

  const currency = (request.currency ?? currencyOf(invoice)).toUpperCase();
  if (currency !== currencyOf(invoice))
    throw badRequest(`Invoice ${invoice.invoice_number} is in ${currencyOf(invoice)}, the payment in ${currency}`);
  const toDollars = (amount: Amount | undefined) => dollarCents(toCents(amount) ?? 0, invoice.exchange_rate);
  const applied = Math.min(cents, openCents(invoice));
  const applications = applied > 0 ? [{ invoice_id: invoiceId, cents: applied }] : [];
  const priced = await priceApplications(client, invoices, applications);
  const dollars = dollarsOf(priced) + dollarCents(cents - applied, invoice.exchange_rate);
  // Only what pays invoices in full can be kept in another currency: what is left over waits in dollars.
  const kept = applied === cents ? { cents, currency } : { cents: dollars, currency: 'USD' };
  const author = { companyId, userId, actor: currentActor() ?? { id: userId ?? 0, ip: '' } };
  const saved = await insertPayment(client, author, {
    money: {
      ...kept,
      customer_id: invoice.customer_id,
      payment_date: posting.date,
      payment_method: request.method,
      reference_number: request.reference,
      deposit_to_account_id: request.depositAccountId,
      memo: [request.memo, posting.note].filter(Boolean).join('. ') || null,
    },
    number,
    dollars,
    applications: priced,
    invoices,
    charge: {
      provider,
      transactionId,
      feeCents: toDollars(request.fee),
      feeAccountId: request.feeAccountId,
      surchargeCents: toDollars(request.surcharge),
    },
  });
  return {
    paymentId: saved.id,
    paymentNumber: saved.payment_number,
    applied: applied / 100,
    overpaid: (cents - applied) / 100,
    alreadyRecorded: false,
    transactionId: saved.transaction_id,
    postedDate: posting.date,
  };
}

/** Whoever books the same money at the same moment waits here, and then finds it booked. */
export async function holdGatewayId(client: Transaction, companyId: number, transactionId: string): Promise<void> {
  await client.query("SELECT pg_advisory_xact_lock(hashtextextended('gateway payment ' || $2, $1))", [
    companyId,
    transactionId,
  ]);
}

async function findRecorded(
  client: Transaction,
  companyId: number,
  transactionId: string,
): Promise<GatewayPayment | null> {
  await holdGatewayId(client, companyId, transactionId);
  const { rows } = await client.query<{
    id: number;
    payment_number: string;
    transaction_id: number;
    payment_date: string;
    applied: number;
    overpaid: number;
  }>(
    `SELECT payment.id, payment_number, transaction_id, payment_date, unapplied_amount::float AS overpaid, (
       SELECT COALESCE(sum(amount_applied), 0)::float FROM customer_payment_applications
       WHERE payment_id = payment.id AND NOT is_reversed
     ) AS applied
     FROM customer_payments payment WHERE company_id = $1 AND gateway_transaction_id = $2`,
    [companyId, transactionId],
  );
  if (!rows[0]) return null;
  const { id, payment_number, transaction_id, payment_date, applied, overpaid } = rows[0];
  return {
    paymentId: id,
    paymentNumber: payment_number,
    applied,
    overpaid,
    alreadyRecorded: true,
    transactionId: transaction_id,
    postedDate: payment_date,
  };
}
