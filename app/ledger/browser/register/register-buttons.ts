// The small buttons at the end of the rows that are typed in.
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';

const icons: Record<string, IconName> = {
  save: 'done',
  cancel: 'close',
  advanced: 'more',
  split: 'split',
  'remove-split': 'close',
};

/** With the id of an entry the button belongs to the row that edits it. */
export function rowButton(action: string, title: string, transactionId?: number): TemplateResult {
  const marker = transactionId ? `excel-edit-${action}-btn` : `register-${action}-btn`;
  return html`<button type="button" class="row-button excel-register-action-btn ${marker}" data-action=${action}
    data-txn-id=${transactionId ?? nothing} title=${title} aria-label=${title}>${icon(icons[action]!)}</button>`;
}
