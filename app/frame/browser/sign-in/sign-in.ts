// Signing in, and registering the first or another user.
import { appVersion, branding } from '../branding.ts';
import { addStyles, draw, html, type TemplateResult } from '../draw.ts';
import { field } from '../form.ts';
import { setSentryUserContext } from '../health/crash-reports.ts';
import { isServiceUnreachableError, localServerUnreachable } from '../health/service-notices.ts';
import { dropModals } from '../modal.ts';
import { openDialogs } from '../modal-stack.ts';
import { demoVisit } from '../places.ts';
import { postOpenly, withBusyButton } from '../requests/open-request.ts';
import { storeSession } from '../requests/session.ts';
import { markUsable, showMessage, showScreen } from '../screens.ts';
import { announceSignedIn, type User } from '../state.ts';
import { writeStored } from '../storage.ts';
import { getDeviceFingerprint } from './device-id.ts';
import styles from './sign-in.css' with { type: 'text' };

addStyles(styles);

/**
 * Open dialogs go first, so that none covers the form. The focus comes after showScreen and goes
 * to the first field that still needs typing: with a username already there, that is the password.
 */
export function showLogin(): void {
  dismissOpenModalsForLogin();
  // Drawn only once. On later visits the form is still in the page, together with whatever was
  // typed into it.
  if (!field('loginForm')) drawLogin();
  showScreen('loginScreen');
  const username = field('loginUsername');
  (username.value === '' ? username : field('loginPassword')).focus();
  // Not awaited, so the screen becomes usable without waiting for it. Without demo content nothing
  // is called.
  void demoVisit.content?.fillSignIn();
  markUsable();
}

export function showRegister(): void {
  if (!field('registerForm')) drawRegistration();
  // The form is kept between visits, so the note may still be visible from showFirstRegistration.
  // Hiding it each time keeps it away from later users.
  field('firstUserNote').classList.add('hidden');
  showScreen('registerScreen');
  field('regUsername').focus();
}

/** For whoever opens a new installation, where there is nobody yet who could sign in. */
export function showFirstRegistration(): void {
  // Comes first because showRegister draws the form when needed and hides the note, which the next
  // line then reveals. The other way round the note would stay hidden.
  showRegister();
  field('firstUserNote').classList.remove('hidden');
  markUsable();
}

/** A session can end while a dialog waits for the user; it must not stay over the sign-in form. */
export function dismissOpenModalsForLogin(): void {
  // Dialogs inside the sign-in or registration screen are spared; those anywhere else in the page
  // are dropped.
  dropModals(openDialogs().filter((dialog) => !dialog.closest('#loginScreen, #registerScreen')));
}

function drawLogin(): void {
  draw(
    document.getElementById('loginScreen')!,
    card(html`
      <div class="login-brand">
        <span class="login-logo"><img src=${branding().visuals.logo} alt=${branding().app.name} width="44" height="44"></span>
        <h1 id="loginTitle" class="login-title">${branding().app.name}</h1>
        <p id="loginSubtitle" class="text-muted">${branding().app.tagline}</p>
      </div>
      <form id="loginForm" class="stack" @submit=${signIn}>
        <div id="loginMessage"></div>
        <label class="field"><span>Username</span>
          <input id="loginUsername" class="form-input" name="username" autocomplete="username" autocapitalize="none"
            spellcheck="false" required></label>
        <label class="field"><span>Password</span>
          <input id="loginPassword" class="form-input" name="password" type="password" autocomplete="current-password"
            required></label>
        <button type="submit" class="btn btn-primary btn-wide">Sign in</button>
        <button type="button" class="btn-link" @click=${showForgotPassword}>Forgot your password?</button>
      </form>
      <hr>
      <p class="login-other">New here?
        <button type="button" class="btn-link" @click=${showRegister}>Create an account</button></p>`),
  );
}

/**
 * The browser checks the required fields, the lengths and the form of the address before register
 * is called. The confirmation has no name attribute, so FormData leaves it out and it is never
 * sent; register reads it by its id.
 */
