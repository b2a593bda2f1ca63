// How an invitation's code brings an accountant's installation and a client's together.

import { limitGuesses } from '../../../../admin/server/attempts.ts';
import { fieldsOf, textOrNull, validateEmail } from '../../../../frame/common/field-rules.ts';
import { requireLocalPerson } from '../../../../frame/server/access/guards.ts';
import { networkOf } from '../../../../frame/server/addresses.ts';
import { branding } from '../../../../frame/server/branding.ts';
import { database, query, transaction } from '../../../../frame/server/database.ts';
import { refuseInDemo } from '../../../../frame/server/demo.ts';
import { badRequest, notFound, Refusal } from '../../../../frame/server/refusal.ts';
import { type Call, type CompanyCall, type Route, readId } from '../../../../frame/server/routes.ts';
import { credentialHeader } from '../../remote-callers.ts';
import { type Acceptance, acceptInvitation, findInvitation, type Grant } from '../grants/invitations.ts';
import { digestOf, installationDigest, isTailscaleAddress } from '../identity.ts';
import { pairingLimits } from '../pairing-limits.ts';
import { typedCode } from '../random-code.ts';
import { readContent, readJson } from '../relay/envelope.ts';
import { ensureRelayConfig, isConnectionId } from '../relay/relay-config.ts';
import { cameOverRelay } from '../relay/replay.ts';
import { type ClientPlace, callClient, credentialAt, directlyUnreachable, serverAt } from './call-client.ts';
import { type ClientConnection, rememberClient } from './connections.ts';
import { passOn } from './passing-on.ts';

/**
 * One sentence for all these cases, so the answer doesn't tell which of them applied.
 */
const unusableCode = 'Invalid, expired, or already used invitation code';
const badAddress = 'Invalid Tailscale IP format';
const pingVersion = '1.1.63';

/**
 * The first route claims a code in this very database. The second runs on the accountant's
 * installation and calls the third on the client's, which is public because the caller has no
 * session there.
 */
export const pairingRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/accountant-access/accept',
    failure: 'Failed to accept invitation',
    handle: acceptHere,
  },
  {
    method: 'POST',
    path: '/api/accountant-access/accept-remote',
    failure: 'Failed to accept invitation',
    handle: acceptElsewhere,
  },
  {
    method: 'POST',
    path: '/api/accountant-access/accept-from-accountant',
    access: 'public',
    failure: 'Failed to accept invitation',
    handle: admitAccountant,
  },
  {
    method: 'POST',
    path: '/api/accountant-access/test-client-connection',
    access: 'signedIn',
    failure: 'Failed to test connection',
    handle: (call) => testConnection(call.body.clientTailscaleIP),
  },
  { method: 'GET', path: '/api/accountant-access/ping', access: 'public', handle: answerPing },
];

/** The client's side, called by the accountant's installation. The code is the proof. */
async function admitAccountant(call: Call): Promise<object> {
  const { invitationCode, accountantCredential, accountantEmail } = fieldsOf(call.body);
  // The header wins; the field in the body counts only when the header is missing or empty.
  const credential = call.headers[credentialHeader] || textOrNull(accountantCredential);
  if (!typedCode(invitationCode) || !credential)
    throw badRequest("An invitation code and the credential of the accountant's installation are required.");
  const isRelayed = cameOverRelay(call.headers);
  // Guesses are counted by the credential's digest over the relay and by the sender's network
  // otherwise. An email that fails validation doesn't stop the pairing: it becomes empty, and
  // callerOf shows 'Remote accountant' in place of an empty one.
  const grant = await claimCode(isRelayed ? digestOf(credential) : networkOf(call.ip), {
    code: invitationCode,
    credential,
    // It stands at each change that they make.
    email: validateEmail(accountantEmail) ? String(accountantEmail) : '',
    transport: isRelayed ? 'relay' : 'tailscale',
  });
  // acceptElsewhere reads these names on the other installation. Without a readable companyId it
  // gives up with a 502; for the other fields it has fallbacks.
  return {
    success: true,
    companyId: grant.company_id,
    companyName: grant.company_name,
    accessLevel: grant.access_level,
    installationId: await installationDigest(),
  };
}

