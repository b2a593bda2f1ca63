// The stages of review as tabs, each with the number of its lines, and the way from one to another.

import { confirmDialog } from '../../frame/browser/dialogs.ts';
import { drawInPlace, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { formatNumber } from '../../frame/browser/format.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { sayRefused } from './refused.ts';
import { activateLine, loadPendingTransactions, showStage } from './review-list.ts';
import { matchingState, review, type ShownStage } from './review-state.ts';

/**
 * The tabs stand in this order. Each tuple is spread into stageTab, so its items must keep the
 * order of the parameters; the third becomes the id of the element that holds the count.
 */
const stages: [stage: ShownStage, title: string, counter: string][] = [
  ['all', 'To review', 'countAll'],
  ['needs_review', 'Unmatched', 'countNeedsReview'],
  ['rule_matched', 'Rules', 'countRuleMatched'],
  ['auto_matched', 'Auto', 'countAutoMatched'],
  ['suggested', 'Smart', 'countSuggested'],
  ['ai_suggested', 'AI', 'countAiSuggested'],
  ['matches_existing', 'In your books?', 'countMatchesExisting'],
  ['duplicate', 'Twice?', 'countDuplicate'],
  ['accepted', 'Accepted', 'countAccepted'],
  ['ignored', 'Ignored', 'countIgnored'],
];

export function drawStages(): void {
  const { currentStage } = matchingState;
  drawInPlace(document.getElementById('matchingStages')!, html`${stages.map((stage) => stageTab(...stage))}`);
  document.getElementById('btnClearAccepted')!.classList.toggle('hidden', currentStage !== 'accepted');
}

function stageTab(stage: ShownStage, title: string, counter: string): TemplateResult {
  // As long as no stage is set, 'all' counts as the current one, so its tab is marked.
  const isShown = (matchingState.currentStage ?? 'all') === stage;
  // Without counts, or without one for this stage, the tab shows 0 and gets the class 'zero'.
  const count = review.counts?.[stage] ?? 0;
  return html`<button type="button" role="tab" class="tab matching-stage-tab ${isShown ? 'active' : ''}" data-stage=${stage}
    aria-selected=${isShown} @click=${() => filterMatchingStage(stage)}>${title}
    <span class="count ${count === 0 ? 'zero' : ''}" id=${counter}>${formatNumber(count, 0)}</span></button>`;
}

/**
 * Selection, page and active line belong to the stage that is left, so they are reset before
 * anything is awaited. The tabs are redrawn right after that and show the new choice while its
 * lines are still on their way.
 */
export async function filterMatchingStage(stage: ShownStage): Promise<void> {
  matchingState.selectedIds.clear();
  matchingState.currentPage = 1;
  matchingState.currentStage = stage;
  review.activeId = null;
  drawStages();
  // Waiting happens in two steps: showStage answers with a further promise, `whole`. In between,
  // the line is activated that review.activeId names by then, and the caller goes on only when
  // `whole` has settled too.
  const { whole } = await showStage(stage);
  activateLine(review.activeId);
  await whole;
}

/** Accepted lines leave the list; what they posted stays. */
export async function clearAcceptedTransactions(): Promise<void> {
  // The page's own count decides whether to ask and stands in the question. The notice afterwards
  // gives the number that the server answers, which can differ.
  const count = review.counts?.accepted ?? 0;
  if (count === 0) {
    showNotice('No accepted transactions to clear', 'info');
    return;
  }
  const agrees = await confirmDialog({
    title: 'Clear accepted lines',
    message: html`<p>Clear ${count} accepted transaction(s) from the list?</p>
      <p>The journal entries will remain - this just removes them from the matching view.</p>`,
    confirmText: 'Clear',
  });
  if (!agrees) return;
  try {
    const { clearedCount } = await request('POST', '/api/transaction-matching/clear-accepted');
    showNotice(`Cleared ${clearedCount} accepted transactions`, 'success');
  } catch (error) {
    sayRefused(error, 'Failed to clear accepted transactions');
    return;
  }
  // Reached only once the server has cleared the lines; after a refusal or a "no" the list stays
  // as it is.
  await loadPendingTransactions();
}
