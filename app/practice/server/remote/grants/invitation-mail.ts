/*
 * Writes the mail that brings an invited accountant the code and the place to connect to, with the
 * same sentences as plain text and as HTML, and sends it through the company's own mail.
 */
import { markup } from '../../../../frame/common/markup.ts';
import { branding } from '../../../../frame/server/branding.ts';
import { sendFromCompany } from '../../../../frame/server/company-mail.ts';
import type { Invitation } from './invitations.ts';

/** Answers whether it left: where not, the screen asks to hand the code over. */
export async function mailInvitation(invitation: Invitation, place: string | null): Promise<boolean> {
  const { company_id, company_name: company, accountant_email: to, invitation_code: code } = invitation;
  const { name } = branding.app;
  // Without a place the mail still goes out, with this phrase standing where the address would be.
  const address = place ?? 'ask your client for it';
  // The first ten characters are year, month and day in UTC, which can differ from the reader's
  // local day.
  const until = invitation.expires_at.toISOString().slice(0, 10);
  const intro = `${company} invites you to work in its books from your own ${name}.`;
  const way = `Open Settings, Accountant Access there and enter both under "Connect to a client".`;
  const end = `The code works until ${until}, once. If you don't know ${company}, you can ignore this message.`;
  const failure = await sendFromCompany(company_id, {
    to,
    subject: `${company} invites you to its books`,
    text: `Hello,\n\n${intro}\n\nConnection: ${address}\nCode: ${code}\n\n${way}\n\n${end}\n`,
    html: markup`<p>Hello,</p><p>${intro}</p><p>Connection: <strong>${address}</strong><br>Code: <strong>${code}</strong></p><p>${way}</p><p>${end}</p>`
      .text,
  });
  return failure === null;
}
