// The government as a whole, on the accrual basis: what its funds do for everybody, and what they charge for. What is held for others
// is left out. Within a column the funds owe each other nothing.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { balanceSections } from '../../../reports/common/sections.ts';
import type {
  FundBalanceSheet,
  GovernmentWideActivities,
  NetPositionReconciliation,
  StatementOfNetPosition,
  ThreeColumnRow,
  ThreeColumns,
} from '../../common/fund-statements.ts';
import { govFundTypeInfo, type WideColumn, wideColumnOf } from '../../common/fund-types.ts';
import { openFundGroup } from './fund-groups.ts';
import { _computeFundActivity, _computeFundBalanceSheet } from './fund-ledger.ts';
import { eachFund } from './group-statements.ts';
import { dayOf, periodOf } from './report-dates.ts';

/** In cents. */
type Columns = Record<WideColumn, number>;

/**
 * A new object on every call, because callers add to it in place. A shared constant would mix the
 * sums of different sections.
 */
const none = (): Columns => ({ governmental: 0, business_type: 0 });

/**
 * The total is added up in whole cents and converted last, so no rounding of fractions gets into
 * it.
 */
const written = ({ governmental, business_type }: Columns): ThreeColumns => ({
  governmental: centsToNumber(governmental),
  business_type: centsToNumber(business_type),
  total: centsToNumber(governmental + business_type),
});

/**
 * One line of a section while it is being summed. The cents of both columns sit side by side and
 * grow as funds are added.
 */
interface Row {
  accountNumber: string | null;
  accountName: string;
  cents: Columns;
}

/**
 * Numbers compare by value, so 900 comes before 1000. A row without a number gives 1 against one
 * that has it and goes behind. Two without are equal and keep the order in which they were added.
 */
function byNumber({ accountNumber: one }: Row, { accountNumber: other }: Row): number {
  if (one && other) return one.localeCompare(other, 'en', { numeric: true });
  return Number(!one) - Number(!other);
}

/** Rows of one number and name are one, whichever funds they come from. */
class WideSection {
  private readonly rows = new Map<string, Row>();

  add(column: WideColumn, accountName: string, cents: number, accountNumber: string | null = null): void {
    // Number and name both count: two funds that have "Cash" under 1000 share a row, while "Cash"
    // under 1010 gets its own.
    const key = `${accountNumber ?? ''} ${accountName}`;
    const row = this.rows.get(key) ?? { accountNumber, accountName, cents: none() };
    this.rows.set(key, row);
    // The row in the map is this same object, so adding here is enough.
    row.cents[column] += cents;
  }

  /** By number, those without one at the end. */
  list(): ThreeColumnRow[] {
    // Drops rows that are zero in both columns. A row of 50 and -50 stays, though its total is 0,
    // which is what keeps internal balances in sight.
    return [...this.rows.values()]
      .filter(({ cents }) => cents.governmental !== 0 || cents.business_type !== 0)
      .sort(byNumber)
      .map(({ cents, ...account }) => ({ ...account, ...written(cents) }));
  }

  /**
   * Sums the rows in cents, before the filter of list. The rows left out there are zero in both
   * columns, so the total still agrees with what is shown.
   */
  total(): Columns {
    const total = none();
    for (const { cents } of this.rows.values())
      for (const column of ['governmental', 'business_type'] as const) total[column] += cents[column];
    return total;
  }
}

/**
 * What the two columns have with each other, so that it adds up to nothing. The rest is with funds that hold money for others, or
 * with one whose books say something else.
 */
