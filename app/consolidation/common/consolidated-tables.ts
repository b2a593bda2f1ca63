// Reports over several companies as tables: a column for each company, then what they come to together. With the eliminations
// of a run, the plain sum and what they take off it stand before that.
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { isDebitIncreaseType, isIncomeStatementType } from '../../ledger/common/account-types.ts';
import {
  describeDay,
  describePeriod,
  type ReportColumn,
  type ReportRow,
  type ReportTable,
  type ReportValue,
} from '../../reports/common/report-table.ts';
import { balanceSections, incomeSections, sectionOf } from '../../reports/common/sections.ts';
import {
  type ChosenCompany,
  type ClientSummary,
  type CombinedTrialBalance,
  type CompanyComparison,
  type ComparativeIncome,
  type ConsolidatedBalance,
  type ConsolidatedIncome,
  type MergedAccount,
  mergedType,
} from './consolidated-reports.ts';
import type { AccountElimination } from './runs.ts';

/** What a run eliminates; null when none was chosen. */
export type Eliminations = readonly AccountElimination[] | null;

/** A row or a sum of rows, in cents. */
interface Figures {
  /**
   * One figure for each company, in the order of the report's companies. The columns rely on that
   * order, as no ids are kept here.
   */
  ofCompanies: number[];
  /** Above 0 where the elimination adds to what the account shows. */
  eliminated: number;
}

/**
 * Has the figures of its account in itself, so it can be passed to sum and row as it is.
 */
interface AccountRow extends Figures {
  account: Pick<MergedAccount, 'accountName' | 'accountNumber' | 'accountType'>;
}

/**
 * The entries of incomeSections and balanceSections fit this shape, as do the two made up for the
 * trial balance.
 */
type Section = { label: string; totalLabel: string };

/** What eliminations do to an account of this type, in the direction in which reports show it. */
export function _eliminationDisplayAdjustment(
  { debit_total, credit_total }: Pick<AccountElimination, 'debit_total' | 'credit_total'>,
  accountType: string,
): number {
  // Amounts that can't be read count as 0. A debit of 500.00 gives 50000: an expense grows by
  // that, while income, which grows by credits, gets -50000. Subtracting from 0 keeps an empty
  // result at 0, where a minus sign would make it -0.
  const debits = (toCents(debit_total) ?? 0) - (toCents(credit_total) ?? 0);
  return isDebitIncreaseType(accountType) ? debits : 0 - debits;
}

/** Every elimination finds its row: an account that no company shows gets one of its own. */
function rowsOf(
  accounts: readonly MergedAccount[],
  companies: readonly ChosenCompany[],
  eliminations: readonly AccountElimination[],
): AccountRow[] {
  // Type and name are written as a JSON list, so two different pairs can't run together into one
  // key.
  const keyOf = ({ accountType, accountName }: AccountRow['account']) => JSON.stringify([accountType, accountName]);
  // A Map keeps the order of insertion, so the rows come out in the order of the report's
  // accounts.
  const rows = new Map<string, AccountRow>(
    accounts.map((account) => {
      // A company without the account has no balance entry and gets 0, which keeps the figures in
      // line with the columns.
      const ofCompanies = companies.map(({ id }) => toCents(account.balances[id] ?? 0)!);
      return [keyOf(account), { account, ofCompanies, eliminated: 0 }];
    }),
  );
  for (const elimination of eliminations) {
    const { account_type: type, account_name: accountName, account_number: accountNumber } = elimination;
    // An older type name is replaced here by the one its section merges under, since the income
    // report may list the account under that.
    const account = { accountType: mergedType(type), accountName, accountNumber };
    // The trial balance shows accounts under the types that they have.
    const key = [keyOf({ ...account, accountType: type }), keyOf(account)].find((each) => rows.has(each));
    // The type as it stands is tried first, then the merged one. If neither has a row, a new one
    // starts with 0 for every company, so that it is as wide as the others.
    const row = rows.get(key ?? '') ?? { account, ofCompanies: companies.map(() => 0), eliminated: 0 };
    // Setting a key that is already there leaves its row in place; a new one goes to the end.
    rows.set(key ?? keyOf(account), row);
    // Adds up, as several eliminations can meet in one row: -50000 and -20000 come to -70000. The
    // direction follows the elimination's own type.
    row.eliminated += _eliminationDisplayAdjustment(elimination, type);
  }
  return [...rows.values()];
}

