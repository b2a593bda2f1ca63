// What people are told by e-mail of payment requests, through the relay of the cloud service. Nothing here fails whatever
// caused the message: who could not be told is in the log.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Markup, markup } from '../../../frame/common/markup.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { branding, supportServiceUrl } from '../../../frame/server/branding.ts';
import { callCloud } from '../../../frame/server/cloud.ts';
import { database } from '../../../frame/server/database.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import type { PaymentRequest } from '../../common/requests.ts';
import { takeNextApprovers } from './approvals.ts';
import { loadTamrixSettings } from './settings.ts';

/** Whether the relay has sent it. The same `requestKey` is sent once, however often it is asked for. Never rejects. */
export async function sendTamrixEmail(
  toEmail: string,
  subject: string,
  htmlBody: string,
  requestKey?: string,
): Promise<boolean> {
  if (isDemoMode()) return false;
  // Any run of white space in the subject becomes one space, so a request title with a line break
  // still gives a subject of one line.
  const body = {
    to: toEmail,
    from_name: 'Velmora Tamrix',
    subject: subject.replace(/\s+/g, ' '),
    html: htmlBody,
    metadata: { source: 'tamrix' },
  };
  try {
    const call = { method: 'POST', body, requestKey, retries: 0, timeoutMs: 15_000 } as const;
    const answer = await callCloud('/api/email-relay/send', call);
    // The relay's status alone isn't enough: the body has to say success with a literal true, or
    // the mail counts as not sent.
    const isSent = fieldsOf(answer.body).success === true;
    // Subjects have amounts, which are none of the log's business.
    if (isSent) console.log(`E-mail of payment requests sent to ${toEmail}`);
    else console.warn(`E-mail to ${toEmail} was not sent: the relay answered ${answer.status}`);
    return isSent;
  } catch (error) {
    // A timeout or a broken connection ends here as false. Callers that send to several people in
    // a loop rely on this to get to the next one.
    console.warn(`E-mail to ${toEmail} was not sent: ${(error as Error).message}`);
    return false;
  }
}

/**
 * The frame around every mail of this module. The title is plain text, while the body has to be
 * Markup already, and the result is the finished HTML as a string.
 */
export function tamrixEmailTemplate(title: string, bodyHtml: Markup): string {
  const { app, company } = branding;
  return markup`<!DOCTYPE html><html><body style="margin:0;padding:24px;background:#f3f4f6;font-family:Arial,Helvetica,sans-serif;color:#333333">
<div style="max-width:560px;margin:0 auto">
<div style="padding:20px 24px;background:#1a73e8;color:#ffffff;border-radius:8px 8px 0 0">
<h1 style="margin:0;font-size:20px">Tamrix</h1><p style="margin:4px 0 0;font-size:13px">Payment Request &amp; Approval System</p></div>
<div style="padding:24px;background:#ffffff;border-radius:0 0 8px 8px;font-size:14px;line-height:1.5"><h2 style="margin:0 0 16px;font-size:16px">${title}</h2>${bodyHtml}</div>
<p style="text-align:center;font-size:12px;color:#666666">Powered by ${app.name} Tamrix &middot; <a href="${company.website}" style="color:#666666">${branding.email.domain}</a></p>
</div></body></html>`.text;
}

export async function sendTamrixInviteEmail(
  portalUser: { id: number; name: string; email: string; invite_token: string },
  companyName: string,
): Promise<boolean> {
  // Trailing slashes go, since the path added below begins with one.
  const base = supportServiceUrl()?.replace(/\/+$/, '') ?? '';
  const link = `${base}/tamrix?invite=${portalUser.invite_token}`;
  const body = markup`<p>Hi ${portalUser.name},</p>
<p><strong>${companyName}</strong> has invited you to submit payment requests through Tamrix.</p>
<p>Click the button below to set up your account and start submitting requests:</p>
<p><a href="${link}" style="display:inline-block;padding:10px 20px;background:#1a73e8;color:#ffffff;border-radius:6px;text-decoration:none">Set Up My Account</a></p>
<p style="font-size:12px;color:#666666">This invite expires in 7 days. If the button doesn't work, copy this link:<br>${link}</p>`;
  const subject = `You're invited to Tamrix — ${companyName}`;
  // The key is made of the user's id and the start of the token. Sending the same invitation again
  // gives the same key, so the relay sends it once, while a new token gives a new key and thus a
  // new mail.
  const key = `tamrix-invitation-${portalUser.id}-${portalUser.invite_token.slice(0, 12)}`;
  return sendTamrixEmail(portalUser.email, subject, tamrixEmailTemplate("You've Been Invited", body), key);
}

