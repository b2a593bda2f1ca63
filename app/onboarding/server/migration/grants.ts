// The operator's way into the books: an accountant's grant of its own kind, whose window is short and never ends later than 30
// days after it was given.

import { limitGuesses } from '../../../admin/server/attempts.ts';
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { isAdminOfCompany } from '../../../frame/server/access/guards.ts';
import { networkOf } from '../../../frame/server/addresses.ts';
import { type Actor, actorOf, auditChange } from '../../../frame/server/audit.ts';
import { branding } from '../../../frame/server/branding.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import type { Call, CompanyCall, Route } from '../../../frame/server/routes.ts';
import { requireAdministrator } from '../../../practice/server/remote/grants/administrators.ts';
import {
  acceptInvitation,
  createInvitation,
  endInvitations,
} from '../../../practice/server/remote/grants/invitations.ts';
import { ensureRelayForHandoff } from '../../../practice/server/remote/grants/package-access.ts';
import { digestOf, installationDigest } from '../../../practice/server/remote/identity.ts';
import { pairingLimits } from '../../../practice/server/remote/pairing-limits.ts';
import { typedCode } from '../../../practice/server/remote/random-code.ts';
import { ensureRelayConfig, relayUrlOf } from '../../../practice/server/remote/relay/relay-config.ts';
import { cameOverRelay } from '../../../practice/server/remote/relay/replay.ts';
import { credentialHeader } from '../../../practice/server/remote-callers.ts';
import type { OperatorAccess } from '../../common/migration/answers.ts';
import { findJob, type StoredJob } from './jobs.ts';
import { type OperatorPass, sendAccess } from './thread.ts';

/**
 * 168 hours from the moment that the work begins or the access is extended.
 */
export const WHITE_GLOVE_ACCESS_DAYS = 7;
/**
 * 720 hours, counted from the creation of the grant and not from its last extension.
 */
const WHITE_GLOVE_MAX_TOTAL_DAYS = 30;
export const operatorName = (): string =>
  process.env.WHITE_GLOVE_OPERATOR_NAME || `${branding.company.name} migration team`;
const operatorEmail = () => process.env.WHITE_GLOVE_OPERATOR_EMAIL || branding.company.supportEmail;

/** Days of a window are hours: a calendar day may have 23 or 25 of them. */
const days = (count: number) => `interval '${count * 24} hours'`;
/**
 * Works only in statements that call the accountant_invitations table "invitation".
 */
const ceilingSql = `invitation.created_at + ${days(WHITE_GLOVE_MAX_TOTAL_DAYS)}`;

export interface OperatorGrant {
  id: number;
  status: 'pending' | 'accepted';
  invitation_code: string;
  access_expires_at: Date;
  access_reason: string | null;
  created_at: Date;
  /**
   * Null as long as no active connection belongs to the invitation.
   */
  connection_id: number | null;
  /**
   * The query joins active connections only, so this is true or null in its rows.
   */
  connection_active: boolean | null;
}

/** Of several, only the newest counts. One whose window has passed is none. */
export async function getWhiteGloveGrant(companyId: number, client: Runner = database): Promise<OperatorGrant | null> {
  // The newest open grant is picked first and its window checked afterwards. If the newest has
  // lapsed, the answer is null even when an older one would still be live. Callers inside a
  // transaction must pass their client, or they won't see what they have just written.
  const { rows } = await client.query<OperatorGrant & { is_live: boolean }>(
    `SELECT invitation.*, connection.id AS connection_id, connection.is_active AS connection_active,
       COALESCE(invitation.access_expires_at > now(), true) AS is_live
     FROM accountant_invitations invitation
     LEFT JOIN accountant_connections connection ON connection.invitation_id = invitation.id AND connection.is_active
     WHERE invitation.company_id = $1 AND grant_kind = 'white-glove' AND status IN ('pending', 'accepted')
     ORDER BY invitation.created_at DESC, invitation.id DESC LIMIT 1`,
    [companyId],
  );
  return rows[0]?.is_live ? rows[0] : null;
}

/**
 * A grant that is still pending is active as well, but not connected. The expiry is read without a
 * check, so the grant should come from getWhiteGloveGrant.
 */
export function accessOf(grant: OperatorGrant | null): OperatorAccess {
  if (!grant) return { active: false };
  return {
    active: true,
    grantedTo: operatorName(),
    expiresAt: grant.access_expires_at.toISOString(),
    connected: grant.connection_active === true,
  };
}

