// What was spent of each grant: a restriction whose amount somebody has typed, and which no fund takes gifts for.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { expenseTypes } from '../../../ledger/common/account-types.ts';
import { type ReportCall, type ReportPeriod, readPeriod } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import type { GrantReport, GrantUse } from '../../common/statements.ts';
import { restrictedEntriesSql } from '../restrictions/restriction-balances.ts';
import { readRestrictions } from '../restrictions/restrictions.ts';

/**
 * Restrictions, the ids taken by funds and the spending are read one after the other and joined in
 * memory by the id of the restriction.
 */
export function grantsHandler(call: ReportCall): Promise<GrantReport> {
  const { companyId, query } = call;
  const period = readPeriod(call);
  return reportSnapshot(async (client) => {
    // Released restrictions are included only if the query says exactly `true`.
    const restrictions = await readRestrictions(client, companyId, { withReleased: query.include_released === 'true' });
    const { rows: funds } = await client.query<{ donor_restriction_id: number }>(
      'SELECT donor_restriction_id FROM ch_funds WHERE company_id = $1 AND donor_restriction_id IS NOT NULL',
      [companyId],
    );
    const ofFunds = new Set(funds.map((fund) => fund.donor_restriction_id));
    // One query serves all grants. A grant nobody has spent from has no group and gets an empty
    // list below, so it is still reported, with zero spent.
    const spent = Map.groupBy(await readSpent(client, companyId, period), (row) => row.restriction_id);
    // A stated amount of zero passes this filter; only null is left out.
    const grants = restrictions
      .filter((each) => each.stated_amount !== null && !ofFunds.has(each.id))
      .sort((a, b) => a.name.localeCompare(b.name))
      .map(({ id, name, stated_amount }) => grantOf(id, name, toCents(stated_amount)!, spent.get(id) ?? []));
    return { reportingStandard: 'fasb_958', dateFrom: period.from, dateTo: period.to, grants };
  });
}

/**
 * One account's spending under one restriction. The sums arrive as text and are converted in
 * `grantOf`.
 */
interface SpentRow {
  restriction_id: number;
  accountId: number;
  accountName: string;
  accountNumber: string | null;
  spent: string;
  spent_in_period: string;
}

/**
 * The budget is held against all spending up to the end of the period, not just that within it.
 * With a budget of 100, 30 spent the year before and 90 in the period give 120 spent, 120 percent
 * used and over budget. The percentage has two decimals and is null for a budget of zero or less,
 * where the division would make no sense.
 */
function grantOf(id: number, name: string, budget: number, rows: readonly SpentRow[]): GrantUse {
  // Adds in cents, as adding decimals could tip the comparison with the budget.
  const sum = (column: 'spent' | 'spent_in_period') => rows.reduce((cents, row) => cents + toCents(row[column])!, 0);
  const spent = sum('spent');
  return {
    id,
    name,
    budget: centsToNumber(budget),
    spent: centsToNumber(spent),
    spent_in_period: centsToNumber(sum('spent_in_period')),
    used_pct: budget > 0 ? Math.round((spent / budget) * 10_000) / 100 : null,
    is_over_budget: spent > budget,
    accounts: rows.map(({ restriction_id: _, ...row }) => ({
      ...row,
      spent: Number(row.spent),
      spent_in_period: Number(row.spent_in_period),
    })),
  };
}

/**
 * Only the last day limits the rows; the first day limits just the second sum, so earlier spending
 * still counts towards the grant. That sum is null if no line falls into the period, hence the
 * `COALESCE`. Accounts whose lines cancel out by the last day are dropped.
 */
async function readSpent(client: Runner, companyId: number, { from, to }: ReportPeriod): Promise<SpentRow[]> {
  const { rows } = await client.query<SpentRow>(
    `SELECT restriction_id, account.id AS "accountId", account_name AS "accountName", account_number AS "accountNumber",
       sum(debit - credit) AS spent,
       COALESCE(sum(debit - credit) FILTER (WHERE line.transaction_date >= $2), 0) AS spent_in_period
     FROM (${restrictedEntriesSql}) each
     JOIN transaction_entries line ON line.transaction_id = entry_id
     JOIN accounts account ON account.id = account_id AND account_type = ANY ($4)
     WHERE line.transaction_date <= $3
     GROUP BY restriction_id, account.id HAVING sum(debit - credit) <> 0
     ORDER BY restriction_id, account_number NULLS LAST, account_name`,
    [companyId, from, to, expenseTypes],
  );
  return rows;
}
