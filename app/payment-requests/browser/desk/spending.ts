// What money is asked for, by category.
import { draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { RequestPage } from '../../common/requests.ts';

/**
 * Given out by rank, largest sum first, and used again from the start after the tenth: rank 10
 * gets the colour of rank 0.
 */
const colors = [
  '#2563eb',
  '#16a34a',
  '#ea580c',
  '#9333ea',
  '#0891b2',
  '#dc2626',
  '#ca8a04',
  '#db2777',
  '#4b5563',
  '#65a30d',
];

/** Stays as it was where the requests can't be read. */
export async function loadTamrixCategoryChart(): Promise<void> {
  const chart = document.getElementById('tamrixCategoryChart');
  if (!chart) return;
  // The sums cover what this one answer holds, which is requested with a limit of 200 and for
  // every status.
  const reading = request<RequestPage>('GET', '/api/tamrix/requests?limit=200&status=all');
  const answer = await latest(chart, reading).catch((error) => {
    console.warn('Spending could not be read:', error);
    return undefined;
  });
  if (!answer) return;
  if (answer.requests.length === 0) {
    draw(chart, html`<p>Nothing has been asked for yet.</p>`);
    return;
  }
  const sums = new Map<string, number>();
  for (const { category, amount } of answer.requests) {
    const name = category || 'Uncategorized';
    // Adding whole cents avoids the rounding drift of decimal fractions. An amount that toCents
    // can't turn into cents counts as 0, yet its category still gets a row.
    sums.set(name, (sums.get(name) ?? 0) + (toCents(amount) ?? 0));
  }
  const total = sums.values().reduce((sum, cents) => sum + cents, 0);
  const ranked = [...sums].sort(([, a], [, b]) => b - a);
  draw(
    chart,
    ranked.map(([name, cents], rank) => {
      // The check for 0 prevents 0 / 0, which would put NaN into the width. With sums of 7500 and
      // 2500 cents the shares are 75 and 25, shown as 75.0% and 25.0%.
      const share = total === 0 ? 0 : (cents / total) * 100;
      const look = `--share-color: ${colors[rank % colors.length]}; width: ${share}%`;
      return html`<div><p><span>${name}</span><span class="amount">${formatMoney(cents)}</span>
        <small class="text-muted">${share.toFixed(1)}%</small></p><i style=${look}></i></div>`;
    }),
  );
}