/**
 * Adds rows company by company, and their eliminations separately. Signs belong to the rows by
 * position, and a missing one counts as 1: rows of 1000 and 400 with signs 1 and -1 give 600.
 */
function sum(rows: readonly Figures[], signs: readonly number[] = []): Figures {
  const total = (read: (row: Figures) => number) =>
    rows.reduce((all, row, index) => all + read(row) * (signs[index] ?? 1), 0);
  // The width is taken from the first row, so a sum of no rows has no company figures at all.
  // Callers that may have none put a row of zeros in front.
  const width = rows[0]?.ofCompanies.length ?? 0;
  return {
    ofCompanies: Array.from({ length: width }, (_, index) => total((row) => row.ofCompanies[index]!)),
    eliminated: total((row) => row.eliminated),
  };
}

/**
 * The plain sum of the companies, before eliminations.
 */
const rolledUp = ({ ofCompanies }: Figures) => ofCompanies.reduce((all, cents) => all + cents, 0);
/**
 * Looks at each company and not at their sum: 100 in one and -100 in another come to 0 but still
 * deserve a row.
 */
const isWorthARow = ({ ofCompanies, eliminated }: Figures) =>
  eliminated !== 0 || ofCompanies.some((cents) => cents !== 0);

/** Turns figures into the rows of one table. */
class ConsolidatedTable {
  readonly columns: ReportColumn[];
  /**
   * Governs just the two extra columns. Eliminations count in the last column either way.
   */
  private readonly showsEliminations: boolean;

  constructor(companies: readonly ChosenCompany[], showsEliminations: boolean) {
    this.showsEliminations = showsEliminations;
    // The order of these titles has to match the order of the values in row: companies, plain sum,
    // eliminations, consolidated.
    const titles = [...companies.map(({ name }) => name), ...(showsEliminations ? ['Rolled-up', 'Eliminations'] : [])];
    this.columns = [...titles, 'Consolidated'].map((title) => ({ title, type: 'amount' }));
  }

  /**
   * Turns cents into the values of one line. Whatever is in more comes last and wins, which is how
   * account rows get depth 1 and their number.
   */
  row(kind: ReportRow['kind'], label: string, figures: Figures, more: Partial<ReportRow> = {}): ReportRow {
    const all = rolledUp(figures);
    const between = this.showsEliminations ? [all / 100, writeElimination(figures.eliminated)] : [];
    // With 30000 and 20000 cents and -5000 eliminated, the values are 300, 200, 500, the 50 taken
    // off in brackets, and 450. Without the extra columns they are 300, 200 and 450.
    const values = [...figures.ofCompanies.map((cents) => cents / 100), ...between, (all + figures.eliminated) / 100];
    return { kind, label, depth: 0, values, ...more };
  }

  /** Empty where there is nothing to see. */
  section({ label, totalLabel }: Section, rows: readonly AccountRow[]): ReportRow[] {
    // Rows left out here are 0 throughout, so the total over the shown ones is that of the whole
    // section.
    const shown = rows.filter(isWorthARow);
    if (shown.length === 0) return [];
    return [
      { kind: 'section', label, depth: 0, values: [] },
      ...shown.map((row) =>
        this.row('account', row.account.accountName, row, { number: row.account.accountNumber, depth: 1 }),
      ),
      this.row('total', totalLabel, sum(shown)),
    ];
  }
}

/** What is taken off stands in brackets, as bookkeepers write it. */
function writeElimination(cents: number): ReportValue {
  if (cents === 0) return '—';
  // The minus is dropped before formatting, because the brackets already say it.
  return cents < 0 ? `(${formatMoney(-cents, '')})` : formatMoney(cents, '');
}

/**
 * Common beginnings of the tables. It is spread in before a table's own fields, so those with
 * other filters or another label title replace these.
 */
