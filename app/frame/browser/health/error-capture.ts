// Errors that no screen caught: they are logged, told to the user, and reported to the maker if the user agreed.

import { appVersion, branding, supportServiceUrl } from '../branding.ts';
import { ask } from '../dialogs.ts';
import { html } from '../draw.ts';
import { openDialogs } from '../modal-stack.ts';
import { showFailure, showNotice } from '../notice.ts';
import { isAborted, originalFetch, RequestError } from '../request.ts';
import { readStored } from '../storage.ts';
import { reportCrash } from './crash-reports.ts';
import { plainConsole } from './page-log.ts';
import { autoBugReporter, storeConsent, wasAskedForConsent } from './report-consent.ts';
import { isServiceUnreachableError } from './service-notices.ts';

type Severity = 'high' | 'normal';

const promptAfterMs = 2_000;
const mostReportsAnHour = 10;
const hourMs = 3_600_000;
const sentAt: number[] = [];
const sentFaults = new Set<string>();

export function captureErrors(): void {
  window.addEventListener('error', onUncaughtError);
  window.addEventListener('unhandledrejection', onUnhandledRejection);
}

/** Files a report when the user has agreed to that. Answers whether anything was sent. */
export function sendAutoBugReport(message: string, stack: string, severity: Severity, category = 'general'): boolean {
  const service = supportServiceUrl();
  if (!autoBugReporter.enabled || !service || !mayReport(message, stack)) return false;
  // Past the page's own rules: a report that fails must not be reported.
  originalFetch(`${service}/api/bug-reports/auto`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({
      message: truncateMiddle(message),
      stack_trace: truncateMiddle(stack, 2_000, 2_000),
      severity,
      category,
      url_path: location.pathname,
      user_agent: navigator.userAgent,
      app_version: appVersion(),
    }),
  }).catch(() => {});
  return true;
}

/** What browser extensions and layout timing cause; no fault of the program. */
export function isExtensionNoiseError(message: unknown): boolean {
  return /Object Not Found Matching Id:\d+|MethodName:update,\s*ParamCount:|ResizeObserver loop (limit exceeded|completed with undelivered notifications)/i.test(
    String(message ?? ''),
  );
}

const deviceConditions =
  /Requested device not found|Permission (denied|dismissed)|Could not start (audio|video) source|devices? (not found|in use)/i;
const deviceErrorNames =
  /NotFoundError|NotAllowedError|NotReadableError|OverconstrainedError|DevicesNotFoundError|PermissionDeniedError/;

/** No microphone, a refused camera: whoever asked for the device tells the user. */
export function isBenignDeviceError(message: unknown): boolean {
  const text = String(message ?? '');
  return deviceConditions.test(text) || deviceErrorNames.test(text);
}

/** Shortens a long text in its middle: its end often names the cause. */
export function truncateMiddle(text: string | null | undefined, headLen = 400, tailLen = 600): string {
  const whole = text ?? '';
  const omitted = whole.length - headLen - tailLen;
  if (omitted <= 0) return whole;
  return `${whole.slice(0, headLen)}\n\n…[${omitted} characters omitted]…\n\n${whole.slice(-tailLen)}`;
}

/**
 * Asks a signed-in user once whether errors may be reported, where there is somebody to report them to. Answers whether
 * the question is about to come.
 */
export function checkAutoBugReportPrompt(): boolean {
  if (wasAskedForConsent() || !readStored('token') || !supportServiceUrl()) return false;
  setTimeout(() => {
    // The session may have ended meanwhile, and whoever is busy with a dialog is asked another time.
    if (readStored('token') && openDialogs().length === 0) void showAutoBugReportPrompt();
  }, promptAfterMs);
  return true;
}

export async function showAutoBugReportPrompt(): Promise<void> {
  const { name } = branding().app;
  const agrees = await ask<boolean | null>(
    { id: 'autoBugReportPromptModal', title: `Help Us Improve ${name}`, dismissed: null },
    (answer) => ({
      // The question comes by itself: a key pressed in the middle of typing must not answer it.
      body: html`<p tabindex="-1" autofocus>Would you like to help improve ${name} by automatically sending error reports when issues occur?</p>
        <p class="text-muted text-small">
          This helps us identify and fix bugs faster. No personal data is shared - only technical error information.
        </p>
        <p class="text-muted text-small">You can change this setting anytime in Settings, Bug Reporting.</p>`,
      footer: html`<button type="button" class="btn" @click=${() => answer(false)}>Not Now</button>
        <button type="button" class="btn btn-primary" @click=${() => answer(true)}>Yes, Enable</button>`,
    }),
  );
  if (agrees === true) enableAutoBugReport();
  if (agrees === false) disableAutoBugReport();
}

export function enableAutoBugReport(): void {
  storeConsent(true);
  showNotice(`Auto bug reporting enabled. Thank you for helping improve ${branding().app.name}!`, 'success');
}

export function disableAutoBugReport(): void {
  storeConsent(false);
  showNotice('Auto bug reporting disabled. You can enable it in Settings anytime.', 'info');
}

function onUncaughtError(event: ErrorEvent): void {
  const { message, filename, lineno, colno, error } = event;
  plainConsole.error('Global error:', message, filename, lineno, colno, error);
  sendAutoBugReport(message || 'Unknown error', error?.stack ?? `at ${filename}:${lineno}:${colno}`, 'high');
  reportCrash(error ?? new Error(message), 'error_event', { filename, line: lineno, column: colno });
  // Scripts of other origins say no more than this: not the program's own error, and no reload cures it.
  const isOpaque = message === 'Script error.' && !filename && !error;
  if (isOpaque || isExtensionNoiseError(message)) return;
  showNotice('An error occurred. Please refresh the page if issues persist.', 'error', null, null, {
    isFault: true,
  });
}

function onUnhandledRejection(event: PromiseRejectionEvent): void {
  event.preventDefault();
  const { reason } = event;
  const message = reason?.message || String(reason ?? '') || 'Unhandled Promise Rejection';
  if (isAborted(reason) || isExtensionNoiseError(message) || isBenignDeviceError(message)) return;
  plainConsole.error('Unhandled promise rejection:', reason);
  // A refusal has its own sentence, and the answer check has reported what deserves it.
  if (reason instanceof RequestError || isServiceUnreachableError(reason)) {
    showFailure(reason);
    return;
  }
  const wasSent = sendAutoBugReport(message, reason?.stack ?? '', 'normal');
  reportCrash(reason instanceof Error ? reason : new Error(message), 'promise_rejection', { reason: String(reason) });
  if (wasSent)
    showNotice('An unexpected error occurred. Our team has been notified.', 'error', null, null, {
      autoReported: true,
    });
  else showNotice('An unexpected error occurred. Please try again.', 'error', null, null, { isFault: true });
}

/** A fault that repeats itself is told once, and a storm of faults ends after a few. */
function mayReport(message: string, stack: string): boolean {
  const fault = `${message}\n${stack.slice(0, 500)}`;
  const recent = sentAt.filter((time) => Date.now() - time < hourMs);
  if (sentFaults.has(fault) || recent.length >= mostReportsAnHour) return false;
  sentFaults.add(fault);
  sentAt.splice(0, sentAt.length, ...recent, Date.now());
  return true;
}
