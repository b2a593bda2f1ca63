// What contractors were paid in a calendar year. One statement stands behind the list, the payments of one contractor and
// the form, so that they always agree.
import { toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';

/**
 * Whether money that leaves the row `account` is paid by the company itself. Bank accounts are marked in several ways, by
 * whoever created them: the flag, type, subtype, or only the name. What is paid by card the card's processor reports, and
 * credits of undeposited funds clear a deposit.
 */
export const CASH_ACCOUNT_SQL = `(
  account.account_type <> 'Credit Card' AND account.system_account_type IS DISTINCT FROM 'undeposited_funds' AND (
    account.is_bank_account IS TRUE
    OR account.account_type IN ('Bank', 'Cash')
    OR COALESCE(account.account_subtype, '') IN
      ('Bank', 'Cash', 'Checking', 'Chequing', 'Savings', 'Money Market', 'Petty Cash')
    OR account.account_type IN ('Current Assets', 'Other Current Asset', 'Other Asset')
      AND account.account_name ~*
        '(^|[^[:alpha:]])(bank|checking|chequing|savings|cash|money market)([^[:alpha:]]|$)'
      AND account.account_name !~* 'undeposited'
      AND COALESCE(account.system_account_type, '') NOT IN ('accounts_receivable', 'accounts_payable')
  ))`;

/**
 * `payment`: what each recipient got by each entry, in the company $1 from $2 to $3, for the recipients $4 or all. Lines
 * count for the vendor whom they name, else for the one whom the entry names, and no more than left the cash accounts.
 * Money that came back counts against it. Where nothing but the line of the cash account names the vendor, that counts.
 */
const paymentsSql = `
  WITH recipient AS MATERIALIZED (
    SELECT id AS vendor_id, COALESCE(same_person_as_id, id) AS recipient_id FROM vendors
    WHERE company_id = $1 AND ($4::integer[] IS NULL OR COALESCE(same_person_as_id, id) = ANY ($4))
  ), cash AS MATERIALIZED (
    SELECT id FROM accounts account WHERE company_id = $1 AND ${CASH_ACCOUNT_SQL}
  ), concerned AS MATERIALIZED (
    SELECT id, entity_id AS vendor_id FROM transactions
    WHERE company_id = $1 AND transaction_date BETWEEN $2 AND $3 AND NOT is_voided AND entity_type = 'vendor'
      AND entity_id IN (SELECT vendor_id FROM recipient)
    UNION
    SELECT entry.id, CASE WHEN entry.entity_type = 'vendor' THEN entry.entity_id END
    FROM transaction_entries named JOIN transactions entry ON entry.id = named.transaction_id AND NOT is_voided
    WHERE named.entity_type = 'vendor' AND named.entity_id IN (SELECT vendor_id FROM recipient)
      AND named.transaction_date BETWEEN $2 AND $3
  ), line AS MATERIALIZED (
    SELECT line.transaction_id, line.debit - line.credit AS amount, cash.id IS NOT NULL AS is_cash,
      CASE
        WHEN line.entity_id IS NOT NULL THEN CASE WHEN line.entity_type = 'vendor' THEN line.entity_id END
        WHEN cash.id IS NULL THEN entry.vendor_id
      END AS vendor_id
    FROM concerned entry JOIN transaction_entries line ON line.transaction_id = entry.id
    LEFT JOIN cash ON cash.id = line.account_id
  ), outflow AS (
    SELECT transaction_id, -sum(amount) AS amount FROM line WHERE is_cash GROUP BY transaction_id
  ), named AS (
    SELECT transaction_id, recipient_id,
      COALESCE(sum(amount) FILTER (WHERE NOT is_cash), -sum(amount) FILTER (WHERE is_cash)) AS amount
    FROM line JOIN recipient USING (vendor_id) GROUP BY transaction_id, recipient_id
  ), payment AS (
    SELECT recipient_id, transaction_id, CASE
        WHEN named.amount > 0 THEN least(named.amount, outflow.amount)
        ELSE greatest(named.amount, outflow.amount)
      END AS amount
    FROM named JOIN outflow USING (transaction_id)
    WHERE sign(named.amount) = sign(outflow.amount) AND named.amount <> 0
  )`;

const yearOf = (taxYear: number) => [`${taxYear}-01-01`, `${taxYear}-12-31`];

/** In cents, by the canonical vendor row; those who got nothing are left out. */
export async function readTotals(
  client: Runner,
  companyId: number,
  taxYear: number,
  recipientIds: readonly number[] | null,
): Promise<Map<number, number>> {
  const { rows } = await client.query<{ recipient_id: number; total: string }>(
    `${paymentsSql} SELECT recipient_id, sum(amount) AS total FROM payment GROUP BY recipient_id`,
    [companyId, ...yearOf(taxYear), recipientIds],
  );
  return new Map(rows.map(({ recipient_id, total }) => [recipient_id, toCents(total)!]));
}

export interface PaymentRow {
  transaction_id: number;
  transaction_date: string;
  transaction_type: string;
  reference_number: string | null;
  description: string | null;
  amount: string;
}

/** The entries behind the total of one recipient. */
export async function readPayments(
  client: Runner,
  companyId: number,
  taxYear: number,
  recipientId: number,
): Promise<PaymentRow[]> {
  const { rows } = await client.query<PaymentRow>(
    `${paymentsSql}
     SELECT transaction_id, transaction_date, transaction_type, reference_number, description, amount
     FROM payment JOIN transactions entry ON entry.id = transaction_id
     ORDER BY transaction_date, transaction_id`,
    [companyId, ...yearOf(taxYear), [recipientId]],
  );
  return rows;
}
