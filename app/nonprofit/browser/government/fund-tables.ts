// The statements of governments as tables, for the screen, for paper and for spreadsheets.
import type { BudgetVariance, VarianceSum } from '../../../cfo/common/budgets/budgets.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { describeDay, describePeriod, type ReportRow, type ReportTable } from '../../../reports/common/report-table.ts';
import type {
  AppropriationAmounts,
  AppropriationsLedger,
  BalanceSheetByFund,
  CombinedStatement,
  FundBalanceByClassification,
  GovernmentWideActivities,
  MergedRow,
  NetPositionReconciliation,
  OneFundSheet,
  OpenEncumbrances,
  OperatingStatement,
  StatementOfNetPosition,
  ThreeColumnRow,
  ThreeColumns,
} from '../../common/fund-statements.ts';
import { govFundTypeInfo } from '../../common/fund-types.ts';
import { account, amounts, section, sum } from '../kit/statement-rows.ts';

/** `company` is whose figures they are: a fund, or the group of all. */
export type FundTable = Pick<ReportTable, 'title' | 'company' | 'period' | 'labelTitle' | 'columns' | 'rows'>;

/**
 * The two terms that differ between kinds of funds, used in titles, section headings and totals.
 */
interface Words {
  spent: string;
  balance: string;
}

/**
 * Only the governmental category speaks of expenditures and fund balance; every other category
 * gets expenses and net position.
 */
const wordsOf = (fundType: string | null): Words =>
  govFundTypeInfo(fundType).category === 'governmental'
    ? { spent: 'Expenditures', balance: 'Fund Balance' }
    : { spent: 'Expenses', balance: 'Net Position' };

/**
 * Lays out the balance sheet of one fund. `openFund` is the id of the fund whose books are open,
 * or null, and decides whether rows carry an account id.
 */
export function sheetTable({ fund, asOf, ...sheet }: OneFundSheet, openFund: number | null): FundTable {
  const { balance } = wordsOf(fund.fund_type);
  const { totals, currentYearExcess } = sheet;
  // Account ids are handed on only when the fund shown is the open one; for another fund each row
  // gets null.
  const rowsOf = (name: 'assets' | 'liabilities' | 'fundBalance') =>
    sheet[name].map((row) => account(row, [row.balance], fund.id === openFund ? row.accountId : null));
  // The totals are taken as delivered. The line for what isn't closed yet is left out at zero, and
  // when shown it is not added to the total below it. Only the last row is computed here:
  // liabilities of 40.10 and a balance of 59.90 give 100.
  return {
    title: 'Balance Sheet',
    company: fund.name,
    period: describeDay(asOf),
    labelTitle: 'Account',
    columns: amounts('Amount'),
    rows: [
      section('Assets'),
      ...rowsOf('assets'),
      sum('grand', 'Total Assets', [totals.assets]),
      section('Liabilities'),
      ...rowsOf('liabilities'),
      sum('total', 'Total Liabilities', [totals.liabilities]),
      section(balance),
      ...rowsOf('fundBalance'),
      ...(currentYearExcess === 0
        ? []
        : [sum('line', `Not closed into ${balance.toLowerCase()} yet`, [currentYearExcess])]),
      sum('total', `Total ${balance}`, [totals.fundBalance]),
      sum('grand', `Total Liabilities and ${balance}`, [plus(totals.liabilities, totals.fundBalance)]),
    ],
  };
}

/**
 * Adds in whole cents, so that 0.1 and 0.2 make 10 + 20 = 30 cents and come out as 0.3, not as
 * 0.30000000000000004. Both arguments must be amounts `toCents` can convert, since its result is
 * used without a check.
 */
const plus = (one: number, other: number) => centsToNumber(toCents(one)! + toCents(other)!);

/**
 * Shows one fund over a period, from revenues down to the balance at its end. The words follow the
 * type of the fund, so the same code yields "Expenditures" with "Fund Balance" or "Expenses" with
 * "Net Position". As on the balance sheet, rows carry account ids only for the open fund.
 */
export function renderStatementRevExp(data: OperatingStatement, openFund: number | null): FundTable {
  const { fund, totals } = data;
  const { spent, balance } = wordsOf(fund.fund_type);
  const rowsOf = (name: 'revenues' | 'expenditures') =>
    data[name].map((row) => account(row, [row.amount], fund.id === openFund ? row.accountId : null));
  return {
    title: `Statement of Revenues, ${spent}, and Changes in ${balance}`,
    company: fund.name,
    period: describePeriod(data.dateFrom, data.dateTo),
    labelTitle: 'Account',
    columns: amounts('Amount'),
    rows: [
      section('Revenues'),
      ...rowsOf('revenues'),
      sum('total', 'Total Revenues', [totals.revenues]),
      section(spent),
      ...rowsOf('expenditures'),
      sum('total', `Total ${spent}`, [totals.expenditures]),
      sum('total', `Excess (Deficiency) of Revenues Over ${spent}`, [totals.excess]),
      sum('line', `${balance} — Beginning of Period`, [data.beginningFundBalance]),
      sum('grand', `${balance} — End of Period`, [data.endingFundBalance]),
      ...otherChanges([data.otherChanges], [data.endingFundBalance], balance.toLowerCase()),
    ],
  };
}

