// The people of one company, for whoever administers the installation: they need no access to its books for that.
import { draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { state } from '../../../frame/browser/state.ts';
import { showAddExistingUserModal, showInviteUserModal, type TargetCompany } from './invite-form.ts';
import { changeRoleOf, grantCfoCenterIn, type Member, membersTable, readMembers, removeFrom } from './members.ts';
import { onPeopleChanged } from './people-changes.ts';

/**
 * The company whose people are shown. Opening the modal sets it, and the footer, the rows and the
 * reloads read it from here.
 */
let managed: TargetCompany;

/**
 * Mounted when the module is evaluated, before any company is chosen. The footer therefore uses
 * functions that read managed at the click; its value at mounting would be undefined.
 */
const modal = mountModal({
  id: 'manageCompanyUsersModal',
  title: 'Company users',
  size: 'large',
  body: html`<div id="manageCompanyUsers"></div>`,
  footer: html`<button type="button" class="btn" @click=${() => showAddExistingUserModal(managed)}>Add Existing User</button>
    <button type="button" class="btn" @click=${showCreateUserForCompanyModal}>Invite a user</button>
    <span class="spacer"></span>
    <button type="button" class="btn btn-primary" data-close>Done</button>`,
  // The company is stored first, because showMembers takes the id from it.
  async onOpen(company: TargetCompany) {
    managed = company;
    modal.querySelector('.modal-title')!.textContent = `Users of ${company.name}`;
    await showMembers();
  },
});

// An open modal also means that managed is set, which showMembers relies on.
onPeopleChanged(() => isModalOpen('manageCompanyUsersModal') && showMembers());

export function showCompanyUsersModal(company: TargetCompany): Promise<boolean> {
  return openModal('manageCompanyUsersModal', company);
}

/** Somebody new for the company whose people are shown. */
export function showCreateUserForCompanyModal(): Promise<boolean> {
  // Names the company explicitly; without it the form would take the one that is open in the
  // program.
  return showInviteUserModal(managed);
}

/**
 * Serves the opening and each later change of people. Without a result the table is left as it
 * stands.
 */
async function showMembers(): Promise<void> {
  const members = await latest(modal, readMembers(managed.id));
  if (members) displayManageCompanyUsers(members);
}

function displayManageCompanyUsers(members: readonly Member[]): void {
  // Inactive members stay in the table but not in this number: five members, one of them inactive,
  // give "4 active".
  const active = members.filter((member) => member.is_active).length;
  modal.querySelector('.modal-subtitle')!.textContent = `${active} active`;
  // Inactive people get a note in place of actions, and nobody is offered to remove themselves.
  // Roles are not consulted, unlike in the settings of a company, since whoever works here need
  // not be a member.
  draw(
    document.getElementById('manageCompanyUsers')!,
    membersTable(members, 'No users assigned to this company yet.', ({ user_id: id, is_active: isActive }) =>
      isActive
        ? {
            grantCfoCenter: (member, enabled) => grantCfoCenterIn(managed.id, member, enabled),
            changeRole: (member) => changeRoleOf(managed.id, member),
            remove: id === state.user?.id ? undefined : removeFromManagedCompany,
          }
        : { note: 'User is inactive' },
    ),
  );
}

/**
 * Same removal as in the settings, with a question and messages of its own.
 */
function removeFromManagedCompany({ user_id: id, username }: Member): Promise<void> {
  const question = `Remove ${username} from this company?\n\nThis will revoke their access to this company file.`;
  return removeFrom(managed.id, id, question, {
    done: `${username} removed from company`,
    refused: 'Failed to remove user: ',
  });
}