const headOf = (companies: readonly ChosenCompany[]) => ({
  company: companies.map(({ name }) => name).join(', '),
  filters: [] as string[],
  labelTitle: 'Account',
});

/**
 * Without a chosen run the eliminations are null and their columns are missing. A run that
 * eliminates nothing passes an empty list, and the columns stand there with dashes.
 */
export function consolidatedIncomeTable(report: ConsolidatedIncome, eliminations: Eliminations): ReportTable {
  const { companies, startDate, endDate, accountingMethod } = report;
  const table = new ConsolidatedTable(companies, eliminations !== null);
  // Accounts of the balance sheet are kept out, so that they get no rows in this report.
  const ofIncome = (eliminations ?? []).filter((each) => isIncomeStatementType(each.account_type));
  // Grouping keeps the order of the rows within a section. A section without accounts has no
  // group, hence the empty lists below.
  const bySection = Map.groupBy(rowsOf(report.accounts, companies, ofIncome), ({ account }) =>
    sectionOf(account.accountType),
  );
  // Gives sums their width even when a section has no rows. Without it, Gross Profit or Net Income
  // could lack the company columns.
  const none: Figures = { ofCompanies: companies.map(() => 0), eliminated: 0 };
  const rows = (name: keyof typeof incomeSections) => bySection.get(name) ?? [];
  const total = (name: keyof typeof incomeSections) => sum([none, ...rows(name)]);
  const section = (name: keyof typeof incomeSections) => table.section(incomeSections[name], rows(name));
  // Costs are positive where they are costs, so they are subtracted by their sign here, and what
  // is eliminated from them likewise.
  const grossProfit = sum([total('income'), total('costOfGoodsSold')], [1, -1]);
  // The order belongs to the signs of Net Income below: minus expenses, plus other income, minus
  // other expenses. If 500 is taken off both income and expenses, the eliminations come to -500 -
  // (-500) = 0, so net income stays the same.
  const others = [total('expenses'), total('otherIncome'), total('otherExpenses')];
  return {
    title: 'Consolidated Income Statement',
    ...headOf(companies),
    period: describePeriod(startDate, endDate),
    basis: accountingMethod,
    columns: table.columns,
    rows: [
      ...section('income'),
      ...section('costOfGoodsSold'),
      table.row('total', 'Gross Profit', grossProfit),
      ...section('expenses'),
      ...section('otherIncome'),
      ...section('otherExpenses'),
      table.row('grand', 'Net Income', sum([grossProfit, ...others], [1, -1, 1, -1])),
    ],
  };
}

/**
 * Works like the income statement, except that eliminations of income and expenses come in through
 * equity.
 */
export function consolidatedBalanceTable(report: ConsolidatedBalance, eliminations: Eliminations): ReportTable {
  const { companies, asOfDate, accountingMethod } = report;
  const table = new ConsolidatedTable(companies, eliminations !== null);
  const all = eliminations ?? [];
  const ofBalance = all.filter((each) => !isIncomeStatementType(each.account_type));
  // The accounts of the report's sections are put into one list and grouped again by their type,
  // so that rows added by eliminations fall into the same sections.
  const bySection = Map.groupBy(
    rowsOf(Object.values(report.sections).flat(), companies, [...ofBalance, ...earningsOf(all)]),
    ({ account }) => sectionOf(account.accountType),
  );
  const none: Figures = { ofCompanies: companies.map(() => 0), eliminated: 0 };
  const rows = (name: keyof typeof balanceSections) => bySection.get(name) ?? [];
  const section = (name: keyof typeof balanceSections) => table.section(balanceSections[name], rows(name));
  // Takes several sections at once, and starts from the row of zeros so that the width holds when
  // they are empty.
  const total = (...names: (keyof typeof balanceSections)[]) => sum([none, ...names.flatMap(rows)]);
  // Kept, because it is shown as a line of its own and is also part of the last total.
  const liabilities = total('currentLiabilities', 'longTermLiabilities');
  return {
    title: 'Consolidated Balance Sheet',
    ...headOf(companies),
    period: describeDay(asOfDate),
    basis: accountingMethod,
    columns: table.columns,
    rows: [
      ...section('currentAssets'),
      ...section('fixedAssets'),
      ...section('otherAssets'),
      table.row('grand', 'Total Assets', total('currentAssets', 'fixedAssets', 'otherAssets')),
      ...section('currentLiabilities'),
      ...section('longTermLiabilities'),
      table.row('total', 'Total Liabilities', liabilities),
      ...section('equity'),
      table.row('grand', 'Total Liabilities and Equity', sum([liabilities, total('equity')])),
    ],
  };
}