/** What was posted straight to equity leads on to the balance sheet. */
function otherChanges(changes: number[], endings: number[], balance = 'fund balance'): ReportRow[] {
  // No rows at all if every column is zero; a single other value brings both rows for all columns.
  if (changes.every((change) => change === 0)) return [];
  // Matched by position, so both lists need the same columns in the same order: endings of 100 and
  // 50 with changes of 0 and 5 give 100 and 55.
  const onSheet = endings.map((ending, index) => plus(ending, changes[index]!));
  return [sum('line', `Other changes in ${balance}`, changes), sum('total', `As the balance sheet shows it`, onSheet)];
}

/**
 * What the statements over several funds have in common, and all that `sideBySide` needs of them.
 */
interface Grouped {
  group: { name: string };
  funds: readonly { company_id: number; name: string }[];
}

/** A column for each fund, and one for all. */
function sideBySide({ group, funds }: Grouped, openFund: number | null) {
  // Values follow the order of `funds`, with the total last. A fund without this account gets 0,
  // so no column shifts: for funds 3 and 7, with only 20 under fund 7, the row reads 0, 20, 20. A
  // merged row has an account id per fund, and the one of the open fund is used; with no fund open
  // there is none.
  const rowOf = (row: MergedRow) =>
    account(
      row,
      [...funds.map((fund) => row.byFund[fund.company_id] ?? 0), row.total],
      openFund && row.accountIds[openFund],
    );
  // The column titles run through the same `funds` in the same order as `rowOf`, and must go on
  // doing so.
  return { company: group.name, columns: amounts(...funds.map((fund) => fund.name), 'Total'), rowOf };
}

export function balanceByFundTable(data: BalanceSheetByFund, openFund: number | null): FundTable {
  // `rowOf` is taken out first, so that `head` holds only the company and the columns and can be
  // spread into the table.
  const { rowOf, ...head } = sideBySide(data, openFund);
  const { funds, totals } = data;
  // One value per fund and then the group's own total, in the order of the columns.
  const totalsOf = (name: 'assets' | 'liabilities' | 'fundBalance') => [
    ...funds.map((fund) => fund.totals[name]),
    totals[name],
  ];
  // The row appears as soon as one column differs from zero; the others then show their zero.
  const excess = [...funds.map((fund) => fund.currentYearExcess), totals.currentYearExcess];
  // Kept in variables because each is used twice: for its own row, and for the last one, which
  // adds them column by column. Liabilities of 10, 20 and 30 with balances of 5, 5 and 10 give 15,
  // 25 and 40.
  const [liabilities, balances] = [totalsOf('liabilities'), totalsOf('fundBalance')];
  return {
    ...head,
    title: 'Balance Sheet by Fund',
    period: describeDay(data.asOf),
    labelTitle: 'Account',
    rows: [
      section('Assets'),
      ...data.assets.map(rowOf),
      sum('grand', 'Total Assets', totalsOf('assets')),
      section('Liabilities'),
      ...data.liabilities.map(rowOf),
      sum('total', 'Total Liabilities', liabilities),
      section('Fund Balance / Net Position'),
      ...data.fundBalance.map(rowOf),
      ...(excess.every((amount) => amount === 0) ? [] : [sum('line', 'Not closed yet', excess)]),
      sum('total', 'Total Fund Balance / Net Position', balances),
      sum(
        'grand',
        'Total Liabilities and Fund Balance',
        liabilities.map((amount, index) => plus(amount, balances[index]!)),
      ),
    ],
  };
}

/**
 * Places the operating statements of all funds beside each other. `wordsOf` isn't asked here: one
 * set of headings serves all columns, whatever the type of each fund.
 */
