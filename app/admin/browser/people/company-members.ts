// The block of the settings with the people who work in the open company.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { state } from '../../../frame/browser/state.ts';
import { showAddExistingUserModal, showInviteUserModal } from './invite-form.ts';
import { changeRoleOf, grantCfoCenterIn, type Member, membersTable, readMembers, removeFrom } from './members.ts';
import { onPeopleChanged } from './people-changes.ts';
import { bootstrapPrimaryAdmin } from './primary-admin.ts';

/**
 * The container handed over last. Until the settings have shown this block it is undefined, and
 * loading does nothing.
 */
let place: HTMLElement | undefined;

// Skips the request while the block is not to be seen.
onPeopleChanged(() => place?.checkVisibility() && loadCompanyUsers());

/**
 * The place has to be set before loading, which returns at once without it.
 */
export async function showCompanyMembers(container: HTMLElement): Promise<void> {
  place = container;
  await loadCompanyUsers();
}

export async function loadCompanyUsers(): Promise<void> {
  if (state.companyId === null || !place) return;
  // Without a result nothing is drawn and the block stays as it was. An empty list does count as a
  // result and brings the text for a company without users.
  const members = await latest(place, readMembers(state.companyId));
  if (members) displayCompanyUsers(members);
}

/**
 * Takes the rights of the signed-in user from their own row among the members, so the buttons
 * follow the same answer as the table.
 */
function displayCompanyUsers(members: readonly Member[]): void {
  const ownId = state.user?.id;
  // Somebody who is not a member gets an empty role, hence neither the buttons for inviting nor
  // any action in the rows.
  const currentUserRole = members.find((member) => member.user_id === ownId)?.role_name ?? '';
  const isAdmin = currentUserRole === 'admin';
  // A manager may invite, and change roles other than admin. A member without a role is treated
  // like an admin there, so a manager cannot change that one. Removing and the CFO switch take an
  // admin.
  const isManaging = isAdmin || currentUserRole === 'manager';
  place!.classList.add('stack');
  draw(
    place!,
    html`${state.user?.mayClaimPrimaryAdmin ? claimTemplate() : nothing}
      ${
        isManaging
          ? html`<div class="toolbar"><span class="spacer"></span>
              <button type="button" class="btn" @click=${() => showAddExistingUserModal()}>Add Existing User</button>
              <button type="button" class="btn btn-primary" id="inviteUserBtn" @click=${() => showInviteUserModal()}>${icon('add')}Invite a user</button></div>`
          : nothing
      }
      ${membersTable(members, 'No users in this company', (member) => {
        if (member.user_id === ownId) return {};
        const mayChange = isAdmin || (isManaging && (member.role_name ?? 'admin') !== 'admin');
        return {
          grantCfoCenter: isAdmin ? (_, enabled) => grantCfoCenterIn(state.companyId!, member, enabled) : undefined,
          changeRole: mayChange ? () => changeRoleOf(state.companyId!, member) : undefined,
          remove: isAdmin ? removeUserFromCompany : undefined,
        };
      })}`,
  );
}

/**
 * Reads the open company when the button is pressed. The table is drawn only after
 * loadCompanyUsers has found one open.
 */
function removeUserFromCompany({ user_id: id, username }: Member): Promise<void> {
  return removeFrom(state.companyId!, id, `Are you sure you want to remove ${username} from this company?`);
}

/** Installations of older versions may have nobody who administers them. */
function claimTemplate() {
  // The order matters: the flag falls only after the server has agreed, so a refusal leaves the
  // offer standing.
  const claim = async () => {
    try {
      await bootstrapPrimaryAdmin(state.user!.id);
      state.user!.mayClaimPrimaryAdmin = false;
      // Clearing the flag redraws nothing by itself; this reload makes the message disappear.
      await loadCompanyUsers();
    } catch (error) {
      showFailure(error);
    }
  };
  return html`<div class="message message-warning"><p>Nobody administers this installation yet: its users, companies and
      backups. As its first user you may take that role.</p>
    <button type="button" class="btn" @click=${claim}>Become primary administrator</button></div>`;
}