/** What eliminations change of the net income stands in equity like that itself, so that the sheet balances. */
function earningsOf(eliminations: readonly AccountElimination[]): AccountElimination[] {
  // The copies share type and name, so they gather in one Net Income row, new or already there.
  // Their debits and credits stay as they were: 500 debited to income lowers equity by 500, 500
  // credited to an expense raises it by 500, and together they change nothing.
  return eliminations
    .filter((each) => isIncomeStatementType(each.account_type))
    .map((each) => ({ ...each, account_type: 'Equity', account_name: 'Net Income', account_number: null }));
}

/**
 * Has no columns for the eliminations, yet they are counted in the consolidated column. The
 * filters say so whenever there are some.
 */
export function combinedTrialBalanceTable(report: CombinedTrialBalance, eliminations: Eliminations): ReportTable {
  const { companies, asOfDate } = report;
  // False whatever was chosen, so the columns are those of the companies and the consolidated one.
  const table = new ConsolidatedTable(companies, false);
  const rows = rowsOf(report.accounts, companies, eliminations ?? []);
  // The type decides the side, not the sign: an overdrawn bank account stays among the debit
  // balances with a negative figure.
  const side = (isDebit: boolean) => rows.filter(({ account }) => isDebitIncreaseType(account.accountType) === isDebit);
  return {
    title: 'Combined Trial Balance',
    ...headOf(companies),
    period: describeDay(asOfDate),
    basis: null,
    filters: [
      'balances as they stand today',
      ...(eliminations?.length ? ['eliminations are taken off the consolidated column'] : []),
    ],
    columns: table.columns,
    rows: [
      ...table.section({ label: 'Debit balances', totalLabel: 'Total Debits' }, side(true)),
      ...table.section({ label: 'Credit balances', totalLabel: 'Total Credits' }, side(false)),
    ],
  };
}

/** One table for each company. */
export function comparativeIncomeTables({ companies, startDate, endDate }: ComparativeIncome): ReportTable[] {
  // Amounts are passed on as the report has them, without going through cents, and totals are
  // taken from the report instead of being added up here.
  return companies.map((company) => {
    const { name, totals, accountingMethod } = company;
    const section = (key: keyof typeof incomeSections, total: number): ReportRow[] => {
      // A section without accounts leaves out its heading and total, too.
      if (company[key].length === 0) return [];
      const { label, totalLabel } = incomeSections[key];
      return [
        { kind: 'section', label, depth: 0, values: [] },
        ...company[key].map((account): ReportRow => {
          return { kind: 'account', label: account.name, depth: 1, values: [account.balance] };
        }),
        { kind: 'total', label: totalLabel, depth: 0, values: [total] },
      ];
    };
    return {
      title: name,
      company: name,
      period: describePeriod(startDate, endDate),
      basis: accountingMethod,
      filters: [],
      labelTitle: 'Account',
      columns: [{ title: 'Amount', type: 'amount' }],
      rows: [
        ...section('income', totals.totalIncome),
        ...section('costOfGoodsSold', totals.totalCOGS),
        ...section('expenses', totals.totalExpenses),
        ...section('otherIncome', totals.totalOtherIncome),
        ...section('otherExpenses', totals.totalOtherExpenses),
        { kind: 'grand', label: 'Net Income', depth: 0, values: [totals.netIncome] },
      ],
    };
  });
}

/**
 * Keys are field names of a company in the summary, and their order is the order of the columns. A
 * new entry needs an amount under the same name there.
 */
