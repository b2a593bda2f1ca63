// The tools by which the model reads the books. They call what the screens show, so that an answer in the chat and the figure on
// screen are the same.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { fiscalYearContaining } from '../../../ledger/common/fiscal-years.ts';
import { readChart } from '../../../ledger/server/accounts/chart.ts';
import { journalWithoutPay } from '../../../ledger/server/journal/journal-view.ts';
import { listEntries } from '../../../ledger/server/transactions/journal-search.ts';
import { summarizeCustomers } from '../../../parties/server/customers.ts';
import { readVendors } from '../../../parties/server/vendors.ts';
import type { IncomeAccount, IncomeStatement } from '../../../reports/common/statements.ts';
import { findReportHandler, runReportHandlerInternally } from '../../../reports/server/engine/report-runner.ts';
import { readReportCompany } from '../../../reports/server/engine/report-scope.ts';
import { readOpenBills, readOverdueInvoices } from '../../../reports/server/lists/open-documents.ts';
import type { DataToolName } from '../../common/data-tools.ts';
import { searchHelp } from '../help/help-search.ts';

type Input = Record<string, unknown>;

/**
 * Keyed by DataToolName, so a tool name without a function here doesn't compile. The route also
 * uses the keys as its list of what may be called.
 */
const tools: Record<DataToolName, (companyId: number, input: Input) => Promise<unknown>> = {
  get_financial_summary: summarizeYear,
  get_account_balance: findBalances,
  find_party: findParties,
  query_books: queryBooks,
  // Help is the same for every company, so the id is ignored. A missing query becomes an empty
  // string rather than the word "undefined".
  search_help: async (_companyId, { query }) => searchHelp(String(query ?? '')),
};

export const toolRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/ai/agent-tool',
    writes: 'viewersToo',
    failure: 'Tool failed',
    handle: async ({ companyId, body }) => {
      const { name, input } = fieldsOf(body);
      // `hasOwn` rather than `in`: a name such as "toString" is inherited by the object and would
      // otherwise pass as a tool. The cast below relies on this check.
      if (typeof name !== 'string' || !Object.hasOwn(tools, name))
        throw badRequest(`Tool "${name}" is not an allowed read-only data tool.`);
      return { success: true, result: await executeAgentTool(name as DataToolName, fieldsOf(input), companyId) };
    },
  },
];

/** Changes nothing. */
export function executeAgentTool(name: DataToolName, input: Input, companyId: number): Promise<unknown> {
  return tools[name](companyId, input);
}

const topAccounts = 5;
const mostMatches = 50;
const usualRows = 20;
const mostRows = 100;

async function summarizeYear(companyId: number) {
  const today = todayLocal();
  const { fiscalYearEnd } = await readReportCompany(database, companyId);
  const { start } = fiscalYearContaining(today, fiscalYearEnd);
  // Runs the handler of the income statement itself instead of summing anew. The period ends
  // today, not at the end of the fiscal year.
  const statement = await runReportHandlerInternally<IncomeStatement>(
    findReportHandler('/api/reports/income-statement'),
    { companyId, query: {}, body: {} },
    { dateFrom: start, dateTo: today },
  );
  const { totals, accountingMethod } = statement;
  // The three groups are joined before sorting, so that the top five are the largest of all costs
  // and not of one group.
  const spent = [...statement.costOfGoodsSold, ...statement.expenses, ...statement.otherExpenses];
  // Descending, largest first. Accounts at zero or below are filtered out before the cut to five,
  // so they take no place in it.
  const byAmount = (one: IncomeAccount, other: IncomeAccount) => other.periodActivity - one.periodActivity;
  return {
    from: start,
    to: today,
    basis: accountingMethod,
    ...totals,
    topExpenseAccounts: spent
      .filter(({ periodActivity }) => periodActivity > 0)
      .sort(byAmount)
      .slice(0, topAccounts)
      .map(({ accountName, periodActivity }) => ({ name: accountName, amount: periodActivity })),
  };
}

async function findBalances(companyId: number, input: Input) {
  const sought = readName(input);
  const accounts = (await readChart(database, companyId, false)).filter(({ account_name: name }) =>
    name.toLowerCase().includes(sought),
  );
  // The count is taken before the cut: with 60 matches it says 60 while 50 are listed, which lets
  // the model see that some are left out.
  return {
    count: accounts.length,
    accounts: accounts.slice(0, mostMatches).map((account) => ({
      id: account.id,
      name: account.account_name,
      type: account.account_type,
      balance: Number(account.balance),
      ...(account.has_children && { balance_with_subaccounts: account.total_with_children }),
    })),
  };
}

