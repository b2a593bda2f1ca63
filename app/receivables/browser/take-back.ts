// What follows once the user has agreed to void or delete a record that moved money.
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { booksChanged, changeJournal } from '../../ledger/browser/journal/closed-year.ts';
import { confirmReconciledEdit } from '../../ledger/browser/reconciliation/reconciled-guard.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

interface TakenBack {
  verb: 'void' | 'delete';
  path: string;
  /** The record's entry: where a statement has proved it, the user is asked once more. */
  transactionId?: number | null;
  /** Sent by POST; without one the record is deleted by its path. */
  body?: unknown;
  /** What the user reads afterwards, unless the server says it. */
  notice?: string;
  /** Stands before the reason of a refusal. */
  failure?: string;
}

/** True when it was done. */
export async function takeBack({ verb, path, transactionId, body, notice, failure }: TakenBack): Promise<boolean> {
  if (!(await confirmReconciledEdit(transactionId, verb))) return false;
  try {
    type Answer = { message: string; reopenedYears?: ReopenedYear[] };
    const answer = await changeJournal<Answer>(verb, body ? 'POST' : 'DELETE', path, body);
    if (!answer) return false;
    showNotice(notice ?? answer.message, 'success');
    booksChanged(answer);
    return true;
  } catch (error) {
    showFailure(error, failure);
    return false;
  }
}