export interface Recipient {
  email: string;
  role: 'submitter' | 'payee' | 'extra';
  name?: string | null;
}

/**
 * 'pending' and 'awaiting_approval' have texts in the events table below but are not in this list,
 * so those two reach only the additional addresses of a request.
 */
const eventsForSubmitters = ['submitted', 'approved', 'paid', 'needs_info', 'rejected', 'cancelled'];

/** Who hears of an event of a request. */
export async function routeTamrixEventNotifications(
  request: PaymentRequest | null,
  event: string,
  companyId: number,
): Promise<Recipient[]> {
  if (!request) return [];
  const recipients: Recipient[] = [];
  // The first entry for an address wins, and case makes no difference. The order of the steps
  // below therefore decides the role and name: a submitter who is also among the additional
  // addresses gets one mail, as submitter, with a greeting by name.
  const add = (recipient: Recipient) => {
    const isThere = recipients.some(({ email }) => email.toLowerCase() === recipient.email.toLowerCase());
    if (!isThere) recipients.push(recipient);
  };
  if (eventsForSubmitters.includes(event) && request.submitted_by_email)
    add({ email: request.submitted_by_email, role: 'submitter', name: request.submitted_by_name });
  // Only a vendor is told as payee. Where the money goes to the submitter, the step above has
  // already added them for 'paid'.
  if (event === 'paid' && request.pay_to_type === 'vendor') {
    const settings = await loadTamrixSettings(companyId);
    // The choice made on the request beats the company's setting, even when it is false; only null
    // or undefined falls back to the setting. If the outcome is no, the vendor isn't looked up at
    // all.
    const payee = (request.notify_payee_on_paid ?? settings.default_notify_payee_on_paid) && (await findPayee(request));
    if (payee) add(payee);
  }
  // These addresses hear of whatever event is passed in, without the filter for submitters.
  // Entries without an @ are skipped here, as nothing checks them when they are stored.
  for (const email of request.additional_notify_emails ?? []) if (email.includes('@')) add({ email, role: 'extra' });
  return recipients;
}

/**
 * Prefers the address in the vendor's record and falls back to the Zelle address on the request.
 * The name on the request goes before the vendor's own. Null means that there is nobody to write
 * to.
 */
async function findPayee(request: PaymentRequest): Promise<Recipient | null> {
  // The company is part of the condition, so a vendor id of another company finds no address.
  const { rows } = await database.query<{ email: string | null; vendor_name: string }>(
    'SELECT email, vendor_name FROM vendors WHERE id = $1 AND company_id = $2',
    [request.pay_to_vendor_id, request.company_id],
  );
  const [vendor] = rows;
  const name = request.pay_to_name || vendor?.vendor_name;
  if (vendor?.email) return { email: vendor.email, role: 'payee', name };
  // Without an @ this can't be written to, and the payee is left out.
  const contact = request.pay_to_zelle_email;
  return contact?.includes('@') ? { email: contact, role: 'payee', name: request.pay_to_name } : null;
}

