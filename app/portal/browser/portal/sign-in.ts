// Signing in to the portal, creating an account, and the screens behind the links of its e-mails.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { byId, messagePlace, portal, session, showMessage, submitForm, valuesOf } from './session.ts';

/**
 * Shorter than the 3000 ms after which submitForm hides a success message, so the screen changes
 * while that message can still be read.
 */
const signInAfterMs = 2000;
const emailField = html`<label class="field"><span>Email Address</span>
  <input class="form-input" name="email" type="email" autocomplete="username" required></label>`;
/**
 * The browser itself holds back a form with fewer than 8 characters here. The name becomes the
 * property name in the request body, through valuesOf.
 */
const newPassword = (name: string, text = 'Password') => html`<label class="field"><span>${text}</span>
  <input class="form-input" name=${name} type="password" minlength="8" autocomplete="new-password" required></label>`;

/**
 * The caller decides through enter what follows a successful sign-in; this screen only obtains and
 * stores the token.
 */
export function signInScreen(enter: () => Promise<void>): TemplateResult {
  const signIn = async (event: Event) => {
    const form = event.target as HTMLFormElement;
    const isIn = await submitForm(event, 'loginMessage', async () => {
      const { token } = await portal('POST', 'login', valuesOf(form));
      // The token must be stored before enter runs, because requests made from there take it from
      // the session. The null returned next means that no success message is shown.
      session.begin(token);
      return null;
    });
    // Runs outside submitForm, so an error while entering is not shown as a failed sign-in, and
    // the button is enabled again by then.
    if (isIn) await enter();
  };
  return html`<main class="sign-in" id="signInScreen"><form class="card stack" id="loginForm" @submit=${signIn}>
    <h1>Welcome Back</h1><p class="text-muted">Sign in to your customer portal</p>${emailField}
    <label class="field"><span>Password</span>
      <input class="form-input" name="password" type="password" autocomplete="current-password" required></label>
    ${messagePlace('loginMessage')}
    <button class="btn btn-primary btn-wide">Sign In</button>
    <p><button type="button" class="btn-link" @click=${forgotPassword}>Forgot your password?</button></p>
    <p>Don't have an account? <button type="button" class="btn-link" @click=${showRegister}>Register</button></p></form></main>`;
}

/**
 * Works with the address already typed into the sign-in form and answers in that form's message
 * place. It does not pass through submitForm, since its button does not submit the form.
 */
async function forgotPassword(): Promise<void> {
  const field = byId('loginForm').querySelector<HTMLInputElement>('[name="email"]')!;
  // An empty or malformed address makes the browser point at the field, and nothing is sent.
  if (!field.reportValidity()) return;
  try {
    const { message } = await portal('POST', 'forgot-password', { email: field.value });
    showMessage('loginMessage', message, false);
  } catch (error) {
    showMessage('loginMessage', (error as Error).message);
  }
}

/**
 * Starts hidden, and showOnly reveals it. Creating an account does not sign anybody in: no token
 * is stored, and the user is led back to the sign-in form.
 */
export function registerScreen(): TemplateResult {
  const register = async (event: Event) => {
    const form = event.target as HTMLFormElement;
    const isCreated = await submitForm(event, 'registerMessage', async () => {
      // Form values are strings, so the customer's number is taken out and converted: "42" is sent
      // as 42, while email and password go along unchanged.
      const { customerId, ...account } = valuesOf(form);
      const { user } = await portal('POST', 'register', { ...account, customerId: Number(customerId) });
      // It stays beside the sign-in, which would refuse them otherwise.
      if (!user.emailVerified)
        showMessage('loginMessage', 'First open the link that we have sent to your address.', false);
      return 'Account created successfully! Please sign in.';
    });
    // Only after success. A refused registration stays on this screen with its message and what
    // was typed.
    if (isCreated) setTimeout(showLogin, signInAfterMs);
  };
  return html`<main class="sign-in hidden" id="registerScreen"><form class="card stack" @submit=${register}>
    <h1>Create Account</h1><p class="text-muted">Join our customer portal</p>${emailField}${newPassword('password')}
    <label class="field"><span>Customer ID (provided by company)</span>
      <input class="form-input" name="customerId" type="number" min="1" required></label>
    ${messagePlace('registerMessage')}
    <button class="btn btn-primary btn-wide">Create Account</button>
    <p>Already have an account? <button type="button" class="btn-link" @click=${showLogin}>Sign In</button></p></form></main>`;
}

/** Behind the link that proves an address, and behind that of a forgotten password. */
export function passwordScreen(): TemplateResult {
  // Sends the new password with the token from the link, then returns to the sign-in form, as no
  // session begins here.
  const choose = async (event: Event) => {
    const form = event.target as HTMLFormElement;
    // showLinkOutcome puts the token on the form before it reveals this screen, so it is there by
    // the time anybody can submit.
    const token = form.dataset.token!;
    const isDone = await submitForm(event, 'passwordMessage', async () => {
      // The body becomes token and newPassword, the latter from the name of the one input in this
      // form.
      const { message } = await portal('POST', 'reset-password', { token, ...valuesOf(form) });
      // Written on the sign-in screen because that is the one shown next; a text placed here would
      // vanish with this screen.
      showMessage('loginMessage', message, false);
      return null;
    });
    if (isDone) showOnly('signInScreen');
  };
  return html`<main class="sign-in hidden" id="passwordScreen"><form class="card stack" id="passwordForm" @submit=${choose}>
    <h1>Choose your password</h1>${newPassword('newPassword', 'New Password (minimum 8 characters)')}
    ${messagePlace('passwordMessage')}
    <button class="btn btn-primary btn-wide">Save password</button></form></main>`;
}

/**
 * Ids of the screens that take turns. A new one must be listed here, or showOnly will neither show
 * nor hide it.
 */
const screens = ['signInScreen', 'registerScreen', 'passwordScreen'];

/**
 * Shows one screen and hides the others. All the listed screens have to be in the document
 * together, since a missing one makes the loop throw.
 */
function showOnly(id: string): void {
  for (const screen of screens) byId(screen).classList.toggle('hidden', screen !== id);
}

export function showRegister(): void {
  showOnly('registerScreen');
}

export function showLogin(): void {
  showOnly('signInScreen');
}

publish({ showRegister, showLogin });

/** Somebody comes from an e-mail. True when there is something to do first. */
export function showLinkOutcome(): boolean {
  // "#reset=abc123" gives what = "reset" and token = "abc123"; "#verified" gives no token. Any
  // other hash does not match, and the empty list leaves both undefined, so the function returns
  // false and the address stays as it is.
  const [, what, token] = /^#(choose|reset|verified|invalid)(?:=(\w+))?$/.exec(location.hash) ?? [];
  if (!what) return false;
  // The token opens the account: it leaves the address, and with it the history.
  history.replaceState(null, '', location.pathname);
  // A token leads to the password form. Without one, "verified" brings the good news, and the
  // rest, including a "choose" or "reset" that lacks its token, is reported as a link that is not
  // valid.
  if (token) {
    byId('passwordForm').dataset.token = token;
    showOnly('passwordScreen');
  } else if (what === 'verified') {
    showMessage('loginMessage', 'Email verified successfully. You can now log in.', false);
  } else showMessage('loginMessage', 'This link is not valid any more. Please register again, or ask for a new one.');
  return true;
}
