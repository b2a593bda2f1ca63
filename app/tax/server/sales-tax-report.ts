// What sales tax a company collected and paid in a period, as its journal has it. The lines are known by the memos that
// tax-split.ts gives them, not by the accounts of today's codes: a code may have been changed since.
import { isCalendarDate } from '../../frame/common/dates.ts';
import { centsToNumber, toCents } from '../../frame/common/money.ts';
import type { Runner } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { EXPENSE_TYPES_SQL, INCOME_TYPES_SQL } from '../../ledger/common/account-types.ts';

interface TaxFigures {
  collected: number;
  /** With credits to customers. */
  taken_back: number;
  /** Paid on purchases, to be given back. */
  claimed: number;
  /** What is left to pay for the period; below 0 it is to be had back. */
  owed: number;
}

export interface SalesTaxReport {
  from_date: string;
  to_date: string;
  rows: (TaxFigures & { account_id: number; account_name: string; component: string })[];
  total: TaxFigures;
}

/** A condition on journal lines, which an index carries word for word. */
export const isTaxLineSql = "(memo LIKE '%Sales tax - %' OR memo LIKE '%\\% paid (ITC)%')";

export async function readSalesTaxReport(
  client: Runner,
  companyId: number,
  { from_date: from, to_date: to }: Record<string, string | undefined>,
): Promise<SalesTaxReport> {
  if (!isCalendarDate(from) || !isCalendarDate(to)) throw badRequest('from_date and to_date must be dates');
  const { rows } = await client.query<
    Record<keyof TaxFigures, string> & Omit<SalesTaxReport['rows'][0], keyof TaxFigures>
  >(
    `WITH line AS MATERIALIZED (
       -- Summed up first: there are few different memos to be taken apart.
       SELECT account_id, memo, sum(debit) AS debit, sum(credit) AS credit
       FROM transaction_entries line
       JOIN transactions entry ON entry.id = line.transaction_id AND NOT entry.is_voided
       WHERE line.company_id = $1 AND line.transaction_date BETWEEN $2 AND $3 AND ${isTaxLineSql}
       GROUP BY account_id, memo
     ), named AS (
       SELECT *, memo LIKE '%Sales tax - %' AS is_sale,
         COALESCE(substring(memo FROM 'Sales tax - (.+%|manual rate)'), substring(memo FROM '^(.+%) paid')) AS component
       FROM line
     ), tax AS (
       SELECT account_id, account_name, component,
         COALESCE(sum(credit) FILTER (WHERE is_sale), 0) AS collected,
         COALESCE(sum(debit) FILTER (WHERE is_sale), 0) AS taken_back,
         COALESCE(sum(debit - credit) FILTER (WHERE NOT is_sale), 0) AS claimed
       FROM named
       JOIN accounts account ON account.id = account_id
       -- Tax that was booked as income or as a cost isn't owed to anybody.
       WHERE component IS NOT NULL
         AND account_type NOT IN ${INCOME_TYPES_SQL} AND account_type NOT IN ${EXPENSE_TYPES_SQL}
       GROUP BY GROUPING SETS ((account_id, account_name, component), ())
     )
     SELECT *, collected - taken_back - claimed AS owed FROM tax ORDER BY account_name, account_id, component`,
    [companyId, from, to],
  );
  const answered = rows.map((row) => ({ ...row, ...figuresOf(row) }));
  // The sum of all has no account, which puts it last.
  return { from_date: from, to_date: to, rows: answered.slice(0, -1), total: figuresOf(rows.at(-1)!) };
}

function figuresOf(sums: Record<keyof TaxFigures, string>): TaxFigures {
  const amount = (sum: string) => centsToNumber(toCents(sum)!);
  return {
    collected: amount(sums.collected),
    taken_back: amount(sums.taken_back),
    claimed: amount(sums.claimed),
    owed: amount(sums.owed),
  };
}
