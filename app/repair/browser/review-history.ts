// The repairs that are in force, each with its way back.
import { askAndSend } from '../../frame/browser/asked-changes.ts';
import { html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { amountCell } from '../../frame/browser/figures.ts';
import { formatDateDisplay, formatMoment } from '../../frame/browser/local-dates.ts';
import { toBooks } from '../../ledger/browser/journal/to-books.ts';
import type { AppliedRepair, ReviewedDocument } from '../common/review.ts';

/**
 * The panel hands these in, so that this module needn't import it: open leads to a document, and
 * undone runs after a repair was taken back.
 */
interface HistoryActions {
  open(record: ReviewedDocument): unknown;
  undone(): unknown;
}

/**
 * An empty history draws nothing, not even the heading.
 */
export function historyTemplate(
  history: readonly AppliedRepair[],
  canApply: boolean,
  actions: HistoryActions,
): TemplateResult | typeof nothing {
  if (history.length === 0) return nothing;
  return html`<section class="review-kind" aria-label="Repairs applied"><h4>Repairs applied</h4>
    <div class="table-wrap"><table class="table review-table">
      <thead><tr><th>Document</th><th>What was done</th><th class="amount col-amount">Amount</th>
        <th class="roomy">Problem</th><th></th></tr></thead>
      <tbody>${history.map((repair) => repairTemplate(repair, canApply, actions))}</tbody>
    </table></div></section>`;
}

/**
 * The last cell has three states. Whoever may not apply repairs sees it empty; whoever may gets
 * the button if this repair can be undone, and otherwise the reason why not. A stale text is shown
 * as a warning beneath the date of the repair, whether or not it can be undone.
 */
function repairTemplate(repair: AppliedRepair, canApply: boolean, { open, undone }: HistoryActions): TemplateResult {
  const { document: record, applied_at, applied_by, stale, undo_reason } = repair;
  return html`<tr>
    <td><button type="button" class="btn-link" @click=${() => open(record)}>${record.label}</button>
      <p class="text-muted">${repair.category_title}</p></td>
    <td>${doneTemplate(repair, open)}
      <p class="text-muted">Applied ${formatMoment(applied_at)}${applied_by ? ` by ${applied_by}` : ''}</p>
      ${stale ? html`<p class="text-warning">${stale}</p>` : nothing}</td>
    ${amountCell(repair.amount)}<td class="roomy">${repair.problem}</td>
    <td class="row-actions">${
      !canApply
        ? nothing
        : repair.can_undo
          ? html`<button type="button" class="btn btn-small" @click=${() => undo(repair, undone)}>Undo</button>`
          : html`<p class="text-muted" title=${undo_reason ?? nothing}>${undo_reason ?? 'Cannot undo'}</p>`
    }</td>
  </tr>`;
}

/**
 * Metadata, deletion and replacement are handled in turn, and whatever is left counts as a posted
 * correcting entry. The entry that a repair wrote may be gone since, which a null id tells; then a
 * plain sentence takes the place of the link.
 */
function doneTemplate(repair: AppliedRepair, open: HistoryActions['open']): TemplateResult | string {
  const { action, meta_history, correcting_date: date, adjusted } = repair;
  // The panel opens a document by type and id alone, so the label isn't needed here.
  const entry = (id: number) =>
    html`<button type="button" class="btn-link" @click=${() => open({ type: 'transaction', id, label: '' })}>#${id}</button>`;
  // The text brings its own leading space, so that it can follow a sentence directly and vanish
  // when there is no date.
  const dated = date ? ` (dated ${formatDateDisplay(date)})` : '';
  if (action === 'metadata')
    return meta_history ?? 'Stored balance due and payment status recalculated (no journal entry)';
  if (action === 'delete') return `Journal deleted${dated}`;
  if (action === 'replace') {
    const id = repair.replaced_transaction_id;
    return id === null
      ? 'Rebuilt entry no longer exists'
      : html`Journal ${entry(id)} rebuilt in place from the invoice${dated}`;
  }
  // A replacement keeps its journal's id in replaced_transaction_id, a posted correction in
  // correcting_transaction_id; the two must not be mixed up.
  const id = repair.correcting_transaction_id;
  if (id === null) return 'Correcting entry no longer exists';
  return html`Correcting entry ${entry(id)} dated ${formatDateDisplay(date)}${adjusted ? ' (adjusting entry after the lock date)' : ''}`;
}

/**
 * The request names the repair by its id in the history, not by the journal that it wrote. If
 * askAndSend doesn't report success, undone is not called and the list stays as it is. The panel
 * passes its rescan here, because an undone repair brings its finding back.
 */
async function undo(repair: AppliedRepair, undone: () => unknown): Promise<void> {
  const isDone = await askAndSend({
    title: 'Undo this repair?',
    message: `${repair.document.label}: ${consequenceOf(repair)}`,
    confirmText: 'Undo repair',
    method: 'POST',
    path: '/api/review-repair/undo',
    body: { logId: repair.id },
    send: toBooks('edit'),
    done: 'Repair undone.',
  });
  if (isDone) await undone();
}

/**
 * This splits by action just as doneTemplate does, so a new action needs a branch in both. For a
 * correcting entry 57 the text runs: Correcting entry #57 dated … is deleted, and the item appears
 * in the scan again.
 */
function consequenceOf(repair: AppliedRepair): string {
  const { action, meta_undo, correcting_date: date } = repair;
  // It begins with a comma because it completes a sentence begun by the branches below.
  const again = ', and the item appears in the scan again.';
  if (action === 'metadata')
    return (
      meta_undo ??
      "The invoice's previous stored balance due and payment status are put back, and the item appears in the scan again."
    );
  if (action === 'delete') return `The deleted journal is restored exactly as it was${again}`;
  if (action === 'replace') {
    const id = repair.replaced_transaction_id;
    const done =
      id === null ? 'The repair record is cleared' : `Journal #${id} gets its previous lines back exactly as they were`;
    return `${done}${again} If the invoice has been edited since the repair, the undo is refused, because it would undo that edit.`;
  }
  // With no entry left to delete, the undo has only the repair record to clear, and the question
  // says so.
  const id = repair.correcting_transaction_id;
  const done =
    id === null
      ? 'The repair record is cleared'
      : `Correcting entry #${id} dated ${formatDateDisplay(date)} is deleted`;
  return `${done}${again}`;
}
