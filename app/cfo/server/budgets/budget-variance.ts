// What was planned beside what became of it, account by account.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { expenseTypes, incomeTypes, isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import { readReportCompany } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { amountInMonths, firstOfMonth, lastOfMonth } from '../../common/budgets/budget-periods.ts';
import type { Budget, BudgetVariance, VarianceRow, VarianceSum } from '../../common/budgets/budgets.ts';
import { readAccountFigures, wholeScope } from '../account-figures.ts';

/**
 * Without days it is the budget's own period. Budgeted amounts count for each month that the days touch. The actual ones are
 * those of the company's income statement; accounts of the balance sheet show by how much they have grown.
 */
export function computeBudgetVariance(
  budget: Pick<Budget, 'id' | 'start_date' | 'end_date'>,
  companyId: number,
  from: string = budget.start_date,
  to: string = budget.end_date,
): Promise<BudgetVariance> {
  // The plan, the company's basis and the booked figures are read through the one client of this
  // snapshot. Amounts stay in cents until the answer is built.
  return reportSnapshot(async (client) => {
    const planned = await readBudgeted(client, budget.id, { from, to });
    const { basis } = await readReportCompany(client, companyId);
    const period = { from, to };
    const figures = await readAccountFigures(client, wholeScope(companyId, basis), { flows: [period] });
    // Only accounts with a budget line in these months make a row; what is booked on others enters
    // neither rows nor totals. A budget of zero still makes a row, because just undefined drops
    // out.
    const rows = figures.accounts.flatMap((account): CentsRow[] => {
      const budgeted = planned.get(account.id);
      if (budgeted === undefined) return [];
      const debits = figures.flow([account.id], period);
      // The flow is debits less credits, so it is turned round for accounts that grow with
      // credits: sales of 600.00 flow as -60000 cents and show as 60000. Subtracting from 0 keeps
      // an account without movement at 0, where a bare minus would give -0.
      return [{ account, budgeted, actual: isDebitIncreaseType(account.accountType) ? debits : 0 - debits }];
    });
    // A row of a balance sheet account is listed but falls into neither sum, so money moved to
    // savings doesn't change the net result.
    const revenue = sumOf(rows.filter(({ account }) => incomeTypes.includes(account.accountType)));
    const expenses = sumOf(rows.filter(({ account }) => expenseTypes.includes(account.accountType)));
    const net = { budgeted: revenue.budgeted - expenses.budgeted, actual: revenue.actual - expenses.actual };
    return {
      basis,
      variance: rows.map(varianceRow),
      totals: { revenue: amounts(revenue), expenses: amounts(expenses), net: amounts(net) },
    };
  });
}

/**
 * Both in cents, with the sign that is natural to the account: growth is positive.
 */
interface CentsSum {
  budgeted: number;
  actual: number;
}

interface CentsRow extends CentsSum {
  account: Awaited<ReturnType<typeof readAccountFigures>>['accounts'][number];
}

/** In cents by account, for accounts with lines in these months. */
export async function readBudgeted(
  client: Runner,
  budgetId: number,
  days: { from: string; to: string },
): Promise<Map<number, number>> {
  // The days are widened to whole months before they are compared, so 10 to 20 February finds a
  // line that covers any part of February. Grouping keeps the periods apart, because each has to
  // be shared out over its own months.
  const { rows } = await client.query<{ account_id: number; period_start: string; period_end: string; amount: string }>(
    `SELECT account_id, period_start, period_end, sum(amount) AS amount FROM budget_lines
     WHERE budget_id = $1 AND account_id IS NOT NULL AND period_start <= $3 AND period_end >= $2
     GROUP BY account_id, period_start, period_end`,
    [budgetId, firstOfMonth(days.from), lastOfMonth(days.to)],
  );
  // An account may have several periods, which add up here. A line of 12,000.00 for the whole year
  // gives 1200000 cents, of which February alone takes 100000.
  const budgeted = new Map<number, number>();
  for (const { account_id, amount, ...line } of rows)
    budgeted.set(account_id, (budgeted.get(account_id) ?? 0) + amountInMonths(toCents(amount)!, line, days));
  return budgeted;
}

/**
 * The status goes by the sign of the difference alone, for income as for expenses: sales of 600
 * against 500.10 are over budget. Dividing by the absolute budget keeps that sign for negative
 * budgets: -200 against -300 is 100 more, or 33.3 percent. A budget of zero has no percentage.
 */
function varianceRow({ account, budgeted, actual }: CentsRow): VarianceRow {
  const variance = actual - budgeted;
  return {
    account_id: account.id,
    account_number: account.accountNumber,
    account_name: account.accountName,
    account_type: account.accountType,
    ...amounts({ budgeted, actual }),
    variance_pct: budgeted === 0 ? null : (variance / Math.abs(budgeted)) * 100,
    status: variance === 0 ? 'On budget' : variance > 0 ? 'Over budget' : 'Under budget',
  };
}

function sumOf(rows: readonly CentsRow[]): CentsSum {
  return {
    budgeted: rows.reduce((sum, row) => sum + row.budgeted, 0),
    actual: rows.reduce((sum, row) => sum + row.actual, 0),
  };
}

/**
 * The difference is taken in whole cents and converted last: -50000 less -49990 is -10, which is
 * -0.1 without a rounding tail.
 */
const amounts = ({ budgeted, actual }: CentsSum): VarianceSum => ({
  budgeted: centsToNumber(budgeted),
  actual: centsToNumber(actual),
  variance: centsToNumber(actual - budgeted),
});
