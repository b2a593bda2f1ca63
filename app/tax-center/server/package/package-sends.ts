// Sending a tax package to the accountant, and taking it back. The documents are a company's whole financial record: they
// lie behind a link that ends, and are never attached to an e-mail.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { supportServiceUrl } from '../../../frame/server/branding.ts';
import { mailRefusal, sendCompanyMail, sendsMail } from '../../../frame/server/company-mail.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { decryptOrPlain, encrypt } from '../../../frame/server/encryption.ts';
import { badRequest, forbidden, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import {
  isMailAddress,
  type PackageFile,
  type PackageSend,
  type PreparedPackage,
  type SendContext,
} from '../../common/package/package-reports.ts';
import { taxYearIn } from '../returns/tax-figures.ts';
import { type AccessOffer, accountantAccess } from './access-offer.ts';
import { buildTaxPackageEmail, type PackageMail } from './package-mail.ts';
import { publishPackage, readOpenCounts, withdrawPackage } from './package-relay.ts';
import { formatOf } from './tax-package.ts';

/**
 * Counts decoded content, all documents together. The page learns it from readSendContext, and the
 * route derives its body limit from it.
 */
export const TAX_PACKAGE_MAX_TOTAL_BYTES = 25 * 1024 * 1024;

/**
 * Thirty days, counted from the request. The preview and the sending each compute their own end,
 * so a mail sent the day after its preview names a later date.
 */
const lifetimeMs = 30 * 24 * 60 * 60 * 1000;

export interface Sender {
  companyId: number;
  actor: Actor;
  /** As the accountant may know them. */
  name: string | null;
  /** Administrators alone decide who gets into the books. */
  mayOfferAccess: boolean;
}

/**
 * Serves the page and also sendPackage, which asks it for the reason not to send. The company must
 * exist: the first query's row is used unchecked.
 */
export async function readSendContext({ companyId, mayOfferAccess }: Sender): Promise<SendContext> {
  const { rows } = await query<{ name: string | null }>('SELECT name FROM companies WHERE id = $1', [companyId]);
  const { rows: sends } = await query<NonNullable<SendContext['lastAccountant']>>(
    `SELECT accountant_name, accountant_email FROM tax_package_sends
     WHERE company_id = $1 ORDER BY created_at DESC, id DESC LIMIT 1`,
    [companyId],
  );
  // Without an area that lets accountants in, accountantAccess is null; the relay then counts as
  // off and no access can be offered, even by an administrator.
  return {
    companyName: rows[0]!.name ?? '',
    lastAccountant: sends[0] ?? null,
    relayEnabled: (await accountantAccess?.isRelayOn()) ?? false,
    maxTotalBytes: TAX_PACKAGE_MAX_TOTAL_BYTES,
    unavailable: whyNotToSend(await sendsMail(companyId)),
    mayOfferAccess: mayOfferAccess && accountantAccess !== null,
  };
}

/**
 * Null means that sending is possible. The cloud service is asked about first, because without it
 * there is no link to mail, however well the mail server is set up.
 */
function whyNotToSend(hasMail: boolean): string | null {
  if (!supportServiceUrl())
    return 'Sending needs the cloud service, which this installation does without (ADMIN_PANEL_URL). Download the package instead.';
  return hasMail ? null : 'Set up the mail server of your company first, in the settings for e-mail.';
}

/** The e-mail as it will be sent. Nothing leaves yet. */
export async function preparePackage(sender: Sender, body: unknown): Promise<PreparedPackage> {
  const { recipient, ...mail } = await readMail(sender, body);
  const access = await prepareAccess(sender, body, recipient);
  // The mail still has packageUrl null here, so the preview shows the button without a link.
  const { subject, html } = buildTaxPackageEmail({ ...mail, access });
  return {
    subject,
    html,
    recipient,
    expiresAt: mail.expiresAt.toISOString(),
    connectCode: access?.code ?? null,
    reusedInvitationId: access?.reusedInvitationId ?? null,
    relayReady: access?.relayReady ?? false,
  };
}

/** With the code that the user has read in the preview. */
async function prepareAccess(sender: Sender, body: unknown, recipient: string): Promise<AccessOffer | null> {
  const { offerConnect, connectCode } = fieldsOf(body);
  // Just a literal true counts as a wish to offer access. Where no area provides it, the wish is
  // passed over without an error.
  if (offerConnect !== true || !accountantAccess) return null;
  if (!sender.mayOfferAccess) throw forbidden('Only an administrator can offer access to the books.');
  const offer = await accountantAccess.prepare(sender.companyId, recipient);
  const isShown = typeof connectCode === 'string' && /^[A-Z2-9]{12}$/.test(connectCode);
  // Each call of prepare may draw a new code, so the one from the preview replaces it, or the mail
  // would differ from what the user has read. If an invitation waits already, its code stands and
  // the one sent along is ignored.
  return isShown && offer.reusedInvitationId === null ? { ...offer, code: connectCode } : offer;
}

async function readMail(
  { companyId, name }: Sender,
  body: unknown,
): Promise<Omit<PackageMail, 'access'> & { recipient: string }> {
  const { taxYear, accountantName, accountantEmail, personalMessage, fileNames } = fieldsOf(body);
  // Lower case makes the same address equal however it was typed; repeatedAnswer relies on that
  // when it compares recipients.
  const recipient = oneLine(accountantEmail).toLowerCase();
  if (!isMailAddress(recipient)) throw badRequest('Enter a valid email address for your accountant.');
  const { rows } = await query<{ name: string | null }>('SELECT name FROM companies WHERE id = $1', [companyId]);
  if (!rows[0]) throw notFound('Company not found');
  // Entries of fileNames that aren't text become empty and drop out, and names after the twentieth
  // are cut off without an error. The address of the package is unknown until sendPackage has
  // published it.
  return {
    recipient,
    companyName: rows[0].name ?? '',
    senderName: name,
    taxYear: taxYearIn(taxYear),
    accountantName: oneLine(accountantName),
    personalMessage: typeof personalMessage === 'string' ? personalMessage.trim().slice(0, longestMessage) : '',
    fileNames: Array.isArray(fileNames) ? fileNames.slice(0, mostFiles).map(oneLine).filter(Boolean) : [],
    packageUrl: null,
    expiresAt: new Date(Date.now() + lifetimeMs),
  };
}

const longestMessage = 5000;
/**
 * Applies twice with different effect: surplus names in the mail are cut off, while surplus
 * documents refuse the whole send.
 */
const mostFiles = 20;

/**
 * A run of control characters becomes one space, so "Tax", a line break and "Package" give "Tax
 * Package". That keeps line breaks out of subjects, names and addresses. Anything that isn't text
 * gives an empty string, and the length ends at 200 characters.
 */
const oneLine = (text: unknown): string =>
  typeof text === 'string'
    ? text
        .replace(/\p{Cc}+/gu, ' ')
        .trim()
        .slice(0, 200)
    : '';

/**
 * Publishes the documents, keeps what is needed to take them back, then mails the link. If the mail doesn't leave, the
 * documents come down again.
 */
export async function sendPackage(sender: Sender, body: unknown): Promise<{ success: true; id: number }> {
  const { subject: ownSubject, packageFormat, files: sentFiles, request_key } = fieldsOf(body);
  // Address, documents and mail server are checked before anything is published, so a refusal up
  // to here leaves no documents to withdraw.
  const { recipient, ...mail } = await readMail(sender, body);
  const files = readFiles(sentFiles);
  const { unavailable } = await readSendContext(sender);
  if (unavailable) throw badRequest(unavailable);
  const access = await prepareAccess(sender, body, recipient);
  // The company's id is part of the key, so equal keys from two companies don't meet at the relay.
  // Without a request key, each attempt publishes anew.
  const { token, url } = await publishPackage(
    { company_name: mail.companyName, tax_year: mail.taxYear, expires_at: mail.expiresAt.toISOString(), files },
    typeof request_key === 'string' ? `tax-package-${sender.companyId}-${request_key}` : undefined,
  );
  // Stays false when saveOnce answers with the row of an earlier request, since the callback
  // doesn't run then.
  let isFirst = false;
  // The relay publishes a repeated request once, and here it must not bring a second e-mail.
  const { id } = await saveOnce(sender.companyId, { request_key }, async (client) => {
    isFirst = true;
    // Written in the same transaction as the send, so neither is kept without the other. The
    // answer may be a different code from the one proposed; it is taken over here, before it is
    // stored and mailed.
    if (access)
      access.code = await accountantAccess!.invite(client, sender.actor, sender.companyId, recipient, access.code);
    // The row must exist before the mail leaves, because its token is the means to withdraw the
    // link later. The manifest keeps names, types and sizes, but not the contents.
    const { rows } = await client.query<{ id: number }>(
      `INSERT INTO tax_package_sends (company_id, accountant_name, accountant_email, tax_year, package_format,
         file_manifest, package_url, access_token, expires_at, connect_invitation_code)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10) RETURNING id`,
      [
        sender.companyId,
        mail.accountantName || null,
        recipient,
        mail.taxYear,
        formatOf(packageFormat),
        JSON.stringify(files.map(({ data: _data, ...file }) => file)),
        url,
        encrypt(token),
        mail.expiresAt,
        access?.code ?? null,
      ],
    );
    const summary = `Tax package ${mail.taxYear} sent to ${recipient}`;
    auditChange(client, sender.companyId, sender.actor, 'tax_package_send', rows[0]!.id, 'create', summary);
    return rows[0]!;
  }).catch(async (error) => {
    // Without a stored row nobody could withdraw these documents later, so they come down at once.
    // The original error goes on to the user.
    await withdrawPackage(token);
    throw error;
  });
  if (!isFirst) return repeatedAnswer(sender.companyId, id, { recipient, taxYear: mail.taxYear });
  // The same builder as in the preview, now with the real address and the code that invite has
  // settled on. A subject of the user's own wins unless it is blank.
  const { subject, html, text } = buildTaxPackageEmail({ ...mail, packageUrl: url, access });
  const message = { to: recipient, subject: oneLine(ownSubject) || subject, html, text };
  const result = await sendCompanyMail(sender.companyId, message, mail.companyName);
  if (result.sent) {
    // Until this is written, a repeat of the request is told that the fate of the e-mail isn't
    // known.
    await query('UPDATE tax_package_sends SET mailed_at = now() WHERE id = $1', [id]);
    return { success: true, id };
  }
  // An invitation that was waiting before this send stays, as the accountant may hold its code
  // already. One made for this e-mail goes with it.
  if (access && access.reusedInvitationId === null) await accountantAccess!.takeBack(sender.companyId, access.code);
  const isWithdrawn = await withdrawPackage(token);
  // Marked only after the relay has confirmed. Otherwise the row stays 'sent', and the user can
  // withdraw it from the list.
  if (isWithdrawn) await markWithdrawn(sender, id);
  const outcome = isWithdrawn
    ? 'The documents were taken down again'
    : 'The documents could not be taken down yet: withdraw the link in the list of sent packages';
  throw mailRefusal(`The e-mail was not sent. ${outcome}. The reason`, result);
}

/**
 * Answers a request whose key was used before, from what became of the first one: mailed, still
 * open, or withdrawn. It sends nothing itself.
 */
async function repeatedAnswer(
  companyId: number,
  id: number,
  asked: { recipient: string; taxYear: number },
): Promise<{ success: true; id: number }> {
  const { rows } = await query<{ status: string; mailed_at: string | null; email: string; year: number }>(
    `SELECT status, mailed_at, accountant_email AS email, tax_year AS year FROM tax_package_sends
     WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  if (rows[0]?.mailed_at) {
    const { email, year } = rows[0];
    // A success is repeated only if it is true for what is asked now. If the first request mailed
    // 2023 and the repeat asks for 2024, the user gets a 409 instead of a false confirmation.
    if (email === asked.recipient && year === asked.taxYear) return { success: true, id };
    throw new Refusal(
      409,
      `The package for ${year} has gone to ${email} already, before your last changes. Withdraw it if that was wrong, and send this one again.`,
    );
  }
  // The first request is still mailing, or ended with the server.
  if (rows[0]?.status === 'sent')
    throw badRequest(
      'The documents are published, but it is not known whether the e-mail has left. If your accountant has none in a few minutes, withdraw this package and send it again.',
    );
  // Reached when the row is marked withdrawn without ever having been mailed, or is gone.
  throw badRequest('The e-mail was not sent, and its documents were taken down again. Please try again.');
}

/** What the page has built or fetched from here. Sizes are those of the content, whatever the page says. */
function readFiles(sent: unknown): PackageFile[] {
  if (!Array.isArray(sent) || sent.length === 0 || sent.length > mostFiles)
    throw badRequest('There are no documents to send');
  const files = sent.map((file) => {
    const { filename, label, content_type: type, data } = fieldsOf(file);
    const isKnown = type === 'application/pdf' || type === 'text/csv';
    // Empty data fails the pattern too, as it wants at least one character before the padding. One
    // bad document refuses them all.
    if (!isKnown || typeof data !== 'string' || !/^[\w+/]+={0,2}$/.test(data) || !oneLine(filename))
      throw badRequest('One of the documents cannot be sent');
    // Characters that file systems reserve become underscores: "Q1/Q2: draft.pdf" turns into
    // "Q1_Q2_ draft.pdf". The size is computed from the data, so "QUJD" counts as 3 bytes, not 4.
    return {
      filename: oneLine(filename).replace(/[\\/:*?"<>|]/g, '_'),
      label: oneLine(label),
      content_type: type,
      data,
      size_bytes: Buffer.byteLength(data, 'base64'),
    };
  });
  const total = files.reduce((sum, file) => sum + file.size_bytes, 0);
  if (total > TAX_PACKAGE_MAX_TOTAL_BYTES)
    throw badRequest('This package is larger than 25 MB. Leave the general ledger out and send it again.');
  return files;
}

/**
 * Leaves out access_token, so a query that needs the token has to name it itself.
 */
const sendColumns = `id, accountant_name, accountant_email, tax_year, package_format, file_manifest, package_url,
  expires_at, status, revoked_at, connect_invitation_code, first_opened_at, last_opened_at, open_count,
  first_downloaded_at, download_count, created_at`;

/** The latest ones, with what the relay knows of those that are still open. */
export async function listSends({ companyId, mayOfferAccess }: Sender): Promise<PackageSend[]> {
  const { rows } = await query<PackageSend & { access_token: string | null }>(
    `SELECT ${sendColumns}, access_token FROM tax_package_sends
     WHERE company_id = $1 ORDER BY created_at DESC, id DESC LIMIT 50`,
    [companyId],
  );
  // Holds sends that are still 'sent' and have a token. Withdrawn ones aren't asked about again
  // and keep their stored counts.
  const tokens = new Map(
    rows.flatMap(({ id, status, access_token }) => {
      const token = status === 'sent' ? decryptOrPlain(access_token) : null;
      return token ? [[id, token] as const] : [];
    }),
  );
  // With nothing open, or no cloud service, the call is spared. The empty map then means no news,
  // and the stored counts are shown.
  const counts = tokens.size > 0 && supportServiceUrl() ? await readOpenCounts([...tokens.values()]) : new Map();
  // The token is taken out of each row here, so it doesn't reach the page.
  const sends = rows.map(({ access_token: _token, ...send }) => {
    const known = counts.get(tokens.get(send.id));
    // A change in either count makes news, and the relay's times are then taken along. With 1
    // opening stored and 3 reported, the row shows 3 and is saved; with equal counts nothing is
    // written.
    const isNews = known && (known.open_count !== send.open_count || known.download_count !== send.download_count);
    return { send: isNews ? { ...send, ...known } : send, isNews };
  });
  await storeCounts(
    companyId,
    sends.filter(({ isNews }) => isNews).map(({ send }) => send),
  );
  // Whoever has a code gets in with it.
  return sends.map(({ send }) => (mayOfferAccess ? send : { ...send, connect_invitation_code: null }));
}

/**
 * Updates all changed rows in one statement. The JSON holds whole sends, but the record definition
 * picks just the id and the five values from the relay. The company in the condition keeps the
 * update within its own rows.
 */
async function storeCounts(companyId: number, sends: readonly PackageSend[]): Promise<void> {
  if (sends.length === 0) return;
  await query(
    `UPDATE tax_package_sends send
     SET first_opened_at = news.first_opened_at, last_opened_at = news.last_opened_at, open_count = news.open_count,
       first_downloaded_at = news.first_downloaded_at, download_count = news.download_count
     FROM jsonb_to_recordset($2) AS news (id integer, first_opened_at timestamptz, last_opened_at timestamptz,
       open_count integer, first_downloaded_at timestamptz, download_count integer)
     WHERE send.id = news.id AND company_id = $1`,
    [companyId, JSON.stringify(sends)],
  );
}

/** The link counts as withdrawn only when the relay has confirmed it. */
export async function revokeSend(sender: Sender, id: number) {
  const { rows } = await query<{ status: string; access_token: string | null }>(
    'SELECT status, access_token FROM tax_package_sends WHERE id = $1 AND company_id = $2',
    [id, sender.companyId],
  );
  if (!rows[0]) throw notFound('Send not found');
  // A second click is a success as well and doesn't call the relay again.
  if (rows[0].status === 'revoked') return { success: true, alreadyRevoked: true };
  const token = decryptOrPlain(rows[0].access_token);
  // The token is missing in a copy of the books, where the schema replaces it with NULL.
  if (!token) throw badRequest('This package was sent from other books, and only they can withdraw it.');
  if (!(await withdrawPackage(token)))
    throw new Refusal(
      502,
      'Could not reach the cloud service, so the link is still active. Please try again in a moment.',
    );
  await markWithdrawn(sender, id);
  return { success: true };
}

/**
 * The condition on the status lets one of two simultaneous withdrawals through. The other finds no
 * row, so the first time of withdrawal stays and the audit gets one entry. Callers must have made
 * sure that the id belongs to the company, because the update doesn't check it.
 */
async function markWithdrawn({ companyId, actor }: Sender, id: number): Promise<void> {
  await transaction(async (client) => {
    const { rows } = await client.query<{ tax_year: number }>(
      `UPDATE tax_package_sends SET status = 'revoked', revoked_at = now() WHERE id = $1 AND status = 'sent'
       RETURNING tax_year`,
      [id],
    );
    if (!rows[0]) return;
    const summary = `Tax package ${rows[0].tax_year} withdrawn`;
    auditChange(client, companyId, actor, 'tax_package_send', id, 'update', summary);
  });
}
