// The server's only road to PostgreSQL: single statements, transactions and read-only snapshots.
import pg from 'pg';
import { attemptFailover, currentPool, endWhenSilent, isConnectionError } from './internal/connection.ts';
import { OpenTransaction, type Result, type Runner, type Statement, type Transaction } from './internal/transaction.ts';
import { numberSetting } from './settings.ts';

export { closeDatabase, isConnectionError } from './internal/connection.ts';
export type { EndStep, Result, Runner, Statement, Transaction } from './internal/transaction.ts';

/** Runs one statement on a connection of its own. */
export async function query<Row = any>(
  text: string | Statement,
  params: readonly unknown[] = [],
): Promise<Result<Row>> {
  const pool = await currentPool();
  const statement = typeof text === 'string' ? text : text.text;
  let sent = false;
  try {
    return await withConnection(pool, (client) => {
      sent = true;
      return runStatement<Row>(client, text, params);
    });
  } catch (error) {
    if (!isConnectionError(error)) throw error;
    const other = await attemptFailover(pool);
    // Both addresses are one database: what may already have been written there must not be written twice.
    if (!other || (sent && !onlyReads(statement))) throw error;
    return withConnection(other, (client) => runStatement<Row>(client, text, params));
  }
}

export const database: Runner = { query };

/**
 * Prepares a constant statement once for each connection that runs it. It names the columns that it reads: connections
 * refuse a prepared `*` from the day on which another server adds a column to the table.
 */
export function prepared(text: string): Statement {
  preparedCount += 1;
  return { name: `s${preparedCount}`, text };
}
let preparedCount = 0;

/**
 * Runs the work between BEGIN and COMMIT on one connection. What it registered with `atEnd` is written just before
 * the commit, what it left with `afterCommit` is done after it. Any failure rolls everything back and is thrown on.
 */
export async function transaction<T>(work: (client: Transaction) => Promise<T>): Promise<T> {
  const pool = await currentPool();
  const { result, open } = await withConnection(pool, async (client) => {
    const open = new OpenTransaction((text, params) => runStatement(client, text, params));
    await client.query('BEGIN');
    try {
      const result = await work(open);
      await open.finish();
      await client.query('COMMIT');
      return { result, open };
    } catch (error) {
      await client.query('ROLLBACK').catch(() => {});
      throw error;
    }
  });
  await open.announce();
  return result;
}

/** Runs reads that must agree with each other, such as those of a report, on one state of the database. */
export async function readSnapshot<T>(work: (client: Runner) => Promise<T>): Promise<T> {
  return withConnection(await currentPool(), async (client) => {
    await client.query('BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY');
    try {
      return await work({ query: (text, params = []) => runStatement(client, text, params) });
    } finally {
      await client.query('COMMIT').catch(() => {});
    }
  });
}

/**
 * Opens a connection besides the pool's for the length of the work. Locks that belong to it end with it, and however
 * long they are held, the pool has all of its connections for others.
 */
export async function withOwnConnection<T>(work: (client: Runner) => Promise<T>): Promise<T> {
  const client = await openConnection();
  try {
    return await work({ query: (text, params = []) => runStatement(client, text, params) });
  } finally {
    await client.end().catch(() => {});
  }
}

/**
 * For whoever listens on it, and ends it. A computer that falls asleep says nothing, so both ends ask after each other: else
 * its locks would keep everybody waiting for hours, and once awake it would listen where nobody speaks any more.
 */
export async function openConnection(): Promise<pg.Client> {
  const client = new pg.Client(await connectionSettings());
  client.on('error', (error) => console.error('A connection that holds a lock was lost:', error.message));
  try {
    await client.connect();
    await client.query('SET tcp_keepalives_idle = 30; SET tcp_keepalives_interval = 5; SET tcp_keepalives_count = 4');
    return client;
  } catch (error) {
    await client.end().catch(() => {});
    throw error;
  }
}

/** Of the address in use, also for other programs that go there. */
export async function connectionSettings(): Promise<pg.ClientConfig> {
  return (await currentPool()).options;
}

async function withConnection<T>(pool: pg.Pool, work: (client: pg.PoolClient) => Promise<T>): Promise<T> {
  const client = await pool.connect().catch(logAndThrow);
  let lost: Error | undefined;
  const noteLoss = (error: Error) => {
    lost = error;
  };
  client.on('error', noteLoss);
  const endWatch = endWhenSilent(pool, client);
  try {
    return await work(client);
  } catch (error) {
    if (isConnectionError(error)) lost ??= error as Error;
    throw error;
  } finally {
    endWatch();
    client.off('error', noteLoss);
    client.release(lost);
  }
}

async function runStatement<Row>(
  client: pg.ClientBase,
  text: string | Statement,
  params: readonly unknown[],
): Promise<Result<Row>> {
  const startedAt = performance.now();
  const statement = typeof text === 'string' ? text : text.text;
  try {
    const values = params as unknown[];
    const result = await client.query(typeof text === 'string' ? { text, values } : { ...text, values });
    const answer = (Array.isArray(result) ? result.at(-1) : result) as pg.QueryResult;
    const elapsedMs = performance.now() - startedAt;
    if (elapsedMs > numberSetting('SLOW_QUERY_THRESHOLD_MS', 500)) warnOfSlowStatement(elapsedMs, answer, statement);
    const { rows, rowCount } = answer;
    // What the driver leaves behind hangs together, and stays until all memory is looked through. The rows needn't.
    answer.rows = [];
    return { rows: rows as Row[], rowCount: rowCount ?? 0 };
  } catch (error) {
    return logAndThrow(error);
  }
}

function logAndThrow(error: unknown): never {
  const { code = '', message } = error as { code?: string; message: string };
  console.error('Database query error:', code, message);
  throw error;
}

/** The values stay out: they are the companies' own figures and names. */
function warnOfSlowStatement(elapsedMs: number, result: pg.QueryResult, statement: string): void {
  console.warn(`⚠️ Slow query (${Math.round(elapsedMs)}ms, ${result.rowCount ?? 0} rows)`, {
    query: statement.trim().slice(0, 200),
  });
}

function onlyReads(statement: string): boolean {
  return (
    /^\s*select\b/i.test(statement) &&
    !/\b(nextval|setval|advisory|for\s+(no\s+key\s+)?(update|share))/i.test(statement)
  );
}
