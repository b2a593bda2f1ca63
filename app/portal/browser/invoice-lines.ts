// What an invoice charges for, as its readers outside of the company see it.
import { isTextLine, lineTypeOf } from '../../documents/common/line-types.ts';
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import type { PublicInvoiceLine } from '../../receivables/common/public-invoice.ts';

/** `sums` stand below the lines. Those that are null are left out. */
export function invoiceLines(
  items: readonly PublicInvoiceLine[],
  money: (amount: string) => string,
  sums: readonly (readonly [title: string, amount: string] | null)[],
): TemplateResult {
  const lines = items.map((line) =>
    isTextLine(lineTypeOf(line.line_type))
      ? html`<tr><td colspan="3">${line.description}</td></tr>`
      : html`<tr><td>${line.description}</td><td class="amount">${Number(line.quantity)}</td>
          <td class="amount">${money(line.amount)}</td></tr>`,
  );
  return html`<table><thead><tr><th>Description</th><th class="amount">Qty</th><th class="amount">Amount</th></tr></thead>
    <tbody>${lines}</tbody>
    <tfoot>${sums
      .filter((sum) => sum !== null)
      .map(
        ([title, amount]) => html`<tr><th colspan="2">${title}</th><td class="amount">${money(amount)}</td></tr>`,
      )}</tfoot></table>`;
}

/** For a line that only some invoices have. */
export const sumUnlessZero = (title: string, amount: string): [string, string] | null =>
  Number(amount) ? [title, amount] : null;
