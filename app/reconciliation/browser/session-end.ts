// The ways out of a session: leave it for later, delete it, or complete it.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { formatDate } from '../../frame/browser/local-dates.ts';
import { confirmDialog } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { showContent } from '../../frame/browser/view.ts';
import { countOf } from '../../frame/common/words.ts';
import { findDiscrepancies } from '../common/discrepancies.ts';
import type { CompletedSession } from '../common/sessions.ts';
import { loadUnreconciledTransactions } from './session-figures.ts';
import { endSession, leaveSession, reconciling } from './session-state.ts';

/**
 * True from the question about discrepancies until the payoff offer has been handled. A second
 * Enter or click in that time does nothing.
 */
let isCompleting = false;

/** Leaves the session as it is, to go on another time. */
export async function resumeLaterReconciliation(): Promise<void> {
  // Nothing is sent here. Without a session there is nothing to resume, so the notice is left out
  // and only the page changes.
  if (reconciling.session) showNotice('Reconciliation saved - you can resume anytime', 'success');
  leaveSession();
  await showContent('reconciliation');
}

/** Deletes the session with its ticks. When that fails, it stays on screen. */
export async function cancelReconciliation(): Promise<void> {
  const { session } = reconciling;
  if (!session) return;
  const question = 'Are you sure you want to DELETE this reconciliation session? This cannot be undone.';
  const isGone = await deleteRecord(`/api/reconciliation/sessions/${session.sessionId}`, 'reconciliation', question, {
    done: 'Reconciliation session deleted',
    refused: 'Failed to delete reconciliation session: ',
  });
  // The session on screen is given up only after the deletion has gone through.
  if (!isGone) return;
  endSession(session);
  await showContent('reconciliation');
}

/** Makes the ticked lines reconciled, if they still meet the statement. */
export async function completeReconciliation(): Promise<void> {
  // Both are held for the whole run, because the notice and the payoff offer need the account
  // after the session has ended.
  const { account, session } = reconciling;
  if (!account || !session) {
    showNotice('No active reconciliation session.', 'error');
    return;
  }
  if (isCompleting) return;
  isCompleting = true;
  try {
    // Leaving from here still passes through `finally`, so the user can look again and then
    // complete.
    if (!(await acceptDiscrepancies())) return;
    // `mustBalance` has the server compare the balance itself, since the books may have changed
    // after this page read them.
    const body = { sessionId: session.sessionId, accountId: account.id, mustBalance: true };
    // One session is completed once, however often it is sent.
    const request_key = `complete-session-${session.sessionId}`;
    const completed = await request<CompletedSession>('POST', '/api/reconciliation/complete', { ...body, request_key });
    // Only after the server's answer: a refused completion leaves the session and its ticks on
    // screen.
    endSession(session);
    const lines = countOf(completed.transactionsReconciled, 'line');
    showNotice(`${account.account_name} is reconciled to ${formatDate(completed.statementDate)}: ${lines}.`, 'success');
    await showContent('reconciliation');
    // Comes after the change of page, so that the offer appears over the list of accounts and not
    // over the finished session. The module is loaded only when it is needed.
    const { offerCreditCardPayoff } = await import('./card-payoff.ts');
    await offerCreditCardPayoff(account, completed.clearedBalance, completed.statementDate);
  } catch (error) {
    showFailure(error);
    // Out of balance means that the page shows old figures. Reading the lines anew lets the user
    // see what has changed.
    if (error instanceof RequestError && error.body?.outOfBalance) await loadUnreconciledTransactions();
  } finally {
    isCompleting = false;
  }
}

export function checkReconciliationDiscrepancies(): string[] {
  return findDiscrepancies(reconciling.lines, reconciling.session?.statementDate ?? null);
}

/**
 * Findings warn but do not forbid: without any there is no question, otherwise the user's answer
 * decides.
 */
async function acceptDiscrepancies(): Promise<boolean> {
  const findings = checkReconciliationDiscrepancies();
  if (findings.length === 0) return true;
  return confirmDialog({
    title: 'Complete all the same?',
    message: findings.join('\n\n'),
    confirmText: 'Complete',
    cancelText: 'Look again',
  });
}
