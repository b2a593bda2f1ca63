// What the matcher and the language model do with the waiting lines on demand. The model only proposes.

import { draw, html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import type { MatchingStats } from '../common/bank-review.ts';
import { sayRefused } from './refused.ts';
import { loadPendingTransactions } from './review-list.ts';
import { matchingState } from './review-state.ts';
import { filterMatchingStage } from './stages.ts';

const path = (action: string) => `/api/transaction-matching/${action}`;

/**
 * The body is empty, so ticks don't narrow the run: unlike the two AI actions that send
 * `chosenLines()`, this one leaves the choice of lines to the server.
 */
export async function runMatchingAlgorithm(): Promise<void> {
  showNotice('Running smart matching algorithm...', 'info');
  try {
    const { stats } = await request<{ stats: MatchingStats }>('POST', path('run-matching'), {});
    const { duplicates, rule_matches, invoice_matches, bill_matches, suggestions } = stats;
    showNotice(
      `Matching complete! Found: ${duplicates} duplicates, ${rule_matches} rules, ${invoice_matches} invoices, ${bill_matches} bills, ${suggestions} suggestions`,
      'success',
    );
  } catch (error) {
    sayRefused(error, 'Failed to run matching algorithm');
    // A refused run leaves the list and its ticks as they are.
    return;
  }
  // Outside the `try`, so a reload that fails isn't told as failed matching but rejects to the
  // caller.
  await loadPendingTransactions();
}

/** The ticked lines, or all that nobody has placed yet. */
const chosenLines = () => {
  const { selectedIds } = matchingState;
  return selectedIds.size > 0 ? { transaction_ids: [...selectedIds] } : {};
};

export const aiCategorizeLabel = () => html`${icon('assistant')}AI categorize`;

/**
 * The button stays disabled until the list is redrawn too, because both reloads are awaited inside
 * the `try`. `finally` then restores it on success and failure alike.
 */
export async function aiCategorizeTransactions(): Promise<void> {
  const button = document.getElementById('btnAiCategorize') as HTMLButtonElement;
  button.disabled = true;
  draw(button, html`${icon('assistant')}AI Analyzing...`);
  try {
    const answer = await request<{ categorized: number; total: number }>('POST', path('categorize-ai'), chosenLines());
    if (answer.categorized === 0) {
      showNotice('No uncategorized transactions to process', 'info');
      // Without an argument this rereads the stage on show, whereas a run that placed something
      // moves on to `ai_suggested`.
      await loadPendingTransactions();
    } else {
      showNotice(`AI categorized ${answer.categorized} of ${answer.total} transactions`, 'success');
      await filterMatchingStage('ai_suggested');
    }
  } catch (error) {
    showFailure(error, 'AI categorization failed: ');
  } finally {
    button.disabled = false;
    draw(button, aiCategorizeLabel());
  }
}

export async function aiCleanDescriptions(): Promise<void> {
  showNotice('AI is cleaning descriptions...', 'info');
  try {
    const { cleaned, message } = await request('POST', path('ai-clean-descriptions'), chosenLines());
    // The server's own message wins over the count; only null or undefined falls back to it. The
    // look follows the count alone: 0 gives 'info' whatever the message says.
    showNotice(message ?? `Cleaned ${cleaned} descriptions`, cleaned > 0 ? 'success' : 'info');
    // Ticks survive the reload for lines that are still in the stage.
    await loadPendingTransactions();
  } catch (error) {
    showFailure(error, 'Description cleaning failed: ');
  }
}

/**
 * Sends no body, so ticked lines get no preference here.
 */
export async function aiEnhancedMatch(): Promise<void> {
  showNotice('AI is matching unreviewed transactions...', 'info');
  try {
    const { matched, message } = await request('POST', path('ai-enhanced-match'));
    showNotice(message ?? `Matched ${matched} transactions`, matched > 0 ? 'success' : 'info');
    await loadPendingTransactions();
  } catch (error) {
    showFailure(error, 'AI matching failed: ');
  }
}
