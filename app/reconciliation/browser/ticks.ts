// Ticking lines. Each tick is stored at once, so that a session can be left at any moment; the page shows no tick that the
// server doesn't hold.
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { request } from '../../frame/browser/request.ts';
import type { OpenLine, TickedLines } from '../common/sessions.ts';
import { type FailureTexts, reconciling, tellFailure } from './session-state.ts';

type Listener = (lines: readonly OpenLine[], isComplete: boolean) => unknown;

const listeners = new Set<Listener>();
/** Ticks are sent one after the other: of two for one line the later has to win. */
let lastSent: Promise<unknown> = Promise.resolve();

/** Hears of the lines whose ticks have changed, and whether the server has taken all of them. */
export function onTicked(listener: Listener): void {
  listeners.add(listener);
}

/** False when that failed, which the user has been told behind `failure`. */
export function tick(lines: readonly OpenLine[], isTicked: boolean, failure: FailureTexts): Promise<boolean> {
  const sent = lastSent.then(() => send(lines, isTicked, failure));
  lastSent = sent;
  return sent;
}

async function send(lines: readonly OpenLine[], isTicked: boolean, failure: FailureTexts): Promise<boolean> {
  const { session } = reconciling;
  if (!session) return false;
  try {
    const answer = await request<TickedLines>('POST', '/api/reconciliation/mark-transactions', {
      transactionEntryIds: lines.map(({ id }) => id),
      isReconciled: isTicked,
      reconciliationBatchId: `session_${session.sessionId}_${Date.now()}`,
    });
    const mark = {
      is_reconciled: isTicked ? 1 : 0,
      reconciled_date: isTicked ? todayLocal() : null,
      reconciliation_batch_id: answer.reconciliationBatchId,
    };
    for (const line of lines) Object.assign(line, mark);
    for (const listener of listeners) listener(lines, answer.updated === lines.length);
    return true;
  } catch (error) {
    tellFailure(error, failure);
    return false;
  }
}
