// The address book of an accountant's installation: clients whose books stay on their own computers, and who may work there.
import { database, type Runner } from '../../../../frame/server/database.ts';
import { digestOf } from '../identity.ts';
import type { ClientPlace } from './call-client.ts';

export interface ClientConnection {
  id: number;
  /** The client's company there. */
  company_id: number;
  company_name: string;
  client_tailscale_ip: string | null;
  relay_connection_id: string | null;
  own_company_id: number;
  access_level: string;
  transport: string | null;
  is_active: boolean;
  connected_at: Date;
  last_accessed_at: Date | null;
}

const columns = `connection.id, connection.company_id, connection.company_name, connection.client_tailscale_ip,
  connection.relay_connection_id, connection.own_company_id, connection.access_level, connection.transport,
  connection.is_active, connection.connected_at, connection.last_accessed_at`;

/**
 * Which connections open to a user, who is the first parameter. Anybody may register here and create a company, so it is
 * never just everybody: the people of the company for which the client was paired, as long as they work there, and staff by
 * assignment.
 */
const opensToUser = `EXISTS (
    SELECT FROM users person WHERE person.id = $1 AND (
      person.is_primary_admin
      OR NOT person.client_only_staff AND EXISTS (
        SELECT FROM company_users member LEFT JOIN user_roles role ON role.id = member.role_id
        WHERE member.user_id = person.id AND member.company_id = connection.own_company_id
          AND COALESCE(role.role_name, 'admin') NOT IN ('viewer', 'contractor')
      )
      OR person.client_only_staff AND (
        person.all_client_access AND person.staff_of_company_id = connection.own_company_id
        OR EXISTS (
          SELECT FROM accountant_client_assignments assignment
          WHERE assignment.user_id = person.id AND assignment.connection_id = connection.id
        )
      )
    )
  )`;

/** Active and ended ones alike. */
export async function clientsOfUser(userId: number): Promise<ClientConnection[]> {
  const { rows } = await database.query<ClientConnection>(
    `SELECT ${columns} FROM accountant_connections connection
     WHERE connection.own_company_id IS NOT NULL AND ${opensToUser}
     ORDER BY connection.is_active DESC, lower(connection.company_name), connection.id`,
    [userId],
  );
  return rows;
}

export interface NamedClient extends ClientConnection {
  may_use: boolean;
  /** The user works for the practice that has the client. To everybody else it is as good as missing. */
  is_colleague: boolean;
}

const isColleague = `EXISTS (
    SELECT FROM users person WHERE person.id = $1 AND person.staff_of_company_id = connection.own_company_id
  )`;

export async function findClient(userId: number, connectionId: number | null): Promise<NamedClient | undefined> {
  const { rows } = await database.query<NamedClient>(
    `SELECT ${columns}, ${opensToUser} AS may_use, ${isColleague} AS is_colleague
     FROM accountant_connections connection
     WHERE connection.id = $2 AND connection.own_company_id IS NOT NULL`,
    [userId, connectionId],
  );
  return rows[0];
}

export async function userMayUseConnection(userId: number, connectionId: number): Promise<boolean> {
  return (await findClient(userId, connectionId))?.may_use ?? false;
}

/** The active connection behind what the page names; of several, one that the user may use. */
export async function findClientAt(
  userId: number,
  address: string | null,
  relayConnectionId: string | null,
  companyId: number | null,
): Promise<NamedClient | undefined> {
  const { rows } = await database.query<NamedClient>(
    `SELECT ${columns}, ${opensToUser} AS may_use, ${isColleague} AS is_colleague
     FROM accountant_connections connection
     WHERE connection.is_active AND connection.own_company_id IS NOT NULL
       AND CASE WHEN $2::text IS NULL THEN connection.relay_connection_id = $3 AND connection.client_tailscale_ip IS NULL
                ELSE connection.client_tailscale_ip = $2 END
       AND ($4::integer IS NULL OR connection.company_id = $4)
     ORDER BY may_use DESC, is_colleague DESC, connection.last_accessed_at DESC NULLS LAST, connection.id LIMIT 1`,
    [userId, address, relayConnectionId, companyId],
  );
  return rows[0];
}

export const placeOf = (connection: ClientConnection): ClientPlace => ({
  ownCompanyId: connection.own_company_id,
  address: connection.client_tailscale_ip,
  relayConnectionId: connection.relay_connection_id,
});

export interface PairedClient {
  place: ClientPlace;
  credential: string;
  email: string;
  /** Of the client's installation. */
  installationId: string;
  companyId: number;
  companyName: string;
  accessLevel: string;
}

/** A client that was ended comes back as the same one, with whoever was assigned to it. */
export async function rememberClient(client: Runner, paired: PairedClient): Promise<ClientConnection> {
  const { place, credential, email, installationId, companyId, companyName, accessLevel } = paired;
  const { rows } = await client.query<ClientConnection>(
    `INSERT INTO accountant_connections AS connection (accountant_credential, credential_hint, accountant_email,
       client_installation_id, client_tailscale_ip, relay_connection_id, transport, company_id, company_name, access_level,
       own_company_id)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11)
     ON CONFLICT (accountant_credential, client_installation_id, company_id) DO UPDATE
     SET is_active = true, disconnected_at = NULL, last_accessed_at = now(),
       client_tailscale_ip = excluded.client_tailscale_ip, relay_connection_id = excluded.relay_connection_id,
       transport = excluded.transport, company_name = excluded.company_name, access_level = excluded.access_level,
       own_company_id = excluded.own_company_id
     RETURNING ${columns}`,
    [
      digestOf(credential),
      credential.slice(-4),
      email,
      installationId,
      place.address,
      place.relayConnectionId,
      place.address ? 'tailscale' : 'relay',
      companyId,
      companyName,
      accessLevel,
      place.ownCompanyId,
    ],
  );
  return rows[0]!;
}
