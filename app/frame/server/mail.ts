// Mail of the installation itself, such as reset codes, through the message API of a delivery service. What a company
// sends to its customers goes through the company's own settings instead (company-mail.ts).
import { fieldsOf } from '../common/field-rules.ts';
import { demoRefusal } from './demo.ts';
import { isDemoMode } from './settings.ts';

export type MailResult =
  { success: true; messageId: string } | { success: true; simulated: true } | { success: false; error: string };

interface DeliveryService {
  /** Where messages of the sending domain are posted. */
  url: string;
  authorization: string;
  sender: string;
}

const timeoutMs = 15_000;
const usualAddress = 'https://api.mailgun.net';

let service: DeliveryService | null = null;

/** Senders that must know whether a message can leave at all, such as those of reset codes, ask this first. */
export let isConfigured = false;

/** Reads the settings once; the server does it when it starts. */
export function configureMail(): boolean {
  const { MAILGUN_API_KEY: key, MAILGUN_DOMAIN: domain, MAILGUN_API_URL: address, FROM_EMAIL: sender } = process.env;
  service = null;
  if (key && domain) {
    service = {
      url: `${address || usualAddress}/v3/${domain}/messages`,
      authorization: `Basic ${Buffer.from(`api:${key}`).toString('base64')}`,
      sender: sender || `Corvanta Pro <noreply@${domain}>`,
    };
    console.log('E-mail service is ready');
  } else {
    console.warn('E-mail is not configured (MAILGUN_API_KEY, MAILGUN_DOMAIN): messages are only noted in this log.');
  }
  isConfigured = service !== null;
  return isConfigured;
}

/**
 * Sends one message; never rejects. The log names recipient and subject and never the body, which may hold a code
 * that opens an account.
 */
export async function sendEmail(to: string, subject: string, html: string, text: string): Promise<MailResult> {
  if (isDemoMode()) return { success: false, error: demoRefusal('E-mail').message };
  if (!service) {
    console.log(`E-mail not sent, no delivery service is configured: "${subject}" to ${to}`);
    return { success: true, simulated: true };
  }
  try {
    const messageId = await post(service, { from: service.sender, to, subject, text, html });
    console.log(`E-mail sent: "${subject}" to ${to}`);
    return { success: true, messageId };
  } catch (error) {
    const { message } = ((error as Error).cause ?? error) as Error;
    console.error(`E-mail to ${to} failed: ${message}`);
    return { success: false, error: message };
  }
}

async function post({ url, authorization }: DeliveryService, message: Record<string, string>): Promise<string> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { authorization },
    body: new URLSearchParams(message),
    signal: AbortSignal.timeout(timeoutMs),
  });
  const answer = fieldsOf(await response.json().catch(() => null));
  if (!response.ok) throw new Error(String(answer.message ?? `The delivery service answered ${response.status}`));
  return String(answer.id);
}
