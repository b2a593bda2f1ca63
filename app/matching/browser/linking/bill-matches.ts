// Many charges and the bills that they pay in full, applied in one pass.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { BillMatch, ConfirmAnswer, LineRefusal } from '../../common/bank-review.ts';
import { loadPendingTransactions } from '../review-list.ts';
import { matchingState } from '../review-state.ts';

const id = 'bulkBillMatchModal';
const path = (action: string) => `/api/transaction-matching/${action}`;
/**
 * Completes the common prefix, so part('List') finds bulkBillMatchList. The type is asserted and
 * not checked, which makes the caller responsible for naming the right element kind.
 */
const part = <Kind extends HTMLElement = HTMLElement>(name: string) =>
  document.getElementById(`bulkBillMatch${name}`) as Kind;

/**
 * The boxes carry positions in this array as their values. Array and table must therefore change
 * together, or a tick would stand for another pair.
 */
let matches: BillMatch[] = [];

mountModal({
  id,
  title: 'Match Charges to Bills',
  size: 'large',
  body: html`<p id="bulkBillMatchSummary"></p><div id="bulkBillMatchList"></div>`,
  footer: html`<span id="bulkBillMatchTotals" role="status"></span><span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="bulkBillMatchApplyBtn" disabled>Apply</button>`,
  onOpen: preview,
  save: apply,
});
// Applying from outside goes through saveModal and not straight to apply. The function declared
// further down can be named here because function declarations are hoisted.
publish({ applyBulkBillMatches: () => saveModal(id), updateBulkBillSelection });

export const openBulkBillMatchModal = (): Promise<boolean> => openModal(id);

/**
 * Runs at each opening and fetches the pairs anew. The selection is worked out twice: once to
 * reset the footer while waiting, and once for the finished table.
 */
async function preview(): Promise<void> {
  matches = [];
  part('Summary').textContent = '';
  // Replaces an earlier table, so the selection read next finds no boxes and Apply is disabled
  // during the request.
  draw(part('List'), html`<p>Looking for bills that match…</p>`);
  updateBulkBillSelection();
  try {
    // The outer parentheses are needed: a statement that begins with a brace would be read as a
    // block and not as an assignment.
    ({ matches } = await request<{ matches: BillMatch[] }>('POST', path('bulk-bill-preview'), {}));
  } catch (error) {
    // With no boxes in the list nothing counts as selected, so Apply stays disabled after a
    // failure.
    draw(part('List'), html`<p class="text-danger">Couldn't build the preview: ${(error as Error).message}</p>`);
    return;
  }
  renderBulkBillMatches();
  // Must follow the drawing, because the selection is read from the boxes. They are drawn ticked,
  // so all pairs are proposed at first.
  updateBulkBillSelection();
}

function renderBulkBillMatches(): void {
  const count = matches.length;
  part('Summary').textContent = count > 0 ? `${countOf(count, 'charge')} would pay a bill in full.` : '';
  draw(part('List'), count > 0 ? tableTemplate() : noneTemplate());
}

function tableTemplate(): TemplateResult {
  const tickAll = ({ target }: Event) => {
    // Changing the boxes from code fires no change events, hence the single update after the loop.
    for (const box of boxes()) box.checked = (target as HTMLInputElement).checked;
    updateBulkBillSelection();
  };
  return html`<div class="table-wrap"><table class="table"><thead><tr>
      <th class="col-tick"><input type="checkbox" checked aria-label="Select all" @change=${tickAll}></th><th class="col-date">Charge</th>
      <th>Description</th><th>Vendor</th><th class="col-number roomy">Bill</th><th class="col-date roomy">Due</th>
      <th class="col-amount amount">Amount</th></tr></thead>
    <tbody>${matches.map(
      (
        match,
        index,
      ) => html`<tr><td class="col-tick"><input type="checkbox" checked value=${index} class="bulk-bill-match"
          aria-label="${match.source_description}, ${match.bill_number}" @change=${updateBulkBillSelection}></td>
        <td class="date">${formatDateDisplay(match.source_date)}</td>
        <td class="clip" title=${match.source_description}>${match.source_description}</td>
        <td class="clip" title=${match.vendor_name}>${match.vendor_name}</td><td class="clip roomy">${match.bill_number}</td>
        <td class="date roomy">${match.due_date ? formatDateDisplay(match.due_date) : ''}</td>
        <td class="amount">${formatMoney(toCents(match.source_amount)!, '')}</td></tr>`,
    )}</tbody></table></div>`;
}

