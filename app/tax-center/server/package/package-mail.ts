// The e-mail that brings an accountant the link to a tax package. What the user reads before sending is made here, too.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { markup } from '../../../frame/common/markup.ts';
import { branding } from '../../../frame/server/branding.ts';
import type { AccessOffer } from './access-offer.ts';

export interface PackageMail {
  companyName: string;
  senderName: string | null;
  taxYear: number;
  /**
   * Empty when none was given; the greeting is then just "Hello,".
   */
  accountantName: string;
  personalMessage: string;
  /**
   * Names to list in the text. The documents themselves aren't handed to this module.
   */
  fileNames: readonly string[];
  /** Null before anything is published. */
  packageUrl: string | null;
  expiresAt: Date;
  /** Direct access to the books, if it is offered. */
  access: Pick<AccessOffer, 'code' | 'place' | 'relayReady'> | null;
}

/**
 * Builds the HTML and the plain text from the same sentences, so both say the same. While
 * packageUrl is null, as in the preview, the button is a span that looks the same but leads
 * nowhere.
 */
export function buildTaxPackageEmail(mail: PackageMail): { subject: string; html: string; text: string } {
  const { companyName, senderName, taxYear, accountantName, personalMessage, fileNames, packageUrl, expiresAt } = mail;
  const greeting = accountantName ? `Hello ${accountantName},` : 'Hello,';
  const from = senderName ? `${senderName} of ${companyName}` : companyName;
  const intro = `${from} has prepared the tax package for ${taxYear} for you.`;
  const included = fileNames.length > 0 ? `Included: ${fileNames.join(', ')}` : '';
  const lasts = `The link works until ${formatDateOnPaper(localDateStr(expiresAt))}. Whoever has it can read the documents, so please don't pass it on.`;
  const ways = mail.access ? accessLines(companyName, mail.access) : [];
  // HTML would run the lines of the message together, so they are split here and joined with br
  // elements. The plain text takes the message as it is.
  const words = personalMessage.split(/\r?\n/);
  const button =
    'display:inline-block;padding:10px 18px;border-radius:6px;background:#2563eb;color:#ffffff;text-decoration:none;font-weight:600';
  const html =
    markup`<!doctype html><html lang="en"><body style="font-family:Arial,Helvetica,sans-serif;font-size:15px;line-height:1.5;color:#333333">
<p>${greeting}</p>
${personalMessage && markup`<p>${words.map((line, index) => markup`${index > 0 && markup`<br>`}${line}`)}</p>`}
<p>${intro}</p>
${included && markup`<p>${included}</p>`}
<p>${packageUrl ? markup`<a href="${packageUrl}" style="${button}">Open the documents</a>` : markup`<span style="${button}">Open the documents</span>`}</p>
<p style="color:#666666;font-size:13px">${lasts}</p>
${ways.map((line) => markup`<p>${line}</p>`)}
</body></html>`.text;
  // Empty parts are dropped before joining, or they would leave gaps of blank lines. Without
  // message, files and access, four paragraphs remain: greeting, intro, link and the note on how
  // long it lasts.
  const text = [greeting, personalMessage, intro, included, packageUrl ?? '', lasts, ...ways]
    .filter(Boolean)
    .join('\n\n');
  return { subject: `Tax package ${taxYear} of ${companyName}`, html, text: `${text}\n` };
}

/**
 * Yields three paragraphs that both versions of the e-mail append at their end. Without a place
 * the accountant is told to ask the company for it, so the code is still of use later. The
 * sentence on the network depends on relayReady alone, whether or not there is a place.
 */
function accessLines(companyName: string, { code, place, relayReady }: NonNullable<PackageMail['access']>): string[] {
  const { name } = branding.app;
  const network = relayReady
    ? 'No private network is needed.'
    : 'Both computers have to be in the same Tailscale private network for it.';
  return [
    `You can also work in the books of ${companyName} directly, from your own ${name}: open Settings, Accountant Access there, and enter this under "Connect to a client". ${network}`,
    `Connection: ${place ?? `ask ${companyName} for it`}`,
    `Access code for ${companyName}: ${code}`,
  ];
}
