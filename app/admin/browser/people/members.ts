// The people who work in a company, as a table, and what is done with one of them there. The settings show those of the
// open company, the administration of the installation those of any.
import type { SendingOptions } from '../../../frame/browser/asked-changes.ts';
import { addStyles, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { readForm } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import styles from './members.css' with { type: 'text' };
import { askAndChangePeople, refreshUserListsAfterUserMutation } from './people-changes.ts';
import { offerRoles, roleField } from './roles.ts';

// The styles are added once, when this module is first loaded, not each time a table is drawn.
addStyles(styles);

/**
 * One membership as the server tells it: the user's own data beside what holds only in this
 * company, such as the role and access to the CFO center. Moments come as text, and null means
 * there is none, as with last_login for somebody who never signed in.
 */
export interface Member {
  user_id: number;
  username: string;
  email: string | null;
  is_active: boolean;
  last_login: string | null;
  added_at: string | null;
  added_by_username: string | null;
  role_id: number | null;
  role_name: string | null;
  cfo_center_access: boolean;
}

/** What a row offers; nothing where the signed-in user may not do it. */
interface MemberActions {
  /** Why it offers nothing. */
  note?: string;
  /** Opens the company's whole financial position to the member, or closes it. */
  grantCfoCenter?(member: Member, enabled: boolean): unknown;
  /**
   * Without this callback the row simply has no button for it, and the same goes for remove.
   */
  changeRole?(member: Member): unknown;
  remove?(member: Member): unknown;
}

export const readMembers = (companyId: number): Promise<Member[]> =>
  request('GET', `/api/companies/${companyId}/users`);

/**
 * Draws one row for each member, or the text in empty instead of a table without rows. It asks
 * actionsFor once per member at each drawing, so what is offered can differ from row to row.
 */
export function membersTable(
  members: readonly Member[],
  empty: string,
  actionsFor: (member: Member) => MemberActions,
): TemplateResult {
  if (members.length === 0) return html`<p class="text-muted">${empty}</p>`;
  return html`<div class="table-wrap"><table class="table members">
    <thead><tr><th>User</th><th>Role</th><th>CFO center</th><th class="roomy">Added</th><th class="roomy">Last sign-in</th>
      <th><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${members.map((member) => memberRow(member, actionsFor(member)))}</tbody></table></div>`;
}

/**
 * An inactive member stays in the table, greyed and with a badge. A note and buttons don't exclude
 * each other here: whatever actionsFor returned is drawn.
 */
function memberRow(member: Member, { note, grantCfoCenter, changeRole, remove }: MemberActions): TemplateResult {
  const { username, email, is_active: isActive, added_at: addedAt, added_by_username: adder } = member;
  return html`<tr class=${isActive ? nothing : 'text-muted'}>
    <td class="clip" title="${username}, ${email}"><strong>${username}</strong>
      ${isActive ? nothing : html`<span class="badge">INACTIVE</span>`}<br><span class="text-muted">${email || '-'}</span></td>
    <td>${roleBadge(member.role_name)}</td>
    <td>${cfoCenterSwitch(member, grantCfoCenter)}</td>
    <td class="date roomy" title=${adder ? `by ${adder}` : nothing}>${dayOf(addedAt)}${adder ? html`<br><span class="text-muted">by ${adder}</span>` : nothing}</td>
    <td class="date roomy">${dayOf(member.last_login, 'Never')}</td>
    <td>${note && html`<span class="text-muted">${note}</span>`}<div class="toolbar row-tools">
      ${changeRole && rowButton('edit', 'Change Role', () => changeRole(member), `Change the role of ${username}`)}
      ${remove && rowButton('delete', 'Remove', () => remove(member), `Remove ${username}`)}
    </div></td></tr>`;
}

function cfoCenterSwitch(member: Member, grant: MemberActions['grantCfoCenter']): TemplateResult {
  // A member without a role counts as an administrator here: null becomes 'admin', so the switch
  // is on and locked whatever cfo_center_access says. For a bookkeeper the stored access decides,
  // and the switch is locked only where no grantCfoCenter was given.
  const isAlwaysOpen = (member.role_name ?? 'admin') === 'admin';
  return html`<input type="checkbox" class="switch" aria-label="CFO center for ${member.username}"
    title=${isAlwaysOpen ? 'Always open to administrators' : 'Key figures, budgets against actual, month-end close and board packs'}
    ?checked=${isAlwaysOpen || member.cfo_center_access} ?disabled=${isAlwaysOpen || !grant}
    @change=${(event: Event) => grant?.(member, (event.target as HTMLInputElement).checked)}>`;
}

function roleBadge(role: string | null): TemplateResult | string {
  // Having no role is drawn as a danger, because such a member is not restricted; cfoCenterSwitch
  // treats the missing role the same way.
  if (!role)
    return html`<span class="badge badge-danger" title="Works in all of the books, like an administrator">No role</span>`;
  return capitalize(role);
}

/** The day of a moment, as people here count days. */
export function dayOf(moment: string | null, none = '-'): string {
  // Null and the empty text both give the replacement, so dayOf(null, 'Never') is 'Never' and
  // dayOf(null) is '-'.
  return moment ? formatDateDisplay(localDateStr(new Date(moment))) : none;
}

/**
 * Whom the role form is about. onOpen sets it and save reads it, since save gets no arguments of
 * its own.
 */
let changed: { companyId: number; member: Member };

const roleModal = mountModal({
  id: 'changeRoleModal',
  title: 'Change User Role',
  size: 'small',
  body: roleField('newRole'),
  // Takes the arguments that changeRoleOf passes to openModal, in the same order. The member is
  // remembered before the roles are awaited, and the current role is chosen beforehand; a null
  // role_id leaves the empty choice, which the required field doesn't accept.
  async onOpen(companyId: number, member: Member) {
    changed = { companyId, member };
    roleModal.querySelector('.modal-subtitle')!.textContent = member.username;
    await offerRoles('newRole', member.role_id);
  },
  // A refused request throws at the first await, so neither the notice nor the refresh follows.
  async save() {
    const { companyId, member } = changed;
    await request('PUT', `/api/companies/${companyId}/users/${member.user_id}/role`, readForm(roleModal));
    showNotice(`Role updated for ${member.username}`, 'success');
    // Not awaited, so saving is done without waiting for the lists to be renewed.
    void refreshUserListsAfterUserMutation();
  },
});

export function changeRoleOf(companyId: number, member: Member): Promise<boolean> {
  return openModal('changeRoleModal', companyId, member);
}

/**
 * Sends the new position of the switch, which the browser has already moved by then. There is no
 * catch: after a refusal the lists are refreshed and the error still reaches the caller.
 */
export async function grantCfoCenterIn(companyId: number, member: Member, enabled: boolean): Promise<void> {
  const { user_id: id, username } = member;
  try {
    await request('PUT', `/api/companies/${companyId}/users/${id}/cfo-access`, { enabled });
    showNotice(`The CFO center is ${enabled ? 'open' : 'closed'} to ${username}`, 'success');
  } finally {
    // After a refusal the switch goes back to what holds.
    await refreshUserListsAfterUserMutation();
  }
}

/**
 * Asks before it sends. The wording is spread last, so whatever it sets replaces the value given
 * here; the lists are refreshed only if askAndSend reports success.
 */
export function removeFrom(
  companyId: number,
  id: number,
  message: string,
  wording: SendingOptions = {},
): Promise<void> {
  return askAndChangePeople({
    title: 'Remove user',
    message,
    confirmText: 'Remove',
    danger: true,
    method: 'DELETE',
    path: `/api/companies/${companyId}/users/${id}`,
    ...wording,
  });
}
