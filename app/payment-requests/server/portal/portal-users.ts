// People whom the company has invited to the portal.
import { randomBytes } from 'node:crypto';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, validateEmail } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow } from '../../../frame/server/rows.ts';
import type { ListedPortalUser } from '../../common/portal.ts';
import { endAccess, mailInvitation, outdated, type StoredPortalUser, tellPortal } from './portal-sync.ts';
import { missingProfile } from './profiles.ts';

/**
 * Lists, invites, switches on or off and deletes the people who may log in to a company's portal.
 * Each change runs in one transaction that also writes the audit entry, and what goes to the
 * service or by mail starts only after the commit. So a rolled back change is told to nobody, and
 * a failing portal or relay undoes nothing here. What is still missing there stays readable from
 * cloud_state, is_mailed and the ended-access rows, and tellPortal works through it the next time.
 */
export const missingUser = 'Portal user not found';
const invitationMs = 7 * 24 * 60 * 60 * 1000;

export async function listPortalUsers(companyId: number): Promise<ListedPortalUser[]> {
  // AND binds tighter than OR, so a row the service never heard of waits for the portal only while
  // it is active and its invitation still runs. The first match wins: 'mail' shows up once the
  // portal has the person, and NULL means that nothing is pending. The token is left out of the
  // columns on purpose of the answer: only invite hands it out.
  const { rows } = await query<ListedPortalUser>(
    `SELECT id, company_id, email, name, role, is_active, last_login, created_at, invite_expires_at,
       (SELECT count(*)::integer FROM tamrix_requests WHERE submitted_by_portal_user_id = portal_user.id) AS request_count,
       CASE
         WHEN cloud_state IN ('outdated', 'telling') OR cloud_state IS NULL AND is_active AND invite_expires_at > now() THEN 'portal'
         WHEN is_active AND NOT is_mailed AND invite_expires_at > now() THEN 'mail'
       END AS waits_for
     FROM tamrix_portal_users portal_user WHERE company_id = $1 ORDER BY name, id`,
    [companyId],
  );
  return rows;
}

export interface Invitation extends StoredPortalUser {
  /** In plain text, for the one who invites. */
  invite_token: string;
}

/**
 * The 32 random bytes make 64 hex digits. The plain token is for the answer to the one who
 * invites; the keys of columns are column names, so that they can be spread into an insert, and
 * hold the token encrypted only.
 */
function newInvitation() {
  const token = randomBytes(32).toString('hex');
  const columns = { invite_token: encrypt(token), invite_expires_at: new Date(Date.now() + invitationMs) };
  return { token, columns };
}

export function invite({ companyId, userId, actor }: Author, body: unknown): Promise<Invitation> {
  const fields = fieldsOf(body);
  const [email, name] = [readText(fields.email), readText(fields.name)];
  if (!email || !name) throw badRequest('Email and name are required');
  if (!validateEmail(email)) throw badRequest('Please enter a valid e-mail address');
  const { token, columns } = newInvitation();
  // Nothing looks for an existing user beforehand; this refusal is handed to refuseDuplicate,
  // which wraps the whole transaction.
  const taken = badRequest('A portal user with this email already exists for this company');
  return refuseDuplicate(taken, () =>
    transaction(async (client) => {
      const portalUser = await insertRow<StoredPortalUser>(client, 'tamrix_portal_users', companyId, {
        email,
        name,
        role: readText(fields.role) ?? 'submitter',
        ...columns,
        created_by: userId,
        portal_profile_id: await readProfileId(client, companyId, fields.portal_profile_id),
      });
      const summary = `Invited to the payee portal: ${name} (${email})`;
      auditChange(client, companyId, actor, 'portal user', portalUser.id, 'create', summary);
      // mailInvitation reads the row over another connection, so it has to be committed by then.
      // Nobody awaits it, hence the catch; is_mailed stays as it was after a failure, and
      // tellPortal tries again while the invitation runs.
      client.afterCommit(() => void mailInvitation(companyId, portalUser.id).catch(noteFailure));
      // The plain token has to come after the spread, or the encrypted one from the row would win.
      return { ...portalUser, invite_token: token };
    }),
  );
}

const noteFailure = (error: Error) => console.warn('An invitation to the payee portal waits:', error.message);

/**
 * An empty value means no profile. An inactive profile, or one of another company, is answered
 * like a missing one. FOR KEY SHARE keeps the profile from being deleted before the new user is
 * committed, yet lets its other columns change.
 */
async function readProfileId(client: Transaction, companyId: number, value: unknown): Promise<number | null> {
  if (isEmptyField(value)) return null;
  const { rows } = await client.query<{ id: number; access_mode: string }>(
    'SELECT id, access_mode FROM tamrix_portal_profiles WHERE id = $1 AND company_id = $2 AND is_active FOR KEY SHARE',
    [readId(value), companyId],
  );
  if (!rows[0]) throw badRequest(missingProfile);
  if (rows[0].access_mode === 'link')
    throw badRequest(
      'That profile is a shared-link portal — share its link or QR code instead of inviting individual users.',
    );
  return rows[0].id;
}

const holdPortalUser = (client: Transaction, companyId: number, id: number) =>
  holdRecord<StoredPortalUser>(client, 'tamrix_portal_users', companyId, id, undefined, missingUser);

/** Answers whether the person is let in now. */
export function togglePortalUser({ companyId, actor }: Author, id: number): Promise<boolean> {
  return transaction(async (client) => {
    const portalUser = await holdPortalUser(client, companyId, id);
    const isActive = !portalUser.is_active;
    // In a copy of the company, people stand without an invitation.
    const invitation = isActive && !portalUser.invite_token ? newInvitation().columns : null;
    // Without a new invitation $3 and $4 are null, so the token, its expiry and is_mailed stay,
    // and nobody is mailed twice for the same token. A new token resets is_mailed, which lets the
    // next exchange send it.
    await client.query(
      `UPDATE tamrix_portal_users SET is_active = $2, ended_at = CASE WHEN NOT $2 THEN now() END, updated_at = now(),
         invite_token = COALESCE($3, invite_token), invite_expires_at = COALESCE($4, invite_expires_at),
         is_mailed = is_mailed AND $3::text IS NULL, ${outdated}
       WHERE id = $1`,
      [id, isActive, invitation?.invite_token ?? null, invitation?.invite_expires_at ?? null],
    );
    const summary = `Portal user ${isActive ? 'activated' : 'deactivated'}: ${portalUser.name}`;
    auditChange(client, companyId, actor, 'portal user', id, 'update', summary);
    // No catch is needed here, since tellPortal never rejects. It also mails an invitation that
    // was made just now.
    client.afterCommit(() => void tellPortal(companyId));
    return isActive;
  });
}

export async function deletePortalUser({ companyId, actor }: Author, id: number): Promise<void> {
  await transaction(async (client) => {
    const portalUser = await holdPortalUser(client, companyId, id);
    // This has to precede the DELETE: it copies the row, marked inactive, for the service, and
    // afterwards there would be nothing left to tell it from.
    await endAccess(client, 'portal-users', portalUser);
    await client.query('DELETE FROM tamrix_portal_users WHERE id = $1', [id]);
    auditChange(client, companyId, actor, 'portal user', id, 'delete', `Portal user deleted: ${portalUser.name}`);
    client.afterCommit(() => void tellPortal(companyId));
  });
}
