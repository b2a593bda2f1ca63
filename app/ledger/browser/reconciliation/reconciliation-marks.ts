// The mark of a journal line in lists and registers, and the way on to the next one.

import { html } from '../../../frame/browser/draw.ts';
import { friendlyFetchError } from '../../../frame/browser/health/service-notices.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';

/** By the number that the server keeps. */
export const reconciliationMarks = [
  { sign: html`<span class="status status-void"></span>`, title: 'Not reconciled' },
  { sign: html`<span class="status status-partial"></span>`, title: 'Pending' },
  { sign: html`<span class="status status-paid"></span>`, title: 'Reconciled' },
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