export function renderCombinedStatement(data: CombinedStatement, openFund: number | null): FundTable {
  const { rowOf, ...head } = sideBySide(data, openFund);
  const { funds, totals } = data;
  // These three lie under `totals` of each fund, whereas the balances below lie on the fund
  // itself. For the group both come from the same `totals`.
  const sums = (name: 'revenues' | 'expenditures' | 'excess') => [
    ...funds.map((fund) => fund.totals[name]),
    totals[name],
  ];
  const balances = (name: 'beginningFundBalance' | 'endingFundBalance' | 'otherChanges') => [
    ...funds.map((fund) => fund[name]),
    totals[name],
  ];
  return {
    ...head,
    title: 'Combined Statement of Revenues, Expenditures, and Changes in Fund Balance — All Funds',
    period: describePeriod(data.dateFrom, data.dateTo),
    labelTitle: 'Account',
    rows: [
      section('Revenues'),
      ...data.revenues.map(rowOf),
      sum('total', 'Total Revenues', sums('revenues')),
      section('Expenditures'),
      ...data.expenditures.map(rowOf),
      sum('total', 'Total Expenditures', sums('expenditures')),
      sum('total', 'Excess (Deficiency) of Revenues Over Expenditures', sums('excess')),
      sum('line', 'Fund Balance — Beginning', balances('beginningFundBalance')),
      sum('grand', 'Fund Balance — Ending', balances('endingFundBalance')),
      ...otherChanges(balances('otherChanges'), balances('endingFundBalance')),
    ],
  };
}

/**
 * The rows are classifications and not accounts, so they are built with `sum` and lead nowhere.
 * From `sideBySide` only the heading parts are used, which is why no open fund is passed.
 */
export function renderFundBalanceByClassification(data: FundBalanceByClassification): FundTable {
  const { columns, company } = sideBySide(data, null);
  const { funds, rows, totals } = data;
  return {
    title: 'Fund Balance by Classification',
    company,
    columns,
    period: describeDay(data.asOf),
    labelTitle: 'Classification',
    rows: [
      ...rows.map((row) =>
        sum('line', row.label, [...funds.map((fund) => row.byFund[fund.company_id] ?? 0), row.total]),
      ),
      sum('grand', 'Total Fund Balance / Net Position', [...funds.map((fund) => fund.total), totals.fundBalance]),
    ],
  };
}

/**
 * The order here and in `inColumns` must stay the same, since values are matched to columns by
 * position only.
 */
const wideColumns = amounts('Governmental Activities', 'Business-type Activities', 'Total');
const inColumns = ({ governmental, business_type, total }: ThreeColumns) => [governmental, business_type, total];
/**
 * No account id is passed, unlike in the statements of single funds.
 */
const gwThreeColRows = (rows: readonly ThreeColumnRow[]) => rows.map((row) => account(row, inColumns(row)));

export function renderStatementOfNetPosition(data: StatementOfNetPosition): FundTable {
  // The totals come grouped by column first and by section second, so they are turned round here:
  // assets of 70 governmental and 30 business-type, with their total of 100, become one row of 70,
  // 30, 100.
  const totalOf = (name: 'assets' | 'liabilities' | 'netPosition') => {
    const { governmental, business_type, total } = data.totals;
    return [governmental[name], business_type[name], total[name]];
  };
  return {
    title: 'Statement of Net Position',
    company: data.group.name,
    period: `${describeDay(data.asOf)} · Fiduciary funds excluded per GASB 34`,
    labelTitle: '',
    columns: wideColumns,
    rows: [
      section('Assets'),
      ...gwThreeColRows(data.assets),
      sum('total', 'Total Assets', totalOf('assets')),
      section('Liabilities'),
      ...gwThreeColRows(data.liabilities),
      sum('total', 'Total Liabilities', totalOf('liabilities')),
      section('Net Position'),
      ...gwThreeColRows(data.netPosition),
      sum('grand', 'Total Net Position', totalOf('netPosition')),
    ],
  };
}

/**
 * Here each total already holds its three columns, so `inColumns` can take it directly, without
 * the turning that the statement of net position needs. All sums, the net ones included, are shown
 * as delivered.
 */
export function renderGovWideActivities(data: GovernmentWideActivities): FundTable {
  const { totals } = data;
  return {
    title: 'Statement of Activities',
    company: data.group.name,
    period: describePeriod(data.dateFrom, data.dateTo),
    labelTitle: '',
    columns: wideColumns,
    rows: [
      section('Expenses by Function/Program'),
      ...gwThreeColRows(data.expensesByFunction),
      sum('total', 'Total Expenses', inColumns(totals.expenses)),
      section('Program Revenues (charges for services, fees, permits)'),
      ...gwThreeColRows(data.programRevenues),
      sum('total', 'Total Program Revenues', inColumns(totals.programRevenues)),
      sum('total', 'Net (Expense) Revenue', inColumns(totals.netExpenseRevenue)),
      section('General Revenues (taxes, intergovernmental aid, earnings)'),
      ...gwThreeColRows(data.generalRevenues),
      sum('total', 'Total General Revenues', inColumns(totals.generalRevenues)),
      sum('grand', 'Change in Net Position', inColumns(totals.changeInNetPosition)),
    ],
  };
}

