// The two messages by which customers prove their address. They leave through the company's mail server, else through the
// installation's.
import { markup } from '../../../frame/common/markup.ts';
import { sendFromCompany } from '../../../frame/server/company-mail.ts';
import { publicAddress } from '../../../frame/server/secure/own-address.ts';

interface PortalMail {
  companyId: number;
  to: string;
  company: string;
  token: string;
}

/** Answers why it did not leave; null when it did. */
export function mailVerification({ company, token, ...mail }: PortalMail): Promise<string | null> {
  return sendLink(mail, {
    subject: `Confirm your e-mail address for ${company}`,
    text: `this address was entered for the customer portal of ${company}. Please confirm it here:`,
    link: publicAddress(`/api/portal/verify-email/${token}`),
    end: 'If you did not ask for this, you can ignore this message: nobody gets in without it.',
  });
}

export function mailReset({ company, token, ...mail }: PortalMail): Promise<string | null> {
  return sendLink(mail, {
    subject: `Your new password for ${company}`,
    text: `somebody asked for a new password for the customer portal of ${company}. You can choose it here within an hour:`,
    // What follows the sign reaches no server and no log.
    link: publicAddress(`/customer-portal.html#reset=${token}`),
    end: 'If you did not ask for this, you can ignore this message: your password stays as it is.',
  });
}

function sendLink(
  { companyId, to }: Pick<PortalMail, 'companyId' | 'to'>,
  { subject, text, link, end }: Record<'subject' | 'text' | 'link' | 'end', string>,
): Promise<string | null> {
  const plain = `Hello,\n\n${text}\n\n${link}\n\n${end}\n`;
  const html = markup`<p>Hello,</p><p>${text}</p><p><a href="${link}">${link}</a></p><p>${end}</p>`.text;
  return sendFromCompany(companyId, { to, subject, html, text: plain });
}
