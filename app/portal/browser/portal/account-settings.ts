// What customers change about themselves: their details, their address, their password, and which e-mails they want.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { tell } from '../questions.ts';
import { byId, messagePlace, portal, showMessage, submitForm, valuesOf } from './session.ts';

/**
 * Leaves the success message of the e-mail dialog readable for two seconds before the dialog
 * closes.
 */
const closeAfterMs = 2000;
/**
 * Compared exactly, capitals included. The label, the check and the error message all take it from
 * here, so they cannot drift apart.
 */
const deletionText = 'DELETE MY ACCOUNT';

/**
 * Each key is at once the name of an input, the property read from the profile and the property
 * sent back, so renaming one changes what the server is asked to store. The order is that of the
 * form.
 */
const profileFields = {
  name: 'Name',
  phone: 'Phone',
  companyName: 'Company Name',
  address: 'Address',
  city: 'City',
  state: 'State',
  zip: 'ZIP Code',
  country: 'Country',
};

/**
 * The keys name both the checkboxes and the properties of the notification settings, read and
 * written alike.
 */
const mailChoices = {
  emailInvoices: 'Email me when new invoices are created',
  emailReceipts: 'Email me payment receipts',
  emailSubscriptions: 'Email me subscription updates',
  emailMarketing: 'Email me marketing and promotional offers',
};

/**
 * Draws the forms empty; showSettings puts the values in, so it can only run once this template is
 * on the page.
 */
export function settingsScreen(): TemplateResult {
  const profile = Object.entries(profileFields).map(
    ([name, text]) => html`<label class="field"><span>${text}</span><input class="form-input" name=${name}></label>`,
  );
  const choices = Object.entries(mailChoices).map(
    ([name, text]) => html`<label class="checkbox"><input type="checkbox" name=${name}> ${text}</label>`,
  );
  return html`<form class="card stack" id="profileForm" @submit=${saveProfile}><h2>Profile Information</h2>
      <div class="form-grid">${profile}</div>${messagePlace('profileMessage')}
      <div class="buttons"><button class="btn btn-primary">Update Profile</button></div></form>
    <section class="card stack"><h2>Email & Password</h2>
      <div class="buttons"><button type="button" class="btn" @click=${openChangeEmailModal}>Change Email</button>
        <button type="button" class="btn" @click=${openChangePasswordModal}>Change Password</button></div></section>
    <form class="card stack" id="notificationForm" @submit=${savePreferences}><h2>Notification Preferences</h2>${choices}
      ${messagePlace('notificationMessage')}
      <div class="buttons"><button class="btn">Save Preferences</button></div></form>
    <section class="card stack"><h2>Danger Zone</h2>
      <div class="buttons"><button type="button" class="btn btn-danger" @click=${openDeleteAccountModal}>Delete Account</button></div></section>`;
}

/** What can't be read leaves its fields as they were. */
export async function showSettings(): Promise<void> {
  // The two requests fail independently: ignore swallows the failure of one, and the other still
  // fills its form. As the second argument of then it covers the request alone, not an error
  // thrown while the fields are being filled.
  await portal('GET', 'account/profile').then(({ profile }) => {
    // The server nests the address, the form is flat. A street "1 Quay" with the city "Portland"
    // becomes address "1 Quay" and city "Portland".
    const { street: address, ...place } = profile.address;
    // The address comes last because the spread profile brings an object under the same key, which
    // would otherwise end up in the field.
    const values: Record<string, string | null> = { ...profile, ...place, address };
    // A missing value has to become an empty string, since an input given undefined shows that
    // word.
    for (const name of Object.keys(profileFields))
      byId('profileForm').querySelector<HTMLInputElement>(`[name="${name}"]`)!.value = values[name] ?? '';
  }, ignore);
  await portal('GET', 'account/notifications').then(({ notifications }) => {
    for (const name of Object.keys(mailChoices)) choiceOf(name).checked = notifications[name];
  }, ignore);
}

const ignore = () => {};
const choiceOf = (name: string) => byId('notificationForm').querySelector<HTMLInputElement>(`[name="${name}"]`)!;

/**
 * The text returned from the callback is the success message, shown in the place named by the
 * second argument.
 */
function saveProfile(event: Event): Promise<boolean> {
  return submitForm(event, 'profileMessage', async () => {
    await portal('PATCH', 'account/profile', valuesOf(byId<HTMLFormElement>('profileForm')));
    return 'Profile updated successfully';
  });
}

function savePreferences(event: Event): Promise<boolean> {
  return submitForm(event, 'notificationMessage', async () => {
    // Read from the boxes themselves because form data omits those that are not ticked, and a
    // choice that was switched off has to be sent as false.
    const choices = Object.keys(mailChoices).map((name) => [name, choiceOf(name).checked]);
    await portal('PATCH', 'account/notifications', Object.fromEntries(choices));
    return 'Preferences updated successfully';
  });
}

/**
 * The caller hands in logout, which the password and deletion dialogs need once they succeed.
 */
