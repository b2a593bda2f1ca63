// Keeps the online service's copies of the forms as they are here. What it didn't take at once is sent again by the minutely
// job. An answer may arrive long after the form has changed, or got another link: then the copy is put right once more.
import { portalBranding } from '../../../documents/server/paper/branding-store.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type CloudAnswer, callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { database } from '../../../frame/server/database.ts';
import type { PortalRow } from './portal-row.ts';

export type Publication = { published: true } | { skipped: true; reason: string } | { error: string };

const path = '/api/registration/sync/portals';

/** Never rejects: what was saved counts, whoever knows of it. */
export async function regPublishPortal(portalId: number): Promise<Publication> {
  const { rows } = await database.query<PortalRow & { version: string; company: string }>(
    `SELECT portal.*, portal.xmin::text AS version, company.name AS company
     FROM registration_portals portal JOIN companies company ON company.id = company_id
     WHERE portal.id = $1 AND deleted_at IS NULL`,
    [portalId],
  );
  const [portal] = rows;
  if (!portal) return { skipped: true, reason: 'not_found' };
  if (!(await isKnownToCloud())) return { skipped: true, reason: 'no_credential' };
  const failure = await send(await snapshotOf(portal));
  await noteOutcome(portal, failure === null);
  if (failure === null) return { published: true };
  console.warn(`[Registration] Publish of portal ${portalId} failed (will retry): ${failure}`);
  return { error: failure };
}

export const regCompanyIdentifier = (name: string | null): string => name || 'Unknown';

/** Which customer field an answer feeds stays here. */
async function snapshotOf(portal: PortalRow & { company: string }): Promise<object> {
  const name = regCompanyIdentifier(portal.company);
  return {
    desktop_portal_id: portal.id,
    company_identifier: name,
    company_name: name,
    share_token: portal.share_token,
    name: portal.name,
    description: portal.description,
    confirmation_message: portal.confirmation_message,
    fields: portal.fields.map(({ key, label, type, required, help, options }) => ({
      key,
      label,
      type,
      required,
      help,
      options,
    })),
    closes_at: portal.closes_at,
    is_active: portal.is_active && !portal.archived_at,
    max_submissions_per_day: portal.max_submissions_per_day,
    branding: await portalBranding(portal.company_id),
  };
}

/** Answers why it failed; null when the form is live. */
async function send(snapshot: object): Promise<string | null> {
  try {
    const answer = await tell({ portals: [snapshot] });
    const { success, error } = fieldsOf(answer.body);
    if (answer.ok && success === true) return null;
    return typeof error === 'string' && error ? error : `HTTP ${answer.status}`;
  } catch (error) {
    return (error as Error).message;
  }
}

const tell = (body: object): Promise<CloudAnswer> =>
  callCloud(path, { method: 'POST', body, retries: 0, timeoutMs: 10_000 });

async function noteOutcome({ id, version, share_token }: PortalRow & { version: string }, isSent: boolean) {
  const { rowCount } = await database.query(
    `UPDATE registration_portals SET needs_publish = NOT $3, last_published_at = CASE WHEN $3 THEN now() ELSE last_published_at END
     WHERE id = $1 AND xmin::text = $2`,
    [id, version, isSent],
  );
  if (rowCount > 0) return;
  await database.query(
    `WITH changed AS (
       UPDATE registration_portals SET needs_publish = deleted_at IS NULL WHERE id = $1
     )
     INSERT INTO registration_portal_retired_tokens (share_token)
     SELECT $2 WHERE NOT EXISTS (
       SELECT FROM registration_portals WHERE share_token = $2 AND deleted_at IS NULL
     ) ON CONFLICT DO NOTHING`,
    [id, share_token],
  );
}

/** Tells the service of links that no longer open a form, one batch of them. Never rejects. */
export async function regRetireTokensInCloud(): Promise<void> {
  if (!(await isKnownToCloud())) return;
  // A company that was brought back from its file has its forms again.
  const { rows } = await database.query<{ share_token: string; is_back: boolean }>(
    `SELECT share_token, EXISTS (
       SELECT FROM registration_portals portal WHERE portal.share_token = retired.share_token AND deleted_at IS NULL
     ) AS is_back FROM registration_portal_retired_tokens retired LIMIT 200`,
  );
  if (rows.length === 0) return;
  const tokens = rows.filter((row) => !row.is_back).map((row) => row.share_token);
  try {
    if (tokens.length > 0 && !(await tell({ portals: [], retire_tokens: tokens })).ok) return;
  } catch (error) {
    console.warn('[Registration] Retire tokens failed (will retry):', (error as Error).message);
    return;
  }
  await database.query('DELETE FROM registration_portal_retired_tokens WHERE share_token = ANY ($1)', [
    rows.map((row) => row.share_token),
  ]);
}
