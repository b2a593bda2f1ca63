// The installation's place at the connection relay, through which accountants reach it behind any firewall.
import { createHmac, randomBytes } from 'node:crypto';
import { query } from '../../../../frame/server/database.ts';
import { decrypt, encrypt } from '../../../../frame/server/encryption.ts';
import { digestOf } from '../identity.ts';
import { randomCode } from '../random-code.ts';

export interface RelayConfig {
  enabled: boolean;
  /** Nobody is left who could use it, until somebody is invited or asks for it. */
  rests: boolean;
  connection_id: string;
  pairing_secret: string;
  credential_secret: string;
  /** Switched on in this very database, and not in the one that it is a copy of. */
  is_home: boolean;
  relay_url: string | null;
  last_connected_at: Date | null;
  last_disconnected_at: Date | null;
  last_error: string | null;
}

/** Derived, so that it holds whichever way access ends, also when its time is simply over. */
const restsSql = `NOT EXISTS (
    SELECT FROM accountant_invitations WHERE status = 'pending' AND expires_at > now()
  ) AND NOT EXISTS (
    SELECT FROM accountant_connections connection
    JOIN accountant_invitations invitation ON invitation.id = connection.invitation_id AND invitation.status = 'accepted'
    WHERE connection.is_active AND (connection.access_expires_at IS NULL OR connection.access_expires_at > now())
  ) AND EXISTS (
    SELECT FROM accountant_connections
    WHERE invitation_id IS NOT NULL AND LEAST(disconnected_at, access_expires_at) > wanted_at
  )`;

const columns = `enabled, ${restsSql} AS rests, connection_id, pairing_secret, credential_secret, relay_url,
  last_connected_at, last_disconnected_at, last_error`;

/** Null before anybody has needed it, and while the table can't be read. */
export async function getRelayConfig(): Promise<RelayConfig | null> {
  try {
    const { rows } = await query<RelayConfig>(
      `SELECT ${columns}, COALESCE(home = $1, false) AS is_home FROM relay_config WHERE id = 1`,
      [await thisDatabase()],
    );
    return rows[0] ?? null;
  } catch {
    return null;
  }
}

/** The same, with a row that is made when it is first needed. Servers that need it at once all get the first one's. */
export async function ensureRelayConfig(): Promise<RelayConfig> {
  const known = await getRelayConfig();
  if (known) return known;
  const secret = () => encrypt(randomBytes(32).toString('base64url'));
  await query(
    `INSERT INTO relay_config (id, connection_id, pairing_secret, credential_secret) VALUES (1, $1, $2, $3)
     ON CONFLICT DO NOTHING`,
    [randomCode(16), secret(), secret()],
  );
  const { rows } = await query<RelayConfig>(`SELECT ${columns}, false AS is_home FROM relay_config WHERE id = 1`);
  return rows[0]!;
}

/** As `ensureRelayConfig` makes them. */
export const isConnectionId = (text: string): boolean => /^[A-Z2-9]{16}$/.test(text);

/** Without an address there is no relay. */
export function relayUrlOf(config?: Pick<RelayConfig, 'relay_url'> | null): string | null {
  return (config?.relay_url || process.env.RELAY_URL)?.replace(/\/+$/, '') || null;
}

export async function storeRelaySwitch(enabled: boolean): Promise<void> {
  await ensureRelayConfig();
  await query('UPDATE relay_config SET enabled = $1, home = $2, wanted_at = now(), updated_at = now() WHERE id = 1', [
    enabled,
    await thisDatabase(),
  ]);
}

/** For an accountant who is about to be invited. */
export async function keepLineOpen(): Promise<void> {
  await query('UPDATE relay_config SET wanted_at = now() WHERE id = 1');
}

/**
 * What proves this installation to one client, for one of its companies: a client who learns it can't use it at another.
 * `place` is the address or the relay's id under which the client is called.
 */
export function credentialFor({ credential_secret: secret }: RelayConfig, ownCompanyId: number, place: string): string {
  return createHmac('sha256', decrypt(secret)!).update(`${ownCompanyId} ${place}`).digest('base64url');
}

let database: string | null = null;

/** Two databases never have the same one, also when one was restored from the other's backup. */
async function thisDatabase(): Promise<string> {
  if (database) return database;
  const { rows } = await query<{ place: string }>(
    `SELECT system_identifier || ' ' || current_database() AS place FROM pg_control_system()`,
  );
  database = digestOf(rows[0]!.place);
  return database;
}
