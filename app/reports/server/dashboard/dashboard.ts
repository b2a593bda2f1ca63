// The figures of the dashboard, from the same functions as the reports that they lead to.
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { findUndepositedFunds } from '../../../receivables/server/deposits/undeposited-funds.ts';
import { sumAmounts } from '../../common/amounts.ts';
import { cmpAddMonths } from '../../common/comparison-periods.ts';
import type { Dashboard } from '../../common/dashboard.ts';
import type { IncomeStatement } from '../../common/statements.ts';
import { sumAccounts } from '../engine/account-sums.ts';
import { readReportAccounts } from '../engine/report-accounts.ts';
import { cachedReport } from '../engine/report-cache.ts';
import { type ReportCall, type ReportScope, readReportCompany, readScope } from '../engine/report-scope.ts';
import { readOpenBills, readPayablesAging, readReceivableTotals } from '../lists/open-documents.ts';
import { readIncomeStatements } from '../statements/income-statement.ts';

const weeksShown = 12;
/** Before this one. */
const monthsShown = 5;
/**
 * Must not exceed `monthsShown`: the average is taken from the months read there, and is divided
 * by this number however many it finds.
 */
const averagedMonths = 3;
const billsShown = 2;

export async function dashboardHandler(call: ReportCall): Promise<Dashboard> {
  // Leaves out the request's query: the cache key names only the day and the basis, so figures
  // narrowed by a query would be kept under the same key as the full ones.
  const plain = { companyId: call.companyId, query: {}, body: undefined };
  // Read once, so that the key and the figures mean the same day even when midnight passes
  // meanwhile.
  const today = todayLocal();
  const ofBooks = cachedReport(call.companyId, 'dashboard', async (client) => {
    const scope = readScope(plain, (await readReportCompany(client, call.companyId)).basis);
    return {
      key: `dash3_${today}_${scope.basis}`,
      compute: async () => {
        const cash = await readCash(client, scope, today);
        return {
          ...cash,
          ...(await readOwed(client, plain, today)),
          ...(await readHealth(client, scope, today, cash.totalCash)),
        };
      },
    };
  });
  // They begin and end without an entry in the books, so nothing would say that a kept answer is outdated.
  const subscriptions = readSubscriptions(database, call.companyId, today);
  const [figures, ofSubscriptions] = await Promise.all([ofBooks, subscriptions]);
  return { ...figures, ...ofSubscriptions };
}

async function readCash(client: Runner, scope: ReportScope, today: string) {
  // Oldest first: week 0 is 84 days ago and week 12 is today, so on 2025-03-31 the first date is
  // 2025-01-06. The index of a date is also that of its span and of its sum.
  const dates = Array.from({ length: weeksShown + 1 }, (_, week) => addDays(today, -7 * (weeksShown - week)));
  const spans = dates.map((to) => ({ from: null, to }));
  const banks = (await readReportAccounts(client, scope.companyId)).filter((account) => account.accountType === 'Bank');
  const undepositedId = await findUndepositedFunds(client, scope.companyId);
  // Both bases know the same money, and all other accounts hold more lines than these.
  const sums = await sumAccounts(
    client,
    { ...scope, basis: 'accrual' },
    { spans, accounts: [...banks.map(({ id }) => id), undepositedId ?? 0] },
  );
  // In cents. `sumAccounts` leaves out accounts without lines, so a missing one counts as 0.
  const balanceAt = (week: number) => banks.reduce((sum, { id }) => sum + (sums.get(id)?.[week] ?? 0), 0);
  const bankAccounts = banks.map(({ id, accountName }) => {
    return { id, accountName, balance: centsToNumber(sums.get(id)?.[weeksShown] ?? 0) };
  });
  // Undeposited funds stand apart: they are not in `totalCash`, nor therefore in the runway.
  // Accounts at zero are dropped from the list only; overdrawn ones stay in it and lower the
  // total.
  return {
    totalCash: centsToNumber(balanceAt(weeksShown)),
    undepositedFunds: centsToNumber(sums.get(undepositedId ?? 0)?.[weeksShown] ?? 0),
    bankAccounts: bankAccounts.filter((account) => account.balance !== 0),
    cashHistory: dates.map((date, week) => ({ date, balance: centsToNumber(balanceAt(week)) })),
  };
}

