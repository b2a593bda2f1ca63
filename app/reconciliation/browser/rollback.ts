// Takes completed reconciliations back.
import { confirmDialog } from '../../frame/browser/modal.ts';
import { showFailure, showNotice, showProgress } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { sessionsRolledBack } from './changes.ts';
import { reconciling, tellFailure } from './session-state.ts';

/** Takes a reconciliation back after a question. True when it is gone. */
export async function rollbackReconciliation(sessionId: number): Promise<boolean> {
  // A refusal here and a failed request both answer false, so a caller may close its dialog on
  // true alone.
  const agrees = await confirmDialog({
    title: 'Roll back?',
    message:
      'Are you sure you want to rollback this reconciliation session? This will mark all reconciled transactions as unreconciled.',
    confirmText: 'Roll back',
    danger: true,
  });
  if (!agrees) return false;
  try {
    // The request is already under way when its promise goes to the progress notice; a failure
    // surfaces at the `await` and lands in the catch below.
    const sent = request('POST', '/api/reconciliation/rollback', { sessionId });
    await showProgress(`Rolling back reconciliation session ${sessionId}...`, sent);
  } catch (error) {
    showFailure(error, 'Failed to rollback reconciliation: ');
    return false;
  }
  // Stands after the try because the session is gone by now: an error in the refresh that follows
  // is not told as a failed roll-back.
  showNotice('Reconciliation session rolled back successfully', 'success');
  await sessionsRolledBack();
  return true;
}

/** The same for the newest one of the account that is open. */
export async function rollbackLastReconciliation(): Promise<void> {
  // Held before the question, so that the path names the account that was asked about even if
  // another one is opened meanwhile.
  const { account } = reconciling;
  if (!account) {
    showNotice('Please select a bank account first', 'warning');
    return;
  }
  const agrees = await confirmDialog({
    title: 'Roll back?',
    message:
      'Are you sure you want to rollback the last reconciliation? This will unreconcile the most recent reconciliation session and cannot be undone.',
    confirmText: 'Roll back',
    danger: true,
  });
  if (!agrees) return;
  try {
    const path = `/api/bank-accounts/${account.id}/rollback-reconciliation`;
    // No session is named: the server picks the newest one of the account and answers how many
    // lines it has set free.
    const { transactionsUnreconciled: count } = await request('POST', path);
    showNotice(`Last reconciliation rolled back successfully. ${count} transactions unreconciled.`, 'success');
    await sessionsRolledBack();
  } catch (error) {
    tellFailure(error, ['Failed to rollback reconciliation: ', 'Error rolling back reconciliation: ']);
  }
}
