// The screens before the portal: signing in, and registering behind the link of an invitation.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { type Content, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { RequestError } from '../../../frame/browser/request-error.ts';
import type { InvitedPerson } from '../../common/firm-portal.ts';
import { applyBranding } from './branding.ts';
import { byId, portal, session } from './session.ts';

/**
 * What follows a successful sign-in or registration. It is called after session.begin has kept the
 * token, so the requests it makes through portal() are already signed in.
 */
type Enter = () => Promise<void>;

/**
 * Replaces the whole app with the frame that sign-in, registration and a failed invitation share.
 * It takes the firm's name from the session, so branding has to be set there first. Without a
 * name, or with an empty one, the heading reads "Client Portal".
 */
function showEntrance(content: Content): void {
  const { firmName, firmTagline } = session.portalBranding ?? {};
  draw(
    byId('app'),
    html`<main class="entrance"><div class="portal-ground"><strong class="firm-name">${firmName || 'Client Portal'}</strong>
      ${firmTagline ? html`<p>${firmTagline}</p>` : nothing}</div>${content}</main>`,
  );
}

export function showLoginPage(enter: Enter): void {
  showEntrance(
    html`<form class="card stack" @submit=${(event: Event) => handleLogin(event, enter)}><h1>Sign In</h1>
      <label class="field"><span>Email</span>
        <input class="form-input" name="email" type="email" autocomplete="username" placeholder="you@example.com" required></label>
      <label class="field"><span>Password</span>
        <input class="form-input" name="password" type="password" autocomplete="current-password" placeholder="Your password" required></label>
      ${errorLine('loginError')}<button class="btn btn-primary btn-wide">Sign In</button>
      <p class="text-muted">Forgot your password? Your accountant can invite you again.</p></form>`,
  );
  // Sets a mark on the browser's performance timeline once the sign-in form has been handed to the
  // page.
  performance.mark('usable');
}

/**
 * Starts hidden and empty. The id has to match the one given to begin, which fills and reveals the
 * line through showError.
 */
const errorLine = (id: string): TemplateResult =>
  html`<p class="message message-error hidden" id=${id} role="alert"></p>`;

async function handleLogin(event: Event, enter: Enter): Promise<void> {
  // Without this the browser would submit the form itself and load the page anew.
  event.preventDefault();
  const { email, password } = valuesOf(event);
  // The address is trimmed, but the password goes out as typed, since spaces may belong to it.
  await begin(event, 'loginError', 'Signing in...', 'Login failed', enter, () =>
    portal('POST', 'login', { email: email!.trim(), password }),
  );
}

/**
 * The invitation is read before any form is drawn. If that fails, the page shows the reason and a
 * way to the sign-in form, and the session's branding stays untouched.
 */
export async function showInvitePage(code: string, enter: Enter): Promise<void> {
  let invitation: InvitedPerson;
  try {
    // The parentheses are needed: a statement starting with a brace would be read as a block, not
    // as an assignment. Encoding keeps a code containing a slash within one segment of the path.
    ({ invitation } = await portal('GET', `invite/${encodeURIComponent(code)}`));
  } catch (error) {
    showEntrance(
      html`<div class="card stack"><h1>${sentenceOf(error, 'Invitation not found')}</h1>
        <p>Please ask your accountant for a new invitation. If you have an account already, sign in with it.</p>
        <button type="button" class="btn btn-wide" @click=${() => leaveInvitation(enter)}>Sign In</button></div>`,
    );
    return;
  }
  // Has to come before showEntrance below, which reads the firm's name and tagline from the
  // session.
  session.portalBranding = {
    firmName: invitation.firmName,
    firmTagline: invitation.firmTagline,
  };
  applyBranding(invitation);
  // The hidden username field is not read by handleRegister. It gives password managers the
  // account name that belongs to the new password.
  showEntrance(
    html`<form class="card stack" @submit=${(event: Event) => handleRegister(event, code, enter)}><h1>Create your account</h1>
      <p>For the portal of ${invitation.companyName}. You will sign in as <strong>${invitation.email}</strong>.</p>
      <input type="hidden" name="username" autocomplete="username" value=${invitation.email}>
      <label class="field"><span>Your Name</span>
        <input class="form-input" id="regName" name="clientName" autocomplete="name" value=${invitation.clientName ?? ''}></label>
      <label class="field"><span>Password (at least 8 characters)</span>
        <input class="form-input" id="regPassword" name="password" type="password" autocomplete="new-password" required></label>
      <label class="field"><span>Confirm Password</span>
        <input class="form-input" id="regPasswordConfirm" name="confirmation" type="password" autocomplete="new-password" required></label>
      ${errorLine('registerError')}<button class="btn btn-primary btn-wide" id="regSubmitBtn">Create Account</button></form>`,
  );
}

/** The code is used up or void: a reload is not to come back to it. */
function leaveInvitation(enter: Enter): void {
  // Drops the query and the fragment from the address without loading the page or adding an entry
  // to the history.
  history.replaceState(null, '', location.pathname);
  showLoginPage(enter);
}

async function handleRegister(event: Event, code: string, enter: Enter): Promise<void> {
  event.preventDefault();
  const { clientName, password, confirmation } = valuesOf(event);
  // Compared here alone: the confirmation is never sent, and on a mismatch no request is made at
  // all.
  if (password !== confirmation) {
    showError('registerError', 'Passwords do not match');
    return;
  }
  // The address is cleaned only when begin calls this, which is after the account's session has
  // begun. A refused registration keeps the invitation's address, so a reload still leads back to
  // the form.
  const enterPortal = () => {
    history.replaceState(null, '', location.pathname);
    return enter();
  };
  await begin(event, 'registerError', 'Creating account...', 'Registration failed', enterPortal, () =>
    portal('POST', `invite/${encodeURIComponent(code)}/register`, { password, clientName: clientName!.trim() }),
  );
}

/** Sends a form that opens a session, and says below it why that failed. */
async function begin(
  event: Event,
  errorId: string,
  busy: string,
  failure: string,
  enter: Enter,
  send: () => Promise<{ token: string }>,
): Promise<void> {
  // Each form that goes through begin therefore needs its sending button marked btn-primary.
  const button = (event.target as HTMLFormElement).querySelector('.btn-primary');
  // Takes away the complaint of the previous attempt before the new one starts.
  showError(errorId, '');
  try {
    const { token } = await whileBusy(button, busy, send);
    session.begin(token);
  } catch (error) {
    showError(errorId, sentenceOf(error, failure));
    return;
  }
  // Stands outside the try, so an error while the portal is being opened is not shown as a failed
  // login or registration. It goes on to the caller instead.
  await enter();
}

/**
 * An empty sentence hides the line, any other reveals it, so one call both sets and clears an
 * error.
 */
function showError(id: string, sentence: string): void {
  byId(id).textContent = sentence;
  byId(id).classList.toggle('hidden', !sentence);
}

/**
 * A RequestError speaks with its own message, or with the given failure text if that is empty.
 * Everything else that was thrown counts as a connection error.
 */
const sentenceOf = (error: unknown, failure: string) =>
  error instanceof RequestError ? error.message || failure : 'Connection error. Please try again.';

/**
 * Only controls with a name are collected, under that name. The cast to strings holds because the
 * forms on these screens have no file inputs.
 */
const valuesOf = (event: Event): Record<string, string> =>
  Object.fromEntries(new FormData(event.target as HTMLFormElement)) as Record<string, string>;
