// The two drawings of the dashboard: how cash went, and what came in and went out each month.

import { html, svg, type TemplateResult } from '../../frame/browser/draw.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { CMP_MONTH_ABBR } from '../common/comparison-periods.ts';
import type { Dashboard } from '../common/dashboard.ts';

const money = (amount: number) => formatMoney(toCents(amount) ?? 0);

const [trendWidth, trendHeight] = [560, 76];

export function trendTemplate(history: Dashboard['cashHistory']): TemplateResult {
  const balances = history.map(({ balance }) => balance);
  const [lowest, highest] = [Math.min(...balances), Math.max(...balances)];
  const points = balances.map((balance, index) => {
    const x = (index * trendWidth) / (balances.length - 1);
    // A balance that never moved is a line in the middle.
    const y =
      highest === lowest ? trendHeight / 2 : 4 + ((highest - balance) / (highest - lowest)) * (trendHeight - 16);
    return `${x.toFixed(1)} ${y.toFixed(1)}`;
  });
  const line = `M${points.join('L')}`;
  const label = `Cash over the last ${history.length - 1} weeks, between ${money(lowest)} and ${money(highest)}`;
  return html`<svg class="trend" viewBox="0 -4 560 80" preserveAspectRatio="none" role="img" aria-label=${label}>
    ${svg`<path class="trend-ground" d="${line}L${trendWidth} ${trendHeight}L0 ${trendHeight}z"></path>
      <path class="trend-line" d=${line}></path>`}</svg>`;
}

const barsHeight = 120;

/** As high as its tile has room, which its names would not survive inside the drawing. */
export function barsTemplate(months: Dashboard['months']): TemplateResult {
  const most = Math.max(1, ...months.flatMap(({ revenue, expenses }) => [revenue, expenses]));
  const nameOf = (month: string) => CMP_MONTH_ABBR[Number(month.slice(5, 7)) - 1]!;
  const bar = (className: string, x: number, amount: number, title: string) => {
    const height = Math.max(0, (amount / most) * barsHeight);
    return svg`<rect class=${className} x=${x} y=${barsHeight - height} width="15" height=${height}><title>${title}</title></rect>`;
  };
  return html`<svg viewBox="0 0 ${months.length * 50} ${barsHeight}" preserveAspectRatio="none" role="img"
      aria-label="Revenue and spending of the last months">${months.map(({ month, revenue, expenses }, index) => {
        const [name, x] = [nameOf(month), 9 + index * 50];
        return svg`${bar('bar-in', x, revenue, `${name}: ${money(revenue)} came in`)}
          ${bar('bar-out', x + 17, expenses, `${name}: ${money(expenses)} went out`)}`;
      })}</svg>
    <div class="bar-names">${months.map(({ month }) => html`<span>${nameOf(month)}</span>`)}</div>`;
}
