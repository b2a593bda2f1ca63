// The eliminations of a run: written from its pairs or by hand, approved one by one, and posted together.
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import {
  type ConsolidationRun,
  type EliminationEntry,
  eliminationTypes,
  type GenerationResult,
  isClosedRun,
} from '../../common/runs.ts';
import { readRunAgain } from '../consolidation-view.ts';
import { openManualEliminationModal } from './manual-elimination.ts';

/**
 * Draws the elimination entries of a run and carries out what their buttons ask for, along with
 * posting and unposting the run itself. Nothing is kept here between calls: the entries come in as
 * arguments, a button sends its request, and readRunAgain then fetches the run anew, so the page
 * shows what the server holds. Whether the run is closed decides if any of the changing buttons
 * are drawn.
 */
export function renderEliminationsSection(
  entries: readonly EliminationEntry[],
  run: ConsolidationRun,
  pairCount: number,
): TemplateResult {
  const isOpen = !isClosedRun(run.status);
  // Five entries of which three are approved give the heading the addition (5) · 3/5 approved;
  // without entries it gets none.
  const approved = entries.filter((entry) => entry.is_approved).length;
  const count = entries.length > 0 ? ` (${entries.length}) · ${approved}/${entries.length} approved` : '';
  // The button for all of them appears from two waiting entries on, as a single one has its own
  // Approve button. It approves the entries of this drawing, not any that were added since.
  const waiting = entries.filter((entry) => !entry.is_approved);
  const tools = html`${
    waiting.length > 1
      ? html`<button type="button" class="btn btn-quiet" @click=${() => approveEliminations(run.id, waiting)}>${icon('reconcile')}Approve all</button>`
      : nothing
  }<button type="button" class="btn btn-quiet" title="Add a manual elimination entry"
      @click=${() => openManualEliminationModal(run.id)}>${icon('edit')}Add Manual</button>
    <button type="button" class="btn" title="Auto-generate from matched pairs (preserves manual entries)"
      @click=${() => generateEliminations(run.id)}>${icon('repeat')}${entries.length > 0 ? 'Regenerate Auto' : 'Generate'}</button>`;
  return html`<section><header class="toolbar"><h2>Elimination Journal Entries${count}</h2>
      <span class="spacer"></span>${isOpen ? tools : nothing}</header>
    <p class="text-muted">JEs that cancel intercompany double-counting at consolidation. Two auto-entries per matched pair (P&L + B/S); add manual entries for anything the matcher missed.</p>
    ${entries.length > 0 ? entriesTemplate(entries, isOpen) : noEntries(pairCount)}</section>`;
}

function noEntries(pairCount: number): TemplateResult {
  // Without pairs there is nothing to generate from, so the hint points to the matcher; with pairs
  // it gives their number.
  if (pairCount === 0) return html`<p>Run the matcher first to create pairs, then generate eliminations from them.</p>`;
  return html`<p>${countOf(pairCount, 'pair')} ready to eliminate. Click <strong>Generate Eliminations</strong> to create the journal entries.</p>`;
}

function entriesTemplate(entries: readonly EliminationEntry[], isOpen: boolean): TemplateResult {
  return html`<div class="table-wrap"><table class="table elimination-table">
    <thead><tr><th>Company</th><th>Account</th><th class="amount col-amount">Debit</th><th class="amount col-amount">Credit</th></tr></thead>
    ${entries.map((entry) => entryTemplate(entry, isOpen))}</table></div>`;
}

function entryTemplate(entry: EliminationEntry, isOpen: boolean): TemplateResult {
  const { id, run_id, pair_id, description, entry_type, is_approved, approved_by_name, lines } = entry;
  // An approved entry whose approver has no name reads just Approved.
  const approval = is_approved ? `Approved${approved_by_name ? ` by ${approved_by_name}` : ''}` : 'Not approved';
  // Each entry is a tbody of its own, which keeps its heading row and its lines together in one
  // shared table. An entry without a pair_id shows its kind beside the description, and a kind
  // that eliminationTypes doesn't know is shown by its raw value.
  return html`<tbody aria-label=${description ?? eliminationTypes[entry_type]}><tr class="elimination-head"><td colspan="4"><div class="toolbar">
      <strong>${description || 'Elimination'}</strong>${pair_id === null ? html`<span class="text-muted">${eliminationTypes[entry_type] ?? entry_type}</span>` : nothing}<span class="spacer"></span>
      <span class="status ${is_approved ? 'status-paid' : 'status-pending'}">${approval}</span>
      ${
        isOpen
          ? html`<button type="button" class="btn btn-small" @click=${() => toggleEliminationApproval(run_id, id, is_approved)}>${is_approved ? 'Unapprove' : 'Approve'}</button>
            ${rowButton('delete', 'Delete this entry', () => deleteElimination(run_id, id))}`
          : nothing
      }</div></td></tr>
    ${lines.map(
      (
        line,
      ) => html`<tr><td>${line.company_name}</td><td>${line.account_number ? `${line.account_number} - ` : ''}${line.account_name}</td>
        ${amountCell(line.debit)}${amountCell(line.credit)}</tr>`,
    )}</tbody>`;
}

