// Invitations of accountants into a company's books, and the access that they lead to.
import { type Actor, auditChange } from '../../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../../frame/server/database.ts';
import { digestOf, getTailscaleIP, installationDigest } from '../identity.ts';
import { randomCode, typedCode } from '../random-code.ts';

export type GrantKind = 'accountant' | 'white-glove';

export interface Invitation {
  id: number;
  company_id: number;
  company_name: string;
  accountant_email: string;
  invitation_code: string;
  access_level: 'full' | 'read_only';
  grant_kind: GrantKind;
  created_at: Date;
  expires_at: Date;
  access_expires_at: Date | null;
}

export interface NewInvitation {
  companyId: number;
  email: string;
  accessLevel: 'full' | 'read_only';
  kind?: GrantKind;
  notes?: string | null;
  /** Until when the code can be used; two weeks where nothing is said. */
  expiresAt?: Date;
  /** Until when the access itself lasts; open-ended where nothing is said. */
  accessUntil?: Date | null;
  reason?: string | null;
  /** One that was shown already, such as in the preview of an e-mail. */
  code?: string;
}

const validMs = 14 * 24 * 60 * 60 * 1000;

/** A code lets whoever has it into the books, so nobody may guess it. */
export const generateInvitationCode = (): string => randomCode(12);

export async function createInvitation(
  client: Transaction,
  actor: Actor,
  { kind = 'accountant', code = generateInvitationCode(), ...invitation }: NewInvitation,
): Promise<Invitation> {
  const { companyId, email, accessLevel, notes = null, accessUntil = null, reason = null } = invitation;
  const { rows } = await client.query<Invitation>(
    `INSERT INTO accountant_invitations (company_id, company_name, accountant_email, invitation_code, tailscale_ip,
       client_installation_id, access_level, notes, expires_at, grant_kind, access_expires_at, access_reason)
     SELECT id, name, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11 FROM companies WHERE id = $1
     ON CONFLICT (invitation_code) WHERE status = 'pending' DO NOTHING RETURNING *`,
    [
      companyId,
      email.trim().toLowerCase(),
      code,
      getTailscaleIP(),
      await installationDigest(client),
      accessLevel,
      notes,
      invitation.expiresAt ?? new Date(Date.now() + validMs),
      kind,
      accessUntil,
      reason,
    ],
  );
  // Somebody else's open invitation has this code.
  if (!rows[0]) return createInvitation(client, actor, { ...invitation, kind });
  const level = accessLevel === 'full' ? 'full access' : 'to look only';
  const summary = `Invited ${rows[0].accountant_email} to work in these books from outside (${level})`;
  auditChange(client, companyId, actor, 'accountant_invitation', rows[0].id, 'create', summary);
  return rows[0];
}

/** By its code and kind, the first two parameters. */
const isOpenSql = `invitation_code = $1 AND COALESCE(grant_kind, 'accountant') = $2 AND status = 'pending'
  AND expires_at > now() AND (access_expires_at IS NULL OR access_expires_at > now())`;

/** Whoever guesses codes is counted by what this finds. Nothing is taken yet. */
export async function findInvitation(client: Runner, acceptance: Acceptance): Promise<number | undefined> {
  const { code, kind } = acceptance;
  const { rows } = await client.query<{ id: number }>(`SELECT id FROM accountant_invitations WHERE ${isOpenSql}`, [
    typedCode(code),
    kind,
  ]);
  return rows[0]?.id ?? (await findUnheardGrant(client, acceptance))?.invitation_id;
}

