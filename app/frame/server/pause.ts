// Lets one server have the whole database for itself, as a restore needs it. Every server that is open holds a shared
// lock. Whoever wants to be alone asks for the same lock exclusively: the others then finish what they have begun, give
// theirs back and refuse whatever comes, until they get it again. It ends with its connection, so nobody waits for a
// server that is gone.
import { setTimeout as delay } from 'node:timers/promises';
import type pg from 'pg';
import { openConnection, query, withOwnConnection } from './database.ts';
import { Refusal } from './refusal.ts';

const openLock = 7_301_003;
const channel = 'work_pauses';
const asked = 'please';
/** In the transaction that replaces the data of all companies, so that servers hear of it exactly when it holds. */
export const announceReplacedData = `NOTIFY ${channel}, 'replaced'`;

const patienceMs = 60_000;
const askEveryMs = 200;
/** Whoever has stopped asking has given up. */
const givenUpAfterMs = 3000;
const reconnectAfterMs = 1000;

let runningCount = 0;
let askedAt = 0;
let isReplaced = false;
/** The file in which the database keeps the companies, which is another one after each restore. */
let companiesFile: string | null = null;
/** While this server is closed. */
let pausing: Promise<void> | null = null;

/** For jobs, which nobody waits for. */
export async function afterPause<T>(work: () => Promise<T>): Promise<T> {
  while (pausing) await pausing.catch(() => {});
  return duringOpening(work);
}

/** For requests: does the work, or refuses it during a pause. */
export async function duringOpening<T>(work: () => Promise<T>): Promise<T> {
  if (pausing) throw new Refusal(503, 'The data is being restored from a backup. Please try again in a minute.');
  runningCount += 1;
  try {
    return await work();
  } finally {
    runningCount -= 1;
  }
}

/**
 * Takes part in pauses until the answered function is called. `renew` brings the server up to date after all data was
 * replaced, before it opens again. Waits if there is a pause at the moment.
 */
export async function joinPauses(renew: () => Promise<void>): Promise<() => Promise<void>> {
  let isLeaving = false;
  let client: pg.Client;
  const join = async () => {
    client = await openConnection();
    const connection = client;
    connection.once('end', () => {
      if (!isLeaving) setTimeout(rejoin, reconnectAfterMs).unref();
    });
    connection.on('notification', ({ payload }) => {
      if (payload !== asked) isReplaced = true;
      else askedAt = performance.now();
      if (payload !== asked || pausing) return;
      pausing = makeRoom(connection, renew).finally(() => {
        pausing = null;
      });
      pausing.catch((error) => console.error('The server could not go on after a pause:', error));
    });
    await connection.query(`LISTEN ${channel}`);
    await connection.query('SELECT pg_advisory_lock_shared($1)', [openLock]);
    // A restore may have ended while nobody could tell this server.
    const before = companiesFile;
    await noteCompaniesFile(connection);
    if (before !== null && before !== companiesFile) await renew();
  };
  const rejoin = () => {
    if (!isLeaving) join().catch(() => setTimeout(rejoin, reconnectAfterMs).unref());
  };
  await join();
  return async () => {
    isLeaving = true;
    await client.end().catch(() => {});
  };
}

async function noteCompaniesFile(client: pg.Client): Promise<void> {
  const { rows } = await client.query("SELECT pg_relation_filenode(to_regclass('companies'))::text AS file");
  companiesFile = rows[0].file;
}

async function makeRoom(client: pg.Client, renew: () => Promise<void>): Promise<void> {
  while (runningCount > 0) {
    if (performance.now() - askedAt > givenUpAfterMs) return;
    await delay(20);
  }
  isReplaced = false;
  await client.query('SELECT pg_advisory_unlock_shared($1)', [openLock]);
  await client.query('SELECT pg_advisory_lock_shared($1)', [openLock]);
  if (!isReplaced) return;
  await renew();
  await noteCompaniesFile(client);
}

/** Does the work while no other request or job runs on any server, and comes back when this one is open again. */
export async function workAlone<T>(work: () => Promise<T>): Promise<T> {
  // The request that asks for it doesn't wait for itself.
  runningCount -= 1;
  try {
    const result = await withOwnConnection(async (client) => {
      await client.query("SELECT set_config('lock_timeout', $1, false)", [String(patienceMs)]);
      let isWaiting = true;
      const alone = client.query('SELECT pg_advisory_lock($1)', [openLock]).finally(() => {
        isWaiting = false;
      });
      alone.catch(() => {});
      while (isWaiting) {
        await query('SELECT pg_notify($1, $2)', [channel, asked]);
        await Promise.race([alone.catch(() => {}), delay(askEveryMs)]);
      }
      await alone.catch((error) => {
        if (error.code !== '55P03') throw error;
        throw new Refusal(409, 'Others are still at work, for instance with a large import. Please try again later.');
      });
      return work();
    });
    await pausing;
    return result;
  } finally {
    runningCount += 1;
  }
}
