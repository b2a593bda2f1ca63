/*
 * Reads deposits and the money that waits for one. Waiting payments and cash sales come from two
 * tables but are given the same column names through the two shared column lists, so callers can
 * treat them alike. The details of a deposit use these lists again for what it contains. A deposit
 * can also be reached from its journal entry, which is resolved to the deposit's id and then read
 * the usual way.
 */
import { database, type Runner } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { BankDeposit, DepositDetails, DepositItem, ListedDeposit, WaitingPayment } from '../../common/deposits.ts';
import { findUndepositedFunds } from './undeposited-funds.ts';
import { receiptDollars } from './waiting-money.ts';

/**
 * Shows `deposited_amount` under the name `payment_amount`: what goes to the bank, not what the
 * customer paid. A payment of 80 with 30 refunded from the drawer is listed as 50.
 */
const paymentColumns = `payment_number, payment_date, deposited_amount AS payment_amount, payment_method, reference_number,
  customer_name`;

/**
 * Renames the receipt's columns to those of a payment. A sale without a customer record falls back
 * to the name written on the receipt itself.
 */
const receiptColumns = `receipt.id, receipt_date AS payment_date, receipt_number AS payment_number, payment_method,
  NULL AS reference_number, ${receiptDollars} AS payment_amount,
  COALESCE(customer.customer_name, receipt.customer_name) AS customer_name`;

/** Payments that wait to be taken to the bank, the oldest first. */
export async function listWaitingPayments(companyId: number): Promise<WaitingPayment[]> {
  // Waiting means lying in Undeposited Funds, in no deposit and not voided. A payment refunded in
  // full has nothing left to take to the bank, so an amount of 0 is left out.
  const { rows } = await database.query<WaitingPayment>(
    `SELECT payment.id, ${paymentColumns}
     FROM customer_payments payment LEFT JOIN customers customer ON customer.id = payment.customer_id
     WHERE payment.company_id = $1 AND deposit_to_account_id = $2 AND bank_deposit_id IS NULL AND voided_at IS NULL
       AND deposited_amount <> 0
     ORDER BY payment_date, payment.id`,
    [companyId, await findUndepositedFunds(database, companyId)],
  );
  return rows;
}

/** Sales that were paid at once and wait beside the payments. */
export async function listWaitingReceipts(companyId: number): Promise<WaitingPayment[]> {
  // The same rules as for payments, except that the amount is computed from the receipt and there
  // is no test for voided ones.
  const { rows } = await database.query<WaitingPayment>(
    `SELECT ${receiptColumns} FROM sales_receipts receipt LEFT JOIN customers customer ON customer.id = customer_id
     WHERE receipt.company_id = $1 AND deposit_account_id = $2 AND bank_deposit_id IS NULL AND ${receiptDollars} <> 0
     ORDER BY receipt_date, receipt.id`,
    [companyId, await findUndepositedFunds(database, companyId)],
  );
  return rows;
}

export async function listDeposits(companyId: number): Promise<ListedDeposit[]> {
  // The count adds both kinds, since payments are linked through `bank_deposit_items` and sales by
  // a column of their own. A deposit of one payment and one sale counts 2. Subqueries are used
  // because joining both tables would multiply the rows.
  const { rows } = await database.query<ListedDeposit>(
    `SELECT deposit.*, account_name AS bank_account_name,
       (SELECT count(*) FROM bank_deposit_items WHERE deposit_id = deposit.id)::integer
         + (SELECT count(*) FROM sales_receipts WHERE bank_deposit_id = deposit.id)::integer AS payment_count
     FROM bank_deposits deposit JOIN accounts account ON account.id = deposit.bank_account_id
     WHERE deposit.company_id = $1 ORDER BY deposit_date DESC, deposit.created_at DESC, deposit.id DESC`,
    [companyId],
  );
  return rows;
}

/**
 * Takes the client as a parameter, so it can also run inside a transaction and see its changes.
 */
export async function readDeposit(client: Runner, companyId: number, id: number): Promise<DepositDetails> {
  const { rows } = await client.query<BankDeposit & { bank_account_name: string }>(
    `SELECT deposit.*, account_name AS bank_account_name
     FROM bank_deposits deposit JOIN accounts account ON account.id = deposit.bank_account_id
     WHERE deposit.company_id = $1 AND deposit.id = $2`,
    [companyId, id],
  );
  // The two queries below select by deposit id alone. This check is what keeps them within the
  // company, so it has to stay ahead of them.
  if (!rows[0]) throw notFound('Deposit not found');
  const items = await client.query<DepositItem>(
    `SELECT item.*, ${paymentColumns}
     FROM bank_deposit_items item JOIN customer_payments payment ON payment.id = item.payment_id
       LEFT JOIN customers customer ON customer.id = payment.customer_id
     WHERE deposit_id = $1 ORDER BY payment_date, payment.id`,
    [id],
  );
  // Sales have no row in `bank_deposit_items`, so they are returned as a list of their own.
  const receipts = await client.query<WaitingPayment>(
    `SELECT ${receiptColumns} FROM sales_receipts receipt LEFT JOIN customers customer ON customer.id = customer_id
     WHERE bank_deposit_id = $1 ORDER BY receipt_date, receipt.id`,
    [id],
  );
  return { ...rows[0], items: items.rows, receipts: receipts.rows };
}

/** The deposit that posted an entry. Its number would not tell: a check may have the same. */
export async function readDepositOfEntry(companyId: number, transactionId: number): Promise<DepositDetails> {
  // The CASE passes on an owner id only if the owner is a deposit. Without it, the id of an
  // invoice could be taken for that of a deposit with the same number.
  const { rows } = await database.query<{ reference_number: string | null; deposit_id: number | null }>(
    `SELECT reference_number, CASE WHEN owner_type = 'bank deposit' THEN owner_id END AS deposit_id
     FROM transactions WHERE id = $1 AND company_id = $2`,
    [transactionId, companyId],
  );
  const [entry] = rows;
  // Three refusals tell the cases apart: no such entry in this company, an entry without a
  // reference number, and an entry that something other than a deposit posted.
  if (!entry) throw notFound('Transaction not found');
  if (!entry.reference_number) throw notFound('No deposit is linked to this transaction');
  if (entry.deposit_id === null) throw notFound('Deposit details not found');
  return readDeposit(database, companyId, entry.deposit_id);
}
