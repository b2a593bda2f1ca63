// The reports that board packs take from the CFO center, by their keys in the packs' catalogue.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { fmtDate, type TableRow, type Tone } from '../../../reports/common/board-packs/table-model.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import type { Member, MemberFigures } from '../../common/profitability/profitability.ts';
import { type RiskFlag, thresholds } from '../../common/risk/risk.ts';
import type { RunSummary } from '../../common/scenarios/scenarios.ts';
import { computeProfitability } from '../profitability/profitability.ts';
import { applyDismissals, getDismissals } from '../risk/dismissals.ts';
import { readRisk } from '../risk/risk.ts';
import { compareScenarios } from '../scenarios/scenario-runs.ts';
import { listScenarios } from '../scenarios/scenarios.ts';
import { computeTaxReserve } from '../tax-reserve/tax-reserve.ts';
import { type BuildReport, figureFor } from './board-report.ts';
import { buildComplianceCertificate, buildDebtSchedule, buildStatusReport } from './covenant-reports.ts';

/**
 * Shapes figures computed elsewhere into the tables that a board pack prints for profitability,
 * risk, scenarios and income tax. Each builder takes the company, dates and label from `env`,
 * awaits its data, and returns a table model, some named figures and a list of warnings. The
 * figures go through the function that `figureFor(env)` gives, so they are made in one way
 * throughout. Where there is nothing to tell, the model carries a sentence in `empty`. The map at
 * the end joins these builders with those for covenants and debt under the keys by which they are
 * picked.
 */
const mostMembers = 25;

/** A paper has room for the largest. The others are one row, so that it adds up. */
const buildDimensionReport: BuildReport = async (env, { dimension } = {}) => {
  // One comparative at most is used, the first. The table has a single further column for it, and
  // the ones after it are ignored.
  const { companyId, periodStart: from, periodEnd: to, comparatives, reportLabel } = env;
  const [compare] = comparatives;
  const result = await reportSnapshot((client) =>
    computeProfitability(client, companyId, { dimension, from, to, compare }),
  );
  const { members, unassigned, totals, comparison_totals: before, tie_out, dimension_label: label } = result;
  // The order of the values must match the columns of the model below. The fifth value exists only
  // when there are totals of an earlier period, just like the fifth column. A member without
  // earlier figures gets 0 there and not a blank, which leaves the sum of that column as it is.
  const rowOf = (name: string, figures: MemberFigures, earlier: MemberFigures | null): TableRow => ({
    kind: 'line',
    label: name,
    values: [
      ...[figures.revenue, figures.gross_margin, figures.contribution, figures.contribution_pct],
      ...(before ? [earlier?.contribution ?? 0] : []),
    ],
  });
  // The members are taken in the order in which they arrive, so the cut keeps the largest only as
  // long as `computeProfitability` puts them first.
  const shown = members.slice(0, mostMembers);
  // The unassigned amounts are taken off too, because they have a row of their own. With a total
  // of 1,000, shown members of 700 and 100 unassigned, 200 is left for the others.
  const rest = sumOfRest(totals, [...shown, unassigned]);
  // The same subtraction for the earlier period. A shown member without a comparison is dropped by
  // the `flatMap`, as it has nothing to take off. What is left can therefore include members that
  // had figures then and have none now.
  const restBefore =
    before &&
    sumOfRest(
      before,
      [...shown, unassigned].flatMap(({ comparison }) => comparison ?? []),
    );
  // Less is what rounding has left.
  const hasOnlyBefore = restBefore !== null && Math.abs(restBefore.contribution) >= 1;
  const figure = figureFor(env);
  // Judged by the dimensions on offer and not by the rows, since the rows for unassigned amounts
  // and net income are there in either case.
  const isEmpty = result.available_dimensions.length === 0;
  // The row for the rest has three cases. If members were cut off, it counts them: with a
  // `member_count` of 30 and 25 shown it reads "5 others". If none were cut off but the earlier
  // period leaves at least 1 over, the row is named after that period, or its column would not add
  // up to the total. Otherwise there is no such row. The contribution among the figures leaves out
  // the unassigned part, so it differs from the net income in the last row.
  return {
    model: {
      title: reportLabel,
      subtitle: `By ${label.toLowerCase()}, ${fmtDate(from)} to ${fmtDate(to)}`,
      labelHeader: label,
      columns: [
        { label: 'Revenue' },
        { label: 'Gross margin' },
        { label: 'Contribution', highlightNegative: true },
        { label: 'Of revenue', unit: 'percent' },
        ...(before ? [{ label: 'Contribution', sub: compare === 'prior_year' ? 'Year before' : 'Period before' }] : []),
      ],
      rows: [
        ...shown.map((member: Member) => rowOf(member.name, member, member.comparison)),
        ...(members.length > shown.length
          ? [rowOf(`${result.member_count - shown.length} others`, rest, restBefore)]
          : hasOnlyBefore
            ? [rowOf(`Others of the ${compare === 'prior_year' ? 'year' : 'period'} before`, rest, restBefore)]
            : []),
        rowOf(`No ${label.toLowerCase()}`, unassigned, unassigned.comparison),
        { ...rowOf('Net income', totals, before), kind: 'total' },
      ],
      notes: [result.method, 'On the accrual basis. Costs that are shared belong to nobody.'],
      empty: isEmpty ? 'Nothing in the books says yet by what they could be broken down.' : null,
    },
    figures: [
      figure('revenue', 'Revenue', totals.revenue),
      figure(
        'contribution',
        'Contribution of all members',
        centsToNumber(toCents(totals.contribution)! - toCents(unassigned.contribution)!),
      ),
    ],
    warnings: tie_out.ties ? [] : [`${reportLabel}: the figures differ from the income statement.`],
  };
};

