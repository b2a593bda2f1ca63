// Keeps the hosted portal informed: whom it lets in, and by which rules. Each row remembers what the service has of it, and
// whoever asks for submissions first tells what is missing.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { decrypt, encrypt } from '../../../frame/server/encryption.ts';
import { readCompanyName, sendTamrixInviteEmail } from '../requests/notices.ts';

/** For a column list: what the service has of a row that changes now. */
export const outdated = "cloud_state = CASE WHEN cloud_state IS NOT NULL THEN 'outdated' END";

const timeoutMs = 10_000;

type AccessKind = 'portal-users' | 'portal-profiles';

export interface StoredPortalUser {
  id: number;
  company_id: number;
  email: string;
  name: string;
  role: string;
  invite_token: string | null;
  invite_expires_at: Date | null;
  is_active: boolean;
  portal_profile_id: number | null;
  created_at: Date;
  updated_at: Date;
  cloud_state: string | null;
}

export interface StoredProfile {
  id: number;
  company_id: number;
  name: string;
  description: string | null;
  access_mode: string;
  share_token: string | null;
  share_digest: string | null;
  share_token_expires_at: Date | null;
  max_submissions_per_day: number;
  receipt_policy: string;
  show_payment_method: boolean;
  payment_method_label: string | null;
  payment_method_note: string | null;
  zelle_field_mode: string;
  is_active: boolean;
  is_default: boolean;
  created_by: number | null;
  created_at: Date;
  updated_at: Date;
  cloud_state: string | null;
}

/** What the service calls the company; null before the first exchange. */
export async function findIdentifier(companyId: number, client: Runner = database): Promise<string | null> {
  const { rows } = await client.query<{ company_identifier: string | null }>(
    'SELECT company_identifier FROM tamrix_settings WHERE company_id = $1',
    [companyId],
  );
  return rows[0]?.company_identifier ?? null;
}

/**
 * The same, chosen now if there is none yet: the company's name, or its id where another company is called so already. It
 * stays: under a new one, what was submitted before would never arrive.
 */
export async function keepIdentifier(companyId: number): Promise<string> {
  const known = await findIdentifier(companyId);
  if (known) return known;
  return transaction(async (client) => {
    await client.query('SELECT pg_advisory_xact_lock(7301041)');
    const { rows } = await client.query<{ company_identifier: string }>(
      `INSERT INTO tamrix_settings AS stored (company_id, company_identifier)
       SELECT id, (
         SELECT free FROM unnest(ARRAY[NULLIF(btrim(name), ''), id::text, concat_ws(' ', id, name)]) WITH ORDINALITY choice (free, place)
         WHERE free IS NOT NULL AND NOT EXISTS (SELECT FROM tamrix_settings WHERE company_identifier = free)
         ORDER BY place LIMIT 1
       )
       FROM companies WHERE id = $1
       ON CONFLICT (company_id) DO UPDATE
         SET company_identifier = COALESCE(stored.company_identifier, excluded.company_identifier)
       RETURNING company_identifier`,
      [companyId],
    );
    return rows[0]!.company_identifier;
  });
}

const profileRecord = (identifier: string, profile: StoredProfile) => ({
  company_identifier: identifier,
  desktop_profile_id: profile.id,
  name: profile.name,
  description: profile.description,
  access_mode: profile.access_mode,
  // It stays here while the profile asks for a login, and opens nothing then.
  share_token: profile.access_mode === 'link' ? decrypt(profile.share_token) : null,
  share_token_expires_at: profile.share_token_expires_at,
  max_submissions_per_day: profile.max_submissions_per_day,
  receipt_policy: profile.receipt_policy,
  show_payment_method: profile.show_payment_method,
  payment_method_label: profile.payment_method_label,
  payment_method_note: profile.payment_method_note,
  zelle_field_mode: profile.zelle_field_mode,
  is_active: profile.is_active,
  company_name: identifier,
});

const userRecord = (identifier: string, user: StoredPortalUser) => ({
  email: user.email,
  name: user.name,
  role: user.role,
  company_identifier: identifier,
  invite_token: decrypt(user.invite_token),
  invite_expires_at: user.invite_expires_at,
  desktop_profile_id: user.portal_profile_id,
  is_active: user.is_active,
});

