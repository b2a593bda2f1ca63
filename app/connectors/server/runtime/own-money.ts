// What the company's own payment gateway records by itself: it reaches these connectors too, and must not be booked again.
import { toCents } from '../../../frame/common/money.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { findUndepositedFunds } from '../../../receivables/server/deposits/undeposited-funds.ts';
import { receiptDollars } from '../../../receivables/server/deposits/waiting-money.ts';

/** Those of a service's names that payments, refunds or subscriptions of these books have. */
export async function findOwnNames(
  client: Runner,
  companyId: number,
  names: readonly string[],
): Promise<ReadonlySet<string>> {
  if (names.length === 0) return new Set();
  const { rows } = await client.query<{ name: string }>(
    `SELECT gateway_transaction_id AS name FROM customer_payments WHERE company_id = $1 AND gateway_transaction_id = ANY ($2)
     UNION SELECT gateway_transaction_id FROM sales_receipts WHERE company_id = $1 AND gateway_transaction_id = ANY ($2)
     UNION SELECT gateway_payment_id FROM invoice_payments WHERE company_id = $1 AND gateway_payment_id = ANY ($2)
     UNION SELECT gateway_charge_id FROM gateway_charges WHERE company_id = $1 AND gateway_charge_id = ANY ($2)
     UNION SELECT gateway_transaction_id FROM gateway_payments_unbooked
       WHERE company_id = $1 AND gateway_transaction_id = ANY ($2)
     UNION SELECT gateway_refund_id FROM payment_refunds WHERE company_id = $1 AND gateway_refund_id = ANY ($2)
     UNION SELECT gateway_payment_id FROM payment_refunds WHERE company_id = $1 AND gateway_payment_id = ANY ($2)
     UNION SELECT gateway_subscription_id FROM customer_subscriptions
       WHERE company_id = $1 AND gateway_subscription_id = ANY ($2)
     UNION SELECT gateway_invoice_id FROM subscription_invoices WHERE company_id = $1 AND gateway_invoice_id = ANY ($2)`,
    [companyId, names],
  );
  return new Set(rows.map(({ name }) => name));
}

/** Money that the company's own gateway has booked, and where it lies now. */
export interface OwnMoney {
  type: 'payment' | 'receipt';
  id: number;
  name: string;
  /** What the gateway's payout brings of it: the fee is booked already. Refunds since then are entries of their own. */
  cents: number;
  /** What of it lies on the account: it is less where a refund came before somebody took the rest to the bank. */
  lyingCents: number;
  accountId: number | null;
  /** In Undeposited Funds, from where a deposit takes it. */
  isWaiting: boolean;
}

export async function findOwnMoney(
  client: Transaction,
  companyId: number,
  names: readonly string[],
): Promise<Map<string, OwnMoney>> {
  if (names.length === 0) return new Map();
  const waitingIn = await findUndepositedFunds(client, companyId);
  const { rows } = await client.query<
    Omit<OwnMoney, 'cents' | 'lyingCents' | 'isWaiting'> & { amount: string; lying: string; is_deposited: boolean }
  >(
    `SELECT 'payment' AS type, payment.id, gateway_transaction_id AS name, deposited_amount + withdrawn_amount AS amount,
       deposited_amount + CASE WHEN bank_deposit_id IS NULL THEN withdrawn_amount ELSE 0 END AS lying,
       COALESCE(deposit.bank_account_id, deposit_to_account_id) AS "accountId", bank_deposit_id IS NOT NULL AS is_deposited
     FROM customer_payments payment LEFT JOIN bank_deposits deposit ON deposit.id = bank_deposit_id
     WHERE payment.company_id = $1 AND gateway_transaction_id = ANY ($2) AND voided_at IS NULL
     UNION ALL
     SELECT 'receipt', receipt.id, gateway_transaction_id, dollars, dollars,
       COALESCE(deposit.bank_account_id, deposit_account_id), bank_deposit_id IS NOT NULL
     FROM (SELECT *, ${receiptDollars} AS dollars FROM sales_receipts) receipt LEFT JOIN bank_deposits deposit ON deposit.id = bank_deposit_id
     WHERE receipt.company_id = $1 AND gateway_transaction_id = ANY ($2)`,
    [companyId, names],
  );
  return new Map(
    rows.map(({ amount, lying, is_deposited, ...money }) => {
      const isWaiting = !is_deposited && money.accountId === waitingIn;
      return [money.name, { ...money, cents: toCents(amount)!, lyingCents: toCents(lying)!, isWaiting }];
    }),
  );
}

/** Own refunds by the service's id, with what the fee given back leaves of them and the account that paid. */
export async function findOwnRefunds(
  client: Runner,
  companyId: number,
  refundIds: readonly string[],
): Promise<Map<string, { cents: number; accountId: number | null }>> {
  if (refundIds.length === 0) return new Map();
  const { rows } = await client.query<{ name: string; amount: string; account_id: number | null }>(
    `SELECT gateway_refund_id AS name, COALESCE(base_currency_amount, refund_amount) - merchant_fee_refunded AS amount, (
       SELECT account_id FROM transaction_entries line
       JOIN accounts account ON account.id = account_id AND account_type <> 'Accounts Receivable'
       WHERE line.transaction_id = refund.transaction_id AND credit > 0 ORDER BY credit DESC LIMIT 1
     ) AS account_id
     FROM payment_refunds refund WHERE company_id = $1 AND gateway_refund_id = ANY ($2) AND transaction_id IS NOT NULL`,
    [companyId, refundIds],
  );
  return new Map(
    rows.map(({ name, amount, account_id }) => [name, { cents: toCents(amount)!, accountId: account_id }]),
  );
}
