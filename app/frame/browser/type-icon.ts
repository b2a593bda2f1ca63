// The icon that says of what kind a transaction is.
import { html, type TemplateResult } from './draw.ts';
import { type IconName, icon } from './icons.ts';

const typeIcons: readonly [RegExp, IconName][] = [
  [/void/i, 'void'],
  [/transfer/i, 'transfer'],
  [/deposit|receipt|customer payment/i, 'deposit'],
  [/invoice/i, 'invoice'],
  [/estimate/i, 'estimate'],
  [/bill|purchase/i, 'bill'],
  [/payroll|paycheck/i, 'people'],
  [/payment|check|expense|charge|withdrawal/i, 'payment'],
  [/credit|refund/i, 'refund'],
  [/journal|adjust|opening/i, 'journal'],
];

/** The icon that grids put beside a transaction's type; users may hide it. */
export function typeIcon(type: string | null | undefined): TemplateResult {
  const name = typeIcons.find(([pattern]) => pattern.test(type ?? ''))?.[1] ?? 'journal';
  return html`<span class="reg-type-icon">${icon(name)}</span>`;
}