/** What isn't listed. Percentages don't add up, so they are worked out anew. */
function sumOfRest(total: MemberFigures, shown: readonly MemberFigures[]): MemberFigures {
  // Subtracts in whole cents, so that no fractions of a cent build up over many members: 100.30
  // less 40.10 and 20.10 is 10030 − 4010 − 2010 = 4010, which is 40.10. The amounts are asserted
  // to be readable; a null from `toCents` is not handled here.
  const rest = (column: 'revenue' | 'gross_margin' | 'contribution') =>
    centsToNumber(shown.reduce((cents, figures) => cents - toCents(figures[column])!, toCents(total[column])!));
  const [revenue, gross_margin, contribution] = [rest('revenue'), rest('gross_margin'), rest('contribution')];
  // One decimal is kept by rounding the thousandths: 1,234 of 10,000 is 0.1234, then 123.4, then
  // 123, which gives 12.3. Without positive revenue there is no meaningful share, hence null and
  // no division by zero.
  const contribution_pct = revenue > 0 ? Math.round((contribution / revenue) * 1000) / 10 : null;
  // Only the four replaced fields describe the rest. Any further field still has the value of the
  // total, so a row that reads more than these four needs it worked out here first.
  return { ...total, revenue, gross_margin, contribution, contribution_pct };
}

const mostFlags = 10;
/**
 * Typed by severity, so a severity added to `RiskFlag` needs a tone here before this compiles.
 */
const flagTones: Record<RiskFlag['severity'], Tone> = { high: 'bad', medium: 'warn', low: null };

/** As the risk tab shows it: what somebody has explained is no news for the board. */
const buildRiskSummary: BuildReport = async (env) => {
  const { companyId, asOf, reportLabel } = env;
  // The window is the default one, as a pack offers no choice of days here.
  const review = await readRisk(companyId, asOf, thresholds.windowDaysDefault);
  // Shares, flags and summary are taken after the dismissals, but `hasData` is later read from the
  // untouched review. A company whose findings were all dismissed thus still gets its table and
  // not the sentence about missing transactions.
  const { concentration, receivables, vendors, flags, summary } = applyDismissals(
    review,
    await getDismissals(companyId),
    false,
  );
  // A row with a percentage and a badge that sets it against its guide. Without a value or without
  // a limit there is nothing to compare, and the badge has no text.
  const share = (label: string, value: number | null, limit: number | null): TableRow => {
    // A value that equals the limit is still within it: at a limit of 25, a share of 25 reads
    // "Within 25%" and 25.1 reads "Above 25%".
    const isAbove = limit !== null && value !== null && value > limit;
    const word = limit === null || value === null ? '' : isAbove ? `Above ${limit}%` : `Within ${limit}%`;
    return {
      kind: 'line',
      label,
      indent: 1,
      unit: 'percent',
      values: [value, word],
      tones: [null, isAbove ? 'bad' : 'good'],
    };
  };
  const figure = figureFor(env);
  const { top1, top5 } = concentration;
  // Values and tones are paired by position, the amount first and the badge second. Of 13 flags,
  // ten become rows and the note says that 3 more stand on the tab, while the heading gives the
  // total of the summary. The urgent findings are likewise counted from the summary, so the cut at
  // ten does not lower them.
  return {
    model: {
      title: reportLabel,
      subtitle: `As of ${fmtDate(asOf)}`,
      labelHeader: 'Risk',
      columns: [{ label: 'Value' }, { label: 'Guide', unit: 'text', badge: true }],
      rows: [
        { kind: 'heading', label: 'Customers, last 12 months' },
        share(top1.customer ? `Largest: ${top1.customer.name}` : 'Largest customer', top1.share, thresholds.top1Pct),
        share('Five largest', top5.share, thresholds.top5Pct),
        { kind: 'heading', label: 'Receivables' },
        { kind: 'line', label: 'Open', indent: 1, values: [receivables.total, null] },
        share('More than 90 days past due', receivables.pct_over_90, thresholds.arOver90WarnPct),
        { kind: 'line', label: 'Expected in 30 days', indent: 1, values: [receivables.expected.next_30, null] },
        { kind: 'heading', label: 'Vendors, last 12 months' },
        share(
          vendors.top1.vendor ? `Largest: ${vendors.top1.vendor.name}` : 'Largest vendor',
          vendors.top1.share,
          thresholds.topVendorPct,
        ),
        { kind: 'heading', label: `To review: ${summary.total}` },
        ...flags.slice(0, mostFlags).map(
          ({ title, amount, severity }): TableRow => ({
            ...{ kind: 'line', label: title, indent: 1 },
            ...{ values: [amount, severity], tones: [null, flagTones[severity]] },
          }),
        ),
      ],
      notes: flags.length > mostFlags ? [`${flags.length - mostFlags} more stand on the risk tab.`] : [],
      empty: review.hasData ? null : 'No transactions recorded yet.',
    },
    figures: [
      figure('top_customer', 'Share of the largest customer', top1.share, 'percent'),
      figure('over_90', 'Receivables more than 90 days past due', receivables.over_90),
      figure('high_flags', 'Urgent findings', summary.high, 'count'),
    ],
    warnings: [],
  };
};

