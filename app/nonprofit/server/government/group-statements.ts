// The funds of a government side by side. All of them are read in one state of the books, or a transfer between two would show on one
// side only. Nothing is taken out: the last column is the sum of the others.
import { centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import type {
  BalanceSheetByFund,
  ClassificationRow,
  CombinedStatement,
  FundAccount,
  FundBalanceByClassification,
  FundColumn,
  MergedRow,
} from '../../common/fund-statements.ts';
import { type Fund, openFundGroup } from './fund-groups.ts';
import { _computeFundActivity, _computeFundBalanceSheet } from './fund-ledger.ts';
import { dayOf, periodOf } from './report-dates.ts';

const columnOf = ({ id, name, fund_type }: Fund): FundColumn => ({ company_id: id, name, fund_type });

/** Runs the same work for each fund, one after the other in one snapshot. */
export function eachFund<Figures>(
  funds: readonly Fund[],
  read: (client: Runner, fund: Fund) => Promise<Figures>,
): Promise<(Figures & { fund: Fund })[]> {
  // The funds wait for each other because they share one client, and so one state of the books.
  // The results keep the order of `funds`, which later becomes the order of the columns. If one
  // read fails, no figures are returned at all.
  return reportSnapshot(async (client) => {
    const figures: (Figures & { fund: Fund })[] = [];
    // The fund is spread in last, so it wins over a figure that happens to be called `fund`.
    for (const fund of funds) figures.push({ ...(await read(client, fund)), fund });
    return figures;
  });
}

/** Amounts by account across the funds: those of one number and name share a row. */
class MergedRows {
  /**
   * `cents` holds the running total of a row in whole cents until `list` turns it into `total`. Up
   * to then `total` stays 0.
   */
  private readonly rows = new Map<string, MergedRow & { cents: number }>();

  add(fundId: number, account: FundAccount & { accountSubtype?: string | null }, amount: number): void {
    const { accountId, accountNumber, accountName, accountSubtype } = account;
    // An account without a number is keyed by its name alone: '1000' and 'Cash' give '1000 Cash',
    // null and 'Cash' give 'Cash'. Account ids can't serve as the key, as each fund has its own.
    const key = [accountNumber, accountName].filter(Boolean).join(' ');
    // A row gets the property only if its account has it, even as null. Number, name and subtype
    // come from the first account of a key; later ones add only amounts and ids.
    const subtype = accountSubtype === undefined ? {} : { accountSubtype };
    const row = this.rows.get(key) ?? {
      ...{ accountNumber, accountName, ...subtype, byFund: {}, total: 0, accountIds: {}, cents: 0 },
    };
    this.rows.set(key, row);
    // Adding in cents keeps fractions exact: 0.1 and 0.2 make 10 + 20 = 30 cents, thus 0.3, where
    // plain addition gives 0.30000000000000004. A fund without such an account has no entry in
    // `byFund`, not a zero.
    row.byFund[fundId] = centsToNumber(toCents(row.byFund[fundId] ?? 0)! + toCents(amount)!);
    // When one fund has two accounts of the same number and name, their amounts are added, but the
    // id of the first one stays.
    row.accountIds[fundId] ??= accountId;
    row.cents += toCents(amount)!;
  }

  list(): MergedRow[] {
    const rows = [...this.rows.values()].map(({ cents, ...row }) => ({ ...row, total: centsToNumber(cents) }));
    // Numbers are compared as text, so '1000' comes before '200'. Accounts without a number count
    // as '' and come first; equal numbers are ordered by name.
    const compare = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);
    return rows.sort(
      (one, other) =>
        compare(one.accountNumber ?? '', other.accountNumber ?? '') || one.accountName.localeCompare(other.accountName),
    );
  }
}

/** The sum of each figure over all funds. */
function addUp<Name extends string>(
  names: readonly Name[],
  each: readonly Record<Name, number>[],
): Record<Name, number> {
  // Each name is summed in cents over all entries and only then turned back, so the totals gather
  // no rounding errors of their own.
  const sums = names.map((name) => [name, centsToNumber(sumCents(each.map((figures) => figures[name])))]);
  return Object.fromEntries(sums) as Record<Name, number>;
}

export async function readBalanceSheetByFund(call: CompanyCall): Promise<BalanceSheetByFund> {
  const asOf = dayOf(call);
  const { group, funds } = await openFundGroup(call);
  const sheets = await eachFund(funds, (client, fund) => _computeFundBalanceSheet(client, fund.id, asOf));
  // Each section gets its own `MergedRows`, so an asset and a liability of the same number and
  // name never share a row.
  const merge = (section: 'assets' | 'liabilities' | 'fundBalance') => {
    const merged = new MergedRows();
    for (const sheet of sheets) for (const row of sheet[section]) merged.add(sheet.fund.id, row, row.balance);
    return merged.list();
  };
  // The excess stands beside `totals` in a column, not within it. That is why it is added up below
  // by a second call that reads the columns themselves.
  const columns = sheets.map(({ fund, totals, currentYearExcess }) => ({
    ...columnOf(fund),
    totals,
    currentYearExcess,
  }));
  return {
    asOf,
    reportingStandard: 'gasb',
    group: { id: group.id, name: group.name },
    funds: columns,
    assets: merge('assets'),
    liabilities: merge('liabilities'),
    fundBalance: merge('fundBalance'),
    totals: {
      ...addUp(
        ['assets', 'liabilities', 'fundBalance'],
        columns.map((column) => column.totals),
      ),
      ...addUp(['currentYearExcess'], columns),
    },
  };
}

