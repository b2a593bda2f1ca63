// Which PostgreSQL server the application talks to. In single mode that is one address. In dual mode it is a primary
// on the local network and a fallback that reaches the same database over a remote route: the pool moves to the other
// address when one is lost, and back to the primary when it answers again.
import { availableParallelism } from 'node:os';
import pg from 'pg';
import { validatePort } from '../../common/ports.ts';
import { numberSetting } from '../settings.ts';

type Side = 'primary' | 'fallback';

/** How often statements that run on the fallback look whether the primary is back. */
const CONNECTION_CHECK_INTERVAL = 30_000;
const testTimeoutMs = 3000;
/** Whoever waits that long for the database may wait for an address where nobody answers any more. */
const silenceMs = 5000;
/** Statements already running on a pool that was replaced may finish. */
const retirementMs = 5000;

let pool: pg.Pool | null = null;
let active: Side = 'primary';
let lastCheck = 0;
/** First connection and failover are each done once, however many statements wait for them. */
let settling: Promise<pg.Pool | null> | null = null;

/** The pool in use; it is made on first use. In dual mode this is also the moment to look for the primary again. */
export async function currentPool(): Promise<pg.Pool> {
  if (!pool) await settle(initializePool);
  // Nobody waits for an address that may not answer.
  else if (active === 'fallback') void checkAndSwitchConnection();
  return pool as pg.Pool;
}

/** Moves to the other address and answers its pool, or null when there is none or it doesn't answer either. */
export async function attemptFailover(lost: pg.Pool): Promise<pg.Pool | null> {
  if (!isDual()) return null;
  if (pool !== lost) return pool;
  return settle(async () => {
    if (pool !== lost) return pool;
    const target: Side = active === 'primary' ? 'fallback' : 'primary';
    console.log(`Query failed on ${active}, attempting failover...`);
    console.log(`Attempting failover to ${target}...`);
    if (await testConnection(settingsOf(target), target)) {
      console.log(`✓ Failover to ${target} successful`);
      return switchTo(target);
    }
    console.error(`Failover to ${target} also failed`);
    return null;
  });
}

/**
 * An address that falls silent reports no error, and whoever asked there would wait for ever. So while a connection is in
 * use its address is tested now and then: when only the other one answers, the connection ends, which is an error to whoever
 * waits. Answers the function that stops the tests.
 */
export function endWhenSilent(lent: pg.Pool, client: pg.ClientBase): () => void {
  if (!isDual()) return () => {};
  let isInUse = true;
  const timer = setInterval(async () => {
    if (await testConnection(lent.options, 'In-use')) return;
    if (isInUse && (await attemptFailover(lent)) && isInUse) await (client as pg.Client).end().catch(() => {});
  }, silenceMs).unref();
  return () => {
    isInUse = false;
    clearInterval(timer);
  };
}

/** Ends the pool; the next statement makes a new one from the settings as they are then. */
export async function closeDatabase(): Promise<void> {
  const ending = pool;
  pool = null;
  active = 'primary';
  await ending?.end();
}

/** True when the server could not be reached or the connection was lost; never for what the server said of a statement. */
export function isConnectionError(error: unknown): boolean {
  const { code = '', message = '' } = (error ?? {}) as { code?: string; message?: string };
  return (
    /^(ECONNREFUSED|ECONNRESET|ECONNABORTED|ETIMEDOUT|EPIPE|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH)$/.test(
      code,
    ) ||
    /^(08...|53300|57P0[123])$/.test(code) ||
    /^(Connection terminated|timeout expired|timeout exceeded when trying to connect|Client has encountered a connection error|Client was closed)/.test(
      message,
    )
  );
}

async function initializePool(): Promise<pg.Pool> {
  if (pool) return pool;
  const primary = settingsOf('primary');
  if (!isDual()) {
    console.log('Database: Single connection mode');
    console.log(`  Host: ${primary.host}:${primary.port}/${primary.database}`);
    console.log(`  Pool: ${primary.max} connections (set DB_POOL_MAX to scale)`);
    return switchTo('primary');
  }
  const fallback = settingsOf('fallback');
  console.log('Database: Dual connection mode enabled (LAN + Remote)');
  console.log(`  Primary (LAN): ${primary.host}:${primary.port}`);
  console.log(`  Fallback (Remote): ${fallback.host}:${fallback.port}`);
  if (await testConnection(primary, 'Primary (LAN)')) {
    console.log('✓ Using Primary (LAN) connection');
    return switchTo('primary');
  }
  console.log('Primary (LAN) unavailable, trying Fallback (Remote)...');
  if (await testConnection(fallback, 'Fallback (Remote)')) {
    console.log('✓ Using Fallback (Remote) connection');
    return switchTo('fallback');
  }
  console.error('Both primary and fallback connections failed!');
  return switchTo('primary');
}

