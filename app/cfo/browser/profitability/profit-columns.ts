// The columns of the profitability table and of its file: what they are called, and what of a member stands in them.
import type { Member, MemberFigures, Profitability } from '../../common/profitability/profitability.ts';

/**
 * Heads, cells and sorting of the table work from the same list of these.
 */
export interface ProfitColumn {
  /**
   * Names the column in sorting. The table also looks for `contribution` and `change` by key to
   * mark losses, so renaming one means changing it there.
   */
  key: string;
  label: string;
  isPercent?: true;
  /** Leaves narrow windows first. */
  className?: 'roomy' | 'spare';
  /**
   * Null means there is no value: the table shows a dash.
   */
  of(member: Row): number | null;
}

/** A member, or all of them. */
export type Row = MemberFigures & Partial<Pick<Member, 'share_of_revenue' | 'change' | 'comparison'>>;

/**
 * Revenue has to stay first, because the rows of accounts span the name and the first figure.
 * Contribution has to stay in this list, because sorting falls back on it.
 */
const columns: readonly ProfitColumn[] = [
  { key: 'revenue', label: 'Revenue', of: (row) => row.revenue },
  { key: 'share', label: 'Share', isPercent: true, className: 'spare', of: (row) => row.share_of_revenue ?? null },
  { key: 'gross_margin', label: 'Gross margin', className: 'roomy', of: (row) => row.gross_margin },
  { key: 'direct_expenses', label: 'Expenses', className: 'roomy', of: (row) => row.direct_expenses },
  { key: 'contribution', label: 'Contribution', of: (row) => row.contribution },
  { key: 'contribution_pct', label: 'Margin', isPercent: true, className: 'roomy', of: (row) => row.contribution_pct },
];

/**
 * Read from the row's `change`; a row without one gives null in each of them.
 */
const changes: readonly ProfitColumn[] = [
  { key: 'revenue_change', label: 'Revenue ±', className: 'spare', of: (row) => row.change?.revenue ?? null },
  { key: 'change', label: 'Contribution ±', className: 'roomy', of: (row) => row.change?.contribution ?? null },
  {
    ...{ key: 'margin_change', label: 'Margin ± pts', isPercent: true, className: 'spare' },
    of: (row) => row.change?.contribution_pct_pts ?? null,
  },
];

export const columnsOf = ({ compare }: Profitability): readonly ProfitColumn[] =>
  compare ? [...columns, ...changes] : columns;

/** What has no value stands last, whichever way the others are sorted. */
export function sortMembers(data: Profitability, key: string, direction: 1 | -1): Member[] {
  // The name is no column of figures, so it is compared as text.
  if (key === 'name') return data.members.toSorted((one, other) => direction * one.name.localeCompare(other.name));
  // The sort key can outlast its column: sorted by `margin_change`, then with the comparison
  // switched off, the key is no longer found and contribution takes over.
  const column =
    columnsOf(data).find((each) => each.key === key) ?? columns.find((each) => each.key === 'contribution')!;
  // Sorts a copy. The chart and the largest contribution rely on the order in which the members
  // came.
  return data.members.toSorted((one, other) => {
    const [a, b] = [column.of(one), column.of(other)];
    // Not multiplied by the direction: null against 5 gives 1 both ways, and two nulls give 0.
    if (a === null || b === null) return Number(a === null) - Number(b === null);
    return direction * (a - b);
  });
}

/** The whole as a row, with its own change. */
export function totalRow({ totals, comparison_totals: before }: Profitability): Row {
  if (!before) return totals;
  // Subtracts whole cents, as 0.3 − 0.1 in floating point would give 0.19999999999999998 instead
  // of 0.2.
  const difference = (column: 'revenue' | 'contribution') =>
    (Math.round(totals[column] * 100) - Math.round(before[column] * 100)) / 100;
  const change = { revenue: difference('revenue'), contribution: difference('contribution') };
  return {
    ...totals,
    comparison: before,
    change: { ...change, revenue_pct: null, contribution_pct_pts: null, gross_margin_pct_pts: null },
  };
}

