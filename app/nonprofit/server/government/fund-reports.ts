// What is told of one fund: its statements, its budget, and what is reserved of it.
import { computeBudgetVariance } from '../../../cfo/server/budgets/budget-variance.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { expenseTypes, isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import { readOpenEncumbrances } from '../../../purchases/server/orders/encumbrances.ts';
import { sumAccounts } from '../../../reports/server/engine/account-sums.ts';
import { readReportAccounts } from '../../../reports/server/engine/report-accounts.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import type {
  AppropriationAmounts,
  AppropriationsLedger,
  OneFundSheet,
  OpenEncumbrances,
  OperatingStatement,
} from '../../common/fund-statements.ts';
import { accrualScope } from '../reports/accrual-scope.ts';
import { requireFund } from './fund-groups.ts';
import { _computeFundActivity, _computeFundBalanceSheet } from './fund-ledger.ts';
import { dayOf, periodOf } from './report-dates.ts';

/**
 * The fund is checked against the caller's access before any figure is read. The accounts and
 * their sums are then read through the one client that the snapshot hands over.
 */
export async function readFundSheet(call: CompanyCall, fundId: unknown): Promise<OneFundSheet> {
  const asOf = dayOf(call);
  const fund = await requireFund(call, fundId);
  const sheet = await reportSnapshot((client) => _computeFundBalanceSheet(client, fund.id, asOf));
  return { asOf, reportingStandard: 'gasb', fund, ...sheet };
}

export async function readOperatingStatement(call: CompanyCall): Promise<OperatingStatement> {
  const { from, to } = periodOf(call);
  const fund = await requireFund(call, call.query.fund_id);
  const activity = await reportSnapshot((client) => _computeFundActivity(client, fund.id, from, to));
  return { dateFrom: from, dateTo: to, reportingStandard: 'gasb', fund, ...activity };
}

interface FundBudget {
  id: number;
  name: string;
  start_date: string;
  end_date: string;
}

export async function readBudgetVsActual(call: CompanyCall) {
  const { from, to } = periodOf(call);
  const fund = await requireFund(call, call.query.fund_id);
  // A budget qualifies if it shares a single day with the period. The latest start wins, and
  // approval decides only between budgets that start on the same day: for April to June, a draft
  // from May goes before an approved budget from January.
  const { rows } = await database.query<FundBudget>(
    `SELECT id, name, start_date, end_date FROM budgets WHERE company_id = $1 AND start_date <= $3 AND end_date >= $2
     ORDER BY start_date DESC, (status = 'approved') DESC, id DESC LIMIT 1`,
    [fund.id, from, to],
  );
  if (!rows[0])
    throw notFound(
      'No budget found for this fund covering the requested date range. Create a budget first (Reports → Budgets).',
    );
  const variance = await computeBudgetVariance(rows[0], fund.id, from, to);
  return { reportingStandard: 'gasb', fund, dateFrom: from, dateTo: to, ...variance };
}

export async function listOpenEncumbrances(call: CompanyCall): Promise<OpenEncumbrances> {
  const fund = await requireFund(call, call.query.fund_id);
  const open = await readOpenEncumbrances(database, fund.id);
  // The split of each order by account is taken off here; only readAppropriations needs it.
  return {
    reportingStandard: 'gasb',
    fund,
    encumbrances: open.map(({ accounts: _, ...order }) => order),
    totals: { open: centsToNumber(sumCents(open.map((order) => order.open_amount))), count: open.length },
  };
}

