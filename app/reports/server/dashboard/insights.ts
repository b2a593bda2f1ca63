// What needs somebody this morning. Each finding comes from a rule over the books and leads to the screen that deals with it.

import { addDays, formatDateOnPaper } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { cmpAddMonths } from '../../common/comparison-periods.ts';
import type { Insight } from '../../common/dashboard.ts';
import { sumAccounts } from '../engine/account-sums.ts';
import { readReportAccounts } from '../engine/report-accounts.ts';
import { type ReportCall, type ReportScope, readScope } from '../engine/report-scope.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';
import { readOpenBills, readOverdueByCustomer } from '../lists/open-documents.ts';

/** Bills that are due within so many days need money now. */
const daysAhead = 7;
const daysUnreconciled = 45;
/** An expense is unusual when it is twice the usual and so much more. */
const noticedCents = 50_000;

/** Answers what needs somebody, as of today. */
type InsightRule = (client: Runner, companyId: number, today: string) => Promise<Insight[]>;

/**
 * A set, so a rule that is added twice runs once. They run in the order in which they were added.
 */
const rulesOfAreas = new Set<InsightRule>();

/** For areas that build on this one: their `connect` names what else is worth a look. */
export function addInsights(rule: InsightRule): void {
  rulesOfAreas.add(rule);
}

/**
 * Lower comes first. `success` and `info` share a rank, so neither is placed before the other.
 */
const urgency = { alert: 0, warning: 1, success: 2, info: 2 };

/**
 * Works on the accrual basis, whatever basis the company has chosen, and without the request's
 * query. The rules run one after the other on the client of the snapshot, and one that fails makes
 * the whole answer fail.
 */
export function insightsHandler(call: ReportCall): Promise<{ insights: Insight[] }> {
  const plain = { companyId: call.companyId, query: {}, body: undefined };
  const scope = readScope(plain, 'accrual');
  const today = todayLocal();
  return reportSnapshot(async (client) => {
    const insights = [
      ...(await findPendingEntries(client, call.companyId)),
      ...(await findBankLines(client, call.companyId)),
      ...(await findOverdueInvoices(client, plain)),
      ...(await findDueBills(client, plain, scope, today)),
      ...(await findUnusualExpenses(client, scope, today)),
      ...(await findUnreconciled(client, call.companyId, today)),
    ];
    for (const rule of rulesOfAreas) insights.push(...(await rule(client, call.companyId, today)));
    // The sort is stable: within a rank, findings keep the order in which their rules ran, so
    // those of other areas come last.
    return { insights: insights.toSorted((one, other) => urgency[one.type] - urgency[other.type]) };
  });
}

async function findPendingEntries(client: Runner, companyId: number): Promise<Insight[]> {
  const { rows } = await client.query<{ count: number; latest: number | null }>(
    `SELECT count(*)::integer, max(id) AS latest FROM transactions
     WHERE company_id = $1 AND approval_status = 'pending' AND NOT is_voided`,
    [companyId],
  );
  // An aggregate without GROUP BY returns one row even when nothing matches. `latest` is null only
  // when the count is 0, and then no id is built from it.
  const { count, latest } = rows[0]!;
  if (count === 0) return [];
  // The highest id tells findings apart that have the same count: if one of three entries is
  // approved and entry 121 arrives, `pending-entries-3-120` becomes `pending-entries-3-121`.
  return [
    {
      id: `pending-entries-${count}-${latest}`,
      type: 'info',
      icon: 'complete',
      title: count === 1 ? '1 journal entry waits for approval' : `${count} journal entries wait for approval`,
      message: 'Balances and reports count what waits.',
      action: { view: 'je-approvals', label: 'Show entries' },
    },
  ];
}

/** Until then neither the bank's balance nor the result is what people take it for. */
async function findBankLines(client: Runner, companyId: number): Promise<Insight[]> {
  const { rows } = await client.query<{ count: number; latest: number | null }>(
    `SELECT count(*)::integer, max(id) AS latest FROM pending_transactions WHERE company_id = $1 AND status = 'pending'`,
    [companyId],
  );
  const { count, latest } = rows[0]!;
  if (count === 0) return [];
  return [
    {
      id: `bank-lines-${count}-${latest}`,
      type: 'info',
      icon: 'bank',
      title: count === 1 ? '1 bank line waits for you' : `${count.toLocaleString('en-US')} bank lines wait for you`,
      message: 'They count in your books as soon as you accept them.',
      action: { view: 'matching', label: 'Review' },
    },
  ];
}

async function findOverdueInvoices(client: Runner, call: ReportCall): Promise<Insight[]> {
  const owed = await readOverdueByCustomer(client, call);
  if (owed.length === 0) return [];
  const count = owed.reduce((sum, customer) => sum + customer.count, 0);
  // Without a start value `reduce` throws on an empty list, so the return above has to come first.
  // Of equal balances the first one stays.
  const most = owed.reduce((first, each) => (each.balanceDue > first.balanceDue ? each : first));
  const [name, cents] = [most.customerName ?? 'Somebody without a name', toCents(most.balanceDue)!];
  return [
    {
      id: `overdue-invoices-${count}`,
      type: 'alert',
      icon: 'warning',
      title: count === 1 ? '1 invoice is overdue' : `${count} invoices are overdue`,
      message:
        owed.length === 1 ? `${name} owes ${formatMoney(cents)}.` : `${name} owes the most: ${formatMoney(cents)}.`,
      action: { view: 'invoices', label: 'Show invoices' },
    },
  ];
}

