// Amounts as the screens show them. The currency sign stands at leading figures and totals, not in rows.
import { formatMoney, toCents } from '../common/money.ts';
import { type Content, html, nothing, type TemplateResult } from './draw.ts';

type Amount = number | string | null | undefined;

/** One of the `figures` at the top of a view: `figure('Overdue', leadingAmount(overdue), 'text-danger')`. */
export function figure(label: Content, value: Content, className = ''): TemplateResult {
  return html`<div class=${className || nothing}><dt>${label}</dt><dd>${value}</dd></div>`;
}

/** '$1,234.50' with smaller cents. */
export function leadingAmount(amount: Amount): TemplateResult {
  const text = formatMoney(toCents(amount) ?? 0);
  return html`${text.slice(0, -3)}<span class="cents">${text.slice(-3)}</span>`;
}

/** The cell of an amount in a row; nothing is a pale dash. */
export function amountCell(amount: Amount, className = ''): TemplateResult {
  const cents = toCents(amount) ?? 0;
  return html`<td class="amount ${cents === 0 ? 'zero' : ''} ${className}">${cents === 0 ? '–' : inRow(cents)}</td>`;
}

function inRow(cents: number): string {
  return formatMoney(cents, '');
}

/** From that size on, amounts are written in thousands or millions with so many decimals. */
export interface ShortStep {
  from: number;
  unit: 'K' | 'M';
  decimals: number;
}

/** '−$1.3M' or '$450K', for tiles and drawings; below all steps whole dollars. The largest step stands first. */
export function shortAmount(amount: number, steps: readonly ShortStep[]): string {
  const size = Math.abs(amount);
  const step = steps.find(({ from }) => size >= from);
  const scaled = step ? size / (step.unit === 'M' ? 1_000_000 : 1000) : size;
  const decimals = step?.decimals ?? 0;
  const digits = step ? scaled.toFixed(decimals) : Math.round(scaled).toLocaleString('en-US');
  return `${amount < 0 ? '−' : ''}$${digits}${step?.unit ?? ''}`;
}
