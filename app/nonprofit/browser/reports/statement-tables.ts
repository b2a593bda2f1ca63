// The statements of non-profits as tables, for the screen and for paper.
import { centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import { describeDay, describePeriod, type ReportRow, type ReportTable } from '../../../reports/common/report-table.ts';
import { type NetAssetClass, netAssetClasses, restrictionTypes } from '../../common/net-assets.ts';
import type {
  FunctionalExpenses,
  FundsAvailable,
  GrantReport,
  RestrictionSubtotal,
  ScheduleOfNetAssets,
  Split,
  SplitRow,
  StatementOfActivities,
  StatementOfFinancialPosition,
} from '../../common/statements.ts';
import { account, amounts, section, sum } from '../kit/statement-rows.ts';

/**
 * A builder has to supply the five picked fields; whatever else a report table can hold stays
 * optional.
 */
type Statement = Pick<ReportTable, 'title' | 'period' | 'labelTitle' | 'columns' | 'rows'> & Partial<ReportTable>;

/**
 * Takes its totals from the data as they come and adds up nothing itself. The order of the rows is
 * the order of the calculation: revenue, releases and expenses lead to the change, and the change
 * leads from the beginning to the end.
 */
export function activitiesTable(data: StatementOfActivities): Statement {
  // The order must match the three column titles below, since values are placed by position.
  // `with` is a reserved word and can't name a variable, hence `restricted`.
  const split = ({ without, with: restricted, total }: Split) => [without, restricted, total];
  const rowsOf = (rows: readonly SplitRow[]) => rows.map((row) => account(row, split(row), row.accountId));
  // Looks at both parts and not at the total: 50 without and -50 with restrictions total 0, yet
  // that movement has to be shown.
  const isZero = ({ without, with: restricted }: Split) => without === 0 && restricted === 0;
  return {
    title: 'Statement of Activities',
    period: describePeriod(data.dateFrom, data.dateTo),
    labelTitle: 'Account',
    columns: amounts('Without restrictions', 'With restrictions', 'Total'),
    rows: [
      section('Revenue and support'),
      ...rowsOf(data.revenue),
      sum('total', 'Total revenue and support', split(data.totalRevenue)),
      sum('line', 'Net assets released from restrictions', split(data.released)),
      section('Expenses'),
      ...rowsOf(data.expenses),
      sum('total', 'Total expenses', split(data.totalExpenses)),
      sum('total', 'Change in net assets', split(data.change)),
      ...(isZero(data.otherChanges) ? [] : [sum('line', 'Other changes in net assets', split(data.otherChanges))]),
      sum('line', 'Net assets at the beginning', split(data.beginning)),
      sum('grand', 'Net assets at the end', split(data.ending)),
    ],
  };
}

/**
 * The Record type demands a name for each net asset class, so a class added to the union won't
 * compile until it is named here.
 */
const classNames: Readonly<Record<NetAssetClass, string>> = {
  without_donor_restrictions: 'Without donor restrictions',
  with_donor_restrictions_temporary: 'With donor restrictions, for a purpose or a time',
  with_donor_restrictions_permanent: 'With donor restrictions, to be kept for good',
};

/**
 * Lists accounts under assets and liabilities, but net assets by class, and within a class by
 * restriction. Parts are worked out in cents through `less`, so that the rows of a class add up to
 * its total.
 */
export function positionTable(data: StatementOfFinancialPosition): Statement {
  // These totals are taken as given. The last row adds two of them by subtracting a negative in
  // cents: liabilities of 20 and net assets of 107.3 give 20 - (-107.3) = 127.3.
  const { assets, liabilities, netAssets } = data.totals;
  return {
    title: 'Statement of Financial Position',
    period: describeDay(data.asOf),
    labelTitle: 'Account',
    columns: amounts('Amount'),
    rows: [
      section('Assets'),
      ...data.assets.map((row) => account(row, [row.amount], row.accountId)),
      sum('grand', 'Total assets', [assets]),
      section('Liabilities'),
      ...data.liabilities.map((row) => account(row, [row.amount], row.accountId)),
      sum('total', 'Total liabilities', [liabilities]),
      section('Net assets'),
      ...netAssetClasses.flatMap((each): ReportRow[] => {
        const { total, restrictions } = data.netAssets[each];
        // The depth comes after the spread so that it replaces whatever `sum` has set. It marks
        // the row as a part of the class above it.
        const part = (name: string, amount: number) => ({ ...sum('line', name, [amount]), depth: 1 });
        const parts = restrictions.map(({ name, amount }) => part(name, amount));
        // Such as an opening balance, which was typed straight into the account.
        const untagged = less(total, ...restrictions.map(({ amount }) => amount));
        // A class without listed restrictions needs no such row, as its own line shows the total.
        // The remainder can be negative: a total of 100 with restrictions of 60 and 55 adds a row
        // of -15.
        if (parts.length > 0 && untagged !== 0) parts.push(part('Of no restriction on file', untagged));
        // With parts below, the line of the class is a mere heading and its amount is null, so the
        // same money isn't shown twice.
        return [sum('line', classNames[each], [parts.length > 0 ? null : total]), ...parts];
      }),
      sum('total', 'Total net assets', [netAssets]),
      sum('grand', 'Total liabilities and net assets', [less(liabilities, -netAssets)]),
    ],
  };
}

/**
 * An account row and the totals carry the same five amounts, so one function lays out both.
 */
export function functionalTable(data: FunctionalExpenses): Statement {
  // Must stay in the order of the column titles below; swapping two here would put amounts under
  // the wrong title without any error.
  const values = (row: FunctionalExpenses['totals']) => [
    row.program,
    row.management_general,
    row.fundraising,
    row.unclassified,
    row.total,
  ];
  return {
    title: 'Statement of Functional Expenses',
    period: describePeriod(data.dateFrom, data.dateTo),
    labelTitle: 'Account',
    columns: amounts('Program', 'Management', 'Fundraising', 'Unclassified', 'Total'),
    rows: [
      ...data.rows.map((row) => account(row, values(row), row.accountId)),
      sum('grand', 'Total expenses', values(data.totals)),
    ],
  };
}

/**
 * These serve twice: as the heading of a group and, in lower case, in its total, such as "Total
 * time restrictions".
 */
const typeTitles = { purpose: 'Purpose restrictions', time: 'Time restrictions', permanent: 'Permanent restrictions' };

/**
 * Goes through the types in the order of `restrictionTypes`, and a type without restrictions still
 * gets its heading and total. The amounts of a restriction are converted with Number, except an
 * original amount of null: Number(null) would be 0 and claim that nothing was given.
 */
export function scheduleTable(data: ScheduleOfNetAssets): Statement {
  const totals = ({ original, released, remaining }: RestrictionSubtotal) => [original, released, remaining];
  return {
    title: 'Schedule of Net Assets by Restriction',
    period: describeDay(data.asOf),
    labelTitle: 'Restriction',
    columns: amounts('Original', 'Released', 'Remaining'),
    rows: [
      ...restrictionTypes.flatMap((type) => [
        section(typeTitles[type]),
        ...data.groups[type].map((each) =>
          sum('line', each.name, [
            each.original_amount === null ? null : Number(each.original_amount),
            Number(each.released_amount),
            Number(each.remaining_balance),
          ]),
        ),
        sum('total', `Total ${typeTitles[type].toLowerCase()}`, totals(data.subtotals[type])),
      ]),
      sum('grand', 'All restrictions', totals(data.grandTotal)),
    ],
  };
}

export const releasableTypes = { time: 'Time-restricted', purpose: 'Purpose-restricted', permanent: 'Permanent' };

/** On paper, the worklist has no buttons. */
export function fundsTable({ asOf, restrictions, total_releasable, note }: FundsAvailable): Statement {
  // Three text columns come before the one amount, so the total row starts with three empty texts
  // to bring its sum under "Remaining". A missing donor or condition prints as a dash.
  return {
    title: 'Funds Available for Release',
    period: `${describeDay(asOf)}. ${note}`,
    labelTitle: 'Restriction',
    columns: [
      { title: 'Type', type: 'text' },
      { title: 'Donor', type: 'text' },
      { title: 'Release Condition', type: 'text' },
      ...amounts('Remaining'),
    ],
    rows: [
      ...restrictions.map(
        (each): ReportRow => ({
          kind: 'line',
          label: each.name,
          depth: 0,
          values: [
            releasableTypes[each.restriction_type],
            each.donor_name ?? '—',
            each.released_when_condition ?? '—',
            Number(each.remaining_balance),
          ],
        }),
      ),
      { kind: 'grand', label: 'Total', depth: 0, values: ['', '', '', total_releasable] },
    ],
  };
}

/**
 * The line of a grant comes first and carries four amounts, followed by its accounts. Those have
 * null for budget and for what is left, which are given for the grant as a whole.
 */
export function grantTable({ dateFrom, dateTo, grants }: GrantReport): Statement {
  return {
    title: 'Grant Budget vs. Actual',
    period: describePeriod(dateFrom, dateTo),
    labelTitle: 'Grant',
    columns: amounts('Budget', 'Spent in period', 'Spent to date', 'Left'),
    rows: grants.flatMap((grant) => [
      sum('total', grant.name, [grant.budget, grant.spent_in_period, grant.spent, leftOf(grant)]),
      ...grant.accounts.map((row) => account(row, [null, row.spent_in_period, row.spent, null], row.accountId)),
    ]),
  };
}

/** To the cent, which sums of fractions may miss. */
const less = (amount: number, ...others: readonly number[]): number =>
  centsToNumber(others.reduce((cents, other) => cents - toCents(other)!, toCents(amount)!));

/**
 * Goes below zero when a grant is overspent: a budget of 100 with 130.5 spent leaves -30.5.
 */
export const leftOf = ({ budget, spent }: { budget: number; spent: number }): number => less(budget, spent);

/** $1,234.50, and what is below zero in parentheses. */
export function money(amount: unknown): string {
  // An amount that `toCents` answers with null counts as zero. Below zero the sign is turned
  // before formatting, so -1234.5 becomes the text for 123450 cents within parentheses.
  const cents = toCents(amount as string | number | null) ?? 0;
  return cents < 0 ? `(${formatMoney(-cents)})` : formatMoney(cents);
}
