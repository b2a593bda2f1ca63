// The cash at the end of each period as a line, with zero and the floor that it should stay above.
import { html, nothing, svg, type TemplateResult } from '../../../frame/browser/draw.ts';
import { shortAmount } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { ForecastPeriod, ForecastRun } from '../../common/forecast/forecast.ts';

const [width, height, top, bottom] = [1000, 180, 10, 170];
const steps = [
  { from: 1_000_000, unit: 'M', decimals: 1 },
  { from: 10_000, unit: 'K', decimals: 0 },
] as const;

export function cffChart(periods: readonly ForecastPeriod[], { forecast }: ForecastRun['meta']): TemplateResult {
  const floorCents = toCents(forecast.negative_floor);
  const floor = floorCents === null ? null : floorCents / 100;
  const opening = periods[0]!.opening_balance;
  const balances = [opening, ...periods.map(({ projected_closing }) => projected_closing)];
  const lines = gridLines(Math.min(0, ...balances), Math.max(0, ...balances));
  const [low, high] = [lines[0]!, lines.at(-1)!];
  const x = (index: number) => (index * width) / (balances.length - 1);
  const y = (amount: number) => top + ((high - amount) / (high - low)) * (bottom - top);
  const path = `M${balances.map((balance, index) => `${x(index).toFixed(1)} ${y(balance).toFixed(1)}`).join('L')}`;
  const label = `Cash at the end of each period: ${periods.map((each) => `${each.label} ${formatCurrency(each.projected_closing)}`).join('; ')}`;
  const isInSight = floor !== null && low <= floor && floor <= high;
  return html`<div class="cff-chart"><div class="cff-scale" aria-hidden="true">${lines.map(
    (amount) => html`<span style=${`top: ${y(amount)}px`}>${shortAmount(amount, steps)}</span>`,
  )}</div>
    <svg viewBox=${`0 0 ${width} ${height}`} preserveAspectRatio="none" role="img" aria-label=${label}>
      ${lines.map((amount) => svg`<line class=${amount === 0 ? 'cff-zero' : 'cff-grid'} x2=${width} y1=${y(amount)} y2=${y(amount)}></line>`)}
      ${isInSight ? svg`<line class="cff-floor" x2=${width} y1=${y(floor)} y2=${y(floor)}></line>` : nothing}
      ${svg`<path class="trend-ground" d="${path}L${width} ${y(0)}L0 ${y(0)}z"></path><path class="trend-line" d=${path}></path>`}
    </svg></div>`;
}

/** Round amounts around all balances, zero among them. */
function gridLines(low: number, high: number): number[] {
  const range = high - low || 1;
  const size = 10 ** Math.floor(Math.log10(range / 3));
  const step = [1, 2, 5, 10].map((factor) => factor * size).find((each) => range / each <= 4)!;
  const [first, last] = [Math.floor(low / step), Math.max(Math.ceil(high / step), Math.floor(low / step) + 1)];
  return Array.from({ length: last - first + 1 }, (_, index) => (first + index) * step);
}
