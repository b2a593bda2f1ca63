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
    `WITH ${unpaidDocuments(isSinceFirst)}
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
  const { open, settled } = documentParts[type];
  const { rows } = await client.query<{ id: number; amount: string }>(
    `SELECT id, sum(amount) AS amount FROM (${open('$2')} UNION ALL ${settled('$2', '$2')}) part
     WHERE id = ANY ($3) GROUP BY id`,
    [companyId, day, ids],
  );
  return new Map(rows.map((row) => [row.id, toCents(row.amount)!]));
}

/**
 * The invoices or bills of the company $1 of which something may have been open at the end of a day: their columns, how much
 * was `unpaid`, in their own currency, and what was `paid_since`, in dollars. Most are open still and were not paid on since:
 * they are read as they are, and only the others are looked up. `since` belongs in front of the statement.
 */
export const openOnDaySql = (type: 'invoice' | 'bill', day: string): { since: string; documents: string } => ({
  since: `WITH since AS MATERIALIZED (
    SELECT id, sum(amount) AS amount, sum(dollars) AS dollars FROM (${documentParts[type].settled(day, day)}) part GROUP BY id
  )`,
  documents: `(
    SELECT *, total_amount - amount_paid AS unpaid, 0::numeric AS paid_since
    FROM ${type}s WHERE company_id = $1 AND ${isOpenSql[type]} AND id NOT IN (SELECT id FROM since)
    UNION ALL
    SELECT ${type}.*, CASE WHEN ${isOpenSql[type]} THEN total_amount - amount_paid ELSE 0 END + amount, dollars
    FROM since JOIN ${type}s ${type} USING (id)
  )`,
});

/** What has paid the documents of the company $1 that were written up to a day: on which day it counts, and how much. */
export const paidPartsSql = (to: string): string =>
  `WITH ${outsideParts(to)}
   SELECT type, id, GREATEST(dated, settled) AS day, amount FROM (
     ${allSettled("'-infinity'", to)}
     UNION ALL
     SELECT 'outside', id, total, dated, amount, settled, 0 FROM outside_part WHERE settled < 'infinity'
   ) part`;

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
    `WITH ${unpaidDocuments(true)}, counted AS (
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

/** Holds for a row of the document's table of which something is open by now, as their indexes know it. */
const isOpenSql = { invoice: 'total_amount > amount_paid', bill: "status <> 'paid'" };

interface DocumentParts {
  /** What is open by now. What an import has marked as paid without a payment is paid. */
  open: (to: string) => string;
  /** What was paid after the day `since`, with so many dollars. */
  settled: (since: string, to: string) => string;
}

/** The unpaid parts of documents that were written up to the day `to`. */
const documentParts: Record<'invoice' | 'bill' | 'credit', DocumentParts> = {
  invoice: {
    open: (to) => `
    SELECT 'invoice' AS type, id, total_amount AS total, invoice_date AS dated, total_amount - amount_paid AS amount,
      'infinity'::date AS settled, 0 AS dollars
    FROM invoices WHERE company_id = $1 AND ${isOpenSql.invoice} AND invoice_date <= ${to}`,
    settled: (since, to) => `
    -- Looked up one by one: few have been paid since, and without OFFSET all invoices would be read for them.
    SELECT 'invoice' AS type, payment.invoice_id AS id, total_amount AS total, invoice_date AS dated, payment.amount,
      payment_date AS settled,
      COALESCE(base_currency_amount, round(payment.amount / COALESCE(NULLIF(exchange_rate, 0), 1), 2)) AS dollars
    FROM invoice_payment_rows payment
    CROSS JOIN LATERAL (
      SELECT total_amount, invoice_date, exchange_rate FROM invoices WHERE id = payment.invoice_id OFFSET 0
    ) invoice
    WHERE payment.company_id = $1 AND payment_date > ${since} AND invoice_date <= ${to}
    UNION ALL
    SELECT 'invoice', invoice.id, total_amount, invoice_date, amount_applied, credit_date,
      application.base_currency_amount
    FROM customer_credit_applications application
    JOIN customer_credits credit ON credit.id = application.credit_id AND credit.company_id = $1
    JOIN invoices invoice ON invoice.id = application.invoice_id AND invoice.company_id = $1
    WHERE application.company_id = $1 AND NOT is_reversed AND credit_date > ${since} AND invoice_date <= ${to}
    UNION ALL
    SELECT 'invoice', invoice.id, invoice.total_amount, invoice_date, -refund_amount, transaction_date,
      -refund.base_currency_amount
    FROM payment_refunds refund
    JOIN transactions entry ON entry.id = refund.transaction_id
    JOIN invoices invoice ON invoice.id = refund.invoice_id
    WHERE refund.company_id = $1 AND transaction_date > ${since} AND invoice_date <= ${to}`,
  },
  bill: {
    open: (to) => `
    SELECT 'bill' AS type, id, total_amount AS total, bill_date AS dated, total_amount - amount_paid AS amount,
      'infinity'::date AS settled, 0 AS dollars
    FROM bills WHERE company_id = $1 AND ${isOpenSql.bill} AND bill_date <= ${to}`,
    settled: (since, to) => `
    SELECT 'bill' AS type, bill.id, total_amount AS total, bill_date AS dated, payment.amount, payment_date AS settled,
      COALESCE(base_amount, payment.amount) AS dollars
    FROM bill_payments payment JOIN bills bill ON bill.id = payment.bill_id AND bill.company_id = $1
    WHERE payment.company_id = $1 AND payment_date > ${since} AND bill_date <= ${to}
    UNION ALL
    SELECT 'bill', bill.id, bill.total_amount, bill_date, application.amount, transaction_date,
      application.amount
    FROM vendor_credit_applications application
    JOIN transactions entry ON entry.id = application.transaction_id
    JOIN bills bill ON bill.id = application.bill_id
    WHERE application.company_id = $1 AND transaction_date > ${since} AND bill_date <= ${to}`,
  },
  credit: {
    open: (to) => `
    SELECT 'credit' AS type, id, credit_amount AS total, credit_date AS dated, remaining_balance AS amount,
      'infinity'::date AS settled, 0 AS dollars
    FROM customer_credits WHERE company_id = $1 AND remaining_balance > 0 AND credit_date <= ${to}`,
    settled: (since, to) => `
    SELECT 'credit' AS type, credit.id, credit_amount AS total, credit_date AS dated,
      application.base_currency_amount AS amount, invoice_date AS settled, 0 AS dollars
    FROM customer_credit_applications application
    JOIN customer_credits credit ON credit.id = application.credit_id AND credit.company_id = $1
    JOIN invoices invoice ON invoice.id = application.invoice_id AND invoice.company_id = $1
    WHERE application.company_id = $1 AND NOT is_reversed AND invoice_date > ${since} AND credit_date <= ${to}
    UNION ALL
    SELECT 'credit', credit.id, credit_amount, credit_date, refund_amount, refund_date, 0
    FROM customer_refunds refund JOIN customer_credits credit ON credit.id = refund.credit_id
    WHERE refund.company_id = $1 AND refund_date > ${since} AND credit_date <= ${to}`,
  },
};

const allParts = Object.values(documentParts);
const allOpen = (to: string) => allParts.map(({ open }) => open(to)).join(' UNION ALL ');
const allSettled = (since: string, to: string) => allParts.map(({ settled }) => settled(since, to)).join(' UNION ALL ');

/**
 * What documents have unpaid changes with them and with each payment. A part is open by now, or was paid after the first
 * of the days; what was written and paid between two of them is seen at none. They are materialized so that entries are
 * looked up only for those that are asked for. `isSinceFirst` leaves out what has been open ever since the first day: most
 * of what is open may be that old.
 */
const unpaidDocuments = (isSinceFirst: boolean) => `${outsideParts('$4')}, settled AS MATERIALIZED (
    SELECT * FROM (${allSettled('$3', '$4')}) part WHERE total > 0 AND ${placeOf('dated')} < ${placeOf('settled')}
  ), part AS (
    SELECT * FROM settled
    UNION ALL
    SELECT * FROM (${allOpen('$4')}) part
    WHERE total > 0 ${isSinceFirst ? 'AND (dated > $3 OR (type, id) IN (SELECT type, id FROM settled))' : ''}
    UNION ALL
    SELECT 'outside', id, total, dated, amount, settled, 0 FROM outside_part
    WHERE total > 0 AND settled > $3 AND ${placeOf('dated')} < ${placeOf('settled')}
  ), step AS (
    SELECT type, id, total, dated, amount, settled,
      sum(amount) OVER latest AS unpaid, lead(id) OVER latest IS NULL AS is_first
    FROM part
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
