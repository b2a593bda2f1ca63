// Accepting and ignoring in one stroke, with eight seconds to take it back.
import { drawInto, html } from '../../frame/browser/draw.ts';
import { formatCurrency, truncate } from '../../frame/browser/format.ts';
import { closeNotice, showFailure, showNotice } from '../../frame/browser/notice.ts';
import { activateLine, loadPendingTransactions, neighbourOf } from './review-list.ts';
import { findLine, isPending, review, titleOf } from './review-state.ts';
import { type LineAction, relatedSentence, type Settled, settleLine, takeBack } from './settling.ts';

const undoMs = 8000;
const verbs: Record<LineAction, string> = { accept: 'Accepted', ignore: 'Ignored', confirm: 'Matched' };

let notice: HTMLElement | null = null;
/** The line that "Undo" brings back, as long as the notice stands. */
let latest: Settled | null = null;

/** Settles a waiting line and goes on to the next one. */
export async function act(id: number | string, action: 'accept' | 'ignore'): Promise<void> {
  const line = findLine(id);
  if (!line || !isPending(line)) return;
  const next = neighbourOf(line.id);
  const isBooked = action === 'accept' && line.match_stage === 'matches_existing';
  const settled = await settleLine(line.id, isBooked ? 'confirm' : action);
  if (!settled) return;
  // Whoever has gone elsewhere meanwhile stays there.
  if (review.activeId === null || review.activeId === line.id) activateLine(next, isAtList());
  offerUndo(settled);
}

const isAtList = () =>
  document.activeElement === document.body || Boolean(document.activeElement?.closest('#matchingWorkflowSection'));

export function offerUndo(settled: Settled): void {
  notice?.remove();
  const { line, action } = settled;
  const title = truncate(titleOf(line).replace(/<[^<>]*>/g, ' '), 40);
  const related = relatedSentence(settled);
  const sentence = `${verbs[action]} “${title}” ${formatCurrency(line.source_amount)}${related && ` —${related}`}`;
  const shown = showNotice(sentence, 'success', null, undoMs);
  drawInto(
    shown.querySelector('.notice-text > span')!,
    html` <button type="button" class="btn-link" @click=${undoLatest}>Undo</button>`,
  );
  notice = shown;
  latest = settled;
  setTimeout(() => {
    if (notice === shown) forgetUndo();
  }, undoMs);
}

export function forgetUndo(): void {
  notice = null;
  latest = null;
}

export const canUndo = (): boolean => latest !== null;

export async function undoLatest(): Promise<void> {
  const settled = latest;
  if (!settled) return;
  closeNotice(notice);
  forgetUndo();
  try {
    if (!(await takeBack(settled))) return;
  } catch (error) {
    showFailure(error, 'Could not undo: ', 'Could not undo: Undo failed');
    return;
  }
  showNotice('Undone — back in the review list', 'success');
  await loadPendingTransactions();
  activateLine(settled.line.id);
}