/** Whatever the service says, as JSON, and whether it has taken the record. Rejects without an answer. */
async function tell(kind: AccessKind, record: object): Promise<{ ok: boolean; answer: Record<string, unknown> }> {
  const body = kind === 'portal-users' ? { users: [record] } : { profiles: [record] };
  const {
    ok,
    status,
    body: answer,
  } = await callCloud(`/api/tamrix/sync/${kind}`, {
    method: 'POST',
    body,
    retries: 0,
    timeoutMs,
  });
  const fields = fieldsOf(answer);
  const isTaken = ok && fields.success !== false;
  return {
    ok: isTaken,
    answer: isTaken || fields.error ? fields : { ...fields, error: `The portal answered ${status}` },
  };
}

/**
 * Remembers what has to end at the service, in the transaction that ends it here. A profile whose link was replaced goes on
 * under its id.
 */
export async function endAccess(
  client: Runner,
  kind: AccessKind,
  row: StoredPortalUser | StoredProfile,
  goesOn = false,
): Promise<void> {
  // Nobody can have come through what the service never heard of.
  if (row.cloud_state === null) return;
  const identifier = (await findIdentifier(row.company_id, client)) ?? '';
  const isUser = 'email' in row;
  const record = isUser ? userRecord(identifier, row) : profileRecord(identifier, row);
  await client.query(
    `INSERT INTO tamrix_ended_access (company_id, kind, record_encrypted, email, share_digest, profile_number)
     VALUES ($1, $2, $3, $4, $5, $6)`,
    [
      row.company_id,
      kind,
      encrypt(JSON.stringify({ ...record, is_active: false })),
      isUser ? row.email : null,
      isUser ? null : row.share_digest,
      isUser || goesOn ? null : row.id,
    ],
  );
}

/** An archived company lets nobody in, and goes on as before when it is back. */
export async function followCompany(client: Transaction, companyId: number): Promise<void> {
  for (const table of ['tamrix_portal_profiles', 'tamrix_portal_users'])
    await client.query(`UPDATE ${table} SET ${outdated} WHERE company_id = $1`, [companyId]);
  client.afterCommit(() => void tellPortal(companyId));
}

const turns = new Map<number, Promise<unknown>>();

/** A company's exchanges follow each other: a slow one could otherwise open a link again after the next has ended it. */
function inTurn<T>(companyId: number, work: () => Promise<T>): Promise<T> {
  const turn = (turns.get(companyId) ?? Promise.resolve()).then(work);
  const settled = turn
    .catch(() => {})
    .then(() => {
      if (turns.get(companyId) === settled) turns.delete(companyId);
    });
  turns.set(companyId, settled);
  return turn;
}

/** Tells all that the service doesn't know yet, in the order in which it happened. Never rejects: the next time goes on. */
export function tellPortal(companyId: number): Promise<void> {
  return inTurn(companyId, () => tellMissing(companyId)).catch((error) =>
    console.warn('The payee portal has to wait for changes:', error.message),
  );
}

async function tellMissing(companyId: number): Promise<void> {
  if (!(await isKnownToCloud())) return;
  await tellEnded(companyId);
  const { rows: profiles } = await database.query<{ id: number }>(
    `SELECT id FROM tamrix_portal_profiles
     WHERE company_id = $1 AND cloud_state IS DISTINCT FROM 'current' AND (is_active OR cloud_state IS NOT NULL) ORDER BY id`,
    [companyId],
  );
  for (const { id } of profiles) await pushRow('portal-profiles', companyId, id);
  // An invitation that has run out opens nothing, unless the service has the person already.
  const { rows: users } = await database.query<{ id: number }>(
    `SELECT id FROM tamrix_portal_users
     WHERE company_id = $1 AND cloud_state IS DISTINCT FROM 'current'
       AND (is_active AND invite_expires_at > now() OR cloud_state IS NOT NULL) ORDER BY id`,
    [companyId],
  );
  for (const { id } of users) await pushRow('portal-users', companyId, id);
  const { rows: unmailed } = await database.query<{ id: number }>(
    `SELECT id FROM tamrix_portal_users
     WHERE company_id = $1 AND is_active AND NOT is_mailed AND invite_expires_at > now() ORDER BY id`,
    [companyId],
  );
  for (const { id } of unmailed) await mailInvitation(companyId, id);
}

