/*
 * Turns the stored status of a loan into a coloured label, for both the list of loans and the
 * detail modal.
 */
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import type { ListedLoan } from '../../common/loans.ts';

const statuses: Record<string, [text: string, className: string]> = {
  active: ['Active', 'paid'],
  paid_off: ['Paid Off', 'void'],
  defaulted: ['Defaulted', 'refused'],
  inactive: ['Inactive', 'void'],
};

export function loanStatus({ status }: Pick<ListedLoan, 'status'>): TemplateResult {
  // An unknown status is shown as its raw text in the neutral style, so a new one does not break
  // the page.
  const [text, className] = statuses[status] ?? [status, 'void'];
  return html`<span class="status status-${className}">${text}</span>`;
}
