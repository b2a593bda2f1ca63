// How somebody who was invited gets an account of the portal.
import { limitGuesses } from '../../../admin/server/attempts.ts';
import { hashPassword } from '../../../admin/server/passwords.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { Call } from '../../../frame/server/routes.ts';
import { isLongEnough, tooShort } from '../../../portal/server/accounts/registration.ts';
import { limitsOf } from '../../../portal/server/limits.ts';
import { digestOf } from '../../../portal/server/tokens.ts';
import { readTypedLine } from '../../../portal/server/typed-lines.ts';
import type { InvitedPerson } from '../../common/firm-portal.ts';
import { logFirmPortalActivity } from './activity.ts';
import { openSession } from './sessions.ts';

/**
 * Both looking up a code and registering with it pass through here and so use the same keys: 50
 * goes with the caller's address and 20 with the single code. The key holds the digest, so the
 * code itself isn't kept there. A guess reports a miss as undefined.
 */
const limitCodes = <Found>({ ip }: Call, digest: string, guess: () => Promise<Found | undefined>) =>
  limitGuesses(
    limitsOf(ip, 'firm portal invitations', 50, { key: `firm portal invitation ${digest}`, most: 20 }),
    guess,
  );

export async function checkInvitation(call: Call): Promise<{ success: true; invitation: InvitedPerson }> {
  const digest = digestOf(call.params.code ?? '');
  const found = await limitCodes(call, digest, async () => {
    // Status and expiry are selected rather than filtered on, so that the checks below can say
    // what is wrong. An inactive company yields no row, hence "not found". Settings are joined
    // loosely: without them, or with an empty firm name, the company's own name is shown.
    const { rows } = await query<InvitedPerson & { status: string; is_expired: boolean }>(
      `SELECT invitation.email, client_name AS "clientName", company.name AS "companyName",
         COALESCE(NULLIF(firm_name, ''), company.name) AS "firmName", firm_logo_path AS "firmLogo",
         firm_tagline AS "firmTagline", primary_color AS "primaryColor", secondary_color AS "secondaryColor",
         status, expires_at < now() AS is_expired
       FROM firm_portal_invitations invitation
         JOIN companies company ON company.id = invitation.company_id AND company.is_active
         LEFT JOIN firm_portal_settings settings ON settings.company_id = company.id
       WHERE code_digest = $1`,
      [digest],
    );
    return rows[0];
  });
  if (!found) throw notFound('Invitation not found');
  // These two serve only the checks below and are kept out of the answer.
  const { status, is_expired: isExpired, ...invitation } = found;
  // Comes before the check of the date, so an invitation that was used and has since run out is
  // reported as "has been accepted", not as expired.
  if (status !== 'pending') throw badRequest(`This invitation has been ${status}`);
  if (isExpired) throw badRequest('This invitation has expired');
  return { success: true, invitation };
}

/**
 * Used twice by register: plain for a first look, and with a row lock appended inside the
 * transaction. Text added to it must therefore be valid after the WHERE clause.
 */
const openInvitationSql = `SELECT invitation.id, company_id, invitation.email, client_name
  FROM firm_portal_invitations invitation JOIN companies company ON company.id = company_id AND company.is_active
  WHERE code_digest = $1 AND status = 'pending' AND expires_at > now()`;

interface OpenInvitation {
  id: number;
  company_id: number;
  email: string;
  client_name: string | null;
}

/**
 * This row goes back to the client as it is, so the RETURNING list must never include the password
 * hash.
 */
interface NewAccount {
  id: number;
  company_id: number;
  email: string;
  client_name: string | null;
}

export async function register(call: Call) {
  const { password, clientName } = fieldsOf(call.body);
  if (!isLongEnough(password)) throw badRequest(tooShort);
  // One refusal serves both the first look and the locked one, so the answer doesn't tell whether
  // a code is unknown, expired, used or revoked.
  const unusable = badRequest('Invalid, expired, or already used invitation');
  const digest = digestOf(call.params.code ?? '');
  // No row gives false, which "|| undefined" turns into the undefined that limitCodes takes for a
  // miss.
  const isOpen = await limitCodes(
    call,
    digest,
    async () => (await query(openInvitationSql, [digest])).rowCount > 0 || undefined,
  );
  if (!isOpen) throw unusable;
  // Hashing is slow by design. It waits until the code has proved good, so wrong codes don't cost
  // a hash, and it precedes the transaction, so no row lock is held meanwhile.
  const passwordHash = await hashPassword(password);
  const taken = badRequest('An account with this email already exists for this company');
  // The duplicate meant here is a second account with the same company and address, which the
  // unique index on company_id and lower(email) rejects at the insert.
  const { token, user } = await refuseDuplicate(taken, () =>
    transaction(async (client) => {
      // Two requests with the same code may both have passed the first look. The second waits for
      // this lock, PostgreSQL then tests the condition again on the changed row, finds it accepted
      // and returns nothing. Only the invitation is locked, not the company.
      const { rows: open } = await client.query<OpenInvitation>(`${openInvitationSql} FOR UPDATE OF invitation`, [
        digest,
      ]);
      const [invitation] = open;
      if (!invitation) throw unusable;
      // The address comes from the invitation and not from the form, so a code can't be used to
      // register a different one. A typed name is cut to 200 characters; without one, the name the
      // firm entered is taken.
      const { rows } = await client.query<NewAccount>(
        `INSERT INTO firm_portal_users (company_id, invitation_id, email, client_name, password_hash)
         VALUES ($1, $2, $3, $4, $5) RETURNING id, company_id, email, client_name`,
        [
          invitation.company_id,
          invitation.id,
          invitation.email,
          readTypedLine(clientName)?.slice(0, 200) ?? invitation.client_name,
          passwordHash,
        ],
      );
      const account = rows[0]!;
      await client.query(`UPDATE firm_portal_invitations SET status = 'accepted', accepted_at = now() WHERE id = $1`, [
        invitation.id,
      ]);
      // Account, used invitation and first session commit together. If the session can't be
      // written, the invitation stays open and can be tried again.
      return { token: await openSession(client, call, account.id), user: account };
    }),
  );
  const { company_id: companyId, id: actorId, client_name: actorName } = user;
  const details = 'Client registered via invitation';
  await logFirmPortalActivity({ companyId, actorId, actorName, action: 'register', details, ip: call.ip });
  return { success: true, message: 'Registration successful', token, user };
}