/** What ended goes first: a link that was replaced belongs to a profile that goes on. */
async function tellEnded(companyId: number): Promise<void> {
  const { rows } = await database.query<{ id: number; kind: AccessKind; record_encrypted: string }>(
    `SELECT id, kind, record_encrypted FROM tamrix_ended_access
     WHERE company_id = $1 AND cloud_told_at IS NULL ORDER BY id`,
    [companyId],
  );
  for (const { id, kind, record_encrypted: record } of rows) {
    const { ok, answer } = await tell(kind, JSON.parse(decrypt(record)!));
    if (!ok) throw new Error(String(answer.error));
    await database.query('UPDATE tamrix_ended_access SET cloud_told_at = now() WHERE id = $1', [id]);
  }
}

/** Null where the company has no such row. */
async function pushRow(kind: AccessKind, companyId: number, id: number) {
  const table = kind === 'portal-users' ? 'tamrix_portal_users' : 'tamrix_portal_profiles';
  const identifier = await keepIdentifier(companyId);
  const { rows } = await database.query<StoredPortalUser & StoredProfile & { is_archived: boolean }>(
    `UPDATE ${table} access SET cloud_state = 'telling' FROM companies company
     WHERE access.id = $1 AND company_id = $2 AND company.id = company_id
     RETURNING access.*, NOT company.is_active AS is_archived`,
    [id, companyId],
  );
  if (!rows[0]) return null;
  const { is_archived: isArchived, ...stored } = rows[0];
  const row = { ...stored, is_active: stored.is_active && !isArchived };
  const told = await tell(kind, kind === 'portal-users' ? userRecord(identifier, row) : profileRecord(identifier, row));
  // A change of the meantime has made it outdated.
  if (told.ok)
    await database.query(`UPDATE ${table} SET cloud_state = 'current' WHERE id = $1 AND cloud_state = 'telling'`, [id]);
  return told;
}

/** Never rejects: the stored profile counts, and the next exchange tells it again. */
export async function tamrixPushProfileToCloud(companyId: number, profileId: number): Promise<Record<string, unknown>> {
  if (!(await isKnownToCloud())) return { error: 'This installation is not connected to the payee portal' };
  try {
    return await inTurn(companyId, async () => {
      await tellEnded(companyId);
      return (await pushRow('portal-profiles', companyId, profileId))?.answer ?? { skipped: 'not_found' };
    });
  } catch (error) {
    console.warn('A portal profile could not be told to the cloud service:', (error as Error).message);
    return { error: (error as Error).message };
  }
}

/** Null where the company has no such portal user. Rejects when no answer came. */
export async function pushInvitation(companyId: number, portalUserId: number) {
  const { rowCount } = await database.query('SELECT FROM tamrix_portal_users WHERE id = $1 AND company_id = $2', [
    portalUserId,
    companyId,
  ]);
  if (rowCount === 0) return null;
  if (!(await isKnownToCloud())) throw new Error('No cloud service is set up');
  return inTurn(companyId, () => pushRow('portal-users', companyId, portalUserId));
}

/** The relay sends the same invitation once, however often it is asked. */
export async function mailInvitation(companyId: number, portalUserId: number): Promise<void> {
  const { rows } = await database.query<StoredPortalUser>(
    'SELECT * FROM tamrix_portal_users WHERE id = $1 AND company_id = $2',
    [portalUserId, companyId],
  );
  const invite_token = decrypt(rows[0]?.invite_token);
  if (!rows[0] || !invite_token) return;
  if (await sendTamrixInviteEmail({ ...rows[0], invite_token }, await readCompanyName(companyId)))
    await database.query('UPDATE tamrix_portal_users SET is_mailed = TRUE WHERE id = $1', [portalUserId]);
}

/** Whose access has ended here, while the service still lets them in. */
export async function listStillOpen(companyId: number): Promise<string[]> {
  const { rows: ended } = await database.query<{ record_encrypted: string }>(
    'SELECT record_encrypted FROM tamrix_ended_access WHERE company_id = $1 AND cloud_told_at IS NULL ORDER BY id',
    [companyId],
  );
  const { rows: inactive } = await database.query<{ name: string }>(
    `SELECT name FROM tamrix_portal_users
     WHERE company_id = $1 AND NOT is_active AND cloud_state IN ('outdated', 'telling')
     UNION ALL
     SELECT name FROM tamrix_portal_profiles
     WHERE company_id = $1 AND NOT is_active AND cloud_state IN ('outdated', 'telling')`,
    [companyId],
  );
  const names = [
    ...ended.map((row) => String(JSON.parse(decrypt(row.record_encrypted)!).name)),
    ...inactive.map((row) => row.name),
  ];
  return [...new Set(names)];
}
