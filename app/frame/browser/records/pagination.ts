// What stands below a list that is read page by page: where it stands, and the way to its other pages.
import type { Pagination } from '../../common/pagination.ts';
import { html, type TemplateResult } from '../draw.ts';
import { formatNumber } from '../format.ts';
import { type IconName, icon } from '../icons.ts';

export function pageControls(
  { page, pageSize, totalCount, totalPages }: Pagination,
  showPage: (page: number) => unknown,
): TemplateResult {
  const first = totalCount === 0 ? 0 : (page - 1) * pageSize + 1;
  const last = Math.min(page * pageSize, totalCount);
  const button = (sign: IconName, label: string, target: number) =>
    html`<button type="button" class="row-button" title=${label} aria-label=${label}
      ?disabled=${target === page || target < 1 || target > totalPages} @click=${() => showPage(target)}>${icon(sign)}</button>`;
  const count = html`<span role="status">${formatNumber(first, 0)}–${formatNumber(last, 0)} of ${formatNumber(totalCount, 0)}</span>`;
  if (totalPages <= 1) return count;
  return html`${count}
    <nav class="pager" aria-label="Pages">${button('first', 'First page', 1)}${button('left', 'Page before', page - 1)}${button(
      'right',
      'Next page',
      page + 1,
    )}${button('last', 'Last page', totalPages)}</nav>`;
}
