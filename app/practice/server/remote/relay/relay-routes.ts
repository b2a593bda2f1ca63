/*
 * Lets an administrator see and switch the line to the relay, and a local person list and end the
 * access of accountants. The switch is a row in the database that all its servers share, while the
 * socket belongs to the one process that holds the lock, so the status is put together from both.
 * A change is stored first and the agent brought in line after it, because the agent goes by the
 * stored row. Ending an access can close the line too, when nobody is left to use it.
 */
import { requireLocalPerson } from '../../../../frame/server/access/guards.ts';
import { query } from '../../../../frame/server/database.ts';
import { badRequest, forbidden, notFound } from '../../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route, type SignedInCall } from '../../../../frame/server/routes.ts';
import { activeGrants, othersExpectAccountants, requireAdministrator } from '../grants/administrators.ts';
import { revokeInvitation } from '../grants/revocation.ts';
import { getRelayStatus, isLineHeld, startRelayAgent, stopRelayAgent } from './relay-agent.ts';
import { getRelayConfig, relayUrlOf, storeRelaySwitch } from './relay-config.ts';

export const relayRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/relay/status',
    failure: 'Failed to read relay status',
    handle: async (call) => {
      await requireAdministrator(call, call.companyId);
      return relayStatus();
    },
  },
  {
    method: 'POST',
    path: '/api/relay/toggle',
    failure: 'Failed to change relay setting',
    handle: switchRelay,
  },
  {
    method: 'GET',
    path: '/api/relay/connections',
    access: 'signedIn',
    failure: 'Failed to list connections',
    handle: async (call) => {
      requireLocalPerson(call);
      // Grants that aren't the caller's own are left out here and can't be revoked below either.
      const grants = (await activeGrants(call)).filter((grant) => grant.is_own);
      return {
        connections: grants.map((grant) => ({
          id: grant.id,
          accountantEmail: grant.accountant_email || 'Your accountant',
          credentialHint: grant.credential_hint && `…${grant.credential_hint}`,
          companyName: grant.company_name,
          connectedAt: grant.connected_at,
          lastAccessedAt: grant.last_accessed_at,
          accessLevel: grant.access_level,
          transport: grant.transport ?? 'tailscale',
        })),
      };
    },
  },
  {
    method: 'POST',
    path: '/api/relay/connections/:id/revoke',
    access: 'signedIn',
    failure: 'Failed to revoke access',
    handle: removeAccess,
  },
];

async function relayStatus(): Promise<object> {
  const config = await getRelayConfig();
  // In a restored copy enabled is still true but is_home is false, so it shows as off, with isCopy
  // set.
  const isOn = Boolean(config?.enabled && config.is_home);
  const { connected } = getRelayStatus();
  return {
    enabled: isOn,
    connected: connected || (isOn && !config?.rests && (await isConnectedElsewhere())),
    connectionId: config?.connection_id ?? null,
    relayUrl: relayUrlOf(config),
    lastConnectedAt: config?.last_connected_at ?? null,
    lastError: config?.last_error ?? null,
    /** Switched on where these data came from, and not here. */
    isCopy: Boolean(config?.enabled && !config.is_home),
  };
}

/** By another server of the same database. */
async function isConnectedElsewhere(): Promise<boolean> {
  // Where this process has a line, connected or not, the lock is its own and says nothing of
  // another server.
  if (getRelayStatus().connectionId || !(await isLineHeld())) return false;
  // The lock shows only that a server is dialling, so the times decide: connected at 10:00 after a
  // disconnect at 9:00 counts, a disconnect at 11:00 doesn't. Before the first connection the
  // comparison is null and no row comes.
  const { rowCount } = await query(
    `SELECT FROM relay_config WHERE last_connected_at > COALESCE(last_disconnected_at, '-infinity')`,
  );
  return rowCount > 0;
}

async function switchRelay(call: CompanyCall): Promise<object> {
  await requireAdministrator(call, call.companyId);
  const isOn = Boolean(call.body.enabled);
  if (isOn && !relayUrlOf(await getRelayConfig()))
    throw badRequest('No connection relay is set up for this installation (RELAY_URL).');
  // Asked only for switching off, which would cut off the accountants of other companies as well.
  if (!isOn && (await othersExpectAccountants(call)))
    throw forbidden(
      'Accountants of other companies on this installation use the relay too. Only the primary administrator can switch it off.',
    );
  // Must precede the agent's start, which reads this row and would otherwise find the old switch.
  // Other servers of the database follow at their next look, within about 5 seconds.
  await storeRelaySwitch(isOn);
  if (isOn) await startRelayAgent();
  else stopRelayAgent();
  const config = await getRelayConfig();
  return {
    success: true,
    enabled: config?.enabled ?? false,
    connectionId: config?.connection_id ?? null,
    message: isOn
      ? 'Relay connection enabled. Your accountant can now connect without a VPN.'
      : 'Relay connection disabled.',
  };
}

async function removeAccess(call: SignedInCall): Promise<object> {
  requireLocalPerson(call);
  const id = pathId(call, 'Connection not found');
  const grant = (await activeGrants(call)).find((each) => each.id === id && each.is_own);
  if (!grant) throw notFound('Connection not found');
  // The id in the path is the connection's, but it is the invitation that is ended, so
  // invitation_id has to come after the spread to replace it.
  const relayClosed = await revokeInvitation(call, { ...grant, id: grant.invitation_id });
  console.log(`[Relay] Access revoked for ${grant.accountant_email || 'accountant'} (connection ${grant.id})`);
  return { success: true, message: 'Access revoked. Their next request will be refused.', relayClosed };
}
