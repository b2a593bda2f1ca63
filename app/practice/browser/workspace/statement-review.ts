// The open company's income beside that of the year before, and its ratios.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatPercent } from '../../../frame/browser/format.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import type { ReviewedItem, StatementReview } from '../../common/workspace.ts';
import { loadReview } from './section-loading.ts';

/**
 * Hands loadReview what is particular to this section: its element, its texts, its address and how
 * to draw the answer. The figures come from the server for both years at once, so the comparison
 * needs no second request.
 */
export const loadStatementReview = (): Promise<void> =>
  loadReview<StatementReview>({
    id: 'statement-review',
    withoutCompany: 'Please select a company to review financial statements',
    path: (companyId) => `/api/accountant/statement-review?companyId=${companyId}`,
    failure: 'Error loading statement review',
    // Draws from the answer alone and keeps nothing between loads. The ratio cards come first and
    // are drawn even when there are no sections to tabulate. The exact dates of both periods
    // appear as tooltips on the column headings.
    draw: ({
      periods: { current, prior },
      sections,
      ratios,
    }) => html`<h2 class="card-title">This year beside the last one</h2>
      <div class="practice-cards">${ratios.map((ratio) => renderRatioCard(ratio.name, ratio.value, ratio.benchmark, ratio.description))}</div>
      ${
        sections.length > 0
          ? html`<div class="table-wrap"><table class="table">
              <thead><tr><th>Account</th><th class="col-amount amount" title="${formatDateDisplay(current.from)} – ${formatDateDisplay(current.to)}">This year</th>
                <th class="col-amount amount roomy" title="${formatDateDisplay(prior.from)} – ${formatDateDisplay(prior.to)}">Last year</th>
                <th class="col-amount amount">Change</th><th class="col-quantity amount roomy">%</th></tr></thead>
              <tbody>${sections.map((section) => renderIncomeStatementSection(section.title, section.current, section.prior))}</tbody></table></div>`
          : html`<p>There is no income and no expense in either year.</p>`
      }`,
  });

/**
 * Turns whatever the server sent into a finite number, so that no NaN reaches the sums or the
 * cells. The text '12.50' gives 12.5, while null, undefined, an empty text, 'abc' and Infinity all
 * give 0.
 */
const numberOf = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0);

/**
 * Pairs the two years by position, not by account: row 3 of this year is set beside row 3 of last
 * year. Both lists must therefore name the same accounts in the same order. A missing counterpart
 * counts as 0.
 */
export function renderIncomeStatementSection(
  title: string,
  currentItems: readonly ReviewedItem[] = [],
  priorItems: readonly ReviewedItem[] = [],
): TemplateResult[] {
  // Without items for this year, the heading is left out too.
  if (currentItems.length === 0) return [];
  const rows = currentItems.map((item, index) => {
    const [current, prior] = [numberOf(item.balance), numberOf(priorItems[index]?.balance)];
    // Rounded to cents, as subtracting decimals leaves a remainder: 0.3 - 0.1 gives
    // 0.19999999999999998, which becomes 0.2 here. With 1250 against 1000 the change is 250 and
    // the percentage 25. A prior of 0 shows 0 percent, since dividing by it would give no finite
    // number.
    const change = Math.round((current - prior) * 100) / 100;
    const colour = change >= 0 ? 'text-success' : 'text-danger';
    return html`<tr><td class="clip fills indented" title=${item.account_name}>${item.account_name}</td>${amountCell(current)}
      ${amountCell(prior, 'roomy')}${amountCell(change, colour)}
      <td class="amount roomy ${colour}">${formatPercent(prior === 0 ? 0 : (change / prior) * 100, 1)}</td></tr>`;
  });
  // The heading spans five columns, as many as the table in loadStatementReview has. Adding a
  // column there means changing the number here.
  return [html`<tr><th colspan="5" scope="rowgroup">${title}</th></tr>`, ...rows];
}

/**
 * Compares the ratio with its benchmark, and equality counts as reached: 1.2 against 1.2 shows
 * Good, 1.19 shows Review.
 */
export function renderRatioCard(name: string, value: unknown, benchmark: unknown, description: string): TemplateResult {
  const [actual, usual] = [numberOf(value), numberOf(benchmark)];
  // The unit hangs on a percent sign in the name. Nothing is multiplied, so such a ratio must
  // arrive as 12.5, not 0.125, to read 12.50%.
  const unit = name.includes('%') ? '%' : '';
  return html`<article class="card" aria-label=${name}><div class="toolbar"><h3 class="card-title">${name}</h3><span class="spacer"></span>
      ${
        actual >= usual
          ? html`<span class="status status-paid">Good</span>`
          : html`<span class="status status-soon">Review</span>`
      }</div>
    <strong class="ratio">${actual.toFixed(2)}${unit}</strong>
    <p class="text-muted">${description}<br>Benchmark: ${usual}${unit}</p></article>`;
}
