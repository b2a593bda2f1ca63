// The cash of several scenarios at the end of each period, as lines or as a table.
import { html, nothing, svg, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import type { RunPeriod, RunSummary } from '../../common/scenarios/scenarios.ts';
import { valueAxis } from '../center/value-axis.ts';

/**
 * Values are matched to the periods by index alone, so both must have the same length and order.
 * The `period_index` inside `low` counts the same way and decides which table row is marked.
 */
export interface CashSeries {
  name: string;
  className: string;
  values: readonly number[];
  low: RunSummary['low_point'];
}

type Periods = readonly Pick<RunPeriod, 'label' | 'period_start'>[];

/**
 * These are viewBox units, not pixels: the drawing is stretched to whatever box the page gives it.
 */
const [width, height] = [1000, 200];

export const signedAmount = (amount: number): string => `${amount > 0 ? '+' : ''}${formatCurrency(amount)}`;

export function seriesChart(periods: Periods, series: readonly CashSeries[]): TemplateResult {
  // One axis is built from the values of all series together, so the lines share a scale and can
  // be compared by height.
  const { y, scale, lines } = valueAxis(
    series.flatMap(({ values }) => values),
    { width, height },
  );
  // The first period sits at the left edge and the last at the right: five periods fall at 0, 250,
  // 500, 750 and 1000. A single period would divide by zero, so it is put in the middle.
  const x = (index: number) => (periods.length === 1 ? width / 2 : (index * width) / (periods.length - 1));
  const path = (each: CashSeries) =>
    `M${each.values.map((value, index) => `${x(index).toFixed(1)} ${y(value).toFixed(1)}`).join('L')}`;
  const label = series
    .map(({ name, low }) => `${name}: lowest ${formatCurrency(low.balance)} in ${low.label}`)
    .join('; ');
  return html`<p class="series-legend">${series.map(({ name, className }) => html`<span class=${className}><i></i>${name}</span>`)}</p>
    <div class="series-chart">${scale}
    <svg viewBox=${`0 0 ${width} ${height}`} preserveAspectRatio="none" role="img" aria-label="Cash at the end of each period. ${label}">
      ${lines}
      ${series.map((each) => svg`<path class=${each.className} d=${path(each)}></path>`)}
    </svg></div>`;
}

export function seriesTable(periods: Periods, series: readonly CashSeries[]): TemplateResult {
  // The extra column needs exactly two series and shows the second minus the first, so callers
  // decide its sign by their order. The difference is rounded to cents because floating point
  // leaves residue: 0.3 - 0.1 would otherwise give 0.19999999999999998.
  const isPair = series.length === 2;
  const cell = (value: number, className = '') => amountCell(value, `${value < 0 ? 'text-danger' : ''} ${className}`);
  return html`<table class="report-table"><thead><tr><th>Week</th><th class="roomy">From</th>${series.map(({ name }) => html`<th class="amount">${name}</th>`)}
      ${isPair ? html`<th class="amount roomy">Difference</th>` : nothing}</tr></thead>
    <tbody>${periods.map(({ label, period_start }, index) => {
      const isLowest = series.some(({ low }) => low.period_index === index);
      return html`<tr class=${isLowest ? 'is-lowest' : ''}><td>${label}${isLowest ? ' · low point' : ''}</td><td class="roomy">${formatDateDisplay(period_start)}</td>
        ${series.map(({ values }) => cell(values[index]!))}
        ${isPair ? cell(Math.round((series[1]!.values[index]! - series[0]!.values[index]!) * 100) / 100, 'roomy') : nothing}</tr>`;
    })}</tbody></table>`;
}

/** By colour and word: better or worse than without the change. */
export function deltaSpan(value: number | null, isRiseGood: boolean, write: (value: number) => string): TemplateResult {
  // A null and anything under half a cent count as no change, so rounding residue never gets an
  // arrow. `write` receives the signed value; a caller that doesn't want a minus beside the arrow
  // must drop it there.
  if (value === null || Math.abs(value) < 0.005) return html`<span class="text-muted">no change</span>`;
  // The comparison with zero is evaluated first. A value of -200 is worse when a rise is good
  // (false against true), and better when a rise is bad (false against false).
  const isGood = value > 0 === isRiseGood;
  return html`<span class=${isGood ? 'text-success' : 'text-danger'}><span aria-hidden="true">${value > 0 ? '▲' : '▼'}</span>
    ${write(value)} <span class="visually-hidden">(${isGood ? 'better' : 'worse'})</span></span>`;
}
