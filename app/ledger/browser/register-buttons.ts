// The small buttons at the end of the register's rows.
import { html, nothing, svg, type TemplateResult } from '../../frame/browser/draw.ts';

/** Signs that not every font has. */
const drawings: Record<string, string> = {
  copy: 'M9 9h11v11H9zM6 15H4V4h11v2',
  split: 'M4 12h6M10 12c4 0 3-6 9-6M10 12c4 0 3 6 9 6M16 3l3 3-3 3M16 15l3 3-3 3',
};

const signs: Record<string, string> = {
  save: '✓',
  cancel: '✕',
  advanced: '⋯',
  edit: '✎',
  delete: '✕',
  'remove-split': '✕',
};

interface ButtonOptions {
  classes?: string;
  /** Instead of the action's own. */
  sign?: string;
  /** The entry that the button's row edits. */
  transactionId?: number;
  /** False leaves it out of the Tab order. */
  isTabStop?: boolean;
}

export function rowButton(
  action: string,
  title: string,
  { classes = '', sign = signs[action], transactionId, isTabStop = true }: ButtonOptions = {},
): TemplateResult {
  return html`<button type="button" class="excel-register-action-btn ${classes}" data-action=${action}
    data-txn-id=${transactionId ?? nothing} tabindex=${isTabStop ? nothing : -1} title=${title} aria-label=${title}
    >${sign ?? drawing(drawings[action]!)}</button>`;
}

function drawing(path: string): TemplateResult {
  return html`<svg viewBox="0 0 24 24" width="14" height="14" fill="none" stroke="currentColor" stroke-width="2"
    aria-hidden="true">${svg`<path d=${path}></path>`}</svg>`;
}
