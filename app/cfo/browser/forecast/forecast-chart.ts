// The cash at the end of each period as a line, with zero and the floor that it should stay above.
import { html, nothing, svg, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { ForecastPeriod, ForecastRun } from '../../common/forecast/forecast.ts';
import { valueAxis } from '../center/value-axis.ts';

/**
 * Units of the drawing, not pixels: without a fixed aspect ratio it is stretched to the space it
 * gets.
 */
const [width, height] = [1000, 180];

/**
 * Needs at least one period, because the line starts from the first one's opening balance.
 */
export function cffChart(periods: readonly ForecastPeriod[], { forecast }: ForecastRun['meta']): TemplateResult {
  const floorCents = toCents(forecast.negative_floor);
  // In whole currency units like the balances. null means that no floor is set, which differs from
  // a floor of 0.
  const floor = floorCents === null ? null : floorCents / 100;
  const opening = periods[0]!.opening_balance;
  // The opening balance comes first, so 4 periods give 5 points.
  const balances = [opening, ...periods.map(({ projected_closing }) => projected_closing)];
  const { low, high, y, scale, lines } = valueAxis(balances, { width, height });
  // Spreads the points over the full width: 5 balances lie at 0, 250, 500, 750 and 1000.
  const x = (index: number) => (index * width) / (balances.length - 1);
  const path = `M${balances.map((balance, index) => `${x(index).toFixed(1)} ${y(balance).toFixed(1)}`).join('L')}`;
  const label = `Cash at the end of each period: ${periods.map((each) => `${each.label} ${formatCurrency(each.projected_closing)}`).join('; ')}`;
  // The axis is made from the balances alone, so the floor may lie outside it and is then left
  // out.
  const isInSight = floor !== null && low <= floor && floor <= high;
  return html`<div class="cff-chart">${scale}
    <svg viewBox=${`0 0 ${width} ${height}`} preserveAspectRatio="none" role="img" aria-label=${label}>
      ${lines}
      ${isInSight ? svg`<line class="cff-floor" x2=${width} y1=${y(floor)} y2=${y(floor)}></line>` : nothing}
      ${svg`<path class="trend-ground" d="${path}L${width} ${y(0)}L0 ${y(0)}z"></path><path class="trend-line" d=${path}></path>`}
    </svg></div>`;
}