function betweenColumns({ governmental, business_type }: Columns): { between: Columns; rest: Columns } {
  // The columns can settle with each other only if one is owed and the other owes, that is, if
  // their signs differ. With equal signs or a zero everything goes to the rest.
  const isMutual = Math.sign(governmental) * Math.sign(business_type) === -1;
  // The smaller amount is shared, with the sign of the governmental side. From 8000 and -5000
  // cents, 5000 is shared: between is 5000 and -5000, and the rest is 3000 and 0. Subtracting from
  // 0 further down avoids a negative zero.
  const shared = isMutual ? Math.min(Math.abs(governmental), Math.abs(business_type)) * Math.sign(governmental) : 0;
  return {
    between: { governmental: shared, business_type: 0 - shared },
    rest: { governmental: governmental - shared, business_type: business_type + shared },
  };
}

/**
 * The known names must be given in lower case, as just the account's name is trimmed and lowered.
 */
const isCalled = (name: string, ...known: readonly string[]) => known.includes(name.trim().toLowerCase());

/**
 * Works in cents. The rows must carry balances that toCents can read, since its result is used
 * without a check.
 */
const sumOfTypes = (rows: FundBalanceSheet['assets'], types: readonly string[]): number =>
  rows.reduce((cents, row) => (types.includes(row.accountType) ? cents + toCents(row.balance)! : cents), 0);

const capitalAssetsOf = ({ assets }: FundBalanceSheet) => sumOfTypes(assets, balanceSections.fixedAssets.types);
const longTermDebtOf = ({ liabilities }: FundBalanceSheet) =>
  sumOfTypes(liabilities, balanceSections.longTermLiabilities.types);

/**
 * Takes the sheet of each fund on the day, sorts its accounts into the two columns, and sets
 * claims between funds aside until all are read. They can be netted only when both sides are
 * known.
 */
export async function readStatementOfNetPosition(call: CompanyCall): Promise<StatementOfNetPosition> {
  const asOf = dayOf(call);
  const { group, funds } = await openFundGroup(call);
  const sheets = await eachFund(funds, (client, fund) => _computeFundBalanceSheet(client, fund.id, asOf));
  const [assets, liabilities, netPosition] = [new WideSection(), new WideSection(), new WideSection()];
  // Positive when other funds owe the column, negative when it owes them. Claims within one column
  // cancel out here by themselves.
  const owedByFunds = none();
  for (const sheet of sheets) {
    const column = wideColumnOf(sheet.fund.fund_type);
    // A fund type without a column is left out of all the sections. What other funds owe it or
    // claim from it then turns up in the rest below.
    if (!column) continue;
    for (const { accountName, accountNumber, balance } of sheet.assets)
      if (isCalled(accountName, 'due from other funds')) owedByFunds[column] += toCents(balance)!;
      else assets.add(column, accountName, toCents(balance)!, accountNumber);
    for (const { accountName, accountNumber, balance } of sheet.liabilities)
      if (isCalled(accountName, 'due to other funds')) owedByFunds[column] -= toCents(balance)!;
      else liabilities.add(column, accountName, toCents(balance)!, accountNumber);
    // Net position comes from the fund balance of the sheet, not from assets less liabilities as
    // summed here.
    addNetPosition(netPosition, column, sheet.fund.fund_type, sheet);
  }
  const { between, rest } = betweenColumns(owedByFunds);
  for (const column of ['governmental', 'business_type'] as const) {
    // Both columns stand among the assets, one with a minus, so the row adds nothing to the total
    // of the government.
    assets.add(column, 'Internal balances', between[column]);
    // What is left over is an asset if positive, otherwise a liability with its sign turned. A
    // rest of 0 makes a zero row, which list drops.
    if (rest[column] > 0) assets.add(column, 'Due from Other Funds', rest[column]);
    else liabilities.add(column, 'Due to Other Funds', -rest[column]);
  }
  const sums = { assets: written(assets.total()), liabilities: written(liabilities.total()) };
  const net = written(netPosition.total());
  // Turns the sums round, from one section with three columns to one column with three sections.
  const totalOf = (column: keyof ThreeColumns) => ({
    assets: sums.assets[column],
    liabilities: sums.liabilities[column],
    netPosition: net[column],
  });
  return {
    reportingStandard: 'gasb',
    group: { id: group.id, name: group.name },
    asOf,
    assets: assets.list(),
    liabilities: liabilities.list(),
    netPosition: netPosition.list(),
    totals: {
      governmental: totalOf('governmental'),
      business_type: totalOf('business_type'),
      total: totalOf('total'),
    },
  };
}

