// The reports of a pack beside its statements: key figures, budget, the cash of the coming weeks, and who owes what.

import type { VarianceRow, VarianceSum } from '../../../cfo/common/budgets/budgets.ts';
import type { JudgedOverview, KpiStatus } from '../../../cfo/common/kpis/kpis.ts';
import { figureFor } from '../../../cfo/server/board-reports/board-report.ts';
import { findBudget } from '../../../cfo/server/budgets/budgets.ts';
import { generateForecast } from '../../../cfo/server/forecast/run.ts';
import { listForecasts } from '../../../cfo/server/scenarios/scenarios.ts';
import { centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { incomeTypes } from '../../../ledger/common/account-types.ts';
import {
  type BoardReport,
  fmtDate,
  type TableRow,
  type Tone,
} from '../../../reports/common/board-packs/table-model.ts';
import { pageOfTable } from '../../../reports/common/board-packs/table-pages.ts';
import { periodLabel } from '../../../reports/common/board-packs/table-text.ts';
import { agingSummaryTable } from '../../../reports/common/list-tables.ts';
import type { ReportRow } from '../../../reports/common/report-table.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { type BuildPackReport, filterDescription, filterQuery } from './report-filters.ts';

/**
 * The empty words matter: a measure without a target or without data gets a blank status cell
 * instead of a verdict.
 */
const statusWords: Record<KpiStatus, string> = {
  ...{ good: 'On target', warning: 'Near target', bad: 'Off target', 'no-target': '', 'no-data': '' },
};
/**
 * Only the three judged statuses have a colour. The others are absent here and become null in the
 * row, which leaves the badge without a tone.
 */
const statusTones: Partial<Record<KpiStatus, Tone>> = { good: 'good', warning: 'warn', bad: 'bad' };

/**
 * Reads nothing itself: the overview arrives with each tile already judged, and this only lays the
 * tiles out. Each row brings its own unit, because a table of measures can mix money with other
 * units, while the table's currency unit is just the default. A tile's note is printed below the
 * table only when its value is null, so it explains a gap and never decorates a known figure.
 */
export function buildKpiSummary(reportLabel: string, kpis: JudgedOverview): BoardReport {
  const { asOf, priorDate, tiles, hasData } = kpis;
  return {
    model: {
      title: reportLabel,
      subtitle: `As of ${fmtDate(asOf)} · Prior column is ${fmtDate(priorDate)}`,
      labelHeader: 'Measure',
      unit: 'currency',
      columns: [
        ...[{ label: 'Value' }, { label: 'Prior' }, { label: 'Target' }],
        { label: 'Status', unit: 'text', badge: true },
      ],
      rows: tiles.map(
        ({ label, unit, value, priorValue, target, status }): TableRow => ({
          ...{ kind: 'line', label, unit, values: [value, priorValue, target, statusWords[status]] },
          tones: [null, null, null, statusTones[status] ?? null],
        }),
      ),
      notes: [
        'KPIs are calculated from the general ledger on the accrual basis. Flow measures use the trailing twelve months.',
        ...tiles.flatMap(({ label, value, note }) => (value === null && note ? [`${label}: ${note}`] : [])),
      ],
      empty: hasData ? null : 'No transactions recorded yet.',
    },
    figures: [],
    warnings: [],
  };
}

/**
 * Finds the budget first, since without one there is nothing to compare. In that case the result
 * is a table without columns or rows that says what to do, plus a warning for whoever makes the
 * pack. Otherwise the variances come from the environment's sources, and the rows are split into
 * revenue, expenses and a net line.
 */
export const buildProfitLossVsBudget: BuildPackReport = async (env, { budgetId } = {}) => {
  const { companyId, periodStart, periodEnd, reportLabel, sources } = env;
  // With no budgetId the choice is left to findBudget, which gets the period's both ends to choose
  // by.
  const budget = await reportSnapshot((client) => findBudget(client, companyId, periodStart, periodEnd, budgetId));
  const head = { title: reportLabel, labelHeader: 'Account' };
  if (!budget) {
    const empty = 'No budget covers this period. Add one under Planning › Budgets.';
    const warnings = [`${reportLabel}: no budget covers this period.`];
    return { model: { ...head, columns: [], rows: [], empty }, figures: [], warnings };
  }
  const { variance, totals, basis } = await sources.budgetVariance(budget, periodStart, periodEnd);
  // Whatever isn't an income type goes to the expenses below, so the two filters together cover
  // every variance row exactly once.
  const isIncome = ({ account_type }: VarianceRow) => incomeTypes.includes(account_type);
  /** More income than planned is good, more costs are not. */
  const row = (kind: 'line' | 'total', label: string, sum: VarianceSum, isGoodAbove: boolean): TableRow => {
    // The percentage is rounded to one decimal: 1,150 against a budget of 1,000 differs by 150,
    // which gives 150 / 1,000 × 1,000 = 150, and a tenth of that is 15.0. A budget of zero has no
    // percentage and gives null. Dividing by the absolute budget keeps the sign of the difference:
    // a planned net of -200 that comes out 50 higher shows 25, not -25.
    const { actual, budgeted, variance: difference } = sum;
    const percent = budgeted === 0 ? null : Math.round((difference / Math.abs(budgeted)) * 1000) / 10;
    // The comparison with zero binds first, and its answer is then matched with isGoodAbove. Costs
    // that are 120 over budget give true === false, so they are bad; costs 120 under give false
    // === false, so they are good. No difference has no colour.
    const tone = difference === 0 ? null : difference > 0 === isGoodAbove ? 'good' : 'bad';
    const tones = [null, null, tone, null] satisfies Tone[];
    return {
      kind,
      label,
      values: [actual, budgeted, difference, percent],
      tones,
      ...(kind === 'line' && { indent: 1 }),
    };
  };
  // Accounts with neither an actual nor a budgeted amount are dropped to save room. This can't
  // upset the total row, because its sum is handed in ready-made and isn't added up from the lines
  // shown.
  const section = (label: string, rows: readonly VarianceRow[], sum: VarianceSum, isGoodAbove: boolean): TableRow[] => [
    { kind: 'heading', label },
    ...rows
      .filter(({ actual, budgeted }) => actual !== 0 || budgeted !== 0)
      .map((each) => row('line', each.account_name, each, isGoodAbove)),
    row('total', `Total ${label.toLowerCase()}`, sum, isGoodAbove),
  ];
  // The net variance is also handed out as a figure, so that it can be used apart from the table.
  const figure = figureFor(env);
  return {
    model: {
      ...head,
      subtitle: `${periodLabel(periodStart, periodEnd)} · ${budget.name} · ${basis} basis`,
      columns: [
        ...[{ label: 'Actual' }, { label: 'Budget' }, { label: 'Difference' }],
        { label: 'Of budget', unit: 'percent' },
      ],
      rows: [
        ...section('Revenue', variance.filter(isIncome), totals.revenue, true),
        ...section(
          'Expenses',
          variance.filter((each) => !isIncome(each)),
          totals.expenses,
          false,
        ),
        row('total', 'Net', totals.net, true),
      ],
      notes: ['Accounts without a budget are left out.'],
    },
    figures: [figure('net_difference', 'Net result less budget', totals.net.variance)],
    warnings: [],
  };
};

/**
 * The label of the lowest_cash figure below spells this number out, so the two have to change
 * together.
 */
const shownWeeks = 13;

/** Whatever the pack's period is, it begins with what the banks hold today. */
export const buildForecast: BuildPackReport = async (env) => {
  const { companyId, reportLabel } = env;
  // The first weekly forecast in the order of listForecasts is taken. Forecasts with another
  // horizon are ignored, even if they are the only ones.
  const weekly = await reportSnapshot(async (client) =>
    (await listForecasts(client, companyId)).find(({ horizon_type }) => horizon_type === 'weekly'),
  );
  const head = { title: reportLabel, labelHeader: 'Week' };
  // Unlike a missing budget, a missing forecast raises no warning; the text in the empty table is
  // all that tells of it.
  if (!weekly) {
    const empty =
      'No weekly cash forecast is set up. Create one on the Cash Forecast tab of the CFO / Boardroom Center.';
    return { model: { ...head, columns: [], rows: [], empty }, figures: [], warnings: [] };
  }
  // Runs after the snapshot has ended, with the number of weeks set here. The subtitle takes its
  // date from the first period, so at least one has to come back. In the row labels the start date
  // is cut at its first comma, and the end date stays whole.
  const { periods, meta } = await generateForecast(companyId, weekly.id, { horizonPeriods: shownWeeks });
  const figure = figureFor(env);
  return {
    model: {
      ...head,
      subtitle: `${weekly.name} · begins with the cash of ${fmtDate(periods[0]!.period_start)}, the week in which the pack was made`,
      columns: [
        ...[{ label: 'Opening' }, { label: 'In' }, { label: 'Out' }],
        { label: 'Closing', highlightNegative: true },
      ],
      rows: periods.map(
        (week): TableRow => ({
          kind: 'line',
          label: `${fmtDate(week.period_start).split(',')[0]} – ${fmtDate(week.period_end)}`,
          values: [week.opening_balance, week.projected_inflow, week.projected_outflow, week.projected_closing],
        }),
      ),
      notes: [
        'What customers, vendors and templates are expected to move, beside what is booked for these weeks already.',
      ],
    },
    figures: [figure('lowest_cash', 'Lowest cash in 13 weeks', meta.lowest_point.balance)],
    warnings: periods.some(({ is_negative }) => is_negative) ? [`${reportLabel}: cash runs short in these weeks.`] : [],
  };
};

/**
 * Counts the parties shown by name; the row for the others and the sums come on top of it.
 */
const mostParties = 40;

/**
 * Called once with the kind, it gives the builder for customers or for vendors. Both run the same
 * steps and differ only in the source they ask and in their words, so a change here reaches both
 * reports.
 */
export const buildAging =
  (kind: 'ar' | 'ap'): BuildPackReport =>
  async (env, filters = {}) => {
    const { companyId, asOf, reportLabel, sources } = env;
    // The filters are spread after the date but can't replace it, as filterQuery never returns an
    // asOfDate.
    const query = { asOfDate: asOf, ...filterQuery(filters) };
    const aging = await (kind === 'ar' ? sources.arAging(query) : sources.apAging(query));
    // The names of the filters are read in a snapshot of their own, after the aging. They serve
    // the subtitle only and have no part in the amounts.
    const described = await reportSnapshot((client) => filterDescription(client, companyId, filters));
    const party = kind === 'ar' ? 'customer' : 'vendor';
    const table = agingSummaryTable(aging, party, { company: '' });
    const subtitle = [`As of ${fmtDate(asOf)}`, ...described].join(' · ');
    const { totals } = aging;
    // Everything that isn't current counts as overdue. The subtraction is done in cents to keep
    // fractions exact: 1,000.10 in total less 400.20 current is 100,010 - 40,020 = 59,990 cents,
    // so 599.90.
    const late = centsToNumber(toCents(totals.total)! - toCents(totals.current)!);
    const figure = figureFor(env);
    // Only the table is shortened. Both figures come from the totals of the whole aging, so they
    // hold however many parties are folded into one row.
    return {
      model: pageOfTable({ ...table, rows: largestOf(table.rows, party) }, reportLabel, subtitle),
      figures: [
        figure('total', kind === 'ar' ? 'Owed by customers' : 'Owed to vendors', totals.total),
        figure('overdue', kind === 'ar' ? 'Overdue from customers' : 'Overdue to vendors', late),
      ],
      warnings: [],
    };
  };

/** A paper has room for those who owe most. The others are one row, so that it adds up. */
function largestOf(rows: readonly ReportRow[], party: string): ReportRow[] {
  // The sums are set apart first, so that they are neither ranked among the parties nor counted
  // towards the limit.
  const [lines, sums] = [rows.filter(({ kind }) => kind === 'line'), rows.filter(({ kind }) => kind !== 'line')];
  // Up to the limit the table keeps its own order. Sorting by amount starts only when somebody has
  // to be left out.
  if (lines.length <= mostParties) return [...rows];
  // Ranks by the last column, so the party's total has to stay there. If a column were added
  // behind it, other parties would be chosen without any error.
  const owed = ({ values }: ReportRow) => Number(values.at(-1));
  // Sorts into a new array, largest first, and leaves the rows of the table as they were.
  const sorted = lines.toSorted((one, other) => owed(other) - owed(one));
  // With 43 parties, the first 40 keep their rows and 3 land here. The check above guarantees at
  // least one, which is why rest[0] can be read without a test.
  const rest = sorted.slice(mostParties);
  // Adds each column in cents over all the rest. The cast holds only as long as every column of a
  // party's row is a number.
  const values = rest[0]!.values.map((_, column) =>
    centsToNumber(sumCents(rest.map((row) => row.values[column] as number))),
  );
  // The sums go last and unchanged. They cover the folded parties too, and so the column still
  // adds up to them.
  return [
    ...sorted.slice(0, mostParties),
    { kind: 'line', label: countOf(rest.length, `other ${party}`), depth: 0, values },
    ...sums,
  ];
}
