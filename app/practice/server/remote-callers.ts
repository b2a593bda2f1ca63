// Who a remote accountant is on this installation: a request that carries the credential of the accountant's own
// installation instead of a session, admitted by a pairing that one of the company's users invited.
import type { OutsideCaller } from '../../frame/server/access/callers.ts';
import { isWithinOneOf } from '../../frame/server/access/path-rules.ts';
import { query } from '../../frame/server/database.ts';
import { forbidden } from '../../frame/server/refusal.ts';
import type { CallerRules } from '../../frame/server/routes.ts';
import { type Call, readId } from '../../frame/server/routes.ts';
import { digestOf } from './remote/identity.ts';
import { isRemoteEndpointAllowed } from './remote-allow-list.ts';

/** The header with the credential; requests over the relay and over the private network carry it alike. */
export const credentialHeader = 'x-accountant-credential';

interface Grant {
  connection_id: number;
  company_id: number;
  accountant_email: string;
  access_level: string;
  access_expires_at: Date | null;
  has_lapsed: boolean;
  was_just_used: boolean;
  invitation_id: number;
  grant_kind: 'accountant' | 'white-glove';
  access_reason: string | null;
  owner_id: number | null;
  owner_name: string | null;
}

export const remoteCallerRules: CallerRules = {
  caller: (call) => (call.headers['x-remote-access'] === 'true' ? remoteCaller(call) : null),
};

/** Answers the caller, or throws a refusal that leaves the accountant signed in at home. */
async function remoteCaller(call: Call): Promise<OutsideCaller> {
  const credential = digestOf(call.headers[credentialHeader] ?? '');
  const grant = await findGrant(credential, call.headers['x-remote-company-id']);
  // The accountant's page leaves these books on `accessEnded`.
  if (!grant)
    throw forbidden('There is no active access to this company. Ask your client for a new invitation.', {
      accessEnded: true,
    });
  if (grant.has_lapsed) {
    await closeLapsedGrant(grant, credential);
    console.log(`🚫 Remote access denied - access window closed (${grant.access_reason || 'no reason recorded'})`);
    throw forbidden('This access grant has expired', {
      expiredAt: grant.access_expires_at,
      accessEnded: true,
    });
  }
  if (!isRemoteEndpointAllowed(call.path, grant.grant_kind)) {
    console.log(
      `🚫 Remote access denied - endpoint not permitted for grant kind '${grant.grant_kind}': ${call.path.slice(0, 80)}`,
    );
    const isRelayPanel = isWithinOneOf(call.path, ['/api/relay']);
    throw forbidden(isRelayPanel ? 'Not available over remote access' : 'Endpoint not allowed for this access grant');
  }
  if (!grant.was_just_used) noteUse(grant.connection_id);
  return { companyId: grant.company_id, isApiKeyRequest: false, user: callerOf(grant, credential) };
}

/**
 * The pairing that opens the named company, or the only one when none is named. It counts only with the invitation
 * behind it: on an accountant's own installation the same table is the address book, whose rows carry the ids of
 * other installations' companies and must open nothing here.
 */
async function findGrant(credential: string, companyId?: string): Promise<Grant | undefined> {
  const { rows } = await query<Grant>(
    `SELECT connection.id AS connection_id, connection.company_id, connection.accountant_email,
            connection.access_level, connection.access_expires_at,
            COALESCE(connection.access_expires_at <= now(), false) AS has_lapsed,
            COALESCE(connection.last_accessed_at > now() - interval '1 minute', false) AS was_just_used,
            invitation.id AS invitation_id, invitation.access_reason,
            COALESCE(invitation.grant_kind, 'accountant') AS grant_kind,
            owner.id AS owner_id, owner.username AS owner_name
     FROM accountant_connections connection
     JOIN accountant_invitations invitation ON invitation.id = connection.invitation_id
       AND invitation.company_id = connection.company_id
       AND invitation.accepted_by_credential = connection.accountant_credential
       AND invitation.status = 'accepted'
     JOIN companies company ON company.id = connection.company_id
     LEFT JOIN users owner ON owner.id = company.created_by
     WHERE connection.accountant_credential = $1 AND connection.is_active
       AND ($2::text IS NULL OR connection.company_id = $3)
     ORDER BY has_lapsed, connection.connected_at DESC`,
    [credential, companyId ?? null, readId(companyId)],
  );
  const isClear = new Set(rows.map((row) => row.company_id)).size === 1;
  return isClear ? rows[0] : undefined;
}

/** Later requests find no live pairing. The request at hand is refused whether or not this could be written. */
async function closeLapsedGrant(grant: Grant, credential: string): Promise<void> {
  try {
    await query(
      `WITH ended AS (
         UPDATE accountant_connections SET is_active = false, disconnected_at = now()
         WHERE accountant_credential = $1 AND company_id = $2 AND is_active
       )
       UPDATE accountant_invitations SET status = 'expired' WHERE id = $3 AND status = 'accepted'`,
      [credential, grant.company_id, grant.invitation_id],
    );
  } catch (error) {
    console.error('[Remote Access] Failed to record lapsed grant:', (error as Error).message);
  }
}

/** Behind the answer's back and at most once a minute: it tells the client's users when the access was last used. */
function noteUse(connectionId: number): void {
  query('UPDATE accountant_connections SET last_accessed_at = now() WHERE id = $1', [connectionId]).catch(() => {});
}

function callerOf(grant: Grant, credential: string): OutsideCaller['user'] {
  const owner = grant.grant_kind === 'white-glove' ? grant.owner_id : null;
  const id = owner ?? -1;
  return {
    id,
    userId: id,
    username: (owner && grant.owner_name) || grant.accountant_email || 'Remote accountant',
    label: grant.accountant_email || 'Remote accountant',
    isPrimaryAdmin: false,
    isRemoteAccountant: true,
    grantKind: grant.grant_kind,
    accessLevel: grant.access_level,
    actingForOwner: owner !== null,
    remoteCredential: credential,
  };
}
