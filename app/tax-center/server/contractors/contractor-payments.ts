// What contractors were paid in a calendar year. One statement stands behind the list, the payments of one contractor and
// the form, so that they always agree.
import { toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { KeptFigures } from '../../../ledger/server/journal/kept-figures.ts';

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

interface PayingAccounts {
  all: number[];
  cash: number[];
}

/** Told which accounts they are, PostgreSQL knows how many lines to expect, and reads those of this company alone. */
async function readAccounts(client: Runner, companyId: number): Promise<PayingAccounts> {
  const { rows } = await client.query<{ id: number; is_cash: boolean }>(
    `SELECT id, ${CASH_ACCOUNT_SQL} AS is_cash FROM accounts account WHERE company_id = $1`,
    [companyId],
  );
  return { all: rows.map(({ id }) => id), cash: rows.filter((account) => account.is_cash).map(({ id }) => id) };
}

/** The lines that name somebody, in the company $1 from $2 to $3. Its cash accounts are $4. */
const namedSql = `
  SELECT transaction_id, CASE WHEN entity_type = 'vendor' THEN entity_id END AS vendor_id, debit - credit AS amount,
    account_id = ANY ($4) AS is_cash
  FROM transaction_entries
  WHERE entity_id IS NOT NULL AND company_id = $1 AND transaction_date BETWEEN $2 AND $3`;

/** What left the cash accounts then by one entry, and the vendor whom the entry names. To be grouped by `entry.id`. */
const outflowSql = `
  SELECT entry.id AS transaction_id, CASE WHEN entry.entity_type = 'vendor' THEN entry.entity_id END AS vendor_id,
    sum(credit - debit) AS amount
  FROM transaction_entries line JOIN transactions entry ON entry.id = line.transaction_id AND NOT is_voided
  WHERE account_id = ANY ($4) AND line.transaction_date BETWEEN $2 AND $3`;

/**
 * `payment`: what each recipient got by each entry of `outflow`. Lines count for the vendor whom they name, and what names
 * nobody for the one whom the entry names; no more counts than left the cash accounts. Money that came back counts against
 * it. Where nothing but the line of the cash account names the vendor, that counts. Only lines that name somebody are read
 * one by one: the others come to what is left of the outflow, as entries balance.
 */
const paymentSql = `
  recipient AS MATERIALIZED (
    SELECT id AS vendor_id, COALESCE(same_person_as_id, id) AS recipient_id FROM vendors WHERE company_id = $1
  ), split AS MATERIALIZED (
    SELECT transaction_id, outflow.vendor_id, outflow.amount AS outflow,
      outflow.amount - COALESCE(sum(named.amount) FILTER (WHERE NOT is_cash), 0) AS rest
    FROM named JOIN outflow USING (transaction_id) GROUP BY transaction_id, outflow.vendor_id, outflow.amount
  ), part AS (
    SELECT transaction_id, named.vendor_id, amount, is_cash, outflow FROM named JOIN split USING (transaction_id)
    UNION ALL
    SELECT transaction_id, vendor_id, rest, FALSE, outflow FROM split WHERE rest <> 0
  ), share AS (
    SELECT transaction_id, recipient_id, outflow,
      COALESCE(sum(amount) FILTER (WHERE NOT is_cash), -sum(amount) FILTER (WHERE is_cash)) AS amount
    FROM part JOIN recipient USING (vendor_id) GROUP BY transaction_id, recipient_id, outflow
  ), payment AS (
    SELECT recipient_id, transaction_id, amount FROM outflow JOIN recipient USING (vendor_id)
    WHERE amount <> 0 AND NOT EXISTS (SELECT FROM split WHERE split.transaction_id = outflow.transaction_id)
    UNION ALL
    SELECT recipient_id, transaction_id, CASE WHEN amount > 0 THEN least(amount, outflow) ELSE greatest(amount, outflow) END
    FROM share WHERE amount * outflow > 0
  )`;

const yearOf = (taxYear: number) => [`${taxYear}-01-01`, `${taxYear}-12-31`];

const keptTotals = new KeptFigures<ReadonlyMap<number, number>>(50);

/** In cents, by the canonical vendor row; those who got nothing are left out. */
export async function readTotals(
  client: Runner,
  companyId: number,
  taxYear: number,
): Promise<ReadonlyMap<number, number>> {
  const { rows: links } = await client.query(
    'SELECT id, same_person_as_id FROM vendors WHERE company_id = $1 AND same_person_as_id IS NOT NULL ORDER BY id',
    [companyId],
  );
  return keptTotals.read(client, companyId, [taxYear, links], () => sumPayments(client, companyId, taxYear));
}

async function sumPayments(client: Runner, companyId: number, taxYear: number): Promise<Map<number, number>> {
  const { all, cash } = await readAccounts(client, companyId);
  const { rows } = await client.query<{ recipient_id: number; total: string }>(
    `WITH named AS MATERIALIZED (${namedSql} AND account_id = ANY ($5)),
       outflow AS MATERIALIZED (${outflowSql} GROUP BY entry.id), ${paymentSql}
     SELECT recipient_id, sum(amount) AS total FROM payment GROUP BY recipient_id`,
    [companyId, ...yearOf(taxYear), cash, all],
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

/** The entries behind the total of one recipient, whose vendor rows are named, the canonical one first. */
export async function readPayments(
  client: Runner,
  companyId: number,
  taxYear: number,
  vendorIds: readonly number[],
): Promise<PaymentRow[]> {
  const { cash } = await readAccounts(client, companyId);
  const { rows } = await client.query<PaymentRow>(
    `WITH concerned AS MATERIALIZED (
       SELECT id FROM transactions WHERE entity_type = 'vendor' AND entity_id = ANY ($5)
       UNION SELECT transaction_id FROM transaction_entries WHERE entity_type = 'vendor' AND entity_id = ANY ($5)
     ), named AS MATERIALIZED (
       ${namedSql} AND transaction_id IN (SELECT id FROM concerned)
     ), outflow AS MATERIALIZED (
       ${outflowSql} AND line.transaction_id IN (SELECT id FROM concerned) GROUP BY entry.id
     ), ${paymentSql}
     SELECT transaction_id, transaction_date, transaction_type, reference_number, description, amount
     FROM payment JOIN transactions entry ON entry.id = transaction_id
     WHERE recipient_id = $6 ORDER BY transaction_date, transaction_id`,
    [companyId, ...yearOf(taxYear), cash, vendorIds, vendorIds[0]],
  );
  return rows;
}
