// What becomes of the cash with the changes of a scenario, and of several scenarios side by side.
import { type Content, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { type DraftChange, missingDetail } from '../../common/scenarios/draft.ts';
import type {
  ComparedScenario,
  RunSummary,
  ScenarioComparison,
  ScenarioRun,
} from '../../common/scenarios/scenarios.ts';
import { detailedFigure } from '../center/tab-parts.ts';
import { type CashSeries, deltaSpan, seriesChart, seriesTable, signedAmount } from './cash-series.ts';

/** The service may rename a change, so that it is found by its place among those that counted. */
export function effectTemplate(
  change: DraftChange,
  changes: readonly DraftChange[],
  run: ScenarioRun | null,
): TemplateResult {
  // An incomplete change gets no figures, even if an earlier run still has some for it; the reader
  // is told what to add instead.
  const missing = missingDetail(change);
  if (missing) return html`Add ${missing} to include this change.`;
  // Incomplete changes are skipped in the count. With A complete, B incomplete and C complete, C
  // has place 1 and reads `adjustments[1]`. The search is by identity, so `change` must be the
  // very object held in `changes`.
  const place = changes.filter((each) => missingDetail(each) === null).indexOf(change);
  // The id is tried first and the place serves only as a fallback. With no run, or no adjustment
  // at that place, the effect is undefined and the text says that it is still being calculated.
  const effect = run?.adjustments.find(({ id }) => id === change.id) ?? run?.adjustments[place];
  if (!effect) return html`Calculating…`;
  return html`<strong>Cash ${signedAmount(effect.net_cash)}</strong> · <strong>Profit ${signedAmount(effect.profit_impact)}</strong>
    ${effect.details.map((detail) => html`<br>${detail}`)}
    ${effect.warnings.map((warning) => html`<br><span class="text-warning">⚠ ${warning}</span>`)}`;
}

const lowPointText = ({ low_point: { label, period_start } }: RunSummary) =>
  `${label}, from ${formatDateDisplay(period_start)}`;

/**
 * Null months is a result of its own, not a missing one: the cash isn't shrinking, so there is no
 * end to count towards.
 */
const runwayText = ({ runway: { months } }: RunSummary) =>
  months === null ? 'Not burning cash' : `${months.toFixed(1)} months`;

/**
 * Two figures can be subtracted: 6.5 months against 4 gives a rise of 2.5, marked as better. If
 * only one side has a figure there is no difference to show, so the runway without the changes is
 * written out instead.
 */
function runwayDelta({ runway }: RunSummary, { runway: base }: RunSummary): Content {
  if (runway.months !== null && base.months !== null)
    return deltaSpan(runway.months - base.months, true, (value) => `${Math.abs(value).toFixed(1)} months`);
  // Two equal figures were already handled above, so equality here means that both are null.
  return runway.months === base.months
    ? deltaSpan(null, true, String)
    : `without the changes: ${runwayText({ runway: base } as RunSummary)}`;
}

/**
 * The sign is dropped because `deltaSpan` already shows the direction by its arrow.
 */
const amountDelta = (value: number) => deltaSpan(value, true, (each) => formatCurrency(Math.abs(each)));

export function resultsTemplate(run: ScenarioRun, showsTable: boolean, switchView: () => void): TemplateResult {
  const { base, result, periods, profit_impact: profit, warnings } = run;
  // The order matters: `seriesTable` subtracts the first series from the second, so its difference
  // is what the changes add or take away. Both sets of values come from the same periods and
  // therefore line up by index.
  const series: CashSeries[] = [
    {
      ...{ name: 'Without the changes', className: 'series-base', low: base.low_point },
      values: periods.map(({ base_closing }) => base_closing),
    },
    {
      ...{ name: 'With the changes', className: 'series-0', low: result.low_point },
      values: periods.map(({ scenario_closing }) => scenario_closing),
    },
  ];
  const negative = result.first_negative;
  // The lowest balance is also set against the one without the changes: 2,000 against 5,000 is a
  // fall of 3,000 and shown as worse. The two low points may lie in different periods.
  const lowest = result.low_point.balance;
  return html`<dl class="figures">
      ${detailedFigure(
        'Lowest cash',
        leadingAmount(lowest),
        html`${lowPointText(result)}<br>${amountDelta(lowest - base.low_point.balance)}`,
        { className: lowest < 0 ? 'text-danger' : '' },
      )}
      ${detailedFigure('Runway', runwayText(result), runwayDelta(result, base))}
      ${detailedFigure(`Profit over ${run.scenario.horizon_weeks} weeks`, signedAmount(profit), amountDelta(profit))}
    </dl>
    ${negative ? html`<p class="message message-error">Cash runs out in ${negative.label}, from ${formatDateDisplay(negative.period_start)}.</p>` : nothing}
    ${warnings.map((warning) => html`<p class="message message-warning">${warning}</p>`)}
    ${cashTemplate(periods, series, showsTable, switchView)}`;
}

/**
 * Used for a single run and for the comparison alike. It keeps no state: `switchView` has to flip
 * the flag and draw again, and `showsTable` then arrives with its new value.
 */
function cashTemplate(
  periods: Parameters<typeof seriesChart>[0],
  series: readonly CashSeries[],
  showsTable: boolean,
  switchView: () => void,
): TemplateResult {
  return html`<div class="toolbar"><h3 class="section-title">Cash at the end of each period</h3><span class="spacer"></span>
      <button type="button" class="btn btn-quiet btn-small" id="cfsTable" @click=${switchView}>${showsTable ? 'Show as chart' : 'Show as table'}</button></div>
    ${showsTable ? html`<div class="table-container">${seriesTable(periods, series)}</div>` : seriesChart(periods, series)}`;
}

export interface ComparisonActions {
  back(): void;
  switchView(): void;
}

/** Each scenario keeps the colour that it has in the list. */
export function comparisonTemplate(
  comparison: ScenarioComparison,
  slots: ReadonlyMap<number, number>,
  showsTable: boolean,
  { back, switchView }: ComparisonActions,
): TemplateResult {
  // Everything shown comes from this one answer except the colours, which come from the ticked
  // slots.
  const { scenarios, base, labels, base_series, same_base, warnings } = comparison;
  // The slot number picks the CSS class. A scenario that no longer has a slot falls back to the
  // first colour.
  const colour = ({ id }: ComparedScenario) => `series-${slots.get(id) ?? 0}`;
  const all: CashSeries[] = scenarios.map((each) => ({
    ...{ name: each.name, className: colour(each), values: each.series, low: each.result.low_point },
  }));
  // A line without changes makes sense only if all scenarios start from the same forecast. It goes
  // in front, so with one scenario the table's difference is that scenario minus the base.
  if (same_base)
    all.unshift({ name: 'Without changes', className: 'series-base', values: base_series, low: base.low_point });
  // Horizons may differ: only the weeks that all of them cover can be compared.
  const periods = labels.slice(0, Math.min(...all.map(({ values }) => values.length)));
  // Series of 13 and 26 weeks are both cut to 13, so each index has a value in each series. The
  // low points are not cut: one at index 20 marks no table row, yet the chart's label still names
  // it.
  const series = all.map((each) => ({ ...each, values: each.values.slice(0, periods.length) }));
  // The line without changes and the scenarios share this row. The former passes null for profit
  // and no notes. Runway and closing cash come from each scenario's own full horizon, not from the
  // shortened series.
  const row = (
    name: string,
    className: string,
    result: RunSummary,
    profit: number | null,
    notes: readonly string[],
  ) => html`<tr>
      <td><span class="series-name ${className}"><i></i>${name}</span>${notes.map((note) => html`<br><small class="text-warning">⚠ ${note}</small>`)}</td>
      ${amountCell(result.low_point.balance, result.low_point.balance < 0 ? 'text-danger' : '')}<td>${result.low_point.label}</td>
      ${amountCell(result.closing_cash, 'roomy')}<td class="amount roomy">${runwayText(result)}</td>${amountCell(profit)}</tr>`;
  return html`<div class="toolbar"><button type="button" class="btn btn-quiet" id="cfsBack" @click=${back}>${icon('back')}Back</button>
      <h3 class="section-title">Side by side</h3></div>
    ${warnings.map((warning) => html`<p class="message message-warning">${warning}</p>`)}
    <div class="table-container"><table class="report-table"><thead><tr><th>Scenario</th><th class="amount">Lowest cash</th><th>In</th><th class="amount roomy">Cash at the end</th>
      <th class="amount roomy">Runway</th><th class="amount">Profit</th></tr></thead><tbody>
      ${same_base ? row('Without changes', 'series-base', base, null, []) : nothing}
      ${scenarios.map((each) => row(each.name, colour(each), each.result, each.profit_impact, each.warnings))}</tbody></table></div>
    ${cashTemplate(periods, series, showsTable, switchView)}`;
}