/** What may still be spent: what was adopted and amended, less what is reserved or spent. */
export async function readAppropriations(call: CompanyCall): Promise<AppropriationsLedger> {
  const fund = await requireFund(call, call.query.fund_id);
  return reportSnapshot(async (client) => {
    const budget = await findBudgetOfToday(client, fund.id);
    // One row for each account, in whole cents so that sums stay exact. The key null gathers what
    // was ordered without an account.
    const cents = new Map<number | null, Record<'original' | 'amendments' | 'encumbered' | 'expended', number>>();
    const add = (
      accountId: number | null,
      name: 'original' | 'amendments' | 'encumbered' | 'expended',
      amount: number,
    ) => {
      const row = cents.get(accountId) ?? { original: 0, amendments: 0, encumbered: 0, expended: 0 };
      cents.set(accountId, row);
      row[name] += amount;
    };
    const accounts = await readReportAccounts(client, fund.id);
    // Only accounts that grow with debits can be spent from. Budget entries on others, such as
    // expected revenues, are left out, or they would raise what is available.
    const spends = new Set(accounts.filter((account) => isDebitIncreaseType(account.accountType)).map(({ id }) => id));
    if (budget) {
      const { rows: adopted } = await client.query<{
        account_id: number;
        kind: 'adoption' | 'amendment';
        amount: string;
      }>(
        `SELECT account_id, kind, sum(amount) AS amount FROM budgetary_journal_entries WHERE budget_id = $1
         GROUP BY account_id, kind`,
        [budget.id],
      );
      for (const { account_id, kind, amount } of adopted)
        if (spends.has(account_id)) add(account_id, kind === 'adoption' ? 'original' : 'amendments', toCents(amount)!);
      const isExpense = new Set(accounts.filter((each) => expenseTypes.includes(each.accountType)).map(({ id }) => id));
      // Besides all expense accounts, this counts those that the budget itself names, such as an
      // asset to be bought. It has to run before the encumbrances are added: until then the map
      // holds budgeted accounts only, and an order on some other account must not bring that
      // account's whole movement in as expended.
      const counted = [...new Set([...isExpense, ...[...cents.keys()].filter((id) => id !== null)])];
      // Spending is taken over the whole term of the budget, without the closing, which would set
      // the expense accounts back to zero.
      const spans = [{ from: budget.start_date, to: budget.end_date, without: ['Year-End Close'] as const }];
      const spent = await sumAccounts(client, accrualScope(fund.id), { spans, accounts: counted });
      for (const [accountId, [amount]] of spent) add(accountId, 'expended', amount!);
    }
    // This runs without a budget too. An order of 500.00 then shows as encumbered, with -500.00
    // available.
    for (const order of await readOpenEncumbrances(client, fund.id))
      for (const { account_id, open_amount } of order.accounts) add(account_id, 'encumbered', toCents(open_amount)!);
    const known = new Map(accounts.map((account, index) => [account.id, { ...account, index }]));
    // Rows follow the order of the fund's accounts, and orders without an account come last.
    const placeOf = (id: number | null) => (id === null ? accounts.length : known.get(id)!.index);
    // An account whose four figures are all zero gets no row. This can't change the totals, which
    // are summed over the whole map.
    const rows = [...cents]
      .filter(([, row]) => Object.values(row).some((amount) => amount !== 0))
      .sort(([a], [b]) => placeOf(a) - placeOf(b))
      .map(([id, row]) => {
        const account = id === null ? undefined : known.get(id);
        const { accountName = 'Ordered without an account', accountNumber = null } = account ?? {};
        return { accountId: id, accountName, accountNumber, ...withRest(row) };
      });
    const names = ['original', 'amendments', 'encumbered', 'expended'] as const;
    // Totals are added up in cents and go through withRest like any row, so revised and available
    // follow from the sums and not from rounded figures.
    const sums = names.map((name) => [name, [...cents.values()].reduce((sum, row) => sum + row[name], 0)]);
    return { reportingStandard: 'gasb', fund, budget, rows, totals: withRest(Object.fromEntries(sums)) };
  });
}

/**
 * Takes cents and returns amounts. With 1000.00 adopted, 200.00 amended, 300.00 encumbered and
 * 400.00 expended, revised is 1200.00 and available 500.00. Available goes below zero when more is
 * reserved or spent than was granted.
 */
function withRest(row: Record<'original' | 'amendments' | 'encumbered' | 'expended', number>): AppropriationAmounts {
  const revised = row.original + row.amendments;
  return {
    original: centsToNumber(row.original),
    amendments: centsToNumber(row.amendments),
    revised: centsToNumber(revised),
    encumbered: centsToNumber(row.encumbered),
    expended: centsToNumber(row.expended),
    available: centsToNumber(revised - row.encumbered - row.expended),
  };
}

/** The one that covers today, else the latest. */
async function findBudgetOfToday(client: Runner, companyId: number): Promise<FundBudget | null> {
  // Here approval goes before the start date, unlike in readBudgetVsActual: an approved budget
  // wins over a draft that starts later. If none covers today, one that is past or still to come
  // is taken, and null means that the fund has no budget at all.
  const { rows } = await client.query<FundBudget>(
    `SELECT id, name, start_date, end_date FROM budgets WHERE company_id = $1
     ORDER BY ($2 BETWEEN start_date AND end_date) DESC, (status = 'approved') DESC, start_date DESC, id DESC LIMIT 1`,
    [companyId, todayLocal()],
  );
  return rows[0] ?? null;
}
