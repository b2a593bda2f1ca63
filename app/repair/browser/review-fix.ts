// A repair as the user sees it before agreeing: what it posts, removes or changes.
import { html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { amountCell } from '../../frame/browser/figures.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import type { Fix, FixLine } from '../common/review.ts';

/**
 * A metadata fix changes stored fields, so it gets a table of old and new values; the other
 * actions get a table of debits and credits. The comparisons below appear only for the parts that
 * the fix carries, and the differences only for a replacement whose present lines are known.
 */
export function fixTemplate(fix: Fix): TemplateResult {
  const { action, note, adjusted, kept, current, differences, rebuilt, journal_id: journalId } = fix;
  return html`<div class="stack">
    <p class=${adjusted ? 'message message-warning' : nothing}>${note}</p>
    ${action === 'metadata' ? changesTable(fix) : entryTemplate(fix)}
    ${kept ? comparison(`Kept unchanged: journal #${kept.id} dated ${formatDateDisplay(kept.date)}, the one the invoice uses.`, kept.lines) : nothing}
    ${current ? comparison(`Journal #${journalId} now`, current) : nothing}
    ${current && action === 'replace' ? comparison('Differences by account (what changes)', differences ?? []) : nothing}
    ${rebuilt ? comparison('What posting writes today for this invoice', rebuilt) : nothing}
  </div>`;
}

/**
 * All four headings are built before one is taken, so the date is formatted for a deletion or
 * replacement too. The metadata key only completes the set, as fixTemplate sends that action to
 * changesTable.
 */
function entryTemplate({ action, date, description, lines, journal_id: journalId }: Fix): TemplateResult {
  const heading = {
    delete: 'These lines are removed:',
    replace: `After the repair, journal #${journalId} reads:`,
    post: `Journal entry dated ${formatDateDisplay(date)}: ${description}`,
    metadata: '',
  }[action];
  return linesTable(heading, lines);
}

/** Tables below the first one have its columns, so that their heads would only repeat. */
const comparison = (heading: string, lines: readonly FixLine[]) =>
  html`<div class="review-comparison">${linesTable(heading, lines)}</div>`;

function linesTable(heading: string, lines: readonly FixLine[]): TemplateResult {
  // Without lines the heading stands alone, with no empty table and no totals of zero.
  if (lines.length === 0) return html`<p>${heading}</p>`;
  // Each amount is rounded to whole cents before it is added, so that binary fractions don't pile
  // up: 0.1 and 0.2 become 10 + 20 = 30 cents and give 0.3, where plain addition gives
  // 0.30000000000000004.
  const sum = (side: 'debit' | 'credit') =>
    lines.reduce((cents, line) => cents + Math.round(line[side] * 100), 0) / 100;
  return html`<div><p>${heading}</p>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>Account</th><th class="roomy">Memo</th><th class="amount col-amount">Debit</th>
        <th class="amount col-amount">Credit</th></tr></thead>
      <tbody>${lines.map(
        (line) => html`<tr><td>${line.account_name}${line.new_account ? ' (new account)' : ''}</td>
          <td class="roomy">${line.memo}</td>${amountCell(line.debit)}${amountCell(line.credit)}</tr>`,
      )}</tbody>
      <tfoot><tr><td>Total</td><td class="roomy"></td>${amountCell(sum('debit'))}${amountCell(sum('credit'))}</tr></tfoot>
    </table></div></div>`;
}

/**
 * A fix without changes gives a table with only its head. An old value that is null or undefined
 * reads as blank, while a 0 is shown as it is.
 */
function changesTable({ changes = [] }: Fix): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Field</th><th>Stored now</th><th>After the repair</th></tr></thead>
    <tbody>${changes.map(
      ({ field, from, to }) => html`<tr><td>${field}</td><td>${from ?? html`<em>blank</em>`}</td><td>${to}</td></tr>`,
    )}</tbody>
  </table></div>`;
}
