// The budget tab of the CFO center: a budget, the days to compare, and what was said about them.
import { readDate } from '../../../frame/common/body-columns.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { Call } from '../../../frame/server/routes.ts';
import type { BudgetAgainstActual, BudgetSummary } from '../../common/budgets/budgets.ts';
import { computeBudgetVariance } from './budget-variance.ts';
import { missingBudget } from './budgets.ts';
import { listVarianceComments } from './variance-comments.ts';

/**
 * Picks a budget and a span of days, then reads the variance and the comments for that span side
 * by side. A company without budgets gets an empty answer and no error. An asked budget must be
 * among the company's own; otherwise the one that holds today is taken, or else the first in the
 * list. The days default to those of the budget, and must be in order before anything is computed.
 */
export async function readBudgetAgainstActual(companyId: number, query: Call['query']): Promise<BudgetAgainstActual> {
  const { rows: budgets } = await database.query<BudgetSummary>(
    `SELECT id, name, fiscal_year, start_date, end_date, status FROM budgets
     WHERE company_id = $1 ORDER BY fiscal_year DESC, start_date DESC, id DESC`,
    [companyId],
  );
  if (budgets.length === 0) return { budgets, budget: null, variance: [], totals: null, comments: [] };
  const today = todayLocal();
  // Both ends count. The days are compared as text, which works because YYYY-MM-DD sorts by date.
  const holdsToday = (budget: BudgetSummary) => budget.start_date <= today && today <= budget.end_date;
  const budget = query.budgetId
    ? budgets.find(({ id }) => String(id) === query.budgetId)
    : (budgets.find(holdsToday) ?? budgets[0]);
  if (!budget) throw notFound(missingBudget);
  const periodStart = readDay(query.periodStart) ?? budget.start_date;
  // A running budget is compared up to today, as later days have no actuals yet; a past or future
  // one up to its last day.
  const periodEnd = readDay(query.periodEnd) ?? (holdsToday(budget) ? today : budget.end_date);
  if (periodStart > periodEnd) throw badRequest('periodStart must be on or before periodEnd');
  const [result, comments] = await Promise.all([
    computeBudgetVariance(budget, companyId, periodStart, periodEnd),
    listVarianceComments(companyId, { from: periodStart, to: periodEnd }),
  ]);
  return { budgets, budget, periodStart, periodEnd, ...result, comments };
}

function readDay(value: string | undefined): string | null {
  if (!value) return null;
  const date = readDate(value);
  // The text must come back unchanged from `readDate`, so a value that it can't read, or would
  // read as another text, is refused.
  if (date !== value) throw badRequest('periodStart and periodEnd must be YYYY-MM-DD dates');
  return date;
}
