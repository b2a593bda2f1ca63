// Mail that a company sends: through its own mail server, or through the maker's service.
import { createTransport } from 'nodemailer';
import { fieldsOf } from '../common/field-rules.ts';
import { branding, supportServiceUrl } from './branding.ts';
import { callCloud } from './cloud.ts';
import { query } from './database.ts';
import { demoRefusal } from './demo.ts';
import { decryptOrPlain } from './encryption.ts';
import { isConfigured, sendEmail } from './mail.ts';
import { badRequest, type Refusal } from './refusal.ts';
import { isDemoMode } from './settings.ts';

export interface CompanyMail {
  to: string;
  cc?: string[];
  bcc?: string[];
  subject: string;
  html: string;
  text?: string;
  attachments?: Array<{ filename: string; content: Buffer; contentType?: string }>;
}

/**
 * `refused` names those whose copy the mail server did not take. `reason` tells people why a message did not leave at all,
 * `cause` tells programs: 'noMethod' where no server takes it, and the user's own mail program can.
 */
export type CompanyMailResult =
  | { sent: true; refused?: string[] }
  | { sent: false; reason: string; cause: 'noMethod' | 'appPassword' | 'failed' | 'demo' };

interface MailSettings {
  name: string;
  email_method: string | null;
  reply_to_email: string | null;
  smtp_host: string | null;
  smtp_port: number | null;
  smtp_secure: boolean | null;
  smtp_user: string | null;
  smtp_password: string | null;
  smtp_from_name: string | null;
  smtp_from_email: string | null;
}

const usualPort = 587;
/** Ports on which a conversation begins in plain text and turns to TLS before anything is said. */
const upgradedPorts = new Set([25, 587, 2525]);
const timeoutMs = 20_000;

/**
 * Sends one message as the company has chosen in its settings. `senderName` is shown unless these name a sender. Never
 * rejects.
 */
export async function sendCompanyMail(
  companyId: number,
  mail: CompanyMail,
  senderName?: string,
): Promise<CompanyMailResult> {
  if (isDemoMode()) return { sent: false, reason: demoRefusal('E-mail').message, cause: 'demo' };
  try {
    const settings = await readMailSettings(companyId);
    if (!settings) return { sent: false, reason: 'Company not found', cause: 'failed' };
    const way = wayOf(settings);
    if (!way) return { sent: false, reason: 'No email method configured', cause: 'noMethod' };
    const result = await (way === 'smtp' ? sendBySmtp : sendByRelay)(settings, mail, senderName || settings.name);
    if (result.sent) console.log(`E-mail of company ${companyId} sent: "${mail.subject}" to ${mail.to}`);
    return result;
  } catch (error) {
    const { message, command } = error as Error & { command?: string };
    console.error(`E-mail of company ${companyId} to ${mail.to} failed: ${message}`);
    const reason = command === 'CONN' ? isOutOfReach : message;
    return { sent: false, reason, cause: asksForAppPassword(error) ? 'appPassword' : 'failed' };
  }
}

/** Whether messages without attachments leave by themselves. */
export async function sendsMail(companyId: number): Promise<boolean> {
  const settings = await readMailSettings(companyId);
  return settings !== undefined && wayOf(settings) !== null;
}

/** Null where the user's mail program sends. Without a choice it is the maker's service, which needs no settings. */
function wayOf(settings: MailSettings): 'smtp' | 'relay' | null {
  const { email_method: method, smtp_host: host, smtp_user: user, smtp_password: password } = settings;
  if (method === 'smtp') return host && user && password ? 'smtp' : null;
  return method !== 'mailto' && supportServiceUrl() ? 'relay' : null;
}