/**
 * Amounts are zero but the percentages null, as there is no revenue to divide by.
 */
const nothing: MemberFigures = {
  ...{ revenue: 0, cogs: 0, gross_margin: 0, gross_margin_pct: null, other_income: 0, operating_expenses: 0 },
  ...{ other_expenses: 0, direct_expenses: 0, contribution: 0, contribution_pct: null },
};

/** Members of the comparison period alone. Without them the changes wouldn't add up; where members are cut off, they are in the rest. */
export function goneRow({ members, unassigned, comparison_totals: before, truncated }: Profitability): Row | null {
  if (!before || truncated) return null;
  // Starts from the comparison total in cents and takes off what the listed members and Unassigned
  // had then: 850 − 200 + 50 leaves 700. A member without a comparison counts as zero.
  const rest = (column: 'revenue' | 'contribution') =>
    [...members, unassigned].reduce(
      (cents, { comparison }) => cents - Math.round((comparison?.[column] ?? 0) * 100),
      Math.round(before[column] * 100),
    ) / 100;
  const [revenue, contribution] = [rest('revenue'), rest('contribution')];
  // Less is what rounding has left.
  if (Math.abs(revenue) < 1 && Math.abs(contribution) < 1) return null;
  // Subtracted from 0 rather than negated, so that a rest of zero gives 0 and not −0.
  const change = { revenue: 0 - revenue, contribution: 0 - contribution };
  return {
    ...nothing,
    comparison: { ...nothing, revenue, contribution },
    change: { ...change, revenue_pct: null, contribution_pct_pts: null, gross_margin_pct_pts: null },
  };
}

export const goneName = 'Others of the comparison period';

/**
 * Members are passed in so that the file can follow the order on screen. Unlike the table, the
 * file lists Unassigned even when it is zero.
 */
export function fileRows(data: Profitability, members: readonly Member[]): unknown[][] {
  const { dimension_label: label, from, to, compare, tie_out } = data;
  // The order must match `head` below, place for place; both add the five comparison columns under
  // the same condition.
  const figures = (row: Row) => [
    ...[row.revenue, row.cogs, row.gross_margin, row.gross_margin_pct, row.other_income, row.operating_expenses],
    ...[row.other_expenses, row.direct_expenses, row.contribution, row.contribution_pct, row.share_of_revenue],
    ...(compare
      ? [
          ...[row.comparison?.revenue, row.comparison?.contribution],
          ...[row.change?.revenue, row.change?.contribution, row.change?.contribution_pct_pts],
        ]
      : []),
  ];
  const head = [
    ...[label, 'Revenue', 'COGS', 'Gross margin', 'Gross margin %', 'Other income', 'Operating expenses'],
    ...['Other expenses', 'Direct expenses', 'Contribution', 'Contribution margin %', 'Share of revenue %'],
    ...(compare
      ? [
          ...['Comparison revenue', 'Comparison contribution', 'Change in revenue', 'Change in contribution'],
          'Change in contribution margin (pts)',
        ]
      : []),
  ];
  const gone = goneRow(data);
  const compared = compare ? `; compared with ${data.compare_from} to ${data.compare_to}` : '';
  // When the totals don't tie, the last sentence is left out, and the space before it is trimmed
  // below.
  const note = `Period ${from} to ${to}; accrual basis${compared}. ${tie_out.ties ? 'Totals agree with the income statement.' : ''}`;
  // Missing values become empty cells at the end, while zeros stay zeros.
  return [
    head,
    ...members.map((member) => [member.name, ...figures(member)]),
    [`Unassigned (no ${label.toLowerCase()})`, ...figures(data.unassigned)],
    ...(gone ? [[goneName, ...figures(gone)]] : []),
    ['Total (net income)', ...figures(totalRow(data))],
    [],
    [note.trim()],
  ].map((row) => row.map((cell) => cell ?? ''));
}