async function findParties(companyId: number, input: Input) {
  const search = readName(input);
  // The search behind this filter can match more than names, for example a vendor's email. That is
  // why both branches below filter once more with `isNamed`.
  const filter = { includeInactive: false, search };
  const paging = { page: 1, pageSize: mostRows };
  if (input.kind !== 'customer' && input.kind !== 'vendor') throw badRequest('kind must be "customer" or "vendor"');
  // A missing name counts as empty text, which can't contain the search because `readName` refuses
  // an empty one. Without the fallback, `String(null)` would match a search for "null".
  const isNamed = (...names: unknown[]) =>
    names.some((name) =>
      String(name ?? '')
        .toLowerCase()
        .includes(search),
    );
  if (input.kind === 'customer') {
    const customers = await summarizeCustomers(database, companyId, filter, paging);
    return customers
      .filter((customer) => isNamed(customer.customer_name, customer.company_name))
      .map(({ id, customer_name: name, outstanding, overdue }) => ({ id, name, owes_us: outstanding, overdue }));
  }
  const { vendors } = await readVendors(database, companyId, filter, paging);
  return vendors
    .filter((vendor) => isNamed(vendor.vendor_name, vendor.company_name))
    .map(({ id, vendor_name: name, balance, overdue }) => ({ id, name, we_owe: balance, overdue }));
}

async function queryBooks(companyId: number, { kind, limit: asked }: Input) {
  // Zero and whatever isn't a number fall back to 20, the rest is cut to whole numbers from 1 to
  // 100: "abc" gives 20, 2.9 gives 2, -5 gives 1 and 500 gives 100.
  const limit = Math.min(Math.max(Math.trunc(Number(asked)) || usualRows, 1), mostRows);
  const call = { companyId, query: {}, body: {} };
  if (kind === 'overdue_invoices') {
    const invoices = await readOverdueInvoices(database, call, limit);
    // Every row carries the count and sum of the whole list, so the first one is enough even when
    // the limit has cut the rows. Without rows both are zero.
    return {
      count: invoices[0]?.count ?? 0,
      total: centsToNumber(toCents(invoices[0]?.sum ?? 0)!),
      rows: invoices.map(({ invoiceNumber, customerName, dueDate, daysOverdue, balanceDue }) => {
        return { number: invoiceNumber, customer: customerName, due: dueDate, daysOverdue, balance: balanceDue };
      }),
    };
  }
  if (kind === 'unpaid_bills') {
    // Takes no limit, unlike the invoices above: all open bills are read, so that count and total
    // cover them all, and only the rows are cut.
    const bills = await readOpenBills(database, call, todayLocal());
    // Added in whole cents, since decimal fractions drift: 0.1 + 0.2 is not exactly 0.3, but 10 +
    // 20 cents is 30.
    const cents = bills.reduce((sum, { balanceDue }) => sum + toCents(balanceDue)!, 0);
    return {
      count: bills.length,
      total: centsToNumber(cents),
      rows: bills.slice(0, limit).map(({ billNumber, vendorName, dueDate, daysOverdue, balanceDue }) => {
        return { number: billNumber, vendor: vendorName, due: dueDate, daysOverdue, balance: balanceDue };
      }),
    };
  }
  // Both other kinds have returned by now, so anything else, a missing kind included, ends here.
  if (kind !== 'recent_transactions')
    throw badRequest('kind must be "overdue_invoices", "unpaid_bills" or "recent_transactions"');
  // What people earn is told to no service outside.
  const entries = await listEntries(companyId, journalWithoutPay, {}, limit);
  return {
    rows: entries.map((entry) => ({
      date: entry.transaction_date,
      type: entry.transaction_type,
      number: entry.reference_number,
      description: entry.description,
      name: entry.entity_name,
      amount: Number(entry.total_amount),
    })),
  };
}

/**
 * Gives the name trimmed and in lower case, which callers rely on when they compare it with
 * lowercased names. Blank text and values that aren't text are refused, because an empty search
 * would match every name.
 */
function readName({ name_query }: Input): string {
  const sought = typeof name_query === 'string' ? name_query.trim().toLowerCase() : '';
  if (!sought) throw badRequest('name_query is required');
  return sought;
}
