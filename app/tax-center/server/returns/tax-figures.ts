// What each account comes to in a tax year. Worksheet, trial balance and exchange file take their figures from here, so that
// they agree with each other and with the statements. A tax year is a calendar year, whenever the books end.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query, type Runner } from '../../../frame/server/database.ts';
import type { Call } from '../../../frame/server/routes.ts';
import { isIncomeStatementType } from '../../../ledger/common/account-types.ts';
import type { AccountingMethod } from '../../../reports/common/statements.ts';
import { type AccountSums, type SummedSpan, sumAccounts } from '../../../reports/server/engine/account-sums.ts';
import { type ReportAccount, readReportAccounts } from '../../../reports/server/engine/report-accounts.ts';
import { cachedReport } from '../../../reports/server/engine/report-cache.ts';
import { readScope } from '../../../reports/server/engine/report-scope.ts';
import { findRetainedEarnings, profitOf } from '../../../reports/server/statements/earnings.ts';
import { balanceSheetLine } from '../../common/returns/line-matching.ts';
import { likelyForm, type TaxForm, taxLineCatalogue } from '../../common/returns/tax-lines.ts';

/** An account with its figures, all of them debits less credits in cents. */
export interface TaxAccount {
  /** Null for earnings of books without an account for them. */
  id: number | null;
  account_number: string;
  account_name: string;
  account_type: string;
  tax_line: string | null;
  /** Of income and expenses: the year's, before it is closed. 0 for all others. */
  activity: number;
  /** On the last days of the year before and of this one, with the earnings that no closing has moved yet. */
  begin: number;
  end: number;
  /** As `end`, without the income of this year. */
  endBeforeClosing: number;
}

export interface TaxFigures {
  company: string;
  ein: string;
  period: { start: string; end: string };
  basis: AccountingMethod;
  form: TaxForm;
  accounts: TaxAccount[];
}

export const taxYearOf = ({ query }: Pick<Call, 'query'>): number => taxYearIn(query.taxYear);

/** The calendar year that a request names, else the current one. */
export function taxYearIn(value: unknown): number {
  const year = Number.parseInt(String(value), 10);
  return year >= 1900 && year <= 9000 ? year : Number(todayLocal().slice(0, 4));
}

export const periodOf = (taxYear: number) => ({ start: `${taxYear}-01-01`, end: `${taxYear}-12-31` });

export async function readTaxFigures(companyId: number, taxYear: number): Promise<TaxFigures> {
  const company = await readCompany(companyId);
  const form = taxLineCatalogue(taxYear).FORMS[likelyForm(company.tax_form, company.reporting_standard)];
  const basis = company.accounting_method === 'cash' ? 'cash' : 'accrual';
  const accounts = await cachedReport(companyId, 'tax-year', async (client) => ({
    key: `ty1_${taxYear}_${basis}`,
    compute: () => readAccounts(client, companyId, taxYear, basis),
  }));
  const lines = await readTaxLines(companyId);
  // Earnings that stand on no account belong to the same line as those that do.
  const lineOf = (id: number | null) => (id === null ? balanceSheetLine(form.key, 'equity_other') : lines.get(id));
  return {
    company: company.name ?? '',
    ein: company.tax_id ?? '',
    period: periodOf(taxYear),
    basis,
    form,
    accounts: accounts.map((account) => ({ ...account, tax_line: lineOf(account.id) ?? null })),
  };
}

interface Company {
  name: string | null;
  tax_id: string | null;
  tax_form: string | null;
  reporting_standard: string | null;
  accounting_method: string | null;
}

async function readCompany(companyId: number): Promise<Company> {
  const { rows } = await query<Company>(
    'SELECT name, tax_id, tax_form, reporting_standard, accounting_method FROM companies WHERE id = $1',
    [companyId],
  );
  return rows[0]!;
}

type AccountFigures = Omit<TaxAccount, 'tax_line'>;

async function readAccounts(
  client: Runner,
  companyId: number,
  taxYear: number,
  basis: AccountingMethod,
): Promise<AccountFigures[]> {
  const { start: from, end: to } = periodOf(taxYear);
  const spans: SummedSpan[] = [
    { from, to, without: ['Year-End Close'] },
    { from: null, to: `${taxYear - 1}-12-31`, isAccrual: true },
    { from: null, to, isAccrual: true },
  ];
  const scope = readScope({ companyId, query: {}, body: undefined }, basis);
  const sums = await sumAccounts(client, scope, { spans, accounts: 'all' });
  const accounts = await readReportAccounts(client, companyId);
  const listed = accounts
    .filter(({ accountType }) => basis === 'accrual' || !isOwed(accountType))
    .map((account) => figuresOf(account, sums));
  addEarnings(listed, accounts, sums);
  return listed;
}

/** The cash basis doesn't know them. */
const isOwed = (accountType: string) => accountType === 'Accounts Receivable' || accountType === 'Accounts Payable';

function figuresOf(account: ReportAccount, sums: AccountSums): AccountFigures {
  const { id, accountNumber, accountName, accountType } = account;
  const names = { account_number: accountNumber ?? '', account_name: accountName, account_type: accountType };
  const isIncome = isIncomeStatementType(accountType);
  const [activity = 0, begin = 0, end = 0] = sums.get(id) ?? [];
  if (isIncome) return { id, ...names, activity, begin: 0, end: 0, endBeforeClosing: 0 };
  return { id, ...names, activity: 0, begin, end, endBeforeClosing: end };
}

/**
 * Retained earnings hold what closings have moved there. All that income and expenses hold besides belongs to them as well,
 * or the balance sheet of books that nobody closes would never balance; and so does what the cash basis leaves out.
 */
function addEarnings(listed: AccountFigures[], accounts: readonly ReportAccount[], sums: AccountSums): void {
  const sumOf = (figure: 'begin' | 'end' | 'activity') => listed.reduce((sum, account) => sum + account[figure], 0);
  // The whole journal comes to zero. If it doesn't, that stays to be seen.
  const beginRest = 0 - profitOf(sums, 1) - sumOf('begin');
  const endRest = 0 - profitOf(sums, 2) - sumOf('end');
  const restBeforeClosing = endRest - sumOf('activity');
  const retainedId = findRetainedEarnings(accounts)?.id;
  const known = listed.find((account) => account.id === retainedId);
  if (!known && beginRest === 0 && endRest === 0 && restBeforeClosing === 0) return;
  const retained = known ?? {
    id: null,
    account_number: '',
    account_name: 'Retained Earnings',
    account_type: 'Equity',
    activity: 0,
    begin: 0,
    end: 0,
    endBeforeClosing: 0,
  };
  if (!known) listed.push(retained);
  retained.begin += beginRest;
  retained.end += endRest;
  retained.endBeforeClosing += restBeforeClosing;
}

async function readTaxLines(companyId: number): Promise<Map<number, string>> {
  const { rows } = await query<{ id: number; tax_line: string }>(
    'SELECT id, tax_line FROM accounts WHERE company_id = $1 AND tax_line IS NOT NULL',
    [companyId],
  );
  return new Map(rows.map((row) => [row.id, row.tax_line]));
}