/** Fund balances don't tell what is tied up in capital assets, so that is worked out for them. */
function addNetPosition(section: WideSection, column: WideColumn, type: string | null, sheet: FundBalanceSheet): void {
  // Adds up the fund balance rows of one subtype, in cents.
  const sumOf = (subtype: string) =>
    sheet.fundBalance.reduce(
      (cents, row) => (row.accountSubtype === subtype ? cents + toCents(row.balance)! : cents),
      0,
    );
  const isGovernmental = govFundTypeInfo(type).category === 'governmental';
  // A fund with capital assets of 960, long-term debt of 900, a balance of 260 and 60 restricted
  // gives 60 invested, 60 restricted and 140 unrestricted. Other categories have a subtype for the
  // invested part, so it is read instead of worked out.
  const invested = isGovernmental
    ? capitalAssetsOf(sheet) - longTermDebtOf(sheet)
    : sumOf('net_position_capital_assets');
  const restricted = sumOf('fund_balance_restricted') + sumOf('net_position_restricted');
  section.add(column, 'Net investment in capital assets', invested);
  section.add(column, 'Restricted', restricted);
  // The remainder, so the three parts always add up to the fund balance. It can be negative.
  section.add(column, 'Unrestricted', toCents(sheet.totals.fundBalance)! - invested - restricted);
}

/**
 * "tax", "taxes" and "aid" must be whole words, so "Paid permits" does not count as aid. The other
 * two may stand anywhere in the name.
 */
const isGeneralRevenue = /\btax(es)?\b|intergovernmental|\baid\b|earnings/i;

export async function readGovernmentWideActivities(call: CompanyCall): Promise<GovernmentWideActivities> {
  const { from, to } = periodOf(call);
  const { group, funds } = await openFundGroup(call);
  // The activities of a fund don't carry the types of accounts, which its sheet of the same moment doesn't list.
  const activities = await eachFund(funds, async (client, fund) => {
    // Other Income counts as general revenue whatever the account is called, so the ids of such
    // accounts are fetched beside the activity of the fund.
    const { rows } = await client.query<{ id: number }>(
      "SELECT id FROM accounts WHERE company_id = $1 AND account_type = 'Other Income'",
      [fund.id],
    );
    const otherIncome = new Set(rows.map((account) => account.id));
    return { ...(await _computeFundActivity(client, fund.id, from, to)), otherIncome };
  });
  const [expenses, program, general] = [new WideSection(), new WideSection(), new WideSection()];
  // Incoming transfers count as plus and outgoing ones as minus. A transfer between two funds of
  // one column thus comes to nothing.
  const transfers = none();
  for (const { fund, revenues, expenditures, otherIncome } of activities) {
    const column = wideColumnOf(fund.fund_type);
    if (!column) continue;
    for (const { accountId, accountName, accountNumber, amount } of revenues)
      if (isCalled(accountName, 'transfers in')) transfers[column] += toCents(amount)!;
      else {
        // Type or name decides: "Property Taxes" is general by its name, while "Charges for
        // Services" is program revenue unless its account is Other Income.
        const isGeneral = otherIncome.has(accountId) || isGeneralRevenue.test(accountName);
        (isGeneral ? general : program).add(column, accountName, toCents(amount)!, accountNumber);
      }
    for (const { accountName, accountNumber, amount } of expenditures)
      if (isCalled(accountName, 'transfers out')) transfers[column] -= toCents(amount)!;
      else expenses.add(column, accountName, toCents(amount)!, accountNumber);
  }
  const { between, rest } = betweenColumns(transfers);
  for (const column of ['governmental', 'business_type'] as const) {
    // The shared part appears as one row with opposite signs. The rest is shown as revenue or as
    // an expense, depending on its sign.
    general.add(column, 'Transfers', between[column]);
    if (rest[column] > 0) general.add(column, 'Transfers In', rest[column]);
    else expenses.add(column, 'Transfers Out', -rest[column]);
  }
  const less = (one: Columns, other: Columns): Columns => ({
    governmental: one.governmental - other.governmental,
    business_type: one.business_type - other.business_type,
  });
  // Negative when expenses exceed program revenues. The change in net position adds it to the
  // general revenues by subtracting its negative: with taxes of 1000 and expenses of 300, net is
  // -300 and the change is 700.
  const net = less(program.total(), expenses.total());
  return {
    reportingStandard: 'gasb',
    group: { id: group.id, name: group.name },
    dateFrom: from,
    dateTo: to,
    expensesByFunction: expenses.list(),
    programRevenues: program.list(),
    generalRevenues: general.list(),
    totals: {
      expenses: written(expenses.total()),
      programRevenues: written(program.total()),
      netExpenseRevenue: written(net),
      generalRevenues: written(general.total()),
      changeInNetPosition: written(less(general.total(), less(none(), net))),
    },
  };
}

