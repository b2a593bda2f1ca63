// The one user who administers the installation: who that is, handing the role on, and claiming it where nobody has it.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { logout } from '../../../frame/browser/requests/session.ts';

interface User {
  id: number;
  username: string;
  email: string | null;
  is_active: boolean;
  is_primary_admin: boolean;
}

/**
 * Time to read the first notice before the session ends.
 */
const untilSignOutMs = 2000;

const modal = mountModal({
  id: 'transferPrimaryAdminModal',
  formId: 'transferPrimaryAdminForm',
  title: 'Hand on the primary administrator role',
  size: 'small',
  saveText: 'Hand on',
  body: html`<p id="currentPrimaryAdmin"></p>
    <label class="field"><span>New primary administrator</span>
      <select class="form-select" id="newPrimaryAdmin" required></select></label>`,
  // Reads the users anew at each opening, so the holder and the choices are current. Without a
  // holder the line says 'Not assigned', and the filter then leaves out only inactive users.
  async onOpen() {
    const { users } = await request<{ users: User[] }>('GET', '/api/admin/users');
    const holder = users.find((user) => user.is_primary_admin);
    modal.querySelector('#currentPrimaryAdmin')!.textContent = `Now: ${holder ? withAddress(holder) : 'Not assigned'}`;
    draw(
      field('newPrimaryAdmin'),
      html`<option value="">Select user...</option>
        ${users
          .filter((user) => user.is_active && user !== holder)
          .map((user) => html`<option value=${user.id}>${withAddress(user)}</option>`)}`,
    );
  },
  // The confirmation is a second dialog on top of the form. If it is declined, save gives a false
  // value and nothing is sent.
  async save() {
    const agrees = await confirmDialog({
      title: 'Hand on the role',
      message:
        'Are you sure you want to transfer the primary admin role?\n\nYou will lose system-wide administrative access.',
      confirmText: 'Hand on',
      danger: true,
    });
    // The value of a select is text, so '12' is turned into the number 12 for the request.
    return agrees && transferPrimaryAdmin(Number(field('newPrimaryAdmin').value));
  },
});

export function showTransferPrimaryAdminModal(): Promise<boolean> {
  return openModal('transferPrimaryAdminModal');
}

/**
 * Runs only after the confirmation in save. A refusal throws before the timer is set, so the user
 * stays signed in.
 */
async function transferPrimaryAdmin(newPrimaryAdminId: number): Promise<void> {
  const { newPrimaryAdmin } = await request('POST', '/api/admin/transfer-primary-admin', { newPrimaryAdminId });
  showNotice(`Primary admin role transferred to ${newPrimaryAdmin.username}. You will need to log out.`, 'success');
  // The timer isn't awaited: save ends first, and the sign-out follows two seconds later.
  setTimeout(() => {
    showNotice('Primary admin role transferred. Please log in again.', 'info');
    void logout();
  }, untilSignOutMs);
}

/**
 * Asks for no confirmation and signs nobody out; the notice merely tells the user to. A refusal is
 * left to the caller.
 */
export async function bootstrapPrimaryAdmin(userId: number): Promise<void> {
  const { primaryAdmin } = await request('POST', '/api/admin/bootstrap-primary-admin', { userId });
  showNotice(`Primary admin assigned to ${primaryAdmin.username}. Please log out and log back in.`, 'success');
}

export function withAddress({ username, email }: Pick<User, 'username' | 'email'>): string {
  return `${username} (${email || 'No email'})`;
}
