// Who was invited to the portal, and what became of it.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { copyText } from '../../../frame/browser/clipboard.ts';
import { promptUser } from '../../../frame/browser/dialogs.ts';
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { ListedInvitation } from '../../common/firm-portal.ts';
import { portalChanged } from './changes.ts';
import { openFirmInvitationModal } from './invitation-form.ts';
import { inviteLink } from './invite-link.ts';

/**
 * Cuts a moment down to its day, for the two date columns.
 */
const day = (moment: string) => formatDateDisplay(localDateStr(new Date(moment)));
/**
 * The status may still say pending after the end has passed, so the clock of this browser has a
 * say as well. An invitation that ends at noon is open at 11:59 and no longer at 12:00 sharp. A
 * date that can't be parsed gives NaN, and the comparison then makes it not open.
 */
const isOpen = ({ status, expires_at: end }: ListedInvitation) => status === 'pending' && Date.parse(end) > Date.now();

/**
 * isOpen decides three things alike: whether the end is shown, whether the link can be copied, and
 * whether the status reads Pending. Change the rule there and all three stay in step.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<ListedInvitation, unknown>(pane, {
    records: 'invitations',
    columns: [
      { title: 'Email', show: ({ email }) => email },
      { title: 'Name', className: 'roomy', show: ({ client_name: name }) => name ?? '' },
      { title: 'Invited by', className: 'spare', show: ({ invited_by_name: name }) => name ?? '' },
      { title: 'Invited', className: 'col-date', show: ({ created_at: created }) => day(created) },
      { title: 'Expires', className: 'col-date roomy', show: (each) => (isOpen(each) ? day(each.expires_at) : '') },
      { title: 'Status', className: 'col-status', show: statusOf },
    ],
    nameOf: ({ email }) => email,
    async read() {
      const { invitations } = await request('GET', `/api/firm-portal/invitations/${state.companyId}`);
      return { rows: invitations };
    },
    rowActions: [
      {
        text: 'Copy link',
        icon: 'copy',
        isOffered: isOpen,
        // The link isn't part of the row; it is put together from the code at the click.
        run: ({ invitation_code: code }) => copyFirmInviteLink(code),
      },
      {
        text: 'Revoke',
        icon: 'delete',
        // Wider than isOpen: an accepted or expired invitation can be revoked too, but none can be
        // revoked twice.
        isOffered: ({ status }) => status !== 'revoked',
        run: ({ id }) => revokeFirmInvitation(id),
      },
    ],
    create: { text: 'Invite a client', icon: 'add', run: openFirmInvitationModal },
    empty: {
      icon: 'mail',
      title: 'Nobody was invited yet',
      text: "Each of the company's people gets an e-mail with a link, and chooses a password behind it.",
    },
  });

/**
 * The order counts. A pending invitation past its end fails isOpen, isn't accepted, and so comes
 * out as Expired at the bottom, though its stored status is still pending.
 */
function statusOf(invitation: ListedInvitation): TemplateResult {
  if (isOpen(invitation)) return html`<span class="status status-soon">Pending</span>`;
  if (invitation.status === 'accepted') return html`<span class="status status-paid">Accepted</span>`;
  return html`<span class="status status-void">${invitation.status === 'revoked' ? 'Revoked' : 'Expired'}</span>`;
}

/**
 * If the clipboard refuses, a dialog shows the link to copy by hand, so the person gets it either
 * way.
 */
export async function copyFirmInviteLink(code: string): Promise<void> {
  const link = await inviteLink(code);
  if (await copyText(link)) showNotice('Invitation link copied to clipboard', 'success');
  else
    await promptUser('Clipboard unavailable. Copy this invitation link manually:', link, { title: 'Invitation Link' });
}

/**
 * The question comes first and the DELETE follows only on a yes. The change is announced only if
 * askAndSend reports it done.
 */
export async function revokeFirmInvitation(id: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Revoke invitation',
    message: 'Are you sure you want to revoke this invitation?',
    confirmText: 'Revoke',
    danger: true,
    method: 'DELETE',
    path: `/api/firm-portal/invitations/${id}`,
  });
  if (isDone) await portalChanged();
}