async function readOwed(client: Runner, call: ReportCall, today: string) {
  const { total: accountsReceivable, ...receivablesByAge } = await readReceivableTotals(client, call.companyId, today);
  const bills = await readOpenBills(client, call, today);
  // The first bills in the order of `readOpenBills`; nothing sorts them here. A bill without a due
  // date shows its own date instead.
  const next = bills.slice(0, billsShown).map(({ billId, vendorName, dueDate, billDate, balanceDue }) => {
    return { billId: billId!, vendorName, dueDate: dueDate ?? billDate, balanceDue };
  });
  const further = bills.slice(billsShown);
  return {
    accountsReceivable,
    receivablesByAge,
    accountsPayable: (await readPayablesAging(client, call, today)).totals.total,
    nextBills: next,
    furtherBills: { count: further.length, balanceDue: sumAmounts(further.map((bill) => bill.balanceDue)) },
  };
}

async function readHealth(client: Runner, scope: ReportScope, today: string, cash: number) {
  const thisMonth = `${today.slice(0, 8)}01`;
  const starts = Array.from({ length: monthsShown + 1 }, (_, index) => cmpAddMonths(thisMonth, index - monthsShown));
  // A full month ends on the day before the next one begins, the current one today. On 2025-03-14
  // the periods run from 2024-10-01 to 2025-03-14.
  const periods = starts.map((from) => ({ from, to: from === thisMonth ? today : addDays(cmpAddMonths(from, 1), -1) }));
  const months = (await readIncomeStatements(client, scope, periods)).map(resultOf);
  // The slice is (-4, -1): it skips the current month, which is still incomplete, and takes the
  // three before it. In March these are December, January and February.
  const averageOf = (name: 'revenue' | 'expenses') =>
    Math.round(months.slice(-1 - averagedMonths, -1).reduce((sum, month) => sum + month[name], 0) / averagedMonths);
  const [revenue, expenses] = [averageOf('revenue'), averageOf('expenses')];
  const loss = expenses - revenue;
  // `netBurn` turns the sign of the loss around, so it is below zero while money is lost. `runway`
  // is in months: 12,000.00 in cash and a monthly loss of 3,500.00 give 34.28 tenths, rounded to
  // 34, so 3.4. Overdrawn cash gives 0, and without a loss it is null.
  return {
    months: months.map((month, index) => ({
      month: starts[index]!,
      revenue: centsToNumber(month.revenue),
      expenses: centsToNumber(month.expenses),
    })),
    monthlyRevenue: centsToNumber(revenue),
    monthlyBurn: centsToNumber(expenses),
    netBurn: centsToNumber(0 - loss),
    runway: loss > 0 ? Math.max(Math.round((toCents(cash)! * 10) / loss) / 10, 0) : null,
  };
}

/**
 * Both are in cents. Expenses are whatever lies between revenue and net income, in whichever
 * section it stands: income of 1,000.00, other income of 50.00 and net income of 300.00 give
 * expenses of 750.00.
 */
export function resultOf({ totals }: Pick<IncomeStatement, 'totals'>): { revenue: number; expenses: number } {
  const revenue = toCents(totals.totalIncome)! + toCents(totals.totalOtherIncome)!;
  return { revenue, expenses: revenue - toCents(totals.netIncome)! };
}

async function readSubscriptions(client: Runner, companyId: number, today: string) {
  // Amounts are brought to a month: 1,200 yearly counts as 100, and 10 weekly as 43.33. An
  // interval not named here counts as monthly. The subscription's own amount goes before that of
  // its plan.
  const { rows } = await client.query<{ count: number; active: number; ended: number; mrr: number }>(
    `SELECT count(*)::integer AS count, count(*) FILTER (WHERE is_active)::integer AS active,
       count(*) FILTER (WHERE canceled_at > $2::date - 30)::integer AS ended,
       COALESCE(round(sum(amount * CASE billing_interval
         WHEN 'daily' THEN 365.0 / 12 WHEN 'weekly' THEN 52.0 / 12 WHEN 'quarterly' THEN 1.0 / 3 WHEN 'yearly' THEN 1.0 / 12
         ELSE 1 END) FILTER (WHERE is_active), 2), 0)::float8 AS mrr
     FROM (
       SELECT COALESCE(subscription.amount, plan.amount) AS amount, billing_interval, canceled_at,
         subscription.status IN ('active', 'past_due') AS is_active
       FROM customer_subscriptions subscription LEFT JOIN subscription_plans plan ON plan.id = subscription_plan_id
       WHERE subscription.company_id = $1 AND current_period_end IS NOT NULL -- others are booked, and billed by nobody
     ) subscription`,
    [companyId, today],
  );
  const { count, active, ended, mrr } = rows[0]!;
  // The rate is measured against the active ones plus those canceled within 30 days: 46 active and
  // 2 ended give 2000 / 48, rounded to 42, so 4.2 percent.
  const before = active + ended;
  return {
    hasSaasData: count > 0,
    mrr,
    arr: centsToNumber(12 * toCents(mrr)!),
    activeSubscriptions: active,
    churnRate: before === 0 ? 0 : Math.round((ended * 1000) / before) / 10,
  };
}
