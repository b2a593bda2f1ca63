// Mail that a company sends to its customers through its own mail server.
import { createTransport } from 'nodemailer';
import { query } from './database.ts';
import { decryptOrPlain } from './encryption.ts';

export interface CompanyMail {
  to: string;
  subject: string;
  html: string;
  text?: string;
  attachments?: Array<{ filename: string; content: Buffer; contentType?: string }>;
}

/** `reason` tells people why a message did not leave. */
export type CompanyMailResult = { sent: true } | { sent: false; reason: string };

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
 * Sends one message when the company has chosen its own mail server and said how to sign in there. `senderName` is shown
 * unless the settings name a sender. Never rejects.
 */
export async function sendCompanyMail(
  companyId: number,
  mail: CompanyMail,
  senderName?: string,
): Promise<CompanyMailResult> {
  try {
    const settings = await readMailSettings(companyId);
    if (!settings) return { sent: false, reason: 'Company not found' };
    const { smtp_host: host, smtp_user: user, smtp_password: password } = settings;
    if (settings.email_method !== 'smtp' || !host || !user || !password) {
      return { sent: false, reason: 'No email method configured' };
    }
    const transport = createTransport({
      host,
      ...encryptionOf(settings.smtp_port ?? usualPort, settings.smtp_secure !== false),
      auth: { user, pass: decryptOrPlain(password) ?? '' },
      connectionTimeout: timeoutMs,
      greetingTimeout: timeoutMs,
      socketTimeout: timeoutMs,
    });
    await transport.sendMail({
      ...mail,
      from: { name: settings.smtp_from_name || senderName || settings.name, address: settings.smtp_from_email || user },
      replyTo: settings.reply_to_email ?? undefined,
    });
    console.log(`E-mail of company ${companyId} sent: "${mail.subject}" to ${mail.to}`);
    return { sent: true };
  } catch (error) {
    const { message } = error as Error;
    console.error(`E-mail of company ${companyId} to ${mail.to} failed: ${message}`);
    return { sent: false, reason: message };
  }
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
