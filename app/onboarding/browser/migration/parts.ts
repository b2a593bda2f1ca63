// Pieces that the steps of the panel share.
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted } from '../../../frame/browser/request.ts';
import { platforms, recordDetails } from '../../common/migration/answers.ts';
import { wgState } from './state.ts';
import { wgGoStep } from './steps.ts';

/**
 * A foot without back belongs to the first step; isReady counts as true when it is left out.
 */
interface StepFoot {
  back?: number;
  next?: string;
  run?(): unknown;
  isReady?: boolean;
}

/**
 * back is compared with undefined because 0 is a real target: a plain truth test would take the
 * button away from the files step.
 */
export function wgNav({ back, next, run, isReady = true }: StepFoot): Content {
  return html`<footer class="wizard-foot">${
    back === undefined
      ? nothing
      : html`<button type="button" class="btn btn-quiet" @click=${() => wgGoStep(back)}>${icon('back')}Back</button>`
  }<span class="spacer"></span><button type="button" class="btn btn-primary writes" ?disabled=${!isReady} @click=${run}>${next}</button></footer>`;
}

/**
 * A full timestamp is cut to its first ten characters, the year, month and day of the ISO form. No
 * date gives an empty string.
 */
export const wgFormatDate = (date?: string | null): string => (date ? formatDateDisplay(date.slice(0, 10)) : '');

/**
 * Without a chosen platform this gives the Desktop title too, so the hand-over checks the job
 * itself before it marks the row as done.
 */
export const platformName = (): string =>
  wgState.job?.platform === 'quickbooks-online' ? platforms['quickbooks-online'] : platforms['quickbooks-desktop'];

/**
 * A missing or unknown key finds nothing in the table and ends in the fallback text.
 */
export const wgRecordsLabel = (): string =>
  recordDetails[wgState.job?.record_detail as keyof typeof recordDetails] ?? 'Not chosen yet';

/**
 * No job, or a job without a depth, counts as the standard history.
 */
export const isFullHistory = (): boolean => wgState.job?.history_depth === 'full';

/** The server's own sentence, once. */
export function tellRefusal(error: unknown, usual: string): void {
  // An empty message also falls back to the usual sentence, and an aborted request says nothing.
  if (!isAborted(error)) showNotice((error as Error).message || usual, 'error');
}