export function renderReconciliationSchedule(data: NetPositionReconciliation): FundTable {
  // The first line is the starting figure and is set as a total; the rest are the steps from there
  // to net position. There must be at least one line, since `first` is read without a check.
  const [first, ...rest] = data.lines;
  return {
    title: 'Reconciliation of Fund Balances to Net Position of Governmental Activities',
    company: data.group.name,
    period: `${describeDay(data.asOf)} · Required disclosure per GASB 34`,
    labelTitle: '',
    columns: amounts('Amount'),
    rows: [
      sum('total', first!.label, [first!.amount]),
      ...rest.map((line) => sum('line', line.label, [line.amount])),
      sum('grand', 'Net Position — Governmental Activities', [data.netPositionGovernmentalActivities]),
    ],
  };
}

export function appropriationsTable(
  { fund, budget, rows, totals }: AppropriationsLedger,
  openFund: number | null,
): FundTable {
  // Serves the rows and the total alike, so both keep the order of the six columns below.
  const valuesOf = (row: AppropriationAmounts) => [
    ...[row.original, row.amendments, row.revised],
    ...[row.encumbered, row.expended, row.available],
  ];
  // Without a budget the period gives way to a hint about what has to be posted first; the rows
  // are drawn from the data in either case.
  return {
    title: 'Appropriations Ledger',
    company: fund.name,
    period: budget
      ? `${budget.name}, ${describePeriod(budget.start_date, budget.end_date)}`
      : 'No budget yet: post an approved one to the budgetary ledger first',
    labelTitle: 'Account',
    columns: amounts('Original', 'Amendments', 'Revised', 'Encumbered', 'Expended', 'Available'),
    rows: [
      ...rows.map((row) => account(row, valuesOf(row), fund.id === openFund ? row.accountId : null)),
      sum('grand', 'Total', valuesOf(totals)),
    ],
  };
}

export function encumbrancesTable(
  { fund, encumbrances, totals }: OpenEncumbrances,
  openFund: number | null,
): FundTable {
  // Rows are written out by hand, because a date and a vendor come before the amounts and the
  // record behind a row is an order, not an account. That record is added only for the open fund;
  // spreading `false` adds nothing. A missing vendor becomes an empty text. The total row fills
  // only the open amount, but still has five values for the five columns.
  return {
    title: 'Open Encumbrances',
    company: fund.name,
    period: 'As the orders stand today',
    labelTitle: 'Order',
    columns: [
      { title: 'Ordered', type: 'date' },
      { title: 'Vendor', type: 'text' },
      ...amounts('Encumbered', 'Released', 'Open'),
    ],
    rows: [
      ...encumbrances.map(
        (order): ReportRow => ({
          kind: 'line',
          label: order.po_number,
          depth: 0,
          values: [
            ...[order.po_date, order.vendor_name ?? ''],
            ...[order.encumbered_amount, order.liquidated_amount, order.open_amount],
          ],
          ...(fund.id === openFund && { record: { type: 'encumbrance', id: order.po_id } }),
        }),
      ),
      { kind: 'grand', label: 'Total', depth: 0, values: ['', '', null, null, totals.open] },
    ],
  };
}

/** The budget screen draws this one itself; paper needs a table. */
export function budgetTable(
  data: BudgetVariance & { fund: { name: string }; dateFrom: string; dateTo: string },
): FundTable {
  // Revenues, expenses and net are used as delivered, with their variances; nothing is added up
  // here.
  const { revenue, expenses, net } = data.totals;
  // The empty first value stands in the Type column, which a total doesn't have. Without it the
  // three amounts would move one column to the left.
  const total = (kind: 'total' | 'grand', label: string, { budgeted, actual, variance }: VarianceSum): ReportRow => ({
    ...{ kind, label, depth: 0, values: ['', budgeted, actual, variance] },
  });
  // The account type is the first value of each row because the Type column comes before the
  // amounts. No row carries an account id here.
  return {
    title: 'Budget vs Actual',
    company: data.fund.name,
    period: describePeriod(data.dateFrom, data.dateTo),
    labelTitle: 'Account',
    columns: [{ title: 'Type', type: 'text' }, ...amounts('Budgeted', 'Actual', 'Variance')],
    rows: [
      ...data.variance.map(
        (row): ReportRow => ({
          kind: 'account',
          label: row.account_name,
          number: row.account_number,
          depth: 0,
          values: [row.account_type, row.budgeted, row.actual, row.variance],
        }),
      ),
      total('total', 'Revenues', revenue),
      total('total', 'Expenditures', expenses),
      total('grand', 'Excess of Revenues Over Expenditures', net),
    ],
  };
}
