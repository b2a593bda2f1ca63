// The cash basis: what invoices, bills and credit memos bring to income and expenses counts as far as they are paid. It
// is the accrual basis less the unpaid part of each of their lines at a day. Entries of nobody count on their day, but for
// invoices from other programs.
import { addDays } from '../../../frame/common/dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { incomeStatementTypes } from '../../../ledger/common/account-types.ts';
import { partyNameSql } from '../../../ledger/server/transactions/journal-read.ts';
import type { LedgerLine } from '../../common/ledgers.ts';
import { outsideParts } from './outside-invoices.ts';
import type { ReportScope } from './report-scope.ts';

/**
 * The unpaid part of income and expenses at the end of each of these days, which rise: by account, debits less credits
 * in cents. Payments that are dated before their document pay it on its own day, so that a past day doesn't change when
 * an invoice is written. `isSinceFirst` leaves out what was unpaid on the first day, which cancels out between two days:
 * most of what is open may be older.
 */
export async function readUnpaid(
  client: Runner,
  scope: ReportScope,
  days: readonly string[],
  isSinceFirst: boolean,
): Promise<Map<number, number[]>> {
  const { rows: accounts } = await client.query<{ id: number }>(
    'SELECT id FROM accounts WHERE company_id = $1 AND account_type = ANY ($2)',
    [scope.companyId, incomeStatementTypes],
  );
  const accountIds = accounts.map((account) => account.id);
  // The statement has many small parts, which are read before further processes of the database have begun.
  await client.query("SELECT set_config('max_parallel_workers_per_gather', '0', TRUE)");
  const filter = scope.filterFrom(7);
  const { rows } = await client.query<{ account_id: number; place: number; amount: string }>(
    `WITH ${unpaidDocuments}
     SELECT line.account_id, place, sum(${unpaidPart('after')} - ${unpaidPart('before')}) AS amount
     FROM entry_change change
     JOIN transaction_entries line ON line.transaction_id = entry_id AND line.account_id = ANY ($5)
     WHERE place >= $6 ${filter.sql}
     GROUP BY line.account_id, place`,
    [scope.companyId, days, days[0], days.at(-1), accountIds, isSinceFirst ? 1 : 0, ...filter.params],
  );
  const unpaid = new Map<number, number[]>();
  for (const { account_id, place, amount } of rows) {
    const ofAccount = unpaid.get(account_id) ?? days.map(() => 0);
    unpaid.set(account_id, ofAccount);
    for (let day = place; day < days.length; day += 1) ofAccount[day]! += toCents(amount)!;
  }
  return unpaid;
}

/** What was unpaid of these documents at the end of a day, in their own currency: cents by id. Paid ones are missing. */
export async function readUnpaidDocuments(
  client: Runner,
  companyId: number,
  type: 'invoice' | 'bill',
  ids: readonly number[],
  day: string,
): Promise<Map<number, number>> {
  const { rows } = await client.query<{ id: number; amount: string }>(
    `WITH ${unpaidParts('$3', '$3')}
     SELECT id, sum(amount) AS amount FROM part WHERE type = $2 AND id = ANY ($4) GROUP BY id`,
    [companyId, type, day, ids],
  );
  return new Map(rows.map((row) => [row.id, toCents(row.amount)!]));
}

/**
 * The invoices or bills of the company $1 that were open at the end of a day: how much of each was unpaid, in its own
 * currency, and what has been paid since, in dollars.
 */
export const openOnDaySql = (type: 'invoice' | 'bill', day: string): string =>
  `WITH ${unpaidParts(day, day)}
   SELECT id, sum(amount) AS unpaid, sum(dollars) AS paid_since FROM part WHERE type = '${type}' GROUP BY id`;

/** What has paid the documents of the company $1 that were written up to a day: on which day it counts, and how much. */
export const paidPartsSql = (to: string): string =>
  `WITH ${unpaidParts("'-infinity'", to)}
   SELECT type, id, GREATEST(dated, settled) AS day, amount FROM part WHERE settled < 'infinity'`;