async function findDueBills(client: Runner, call: ReportCall, scope: ReportScope, today: string): Promise<Insight[]> {
  // `daysOverdue` is below zero before the due date: a bill due in 7 days has -7 and is in, one
  // due in 8 days is out. Bills that are overdue already are in too.
  const due = (await readOpenBills(client, call, today)).filter((bill) => bill.daysOverdue >= -daysAhead);
  if (due.length === 0) return [];
  const needed = due.reduce((sum, bill) => sum + toCents(bill.balanceDue)!, 0);
  const banks = (await readReportAccounts(client, scope.companyId)).filter((account) => account.accountType === 'Bank');
  const spans = [{ from: null, to: today }];
  // The one span has no start, so index 0 holds the balance as of today. A bank account without
  // lines is missing from the sums and counts as 0 below.
  const sums = await sumAccounts(client, scope, { spans, accounts: banks.map(({ id }) => id) });
  const cash = banks.reduce((sum, { id }) => sum + (sums.get(id)?.[0] ?? 0), 0);
  // Holding exactly what is needed is enough. The id carries the outcome too, so going from
  // covered to short makes another finding even with the same number of bills.
  const isShort = cash < needed;
  const count = due.length === 1 ? '1 bill is' : `${due.length} bills are`;
  return [
    {
      id: `due-bills-${due.length}-${isShort ? 'short' : 'covered'}`,
      type: isShort ? 'alert' : 'warning',
      icon: 'bill',
      title: `${count} due by ${formatDateOnPaper(addDays(today, daysAhead))}`,
      message: isShort
        ? `They come to ${formatMoney(needed)}, and the bank accounts hold ${formatMoney(cash)}.`
        : `They come to ${formatMoney(needed)}. The bank accounts hold enough.`,
      action: { view: 'bills', label: 'Show bills' },
    },
  ];
}

/** The last full month against the average of the three before it. */
async function findUnusualExpenses(client: Runner, scope: ReportScope, today: string): Promise<Insight[]> {
  const thisMonth = `${today.slice(0, 8)}01`;
  const lastMonth = cmpAddMonths(thisMonth, -1);
  // On 2025-05-14 these are April, and January to March. The year-end close is left out because it
  // empties the expense accounts: a month that contains it would look far too cheap.
  const spans = [
    { from: lastMonth, to: addDays(thisMonth, -1), without: ['Year-End Close'] as const },
    { from: cmpAddMonths(lastMonth, -3), to: addDays(lastMonth, -1), without: ['Year-End Close'] as const },
  ];
  const sums = await sumAccounts(client, scope, { spans, accounts: 'income' });
  const accounts = await readReportAccounts(client, scope.companyId);
  const unusual = accounts.flatMap(({ id, accountName, accountType }) => {
    if (!['Expense', 'Expenses', 'Other Expense'].includes(accountType)) return [];
    // In the order of the spans. An account without sums gets zeros, and drops out below because
    // it has no usual amount.
    const [last, before] = sums.get(id) ?? [0, 0];
    const usual = Math.round(before! / 3);
    // Both limits must be exceeded. With 400.00 as usual, 900.00 is more than twice that but not
    // more than 500.00 above it, so it stays out, and 900.01 is in. With 2,000.00 as usual it
    // takes more than 4,000.00.
    return usual > 0 && last! > 2 * usual && last! - usual > noticedCents
      ? [{ id, accountName, last: last!, usual }]
      : [];
  });
  // The largest rise in money comes first, not the largest in proportion, and this decides which
  // two are kept.
  unusual.sort((a, b) => b.last - b.usual - (a.last - a.usual));
  return unusual.slice(0, 2).map(({ id, accountName, last, usual }) => ({
    id: `unusual-expense-${id}-${lastMonth}`,
    type: 'warning',
    icon: 'trend',
    title: `${accountName} cost more than usual`,
    message: `It was ${formatMoney(last)} last month, and ${formatMoney(usual)} in the months before.`,
    action: { view: 'reports', label: 'Open reports' },
  }));
}

/** Accounts with entries that no statement has confirmed for long. */
async function findUnreconciled(client: Runner, companyId: number, today: string): Promise<Insight[]> {
  // The limit applies twice: the last reconciliation lies before it, and an entry since then lies
  // on or before it. On 2025-06-30 it is 2025-05-16: an account reconciled on April 30 is found
  // with an entry of May 10, but not if its entries since begin on May 20. '-infinity' lets in
  // accounts that were never reconciled, and these come first.
  const { rows } = await client.query<{ id: number; name: string; reconciled: string | null }>(
    `SELECT id, account_name AS name, last_reconciled_date AS reconciled FROM accounts account
     WHERE company_id = $1 AND is_active IS NOT FALSE AND account_type IN ('Bank', 'Credit Card')
       AND COALESCE(last_reconciled_date, '-infinity') < $2 AND EXISTS (
         SELECT FROM transaction_entries
         WHERE account_id = account.id AND transaction_date <= $2 AND transaction_date > COALESCE(last_reconciled_date, '-infinity')
       )
     ORDER BY last_reconciled_date NULLS FIRST, id LIMIT 2`,
    [companyId, addDays(today, -daysUnreconciled)],
  );
  // With the date in the id, an account that is reconciled and falls behind again makes a new
  // finding.
  return rows.map(({ id, name, reconciled }) => ({
    id: `unreconciled-${id}-${reconciled ?? 'never'}`,
    type: 'info',
    icon: 'reconcile',
    title: reconciled
      ? `${name} was last reconciled on ${formatDateOnPaper(reconciled)}`
      : `${name} was never reconciled`,
    message: 'Compare it with the bank’s statements to find what is missing or counted twice.',
    action: { view: 'reconciliation', label: 'Reconcile' },
  }));
}
