// Keeps the page's session honest: what is stored of it, when it is checked, and the ways in which it ends.

import { takeCompanyOfAddress } from '../address.ts';
import { confirmDialog, dismissDialog, messageDialog } from '../dialogs.ts';
import { clearSentryUserContext } from '../health/crash-reports.ts';
import { dropModals } from '../modal.ts';
import { showNotice } from '../notice.ts';
import { demoVisit } from '../places.ts';
import { request } from '../request.ts';
import { signInAgain, signInAgainId } from '../sign-in/sign-in-again.ts';
import {
  announceSignedOut,
  type Company,
  clearState,
  setCompany,
  setCompanyId,
  setUser,
  state,
  type User,
} from '../state.ts';
import { readStored, storage, windowStorage, writeStored } from '../storage.ts';
import { unsavedChanges } from '../unsaved-changes.ts';
import { connectEvents, disconnectEvents, isConnected } from './event-socket.ts';
import { leaveRemoteClient, remoteClient } from './remote-client.ts';

const expiredSentence = 'Your session has expired. Please log in again.';
const takenOverSentence = 'Your session has been invalidated. Please log in again.';
const leftSentence = 'You were signed out in another window.';
const checkEveryMs = 300_000;
const userKeys = ['token', 'authToken', 'currentUser'];
const sessionKeys = [...userKeys, 'currentCompany', 'currentCompanyId'];
/** What is known of the company until the server has answered. */
const companyKeys = ['currentCompany', 'currentCompanyName', 'currentCompanyRole'];

let lastActivityTime = Date.now();
let checkTimer: ReturnType<typeof setInterval> | undefined;

/** Keeps what the sign-in answered, for this window and the next start. */
export function storeSession(token: string, user: User): void {
  writeStored('token', token);
  setUser(user);
  storage.set('currentUser', user);
}

/** Brings back who was signed in and which company was open. False when nobody is signed in. */
export async function restoreSession(): Promise<boolean> {
  const companyId = companyOfWindow();
  if (!readStored('token')) return false;
  const user = (storage.get('currentUser') as User | null) ?? (await askWhoIsSignedIn());
  if (!user?.id) return false;
  setUser(user);
  setCompanyId(companyId);
  return true;
}

/** The one that a link asked for, else the one that was open here, else the last one of any window. */
function companyOfWindow(): number | null {
  const storedId = Number(windowStorage.read('currentCompanyId')) || null;
  const companyId = takeCompanyOfAddress() ?? storedId;
  if (companyId !== storedId) for (const key of companyKeys) windowStorage.write(key, null);
  // Kept here at once: another window may open other books before this one is loaded again.
  if (companyId !== null) windowStorage.write('currentCompanyId', String(companyId));
  return companyId;
}

/**
 * The windows of one browser share the session. What one of them ended the others leave too, and none goes on as the
 * user before when somebody else has signed in.
 */
export function followOtherWindows(): void {
  window.addEventListener('storage', ({ key }) => {
    if (key !== 'currentUser' || !state.user) return;
    const user = storage.get('currentUser') as User | null;
    if (user && user.id !== state.user.id) {
      for (const key of [...companyKeys, 'currentCompanyId']) sessionStorage.removeItem(key);
      location.reload();
    } else if (user && isSigningInAgain) dismissDialog(signInAgainId);
    if (user || readStored('token')) return;
    void loseSession(leftSentence, () => {
      forgetSession();
      announceSignedOut();
    });
  });
}

/** Starts what watches over a session, once the main application shows. */
export function startSessionKeeping(): void {
  stopSessionKeeping();
  lastActivityTime = Date.now();
  document.addEventListener('visibilitychange', handleVisibilityChange);
  checkTimer = setInterval(validateSessionWithServer, checkEveryMs);
  void connectEvents(endTakenOverSession);
}

export function stopSessionKeeping(): void {
  document.removeEventListener('visibilitychange', handleVisibilityChange);
  clearInterval(checkTimer);
  checkTimer = undefined;
}

/**
 * False only when the server says that the session is over; the page-wide check of answers has ended it then. Without
 * an answer it gets the benefit of the doubt.
 */
export async function validateSessionWithServer(): Promise<boolean> {
  const token = readStored('token');
  if (!token) return false;
  try {
    const answer = await fetch('/api/validate-token', {
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    });
    if (answer.ok) lastActivityTime = Date.now();
    return answer.status !== 401 && answer.status !== 403;
  } catch {
    return true;
  }
}