/** From the fund balances, which leave out what lasts for years, to the net position. */
export async function readReconciliation(call: CompanyCall): Promise<NetPositionReconciliation> {
  const asOf = dayOf(call);
  const { group, funds } = await openFundGroup(call);
  // Filtered before the sheets are computed, so no work is done for funds outside the governmental
  // column. Internal service funds can pass, and get a line of their own.
  const counted = funds.filter((fund) => wideColumnOf(fund.fund_type) === 'governmental');
  const sheets = await eachFund(counted, (client, fund) => _computeFundBalanceSheet(client, fund.id, asOf));
  const sums = { fundBalances: 0, capitalAssets: 0, longTermDebt: 0, internalService: 0 };
  for (const sheet of sheets) {
    const netPosition = toCents(sheet.totals.fundBalance)!;
    // Its whole net position goes to that line. Its capital assets and debt must not be added to
    // the other sums as well, or they would count twice.
    if (sheet.fund.fund_type === 'internal_service') {
      sums.internalService += netPosition;
      continue;
    }
    const [assets, debt] = [capitalAssetsOf(sheet), longTermDebtOf(sheet)];
    sums.capitalAssets += assets;
    sums.longTermDebt += debt;
    // Takes the long-lived items back out: a net position of 260 with assets of 960 and debt of
    // 900 leaves a fund balance of 200. The lines below put them in again, so the final sum is the
    // net position once more.
    sums.fundBalances += netPosition - assets + debt;
  }
  // Each amount is what must be added to the fund balances, so debt is negative. Lines of zero are
  // dropped from the answer, while the opening line with the fund balances is always there.
  const lines: [label: string, cents: number][] = [
    [
      'Capital assets used in governmental activities are not financial resources and therefore are not reported in the funds',
      sums.capitalAssets,
    ],
    [
      'Long-term liabilities are not due and payable in the current period and therefore are not reported in the funds',
      0 - sums.longTermDebt,
    ],
    ['Internal service fund net position included in governmental activities', sums.internalService],
  ];
  return {
    asOf,
    reportingStandard: 'gasb',
    group: { id: group.id, name: group.name },
    lines: [
      { label: 'Fund balances — total governmental funds', amount: centsToNumber(sums.fundBalances) },
      ...lines.filter(([, cents]) => cents !== 0).map(([label, cents]) => ({ label, amount: centsToNumber(cents) })),
    ],
    netPositionGovernmentalActivities: centsToNumber(
      sums.fundBalances + sums.capitalAssets - sums.longTermDebt + sums.internalService,
    ),
  };
}