/** The answer to an acceptance may get lost. Whoever comes again before they have used the access means the same one. */
async function findUnheardGrant(client: Runner, { code, kind, credential }: Acceptance): Promise<Grant | undefined> {
  const { rows } = await client.query<Grant>(
    `SELECT connection.id, connection.company_id, connection.company_name, connection.access_level,
       connection.access_expires_at, connection.invitation_id
     FROM accountant_connections connection JOIN accountant_invitations invitation ON invitation.id = invitation_id
     WHERE invitation_code = $1 AND COALESCE(grant_kind, 'accountant') = $2 AND status = 'accepted'
       AND accountant_credential = $3 AND accepted_by_credential = $3 AND is_active
       AND COALESCE(last_accessed_at <= accepted_at, true)
       AND (connection.access_expires_at IS NULL OR connection.access_expires_at > now())`,
    [typedCode(code), kind, digestOf(credential)],
  );
  return rows[0];
}

export interface Acceptance {
  code: unknown;
  kind: GrantKind;
  /** As the accountant's installation presents it. Only its digest and its end are kept. */
  credential: string;
  email: string;
  transport: 'relay' | 'tailscale';
}

export interface Grant {
  id: number;
  company_id: number;
  company_name: string;
  access_level: 'full' | 'read_only';
  access_expires_at: Date | null;
  invitation_id: number;
}

/**
 * Opens the company to the installation that presents the code, and to no other one: the code is taken in one update. Answers
 * nothing when the code isn't open. An installation that comes again with a new invitation gets its earlier row back.
 */
export async function acceptInvitation(client: Transaction, acceptance: Acceptance): Promise<Grant | undefined> {
  const { code, kind, credential, email, transport } = acceptance;
  const digest = digestOf(credential);
  const { rows } = await client.query<Grant>(
    `WITH invitation AS (
       UPDATE accountant_invitations SET status = 'accepted', accepted_at = now(), accepted_by_credential = $3
       WHERE ${isOpenSql} RETURNING *
     )
     INSERT INTO accountant_connections AS connection (accountant_credential, credential_hint, accountant_email,
       client_installation_id, client_tailscale_ip, company_id, company_name, invitation_id, access_level, transport,
       access_expires_at)
     SELECT $3, $4, $5, client_installation_id, tailscale_ip, company_id, company_name, id, access_level, $6,
       access_expires_at
     FROM invitation
     ON CONFLICT (accountant_credential, client_installation_id, company_id) DO UPDATE
     SET is_active = true, disconnected_at = NULL, last_accessed_at = now(), invitation_id = excluded.invitation_id,
       client_tailscale_ip = excluded.client_tailscale_ip, accountant_email = excluded.accountant_email, access_level = excluded.access_level,
       transport = excluded.transport, access_expires_at = excluded.access_expires_at
     RETURNING id, company_id, company_name, access_level, access_expires_at, invitation_id`,
    [typedCode(code), kind, digest, credential.slice(-4), email, transport],
  );
  const [grant] = rows;
  if (!grant) return findUnheardGrant(client, acceptance);
  // Otherwise the list of people with access names the same accountant twice, and ending one of them ends nothing.
  await client.query(
    `UPDATE accountant_invitations SET status = 'revoked', access_reason = 'Replaced by a newer invitation'
     WHERE company_id = $1 AND accepted_by_credential = $2 AND status = 'accepted' AND id <> $3`,
    [grant.company_id, digest, grant.invitation_id],
  );
  const name = email || 'The invited accountant';
  auditChange(
    client,
    grant.company_id,
    { id: -1, ip: '', label: name },
    'accountant_invitation',
    grant.invitation_id,
    'accept',
    `${name} accepted the invitation and can work in these books from outside`,
  );
  return grant;
}

/** Ends invitations and whatever access they have led to, at once. Answers how many there were. */
export async function endInvitations(client: Runner, invitationIds: number[], reason?: string): Promise<number> {
  const { rowCount } = await client.query(
    `WITH ended AS (
       UPDATE accountant_connections SET is_active = false, disconnected_at = now() WHERE invitation_id = ANY ($1)
     )
     UPDATE accountant_invitations SET status = 'revoked', access_reason = COALESCE($2, access_reason)
     WHERE id = ANY ($1)`,
    [invitationIds, reason ?? null],
  );
  return rowCount;
}
