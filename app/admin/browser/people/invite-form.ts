// Lets somebody into a company: with a new account, or with the one that they have already.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { SmartAutocomplete } from '../../../frame/browser/inputs/smart-autocomplete.ts';
import { dropModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { companyIsKnown, state } from '../../../frame/browser/state.ts';
import { refreshUserListsAfterUserMutation } from './people-changes.ts';
import { offerRoles, roleField } from './roles.ts';

/**
 * The little that the forms need to know of a company; rows with more fields fit as well.
 */
export interface TargetCompany {
  id: number;
  name: string;
}

/**
 * Somebody who can be added, as the route for available users answers.
 */
interface Person {
  id: number;
  username: string;
  email: string;
}

/** Kept from the moment when the form opens: another company may be looked at meanwhile. */
let target: TargetCompany;

/**
 * Creates an account in the target company. If the name or address is taken, it can hand over to
 * the other form below.
 */
const inviteModal = mountModal({
  id: 'inviteUserModal',
  formId: 'inviteUserForm',
  title: 'Invite a user',
  size: 'small',
  saveText: 'Invite',
  body: html`<label class="field"><span>User name</span>
      <input class="form-input" id="inviteUsername" name="username" maxlength="50" autocomplete="off" spellcheck="false" required></label>
    <label class="field"><span>E-mail address</span>
      <input class="form-input" type="email" id="inviteEmail" name="email" autocomplete="off" required></label>
    <label class="field"><span>First password</span>
      <input class="form-input" id="invitePassword" name="password" minlength="6" maxlength="128" autocomplete="off" spellcheck="false" required></label>
    ${roleField('inviteRole')}
    <p class="text-muted text-small">No e-mail is sent: tell the user this name and password yourself. At the first sign-in
      they choose a password of their own.</p>`,
  // Aiming comes first: if there is no company it throws, and neither the form nor the roles are
  // touched.
  async onOpen(company?: TargetCompany) {
    await aim(inviteModal, company);
    fillForm(inviteModal.querySelector('form')!);
    await offerRoles('inviteRole');
  },
  async save() {
    // Leaves the password out, so that offerKnownPerson gets the name, address and role without
    // it.
    const { password: _, ...invitation } = readForm(inviteModal);
    try {
      // Spaces may belong to a password.
      const body = { ...invitation, password: field('invitePassword').value };
      const { message } = await request('POST', `/api/companies/${target.id}/users/invite`, body);
      showNotice(message, 'success');
    } catch (error) {
      // A 409 is taken to mean that the account exists. Only then is somebody looked up; other
      // errors go straight on.
      const isTaken = error instanceof RequestError && error.status === 409;
      // False ends the saving before the refresh, as nobody has been added yet. If no one is found
      // or the user declines, the server's own refusal is thrown.
      if (isTaken && (await offerKnownPerson(invitation))) return false;
      throw error;
    }
    // Not awaited, so the form need not wait for the lists behind it.
    void refreshUserListsAfterUserMutation();
  },
});

const existingModal = mountModal({
  id: 'addExistingUserModal',
  title: 'Add Existing User',
  size: 'small',
  saveText: 'Add',
  body: html`<div class="field"><label class="field-label" for="existingUser">User name or e-mail address</label>
      <input class="form-input" id="existingUser" name="name" spellcheck="false" required><div></div>
      <small class="field-hint">Colleagues from your other companies are suggested. Everybody else is found by their exact
        name or address.</small></div>
    ${roleField('existingUserRole')}
    <p class="text-muted text-small" id="inactiveUsersHint"></p>`,
  // The second argument comes from offerKnownPerson, which passes on the name and role chosen
  // there; opened by a button, the form starts without them. The target has to be set before
  // readAvailable builds its path from it.
  async onOpen(company?: TargetCompany, known: { name?: string; roleId?: number } = {}) {
    await aim(existingModal, company);
    const { users, inactiveCount } = await readAvailable();
    const input = field('existingUser');
    input.value = known.name ?? '';
    // The suggestions go into the empty div right after the input, so the two must stay neighbours
    // in the markup.
    SmartAutocomplete.attach<Person>(input, input.nextElementSibling as HTMLElement, {
      items: users,
      label: ({ username }) => username,
      renderItem: ({ username, email }) => html`${username} <span class="text-muted">${email}</span>`,
    });
    // Written at zero too, which wipes the number left from an earlier opening.
    document.getElementById('inactiveUsersHint')!.textContent =
      inactiveCount > 0 ? `Deactivated users can be added once they are active again: ${inactiveCount}` : '';
    await offerRoles('existingUserRole', known.roleId);
  },
  async save() {
    const { name, roleId } = readForm(existingModal);
    // Whether picked or typed, the name is looked up anew, since the suggestions do not cover
    // everybody who can be added.
    const person = await findPerson(name);
    if (!person) return complainAbout(field('existingUser'), 'Nobody of this name or address can be added here.');
    const { message } = await request('POST', `/api/companies/${target.id}/users/${person.id}/add`, { name, roleId });
    showNotice(message, 'success');
    void refreshUserListsAfterUserMutation();
  },
});

/** Without a company it is the open one. */
export function showInviteUserModal(company?: TargetCompany): Promise<boolean> {
  return openModal('inviteUserModal', company);
}

export function showAddExistingUserModal(company?: TargetCompany): Promise<boolean> {
  return openModal('addExistingUserModal', company);
}

/**
 * Fixes the company that all requests of both forms go to, and shows its name.
 */
async function aim(modal: HTMLElement, chosen?: TargetCompany): Promise<void> {
  // Waits only if the open company is needed, and before state.company is read below.
  if (!chosen && state.companyId !== null) await companyIsKnown();
  const company = chosen ?? state.company;
  if (!company) throw new Error('Please select a company before inviting users.');
  // Copies the two fields, so a later switch of the open company does not redirect the form.
  target = { id: company.id, name: company.name };
  modal.querySelector('.modal-subtitle')!.textContent = target.name;
}

/**
 * The name or the address that was typed belongs to somebody. If they can be added, they may be who was meant. True when
 * the user goes on that way.
 */
async function offerKnownPerson({ username, email, roleId }: Record<string, string>): Promise<boolean> {
  // The address decides first; the user name is tried only if the address finds nobody. Both
  // fields are required in the form.
  const person = (await findPerson(email!)) ?? (await findPerson(username!));
  if (!person) return false;
  const agrees = await confirmDialog({
    title: 'Add Existing User',
    message: `${person.username} (${person.email}) has an account already. Is this whom you want to invite?`,
    confirmText: 'Add Existing User',
    cancelText: 'Somebody else',
  });
  if (!agrees) return false;
  // The invitation has to go before the other form opens in its place. That opening is not
  // awaited, so the saving can end. The role comes from the form as text: "3" becomes 3.
  dropModal(inviteModal);
  void openModal('addExistingUserModal', target, { name: person.username, roleId: Number(roleId) });
  return true;
}

/** Who is called exactly so, in any letter case. */
async function findPerson(name: string): Promise<Person | undefined> {
  // The server narrows by the name, but the exact match is made here: "anna" finds "Anna", not
  // "Annabel".
  const { users } = await readAvailable(name);
  return users.find((user) => [user.username, user.email].some((text) => text.toLowerCase() === name.toLowerCase()));
}

/**
 * Needs a target, so it can run only after aim. Encoding keeps special characters intact: "a+b" is
 * sent as "a%2Bb". Without a name the parameter is empty.
 */
function readAvailable(name = ''): Promise<{ users: Person[]; inactiveCount: number }> {
  return request('GET', `/api/companies/${target.id}/available-users?name=${encodeURIComponent(name)}`);
}