export interface CountedLine extends Omit<LedgerLine, 'debit' | 'credit' | 'balance'> {
  /** Debits less credits. */
  amount: string;
}

/**
 * The lines of an income or expense account that count in these days, each with as much of it as does, the newest
 * first. Their own day may lie before: then it is their payment that counts.
 */
export async function readCountedLines(
  client: Runner,
  scope: ReportScope,
  accountId: number,
  { from, to }: { from: string; to: string },
  count: number,
): Promise<CountedLine[]> {
  const before = addDays(from, -1);
  const filter = scope.filterFrom(7);
  await client.query("SELECT set_config('max_parallel_workers_per_gather', '0', TRUE)");
  const { rows } = await client.query<CountedLine>(
    `WITH ${unpaidDocuments}, counted AS (
       SELECT line.id, line.debit - line.credit AS amount FROM transaction_entries line
       WHERE line.account_id = $5 AND line.transaction_date > $3 AND line.transaction_date <= $4 ${filter.sql}
       UNION ALL
       SELECT line.id, ${unpaidPart('before')} - ${unpaidPart('after')}
       FROM entry_change change
       JOIN transaction_entries line ON line.transaction_id = entry_id AND line.account_id = $5
       WHERE place = 1 ${filter.sql}
     )
     SELECT line.id, line.transaction_id AS "transactionId", line.transaction_date AS date, entry.transaction_type AS type,
       entry.reference_number AS number, COALESCE(line.entity_name, ${partyNameSql}) AS name,
       COALESCE(line.memo, entry.description) AS memo, part.amount
     FROM (SELECT id, sum(amount) AS amount FROM counted GROUP BY id HAVING sum(amount) <> 0) part
     JOIN ${scope.journal.lines} line ON line.id = part.id
     JOIN ${scope.journal.entries} entry ON entry.id = line.transaction_id
     ORDER BY line.transaction_date DESC, line.id DESC LIMIT $6`,
    [scope.companyId, [before, to], before, to, accountId, count, ...filter.params],
  );
  return rows;
}

/** Of a line, when so much of its document is unpaid. What is paid is rounded, so that the whole counts to the cent. */
const unpaidPart = (unpaid: 'before' | 'after') => `CASE
  WHEN change.${unpaid} <= 0 THEN 0
  WHEN change.${unpaid} >= total THEN line.debit - line.credit
  ELSE line.debit - line.credit - round((line.debit - line.credit) * (total - change.${unpaid}) / total, 2) END`;

/** The first of the days $2, counted from 0, at whose end something of that date is seen. */
const placeOf = (date: string) => `width_bucket(${date} - 1, $2::date[])`;

/**
 * The unpaid parts of documents that were written up to the day `to`: a part is open by now, or was paid after the day
 * `since`, with so many dollars. What an import has marked as paid without a payment is paid.
 */