/** Tells the approvers whose turn it is, each once for what the request asks for now. */
export async function sendTamrixNewRequestAlert(request: PaymentRequest, companyId: number): Promise<void> {
  try {
    // The company id passed in replaces the one on the request before the approvers are looked up.
    const approvers = await takeNextApprovers(database, { ...request, company_id: companyId });
    const cents = toCents(request.amount) ?? 0;
    const subject = `🔔 Tamrix: New request awaiting approval — $${centsToDecimal(cents)}`;
    for (const { username, email } of approvers) {
      // An approver without an address is passed over and the others are still told.
      if (!email) continue;
      const body = markup`<p>Hi ${username},</p><p>A new payment request needs your approval:</p>
<div style="padding:16px;background:#f3f4f6;border-radius:6px"><strong>${request.title}</strong><br>
<span style="font-size:20px">${formatMoney(cents)}</span><br>
Submitted by: ${request.submitted_by_name || 'Unknown'}
${request.category && markup`<br>Category: ${request.category}`}
${request.priority === 'urgent' && markup`<br><strong style="color:#dc2626">⚠️ URGENT</strong>`}</div>
<p>Open Corvanta Pro to review and approve this request.</p>`;
      // Mails go out one after another. A failed one gives false and doesn't throw, so the
      // remaining approvers still get theirs.
      await sendTamrixEmail(email, subject, tamrixEmailTemplate('New Payment Request Awaiting Your Approval', body));
    }
  } catch (error) {
    console.warn('The approvers of a payment request could not be told:', (error as Error).message);
  }
}

/**
 * Keyed by the new status, plus 'submitted' for a new request. Each sentence is printed right
 * after the company's name, so it has to begin with a verb. A further status needs an entry here
 * before it can be mailed.
 */
const events: Record<string, { title: string; sentence: string }> = {
  submitted: { title: 'Payment Request Received', sentence: 'has received this payment request.' },
  pending: { title: 'Payment Request Reopened', sentence: 'has reopened this payment request.' },
  awaiting_approval: {
    title: 'Payment Request Awaiting Approval',
    sentence: 'is waiting for the approval of this request.',
  },
  approved: { title: 'Payment Request Approved', sentence: 'has approved this payment request.' },
  rejected: { title: 'Payment Request Rejected', sentence: 'has rejected this payment request.' },
  needs_info: { title: 'More Information Needed', sentence: 'needs more information on this payment request.' },
  paid: { title: 'Payment Request Paid', sentence: 'has paid this request.' },
  cancelled: { title: 'Payment Request Cancelled', sentence: 'has cancelled this payment request.' },
};

/**
 * Tells everybody whom an event of the request concerns. `newStatus` is the new status, or 'submitted'. Notes on a payment are
 * about the books, and stay here.
 */
export async function sendTamrixStatusEmail(
  request: PaymentRequest,
  newStatus: string,
  companyName: string,
  notes?: string | null,
): Promise<void> {
  try {
    // A status without an entry makes this destructuring throw. The catch below turns that into a
    // line in the log, and no mail goes out.
    const { title, sentence } = events[newStatus]!;
    // Each recipient gets a mail of their own, so none sees the addresses of the others.
    // Additional addresses have no name and get no greeting.
    for (const { email, name } of await routeTamrixEventNotifications(request, newStatus, request.company_id)) {
      const body = markup`${name && markup`<p>Hi ${name},</p>`}<p><strong>${companyName}</strong> ${sentence}</p>
<div style="padding:16px;background:#f3f4f6;border-radius:6px"><strong>${request.title}</strong> (${request.request_number})<br>
<span style="font-size:20px">${formatMoney(toCents(request.amount) ?? 0)}</span></div>
${newStatus !== 'paid' && notes && markup`<p style="white-space:pre-line">${notes}</p>`}`;
      await sendTamrixEmail(email, `${title}: ${request.title}`, tamrixEmailTemplate(title, body));
    }
  } catch (error) {
    console.warn('Nobody could be told of a payment request:', (error as Error).message);
  }
}

/**
 * Falls back to a general phrase both when there is no such company and when its name is empty, so
 * that the sentences in the mails still read well.
 */
export async function readCompanyName(companyId: number): Promise<string> {
  const { rows } = await database.query<{ name: string }>('SELECT name FROM companies WHERE id = $1', [companyId]);
  return rows[0]?.name || 'Your Company';
}

/** For after a commit: whoever caused the event waits for no mail. */
export function tellSoon(request: PaymentRequest, event: string, notes?: string | null): void {
  // Nothing is awaited and nothing is returned, so the chain needs its own catch: reading the
  // company's name can fail before sendTamrixStatusEmail gets to handle errors, and a rejection
  // nobody handles ends a Node process by default.
  void readCompanyName(request.company_id)
    .then((name) => sendTamrixStatusEmail(request, event, name, notes))
    .catch((error) => console.warn('Nobody could be told of a payment request:', error.message));
}
