// Changing one's own password: as a screen that a user must pass whose password an administrator has set, and as a
// dialog at any time.
import { draw, html, type TemplateResult } from '../draw.ts';
import { isServiceUnreachableError } from '../health/service-notices.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../modal.ts';
import { showNotice } from '../notice.ts';
import { request } from '../request.ts';
import { withBusyButton } from '../requests/open-request.ts';
import { logout, saveAuthState } from '../requests/session.ts';
import { showMessage, showScreen } from '../screens.ts';
import { announceSignedIn, setUser, state } from '../state.ts';

/**
 * Shared by the dialog's functions: showPasswordChangeModal sets it on each opening, mayClose
 * reads it, and submitModal clears it after a successful change.
 */
let isForced = false;
/** Whoever takes the old password for the valid one would lock themselves out. */
const unanswered = 'No answer came. Try again; if your current password is refused then, the new one holds already.';

mountModal({
  id: 'passwordChangeModal',
  title: 'Change password',
  size: 'small',
  body: html`<form id="passwordChangeForm" class="stack" data-unguarded @submit=${submitModal}>
    <div id="passwordChangeMessage"></div>
    ${passwordFields('change')}
  </form>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" form="passwordChangeForm">Change password</button>`,
  // A function rather than a value, because isForced changes after the dialog has been mounted.
  mayClose: () => !isForced,
  onOpen: () => {
    (document.getElementById('passwordChangeForm') as HTMLFormElement).reset();
    showMessage('passwordChangeMessage', null);
  },
});

/** A forced change can't be closed without a new password. */
export async function showPasswordChangeModal(forced = false): Promise<void> {
  isForced = forced;
  // The second argument of toggle sets the class outright instead of flipping it, so an ordinary
  // opening after a forced one brings the close buttons back. Hiding them only removes the visible
  // ways out; mayClose holds the rule itself.
  for (const control of document.querySelectorAll('#passwordChangeModal :is(.modal-close, [data-close])'))
    control.classList.toggle('hidden', forced);
  await openModal('passwordChangeModal');
}

/**
 * Draws the form into its screen and then shows it. The focus comes last, since an element that
 * isn't displayed can't take it.
 */
export function showPasswordChangeScreen(): void {
  draw(
    document.getElementById('passwordChangeScreen')!,
    html`<div class="screen-card"><main class="card stack">
      <h1>Choose a new password</h1>
      <p class="text-muted">An administrator has set your password. Choose your own before you go on.</p>
      <form id="passwordChangeScreenForm" class="stack" @submit=${submitScreen}>
        <div id="passwordChangeScreenMessage"></div>
        ${passwordFields('screenChange')}
        <button type="submit" class="btn btn-primary btn-wide">Change password</button>
        <button type="button" class="btn-link" @click=${logout}>Sign out</button>
      </form>
    </main></div>`,
  );
  showScreen('passwordChangeScreen');
  document.getElementById('screenChangeCurrentPassword')!.focus();
}

/**
 * The prefix keeps the ids apart when dialog and screen are both in the page: "change" gives
 * changeNewPassword, "screenChange" gives screenChangeNewPassword. The name attributes are the
 * same in both, which is what lets changePassword read either form.
 */
function passwordFields(prefix: string): TemplateResult {
  return html`
    <label class="field"><span>Current password</span>
      <input id=${`${prefix}CurrentPassword`} name="currentPassword" class="form-input" type="password"
        autocomplete="current-password" required></label>
    <label class="field"><span>New password</span>
      <input id=${`${prefix}NewPassword`} name="newPassword" class="form-input" type="password"
        autocomplete="new-password" required><span class="field-hint">At least 6 characters</span></label>
    <label class="field"><span>Confirm new password</span>
      <input id=${`${prefix}ConfirmPassword`} name="confirmation" class="form-input" type="password"
        autocomplete="new-password" required></label>`;
}

/**
 * On a failure the message is already in the form and the user stays on this screen. The sign-in
 * is announced only after the password has been changed.
 */
async function submitScreen(event: SubmitEvent): Promise<void> {
  if (!(await changePassword(event, 'passwordChangeScreenMessage'))) return;
  showNotice('Password changed successfully! Please select a company to continue.', 'success');
  await announceSignedIn();
}

async function submitModal(event: SubmitEvent): Promise<void> {
  if (!(await changePassword(event, 'passwordChangeMessage'))) return;
  // Remembered before the flag is cleared, because the last line still has to know whether a
  // sign-in was waiting for this change.
  const wasForced = isForced;
  // Has to happen before closeModal: as long as isForced is true, mayClose answers false.
  isForced = false;
  markModalSaved('passwordChangeModal');
  await closeModal('passwordChangeModal');
  showNotice('Password changed successfully', 'success');
  if (wasForced) await announceSignedIn();
}

/**
 * Shared by screen and dialog, which differ only in where messages appear and in what follows.
 * Resolves to true only when the request went through; errors of the request become messages and
 * are not thrown on.
 */
async function changePassword(event: SubmitEvent, messageId: string): Promise<boolean> {
  event.preventDefault();
  // Read before the first await, because the browser clears currentTarget once the event has been
  // dispatched.
  const form = event.currentTarget as HTMLFormElement;
  const { currentPassword, newPassword, confirmation } = Object.fromEntries(new FormData(form));
  if (newPassword !== confirmation) {
    showMessage(messageId, 'New passwords do not match', 'error');
    return false;
  }
  let isChanged = false;
  await withBusyButton(form, 'Changing...', async () => {
    try {
      await request('POST', '/api/users/change-password', { currentPassword, newPassword });
      isChanged = true;
    } catch (error) {
      // A SyntaxError is what parsing throws when a reply isn't valid JSON. Like an unreachable
      // service, it leaves open whether the password was changed, so the user gets the sentence
      // that covers both outcomes. Any other error shows its own message.
      const hasNoAnswer = isServiceUnreachableError(error) || error instanceof SyntaxError;
      const sentence = hasNoAnswer ? unanswered : (error as Error).message;
      showMessage(messageId, sentence, 'error');
    }
  });
  // The user in memory still carries the demand for a new password. It is replaced by a copy
  // without it, and saved afterwards, so that the saved state doesn't ask for another change.
  if (isChanged && state.user) {
    setUser({ ...state.user, passwordResetRequired: false });
    saveAuthState();
  }
  return isChanged;
}
