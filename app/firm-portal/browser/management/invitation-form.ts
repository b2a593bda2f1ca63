// Invites one of the company's people to the portal.
import { copyText } from '../../../frame/browser/clipboard.ts';
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { Invitation } from '../../common/firm-portal.ts';
import { portalChanged } from './changes.ts';
import { inviteLink } from './invite-link.ts';

const modalId = 'firmInvitationModal';

mountModal({
  id: modalId,
  title: 'Invite a client',
  size: 'small',
  body: html`<div class="stack"><label class="field"><span>Name</span>
      <input class="form-input" id="fpInviteClientName" autocomplete="off"></label>
    <label class="field"><span>Email</span>
      <input class="form-input" id="fpInviteEmail" type="email" autocomplete="off" required></label></div>`,
  saveText: 'Send invitation',
  // The form stays mounted between openings, so without this the last client's name and address
  // would still stand in it.
  onOpen() {
    for (const id of ['fpInviteClientName', 'fpInviteEmail']) field(id).value = '';
  },
  save: sendFirmPortalInvitation,
});

export const openFirmInvitationModal = (): Promise<boolean> => openModal(modalId);

/**
 * The steps build on each other: the POST creates the invitation, its code makes the link, and the
 * link is on the clipboard before the mail is tried. If the POST fails, nothing after it runs.
 */
async function sendFirmPortalInvitation(): Promise<void> {
  const { companyId } = state;
  const [clientName, email] = [field('fpInviteClientName').value.trim(), field('fpInviteEmail').value.trim()];
  const { invitation } = await request<{ invitation: Invitation }>('POST', '/api/firm-portal/invitations', {
    companyId,
    clientName,
    email,
  });
  // inviteLink asks the server for the portal's address first. A refusal by the clipboard doesn't
  // stop the invitation; it only leaves out the last notice.
  const isCopied = await copyText(await inviteLink(invitation.invitation_code));
  const notice = { companyId, email, clientName, invitationCode: invitation.invitation_code };
  const reason = await mail(notice);
  // The invitation exists either way, so a mail that hasn't left is a warning and not an error.
  if (reason === null) showNotice(`Invitation sent to ${email}`, 'success');
  else showNotice(`No e-mail has left: ${reason}. Please send the link yourself.`, 'warning', `${email} is invited`);
  if (isCopied) showNotice('Invitation link copied to clipboard!', 'info');
  // Announced even when no mail has left, because the list has a new invitation all the same.
  await portalChanged();
}

/** Why it did not leave; null when it did. */
async function mail(notice: object): Promise<string | null> {
  // A failed request becomes a text here and not an exception, so sendFirmPortalInvitation still
  // reaches its notices and the announcement.
  try {
    const { emailSent, reason } = await request('POST', '/api/firm-portal/notify/invitation', notice);
    // With || an empty reason gets the general text too; ?? would let it through and leave a gap
    // in the warning.
    return emailSent ? null : reason || 'the mail service did not take it';
  } catch (error) {
    return (error as Error).message;
  }
}
