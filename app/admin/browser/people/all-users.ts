// All users of the installation, as a tab of its administration.
import { promptUser } from '../../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RecordList, type RowAction } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { dayOf } from './members.ts';
import { askAndChangePeople, onPeopleChanged } from './people-changes.ts';
import { showTransferPrimaryAdminModal, withAddress } from './primary-admin.ts';
import { showAssignUserModal, showEditUserModal } from './user-forms.ts';

/**
 * A user as the administration's route answers it. The address is null for an account without one,
 * and last_login may be null too.
 */
interface ListedUser {
  id: number;
  username: string;
  email: string | null;
  is_active: boolean;
  is_primary_admin: boolean;
  created_at: string;
  last_login: string | null;
  company_count: number;
}

/**
 * Used in the question as well as in the check, so the two cannot drift apart.
 */
const shortestPassword = 6;
/**
 * Compares with whoever is signed in at the moment of the call. It keeps people from being offered
 * to deactivate or delete themselves.
 */
const isOther = ({ id }: ListedUser) => id !== state.user?.id;

/**
 * An active user gets Edit, Assign, Reset password and Deactivate; an inactive one gets Edit,
 * Reset password, Activate and Delete. Deleting therefore takes two steps from here: deactivate
 * first, then delete.
 */
const actions: RowAction<ListedUser>[] = [
  { text: 'Edit', icon: 'edit', run: showEditUserModal },
  { text: 'Assign to a company', icon: 'company', isOffered: (user) => user.is_active, run: showAssignUserModal },
  { text: 'Reset password', icon: 'lock', run: ({ id, username }) => resetUserPassword(id, username) },
  {
    text: 'Deactivate',
    icon: 'void',
    // The true handed to toggleUserStatus below repeats what this condition has established: the
    // user is active now.
    isOffered: (user) => user.is_active && isOther(user),
    run: ({ id }) => toggleUserStatus(id, true),
  },
  {
    text: 'Activate',
    icon: 'done',
    isOffered: (user) => !user.is_active,
    run: ({ id }) => toggleUserStatus(id, false),
  },
  {
    text: 'Delete permanently',
    icon: 'delete',
    isOffered: (user) => !user.is_active && isOther(user),
    run: ({ id, username }) => deleteUserPermanently(id, username),
  },
];

/**
 * Made at the first load and kept, so that later loads read into the same list.
 */
let list: RecordList<ListedUser, number> | undefined;

/**
 * Draws two empty places: the name of the primary administrator and the list. Both are filled by
 * loadAllUsers, which has to run after this is in the page.
 */
export function allUsersTemplate(): TemplateResult {
  return html`<div class="toolbar"><span>Primary administrator: <strong id="primaryAdminInfo"></strong></span>
      <button type="button" class="btn btn-small" @click=${showTransferPrimaryAdminModal}>Hand on</button></div>
    <div id="allUsersList"></div>`;
}

/** Reads the list and the count of active users anew. */
export async function loadAllUsers(): Promise<void> {
  list ??= mountList(document.getElementById('allUsersList')!);
  await list.load();
}

// A change of people made elsewhere reaches this tab only while it is visible.
onPeopleChanged(() => document.getElementById('allUsersList')?.checkVisibility() && loadAllUsers());

/**
 * The columns and actions are fixed here once, while read runs for the loads and also fills the
 * line above the list.
 */
const mountList = (container: HTMLElement) =>
  new RecordList<ListedUser, number>(container, {
    records: 'users',
    columns: [
      { title: 'User name', show: ({ username }) => username },
      { title: 'E-mail address', className: 'roomy', show: ({ email }) => email || '-' },
      { title: 'Companies', className: 'col-number spare', show: ({ company_count }) => String(company_count) },
      { title: 'Created', className: 'col-date spare', show: ({ created_at }) => dayOf(created_at) },
      {
        title: 'Last sign-in',
        className: 'col-date roomy',
        show: ({ last_login }) => html`${dayOf(last_login, 'Never')}`,
      },
      { title: 'Status', className: 'col-status', show: statusOf },
    ],
    nameOf: ({ username }) => username,
    figures: [{ title: 'Active users', count: (active) => active }],
    search: {},
    // The route answers with all users, and the search is applied here, in any letter case. The
    // summary is the server's own number, so it stays the same whatever the search leaves.
    async read(query) {
      const answer = await request<{ users: ListedUser[]; totalUsers: number }>('GET', '/api/admin/users');
      // Looks through the whole answer before the search narrows it; otherwise a search for
      // somebody else would show the role as not assigned.
      showPrimaryAdmin(answer.users.find((user) => user.is_primary_admin));
      const wanted = (query.get('search') ?? '').toLowerCase();
      const rows = answer.users.filter((user) => `${user.username} ${user.email}`.toLowerCase().includes(wanted));
      return { rows, summary: answer.totalUsers };
    },
    open: showEditUserModal,
    // Whoever administers the installation may only read in the company that is open, and still do all of this.
    rowActions: actions.map((action) => ({ ...action, reads: true })),
    empty: { icon: 'people', title: 'No users', text: 'People appear here as soon as they have an account.' },
  });