const unpaidParts = (since: string, to: string) => `
  ${outsideParts(to)}, part AS (
    SELECT 'invoice' AS type, id, total_amount AS total, invoice_date AS dated, total_amount - amount_paid AS amount,
      'infinity'::date AS settled, 0 AS dollars
    FROM invoices WHERE company_id = $1 AND total_amount > amount_paid AND invoice_date <= ${to}
    UNION ALL
    -- Looked up one by one: few have been paid since, and without OFFSET all invoices would be read for them.
    SELECT 'invoice', payment.invoice_id, total_amount, invoice_date, payment.amount, payment_date,
      COALESCE(base_currency_amount, round(payment.amount / COALESCE(NULLIF(exchange_rate, 0), 1), 2))
    FROM invoice_payment_rows payment
    CROSS JOIN LATERAL (
      SELECT total_amount, invoice_date, exchange_rate FROM invoices WHERE id = payment.invoice_id OFFSET 0
    ) invoice
    WHERE payment.company_id = $1 AND payment_date > ${since} AND invoice_date <= ${to}
    UNION ALL
    SELECT 'invoice', invoice.id, total_amount, invoice_date, amount_applied, credit_date,
      application.base_currency_amount
    FROM customer_credit_applications application
    JOIN customer_credits credit ON credit.id = application.credit_id
    JOIN invoices invoice ON invoice.id = application.invoice_id
    WHERE application.company_id = $1 AND NOT is_reversed AND credit_date > ${since} AND invoice_date <= ${to}
    UNION ALL
    SELECT 'invoice', invoice.id, invoice.total_amount, invoice_date, -refund_amount, transaction_date,
      -refund.base_currency_amount
    FROM payment_refunds refund
    JOIN transactions entry ON entry.id = refund.transaction_id
    JOIN invoices invoice ON invoice.id = refund.invoice_id
    WHERE refund.company_id = $1 AND transaction_date > ${since} AND invoice_date <= ${to}
    UNION ALL
    SELECT 'bill', id, total_amount, bill_date, total_amount - amount_paid, 'infinity', 0
    FROM bills WHERE company_id = $1 AND status <> 'paid' AND bill_date <= ${to}
    UNION ALL
    SELECT 'bill', bill.id, total_amount, bill_date, payment.amount, payment_date,
      COALESCE(base_amount, payment.amount)
    FROM bill_payments payment JOIN bills bill ON bill.id = payment.bill_id
    WHERE payment.company_id = $1 AND payment_date > ${since} AND bill_date <= ${to}
    UNION ALL
    SELECT 'bill', bill.id, bill.total_amount, bill_date, application.amount, transaction_date,
      application.amount
    FROM vendor_credit_applications application
    JOIN transactions entry ON entry.id = application.transaction_id
    JOIN bills bill ON bill.id = application.bill_id
    WHERE application.company_id = $1 AND transaction_date > ${since} AND bill_date <= ${to}
    UNION ALL
    SELECT 'credit', id, credit_amount, credit_date, remaining_balance, 'infinity', 0
    FROM customer_credits WHERE company_id = $1 AND remaining_balance > 0 AND credit_date <= ${to}
    UNION ALL
    SELECT 'credit', credit.id, credit_amount, credit_date, application.base_currency_amount, invoice_date, 0
    FROM customer_credit_applications application
    JOIN customer_credits credit ON credit.id = application.credit_id
    JOIN invoices invoice ON invoice.id = application.invoice_id
    WHERE application.company_id = $1 AND NOT is_reversed AND invoice_date > ${since} AND credit_date <= ${to}
    UNION ALL
    SELECT 'credit', credit.id, credit_amount, credit_date, refund_amount, refund_date, 0
    FROM customer_refunds refund JOIN customer_credits credit ON credit.id = refund.credit_id
    WHERE refund.company_id = $1 AND refund_date > ${since} AND credit_date <= ${to}
    UNION ALL
    SELECT 'outside', id, total, dated, amount, settled, 0 FROM outside_part WHERE settled > ${since}
  )`;

/**
 * What documents have unpaid changes with them and with each payment. A part is open by now, or was paid after the first
 * of the days; what was written and paid between two of them is seen at none. They are materialized so that entries are
 * looked up only for those that are asked for.
 */
const unpaidDocuments = `${unpaidParts('$3', '$4')}, step AS (
    SELECT type, id, total, dated, amount, settled,
      sum(amount) OVER latest AS unpaid, lead(id) OVER latest IS NULL AS is_first
    FROM part WHERE total > 0 AND ${placeOf('dated')} < ${placeOf('settled')}
    WINDOW latest AS (PARTITION BY type, id ORDER BY settled DESC ROWS UNBOUNDED PRECEDING)
  ), change AS MATERIALIZED (
    SELECT type, id, total, place, before, after
    FROM step CROSS JOIN LATERAL (VALUES
      (is_first, ${placeOf('dated')}, 0, unpaid),
      (settled <= $4, ${placeOf('settled')}, unpaid, unpaid - amount)
    ) each (counts, place, before, after)
    WHERE counts
  ), entry_change AS (
    SELECT change.*, entry_id
    FROM change CROSS JOIN LATERAL (
      SELECT id AS entry_id FROM transactions
      WHERE owner_id = change.id AND owner_type = change.type AND company_id = $1 AND NOT is_voided
      UNION ALL
      SELECT change.id WHERE change.type = 'outside'
    ) entry
  )`;
