// E-mails that tell clients of an invitation, a message or a document. They leave as the company sends its mail, and only to
// people whom the firm has let in or invited: any member could write to anybody in its name otherwise.
import { limitRequests } from '../../../admin/server/attempts.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Markup, markup } from '../../../frame/common/markup.ts';
import { sendCompanyMail } from '../../../frame/server/company-mail.ts';
import { query } from '../../../frame/server/database.ts';
import { publicAddress } from '../../../frame/server/secure/own-address.ts';
import { digestOf } from '../../../portal/server/tokens.ts';
import { usualColors } from '../../common/firm-portal.ts';
import type { FirmCall } from '../firm-access.ts';
import { findSettings, portalPage } from '../settings.ts';

/**
 * The heading is plain text and gets escaped in the template, while body is Markup and goes in as
 * it stands. Without an actionUrl there is no button.
 */
interface Notice {
  heading: string;
  body: Markup;
  actionUrl?: string;
  actionText?: string;
}

/** One mail. `reason` tells why it did not leave. */
export async function sendFirmPortalEmail(
  companyId: number,
  toEmail: string,
  subject: string,
  htmlBody: string,
): Promise<{ sent: boolean; reason?: string }> {
  // An empty or null name becomes undefined, so no blank sender name is handed on.
  const firmName = (await findSettings(companyId))?.firm_name || undefined;
  const result = await sendCompanyMail(companyId, { to: toEmail, subject, html: htmlBody }, firmName);
  return result.sent ? { sent: true } : { sent: false, reason: result.reason };
}

/** Mail programs know no style sheets, so the styles stand at each part. */
export function firmPortalEmailTemplate(firmName: string, { heading, body, actionUrl, actionText }: Notice): string {
  // A mail program that does not know gradients drops the second background and keeps the plain
  // colour before it. The colours are the usual ones, not those in the settings of the company.
  const ground = `background:${usualColors.primary};background:linear-gradient(135deg,${usualColors.primary},${usualColors.secondary});color:#ffffff`;
  return markup`<div style="max-width:600px;margin:0 auto;font-family:Arial,sans-serif;font-size:16px;line-height:24px;color:#1f2937">
    <div style="${ground};padding:24px"><h1 style="margin:0;font-size:22px">${firmName}</h1></div>
    <div style="padding:24px"><h2 style="margin:0 0 16px;font-size:18px">${heading}</h2>${body}
      ${actionUrl && markup`<p style="margin:24px 0"><a href="${actionUrl}" style="${ground};display:inline-block;padding:12px 24px;border-radius:6px;text-decoration:none">${actionText || 'View Portal'}</a></p>`}</div>
    <p style="padding:0 24px 24px;color:#6b7280;font-size:13px">Sent from ${firmName} Client Portal</p></div>`.text;
}

/**
 * Takes Markup only, so a caller has to pass its text through the tag first, which is where it
 * gets escaped.
 */
const box = (content: Markup) =>
  markup`<p style="padding:12px 16px;border-radius:6px;background:#f3f4f6">${content}</p>`;

const findFirmName = async (companyId: number) => (await findSettings(companyId))?.firm_name || 'Your Accountant';

