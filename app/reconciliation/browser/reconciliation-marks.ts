// The mark of a journal line in lists and registers, and the way on to the next one.

import { friendlyFetchError } from '../../frame/browser/health/service-notices.ts';
import { showFailure } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';

/** By the number that the server keeps. */
export const reconciliationMarks = [
  { sign: '○', title: 'Not reconciled' },
  { sign: '◐', title: 'Pending' },
  { sign: '✓', title: 'Reconciled' },
] as const;

/** Sends the mark after this one, and after the last the first. Answers how many lines it reached, null for a failure. */
export async function advanceMark(path: string, current: number): Promise<number | null> {
  try {
    const status = (current + 1) % reconciliationMarks.length;
    return (await request<{ updated: number }>('POST', path, { status })).updated;
  } catch (error) {
    const noAnswer = `Error updating reconciliation status: ${friendlyFetchError(error)}`;
    showFailure(error, 'Failed to update reconciliation status: ', noAnswer);
    return null;
  }
}