/**
 * The id of an entry is appended to this for deleting and approving.
 */
const entriesPath = (runId: number) => `/api/consolidation-runs/${runId}/eliminations`;

export async function generateEliminations(runId: number): Promise<void> {
  const path = `/api/consolidation-runs/${runId}/generate-eliminations`;
  const result = await request<GenerationResult>('POST', path);
  const { pairs_processed: pairs, skipped_for_missing_data: skipped } = result;
  // Entries of both sorts are added up: 3 and 3 make 6 elimination entries, and 1 and 0 make 1
  // entry, in the singular.
  const entries = result.pl_entries_created + result.bs_entries_created;
  const made = `Generated ${entries} elimination ${entries === 1 ? 'entry' : 'entries'} from ${countOf(pairs, 'pair')}.`;
  // Skipped pairs don't make it a failure, but they turn the notice into a warning and are counted
  // in it.
  const left = skipped > 0 ? ` (${skipped} skipped — missing accounts/items.)` : '';
  showNotice(made + left, skipped > 0 ? 'warning' : 'success');
  await readRunAgain(runId);
}

export async function deleteElimination(runId: number, entryId: number): Promise<void> {
  const question = 'The companies’ own books stay as they are.';
  // Unless deleteRecord reports that the entry is gone, nothing has changed and the run isn't read
  // again.
  const isGone = await deleteRecord(`${entriesPath(runId)}/${entryId}`, 'elimination entry', question);
  if (isGone) await readRunAgain(runId);
}

/**
 * isApproved is the state before the click, as it was drawn. The opposite is sent, and the notice
 * is worded from the old state: true leads to Entry unapproved.
 */
export async function toggleEliminationApproval(runId: number, entryId: number, isApproved: boolean): Promise<void> {
  await request('PATCH', `${entriesPath(runId)}/${entryId}`, { is_approved: !isApproved });
  showNotice(isApproved ? 'Entry unapproved' : 'Entry approved', 'success');
  await readRunAgain(runId);
}

/** One after the other, as if each had been approved by itself: a refusal leaves the others as they are. */
async function approveEliminations(runId: number, entries: readonly EliminationEntry[]): Promise<void> {
  try {
    // Each request is awaited before the next is sent. If the second of three is refused, the
    // first stays approved, the third is never sent and the notice is skipped.
    for (const { id } of entries) await request('PATCH', `${entriesPath(runId)}/${id}`, { is_approved: true });
    showNotice(`${entries.length} entries approved`, 'success');
  } finally {
    // Needed after a refusal too, since some entries may have been approved by then; the error
    // goes on to the caller afterwards.
    await readRunAgain(runId);
  }
}

/**
 * askAndSend puts the question and sends the request. Only a true answer has the run read again,
 * and renderEliminationsSection then decides by the new status whether its buttons are still
 * drawn.
 */
export async function postConsolidationRun(runId: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Post this consolidation run?',
    message: html`Once posted:<ul class="bullets"><li>The run becomes the audit-trail anchor for the period.</li>
      <li>No further re-scans, elimination edits, or deletes are allowed.</li><li>You can Unpost later to make corrections.</li></ul>`,
    confirmText: 'Post',
    method: 'POST',
    path: `/api/consolidation-runs/${runId}/post`,
    done: 'Run posted',
  });
  if (isDone) await readRunAgain(runId);
}

/**
 * The way back from posting, built the same way: after a true answer the run is read again, and
 * its status decides anew about the buttons.
 */
export async function unpostConsolidationRun(runId: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Unpost this run?',
    message: 'The run will return to "Scanned" status and re-scan / elimination edits become available again.',
    confirmText: 'Unpost',
    method: 'POST',
    path: `/api/consolidation-runs/${runId}/unpost`,
    done: 'Run unposted',
  });
  if (isDone) await readRunAgain(runId);
}