export async function readCombinedStatement(call: CompanyCall): Promise<CombinedStatement> {
  const { from, to } = periodOf(call);
  const { group, funds } = await openFundGroup(call);
  const activities = await eachFund(funds, (client, fund) => _computeFundActivity(client, fund.id, from, to));
  const merge = (section: 'revenues' | 'expenditures') => {
    const merged = new MergedRows();
    for (const activity of activities)
      for (const row of activity[section]) merged.add(activity.fund.id, row, row.amount);
    return merged.list();
  };
  // The two lists of rows are taken out of the columns, since they are returned merged across the
  // funds. What remains are the plain figures of each fund, such as its totals and balances.
  const columns = activities.map(({ fund, revenues: _, expenditures: __, ...figures }) => ({
    ...columnOf(fund),
    ...figures,
  }));
  return {
    dateFrom: from,
    dateTo: to,
    reportingStandard: 'gasb',
    group: { id: group.id, name: group.name },
    funds: columns,
    revenues: merge('revenues'),
    expenditures: merge('expenditures'),
    totals: {
      ...addUp(
        ['revenues', 'expenditures', 'excess'],
        columns.map((column) => column.totals),
      ),
      ...addUp(['beginningFundBalance', 'endingFundBalance', 'otherChanges'], columns),
    },
  };
}

/**
 * The order of the keys is also the order of the rows in the statement, so a new key has to be put
 * where its row should appear. The last two aren't looked up from accounts alone: the reader below
 * uses them itself.
 */
const classifications: Readonly<Record<string, string>> = {
  fund_balance_nonspendable: 'Nonspendable',
  fund_balance_restricted: 'Restricted',
  fund_balance_committed: 'Committed',
  fund_balance_assigned: 'Assigned',
  fund_balance_unassigned: 'Unassigned',
  net_position_capital_assets: 'Net Investment in Capital Assets',
  net_position_restricted: 'Net Position - Restricted',
  net_position_unrestricted: 'Net Position - Unrestricted',
  unclassified: 'Unclassified',
  current_year_excess: 'Excess of Revenues Over Expenditures (unclosed)',
};

export async function readFundBalanceByClassification(call: CompanyCall): Promise<FundBalanceByClassification> {
  const asOf = dayOf(call);
  const { group, funds } = await openFundGroup(call);
  const sheets = await eachFund(funds, (client, fund) => _computeFundBalanceSheet(client, fund.id, asOf));
  const rows = new Map<string, ClassificationRow>();
  // Adds to the cell of the fund and to the total of the row at once, which keeps the two in step.
  // With 100.10 for fund 1 and 50.25 for fund 2, the cells are 100.1 and 50.25 and the total is
  // 150.35.
  const add = (classification: string, fundId: number, amount: number) => {
    const label = classifications[classification] ?? classification;
    const row = rows.get(classification) ?? { classification, label, byFund: {}, total: 0 };
    rows.set(classification, row);
    row.byFund[fundId] = centsToNumber(toCents(row.byFund[fundId] ?? 0)! + toCents(amount)!);
    row.total = centsToNumber(toCents(row.total)! + toCents(amount)!);
  };
  for (const { fund, fundBalance, currentYearExcess } of sheets) {
    // With `||`, an empty subtype counts as unclassified just like a missing one.
    for (const { accountSubtype, balance } of fundBalance) add(accountSubtype || 'unclassified', fund.id, balance);
    // The excess gets a row of its own. A fund without any gets no cell there, and when no fund
    // has any the row is left out.
    if (currentYearExcess !== 0) add('current_year_excess', fund.id, currentYearExcess);
  }
  // Classifications of another standard have no place in the order, and come first.
  const order = Object.keys(classifications);
  // These totals come from the sheets and aren't added up from the rows below.
  const columns = sheets.map(({ fund, totals }) => ({ ...columnOf(fund), total: totals.fundBalance }));
  return {
    asOf,
    reportingStandard: 'gasb',
    group: { id: group.id, name: group.name },
    funds: columns,
    rows: [...rows.values()].sort((a, b) => order.indexOf(a.classification) - order.indexOf(b.classification)),
    totals: { fundBalance: centsToNumber(sumCents(columns.map((column) => column.total))) },
  };
}