function drawRegistration(): void {
  draw(
    document.getElementById('registerScreen')!,
    card(html`
      <div class="login-brand">
        <h1>Create your account</h1>
        <p id="registerSubtitle" class="text-muted">Register for ${branding().app.nameShort}</p>
      </div>
      <p id="firstUserNote">You are the first one here: this account will administer the installation.</p>
      <form id="registerForm" class="stack" @submit=${register}>
        <div id="registerMessage"></div>
        <label class="field"><span>Username</span>
          <input id="regUsername" class="form-input" name="username" autocomplete="username" autocapitalize="none"
            spellcheck="false" minlength="3" maxlength="50" required>
          <span class="field-hint">Letters, numbers, hyphens and underscores</span></label>
        <label class="field"><span>Email</span>
          <input id="regEmail" class="form-input" name="email" type="email" autocomplete="email" required></label>
        <label class="field"><span>Password</span>
          <input id="regPassword" class="form-input" name="password" type="password" autocomplete="new-password"
            minlength="6" maxlength="128" required>
          <span class="field-hint">At least 6 characters</span></label>
        <label class="field"><span>Confirm password</span>
          <input id="regConfirmPassword" class="form-input" type="password" autocomplete="new-password" required></label>
        <button type="submit" class="btn btn-primary btn-wide">Create account</button>
      </form>
      <hr>
      <p class="login-other">You have an account?
        <button type="button" class="btn-link" @click=${showLogin}>Sign in</button></p>`),
  );
}

/**
 * The frame that both screens share. Without a known version the tag is left empty instead of
 * showing a lone "v".
 */
function card(content: TemplateResult): TemplateResult {
  return html`<div class="screen-card">
    <main class="card stack">${content}</main>
    <footer class="login-footer">
      <button type="button" class="btn-link" @click=${contactSupport}>Contact support</button>
      <span id="loginVersionTag" class="app-version-display">${appVersion() ? `v${appVersion()}` : ''}</span>
    </footer>
  </div>`;
}

/**
 * The username loses spaces at its ends, the password doesn't. The device header is left out
 * altogether when there is no fingerprint.
 */
async function signIn(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  // Taken while the event is still being dispatched; later currentTarget would be null.
  const form = event.currentTarget as HTMLFormElement;
  const fingerprint = getDeviceFingerprint();
  await submit(form, 'loginMessage', 'Signing in...', () =>
    postOpenly(
      '/api/login',
      { username: field('loginUsername').value.trim(), password: field('loginPassword').value },
      { headers: fingerprint ? { 'x-device-fingerprint': fingerprint } : {} },
    ),
  );
}

async function register(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  const form = event.currentTarget as HTMLFormElement;
  // The browser can't compare two fields by markup alone, so this is done here, before anything is
  // stored or sent.
  if (field('regPassword').value !== field('regConfirmPassword').value) {
    showMessage('registerMessage', 'Passwords do not match', 'error');
    field('regConfirmPassword').focus();
    return;
  }
  const { username, email, password } = Object.fromEntries(new FormData(form));
  // Stored before the request, so the address is remembered even when the registration fails. The
  // support dialog can then fill it in. FormData values may also be files by type, hence the
  // String().
  writeStored('lastKnownEmail', String(email));
  await submit(form, 'registerMessage', 'Creating account...', () =>
    postOpenly('/api/register', { username, email, password }),
  );
}

/** Both forms end in a session, or in a sentence that says why not. */
async function submit(
  form: HTMLFormElement,
  messageId: string,
  busyText: string,
  send: () => Promise<{ token: string; user: User }>,
): Promise<void> {
  // Removes the sentence of an earlier attempt, so that it doesn't stand there while the new one
  // runs.
  showMessage(messageId, null);
  await withBusyButton(form, busyText, async () => {
    try {
      const { token, user } = await send();
      // Reached only with a session in hand. After a refusal the fields keep their contents, and
      // the user can correct them; after a success no password stays behind in the kept form.
      form.reset();
      // Awaited inside the try, so an error while entering is also shown in the form, and the
      // button stays busy until the sign-in has been announced.
      await enter(token, user);
    } catch (error) {
      // The error from the request is a wrapper here, and the test looks at its cause. An
      // unreachable server gets a drawn notice in the message's place, any other failure its plain
      // sentence.
      const hasNoAnswer = isServiceUnreachableError((error as Error).cause);
      if (hasNoAnswer) draw(field(messageId), localServerUnreachable());
      else showMessage(messageId, (error as Error).message, 'error');
    }
  });
}

/**
 * The session is stored before the sign-in is announced, so whatever reacts to the announcement
 * can already rely on it. The remembered address is replaced only when the user has one.
 */
async function enter(token: string, user: User): Promise<void> {
  storeSession(token, user);
  if (user.email) writeStored('lastKnownEmail', user.email);
  setSentryUserContext(user);
  await announceSignedIn();
}

/**
 * Loaded on the first click, which also mounts that module's dialogs. Later clicks get the same
 * module back, so nothing is mounted twice.
 */
async function showForgotPassword(): Promise<void> {
  (await import('./forgotten-password.ts')).showForgotPassword();
}

/**
 * Passes no argument, so the dialog opens with its default context, "lockout".
 */
async function contactSupport(): Promise<void> {
  (await import('./support-message.ts')).showContactSupportModal();
}