const mostScenarios = 3;

/** Those that were picked, as far as they are still there; else the latest. */
const buildComparisonReport: BuildReport = async (env, { scenario_ids: picked = [] } = {}) => {
  const { companyId, reportLabel } = env;
  const saved = await listScenarios(companyId);
  // Keeps the order of `listScenarios`, not the order of picking, and drops ids that are no longer
  // saved. Only an empty pick falls back to all saved scenarios. If each picked one is gone, the
  // list is empty and the report ends below without a table.
  const wanted = picked.length > 0 ? saved.filter(({ id }) => picked.includes(id)) : saved;
  // The limit holds for picked scenarios too: of five picked, the first three in saved order are
  // compared.
  const ids = wanted.slice(0, mostScenarios).map(({ id }) => id);
  // A model without columns and rows, whose text says why. Both early ends use it, so neither
  // passes on figures.
  const none = (empty: string) => ({
    model: { title: reportLabel, labelHeader: 'Measure', columns: [], rows: [], empty },
    figures: [],
    warnings: [],
  });
  if (ids.length === 0)
    return none('No scenario is saved. Build one on the Scenarios tab of the CFO / Boardroom Center.');
  const comparison = await compareScenarios(companyId, ids);
  // The comparison can't be made without a forecast. Its own message then takes the place of the
  // table, and below this line `base`, `scenarios` and `labels` can be relied on.
  if (comparison.needs_forecast) return none(comparison.message);
  const { base, scenarios } = comparison;
  // One cell per column: the forecast first, then each scenario in the order of the column
  // headers. The unit is added only when given, so that other rows keep the default of the table.
  const line = (label: string, of: (run: RunSummary) => number | null, unit?: 'months'): TableRow => {
    const values = [base, ...scenarios.map(({ result }) => result)].map(of);
    return { kind: 'line', label, values, ...(unit && { unit }) };
  };
  // An effect belongs to the scenario itself and not to its run, so the forecast column has null
  // to keep the cells in line with the headers.
  const impact = (label: string, of: (scenario: (typeof scenarios)[0]) => number): TableRow => {
    return { kind: 'line', label, values: [null, ...scenarios.map(of)] };
  };
  const figure = figureFor(env);
  // Takes for granted that a comparison with a forecast has at least one period.
  const last = comparison.labels.at(-1)!.period_end;
  // The row "Lowest in" is written out because its cells are texts, while `line` takes only
  // numbers. The figures are keyed by the id of the scenario, so two scenarios of the same name
  // stay apart.
  return {
    model: {
      title: reportLabel,
      subtitle: `Cash until ${fmtDate(last)}`,
      labelHeader: 'Measure',
      columns: [
        { label: 'Forecast', highlightNegative: true },
        ...scenarios.map(({ name }) => ({ label: name, highlightNegative: true })),
      ],
      rows: [
        line('Lowest cash', ({ low_point }) => low_point.balance),
        {
          ...{ kind: 'line', label: 'Lowest in', unit: 'text' },
          values: [base, ...scenarios.map(({ result }) => result)].map(({ low_point }) => low_point.label),
        },
        line('Cash at the end', ({ closing_cash }) => closing_cash),
        line('Runway', ({ runway }) => runway.months, 'months'),
        impact('Effect on cash', ({ cash_impact }) => cash_impact),
        impact('Effect on profit', ({ profit_impact }) => profit_impact),
      ],
      notes: [
        'A runway stands only where cash falls.',
        ...comparison.warnings,
        ...scenarios.map(
          ({ name, adjustments }) => `${name}: ${adjustments.map(({ label }) => label).join(', ') || 'no changes'}.`,
        ),
      ],
    },
    figures: scenarios.map(({ id, name, result }) => figure(id, `Lowest cash: ${name}`, result.low_point.balance)),
    warnings: [],
  };
};

