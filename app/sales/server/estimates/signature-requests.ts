// Asking customers for their signature, and fetching it from the relay.
import { randomBytes } from 'node:crypto';
import { mailtoLink } from '../../../documents/server/mail/document-mail.ts';
import { fieldsOf, validateEmail } from '../../../frame/common/field-rules.ts';
import { markup } from '../../../frame/common/markup.ts';
import { supportServiceUrl } from '../../../frame/server/branding.ts';
import { mailRefusal, sendCompanyMail } from '../../../frame/server/company-mail.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, updateRow } from '../../../frame/server/rows.ts';
import { outsideOrigin, publicAddress } from '../../../frame/server/secure/own-address.ts';
import { type AcceptanceNews, signatureTypes } from '../../common/acceptance.ts';
import {
  fetchEstimateToSign,
  holdByToken,
  publicView,
  readLine,
  readLong,
  readPicture,
  recordAcceptance,
  recordDecline,
  type SignedEstimate,
} from './acceptance.ts';
import { readAcceptanceSettings } from './acceptance-settings.ts';
import { publishEstimate, readRelayState } from './estimate-relay.ts';
import { unanswered } from './estimates.ts';

const dayMs = 24 * 60 * 60 * 1000;

/**
 * Publishes the estimate as it is now and mails its link to the customer. The link is stored before it is sent: whatever
 * comes in between, no signature is lost. Where no mail can leave, the refusal carries it as `mailto`. Without the support
 * service customers sign on this server's own page, if they can reach it.
 */
export async function sendForAcceptance(
  companyId: number,
  id: number,
  body: unknown,
): Promise<{ message: string; recipient: string; link: string }> {
  // Checked before anything is read or stored, since a link would otherwise lead nowhere.
  if (!supportServiceUrl() && !outsideOrigin())
    throw badRequest(
      'Signature links need the support service (ADMIN_PANEL_URL) or an address at which customers reach this server (PAYMENT_PORTAL_URL), and this installation has neither. Send the estimate by e-mail instead.',
    );
  const estimate = await fetchEstimateToSign(companyId, id);
  if (estimate.status === 'accepted' || estimate.status === 'converted')
    throw badRequest(`This estimate was already ${estimate.status}.`);
  // An address in the request goes before the customer's own. With neither, the empty text fails
  // the validation below.
  const recipient = readLine(fieldsOf(body).recipientEmail) ?? estimate.customer_email ?? '';
  if (!validateEmail(recipient)) throw badRequest('Please enter a valid email address');

  // The token alone finds the estimate in `holdByToken`, so it must not be guessable: 32 random
  // bytes give 64 hex digits.
  const token = randomBytes(32).toString('hex');
  const { acceptance_default_expiry_days: days } = await readAcceptanceSettings(companyId);
  // With 30 days, for example, the link ends 2,592,000,000 milliseconds from now.
  const expiresAt = new Date(Date.now() + days * dayMs);
  // The row still holds its old status and perhaps an earlier refusal at this point. The published
  // copy is given the state that the row will have once the mail is out.
  const offer = { ...estimate, ...unanswered, status: 'sent' };
  const publish = async () => publishEstimate(token, await publicView(offer), expiresAt);
  // Publishing comes before storing: if the relay refuses, the row and its former link are still
  // untouched.
  const link = !supportServiceUrl()
    ? publicAddress(`/estimate/${token}`)
    : await publish().catch((error: Error) => {
        throw new Refusal(502, `The signature page could not be prepared: ${error.message}. Please try again.`);
      });
  await transaction(async (client) => {
    // The estimate was read outside this transaction, and the relay may have taken seconds since.
    // `holdRecord` is given the time stamp of that reading, which ties the stored token to the
    // version that was published.
    const read = (estimate.updated_at as Date).toISOString();
    await holdRecord(client, 'estimates', companyId, id, read);
    // The status stays `draft` until the mail has left. The new token replaces the former one, so
    // an older link no longer finds the estimate.
    const columns = { acceptance_token: token, acceptance_token_expires_at: expiresAt, status: 'draft' };
    await updateRow(client, 'estimates', companyId, id, { ...unanswered, ...columns, updated_at: new Date() });
  });

  const mail = writeRequest(estimate, link);
  const result = await sendCompanyMail(companyId, { to: recipient, ...mail }, estimate.company_name);
  // The transaction is over by now, so this refusal doesn't take the token back. The link works,
  // and `checkAcceptances` asks about it although the estimate is still a draft.
  if (!result.sent) {
    const mailto = mailtoLink({ to: recipient, subject: mail.subject, body: mail.text });
    throw mailRefusal('The link is ready, but it was not sent', result, { link, mailto });
  }
  // Both conditions matter. If the customer has answered meanwhile, or a newer request has
  // replaced the token, nothing is updated. Without the check for `draft`, an acceptance could be
  // turned back into `sent`.
  await query(
    `UPDATE estimates SET status = 'sent', updated_at = now()
     WHERE company_id = $1 AND acceptance_token = $2 AND status = 'draft'`,
    [companyId, token],
  );
  return { message: `Acceptance link sent to ${recipient}`, recipient, link };
}

