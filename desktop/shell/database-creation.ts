// What the setup does in PostgreSQL itself, over short connections of its own: create the application's database and
// role, and try out the settings before they are stored.

import { randomUUID } from 'node:crypto';
import pg from 'pg';
import { validatePort } from '../../app/frame/common/ports.ts';
import {
  type Answer,
  type DatabaseConfig,
  type DatabaseRequest,
  defaultDatabase,
  defaultUser,
  portRule,
  wrongPostgresPassword,
} from '../bridge.ts';
import type { Log } from './log.ts';
import { keepSecret, messageOf } from './secrets.ts';

const creationLimitMs = 10_000;
const testLimitMs = 5000;

/** Whether the role is there already. Creating it again gives it a new password and locks out whoever uses the old. */
export async function findExistingRole(request: DatabaseRequest, log: Log): Promise<Answer & { exists?: boolean }> {
  try {
    const exists = await asSuperuser(request, 'postgres', (client) => roleExists(client, request.user || defaultUser));
    return { success: true, exists };
  } catch (error) {
    return creationFailure(error, log);
  }
}

/** Can be repeated: what exists is reused, an existing role gets the new password. */
export async function createDatabaseAndUser(request: DatabaseRequest, log: Log): Promise<Answer> {
  const database = request.database || defaultDatabase;
  const user = request.user || defaultUser;
  keepSecret(request.password);
  try {
    await asSuperuser(request, 'postgres', async (client) => {
      log.write('Connected as postgres superuser');
      await createDatabase(client, database, log);
      await createRole(client, user, request.password, log);
      await client.query(`GRANT ALL PRIVILEGES ON DATABASE ${quoteName(database)} TO ${quoteName(user)}`);
      await allowQuickRemoval(client, user, log);
    });
    await asSuperuser(request, database, async (client) => {
      await client.query(`GRANT ALL PRIVILEGES ON SCHEMA public TO ${quoteName(user)}`);
      await client.query(`ALTER DEFAULT PRIVILEGES IN SCHEMA public GRANT ALL ON TABLES TO ${quoteName(user)}`);
    });
    log.write('Database and user created successfully');
    return { success: true };
  } catch (error) {
    return creationFailure(error, log);
  }
}

async function createDatabase(client: pg.Client, database: string, log: Log): Promise<void> {
  const { rowCount } = await client.query('SELECT 1 FROM pg_database WHERE datname = $1', [database]);
  if (rowCount) return log.write(`Database already exists: ${database}`);
  await client.query(`CREATE DATABASE ${quoteName(database)}`);
  log.write(`Created database: ${database}`);
}

async function createRole(client: pg.Client, user: string, password: string, log: Log): Promise<void> {
  const exists = await roleExists(client, user);
  const verb = exists ? 'ALTER' : 'CREATE';
  await client.query(`${verb} ROLE ${quoteName(user)} WITH LOGIN PASSWORD ${pg.escapeLiteral(password)}`);
  log.write(`${exists ? 'Updated password for' : 'Created'} user: ${user}`);
}

/**
 * Books that a file replaces go several times as fast where nothing asks for each row who else refers to it. Everything works
 * without, as on servers whose provider keeps this right.
 */
async function allowQuickRemoval(client: pg.Client, user: string, log: Log): Promise<void> {
  try {
    await client.query(`GRANT SET ON PARAMETER session_replication_role TO ${quoteName(user)}`);
  } catch (error) {
    log.write(`Large books will be replaced slowly: ${messageOf(error)}`);
  }
}

async function roleExists(client: pg.Client, user: string): Promise<boolean> {
  const { rowCount } = await client.query('SELECT 1 FROM pg_roles WHERE rolname = $1', [user]);
  return rowCount === 1;
}

/** Statements that create or grant take no parameters. */
const quoteName = (name: string) => pg.escapeIdentifier(name);

async function asSuperuser<Result>(
  request: DatabaseRequest,
  database: string,
  work: (client: pg.Client) => Promise<Result>,
): Promise<Result> {
  keepSecret(request.postgresPassword);
  const { host = '', port, postgresPassword: password } = request;
  const connection = { host: host || 'localhost', port: readPort(port), database, user: 'postgres', password };
  return withConnection({ ...connection, connectionTimeoutMillis: creationLimitMs }, work);
}

async function withConnection<Result>(
  options: pg.ClientConfig,
  work: (client: pg.Client) => Promise<Result>,
): Promise<Result> {
  const client = new pg.Client(options);
  // The server may go away at any moment; the running statement fails then, and that is enough.
  client.on('error', () => {});
  try {
    await client.connect();
    return await work(client);
  } finally {
    await client.end().catch(() => {});
  }
}

/** The client library ends the whole program over a port that can't exist. */
function readPort(port: unknown): number {
  if (!validatePort(port)) throw new Error(portRule);
  return Number(port) || 5432;
}

function creationFailure(error: unknown, log: Log): { success: false; error: string } {
  log.write(`Database creation error: ${messageOf(error)}`);
  const { code } = error as { code?: string };
  if (code === '28P01') return { success: false, error: wrongPostgresPassword };
  if (code === 'ECONNREFUSED') return { success: false, error: 'PostgreSQL service is not running' };
  return { success: false, error: messageOf(error) };
}

interface Connection {
  host: string;
  port: string;
  database: string;
  user: string;
  password: string;
}

/** Tries out what the user typed. With two addresses both must answer. */
export async function testDatabaseConnection(config: DatabaseConfig, log: Log): Promise<Answer & { message?: string }> {
  keepSecret(config.password);
  if (config.connectionMode !== 'both') return testConnection(config, 'Database', log);
  log.write('Testing dual connection mode (LAN + Remote)...');
  const lan = await testConnection({ ...config, host: config.lanHost, port: config.lanPort }, 'LAN', log);
  if (!lan.success) return { success: false, error: `LAN connection failed: ${lan.error}` };
  const remote = await testConnection({ ...config, host: config.remoteHost, port: config.remotePort }, 'Remote', log);
  if (!remote.success) return { success: false, error: `Remote connection failed: ${remote.error}` };
  return { success: true, message: 'Both LAN and Remote connections successful' };
}

async function testConnection(
  { host, port, database, user, password }: Connection,
  label: string,
  log: Log,
): Promise<Answer & { message?: string }> {
  log.write(`Testing ${label} database connection to ${host}...`);
  try {
    const access = { host, port: readPort(port), database, user, password, connectionTimeoutMillis: testLimitMs };
    const found = await withConnection(access, async (client) => {
      const { rows } = await client.query('SELECT now(), current_database()');
      await tryTable(client, { user, database });
      return rows[0];
    });
    log.write(`${label} connection successful: ${JSON.stringify(found)}`);
    return { success: true, message: 'Connection successful' };
  } catch (error) {
    log.write(`${label} connection failed: ${messageOf(error)}`);
    return { success: false, error: messageOf(error) };
  }
}

/** The server keeps its tables itself. Without that right it would never start. */
async function tryTable(client: pg.Client, { user, database }: { user: string; database: string }): Promise<void> {
  try {
    await client.query(`BEGIN; CREATE TABLE ${quoteName(`connection-test-${randomUUID()}`)} (); ROLLBACK`);
  } catch (error) {
    throw new Error(`The user "${user}" can connect, but not create tables in "${database}": ${messageOf(error)}`);
  }
}
