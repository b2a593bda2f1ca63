// Portal profiles: rules by which the hosted portal takes requests, from people who sign in there or from whoever has a link.
import { hash, randomBytes } from 'node:crypto';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { supportServiceUrl } from '../../../frame/server/branding.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { decrypt, encrypt } from '../../../frame/server/encryption.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { holdRecord, insertRow } from '../../../frame/server/rows.ts';
import {
  type ListedProfile,
  type PortalProfile,
  TAMRIX_ACCESS_MODES,
  TAMRIX_RECEIPT_POLICIES,
  TAMRIX_ZELLE_MODES,
} from '../../common/portal.ts';
import { paymentMethods as TAMRIX_PAYMENT_METHODS } from '../../common/requests.ts';
import { endAccess, outdated, type StoredProfile, tellPortal } from './portal-sync.ts';

export const missingProfile = 'Portal profile not found';

/**
 * The same token gives the same digest each time, so a submission that carries a share token can
 * be matched against share_digest in findOrigin without decrypting any stored token.
 */
export const digestOf = (token: string) => hash('sha256', token);

/**
 * Compares by strict equality, so an unknown, missing or non-text value gives the usual one. The
 * result is null only where the usual value is null, which is why the calls with a text default
 * below may assert that they get one.
 */
const chosenFrom = (values: readonly string[], value: unknown, usual: string | null) =>
  values.find((each) => each === value) ?? usual;

/**
 * Gathers all complaints instead of stopping at the first, and returns values even when there are
 * some. Nothing is refused here: a caller has to look at errors before it uses values, as
 * readProfile does.
 */
export function tamrixNormalizeProfile(body: unknown) {
  const fields = fieldsOf(body);
  const errors: string[] = [];
  const name = readText(fields.name) ?? '';
  if (!name) errors.push('Profile name is required');
  const show_payment_method = fields.show_payment_method === true;
  const payment_method_label = chosenFrom(TAMRIX_PAYMENT_METHODS, fields.payment_method_label, null);
  // The method is required only while it is to be shown. With the option off, a method that was
  // sent is still kept in values.
  if (show_payment_method && !payment_method_label)
    errors.push('Pick a payment method to show, or turn that option off');
  // Leading digits are enough: "20 a day" reads as 20. A missing or wordy value gives NaN, which
  // fails cap >= 1 just as 0 and -3 do, so all of these end up as 50, while 5000 is cut to 1000.
  const cap = Number.parseInt(String(fields.max_submissions_per_day), 10);
  // The two switches lean opposite ways when a field is missing: show_payment_method needs a real
  // true, whereas is_active stays on unless it is exactly false.
  const values = {
    name,
    description: readText(fields.description),
    access_mode: chosenFrom(TAMRIX_ACCESS_MODES, fields.access_mode, 'login')!,
    receipt_policy: chosenFrom(TAMRIX_RECEIPT_POLICIES, fields.receipt_policy, 'off')!,
    zelle_field_mode: chosenFrom(TAMRIX_ZELLE_MODES, fields.zelle_field_mode, 'optional')!,
    show_payment_method,
    payment_method_label,
    payment_method_note: readText(fields.payment_method_note),
    max_submissions_per_day: cap >= 1 ? Math.min(cap, 1000) : 50,
    is_active: fields.is_active !== false,
  };
  return { errors, values };
}

/**
 * All complaints travel in one refusal, joined into a single text, so that a form can be put right
 * in one go.
 */
function readProfile(body: unknown) {
  const { errors, values } = tamrixNormalizeProfile(body);
  if (errors.length > 0) throw badRequest(errors.join('. '));
  return values;
}

/** As people see it. The digest and what the service knows are nobody's business. */
function shown(row: StoredProfile): PortalProfile {
  // Whatever isn't taken out by name here passes through to the caller, so a new column that has
  // to stay on the server must be added to this line.
  const { share_digest: _, cloud_state: __, ...profile } = row;
  const share_token = decrypt(row.share_token);
  const base = supportServiceUrl()?.replace(/\/+$/, '');
  // A link needs all three: link mode, a token and a configured base address. A profile that was
  // switched away from link mode keeps its token, so share_token can be set while share_url is
  // null.
  const share_url = row.access_mode === 'link' && share_token && base ? `${base}/tamrix?t=${share_token}` : null;
  return { ...(profile as unknown as PortalProfile), share_token, share_url };
}

export async function listProfiles(companyId: number): Promise<ListedProfile[]> {
  const { rows } = await query<StoredProfile & Pick<ListedProfile, 'invited_user_count' | 'request_count'>>(
    `SELECT profile.*,
       (SELECT count(*)::integer FROM tamrix_portal_users WHERE portal_profile_id = profile.id) AS invited_user_count,
       (SELECT count(*)::integer FROM tamrix_requests WHERE portal_profile_id = profile.id) AS request_count
     FROM tamrix_portal_profiles profile WHERE company_id = $1 ORDER BY is_default DESC, name, id`,
    [companyId],
  );
  // An active profile is outdated until its state is exactly 'current', a null state included. An
  // inactive one is outdated only while a change is still marked or on its way, so null doesn't
  // count there.
  return rows.map(({ invited_user_count, request_count, ...row }) => ({
    ...shown(row),
    invited_user_count,
    request_count,
    is_outdated: row.is_active
      ? row.cloud_state !== 'current'
      : ['outdated', 'telling'].includes(row.cloud_state ?? ''),
  }));
}