/** Goes to the address that was invited, whatever the request says. Anybody may register and invite, so not without end. */
export async function notifyOfInvitation({ companyId, user, body }: FirmCall) {
  const { clientName, invitationCode } = fieldsOf(body);
  // Codes are looked up by their digest, and only within the company of the call. A missing code
  // becomes the text 'undefined' and is looked up like a wrong one.
  const { rows } = await query<{ email: string }>(
    `SELECT email FROM firm_portal_invitations
     WHERE company_id = $1 AND code_digest = $2 AND status = 'pending' AND expires_at > now()`,
    [companyId, digestOf(String(invitationCode))],
  );
  if (!rows[0]) return { success: true, emailSent: false, reason: 'This invitation is not open any more' };
  // Reached only with an open invitation, so unknown codes use up nothing. The first count covers
  // all companies of the user, the second one address within one company; lower case keeps Ann@
  // and ann@ in the same count.
  await limitRequests([
    { key: `client invitations by user ${user.id}`, most: 50 },
    { key: `client invitations of ${companyId} to ${rows[0].email.toLowerCase()}`, most: 3 },
  ]);
  const firmName = await findFirmName(companyId);
  // The link carries the code as it was sent, which fits since its digest has just matched. The
  // name comes from the request and is escaped by the tag.
  const html = firmPortalEmailTemplate(firmName, {
    heading: "You're Invited!",
    body: markup`<p>Hi ${readText(clientName) ?? 'there'},</p>
      <p><strong>${firmName}</strong> has invited you to access your financial portal. View your reports, shared documents, and communicate with your accountant — all in one place.</p>
      <p>Click the button below to create your account:</p>`,
    actionUrl: publicAddress(`${portalPage}?invite=${invitationCode}`),
    actionText: 'Create Your Account',
  });
  // A subject is plain text, so the name goes in unescaped: Miller & Partners keeps its ampersand.
  const subject = `${firmName} — You're invited to your client portal`;
  const { sent, reason } = await sendFirmPortalEmail(companyId, rows[0].email, subject, html);
  return { success: true, emailSent: sent, reason };
}

export async function notifyOfMessage(call: FirmCall) {
  const preview = readText(fieldsOf(call.body).messagePreview) ?? '';
  const firmName = await findFirmName(call.companyId);
  // No actionUrl here: sendToClients puts in the address of the portal page.
  return sendToClients(call, `${firmName} — New message`, firmName, {
    heading: 'New Message',
    body: markup`<p>You have a new message from <strong>${firmName}</strong>:</p>${box(markup`<em>"${preview}"</em>`)}
      <p>Log in to your portal to view and reply.</p>`,
    actionText: 'View Messages',
  });
}

export async function notifyOfDocument(call: FirmCall) {
  const name = readText(fieldsOf(call.body).documentName) ?? 'Document';
  const firmName = await findFirmName(call.companyId);
  return sendToClients(call, `${firmName} — New document shared: ${name}`, firmName, {
    heading: 'New Document Shared',
    body: markup`<p><strong>${firmName}</strong> has shared a new document with you:</p>${box(markup`📄 <strong>${name}</strong>`)}
      <p>Log in to your portal to download it.</p>`,
    actionText: 'View Documents',
  });
}

/** Mail servers turn away senders with many connections at once, and one after the other takes too long. */
const sentAtOnce = 5;

async function sendToClients({ companyId, user, body }: FirmCall, subject: string, firmName: string, notice: Notice) {
  // Counts calls, not mails: a notice to 40 clients is one of the 60. Messages and documents share
  // the count.
  await limitRequests([{ key: `client notices by user ${user.id}`, most: 60 }]);
  // Without a recipientEmail the second parameter is null and the condition lets every active
  // client of the company through. An address can only narrow this list, so one that is no
  // client's gives no rows and emailsSent is 0.
  const { rows } = await query<{ email: string }>(
    `SELECT email FROM firm_portal_users
     WHERE company_id = $1 AND is_active AND ($2::text IS NULL OR lower(email) = lower($2)) ORDER BY id`,
    [companyId, readText(fieldsOf(body).recipientEmail)],
  );
  const html = firmPortalEmailTemplate(firmName, { ...notice, actionUrl: publicAddress(portalPage) });
  let emailsSent = 0;
  // With 12 clients the groups are 5, 5 and 2, and each group waits until the mails of the one
  // before are done.
  for (let first = 0; first < rows.length; first += sentAtOnce) {
    const group = rows.slice(first, first + sentAtOnce);
    // A mail that did not leave comes back as sent: false and holds up none of the others; it is
    // just missing from the count.
    const results = await Promise.all(group.map(({ email }) => sendFirmPortalEmail(companyId, email, subject, html)));
    emailsSent += results.filter(({ sent }) => sent).length;
  }
  return { success: true, emailsSent };
}
