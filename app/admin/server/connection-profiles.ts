// Named connection settings with which a user reaches an installation's database from other computers. The server's
// own connection has nothing to do with them.
import { Socket } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import pg from 'pg';
import { refuseDuplicate } from '../../frame/server/conflicts.ts';
import { query, type Runner, transaction } from '../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../frame/server/refusal.ts';
import { hashPassword } from './passwords.ts';

export interface ConnectionSettings {
  host: string;
  port: number;
  databaseName: string;
  username: string;
  password: string;
  sslEnabled: boolean;
}

export interface ProfileSettings extends ConnectionSettings {
  profileName: string;
  isDefault: boolean;
}

const connectTimeoutMs = 5000;

const shownColumns = 'id, profile_name, host, port, database_name, username, ssl_enabled, is_default, created_at';

const nameIsTaken = new Refusal(409, 'Profile name already exists');

export async function listProfiles(userId: number): Promise<unknown[]> {
  const { rows } = await query(
    `SELECT ${shownColumns}, last_used_at FROM connection_profiles WHERE user_id = $1
     ORDER BY is_default DESC, last_used_at DESC NULLS LAST, created_at DESC, id DESC`,
    [userId],
  );
  return rows;
}

/** Of the password only a hash is kept: it can be compared, never read back. */
export async function createProfile(userId: number, profile: ProfileSettings): Promise<unknown> {
  const passwordHash = await hashPassword(profile.password);
  return refuseDuplicate(nameIsTaken, () =>
    transaction(async (client) => {
      if (profile.isDefault) await clearDefault(client, userId);
      const { rows } = await client.query(
        `INSERT INTO connection_profiles
           (user_id, profile_name, host, port, database_name, username, ssl_enabled, is_default, password_encrypted)
         VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9)
         RETURNING ${shownColumns}`,
        [userId, ...columnsOf(profile), passwordHash],
      );
      return rows[0];
    }),
  );
}

/** An empty password keeps the stored one. */
export async function changeProfile(userId: number, profileId: number, profile: ProfileSettings): Promise<unknown> {
  const passwordHash = profile.password ? await hashPassword(profile.password) : null;
  return refuseDuplicate(nameIsTaken, () =>
    transaction(async (client) => {
      if (profile.isDefault) await clearDefault(client, userId);
      const { rows } = await client.query(
        `UPDATE connection_profiles SET
           profile_name = $3, host = $4, port = $5, database_name = $6, username = $7, ssl_enabled = $8,
           is_default = $9, password_encrypted = COALESCE($10, password_encrypted)
         WHERE user_id = $1 AND id = $2
         RETURNING ${shownColumns}`,
        [userId, profileId, ...columnsOf(profile), passwordHash],
      );
      return foundProfile(rows);
    }),
  );
}

export async function markProfileUsed(userId: number, profileId: number): Promise<void> {
  const { rows } = await query(
    'UPDATE connection_profiles SET last_used_at = now() WHERE user_id = $1 AND id = $2 RETURNING id',
    [userId, profileId],
  );
  foundProfile(rows);
}

export async function deleteProfile(userId: number, profileId: number): Promise<void> {
  const { rows } = await query('DELETE FROM connection_profiles WHERE user_id = $1 AND id = $2 RETURNING id', [
    userId,
    profileId,
  ]);
  foundProfile(rows);
}

/**
 * Answers what the server there says of its version. TLS is required, its certificate is not checked. Why it fails, and
 * how soon, would tell which ports are open in this server's network: only the primary administrator learns that.
 */
export async function testConnection(settings: ConnectionSettings, mayKnowReason: boolean): Promise<string> {
  const startedAt = performance.now();
  try {
    return await askForVersion(settings);
  } catch (error) {
    if (!mayKnowReason) await delay(Math.max(connectTimeoutMs - (performance.now() - startedAt), 0));
    const details = mayKnowReason
      ? (error as Error).message
      : 'The database could not be reached with these settings. Please check them, or ask your administrator.';
    throw badRequest('Connection failed', { success: false, details });
  }
}

/** Whoever listens there may be no database, such as a mail server, and would never end the connection by itself. */
async function askForVersion(settings: ConnectionSettings): Promise<string> {
  const socket = new Socket();
  const timer = setTimeout(() => socket.destroy(new Error('timeout expired')), connectTimeoutMs);
  const client = new pg.Client({
    host: settings.host,
    port: settings.port,
    database: settings.databaseName,
    user: settings.username,
    password: settings.password,
    ssl: settings.sslEnabled ? { rejectUnauthorized: false } : false,
    stream: () => socket,
  });
  client.on('error', () => {});
  try {
    await client.connect();
    const { rows } = await client.query('SELECT version()');
    await client.end();
    return rows[0].version;
  } finally {
    clearTimeout(timer);
    socket.destroy();
  }
}

function columnsOf(profile: ProfileSettings): unknown[] {
  const { profileName, host, port, databaseName, username, sslEnabled, isDefault } = profile;
  return [profileName, host, port, databaseName, username, sslEnabled, isDefault];
}

async function clearDefault(client: Runner, userId: number): Promise<void> {
  await client.query('UPDATE connection_profiles SET is_default = false WHERE user_id = $1 AND is_default', [userId]);
}

function foundProfile<Row>(rows: Row[]): Row {
  if (!rows[0]) throw notFound('Connection profile not found');
  return rows[0];
}
