// Whom the firm lets into a company's portal.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, validateEmail } from '../../../frame/common/field-rules.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { decryptOrPlain, encrypt } from '../../../frame/server/encryption.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId, type SignedInCall } from '../../../frame/server/routes.ts';
import { makeToken } from '../../../portal/server/tokens.ts';
import type { Invitation, ListedInvitation, PortalUser } from '../../common/firm-portal.ts';
import { type FirmCall, firmAuthor, requireFirmRow } from '../firm-access.ts';
import { auditPortal, portalPage } from '../settings.ts';

/**
 * Shared by the INSERT's RETURNING and by the listing, so both must call the table "invitation".
 * The prefix is needed where a joined table has a column of the same name, such as id. The digest
 * of the code is left out and so never gets into an answer.
 */
const columns = `invitation.id, invitation.company_id, invited_by, invitation_code, client_name, invitation.email, status,
  expires_at, accepted_at, invitation.created_at`;

/**
 * Works on a copy of the row. The assertion holds because invitation_code is NOT NULL in the
 * schema.
 */
const readable = <Row extends Invitation>(row: Row): Row => ({
  ...row,
  invitation_code: decryptOrPlain(row.invitation_code)!,
});

/**
 * The code is stored in two forms: encrypted, so that listInvitations can show it again, and as a
 * digest, by which registration finds the row. Encrypted text alone would not do for that lookup,
 * which compares for equality.
 */
export async function createInvitation(call: FirmCall) {
  const { companyId } = call;
  const fields = fieldsOf(call.body);
  const email = readText(fields.email);
  if (!email) throw badRequest('Company ID and email are required');
  if (!validateEmail(email)) throw badRequest('This is no e-mail address that could be written to.');
  const { token: code, digest } = makeToken();
  // The checks and the insert must share one transaction, since the lock that refuseInvitation
  // takes lasts only until its end. Released earlier, two colleagues could both find no pending
  // invitation and both insert one.
  const invitation = await transaction(async (client) => {
    await refuseInvitation(client, companyId, email);
    const { rows } = await client.query<Invitation>(
      `INSERT INTO firm_portal_invitations AS invitation
         (company_id, invited_by, invitation_code, code_digest, client_name, email)
       VALUES ($1, $2, $3, $4, $5, $6) RETURNING ${columns}`,
      [companyId, call.localUserId, encrypt(code), digest, readText(fields.clientName), email],
    );
    auditPortal(client, firmAuthor(call, companyId), `${email} invited to the client portal`);
    return readable(rows[0]!);
  });
  return { success: true, invitation, portalUrl: `${portalPage}?invite=${code}` };
}

/** Colleagues who invite somebody at the same moment take turns at the portal's settings. */
async function refuseInvitation(client: Transaction, companyId: number, email: string): Promise<void> {
  // A company without a settings row is refused just like one whose portal is switched off.
  // Otherwise the row stays locked, and a second inviter waits here; under PostgreSQL's default
  // isolation the queries below then see what the first one committed.
  const { rowCount: isOn } = await client.query(
    'SELECT FROM firm_portal_settings WHERE company_id = $1 AND is_portal_enabled FOR NO KEY UPDATE',
    [companyId],
  );
  if (!isOn) throw badRequest('Portal is not enabled for this company. Enable it in Portal Settings first.');
  const ofThem = [companyId, email];
  // Letter case is ignored, as in the unique index on accounts. Deactivated accounts count too, so
  // such an address can't be invited again until the account is removed.
  const account = await client.query(
    'SELECT FROM firm_portal_users WHERE company_id = $1 AND lower(email) = lower($2)',
    ofThem,
  );
  if (account.rowCount > 0) throw badRequest('This email already has portal access for this company');
  // Only an invitation that could still be used stands in the way. One that is still marked
  // pending but ran out yesterday doesn't, and neither does a revoked or an accepted one.
  const pending = await client.query(
    `SELECT FROM firm_portal_invitations
     WHERE company_id = $1 AND lower(email) = lower($2) AND status = 'pending' AND expires_at > now()`,
    ofThem,
  );
  if (pending.rowCount > 0) throw badRequest('A pending invitation already exists for this email');
}

export async function listInvitations({ companyId }: FirmCall) {
  // The left join keeps invitations whose inviter has been deleted: invited_by is then null, and
  // so is the name.
  const { rows } = await query<ListedInvitation>(
    `SELECT ${columns}, username AS invited_by_name
     FROM firm_portal_invitations invitation LEFT JOIN users ON users.id = invited_by
     WHERE invitation.company_id = $1 ORDER BY invitation.created_at DESC, invitation.id DESC`,
    [companyId],
  );
  return { success: true, invitations: rows.map(readable) };
}

/** An account that came of it stays. */
export async function revokeInvitation(call: SignedInCall) {
  const missing = 'Invitation not found';
  const id = readId(call.params.id);
  // The path names only the invitation, so its company has to be read from the row before rights
  // can be checked.
  const { rows } = await query<{ company_id: number; email: string }>(
    'SELECT company_id, email FROM firm_portal_invitations WHERE id = $1',
    [id],
  );
  // Must come before rows[0] is used below: the assertion there relies on this call throwing when
  // no row was found.
  await requireFirmRow(call, rows[0], 'manage', missing);
  const { company_id: companyId, email } = rows[0]!;
  await transaction(async (client) => {
    // The present status isn't looked at, so an accepted invitation becomes revoked as well.
    // Registration asks for 'pending', so from here on the code opens nothing.
    await client.query(`UPDATE firm_portal_invitations SET status = 'revoked' WHERE id = $1`, [id]);
    auditPortal(client, firmAuthor(call, companyId), `Invitation of ${email} to the client portal revoked`);
  });
  return { success: true, message: 'Invitation revoked' };
}

export async function listUsers({ companyId }: FirmCall) {
  // The columns are named one by one to keep password_hash out of the answer. Deactivated accounts
  // are listed too, told apart by is_active.
  const { rows: users } = await query<PortalUser>(
    `SELECT id, email, client_name, is_active, last_login, created_at FROM firm_portal_users
     WHERE company_id = $1 ORDER BY created_at DESC, id DESC`,
    [companyId],
  );
  return { success: true, users };
}

/** They are signed out everywhere, and can be invited again. */
export async function removeUser(call: SignedInCall) {
  const missing = 'Portal user not found';
  const id = readId(call.params.id);
  const { rows } = await query<{ company_id: number; email: string }>(
    'SELECT company_id, email FROM firm_portal_users WHERE id = $1',
    [id],
  );
  await requireFirmRow(call, rows[0], 'manage', missing);
  const { company_id: companyId, email } = rows[0]!;
  await transaction(async (client) => {
    // The foreign key of the sessions cascades, so this one delete also ends every session of the
    // account. The accepted invitation remains, but refuseInvitation looks only for accounts and
    // pending invitations, which leaves the address free for a new one.
    const { rowCount } = await client.query('DELETE FROM firm_portal_users WHERE id = $1', [id]);
    // A colleague may have removed the account since it was read above. Throwing inside the
    // transaction means that no second removal gets into the audit.
    if (rowCount === 0) throw notFound(missing);
    auditPortal(client, firmAuthor(call, companyId), `Portal access of ${email} revoked`);
  });
  return { success: true, message: 'Portal access revoked' };
}
