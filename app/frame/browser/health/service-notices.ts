// What the page says when the local background service does not answer.
import { branding } from '../branding.ts';
import { drawInto, html, type TemplateResult } from '../draw.ts';
import { icon } from '../icons.ts';
import { updateConnectionStatus } from '../main-app/connection-status.ts';
import { originalFetch, UnansweredError } from '../request.ts';

const bannerId = 'serviceOfflineBanner';
const askEveryMs = 3_000;

let question: ReturnType<typeof setInterval> | undefined;
const returnListeners = new Set<() => void>();

/** Hears when the service answers again after it was away. */
export function onServiceBack(listener: () => void): void {
  returnListeners.add(listener);
}

/** True when a request got no answer at all. */
export function isServiceUnreachableError(error: unknown): boolean {
  return error instanceof TypeError && /fetch|network|load failed/i.test(error.message);
}

/** Why a request failed, in words for the user. */
export function friendlyFetchError(error: unknown): string {
  if (error instanceof UnansweredError)
    return error.isRepeatable
      ? 'No answer came. Saving again is safe.'
      : 'No answer came, so this may have been done or not. Look before you try again.';
  if (isServiceUnreachableError(error))
    return (
      "Corvanta can't reach its background service, so nothing was saved. " +
      'Close Corvanta Pro completely, reopen it, and try again.'
    );
  return (error as Error | null)?.message || String(error);
}

/** It goes by itself as soon as the service answers. */
export function showServiceOfflineBanner(): void {
  if (document.getElementById(bannerId)) return;
  updateConnectionStatus('disconnected');
  question = setInterval(askService, askEveryMs);
  document.body.classList.add('has-offline-banner');
  drawInto(
    document.body,
    html`<div id=${bannerId} class="offline-banner" role="alert">
      ${icon('warning')}
      <span>
        <strong
          >Not connected to the Corvanta background service — changes you make now will not save.</strong
        >
        Close Corvanta Pro completely and reopen it.
      </span>
    </div>`,
  );
}

export function hideServiceOfflineBanner(): void {
  const banner = document.getElementById(bannerId);
  if (!banner) return;
  clearInterval(question);
  banner.remove();
  document.body.classList.remove('has-offline-banner');
  updateConnectionStatus('local');
  for (const listener of returnListeners) listener();
}

async function askService(): Promise<void> {
  const answer = await originalFetch('/api/version').catch(() => null);
  if (answer?.ok) hideServiceOfflineBanner();
}

/** The product's name and the address that helps with it. */
export function appNameAndSupport(): { name: string; support: string } {
  const { app, company } = branding();
  return { name: app.name, support: company.supportEmail };
}

/** In place of forms whose messages nobody would get. */
export function writeToSupport(): TemplateResult {
  const { support } = appNameAndSupport();
  return html`Write to <a href=${`mailto:${support}`}>${support}</a> and tell us what happened.`;
}

/** For a page that was opened while the program isn't running on this computer. */
export function localServerUnreachable(): TemplateResult {
  const { name, support } = appNameAndSupport();
  return html`<div class="message message-warning stack">
    <strong>${name} isn't running on this computer.</strong>
    <p>
      This is not an internet problem. Close this window and open ${name} from your desktop icon or Start menu, then
      sign in there.
    </p>
    <p>
      If the icon says the shortcut is missing, the program was removed (usually by an update that didn't finish) —
      reinstall it from the download link in your welcome email. Your companies and data are stored separately and are
      not affected.
    </p>
    <p>Need a hand? Email <a href="mailto:${support}">${support}</a>.</p>
  </div>`;
}