async function claimCode(guesser: string, claim: Omit<Acceptance, 'kind'>): Promise<Grant> {
  const acceptance: Acceptance = { ...claim, kind: 'accountant' };
  const limits = pairingLimits(guesser, claim.transport === 'relay');
  // The lookup under the guess limit comes first, and an unknown code never opens a transaction.
  // Finding the code isn't yet having it: acceptInvitation decides, and if it yields nothing, the
  // answer is the same as for an unknown code.
  const isKnown = await limitGuesses(limits, () => findInvitation(database, acceptance));
  const grant = isKnown && (await transaction((client) => acceptInvitation(client, acceptance)));
  if (!grant) throw notFound(unusableCode);
  return grant;
}

/** Both sides share this database, so that the client is reached without any network. */
async function acceptHere(call: CompanyCall): Promise<object> {
  requireLocalPerson(call);
  const { invitationCode, clientTailscaleIP } = fieldsOf(call.body);
  if (!typedCode(invitationCode)) throw badRequest('Invitation code is required');
  // Optional, and used only for the instructions in the answer. The connection itself is stored
  // without an address.
  const named = textOrNull(clientTailscaleIP);
  if (named && !isTailscaleAddress(named)) throw badRequest(badAddress);
  const own = await ensureRelayConfig();
  const { connection_id: relayConnectionId } = own;
  // The credential is derived from the own company and the own relay connection, with no address.
  // callClient derives it again from the stored row, so the update below has to write exactly
  // these values, or later calls would carry a credential that matches no grant.
  const grant = await claimCode(`user ${call.user.id}`, {
    code: invitationCode,
    credential: credentialAt(own, { ownCompanyId: call.companyId, address: null, relayConnectionId }),
    email: await emailOf(call.user.id),
    transport: 'tailscale',
  });
  // Here one row is both the client's grant and the accountant's address book entry. Setting
  // own_company_id makes it appear in clientsOfUser and findClient. The own relay connection id
  // together with a null address leads callClient to executeLocally; with an address it would go
  // over the network.
  const { rows } = await query<ClientConnection & { invited_at: string | null }>(
    `UPDATE accountant_connections connection
     SET own_company_id = $2, relay_connection_id = $3, client_tailscale_ip = NULL
     FROM accountant_invitations invitation WHERE connection.id = $1 AND invitation.id = connection.invitation_id
     RETURNING connection.id, connection.company_id, connection.company_name, connection.access_level,
       connection.is_active, connection.connected_at, connection.relay_connection_id,
       invitation.tailscale_ip AS invited_at`,
    [grant.id, call.companyId, relayConnectionId],
  );
  // The invitation's address was fetched along with the row but is no part of the connection that
  // the page receives.
  const { invited_at: invitedAt, ...connection } = rows[0]!;
  const tailscaleIP = named ?? invitedAt;
  return {
    success: true,
    connection,
    message: `Successfully connected to ${connection.company_name}`,
    tailscaleIP,
    connectionInstructions: tailscaleIP
      ? `You can now access this client's books. Ensure Tailscale is connected and you can reach ${tailscaleIP}.`
      : 'Client Tailscale IP not available. Ask your client to share their Tailscale IP address.',
  };
}

