// Keeps the cloud service's copy of the punch links as this server has them, so that they work from outside the network. What
// it didn't take at once is told again by the minutely pass.

import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { supportServiceUrl } from '../../../frame/server/branding.ts';
import { callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { decrypt } from '../../../frame/server/encryption.ts';
import { listOpenProjects } from '../projects/projects.ts';
import { punchRulesOf, readRules } from './clock-settings.ts';

type EndReason = 'rotated' | 'admin_revoke' | 'pin_removed' | 'desktop_revoke';

export interface Registration {
  ok: boolean;
  punch_url?: string;
  reason?: string;
}

const syncPath = '/api/cloud-punch/sync';

/** The hosted page of a link; null where no cloud service is set up. */
export function buildCloudPunchUrl(token: string): string | null {
  const address = supportServiceUrl()?.replace(/\/+$/, '');
  return address ? `${address}/punch/${token}` : null;
}

/** Takes the employee's link away, and answers whether there was one. */
export async function endLink(
  client: Runner,
  companyId: number,
  employeeId: number,
  reason: EndReason,
): Promise<boolean> {
  const { rowCount } = await client.query(
    `WITH ended AS (
       SELECT id, company_id, employee_id, self_punch_token, self_punch_digest FROM time_clock_pins
       WHERE company_id = $1 AND employee_id = $2 AND self_punch_digest IS NOT NULL FOR UPDATE
     ), kept AS (
       INSERT INTO time_clock_ended_links (company_id, employee_id, link_token, link_digest, reason)
       SELECT company_id, employee_id, self_punch_token, self_punch_digest, $3 FROM ended
     )
     UPDATE time_clock_pins pin SET self_punch_token = NULL, self_punch_digest = NULL,
       self_punch_token_created_at = NULL, cloud_state = NULL, updated_at = now()
     FROM ended WHERE pin.id = ended.id`,
    [companyId, employeeId, reason],
  );
  return rowCount > 0;
}

/** Never rejects: a link works in the network whatever the service says. */
export async function registerCloudPunchTokenForEmployee(
  companyId: number,
  employeeId: number,
  token: string,
): Promise<Registration> {
  try {
    if (!(await isKnownToCloud())) return { ok: false, reason: 'no cloud service is set up' };
    const { rows } = await database.query(
      `SELECT pin.id, pin.xmin::text AS version, pin_hash, first_name, last_name, company.name AS company_name
       FROM time_clock_pins pin JOIN employees employee ON employee.id = employee_id
         JOIN companies company ON company.id = pin.company_id
       WHERE pin.company_id = $1 AND employee_id = $2`,
      [companyId, employeeId],
    );
    if (!rows[0]) return { ok: false, reason: 'the PIN was removed' };
    const { id, version, ...shown } = rows[0];
    const [rules, projects] = await Promise.all([
      readRules(database, companyId, employeeId),
      listOpenProjects(companyId),
    ]);
    const body = { token, ...shown, settings: punchRulesOf(rules), projects };
    const answer = await callCloud(`${syncPath}/register-token`, {
      method: 'POST',
      body,
      retries: 0,
      timeoutMs: 10_000,
    });
    if (!answer.ok) return { ok: false, reason: `status ${answer.status}` };
    // Whatever has changed since it was read is told by the next pass.
    await database.query("UPDATE time_clock_pins SET cloud_state = 'current' WHERE id = $1 AND xmin::text = $2", [
      id,
      version,
    ]);
    const { punch_url: url } = fieldsOf(answer.body);
    return { ok: true, punch_url: typeof url === 'string' && /^https?:/.test(url) ? url : undefined };
  } catch (error) {
    return { ok: false, reason: (error as Error).message };
  }
}

/** Whether the service has taken it. Never rejects. */
export async function revokeCloudPunchToken(token: string, reason: EndReason = 'desktop_revoke'): Promise<boolean> {
  try {
    const body = { token, reason };
    const { ok, status } = await callCloud(`${syncPath}/revoke-token`, { method: 'POST', body, retries: 0 });
    return ok || status === 404;
  } catch (error) {
    console.warn('[CloudPunch] revoke-token error (non-fatal):', (error as Error).message);
    return false;
  }
}

/** After a change of links. Nobody waits for it. */
export function syncLinksSoon(): void {
  if (supportServiceUrl()) syncLinks().catch((error) => console.warn('Punch links wait for the cloud:', error.message));
}

let lastPass: Promise<void> = Promise.resolve();

/**
 * Tells the service all that it doesn't know yet: ended links, closed ones, new and changed ones. One pass follows the
 * other: a slow one could otherwise register a link after the next has revoked it.
 */
export function syncLinks(): Promise<void> {
  const pass = lastPass.then(tellChanges);
  lastPass = pass.catch(() => {});
  return pass;
}

async function tellChanges(): Promise<void> {
  if (!(await isKnownToCloud())) return;
  const { rows: ended } = await database.query<{ id: number; link_token: string; reason: EndReason }>(
    'SELECT id, link_token, reason FROM time_clock_ended_links WHERE cloud_told_at IS NULL ORDER BY id',
  );
  for (const { id, link_token, reason } of ended)
    if (await revokeCloudPunchToken(decrypt(link_token)!, reason))
      await database.query('UPDATE time_clock_ended_links SET cloud_told_at = now() WHERE id = $1', [id]);
  const { rows: links } = await database.query<StoredLink>(
    `SELECT pin.id, pin.company_id, employee_id, self_punch_token, is_active AND time_clock_enabled AS is_open
     FROM time_clock_pins pin JOIN employees employee ON employee.id = employee_id
     WHERE self_punch_digest IS NOT NULL AND CASE WHEN is_active AND time_clock_enabled
       THEN cloud_state IS DISTINCT FROM 'current' ELSE cloud_state IS NOT NULL END
     ORDER BY pin.id`,
  );
  for (const link of links) await syncLink(link);
}

interface StoredLink {
  id: number;
  company_id: number;
  employee_id: number;
  self_punch_token: string;
  /** Not for people who have left. */
  is_open: boolean;
}

async function syncLink({ id, company_id, employee_id, self_punch_token, is_open }: StoredLink): Promise<void> {
  const token = decrypt(self_punch_token)!;
  if (is_open) await registerCloudPunchTokenForEmployee(company_id, employee_id, token);
  else if (await revokeCloudPunchToken(token))
    await database.query('UPDATE time_clock_pins SET cloud_state = NULL WHERE id = $1 AND self_punch_token = $2', [
      id,
      self_punch_token,
    ]);
}