async function checkAndSwitchConnection(): Promise<void> {
  if (Date.now() - lastCheck < CONNECTION_CHECK_INTERVAL) return;
  lastCheck = Date.now();
  const checked = pool;
  if (!(await testConnection(settingsOf('primary'), 'Primary (LAN) re-check')) || pool !== checked) return;
  console.log('Primary (LAN) is back online, switching...');
  switchTo('primary');
}

function settle(step: () => Promise<pg.Pool | null>): Promise<pg.Pool | null> {
  settling ??= step().finally(() => {
    settling = null;
  });
  return settling;
}

function switchTo(side: Side): pg.Pool {
  const retired = pool;
  if (retired) setTimeout(() => retired.end().catch(() => {}), retirementMs).unref();
  active = side;
  lastCheck = Date.now();
  pool = openPool(side);
  return pool;
}

function openPool(side: Side): pg.Pool {
  const opened = new pg.Pool(settingsOf(side));
  opened.once('connect', () => console.log(`✓ Connected to PostgreSQL database (${side})`));
  opened.on('connect', prepareConnection);
  // The pool drops the lost connection by itself; a restarted database must not end the server.
  opened.on('error', (error) => console.error('Unexpected error on idle PostgreSQL client:', error.message));
  return opened;
}

/**
 * The days of the database are those of this computer, whichever time zone the database server lives in. Statements are
 * not compiled: for those of large books that takes ten times as long as running them.
 */
function prepareConnection(client: pg.ClientBase): void {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  client.query("SELECT set_config('TimeZone', $1, false), set_config('jit', 'off', false)", [timeZone]).catch(() => {});
}

async function testConnection(settings: pg.ClientConfig, label: string): Promise<boolean> {
  const client = new pg.Client({ ...settings, connectionTimeoutMillis: testTimeoutMs, query_timeout: testTimeoutMs });
  client.on('error', () => {});
  try {
    await client.connect();
    await client.query('SELECT 1');
    return true;
  } catch (error) {
    console.log(`${label} connection test failed: ${(error as Error).message}`);
    return false;
  } finally {
    await client.end().catch(() => {});
  }
}

function isDual(): boolean {
  return process.env.DB_CONNECTION_MODE === 'dual';
}

function settingsOf(side: Side): pg.PoolConfig {
  const { DB_HOST, DB_NAME, DB_USER, DB_PASSWORD, DB_HOST_FALLBACK } = process.env;
  return {
    host: (side === 'primary' ? DB_HOST : DB_HOST_FALLBACK) || 'localhost',
    port: portSetting(side === 'primary' ? 'DB_PORT' : 'DB_PORT_FALLBACK'),
    database: DB_NAME || 'corvanta_pro_db',
    user: DB_USER || 'corvanta_pro_user',
    password: DB_PASSWORD,
    // About as many as the machine has cores: more only wait for each other.
    max: numberSetting('DB_POOL_MAX', Math.max(4, availableParallelism())),
    connectionTimeoutMillis: 10_000,
    keepAlive: true,
    keepAliveInitialDelayMillis: 30_000,
    types: { getTypeParser },
  };
}

/** Whoever mistypes it must not end up in the books of another server. */
function portSetting(name: string): number {
  const port = process.env[name];
  if (!validatePort(port)) throw Object.assign(new Error(`${name} is no port`), { code: 'ERR_SOCKET_BAD_PORT' });
  return Number(port || 5432);
}

/** Calendar dates stay text, so that no time zone moves them; counts and keys become numbers. */
function getTypeParser(oid: number, format?: 'text' | 'binary'): (value: string) => unknown {
  if (oid === pg.types.builtins.DATE) return String;
  if (oid === pg.types.builtins.INT8) return Number;
  return pg.types.getTypeParser(oid, format ?? 'text') as (value: string) => unknown;
}
