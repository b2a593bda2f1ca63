// What is done with all ticked lines at once.

import { field } from '../../frame/browser/form.ts';
import { showFailure, showNotice, showProgress } from '../../frame/browser/notice.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { booksChanged, changeJournal } from '../../ledger/browser/journal/closed-year.ts';
import type { ConfirmAnswer, MatchingStats } from '../common/bank-review.ts';
import { assignmentsSaved } from './assigning.ts';
import { sayRefused } from './refused.ts';
import { loadPendingTransactions, redrawLines } from './review-list.ts';
import { matchingState, shownLines } from './review-state.ts';
import { isAboutLock, sumOfStats } from './settling.ts';

/**
 * Every address used here hangs below the same base: path('confirm') gives
 * /api/transaction-matching/confirm.
 */
const path = (action: string) => `/api/transaction-matching/${action}`;
/**
 * Looked up anew at each call, because the rows may have been drawn again since. Spread into an
 * array, as a NodeList has neither filter nor map.
 */
const boxes = () => [...document.querySelectorAll<HTMLInputElement>('#matchingRows .matching-checkbox')];

/** Takes over which rows are ticked. What was ticked on another page is dropped. */
export function updateMatchingSelection(): void {
  // The set is replaced and not added to, which is how ticks from another page vanish. Box values
  // are strings while line ids are numbers, so without Number a later has(17) would miss "17".
  matchingState.selectedIds = new Set(
    boxes()
      .filter((box) => box.checked)
      .map((box) => Number(box.value)),
  );
  redrawLines();
}

export function tickAllLines(isTicked: boolean): void {
  // Setting checked from code fires no change event, so the selection has to be read from the
  // boxes afterwards.
  for (const box of boxes()) box.checked = isTicked;
  updateMatchingSelection();
}

export function clearSelection(): void {
  matchingState.selectedIds.clear();
  redrawLines();
}

/** Shows how many are ticked, and what can be done with them. */
export function drawSelection(): void {
  const { selectedIds } = matchingState;
  // In these two stages the four batch buttons stay disabled even with lines ticked. Creating a
  // rule remains possible there, as it depends on the ticks alone.
  const isSettled = matchingState.currentStage === 'accepted' || matchingState.currentStage === 'ignored';
  document.getElementById('selectedMatchingCount')!.textContent = String(selectedIds.size);
  document.getElementById('matchingSelection')!.classList.toggle('visible', selectedIds.size > 0);
  for (const name of ['Accept', 'Categorize', 'Ignore', 'Rematch'].map((action) => `btnBatch${action}`))
    Object.assign(field(name), { disabled: selectedIds.size === 0 || isSettled });
  field('btnCreateRule').disabled = selectedIds.size === 0;
  const shown = shownLines();
  // Counts ticks among the shown lines, since the box in the header speaks for those and not for
  // the size of the whole set.
  const tickedCount = shown.filter((line) => selectedIds.has(line.id)).length;
  const all = field('selectAllMatching');
  // Without the check for length an empty list would compare 0 with 0 and show the header box
  // ticked. With 5 lines shown, 5 ticks give a full tick, 2 give the half state, and 0 give
  // neither.
  all.checked = shown.length > 0 && tickedCount === shown.length;
  all.indeterminate = tickedCount > 0 && tickedCount < shown.length;
}

/**
 * Copies the ids first, so ticks changed during the wait don't alter the batch, then waits for
 * assignmentsSaved of each line. If one of those promises rejects, no ids are returned and the
 * caller sends nothing.
 */
async function selection(): Promise<number[]> {
  const ids = [...matchingState.selectedIds];
  await Promise.all(ids.map(assignmentsSaved));
  return ids;
}

export async function batchAcceptMatching(): Promise<void> {
  const ids = await selection();
  if (ids.length === 0) return;
  try {
    const body = { pending_transaction_ids: ids, action: 'accept' };
    const answer = await showProgress(
      `Accepting ${ids.length} transactions...`,
      changeJournal<ConfirmAnswer>('create', 'POST', path('confirm'), body),
    );
    // Without an answer nothing is announced, the ticks stay and the list isn't loaded again.
    if (!answer) return;
    booksChanged(answer);
    showNotice(describeAccepted(answer), answer.errors.length > 0 ? 'warning' : 'success');
  } catch (error) {
    // Errors about a lock, and those that aren't a RequestError, are shown with their own text.
    // Other refusals get the general sentence.
    if (isAboutLock(error) || !(error instanceof RequestError)) showFailure(error);
    else showNotice('Failed to accept transactions', 'error');
    return;
  }
  // Reached after an answer, even one that names refused lines. The ticks go before the list is
  // loaded, so the load starts with an empty selection.
  matchingState.selectedIds.clear();
  await loadPendingTransactions();
}

/** Whatever kept a line from being accepted is named: by the count alone nobody would notice. */
function describeAccepted({ confirmed, detection, errors }: ConfirmAnswer): string {
  const related = detection?.matchesFound ?? 0;
  // A locked line is named before other reasons, else the first error. With 12 confirmed and 2
  // errors, the second of them locked, the text is "12 transactions accepted! 2 not accepted: "
  // and the second error's words.
  const refusal = errors.find((each) => each.locked) ?? errors[0];
  return [
    `${confirmed} transactions accepted!`,
    related > 0 && `${related} related transaction(s) flagged as potential duplicates.`,
    refusal && `${errors.length} not accepted: ${refusal.error}`,
  ]
    .filter(Boolean)
    .join(' ');
}

export async function batchIgnoreMatching(): Promise<void> {
  const ids = await selection();
  if (ids.length === 0) return;
  await reloadAfter('Failed to ignore transactions', async () => {
    const body = { pending_transaction_ids: ids, action: 'ignore' };
    const { confirmed, errors } = await request<ConfirmAnswer>('POST', path('confirm'), body);
    const others = errors.length > 0 ? `, ${errors.length} had been handled already` : '';
    showNotice(`${confirmed} transactions ignored${others}`, 'info');
  });
}

export async function batchRematchMatching(): Promise<void> {
  const ids = await selection();
  if (ids.length === 0) return;
  const body = { pending_transaction_ids: ids };
  showNotice(`Clearing and re-matching ${ids.length} transactions...`, 'info');
  await reloadAfter('Failed to re-match transactions', async () => {
    // Has to be finished before matching runs on the same ids. If it fails, run-matching isn't
    // called, and reloadAfter reports the error.
    await request('POST', path('rematch-batch'), body);
    const { stats } = await request<{ stats: MatchingStats }>('POST', path('run-matching'), body);
    showNotice(`Re-matched: ${sumOfStats(stats)} matches found out of ${ids.length} transactions`, 'success');
  });
}

/** A failure leaves the ticks, so that it can be tried again. */
async function reloadAfter(failure: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    // The error ends here, so the callers' promises resolve normally even when the work failed.
    sayRefused(error, failure);
    return;
  }
  matchingState.selectedIds.clear();
  await loadPendingTransactions();
}