export async function handleVisibilityChange(): Promise<void> {
  if (document.visibilityState !== 'visible' || !readStored('token')) return;
  if (Date.now() - lastActivityTime > checkEveryMs) {
    if (!(await validateSessionWithServer())) return;
    if (!isConnected()) void connectEvents(endTakenOverSession);
  }
  lastActivityTime = Date.now();
}

/** The user's own sign-out, which asks first. */
export async function logout(): Promise<void> {
  const isSure = await confirmDialog({
    title: 'Sign out',
    message: 'Are you sure you want to sign out?',
    confirmText: 'Sign out',
  });
  if (isSure && (await unsavedChanges.checkAll())) endSession();
}

/** Ends the session without a question, and says why. */
export function forceLogout(message = expiredSentence): void {
  endSession();
  showNotice(message, 'warning');
}

/**
 * For a refused token. Only the session that asked is ended: late refusals of an earlier one say nothing about
 * the present one, and nobody has to be signed out twice.
 */
export function endRefusedSession(authorization: string | null): void {
  const token = readStored('token');
  if (!state.user || authorization !== (token && `Bearer ${token}`)) return;
  void loseSession(expiredSentence, (isTold) => (isTold ? endSession() : forceLogout()));
}

let isSigningInAgain = false;

/**
 * Somebody else has ended the session. What is being typed stays in the page while the same user signs in above it; without
 * anything like that, or when the user would rather not, the page leaves at once.
 */
async function loseSession(reason: string, leave: (isTold: boolean) => unknown): Promise<void> {
  if (isSigningInAgain) return;
  if (!state.user || !unsavedChanges.hasAny() || demoVisit.content?.isOn()) {
    await leave(false);
    return;
  }
  isSigningInAgain = true;
  stopSessionKeeping();
  disconnectEvents();
  for (const key of userKeys) windowStorage.write(key, null);
  const session = await signInAgain(state.user, reason);
  isSigningInAgain = false;
  // A new password has to be chosen before anything else.
  if (session && !session.user.passwordResetRequired) storeSession(session.token, session.user);
  if (readStored('token')) startSessionKeeping();
  else await leave(true);
}

function endSession(): void {
  // First, so that the sign-in screen and everything after it talk to the own server again.
  leaveRemoteClient();
  const token = readStored('token');
  if (token) tellServer(token);
  forgetSession();
  announceSignedOut();
}

function endTakenOverSession(message?: string): Promise<void> {
  const reason = message || takenOverSentence;
  return loseSession(reason, async (isTold) => {
    dropModals();
    leaveRemoteClient();
    forgetSession();
    if (!isTold) await messageDialog('Signed out', reason);
    announceSignedOut();
  });
}

/** Forgets who was signed in, here and in the browser's storage. */
export function forgetSession(): void {
  stopSessionKeeping();
  disconnectEvents();
  for (const key of sessionKeys) windowStorage.write(key, null);
  clearSentryUserContext();
  // Nobody can save them any more, so the next session isn't asked about them.
  for (const form of unsavedChanges.dirtyForms()) unsavedChanges.markClean(form);
  clearState();
}

/** Nobody waits for the answer: the screen changes at once. */
function tellServer(token: string): void {
  fetch('/api/logout', { method: 'POST', headers: { Authorization: `Bearer ${token}` } }).catch(() => {});
}

/** For a page that was handed a token only. */
async function askWhoIsSignedIn(): Promise<User | null> {
  try {
    const { user } = await request('GET', '/api/validate-token');
    storage.set('currentUser', user);
    return user;
  } catch {
    return null;
  }
}

/** Writes user and company as they are in memory. */
export function saveAuthState(): void {
  if (state.user) storage.set('currentUser', state.user);
  if (!state.company || remoteClient.isOn) return;
  windowStorage.write('currentCompany', JSON.stringify(state.company));
  windowStorage.write('currentCompanyId', String(state.company.id));
}

/** Restores user and company from the browser's storage alone; false when they are not there. */
export function checkAuth(): boolean {
  const user = storage.get('currentUser') as User | null;
  if (!readStored('token') || !user?.id) return false;
  setUser(user);
  const company = JSON.parse(windowStorage.read('currentCompany') ?? 'null') as Company | null;
  if (company?.id) setCompany(company);
  return true;
}
