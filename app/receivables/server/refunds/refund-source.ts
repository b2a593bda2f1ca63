// Where the money of a refund comes from: the account that the original payment had gone to.
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { receivableOfInvoice } from '../../../sales/server/receivable-accounts.ts';
import { findUndepositedFunds } from '../deposits/undeposited-funds.ts';
import { providerNames } from '../gateways/gateway-settings.ts';

/** Refunds that moved no money and never will, in the words of both gateways. */
export const DEAD_REFUND_STATUSES = ['failed', 'canceled', 'cancelled', 'declined'];

export function isLiveRefundStatus(status: unknown): boolean {
  return !DEAD_REFUND_STATUSES.includes(String(status ?? '').toLowerCase());
}

/** 'requested' is a refund of which nobody knows yet whether the gateway has made it. */
const unsentSql = [...DEAD_REFUND_STATUSES, 'requested'].map((status) => `'${status}'`).join(', ');

/** Whether the money of `refund` has gone back, so that its invoice is owed again: also where the books refused the entry. */
export const isPaidBackSql = (refund: string) =>
  `(${refund}.transaction_id IS NOT NULL OR lower(COALESCE(${refund}.gateway_status, '')) NOT IN (${unsentSql}))`;

export interface RefundSource {
  kind: 'customer_payment' | 'invoice_payment' | 'gateway_default';
  paymentId?: number;
  invoicePaymentId?: number;
  /** The payment's number. */
  label?: string;
  amount?: string;
  customerId?: number | null;
  /** Null where nobody can tell: then nothing is booked rather than on a guess. */
  depositAccountId: number | null;
}

/** The payment that a gateway's id stands for, and where its money lies now. */
export async function findRefundSource(
  client: Runner,
  companyId: number,
  invoiceId: number,
  gatewayPaymentId: string | null,
  gatewayProvider: string | null,
): Promise<RefundSource> {
  const payment = gatewayPaymentId && (await findPayment(client, companyId, invoiceId, gatewayPaymentId));
  if (payment) return payment;
  const older = gatewayPaymentId ? await findOlderPayment(client, companyId, invoiceId, gatewayPaymentId) : null;
  if (older?.depositAccountId) return older;
  const { rows } = await client.query<{ id: number }>(
    `SELECT deposit_to_account_id AS id FROM payment_gateway_settings
     WHERE company_id = $1 AND gateway_provider = $2 AND deposit_to_account_id IS NOT NULL
     ORDER BY is_active DESC, payment_gateway_settings.id LIMIT 1`,
    [companyId, gatewayProvider || 'stripe'],
  );
  const depositAccountId = rows[0]?.id ?? (await findUndepositedFunds(client, companyId));
  return { kind: 'gateway_default', amount: older?.amount, depositAccountId };
}

/** Of several invoices' payments, the one that paid this invoice. */
async function findPayment(
  client: Runner,
  companyId: number,
  invoiceId: number,
  gatewayPaymentId: string,
): Promise<RefundSource | null> {
  const { rows } = await client.query<Omit<RefundSource, 'kind'>>(
    `SELECT payment.id AS "paymentId", payment_number AS label, payment_amount AS amount, customer_id AS "customerId",
       COALESCE(deposit.bank_account_id, deposit_to_account_id) AS "depositAccountId"
     FROM customer_payments payment LEFT JOIN bank_deposits deposit ON deposit.id = bank_deposit_id
     WHERE payment.company_id = $1 AND voided_at IS NULL AND (gateway_transaction_id = $3 OR reference_number = $3)
     ORDER BY EXISTS (
       SELECT FROM customer_payment_applications WHERE payment_id = payment.id AND invoice_id = $2
     ) DESC, payment.id LIMIT 1`,
    [companyId, invoiceId, gatewayPaymentId],
  );
  return rows[0] ? { kind: 'customer_payment', ...rows[0] } : null;
}

async function findOlderPayment(
  client: Runner,
  companyId: number,
  invoiceId: number,
  gatewayPaymentId: string,
): Promise<RefundSource | null> {
  const { rows } = await client.query<{ id: number; amount: string; deposit_account_id: number | null }>(
    `SELECT id, amount, deposit_account_id FROM invoice_payments
     WHERE company_id = $1 AND invoice_id = $2 AND (gateway_payment_id = $3 OR reference_number = $3) ORDER BY id LIMIT 1`,
    [companyId, invoiceId, gatewayPaymentId],
  );
  if (!rows[0]) return null;
  const { id, amount, deposit_account_id: depositAccountId } = rows[0];
  return { kind: 'invoice_payment', invoicePaymentId: id, label: `payment #${id}`, amount, depositAccountId };
}

export interface RefundedInvoice {
  invoice_number: string;
  customer_id: number | null;
  ar_account_id: number | null;
}

/** The invoice is owed again by so many dollars, and the account that had the money gives it back. */
export async function refundLines(
  client: Transaction,
  companyId: number,
  refund: {
    invoice: RefundedInvoice;
    dollarCents: number;
    depositAccountId: number | null;
    provider: string;
    refundLabel?: string;
  },
): Promise<EntryLine[]> {
  const { invoice, dollarCents, depositAccountId, provider, refundLabel = '' } = refund;
  const receivable = await receivableOfInvoice(client, companyId, invoice);
  if (depositAccountId === null)
    throw badRequest('The account the original payment was deposited to could not be determined.');
  const name = provider === 'paypal' ? providerNames.paypal : providerNames.stripe;
  const memo = `${name} refund ${refundLabel} — invoice ${invoice.invoice_number}`.replace(/\s+/g, ' ');
  const party = { memo, entity_type: 'customer', entity_id: invoice.customer_id };
  const amount = centsToDecimal(dollarCents);
  return [
    { account_id: receivable, debit: amount, ...party },
    { account_id: depositAccountId, credit: amount, ...party },
  ];
}
