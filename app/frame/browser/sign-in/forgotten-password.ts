// A forgotten password: a code by e-mail, and the new password with that code.
import { html } from '../draw.ts';
import { closeModal, mountModal, openModal } from '../modal.ts';
import { showNotice } from '../notice.ts';
import { postOpenly, withBusyButton } from '../requests/open-request.ts';
import { showMessage } from '../screens.ts';

/** How long the server's answer stays on screen before the next step takes its place. */
const readingMs = 2000;
/**
 * Checked in submitResetPassword, where "abcde" is refused and "abcdef" passes. The error sentence
 * and the hint under the field spell out the 6 themselves, so all three have to change together.
 */
const shortestPassword = 6;

// Runs once, when the module is first loaded. The handlers can be named here because function
// declarations are hoisted. The submit button stands outside the form and reaches it through its
// form attribute. With novalidate the browser doesn't check the field, so an empty address gets
// the sentence from submitForgotPassword instead of a browser bubble.
mountModal({
  id: 'forgotPasswordModal',
  title: 'Forgot your password?',
  subtitle: 'We send a reset code to your email address.',
  size: 'small',
  body: html`<form id="forgotPasswordForm" class="stack" data-unguarded novalidate @submit=${submitForgotPassword}>
    <div id="forgotPasswordMessage"></div>
    <label class="field"><span>Email</span>
      <input id="forgotPasswordEmail" class="form-input" type="email" autocomplete="email"></label>
  </form>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${enterCode}>I have a code</button>
    <span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" form="forgotPasswordForm">Send Reset Code</button>`,
  onOpen: () => emptyForm('forgotPassword'),
});

mountModal({
  id: 'resetPasswordModal',
  title: 'Choose a new password',
  size: 'small',
  body: html`<form id="resetPasswordForm" class="stack" data-unguarded @submit=${submitResetPassword}>
    <div id="resetPasswordMessage"></div>
    <label class="field"><span>Reset code</span>
      <input id="resetCode" class="form-input" autocomplete="one-time-code" autocapitalize="characters"
        spellcheck="false"></label>
    <label class="field"><span>New password</span>
      <input id="newPasswordReset" class="form-input" type="password" autocomplete="new-password">
      <span class="field-hint">At least 6 characters</span></label>
    <label class="field"><span>Confirm new password</span>
      <input id="confirmPasswordReset" class="form-input" type="password" autocomplete="new-password"></label>
  </form>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" form="resetPasswordForm">Reset Password</button>`,
  onOpen: () => emptyForm('resetPassword'),
});

export const showForgotPassword = () => openModal('forgotPasswordModal');
export const closeForgotPasswordModal = () => closeModal('forgotPasswordModal');
export const showResetPasswordModal = () => openModal('resetPasswordModal');
export const closeResetPasswordModal = () => closeModal('resetPasswordModal');

/**
 * Refuses an empty address without a request. Otherwise send shows the outcome in the form, and
 * only a success leads on to the dialog for the code.
 */
export async function submitForgotPassword(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  const email = typedIn('forgotPasswordEmail').trim();
  if (email === '') {
    showMessage('forgotPasswordMessage', 'Please enter your email address', 'error');
    return;
  }
  const isSent = await send(
    'forgotPassword',
    'Sending...',
    '/api/auth/forgot-password',
    { email },
    'Failed to send reset email',
  );
  if (isSent) setTimeout(enterCode, readingMs);
}

export async function submitResetPassword(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  // The autocapitalize attribute only affects on-screen keyboards, so the capitals are made here:
  // " ab12c " is sent as "AB12C". The password is taken exactly as typed, spaces included.
  const token = typedIn('resetCode').trim().toUpperCase();
  const newPassword = typedIn('newPasswordReset');
  // Each link is either false or a sentence, and the first sentence wins. With a code, "abcde" and
  // a different confirmation, the result is the one about length; the mismatch shows up only once
  // the length is right. When all three hold, problem is false.
  const problem =
    (token === '' && 'Please enter the reset code from your email') ||
    (newPassword.length < shortestPassword && 'Password must be at least 6 characters') ||
    (newPassword !== typedIn('confirmPasswordReset') && 'Passwords do not match');
  if (problem) {
    showMessage('resetPasswordMessage', problem, 'error');
    return;
  }
  const body = { token, newPassword };
  const isSet = await send(
    'resetPassword',
    'Resetting...',
    '/api/auth/reset-password',
    body,
    'Failed to reset password',
  );
  if (!isSet) return;
  // The success message has its reading time inside the dialog first. The notice waits until the
  // dialog has closed, because it tells the user what to do next.
  setTimeout(async () => {
    await closeResetPasswordModal();
    showNotice('Password reset successful! Please log in with your new password.', 'success');
  }, readingMs);
}

async function enterCode(): Promise<void> {
  await closeForgotPasswordModal();
  await showResetPasswordModal();
}

/** Shows the server's answer in the form's own place. True when it was a success. */
async function send(form: string, busyText: string, address: string, body: object, failure: string): Promise<boolean> {
  // Set inside the callback and read after it, since the callback's own result isn't used. It
  // stays false when the request throws, and the error ends here as a message, so callers only
  // need to test the boolean.
  let isDone = false;
  // The ids are built from the prefix: "resetPassword" leads to resetPasswordForm and
  // resetPasswordMessage. Renaming one of them in the markup breaks send and emptyForm.
  await withBusyButton(document.getElementById(`${form}Form`) as HTMLFormElement, busyText, async () => {
    try {
      const { message } = await postOpenly(address, body, { failure });
      showMessage(`${form}Message`, message, 'success');
      isDone = true;
    } catch (error) {
      showMessage(`${form}Message`, (error as Error).message, 'error');
    }
  });
  return isDone;
}

/**
 * Called on each opening, so that no password, code or message from an earlier attempt is still
 * there. The inputs have no value attribute, so reset() leaves them empty.
 */
function emptyForm(form: string): void {
  (document.getElementById(`${form}Form`) as HTMLFormElement).reset();
  showMessage(`${form}Message`, null);
}

function typedIn(id: string): string {
  return (document.getElementById(id) as HTMLInputElement).value;
}