const listTitles = {
  cash: 'Cash',
  receivables: 'Receivables',
  payables: 'Payables',
  income: 'Income',
  netIncome: 'Net Income',
} as const;

export function clientSummaryTable({ companies, asOfDate }: ClientSummary): ReportTable {
  const names = Object.keys(listTitles) as (keyof typeof listTitles)[];
  return {
    title: 'Client Summary',
    ...headOf(companies),
    period: describeDay(asOfDate),
    basis: null,
    filters: ['income of the fiscal year'],
    labelTitle: 'Company',
    columns: [
      ...names.map((name): ReportColumn => ({ title: listTitles[name], type: 'amount' })),
      { title: 'Last entry', type: 'date' },
    ],
    rows: companies.map((company) => {
      // The date comes last, as its column does. Both the titles and the amounts run through the
      // same names, which keeps them in line.
      const values = [...names.map((name) => company[name]), company.lastEntryDate];
      return { kind: 'line', label: company.name, depth: 0, values };
    }),
  };
}

/**
 * Turned round from the other tables: companies are the columns, and each row reads one figure
 * from all of them.
 */
export function companyComparisonTable({ companies, startDate, endDate }: CompanyComparison): ReportTable {
  type Company = CompanyComparison['companies'][number];
  // Reads the value of each company in column order. Costs are marked with isCost, while their
  // figures keep their sign.
  const row = (label: string, read: (company: Company) => ReportValue, isCost = false): ReportRow => {
    return { kind: 'line', label, depth: 0, values: companies.map(read), isCost };
  };
  const heading = (label: string): ReportRow => ({ kind: 'section', label, depth: 0, values: [] });
  // Without revenue there is no margin, and null avoids dividing by 0. A net income of 125 on 1000
  // gives 12.5%, and -50 on 400 gives −12.5%, written with a real minus sign instead of a hyphen.
  const margin = ({ current }: Company) =>
    current.revenue === 0 ? null : `${((current.netIncome * 100) / current.revenue).toFixed(1).replace('-', '−')}%`;
  return {
    title: 'Multi-Company Comparison',
    ...headOf(companies),
    period: describePeriod(startDate, endDate),
    basis: null,
    labelTitle: '',
    columns: companies.map(({ name }) => ({ title: name, type: 'amount' })),
    rows: [
      heading('In this period'),
      row('Revenue', ({ current }) => current.revenue),
      row('Expenses', ({ current }) => current.expenses, true),
      row('Net Income', ({ current }) => current.netIncome),
      row('Profit Margin', margin),
      heading('A year before'),
      row('Revenue', ({ previous }) => previous.revenue),
      row('Expenses', ({ previous }) => previous.expenses, true),
      row('Net Income', ({ previous }) => previous.netIncome),
      heading('On its last day'),
      row('Assets', ({ assets }) => assets),
      row('Liabilities', ({ liabilities }) => liabilities, true),
      row('Equity', ({ equity }) => equity),
    ],
  };
}

/** For paper and files, where tables that stand beside each other on screen follow one another. */
export function joinTables(title: string, tables: readonly ReportTable[]): ReportTable {
  // Needs at least one table. A single one is returned unchanged and keeps its own title.
  const [first, ...others] = tables as [ReportTable, ...ReportTable[]];
  if (others.length === 0) return first;
  // Companies may keep their books on different bases.
  const basis = tables.every((table) => table.basis === first.basis) ? first.basis : null;
  // Where the bases differ, the common one is null and each heading names its own. A table without
  // a basis then keeps its plain title.
  const nameOf = (table: ReportTable) => (basis === table.basis ? table.title : `${table.title}, ${table.basis} basis`);
  // Each table becomes a section heading followed by its rows, moved one level in: an account at
  // depth 1 ends up at depth 2.
  const rows = tables.flatMap((table): ReportRow[] => [
    { kind: 'section', label: nameOf(table), depth: 0, values: [] },
    ...table.rows.map((row) => ({ ...row, depth: row.depth + 1 })),
  ]);
  // Columns, period and filters are those of the first table, so the tables joined have to agree
  // in them.
  return { ...first, title, company: tables.map((table) => table.company).join(', '), basis, rows };
}