/**
 * The company is part of the condition, so the id of another company's profile is answered like
 * one that doesn't exist.
 */
export async function readProfileRow(companyId: number, id: number): Promise<PortalProfile> {
  const { rows } = await query<StoredProfile>(
    'SELECT * FROM tamrix_portal_profiles WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missingProfile);
  return shown(rows[0]);
}

/** Only in its encrypted form does the token lie in the database; the digest finds it again. */
function newShareToken() {
  // 24 random bytes become 48 hexadecimal characters, which fit into a URL without escaping.
  const token = randomBytes(24).toString('hex');
  // Both columns come from one token and have to be stored together. With a digest of some other
  // token, submissions sent through the link would no longer find their profile.
  return { share_token: encrypt(token), share_digest: digestOf(token) };
}

export async function createProfile({ companyId, userId, actor }: Author, body: unknown): Promise<PortalProfile> {
  const values = readProfile(body);
  const isLink = values.access_mode === 'link';
  // A missing or unreadable date becomes an invalid Date, whose time is NaN, and is stored as null
  // below. Profiles that aren't links get null whatever was sent.
  const expiry = new Date(String(fieldsOf(body).share_token_expires_at));
  return transaction(async (client) => {
    // Spreading false adds nothing, so without link mode no token columns are written. A profile
    // created inactive counts as ended from this moment.
    const profile = await insertRow<StoredProfile>(client, 'tamrix_portal_profiles', companyId, {
      ...values,
      ...(isLink && newShareToken()),
      share_token_expires_at: isLink && !Number.isNaN(expiry.getTime()) ? expiry : null,
      created_by: userId,
      ended_at: values.is_active ? null : new Date(),
    });
    const summary = `Portal profile created: ${profile.name}`;
    auditChange(client, companyId, actor, 'portal profile', profile.id, 'create', summary);
    return shown(profile);
  });
}

const holdProfile = (client: Transaction, companyId: number, id: number) =>
  holdRecord<StoredProfile>(client, 'tamrix_portal_profiles', companyId, id, undefined, missingProfile);

/**
 * The keys of columns go into the SQL text as they are, so they must come from code and never from
 * a request body; the values go in as parameters. As $1 is the id, numbering starts at 2:
 * share_token and share_digest become $2 and $3. At least one column is needed, or the statement
 * ends in a comma.
 */
async function storeProfile(client: Transaction, id: number, columns: Record<string, unknown>): Promise<PortalProfile> {
  const names = Object.keys(columns);
  const { rows } = await client.query<StoredProfile>(
    `UPDATE tamrix_portal_profiles SET updated_at = now(), ${outdated},
       ${names.map((name, index) => `${name} = $${index + 2}`).join(', ')}
     WHERE id = $1 RETURNING *`,
    [id, ...Object.values(columns)],
  );
  return shown(rows[0]!);
}

export function changeProfile({ companyId, actor }: Author, id: number, body: unknown): Promise<PortalProfile> {
  return transaction(async (client) => {
    const profile = await holdProfile(client, companyId, id);
    const values = readProfile(body);
    // Only a profile that has no token gets one. Saving a link profile again, or turning it back
    // into one, keeps the old token, so links and printed codes that are already out stay the
    // same.
    const needsToken = values.access_mode === 'link' && !profile.share_token;
    auditChange(client, companyId, actor, 'portal profile', id, 'update', `Portal profile updated: ${values.name}`);
    // The end is written only when is_active flips. Saving an inactive profile again mustn't move
    // its end, because findOrigin compares that moment with the time of each submission. The
    // expiry of the token isn't among these columns and stays as it was.
    return storeProfile(client, id, {
      ...values,
      ...(needsToken && newShareToken()),
      ...(values.is_active !== profile.is_active && { ended_at: values.is_active ? null : new Date() }),
    });
  });
}

export function rotateToken({ companyId, actor }: Author, id: number): Promise<PortalProfile> {
  return transaction(async (client) => {
    const profile = await holdProfile(client, companyId, id);
    if (profile.access_mode !== 'link') throw badRequest('Only shared-link profiles have a token to rotate');
    // The held row still carries the previous digest here, before storeProfile overwrites it with
    // that of the new token.
    await endAccess(client, 'portal-profiles', profile, true);
    auditChange(client, companyId, actor, 'portal profile', id, 'update', `Share link replaced: ${profile.name}`);
    return storeProfile(client, id, newShareToken());
  });
}

export async function deleteProfile({ companyId, actor }: Author, id: number): Promise<void> {
  await transaction(async (client) => {
    const profile = await holdProfile(client, companyId, id);
    await endAccess(client, 'portal-profiles', profile);
    // Its people go on by the usual rules, of which the service has to hear.
    await client.query(
      `UPDATE tamrix_portal_users SET portal_profile_id = NULL, ${outdated} WHERE portal_profile_id = $1`,
      [id],
    );
    await client.query('DELETE FROM tamrix_portal_profiles WHERE id = $1', [id]);
    auditChange(client, companyId, actor, 'portal profile', id, 'delete', `Portal profile deleted: ${profile.name}`);
    // Waits for the commit, so the service isn't told of a deletion that may yet be rolled back.
    // The deletion itself doesn't wait for the answer.
    client.afterCommit(() => void tellPortal(companyId));
  });
}
