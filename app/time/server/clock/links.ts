// Personal punch links, for people who have no account here. Who holds one still needs the PIN.
import { hash, randomBytes } from 'node:crypto';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { decrypt, encrypt } from '../../../frame/server/encryption.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { Call } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { LinkInfo, NewPunchLink, PinProof, PunchLink } from '../../common/time-clock.ts';
import { punchRulesOf, readRules } from './clock-settings.ts';
import { buildCloudPunchUrl, endLink, registerCloudPunchTokenForEmployee, syncLinksSoon } from './cloud-links.ts';
import { refuseClosed } from './kiosks.ts';
import { findOpenPunch } from './open-punches.ts';
import { checkPin, type PinHolder, readPin } from './pins.ts';

/**
 * Makes, recognises, shows and revokes personal punch links, and checks the PIN typed on them.
 * makeLink stores a random token twice in the employee's PIN row: encrypted, so that readLink can
 * show it again, and as a digest, by which authenticateSelfPunch finds it. That method adds the
 * holder to the call, and readLinkInfo and checkLinkPin take company and employee from there.
 * Changes are committed first and passed on to the cloud afterwards.
 */
export interface LinkHolder extends PinHolder {
  is_active: boolean;
  time_clock_enabled: boolean;
}

/**
 * A call that has been through authenticateSelfPunch, with the holder of the link and the company
 * added.
 */
export interface LinkCall extends Call {
  link: LinkHolder;
  companyId: number;
}

/**
 * 48 lower-case hex digits are the 24 random bytes of makeLink. Changing the length there without
 * changing it here would get every new link refused.
 */
export const isLinkToken = (token: unknown): token is string =>
  typeof token === 'string' && /^[0-9a-f]{48}$/.test(token);
/**
 * Lookups by link, here and for punches from the cloud, compare this digest. If it were computed
 * differently, links already given out would no longer be found.
 */
export const linkDigest = (token: string) => hash('sha256', token);

export async function authenticateSelfPunch(call: Call): Promise<LinkCall> {
  // The path goes before the header and the header before the body. Only null and undefined are
  // passed over, so a malformed token in the path is refused even if the header has a good one.
  const token = call.params.token ?? call.headers['x-self-punch-token'] ?? fieldsOf(call.body).self_punch_token;
  if (!isLinkToken(token)) throw new Refusal(401, 'Invalid or missing punch link');
  const { rows } = await database.query<LinkHolder>(
    `SELECT pin.id AS pin_id, pin.company_id, employee_id, first_name, last_name, employee.is_active, time_clock_enabled
     FROM time_clock_pins pin
       JOIN employees employee ON employee.id = employee_id
       JOIN companies company ON company.id = pin.company_id AND company.is_active
     WHERE self_punch_digest = $1`,
    [linkDigest(token)],
  );
  const [link] = rows;
  // A token that was replaced, one that never existed and one of an inactive company all end here,
  // with the same answer.
  if (!link) throw new Refusal(401, 'Punch link not found or revoked');
  refuseClosed(link);
  return Object.assign(call, { link, companyId: link.company_id });
}

/** Where a PIN for a link counts as typed: no kiosk has such an id. */
export const linkDeviceId = ({ employee_id }: Pick<PinHolder, 'employee_id'>) => -employee_id;

/**
 * Needs no PIN, only the link. The two reads don't depend on each other, so they run side by side.
 */
export async function readLinkInfo({ link }: LinkCall): Promise<LinkInfo> {
  const [active_punch, rules] = await Promise.all([
    findOpenPunch(link.company_id, link.employee_id),
    readRules(database, link.company_id, link.employee_id),
  ]);
  const { employee_id: id, first_name, last_name } = link;
  return { employee: { id, first_name, last_name }, active_punch, settings: punchRulesOf(rules) };
}

export function checkLinkPin({ link, body }: LinkCall): Promise<PinProof> {
  const pin = readPin(fieldsOf(body).pin);
  if (pin === null) throw badRequest('PIN required (4-8 digits)');
  // For employee 12 the device id is -12, which keeps PINs typed on the link apart from those
  // typed at kiosk 12.
  return checkPin(link, linkDeviceId(link), pin);
}

/** Makes a link, which ends the one before. `localUrl` is where this server itself has the page. */
export async function makeLink(
  { companyId, actor }: Author,
  employeeId: number,
  localUrl: (token: string) => string,
): Promise<NewPunchLink> {
  const token = randomBytes(24).toString('hex');
  await transaction(async (client) => {
    await requireOwn(client, companyId, { employees: [employeeId] });
    // Must come before the UPDATE, which overwrites the old token and digest in the same row.
    await endLink(client, companyId, employeeId, 'rotated');
    const { rowCount } = await client.query(
      `UPDATE time_clock_pins SET self_punch_token = $3, self_punch_digest = $4, self_punch_token_created_at = now(),
         cloud_state = 'outdated', updated_at = now() WHERE company_id = $1 AND employee_id = $2`,
      [companyId, employeeId, encrypt(token), linkDigest(token)],
    );
    // No row was updated, so the employee has no PIN yet. Throwing rolls back the whole
    // transaction, including what endLink did.
    if (rowCount === 0) throw badRequest('Set a PIN for this employee before generating a self-punch link.');
    auditChange(client, companyId, actor, 'employee', employeeId, 'link_created', 'Punch link created');
  });
  // Runs after the commit, so no transaction stays open during the call. If registration fails,
  // the link remains and the answer carries a warning instead of an error.
  const outcome = await registerCloudPunchTokenForEmployee(companyId, employeeId, token);
  syncLinksSoon();
  return {
    employee_id: employeeId,
    self_punch_token: token,
    punch_url: outcome.punch_url ?? buildCloudPunchUrl(token) ?? localUrl(token),
    cloud_registered: outcome.ok,
    cloud_warning: outcome.ok
      ? null
      : `Cloud registration failed (${outcome.reason}). The link won't work over the internet until the desktop reconnects.`,
  };
}

export async function readLink(
  companyId: number,
  employeeId: number,
  localUrl: (token: string) => string,
): Promise<PunchLink> {
  const { rows } = await database.query<{ self_punch_token: string | null; created_at: string }>(
    `SELECT self_punch_token, self_punch_token_created_at AS created_at
     FROM time_clock_pins WHERE company_id = $1 AND employee_id = $2`,
    [companyId, employeeId],
  );
  // If there is no token to decrypt, the answer has null in its place and no address.
  const token = decrypt(rows[0]?.self_punch_token);
  if (!token) return { employee_id: employeeId, self_punch_token: null };
  const punch_url = buildCloudPunchUrl(token) ?? localUrl(token);
  return { employee_id: employeeId, self_punch_token: token, punch_url, created_at: rows[0]!.created_at };
}

export async function revokeLink({ companyId, actor }: Author, employeeId: number) {
  await transaction(async (client) => {
    // Without a link to end there is no audit entry, yet the answer is the same, so revoking twice
    // does no harm.
    if (!(await endLink(client, companyId, employeeId, 'admin_revoke'))) return;
    auditChange(client, companyId, actor, 'employee', employeeId, 'link_revoked', 'Punch link revoked');
  });
  syncLinksSoon();
  return { employee_id: employeeId, revoked: true };
}