/** The accountant's side: presents the code to the client's server. */
async function acceptElsewhere(call: CompanyCall): Promise<unknown> {
  requireLocalPerson(call);
  const { invitationCode, clientTailscaleIP, relayConnectionId, grantKind } = fieldsOf(call.body);
  const code = typedCode(invitationCode);
  if (!code) throw badRequest('Invitation code is required');
  const place: ClientPlace = { ownCompanyId: call.companyId, ...readPlace(clientTailscaleIP, relayConnectionId) };
  const email = await emailOf(call.user.id);
  // callClient works out the same credential from the same place. It is needed here as well,
  // because rememberClient keeps its digest.
  const credential = credentialAt(await ensureRelayConfig(), place);
  // No company is named, since the accountant learns its id only from the answer.
  const answer = await callClient(place, {
    // Whoever moves books in for their owners has codes of a kind of their own.
    endpoint: grantKind === 'white-glove' ? '/api/white-glove/pair' : '/api/accountant-access/accept-from-accountant',
    method: 'POST',
    body: { invitationCode: code, accountantEmail: email },
    companyId: null,
  });
  // A refusal by the client, such as 404 for an unusable code, reaches the page as the client's
  // own answer, and nothing is remembered here.
  if (answer.status < 200 || answer.status > 299) return passOn(call, answer);
  const { companyId, companyName, accessLevel, installationId } = fieldsOf(readJson(answer.content));
  // The id is required: later requests name the client's company by it, and it is part of the key
  // by which rememberClient recognises a client.
  const id = readId(companyId);
  if (id === null) throw new Refusal(502, "The client's server gave an answer that can't be read.");
  // Anything but 'full' is noted as read_only. This is the accountant's own note; what a call may
  // do is decided by the level in the client's database. Pairing again with the same credential,
  // installation and company updates the existing row instead of adding one.
  const connection = await rememberClient(database, {
    place,
    credential,
    email,
    installationId: textOrNull(installationId) ?? 'unknown-installation',
    companyId: id,
    companyName: textOrNull(companyName) ?? 'Client',
    accessLevel: accessLevel === 'full' ? 'full' : 'read_only',
  });
  return { success: true, companyName: connection.company_name, connection };
}

function readPlace(address: unknown, connectionId: unknown): Omit<ClientPlace, 'ownCompanyId'> {
  const relayConnectionId = typedCode(connectionId);
  // A connection id takes precedence over an address when both are given. Exactly one of the two
  // is set in the result, which matters because callClient goes directly as soon as there is an
  // address.
  if (relayConnectionId) {
    if (!isConnectionId(relayConnectionId)) throw badRequest('Please enter the connection as the invitation names it.');
    return { address: null, relayConnectionId };
  }
  const named = textOrNull(address);
  if (!named || !isTailscaleAddress(named)) throw badRequest(badAddress);
  return { address: named, relayConnectionId: null };
}

async function emailOf(userId: number): Promise<string> {
  const { rows } = await query<{ email: string }>('SELECT email FROM users WHERE id = $1', [userId]);
  // A missing user or email gives an empty string, so the pairing goes on without one.
  return rows[0]?.email ?? '';
}

async function testConnection(value: unknown): Promise<object> {
  refuseInDemo('Books on another computer');
  const address = textOrNull(value);
  if (!address) throw badRequest('Client Tailscale IP is required');
  if (!isTailscaleAddress(address)) throw badRequest(badAddress);
  const signal = AbortSignal.timeout(10_000);
  // The body is parsed before the status is looked at. An error answer with JSON therefore gets as
  // far as the check of isOk, while an error page in HTML fails to parse and counts as
  // unreachable, like a timeout after ten seconds.
  const answer = await fetch(`${serverAt(address)}/api/accountant-access/ping`, { signal, redirect: 'manual' })
    .then(async (response) => ({ isOk: response.ok, body: fieldsOf(JSON.parse(String(await readContent(response)))) }))
    .catch(() => {
      // The error is left out on purpose of the result: without it, disconnected doesn't mark the
      // request as unanswered, and a ping leaves nothing behind that could be in doubt.
      throw directlyUnreachable();
    });
  if (!answer.isOk) throw new Refusal(503, 'Client server responded with error', { errorType: 'disconnected' });
  return { connected: true, companyName: answer.body.companyName, serverVersion: answer.body.version };
}

async function answerPing(): Promise<object> {
  try {
    // With several companies the one with the lowest id gives the name; without any, the app's
    // name stands in.
    const { rows } = await query<{ name: string }>('SELECT name FROM companies ORDER BY id LIMIT 1');
    const companyName = rows[0]?.name || `${branding.app.name} Client`;
    return { pong: true, companyName, version: pingVersion, timestamp: new Date().toISOString() };
  } catch {
    // A failing database still gets a pong, just without a name. For testConnection the client
    // then counts as connected, with no companyName.
    return { pong: true, version: pingVersion };
  }
}
