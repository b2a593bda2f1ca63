/*
 * Sends one request that has the server apply the rules, then brings the page up to date from the
 * counts in the answer. The journal is reported as changed only if something was auto-confirmed,
 * the waiting lines are read again only while a stage is set, and the rules dialog closes last.
 */
import { closeModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { tryTo } from '../refused.ts';
import { loadPendingTransactions } from '../review-list.ts';
import { matchingState } from '../review-state.ts';

/** Has all rules look at the waiting lines. Those that accept by themselves do so. */
export async function applyAllRules(): Promise<void> {
  showNotice('Applying rules...', 'info');
  await tryTo('Failed to apply rules', async () => {
    const { rules_applied = 0, auto_confirmed = 0 } = await request('POST', '/api/matching-rules/apply');
    showNotice(`Applied rules: ${rules_applied} matched, ${auto_confirmed} auto-confirmed`, 'success');
    if (auto_confirmed > 0) journalChanged();
    if (matchingState.currentStage) await loadPendingTransactions();
    await closeModal('manageRulesModal');
  });
}
