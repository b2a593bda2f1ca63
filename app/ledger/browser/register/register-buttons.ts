// The small buttons at the end of the rows that are typed in.
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';

/** No font is sure to have a sign for splitting. */
const splitSign = html`<svg viewBox="0 0 24 24" width="14" height="14" fill="none" stroke="currentColor" stroke-width="2"
  aria-hidden="true"><path d="M4 12h6M10 12c4 0 3-6 9-6M10 12c4 0 3 6 9 6M16 3l3 3-3 3M16 15l3 3-3 3"></path></svg>`;

const signs: Record<string, string | TemplateResult> = {
  save: '✓',
  cancel: '✕',
  advanced: '⋯',
  split: splitSign,
  'remove-split': '✕',
};

/** With the id of an entry the button belongs to the row that edits it. */
export function rowButton(action: string, title: string, transactionId?: number): TemplateResult {
  const marker = transactionId ? `excel-edit-${action}-btn` : `register-${action}-btn`;
  return html`<button type="button" class="row-button excel-register-action-btn ${marker}" data-action=${action}
    data-txn-id=${transactionId ?? nothing} title=${title} aria-label=${title}>${signs[action]}</button>`;
}