/**
 * The plain text has a second use: it fills the `mailto` link when the mail can't be sent.
 */
function writeRequest(
  { estimate_number: number, customer_name: customer, company_name: company }: SignedEstimate,
  link: string,
) {
  const request = `${company} has prepared estimate ${number} for you. Please review it, and sign or decline it here:`;
  return {
    subject: `Estimate ${number} from ${company}`,
    text: `Hello ${customer},\n\n${request}\n\n${link}\n`,
    html: markup`<p>Hello ${customer},</p><p>${request}</p><p><a href="${link}">Review estimate ${number}</a></p>`.text,
  };
}

/** Links that are asked about at the same time. */
const askedAtOnce = 8;

/** Asks the relay what became of the company's open links, or of one estimate's, and records the answers. */
export async function checkAcceptances(
  companyId: number,
  estimateId: unknown,
): Promise<{ checked: number; updated: AcceptanceNews[] }> {
  // A null id asks for all open links of the company. An id that can't be read becomes 0 instead,
  // so that a bad value doesn't widen the question to all of them.
  const { rows: open } = await query<{ token: string }>(
    `SELECT acceptance_token AS token FROM estimates
     WHERE company_id = $1 AND acceptance_token IS NOT NULL AND status NOT IN ('accepted', 'rejected', 'converted')
       AND ($2::integer IS NULL OR id = $2)
     ORDER BY id DESC`,
    [companyId, estimateId === undefined || estimateId === null ? null : (readId(estimateId) ?? 0)],
  );
  const updated: AcceptanceNews[] = [];
  // Twenty open links are asked about in groups of 8, 8 and 4. Without the support service the
  // loop doesn't run, and only the count is answered.
  for (let start = 0; supportServiceUrl() && start < open.length; start += askedAtOnce) {
    const tokens = open.slice(start, start + askedAtOnce).map((estimate) => estimate.token);
    // The results keep the order of `tokens`, so the index below finds the token of each state.
    // One failed request doesn't lose the answers of the others.
    const states = await Promise.allSettled(tokens.map(readRelayState));
    for (const [index, state] of states.entries()) {
      // Not reached or not known to the relay: either way the link stays open and is asked about
      // again at the next check.
      if (state.status === 'rejected' || !state.value) continue;
      // Each answer has its own transaction. One that fails is logged and rolled back alone, and
      // the loop goes on.
      const news = await recordRelayResultLocally(tokens[index]!, state.value).catch((error) => {
        console.error('An answer to an estimate could not be recorded:', error);
        return null;
      });
      if (news) updated.push(news);
    }
    // The relay is down: the next ones would only wait for it, too.
    if (states.every((state) => state.status === 'rejected')) break;
  }
  // `checked` counts the open links found, also those not asked about because the loop ended
  // early.
  return { checked: open.length, updated };
}

/** Records what the relay says of a link. Null when there is nothing new. */
async function recordRelayResultLocally(token: string, state: Record<string, unknown>): Promise<AcceptanceNews | null> {
  const status = state.status === 'accepted' || state.status === 'declined' ? state.status : null;
  if (!status) return null;
  return transaction(async (client) => {
    const estimate = await holdByToken(client, token);
    // Looked at only after the estimate is held, so that two checks at the same time don't both
    // record the answer. Null also when no estimate has this token any more, as after a newer
    // request.
    if (!estimate || (status === 'accepted' ? estimate.accepted_at : estimate.declined_at)) return null;
    const signer = readLine(state.signer_name);
    const email = readLine(state.signer_email);
    const origin = {
      ip: readLine(state.ip_address),
      userAgent: readLine(state.user_agent),
      at: readMoment(state.answered_at),
    };
    if (status === 'accepted') {
      // A signature type that isn't in the list is recorded as the plain checkbox.
      const type = signatureTypes.find((each) => each === state.signature_type) ?? 'checkbox_only';
      const picture = readPicture(state.signature_data);
      const signature = { type, picture, title: readLine(state.signer_title), terms: readLong(state.terms_text) };
      // An acceptance without a readable name gets an empty one, whereas a decline may pass null.
      await recordAcceptance(client, estimate, { name: signer ?? '', email, ...signature }, origin);
    } else {
      await recordDecline(client, estimate, { name: signer, email, reason: readLong(state.reason) }, origin);
    }
    const { rows } = await client.query<{ estimate_number: string }>(
      'SELECT estimate_number FROM estimates WHERE id = $1',
      [estimate.id],
    );
    return { estimate_id: estimate.id, estimate_number: rows[0]!.estimate_number, status, signer };
  });
}

function readMoment(value: unknown): Date {
  // Anything but a string becomes an invalid date. Comparing that gives false, so the line below
  // falls back to the present.
  const moment = new Date(typeof value === 'string' ? value : Number.NaN);
  // No answer is dated in the future: a relay whose clock is five minutes ahead gets this server's
  // time instead.
  return moment <= new Date() ? moment : new Date();
}