/**
 * Inactivity goes first: a deactivated primary administrator shows as "Inactive", not by the role.
 */
function statusOf({ is_active: isActive, is_primary_admin: isPrimaryAdmin }: ListedUser): TemplateResult {
  if (!isActive) return html`<span class="status">Inactive</span>`;
  return html`<span class="status status-paid">${isPrimaryAdmin ? 'Primary admin' : 'Active'}</span>`;
}

/**
 * Writes into the toolbar, outside the list's own container. Without a holder it says so in the
 * colour of a danger.
 */
function showPrimaryAdmin(holder: ListedUser | undefined): void {
  const name = holder ? withAddress(holder) : html`<span class="text-danger">Not assigned</span>`;
  draw(document.getElementById('primaryAdminInfo')!, name);
}

/**
 * Expects the present state and asks for the opposite. One word serves the path and the texts: for
 * the active user 5 it calls PATCH /api/admin/users/5/deactivate and reports "User deactivated
 * successfully".
 */
export async function toggleUserStatus(userId: number, isActive: boolean): Promise<void> {
  const action = isActive ? 'deactivate' : 'activate';
  await askAndChangePeople({
    title: isActive ? 'Deactivate user' : 'Activate user',
    message: `Are you sure you want to ${action} this user?`,
    confirmText: isActive ? 'Deactivate' : 'Activate',
    method: 'PATCH',
    path: `/api/admin/users/${userId}/${action}`,
    done: `User ${action}d successfully`,
    refused: `Failed to ${action} user: `,
  });
}

/**
 * Asks twice, first for the password and then for consent, since the user's old password stops
 * being the one to use.
 */
export async function resetUserPassword(userId: number, username: string): Promise<void> {
  const question = `Reset password for ${username}\n\nEnter new password (min ${shortestPassword} characters):`;
  const newPassword = await promptUser(question, '', { title: 'Reset Password', password: true });
  // Cancelling and leaving the field empty both end here, without a message.
  if (!newPassword) return;
  // Five characters bring the notice and end the attempt, so the action has to be started again;
  // six go on. Spaces count, as nothing is trimmed.
  if (newPassword.length < shortestPassword) {
    showNotice(`Password must be at least ${shortestPassword} characters long`, 'error');
    return;
  }
  // The password travels in the body, which keeps it out of the path.
  await askAndChangePeople({
    title: 'Reset Password',
    message: `Are you sure you want to reset the password for ${username}?\n\nThe user will need to use the new password to log in.`,
    confirmText: 'Reset',
    method: 'POST',
    path: `/api/users/${userId}/reset-password`,
    body: { newPassword },
    done: `Password reset successfully for ${username}`,
    refused: 'Failed to reset password: ',
  });
}

/**
 * Does not look at is_active itself; the row action offers it for inactive users. Unlike the two
 * functions above, it gives no text of its own to put before a refusal.
 */
export async function deleteUserPermanently(userId: number, username: string): Promise<void> {
  await askAndChangePeople({
    title: 'Delete user',
    message: `Permanently delete the user "${username}"?

This frees up the username and email so they can be reused. It cannot be undone.

(If the user has any accounting history, deletion will be blocked — keep them deactivated instead.)`,
    confirmText: 'Delete permanently',
    danger: true,
    method: 'DELETE',
    path: `/api/users/${userId}`,
    done: `User "${username}" deleted permanently`,
  });
}