/**
 * The words and the tones are looked up by the same status, so a new status needs an entry in
 * both.
 */
const installmentWords = { met: 'Met', short: 'Short', due_soon: 'Due soon', upcoming: 'Upcoming' } as const;
const installmentTones = { met: 'good', short: 'bad', due_soon: 'warn', upcoming: null } as const;

const buildTaxSummary: BuildReport = async (env) => {
  const { companyId, asOf, reportLabel, sources } = env;
  const reserve = await computeTaxReserve(companyId, asOf, sources);
  const subtitle = `As of ${fmtDate(asOf)}`;
  // Where the reserve doesn't apply, its explanation stands in place of the table. No figures are
  // passed on, so no tax of 0 is claimed. The fields used further down are read only after this
  // check.
  if (!reserve.applicable)
    return {
      model: {
        title: reportLabel,
        subtitle,
        labelHeader: 'Measure',
        columns: [],
        rows: [],
        empty: reserve.explanation,
      },
      figures: [],
      warnings: [],
    };
  const figure = figureFor(env);
  // Only instalments have something in the columns "Paid" and "Status". The other rows fill both
  // with null, so that the tone stays on the amount.
  const line = (label: string, amount: number, tone: Tone = null): TableRow => {
    return { kind: 'line', label, indent: 1, values: [amount, null, null], tones: [tone, null, null] };
  };
  // The sign of the gap picks the word and the tone, and the amount is shown without it: −1,200
  // becomes "Missing" with 1,200 in the bad tone, and 0 becomes "To spare" with 0 in the good one.
  // The figure `gap` keeps its sign.
  return {
    model: {
      title: reportLabel,
      subtitle: `${subtitle} · ${reserve.entity_label}`,
      labelHeader: 'Income tax',
      columns: [{ label: 'Amount' }, { label: 'Paid' }, { label: 'Status', unit: 'text', badge: true }],
      rows: [
        { kind: 'heading', label: 'Estimate' },
        line('Profit before tax', reserve.pre_tax_profit),
        line(`Tax to date, at ${reserve.rate.rate}%`, reserve.tax_to_date),
        line('Tax of the whole year', reserve.tax_full_year),
        { kind: 'heading', label: 'Covered' },
        line('Set aside', reserve.reserve_balance),
        line('Paid', reserve.payments_total),
        line(reserve.gap < 0 ? 'Missing' : 'To spare', Math.abs(reserve.gap), reserve.gap < 0 ? 'bad' : 'good'),
        { kind: 'heading', label: 'Instalments' },
        ...reserve.installments.map(
          ({ label, due_date, suggested, paid, status }): TableRow => ({
            ...{ kind: 'line', label: `${label}, due ${fmtDate(due_date)}`, indent: 1 },
            ...{ values: [suggested, paid, installmentWords[status]], tones: [null, null, installmentTones[status]] },
          }),
        ),
      ],
      notes: [reserve.disclaimer, reserve.rate.how],
    },
    figures: [
      figure('tax_to_date', 'Estimated tax to date', reserve.tax_to_date),
      figure('gap', 'Tax reserve less estimate', reserve.gap),
    ],
    warnings: reserve.settings.saved
      ? []
      : [`${reportLabel}: the settings of the tax reserve were never saved, so usual rates are assumed.`],
  };
};

/**
 * `satisfies` checks that each entry is a builder and still keeps the exact keys in the type,
 * which a plain annotation as a record of strings would lose.
 */
export const boardReports = {
  covenant_status: buildStatusReport,
  compliance_certificate: buildComplianceCertificate,
  debt_schedule: buildDebtSchedule,
  profitability_by_dimension: buildDimensionReport,
  risk_summary: buildRiskSummary,
  scenario_comparison: buildComparisonReport,
  tax_reserve_summary: buildTaxSummary,
} as const satisfies Record<string, BuildReport>;