function noneTemplate(): TemplateResult {
  return html`<div class="empty-state">${icon('bill', 'icon-large')}<strong>No charge pays a bill in full</strong>
    <p>Link other payments with “Link to invoice or bill” at their line.</p></div>`;
}

const boxes = () => [...part('List').querySelectorAll<HTMLInputElement>('.bulk-bill-match')];
/**
 * The way back from box to pair: a ticked box with value "2" stands for matches[2]. No separate
 * list of ticks is kept that could differ from the screen.
 */
const selectedMatches = () =>
  boxes()
    .filter((box) => box.checked)
    .map((box) => matches[Number(box.value)]!);
/**
 * Adds whole cents, because decimal fractions would drift: 0.10 and 0.20 are summed as 10 and 20
 * to exactly 30.
 */
const totalOf = (selected: readonly BillMatch[]) =>
  formatMoney(selected.reduce((sum, match) => sum + toCents(match.source_amount)!, 0));

function updateBulkBillSelection(): void {
  const selected = selectedMatches();
  part<HTMLButtonElement>('ApplyBtn').disabled = selected.length === 0;
  part('Totals').textContent =
    selected.length > 0
      ? `${selected.length} charge(s) selected — ${totalOf(selected)} will be applied to bills`
      : 'Nothing selected';
}

/**
 * The result tells the dialog whether the work is done. False stands for nothing selected, a
 * declined question, a failure, or an accepting step without an answer.
 */
async function apply(): Promise<boolean> {
  // Taken once before the question, so the total that is confirmed and the pairs that are sent
  // come from the same list.
  const selected = selectedMatches();
  if (selected.length === 0) return false;
  const message = html`<p>Apply ${selected.length} charge(s) totalling ${totalOf(selected)} to their bills?</p>
    <p>This records a payment against each bill and marks it paid.</p>`;
  if (!(await confirmDialog({ title: 'Match charges to bills', message, confirmText: 'Apply' }))) return false;
  try {
    // The await matters although the promise is returned: without it a rejection would pass by the
    // catch below and no failure would be shown.
    return await whileBusy(part('ApplyBtn'), 'Applying…', () => linkAndAccept(selected));
  } catch (error) {
    showFailure(error, 'Failed to apply bill matches: ');
    return false;
  }
}

/**
 * Works in two requests: the first ties charges to bills, the second accepts the tied charges into
 * the journal. Errors are thrown to apply, which shows them.
 */
async function linkAndAccept(selected: readonly BillMatch[]): Promise<boolean> {
  const pairs = selected.map(({ pending_transaction_id, bill_id }) => ({ pending_transaction_id, bill_id }));
  const linked = await request<{ linked_ids: number[]; errors: LineRefusal[] }>('POST', path('bulk-bill-apply'), {
    matches: pairs,
  });
  // When no pair was linked there is nothing to accept. The reasons are joined with semicolons
  // into one error, or a general sentence stands in if none were given.
  if (linked.linked_ids.length === 0)
    throw new Error(linked.errors.map(({ error }) => error).join('; ') || 'Nothing could be linked');
  // Accepts what was really linked, not what was ticked: of 5 pairs with 1 refused, 4 ids go on.
  const body = { pending_transaction_ids: linked.linked_ids, action: 'accept' };
  const answer = await changeJournal<ConfirmAnswer>('create', 'POST', path('confirm'), body);
  // Ends without a notice and without a reload. The linking request has gone through by then.
  if (!answer) return false;
  booksChanged(answer);
  // Gathers refusals from both steps. With 5 ticked, 1 refused at linking and 1 at accepting, the
  // notice speaks of 3 applied and 2 skipped.
  const skipped = [...linked.errors, ...answer.errors];
  if (skipped.length > 0) console.warn('Charges that were not applied to bills:', skipped);
  const more = skipped.length > 0 ? ` ${skipped.length} skipped — see the list for those.` : '';
  showNotice(`${answer.confirmed} charge(s) applied to bills.${more}`, skipped.length > 0 ? 'info' : 'success');
  // Empties the selection of the review list, which is separate from the ticks in this dialog.
  matchingState.selectedIds.clear();
  await loadPendingTransactions();
  return true;
}