async function sendBySmtp(settings: MailSettings, mail: CompanyMail, senderName: string): Promise<CompanyMailResult> {
  const user = settings.smtp_user!;
  const transport = createTransport({
    host: settings.smtp_host!,
    ...encryptionOf(settings.smtp_port ?? usualPort, settings.smtp_secure !== false),
    auth: { user, pass: decryptOrPlain(settings.smtp_password) ?? '' },
    connectionTimeout: timeoutMs,
    greetingTimeout: timeoutMs,
    socketTimeout: timeoutMs,
  });
  const { rejected: refused, envelope } = await transport.sendMail({
    ...mail,
    from: { name: settings.smtp_from_name || senderName, address: settings.smtp_from_email || user },
    replyTo: settings.reply_to_email ?? undefined,
  });
  // The server takes a message as soon as one of its readers exists, who may be the one with the copy. It was told the
  // addresses in a plain form, the main reader's first.
  if (refused.includes([envelope.to].flat()[0] as string))
    throw new Error(`The mail server does not accept ${mail.to}`);
  return refused.length > 0 ? { sent: true, refused } : { sent: true };
}

/** The service takes a message for one reader and nothing with it: all else would leave without its invoice. */
async function sendByRelay(_: MailSettings, mail: CompanyMail, fromName: string): Promise<CompanyMailResult> {
  const { to, subject, html, cc = [], bcc = [], attachments = [] } = mail;
  const { relayService } = branding.features;
  if (cc.length + bcc.length + attachments.length > 0)
    return { sent: false, reason: `${relayService} takes no attachments and no copies`, cause: 'noMethod' };
  const { body } = await callCloud('/api/email-relay/send', {
    method: 'POST',
    body: { to, subject, html, fromName },
    timeoutMs,
  });
  const { success, error } = fieldsOf(body);
  if (success === true) return { sent: true };
  const reason = typeof error === 'string' && error ? error : `${relayService} did not take the message`;
  return { sent: false, reason, cause: 'failed' };
}

/**
 * Anybody may register and name any address as their mail server. What answers there, or doesn't, would tell them what else
 * runs in this server's network; its log has the details.
 */
const isOutOfReach =
  'The mail server could not be reached. Please check its name, its port and whether the connection is a secure one.';

/** Through the company's mail server, else through the installation's. Answers why it did not leave; null when it did. */
export async function sendFromCompany(companyId: number, mail: CompanyMail & { text: string }): Promise<string | null> {
  const own = await sendCompanyMail(companyId, mail);
  if (own.sent) return null;
  if (own.cause !== 'noMethod') return own.reason;
  if (!isConfigured) return 'This company cannot send e-mail yet';
  const result = await sendEmail(mail.to, mail.subject, mail.html, mail.text);
  return result.success ? null : result.error;
}

/** What the user is told when a message did not leave; the page explains how to get an app password. */
export function mailRefusal(
  sentence: string,
  { reason, cause }: Extract<CompanyMailResult, { sent: false }>,
  flags: Record<string, unknown> = {},
): Refusal {
  if (cause === 'demo') return demoRefusal('E-mail');
  if (cause !== 'appPassword') return badRequest(`${sentence}: ${reason}`, flags);
  const errorType = 'GMAIL_APP_PASSWORD_REQUIRED';
  return badRequest(`${sentence}: your mail account needs an app password.`, {
    ...flags,
    errorType,
    instructions: appPasswordSteps,
  });
}

const appPasswordSteps = [
  'Sign in to your mail account in the browser and open its security settings.',
  'Switch on two-step verification, if it is off.',
  'Create an app password for e-mail and copy it.',
  'Enter it as the password in the e-mail settings of your company, then send again.',
];

/** Large providers turn away the account's own password, some of them without saying what they want instead. */
function asksForAppPassword(error: unknown): boolean {
  const { code, response } = error as { code?: string; response?: string };
  return code === 'EAUTH' && /application-specific password|app(?:lication)? password|gsmtp/i.test(response ?? '');
}

/** A secure connection never falls back to plain text, whichever way the port begins. */
export function encryptionOf(port: number, isSecure: boolean): { port: number; secure: boolean; requireTLS: boolean } {
  const isUpgraded = upgradedPorts.has(port);
  return { port, secure: isSecure && !isUpgraded, requireTLS: isSecure && isUpgraded };
}

async function readMailSettings(companyId: number): Promise<MailSettings | undefined> {
  const { rows } = await query<MailSettings>(
    `SELECT name, email_method, reply_to_email, smtp_host, smtp_port, smtp_secure, smtp_user, smtp_password,
            smtp_from_name, smtp_from_email
     FROM companies WHERE id = $1`,
    [companyId],
  );
  return rows[0];
}
