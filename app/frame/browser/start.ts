// Brings the page to life: publishes what the frame and the areas offer, then shows the first screen.

import { fetchAppVersion, loadBranding } from './branding.ts';
import { hasDesktopOperation } from './desktop-bridge.ts';
import { watchDoubleClicks } from './double-clicks.ts';
import { type AreaEntry, addEntries, tellLoaded } from './entries.ts';
import { entry as frameEntry } from './entry.ts';
import { captureErrors } from './health/error-capture.ts';
import { startFreezeWatchdog } from './health/freeze-watchdog.ts';
import { capturePageLog } from './health/page-log.ts';
import { startInputAids } from './inputs/input-aids.ts';
import { startInputRepair } from './inputs/input-repair.ts';
import { watchPageKeys } from './inputs/page-keys.ts';
import { patchValueAsDate } from './local-dates.ts';
import { watchDialogs } from './modal-stack.ts';
import { publishedFunction } from './publish.ts';
import { publishFrame } from './published.ts';
import { installRequestRules } from './request.ts';
import { checkAnswer } from './requests/answer-check.ts';
import { endRefusedSession, followOtherWindows, restoreSession } from './requests/session.ts';
import { onCompanyWanted, onSignedIn, onSignedOut, state } from './state.ts';
import { unsavedChanges } from './unsaved-changes.ts';
import { startViews } from './view.ts';
import { initializeZoom } from './zoom.ts';

const patienceMs = 2000;
/** The first screens that somebody opens come before the copy of all others. */
const copyDelayMs = 3000;

export async function startPage(areas: readonly AreaEntry[]): Promise<void> {
  capturePageLog();
  captureErrors();
  installRequestRules({ judgeAnswer: checkAnswer, endSession: endRefusedSession });
  publishFrame();
  addEntries([...areas, frameEntry]);
  startListening();
  startViews();
  startFreezeWatchdog();
  void initializeZoom();
  void loadBranding();
  void fetchAppVersion();
  tellLoaded(location.search);
  await showFirstScreen();
  publishedFunction('__hideDemoOverlay')?.();
  void registerServiceWorker();
}

function startListening(): void {
  patchValueAsDate();
  watchDialogs();
  watchDoubleClicks();
  watchPageKeys();
  startInputAids();
  startInputRepair({ isDesktop: hasDesktopOperation('autoUnstickTrigger') });
  onSignedIn(enter);
  onSignedOut(showSignIn);
  onCompanyWanted(async () => (await import('./main-app/company-selector.ts')).showCompanySelector());
  followOtherWindows();
  window.addEventListener('beforeunload', (event) => {
    if (unsavedChanges.hasAny()) event.preventDefault();
  });
}

/** Each screen loads by itself: whoever signs in doesn't wait for the main application, and the other way round. */
async function showFirstScreen(): Promise<void> {
  if (!(await restoreSession())) await showEntrance();
  else if (state.user?.passwordResetRequired) await enter();
  else await (await import('./main-app/company-start.ts')).resumeMainApp();
}

/** For somebody who has just signed in, or has chosen the new password that was asked for. */
async function enter(): Promise<void> {
  if (state.user?.passwordResetRequired) (await import('./sign-in/password-change.ts')).showPasswordChangeScreen();
  else await (await import('./main-app/company-start.ts')).enterMainApp();
}

/** On a new installation nobody could pass the sign-in, so it begins with the registration. */
async function showEntrance(): Promise<void> {
  const [screens, hasUsers] = await Promise.all([import('./sign-in/sign-in.ts'), askForUsers()]);
  if (hasUsers) screens.showLogin();
  else screens.showFirstRegistration();
}

/** Without an answer there are users: the sign-in says by itself that the server is away. */
async function askForUsers(): Promise<boolean> {
  try {
    const answer = await fetch('/api/installation', { signal: AbortSignal.timeout(patienceMs) });
    return (await answer.json()).hasUsers !== false;
  } catch {
    return true;
  }
}

async function showSignIn(): Promise<void> {
  (await import('./sign-in/sign-in.ts')).showLogin();
}

/** It keeps a copy of the page for when the server doesn't answer. Private windows have none. */
async function registerServiceWorker(): Promise<void> {
  try {
    await new Promise((resolve) => setTimeout(resolve, copyDelayMs));
    await navigator.serviceWorker?.register('/service-worker.js');
    (await navigator.serviceWorker?.ready)?.active?.postMessage('completeCopy');
  } catch (error) {
    console.warn('No offline page:', error);
  }
}
