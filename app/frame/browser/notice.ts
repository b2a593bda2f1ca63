// Short notices in the middle of the header. An error stays until it is dismissed, so that nobody misses it.
import { drawInto, html, nothing } from './draw.ts';
import { truncate } from './format.ts';
import {
  friendlyFetchError,
  isServiceUnreachableError,
  onServiceBack,
  showServiceOfflineBanner,
} from './health/service-notices.ts';
import { type IconName, icon } from './icons.ts';
import { openDialogs } from './modal-stack.ts';
import { demoVisit, helpDesk } from './places.ts';
import { isAborted, RequestError, UnansweredError } from './request.ts';

export type NoticeKind = 'success' | 'info' | 'warning' | 'error';

export interface NoticeOptions {
  /** The error has been reported already: the notice goes by itself. */
  autoReported?: boolean;
  /** The program has failed: the notice offers a report to the maker. A refusal says what to do instead. */
  isFault?: boolean;
}

const stayMs: Record<NoticeKind, number | null> = { success: 4000, info: 4000, warning: 5000, error: null };
const fadeMs = 300;
const icons: Record<NoticeKind, IconName> = { success: 'complete', info: 'info', warning: 'warning', error: 'warning' };

/** They say no more than that the service doesn't answer. */
const untilServiceIsBack = new Set<HTMLElement>();
onServiceBack(() => {
  untilServiceIsBack.forEach(closeNotice);
  untilServiceIsBack.clear();
});

/** Shows a notice and answers its element. Without a duration an error stays until dismissed. */
export function showNotice(
  message: string,
  kind: NoticeKind = 'info',
  title?: string | null,
  durationMs?: number | null,
  options: NoticeOptions = {},
): HTMLElement {
  // Offered only where there is a form for it.
  const canReport = kind === 'error' && options.isFault === true && helpDesk.content !== undefined;
  const notice = drawInto(
    (kind === 'error' && refusalPlace()) || noticeArea(),
    html`<div class="notice notice-${kind}" role=${kind === 'error' ? 'alert' : 'status'}>
      ${icon(icons[kind])}
      <div class="notice-text">
        ${title ? html`<strong>${title}</strong>` : nothing}
        <span>${message}</span>
        ${canReport ? html`<button type="button" class="btn-link notice-report">Report this problem</button>` : nothing}
      </div>
      <button type="button" class="notice-close" aria-label="Dismiss">${icon('close')}</button>
    </div>`,
  );
  replaceEqualNotice(notice);
  notice.querySelector('.notice-close')!.addEventListener('click', () => closeNotice(notice));
  notice.querySelector('.notice-report')?.addEventListener('click', () => reportNotice(notice));
  const lasts = durationMs ?? (options.autoReported ? stayMs.warning : stayMs[kind]);
  if (lasts) notice.dataset.timerId = String(setTimeout(closeNotice, lasts, notice));
  if (kind === 'error') Object.assign(notice.dataset, { reportTitle: title ?? '', reportMessage: message });
  return notice;
}

const offerMs = 8000;

/** A notice with the next step as a button. */
export function showOffer(message: string, kind: NoticeKind, text: string, run: () => unknown): HTMLElement {
  const notice = showNotice(message, kind, null, offerMs);
  const accept = () => {
    closeNotice(notice);
    return run();
  };
  drawInto(
    notice.querySelector('.notice-text > span')!,
    html` <button type="button" class="btn-link" @click=${accept}>${text}</button>`,
  );
  return notice;
}

/**
 * Shows why something failed, behind the prefix, or `noAnswer` when the server said nothing. What was given up on purpose
 * shows nothing.
 */
export function showFailure(error: unknown, prefix = '', noAnswer?: string): HTMLElement | null {
  if (isAborted(error) || (error instanceof RequestError && error.endedSession)) return null;
  if (error instanceof RequestError && demoVisit.content?.explainRefusal(error.body)) return null;
  const isUnreachable = isServiceUnreachableError(error);
  if (isUnreachable) showServiceOfflineBanner();
  // What can be sent again still has to be: that notice stays.
  const isOnlyAway = isUnreachable && !(error instanceof UnansweredError);
  const notice = showNotice((isOnlyAway && noAnswer) || `${prefix}${friendlyFetchError(error)}`, 'error', null, null, {
    isFault: isFault(error, isUnreachable),
  });
  if (isOnlyAway) untilServiceIsBack.add(notice);
  return notice;
}

/** A refusal is an error too, but one that the user can do something about. */
function isFault(error: unknown, isUnreachable: boolean): boolean {
  if (error instanceof UnansweredError) return false;
  // What has a name is known already, such as a client's computer that is off.
  if (error instanceof RequestError) return error.status >= 500 && error.body?.errorType !== 'disconnected';
  return !isUnreachable && [TypeError, ReferenceError, RangeError, SyntaxError].some((kind) => error instanceof kind);
}

/** Says what is being done for as long as it takes. */
export async function showProgress<Result>(message: string, work: Promise<Result>): Promise<Result> {
  const notice = showNotice(message, 'info', null, 0);
  try {
    return await work;
  } finally {
    closeNotice(notice);
  }
}

export function closeNotice(notice: HTMLElement | null): void {
  if (!notice?.isConnected) return;
  clearTimeout(Number(notice.dataset.timerId));
  notice.classList.add('closing');
  setTimeout(() => notice.remove(), fadeMs);
}

/** Takes away what stands in a dialog, when it closes or is sent again. */
export function dropRefusals(modal: HTMLElement): void {
  modal.querySelector('.modal-refusals')?.replaceChildren();
}

/** Turns an error notice into a problem report that the user completes. */
export async function reportNotice(notice: HTMLElement | null): Promise<void> {
  if (!notice) return;
  const { reportTitle = '', reportMessage = '' } = notice.dataset;
  closeNotice(notice);
  if (!helpDesk.content) {
    console.warn('[Notification v3.0] Bug report modal unavailable');
    return;
  }
  await helpDesk.content.reportProblem();
  const subject = (reportTitle || reportMessage).replace(/\s+/g, ' ').trim();
  fillField('bugReportSubject', truncate(subject, 90));
  const shown = [reportTitle, reportMessage].filter(Boolean).join('\n');
  fillField(
    'bugReportDescription',
    `The app showed this error message:\n\n${shown}\n\nWhat I was doing when it appeared:\n`,
  );
  fillField('bugReportActual', reportMessage);
  document.getElementById('bugReportSteps')?.focus();
}

/** What is said again takes the place of the notice before, so that repeated attempts don't fill the window. */
function replaceEqualNotice(notice: HTMLElement): void {
  const equal = [...notice.parentElement!.children].find(
    (other) => other !== notice && other.className === notice.className && other.textContent === notice.textContent,
  );
  equal?.remove();
}

function fillField(id: string, text: string): void {
  const field = document.getElementById(id) as HTMLInputElement | null;
  if (field) field.value = text;
}

/** What a dialog is refused stands in it. A question that lies above it is gone too soon. */
function refusalPlace(): HTMLElement | undefined {
  return openDialogs()
    .map((dialog) => dialog.querySelector<HTMLElement>('.modal-refusals'))
    .findLast((place) => place !== null)!;
}

function noticeArea(): HTMLElement {
  const existing = document.getElementById('notices');
  if (existing) return existing;
  return drawInto(document.body, html`<div id="notices" aria-live="polite"></div>`);
}
