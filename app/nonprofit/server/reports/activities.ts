// Where the money of a period came from and went, and what is left, by what donors allow.
import { addDays } from '../../../frame/common/dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { expenseTypes, incomeTypes } from '../../../ledger/common/account-types.ts';
import { type AccountSums, sumAccounts } from '../../../reports/server/engine/account-sums.ts';
import { readReportAccounts } from '../../../reports/server/engine/report-accounts.ts';
import { type ReportCall, type ReportScope, readPeriod } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import type { Split, SplitRow, StatementOfActivities } from '../../common/statements.ts';
import { netAssetClassSql } from '../restrictions/net-asset-accounts.ts';
import { isReleaseSql, restrictedEntriesSql } from '../restrictions/restriction-balances.ts';
import { accrualScope } from './accrual-scope.ts';
import { readNetAssets } from './net-assets.ts';

/** In cents. */
type Parts = Pick<Split, 'without' | 'with'>;

/**
 * The total is added in whole cents before the conversion, so the three figures can't drift apart
 * by fractions.
 */
const splitOf = ({ without, with: restricted }: Parts): Split => ({
  without: centsToNumber(without),
  with: centsToNumber(restricted),
  total: centsToNumber(without + restricted),
});

/**
 * Adds the parts column by column, each with its sign; an empty list gives zero in both columns.
 */
const combine = (parts: readonly (readonly [factor: 1 | -1, Parts])[]): Parts =>
  parts.reduce(
    (sum, [factor, each]) => ({ without: sum.without + factor * each.without, with: sum.with + factor * each.with }),
    { without: 0, with: 0 },
  );

/**
 * Flows come from the account sums of the period, while both ends come from `readNetAssets`. The
 * two ways of counting meet in `otherChanges`, which takes up what the flows don't explain.
 */
export function activitiesHandler(call: ReportCall): Promise<StatementOfActivities> {
  const { from, to } = readPeriod(call);
  return reportSnapshot(async (client) => {
    const scope = accrualScope(call.companyId);
    // Closings are left out because they empty the accounts of income and expenses: with them, a
    // closed year would show nothing earned or spent. Both sums must use this same request, as
    // `partsOf` subtracts one from the other.
    const request = { spans: [{ from, to, without: ['Year-End Close'] as const }], accounts: 'income' as const };
    const all = await sumAccounts(client, scope, request);
    const restricted = await sumAccounts(client, restrictedScope(scope), request);
    const rows = (await readReportAccounts(client, call.companyId)).map((account) => ({
      account,
      parts: partsOf(account.id, all, restricted),
    }));
    // Sums are debits less credits, so revenue needs the sign -1 to come out positive. Sales of
    // 1700, of which 700 are restricted, arrive as -100000 and -70000 cents and are listed as 1000
    // and 700. An account is dropped only if both parts are zero.
    const listed = (types: readonly string[], sign: 1 | -1) =>
      rows.flatMap(({ account: { id, accountName, accountNumber, accountType }, parts }) => {
        if (!types.includes(accountType) || (parts.without === 0 && parts.with === 0)) return [];
        const row = { without: sign * parts.without, with: sign * parts.with };
        // Spending is never restricted: what is released pays for it.
        const shown = sign === 1 ? { without: row.without + row.with, with: 0 } : row;
        return [{ accountId: id, accountName, accountNumber, parts: shown }];
      });
    const revenue = listed(incomeTypes, -1);
    const expenses = listed(expenseTypes, 1);
    const sumOf = (list: typeof revenue) => combine(list.map((row) => [1, row.parts]));
    const released = await readReleased(client, call.companyId, from, to);
    // The net assets are read at the end of a day, so a period from 2025-01-01 begins with what
    // stood on 2024-12-31.
    const beginning = await readSplit(client, call.companyId, addDays(from, -1));
    const ending = await readSplit(client, call.companyId, to);
    // A release moves money between the columns and leaves the total alone. With 1000 free and 700
    // restricted revenue, 150 spent and 150 released, the change is 1000 - 150 + 150 = 1000 free
    // and 700 - 150 = 550 restricted.
    const change = combine([
      [1, sumOf(revenue)],
      [-1, sumOf(expenses)],
      [1, released],
    ]);
    // The remainder that makes beginning, change and other changes add up to the ending. Money
    // booked straight to equity lands here: 1007 - 0 - 1000 = 7.
    const otherChanges = combine([
      [1, ending],
      [-1, beginning],
      [-1, change],
    ]);
    return {
      reportingStandard: 'fasb_958',
      dateFrom: from,
      dateTo: to,
      revenue: revenue.map(rowOf),
      expenses: expenses.map(rowOf),
      totalRevenue: splitOf(sumOf(revenue)),
      totalExpenses: splitOf(sumOf(expenses)),
      released: splitOf(released),
      change: splitOf(change),
      otherChanges: splitOf(otherChanges),
      beginning: splitOf(beginning),
      ending: splitOf(ending),
    };
  });
}

const rowOf = ({ parts, ...account }: Omit<SplitRow, keyof Split> & { parts: Parts }): SplitRow => ({
  ...account,
  ...splitOf(parts),
});

const restrictedScope = (scope: ReportScope): ReportScope => ({
  ...scope,
  // This replaces whatever filter the scope had. It brings no parameters of its own, so `$1` in
  // the statement around it has to be the company. `IN` counts a line once even if its entry comes
  // up for several restrictions.
  filterFrom: () => ({
    sql: `AND line.transaction_id IN (SELECT entry_id FROM (${restrictedEntriesSql}) each)`,
    params: [],
  }),
});

/** Debits less credits. */
function partsOf(id: number, all: AccountSums, restricted: AccountSums): Parts {
  // One span was asked for, hence index 0; an account without lines counts as zero.
  const tagged = restricted.get(id)?.[0] ?? 0;
  return { without: (all.get(id)?.[0] ?? 0) - tagged, with: tagged };
}

/**
 * Folds the temporary and the permanent class into one restricted column.
 */
async function readSplit(client: Runner, companyId: number, day: string): Promise<Parts> {
  const { totals } = await readNetAssets(client, companyId, day);
  const { without_donor_restrictions: without, ...restricted } = totals;
  return { without, with: restricted.with_donor_restrictions_temporary + restricted.with_donor_restrictions_permanent };
}

/** What entries other than closings took from restricted equity. */
async function readReleased(client: Runner, companyId: number, from: string, to: string): Promise<Parts> {
  // A debit lowers equity, so what is taken comes out positive. The sums are made per entry first,
  // so that `isReleaseSql` can judge whole entries.
  const { rows } = await client.query<{ amount: string }>(
    `SELECT COALESCE(sum(taken), 0) AS amount
     FROM (
       SELECT transaction_id, sum(debit - credit) AS taken FROM transaction_entries
       WHERE transaction_date BETWEEN $2 AND $3 AND account_id IN (
         SELECT id FROM accounts
         WHERE company_id = $1 AND account_type = 'Equity' AND ${netAssetClassSql} <> 'without_donor_restrictions'
       )
       GROUP BY transaction_id
     ) release
     JOIN transactions entry ON entry.id = transaction_id
     WHERE ${isReleaseSql}`,
    [companyId, from, to],
  );
  const cents = toCents(rows[0]!.amount)!;
  // The same amount enters one column and leaves the other, so the total is zero. Subtracting from
  // 0 avoids a negative zero when nothing was released.
  return { without: cents, with: 0 - cents };
}
