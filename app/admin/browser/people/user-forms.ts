// What the administration of the installation changes of a user in a form: name and address, and a company more.
import { draw, html } from '../../../frame/browser/draw.ts';
import { field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { refreshUserListsAfterUserMutation } from './people-changes.ts';
import { offerRoles, roleField } from './roles.ts';

/**
 * The part of a user that these forms need. The id goes into the paths, never into a field.
 */
interface User {
  id: number;
  username: string;
  email: string | null;
}

/**
 * The user the open form is about. Both forms share it: each sets it on opening and reads it on
 * saving, which works as long as they aren't open at the same time.
 */
let user: User;

const editModal = mountModal({
  id: 'editUserModal',
  title: 'Edit user',
  size: 'small',
  body: html`<label class="field"><span>User name</span>
      <input class="form-input" name="username" maxlength="50" autocomplete="off" spellcheck="false" required></label>
    <label class="field"><span>E-mail address</span>
      <input class="form-input" type="email" name="email" autocomplete="off" required></label>`,
  // Fills the fields from the row that was clicked, without asking the server again. They are
  // matched by their names, username and email, and the spread hands over a copy.
  onOpen(edited: User) {
    user = edited;
    fillForm(editModal.querySelector('form')!, { ...edited });
  },
  // After a refusal the error leaves save before the notice, and the lists are not refreshed.
  async save() {
    await request('PATCH', `/api/users/${user.id}`, readForm(editModal));
    showNotice('User updated successfully', 'success');
    void refreshUserListsAfterUserMutation();
  },
});

const assignModal = mountModal({
  id: 'assignUserToCompanyModal',
  formId: 'assignUserToCompanyForm',
  title: 'Assign to a company',
  size: 'small',
  saveText: 'Assign',
  body: html`<label class="field"><span>Company</span>
      <select class="form-select" id="assignCompanyId" name="companyId" required></select></label>
    ${roleField('assignRoleId')}`,
  // The user is remembered before anything is awaited, so the form never belongs to the one opened
  // before.
  async onOpen(assigned: User) {
    user = assigned;
    assignModal.querySelector('.modal-subtitle')!.textContent = assigned.username;
    // The two requests don't depend on each other and run side by side; if either fails, the
    // opening fails. No role is passed to offerRoles, so the choice starts empty.
    const [{ companies }] = await Promise.all([request('GET', '/api/admin/companies'), offerRoles('assignRoleId')]);
    draw(
      field('assignCompanyId'),
      html`<option value="">Select company...</option>
        ${companies.map((company: { id: number; name: string }) => html`<option value=${company.id}>${company.name}</option>`)}`,
    );
  },
  async save() {
    // The form supplies companyId and roleId, after the names of its two selects. The notice is
    // the server's own text.
    const { message } = await request('POST', `/api/admin/users/${user.id}/assign-company`, readForm(assignModal));
    showNotice(message, 'success');
    void refreshUserListsAfterUserMutation();
  },
});

export function showEditUserModal(edited: User): Promise<boolean> {
  return openModal('editUserModal', edited);
}

export function showAssignUserModal(assigned: User): Promise<boolean> {
  return openModal('assignUserToCompanyModal', assigned);
}
