// The rows of the list of transactions.
import { drawInPlace, html, nothing, repeat, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { typeIcon } from '../../../frame/browser/type-icon.ts';
import { reconciliationMarks } from '../../../reconciliation/browser/reconciliation-marks.ts';
import { multiSelectState, takeSelection } from '../bulk-selection.ts';

/** An entry as the list of transactions answers it. */
export interface ListedTransaction {
  id: number;
  transaction_date: string;
  transaction_type: string | null;
  reference_number: string | null;
  description: string | null;
  entity_name: string | null;
  total_amount: string;
  is_voided: boolean;
  /** 'pending' until somebody has reviewed it. */
  review_status: string;
  reconciliation_status: number;
}

const reviews: Record<string, TemplateResult> = {
  reviewed: html`<span class="badge badge-success">Reviewed</span>`,
  flagged: html`<span class="badge badge-warning">Flagged</span>`,
};

export function tableHead(): TemplateResult {
  return html`<tr>
    <th class="col-box"><input type="checkbox" id="selectAllTransactions" aria-label="Select all transactions of this page"></th>
    <th class="col-date">Date</th><th class="col-type">Type</th><th class="col-reference">Reference</th><th class="col-name">Name</th>
    <th>Description</th><th class="col-amount amount">Amount</th><th class="col-review">Review</th>
    <th class="col-mark" title="Reconciled">✓</th><th class="col-actions"><span class="visually-hidden">Actions</span></th>
  </tr>`;
}

let listed: readonly ListedTransaction[] = [];

/** The transactions whose rows are ticked. */
export function tickedTransactions(): ListedTransaction[] {
  return listed.filter(({ id }) => multiSelectState.transactions.selected.has(id));
}

/** Draws the list, or what is said in its place. Rows that were ticked and are still listed stay so. */
export function drawTransactions(transactions: readonly ListedTransaction[], empty: TemplateResult): void {
  const body = document.getElementById('transactionsTableBody');
  if (!body) return;
  listed = transactions;
  const rows = () => [...body.querySelectorAll<HTMLElement>('.transaction-row')];
  const focusedIndex = rows().findIndex((row) => row.contains(document.activeElement));
  drawInPlace(
    body,
    transactions.length > 0
      ? repeat(transactions, ({ id }) => id, rowTemplate)
      : html`<tr><td colspan="10"><div class="empty-state">${empty}</div></td></tr>`,
  );
  takeSelection('transactions');
  // The keyboard goes on beside a transaction that is gone.
  if (focusedIndex >= 0 && !body.contains(document.activeElement)) (rows()[focusedIndex] ?? rows().at(-1))?.focus();
}

function rowTemplate(entry: ListedTransaction, index: number): TemplateResult {
  const mark = reconciliationMarks[entry.reconciliation_status] ?? reconciliationMarks[0];
  const name = `${formatDateDisplay(entry.transaction_date)} ${entry.description ?? ''}`;
  return html`<tr class="transaction-row ${entry.is_voided ? 'voided' : ''}" tabindex=${index === 0 ? 0 : -1}
    data-transaction-id=${entry.id} data-status=${entry.reconciliation_status}>
    <td><input type="checkbox" class="transaction-checkbox" tabindex="-1" value=${entry.id} aria-label="Select ${name}"
      .checked=${multiSelectState.transactions.selected.has(entry.id)}></td>
    <td>${formatDateDisplay(entry.transaction_date)}</td>
    <td class="clip cell-type"><button type="button" tabindex="-1" class="btn-link" data-action="advanced"
      title="Open ${entry.transaction_type ?? 'the transaction'} with all of its lines">${typeIcon(entry.transaction_type)}
      <span class="type-name">${entry.transaction_type}</span></button></td>
    ${clipped(entry.reference_number)}${clipped(entry.entity_name)}${clipped(entry.description)}
    <td class="amount">${formatCurrency(entry.total_amount)}</td>
    <td>${reviews[entry.review_status] ?? nothing}</td>
    <td class="cell-actions">${rowAction('mark', mark.sign, mark.title, `status-${entry.reconciliation_status}`)}</td>
    <td class="cell-actions">${rowAction('edit', '✎', 'Edit')}${
      entry.is_voided ? nothing : rowAction('void', '⊘', 'Void', 'writes')
    }${rowAction('delete', '✕', 'Delete', 'delete writes')}</td>
  </tr>`;
}

function clipped(text: string | null): TemplateResult {
  return html`<td class="clip" title=${text ?? ''}>${text}</td>`;
}

/** Out of the way of Tab: the keys of the row do the same. */
function rowAction(action: string, sign: string, title: string, marker = action): TemplateResult {
  return html`<button type="button" tabindex="-1" class="row-button ${marker}" data-action=${action} title=${title}
    aria-label=${title}>${sign}</button>`;
}