/** Closes whatever is open, at once. Answers how many grants there were. */
export function revokeWhiteGloveGrant(companyId: number, reason: string | undefined, actor: Actor): Promise<number> {
  // For callers without a transaction of their own. Those that have one call closeGrants, so that
  // the closing is committed or undone together with the rest of their work.
  return transaction((client) => closeGrants(client, companyId, reason, actor));
}

export async function closeGrants(
  client: Transaction,
  companyId: number,
  reason: string | undefined,
  actor: Actor,
): Promise<number> {
  // Windows aren't looked at, so lapsed grants that are still marked open are closed too; the
  // nightly job relies on that. Locking in the order of the ids keeps two closings at once from
  // waiting for each other in a circle.
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM accountant_invitations
     WHERE company_id = $1 AND grant_kind = 'white-glove' AND status IN ('pending', 'accepted') ORDER BY id FOR UPDATE`,
    [companyId],
  );
  // With nothing open, nothing is ended and no audit entry is written, so repeated calls do no
  // harm.
  if (rows.length === 0) return 0;
  const ids = rows.map(({ id }) => id);
  await endInvitations(client, ids, reason);
  const summary = `Ended the access of ${operatorName()}${reason ? `: ${reason}` : ''}`;
  // One entry stands for the whole closing, filed under the lowest id even if several grants were
  // ended.
  auditChange(client, companyId, actor, 'accountant_invitation', ids[0]!, 'revoke', summary);
  return ids.length;
}

/** A grant that nobody has used yet is answered again; any other one makes room for the new one. */
async function grantAccess(call: CompanyCall) {
  const { companyId } = call;
  await requireAdministrator(call, companyId);
  const grant = await transaction(async (client) => {
    // Has to come before the reading. Of two requests at once, the second waits here and then
    // finds the pending grant of the first, instead of creating another.
    await holdGrants(client, companyId);
    const open = await getWhiteGloveGrant(companyId, client);
    // The same code and window are given out again, and the reason in the new request is not
    // stored.
    if (open?.status === 'pending') return open;
    // Ends an accepted grant, and also lapsed ones, which the reading above reports as null.
    await closeGrants(client, companyId, 'Replaced by new access', actorOf(call));
    const { id } = await createInvitation(client, actorOf(call), {
      companyId,
      email: operatorEmail(),
      accessLevel: 'full',
      kind: 'white-glove',
      reason: textOrNull(fieldsOf(call.body).reason),
    });
    // A new grant starts with the full 30 days, since nobody knows yet how long the job will wait
    // in the queue. beginWindow shortens the access to 7 days once the work starts.
    await client.query(
      `UPDATE accountant_invitations invitation SET access_expires_at = ${ceilingSql}, expires_at = ${ceilingSql}
       WHERE id = $1`,
      [id],
    );
    return (await getWhiteGloveGrant(companyId, client))!;
  });
  // Without it the operator would never get in.
  await ensureRelayForHandoff(true);
  // After the commit, so that the team never hears of a grant that was rolled back. A company
  // without a job yet gives null here, and nothing is sent.
  await announceAccess(await findJob(companyId), grant, call.user.id);
  return describe(grant);
}

/** Tells the team of access that they haven't heard of. While the service is out of reach, the next look at the job does it. */
export async function announceAccess(
  job: StoredJob | null,
  grant: OperatorGrant | null,
  userId: number,
): Promise<void> {
  // Nothing is sent without a ticket to send it to, for a grant that is absent or already
  // accepted, or for the one that was sent last.
  if (!job?.ticket_id || grant?.status !== 'pending' || grant.id === job.sent_invitation_id) return;
  // The invitation is marked as sent only after sendAccess has succeeded. Until then
  // sent_invitation_id stays as it was, and the next readJob comes back here.
  if (!(await sendAccess(job, userId, await operatorPass(grant)))) return;
  await database.query('UPDATE white_glove_jobs SET sent_invitation_id = $2 WHERE id = $1', [job.id, grant.id]);
}

export async function operatorPass({ invitation_code }: OperatorGrant): Promise<OperatorPass> {
  const config = await ensureRelayConfig();
  // Without a relay address the pass carries the code alone.
  return { invitation_code, relay_connection_id: relayUrlOf(config) ? config.connection_id : null };
}

/** Grants of one company are given and replaced one after the other. */
async function holdGrants(client: Transaction, companyId: number): Promise<void> {
  // The lock ends with the transaction, by commit or rollback, so nobody has to release it. The
  // company is its second key, which lets other companies go on undisturbed.
  await client.query("SELECT pg_advisory_xact_lock(hashtext('white glove grants'), $1)", [companyId]);
}

/**
 * Includes the invitation code, so whoever answers with this must first know that the caller may
 * have it. readAccess takes the code out for everybody but administrators.
 */
const describe = (grant: OperatorGrant) => ({
  ...accessOf(grant),
  status: grant.status,
  invitationCode: grant.invitation_code,
  reason: grant.access_reason,
  createdAt: grant.created_at.toISOString(),
});

async function readAccess(call: CompanyCall) {
  const grant = await getWhiteGloveGrant(call.companyId);
  if (!grant) return { active: false };
  const { invitationCode, ...others } = describe(grant);
  // Whoever has the code gets in.
  return (await isAdminOfCompany(call, call.companyId)) ? { ...others, invitationCode } : others;
}

/** Writes the invitation's window, and that of the connection, which is the one that requests are held to. */
async function moveWindow(client: Runner, invitationId: number, newEnd: string): Promise<Date> {
  const { rows } = await client.query<{ access_expires_at: Date }>(
    `UPDATE accountant_invitations invitation SET access_expires_at = ${newEnd} WHERE id = $1 RETURNING access_expires_at`,
    [invitationId],
  );
  const { access_expires_at: end } = rows[0]!;
  // Without a connection this changes no row. Where there is one, leaving it out would keep
  // requests on the old window.
  await client.query(
    `UPDATE accountant_connections connection SET access_expires_at = invitation.access_expires_at
     FROM accountant_invitations invitation WHERE invitation.id = $1 AND connection.invitation_id = $1`,
    [invitationId],
  );
  return end;
}

/** When the work begins, what was open for the queue becomes the time that the work takes. Null without a grant. */
export async function beginWindow(client: Transaction, companyId: number): Promise<Date | null> {
  await holdGrants(client, companyId);
  const grant = await getWhiteGloveGrant(companyId, client);
  // The earlier of the two ends wins. For a grant given 3 days ago that is 7 days from now, its
  // day 10. For one given 25 days ago it is the ceiling, so only 5 days are left.
  return grant && moveWindow(client, grant.id, `LEAST(now() + ${days(WHITE_GLOVE_ACCESS_DAYS)}, ${ceilingSql})`);
}

/**
 * Sets the window to 7 days from now, not 7 days on top of what is left. Unlike beginWindow it
 * refuses at the ceiling instead of cutting the window short.
 */
async function extend(call: CompanyCall) {
  await requireAdministrator(call, call.companyId);
  return transaction(async (client) => {
    await holdGrants(client, call.companyId);
    const grant = await getWhiteGloveGrant(call.companyId, client);
    if (!grant) throw notFound('No active access to extend');
    // The database does the comparing, so that one clock decides. Given 20 days ago, a grant would
    // end on day 27 and may be extended; given 25 days ago, it would end on day 32 and is too
    // late.
    const { rows } = await client.query<{ is_unchanged: boolean; is_too_late: boolean; ceiling: Date }>(
      `SELECT access_expires_at >= now() + ${days(WHITE_GLOVE_ACCESS_DAYS)} AS is_unchanged,
         now() + ${days(WHITE_GLOVE_ACCESS_DAYS)} > ${ceilingSql} AS is_too_late, ${ceilingSql} AS ceiling
       FROM accountant_invitations invitation WHERE id = $1`,
      [grant.id],
    );
    const { is_unchanged: isUnchanged, is_too_late: isTooLate, ceiling } = rows[0]!;
    // With 7 days or more left, writing the new end would shorten the access. A grant given
    // yesterday and not yet begun still has 29 days, for example, and keeps them.
    if (isUnchanged) return { active: true, expiresAt: grant.access_expires_at.toISOString(), unchanged: true };
    if (isTooLate)
      throw badRequest(
        `Access can't be extended past ${WHITE_GLOVE_MAX_TOTAL_DAYS} days from when it was granted. If the migration is still running, we'll ask you for fresh access.`,
        { code: 'WG-EXT-001', ceiling: ceiling.toISOString() },
      );
    const end = await moveWindow(client, grant.id, `now() + ${days(WHITE_GLOVE_ACCESS_DAYS)}`);
    const summary = `Extended the access of ${operatorName()}`;
    auditChange(client, call.companyId, actorOf(call), 'accountant_invitation', grant.id, 'update', summary);
    return { active: true, expiresAt: end.toISOString() };
  });
}

async function revoke(call: CompanyCall) {
  await requireAdministrator(call, call.companyId);
  // The number of grants closed is answered as revoked; it is 0 if none was open.
  return { active: false, revoked: await revokeWhiteGloveGrant(call.companyId, 'Revoked by customer', actorOf(call)) };
}

interface PairedGrant {
  status: 'pending' | 'accepted';
  accepted_by_credential: string | null;
  company_id: number;
  company_name: string;
  access_expires_at: Date;
}

/**
 * Accepted grants are found too, so that an installation which lost the first answer can pair
 * again and a different one can be told that it came too late.
 */
async function findByCode(code: string): Promise<PairedGrant | undefined> {
  const { rows } = await database.query<PairedGrant>(
    `SELECT status, accepted_by_credential, company_id, company_name, access_expires_at FROM accountant_invitations
     WHERE invitation_code = $1 AND grant_kind = 'white-glove' AND status IN ('pending', 'accepted')
       AND (access_expires_at IS NULL OR access_expires_at > now())
     ORDER BY created_at DESC LIMIT 1`,
    [code],
  );
  return rows[0];
}

/** Called by the operator's installation. The code is the proof, and one installation alone can take it. */
async function pair(call: Call) {
  const { invitationCode, accountantCredential } = fieldsOf(call.body);
  // The header goes before the field of the body when both are there.
  const credential = call.headers[credentialHeader] || textOrNull(accountantCredential);
  const code = typedCode(invitationCode);
  if (!code || !credential)
    throw badRequest("An invitation code and the credential of the operator's installation are required.");
  const isRelayed = cameOverRelay(call.headers);
  // Callers over the relay are told apart by the digest of their credential, all others by their
  // network.
  const limits = pairingLimits(isRelayed ? digestOf(credential) : networkOf(call.ip), isRelayed);
  // The lookup is handed over instead of being done beforehand, so that it runs under the limits
  // for guessing.
  const grant = await limitGuesses(limits, () => findByCode(code));
  if (!grant) throw new Refusal(404, 'No live white-glove grant with that code', { code: 'WG-PAIR-001' });
  const transport = isRelayed ? 'relay' : 'tailscale';
  const isTaken =
    grant.status === 'pending' &&
    (await transaction((client) =>
      acceptInvitation(client, { code, kind: 'white-glove', credential, email: operatorEmail(), transport }),
    ));
  // Somebody may have come first between both.
  const acceptedBy = isTaken ? digestOf(credential) : (await findByCode(code))?.accepted_by_credential;
  // Digests are compared, not credentials. The installation that holds the grant gets its answer
  // again, marked alreadyPaired; any other is refused, and so is everybody if the grant was closed
  // in the meantime.
  if (acceptedBy !== digestOf(credential))
    throw new Refusal(409, 'This grant is already paired', { code: 'WG-PAIR-002' });
  return {
    success: true,
    ...(!isTaken && { alreadyPaired: true }),
    companyId: grant.company_id,
    companyName: grant.company_name,
    accessLevel: 'full',
    installationId: await installationDigest(),
    expiresAt: grant.access_expires_at.toISOString(),
  };
}

const path = '/api/white-glove/grant';

/**
 * Pairing is public because the caller is another installation and not a signed-in user; pair
 * itself asks for the code and the credential.
 */
export const grantRoutes: Route[] = [
  { method: 'GET', path, failure: 'Failed to read access status', handle: readAccess },
  { method: 'POST', path, failure: 'Failed to grant access', handle: grantAccess },
  { method: 'POST', path: `${path}/extend`, failure: 'Failed to extend access', handle: extend },
  { method: 'POST', path: `${path}/revoke`, failure: 'Failed to revoke access', handle: revoke },
  { method: 'POST', path: '/api/white-glove/pair', access: 'public', failure: 'Failed to pair', handle: pair },
];
