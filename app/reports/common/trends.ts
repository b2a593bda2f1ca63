// The answer of a trend analysis, as a table and in words.
import {
  describePeriod,
  type ReportColumn,
  type ReportRow,
  type ReportTable,
  type TableContext,
} from './report-table.ts';

/**
 * Periods are expected oldest first: both functions below take the first entry as the start and
 * the last one as the latest.
 */
export interface TrendPeriod {
  label: string;
  startDate: string;
  endDate: string;
  metrics: {
    revenue: number;
    expenses: number;
    netIncome: number;
    /** Percent of the revenue; 0 without revenue. */
    profitMargin: number;
    assets: number;
  };
  /** Percent more than in the period before, null where that had nothing; absent in the first one. */
  growth?: Record<'revenueGrowth' | 'expenseGrowth' | 'netIncomeGrowth' | 'assetGrowth', number | null>;
}

/**
 * Needs at least one period, since the heading takes its dates from the first and the last. A
 * period gives one column, or two when it has growth, so two periods of which the second has
 * growth make three columns.
 */
export function trendTable(
  periods: readonly TrendPeriod[],
  accountType: string | null,
  { company }: TableContext,
): ReportTable {
  const columns = periods.flatMap(({ label, growth }): ReportColumn[] => [
    { title: label, type: 'amount' },
    ...(growth ? [{ title: 'Growth', type: 'change', isGrowth: true } as const] : []),
  ]);
  type Growth = keyof NonNullable<TrendPeriod['growth']>;
  // Net income is drawn as a total, and expenses are marked as a cost, so that whoever draws the
  // row can tell their growth from that of revenue.
  const row = (label: string, metric: 'revenue' | 'expenses' | 'netIncome' | 'assets', grown: Growth): ReportRow => {
    // The growth cell depends on the same condition as the growth column above. If the two differ,
    // the values slide under the wrong titles.
    const values = periods.flatMap(({ metrics, growth }) => [metrics[metric], ...(growth ? [growth[grown]] : [])]);
    return { kind: metric === 'netIncome' ? 'total' : 'line', label, depth: 0, values, isCost: metric === 'expenses' };
  };
  // Margins are finished text, with a true minus sign: -12.5 becomes "−12.5%". The null keeps the
  // place under a growth column, as a margin has no growth figure.
  const margins = periods.flatMap(({ metrics, growth }) => [
    `${metrics.profitMargin.toFixed(1).replace('-', '−')}%`,
    ...(growth ? [null] : []),
  ]);
  return {
    title: 'Trend Analysis',
    company,
    period: describePeriod(periods[0]!.startDate, periods.at(-1)!.endDate),
    basis: null,
    filters: accountType ? [`Account type: ${accountType}`] : [],
    labelTitle: '',
    columns,
    rows: [
      row('Revenue', 'revenue', 'revenueGrowth'),
      row('Expenses', 'expenses', 'expenseGrowth'),
      row('Net Income', 'netIncome', 'netIncomeGrowth'),
      { kind: 'line', label: 'Profit Margin', depth: 0, values: margins },
      row('Assets', 'assets', 'assetGrowth'),
    ],
  };
}

/** What the figures say in words. It begins with its point. */
export interface TrendFinding {
  /**
   * Tells whether the finding is welcome; growing assets are neutral, as they may be either.
   */
  tone: 'good' | 'bad' | 'neutral';
  point: string;
  rest: string;
}

/** From the latest period, and how the margin changed since the first one. */
export function generateTrendInsights(periods: readonly TrendPeriod[]): TrendFinding[] {
  // With a single period both names mean the same entry, which has no growth, and the general
  // sentence at the end is the answer.
  const [first, latest] = [periods[0], periods.at(-1)];
  const findings: TrendFinding[] = [];
  const add = (tone: TrendFinding['tone'], point: string, rest: string) => findings.push({ tone, point, rest });
  // Drops the sign, because words such as "declining by" carry it already.
  const write = (value: number) => Math.abs(value).toFixed(1);
  if (first && latest?.growth) {
    const { revenueGrowth, expenseGrowth: expenses, assetGrowth } = latest.growth;
    // Unknown growth counts as 0 here, which leaves out the sentences on revenue and on expenses
    // alike.
    const revenue = revenueGrowth ?? 0;
    // A difference in percentage points over the whole span, whereas the growth figures compare
    // the latest period with the one before it. Margins of 20, 26 and 23 give +3, though the last
    // step went down.
    const margin = latest.metrics.profitMargin - first.metrics.profitMargin;
    if (revenue > 10)
      add('good', 'Strong revenue growth', ` of ${write(revenue)}% indicates healthy business expansion.`);
    else if (revenue < -5) add('bad', 'Revenue declining', ` by ${write(revenue)}%. Consider investigating causes.`);
    // Expenses are compared only while revenue grows, and an equal pace gets no sentence. Null has
    // to be ruled out first, as it would compare like 0.
    if (revenue > 0 && expenses !== null && expenses > revenue) {
      const rest = ` (${write(expenses)}% vs ${write(revenue)}%). Margin compression detected.`;
      add('bad', 'Expenses growing faster than revenue', rest);
    } else if (revenue > 0 && expenses !== null && expenses < revenue) {
      // Expenses may have fallen in this branch, so the sign that `write` drops is put back: -3
      // reads "−3.0%".
      const growth = `${expenses < 0 ? '−' : ''}${write(expenses)}%`;
      add('good', 'Excellent cost control', `: Revenue growing ${write(revenue)}% while expenses only ${growth}.`);
    }
    if (margin > 2)
      add('good', 'Improving profitability', `: Profit margin increased by ${write(margin)} percentage points.`);
    else if (margin < -2)
      add('bad', 'Declining margins', `: Profit margin decreased by ${write(margin)} percentage points.`);
    if (assetGrowth !== null && assetGrowth > 15)
      add('neutral', 'Significant asset growth', ` of ${write(assetGrowth)}% suggests business expansion.`);
  }
  // The general sentence also answers several periods whose changes all stay within the limits, so
  // the list is never empty.
  if (findings.length > 0) return findings;
  return [
    { tone: 'neutral', point: '', rest: 'Compare multiple periods to generate insights about your business trends.' },
  ];
}
