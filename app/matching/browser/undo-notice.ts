// Accepting and ignoring in one stroke, with eight seconds to take it back.
import { drawInto, html } from '../../frame/browser/draw.ts';
import { formatCurrency, truncate } from '../../frame/browser/format.ts';
import { closeNotice, showFailure, showNotice } from '../../frame/browser/notice.ts';
import { activateLine, loadPendingTransactions } from './review-list.ts';
import { findLine, isPending, review, titleOf } from './review-state.ts';
import { type LineAction, relatedSentence, type Settled, settleLine, takeBack } from './settling.ts';

const undoMs = 8000;
const verbs: Record<LineAction, string> = { accept: 'Accepted', ignore: 'Ignored', confirm: 'Matched' };

let notice: HTMLElement | null = null;
/** The line that "Undo" brings back, as long as the notice stands. */
let latest: Settled | null = null;

/** Settles a waiting line and goes on to the next one. False when it stays. */
export async function act(id: number | string, action: 'accept' | 'ignore'): Promise<boolean> {
  const line = findLine(id);
  if (!line || !isPending(line)) return false;
  const isBooked = action === 'accept' && line.match_stage === 'matches_existing';
  const settled = await settleLine(line.id, isBooked ? 'confirm' : action);
  if (!settled) return false;
  if (isAtList()) activateLine(review.activeId);
  offerUndo(settled);
  return true;
}

/** Whoever has gone to a field or elsewhere meanwhile stays there. */
const isAtList = () =>
  document.activeElement === document.body || document.activeElement?.closest('.row-actions, .line-details');

/** One notice at a time, however fast somebody is. */
export function offerUndo(settled: Settled, sentence = describe(settled)): void {
  notice?.remove();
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

function describe(settled: Settled): string {
  const { line, action } = settled;
  const title = truncate(titleOf(line).replace(/<[^<>]*>/g, ' '), 40);
  const related = relatedSentence(settled);
  return `${verbs[action]} “${title}” ${formatCurrency(line.source_amount)}${related && ` —${related}`}`;
}

function forgetUndo(): void {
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
