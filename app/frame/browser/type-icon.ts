// Small line icons for the kinds of transactions.
import { html, svg, type TemplateResult } from './draw.ts';

const typeIconRules: readonly [RegExp, string][] = [
  [/void/i, 'void'],
  [/transfer/i, 'transfer'],
  [/deposit|receipt/i, 'deposit'],
  [/invoice|estimate/i, 'document'],
  [/bill|purchase/i, 'bill'],
  [/payroll|paycheck/i, 'person'],
  [/payment|check|expense|charge|withdrawal/i, 'payment'],
  [/credit|refund/i, 'refund'],
  [/journal|adjust|opening/i, 'journal'],
];

const iconPaths: Record<string, string> = {
  void: 'M5 5l14 14M21 12a9 9 0 1 1-18 0 9 9 0 0 1 18 0z',
  transfer: 'M4 8h14l-4-4M20 16H6l4 4',
  deposit: 'M12 4v11M7 10l5 5 5-5M4 20h16',
  document: 'M6 3h9l4 4v14H6zM9 12h7M9 16h7',
  bill: 'M5 3v18l3-2 3 2 3-2 3 2 2-2V3zM9 8h6M9 12h6',
  person: 'M12 12a4 4 0 1 0 0-8 4 4 0 0 0 0 8zM4 21a8 8 0 0 1 16 0',
  payment: 'M12 15V4M7 9l5-5 5 5M4 20h16',
  refund: 'M4 10h11a5 5 0 0 1 0 10H9M8 6l-4 4 4 4',
  journal: 'M5 4h14v16H5zM9 4v16M12 9h4M12 13h4',
  other: 'M12 12h.01M6 12h.01M18 12h.01',
};

/** The small line icon that grids put beside a transaction's type. */
export function typeIcon(type: string | null | undefined): TemplateResult {
  const icon = typeIconRules.find(([pattern]) => pattern.test(type ?? ''))?.[1] ?? 'other';
  return html`<svg class="reg-type-icon" viewBox="0 0 24 24" width="14" height="14" fill="none" stroke="currentColor"
    stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${svg`<path d=${iconPaths[icon]!}></path>`}</svg>`;
}
