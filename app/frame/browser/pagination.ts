// What stands below a list that is read page by page: where it stands, and the way to its other pages.
import { html, type TemplateResult } from './draw.ts';
import { formatNumber } from './format.ts';

/** As the server answers it beside the rows of a page. */
export interface Pagination {
  page: number;
  pageSize: number;
  totalCount: number;
  totalPages: number;
}

export function pageControls(
  { page, pageSize, totalCount, totalPages }: Pagination,
  showPage: (page: number) => unknown,
): TemplateResult {
  const first = totalCount === 0 ? 0 : (page - 1) * pageSize + 1;
  const last = Math.min(page * pageSize, totalCount);
  const button = (sign: string, label: string, target: number) =>
    html`<button type="button" class="btn btn-small" title=${label} aria-label=${label}
      ?disabled=${target === page || target < 1 || target > totalPages} @click=${() => showPage(target)}>${sign}</button>`;
  return html`<span role="status">${formatNumber(first, 0)}–${formatNumber(last, 0)} of ${formatNumber(totalCount, 0)}</span>
    ${button('«', 'First page', 1)}${button('‹', 'Page before', page - 1)}${button('›', 'Next page', page + 1)}${button(
      '»',
      'Last page',
      totalPages,
    )}`;
}