export function settingsDialogs(logout: () => void): TemplateResult {
  // Only a new password must have 8 characters. A current one needs just one, so the form never
  // blocks a password that the server may still accept.
  const password = (name: string, text: string, isNew = false) => html`<label class="field"><span>${text}</span>
    <input class="form-input" name=${name} type="password" autocomplete=${isNew ? 'new-password' : 'current-password'}
      minlength=${isNew ? 8 : 1} required></label>`;
  // The ids of the title and of the message place derive from the dialog's id. The submit
  // functions spell out names such as changeEmailModalMessage, so an id has to be changed in both
  // places. The close event also fires on Escape, so typed passwords are cleared however the
  // dialog is left.
  const dialog = (
    id: string,
    title: string,
    fields: unknown,
    button: string,
    look: string,
    send: (event: Event) => unknown,
  ) =>
    html`<dialog id=${id} aria-labelledby="${id}Title" @close=${() => emptyForm(id)}><form class="stack" @submit=${send}>
      <h2 id="${id}Title">${title}</h2>${fields}${messagePlace(`${id}Message`)}
      <div class="buttons"><button type="button" class="btn btn-quiet" @click=${() => close(id)}>Close</button>
        <button class="btn ${look}">${button}</button></div></form></dialog>`;
  return html`${dialog(
    'changeEmailModal',
    'Change Email',
    html`<label class="field"><span>New Email Address</span><input class="form-input" name="newEmail" type="email" required></label>
      ${password('password', 'Current Password (for confirmation)')}`,
    'Change Email',
    'btn-primary',
    changeEmail,
  )}
  ${dialog(
    'changePasswordModal',
    'Change Password',
    html`${password('currentPassword', 'Current Password')}${password('newPassword', 'New Password (minimum 8 characters)', true)}
      ${password('confirmation', 'Confirm New Password', true)}`,
    'Change Password',
    'btn-primary',
    (event) => changePassword(event, logout),
  )}
  ${dialog(
    'deleteAccountModal',
    'Delete Account',
    html`<p><strong>Warning:</strong> This action cannot be undone. All your data will be permanently deleted after 30 days.</p>
      <label class="field"><span>Type "${deletionText}" to confirm</span><input class="form-input" name="confirmationText" autocomplete="off" required></label>
      ${password('password', 'Enter your password to confirm')}`,
    'Delete My Account',
    'btn-danger',
    (event) => deleteAccount(event, logout),
  )}`;
}

const open = (id: string) => byId<HTMLDialogElement>(id).showModal();
const close = (id: string) => byId<HTMLDialogElement>(id).close();

/**
 * Resetting returns the fields to their initial values, which are empty because the templates set
 * none. The old message goes too, so it does not greet the next opening.
 */
function emptyForm(id: string): void {
  byId(id).querySelector('form')!.reset();
  showMessage(`${id}Message`, '');
}

async function changeEmail(event: Event): Promise<void> {
  const isChanged = await submitForm(event, 'changeEmailModalMessage', async () => {
    await portal('POST', 'account/change-email', valuesOf(event.target as HTMLFormElement));
    return 'Email changed successfully! Please verify your new email.';
  });
  // Closing late does no harm if the customer has closed the dialog already, since closing a
  // closed dialog does nothing.
  if (isChanged) setTimeout(closeChangeEmailModal, closeAfterMs);
}

async function changePassword(event: Event, logout: () => void): Promise<void> {
  // The confirmation is split off here, so the server receives the current and the new password
  // only.
  const { confirmation, ...passwords } = valuesOf(event.target as HTMLFormElement);
  const isChanged = await submitForm(event, 'changePasswordModalMessage', async () => {
    // Thrown inside the callback so that it appears in the dialog like an error from the server,
    // and before the request, so nothing is sent.
    if (passwords.newPassword !== confirmation) throw new Error('Passwords do not match');
    await portal('POST', 'account/change-password', passwords);
    // Null leaves the dialog without a success message, because leave tells the customer instead.
    return null;
  });
  if (isChanged)
    await leave(logout, 'Password changed successfully! You will be logged out. Please log in with your new password.');
}

async function deleteAccount(event: Event, logout: () => void): Promise<void> {
  const values = valuesOf(event.target as HTMLFormElement);
  const isDeleted = await submitForm(event, 'deleteAccountModalMessage', async () => {
    // "delete my account" in small letters is refused here, before any request. The typed text
    // then goes to the server along with the password.
    if (values.confirmationText !== deletionText) throw new Error(`You must type "${deletionText}" to confirm`);
    await portal('DELETE', 'account', values);
    return null;
  });
  if (isDeleted)
    await leave(logout, 'Account deleted successfully. Your data will be permanently removed after 30 days.');
}

/**
 * Waits until the customer has confirmed the message; logging out first would change the screen
 * beneath it.
 */
async function leave(logout: () => void, message: string): Promise<void> {
  await tell(message);
  logout();
}

/**
 * These take no arguments, so they can serve directly as click handlers and the event passed to
 * them is ignored.
 */
export const openChangeEmailModal = (): void => open('changeEmailModal');
export const openChangePasswordModal = (): void => open('changePasswordModal');
export const openDeleteAccountModal = (): void => open('deleteAccountModal');
export const closeChangeEmailModal = (): void => close('changeEmailModal');
export const closeChangePasswordModal = (): void => close('changePasswordModal');
export const closeDeleteAccountModal = (): void => close('deleteAccountModal');

// Has to stay below the constants it lists, which cannot be read before they are initialised.
publish({
  openChangeEmailModal,
  openChangePasswordModal,
  openDeleteAccountModal,
  closeChangeEmailModal,
  closeChangePasswordModal,
  closeDeleteAccountModal,
});
