// Runs a PostgreSQL of our own in a data folder, for machines and people that have none prepared.
import { execFile } from 'node:child_process';
import { randomBytes, randomInt } from 'node:crypto';
import { once } from 'node:events';
import {
  chmodSync,
  chownSync,
  cpSync,
  existsSync,
  lchownSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { dirname, join, resolve } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { promisify } from 'node:util';
import pg from 'pg';
import { findPostgresPrograms, type PostgresPrograms } from './postgres-programs.ts';

/** Where root's PostgreSQL lies when its own user can't enter the folder that was asked for. */
const openFolder = '/var/lib/accounting-suite';
const databaseName = 'accounting';
/**
 * Otherwise PostgreSQL returns the memory of each sort and join to the system, and gets it anew for the next one page by page,
 * which takes as long as the work itself. It ends with the connection, a few seconds after its last use.
 */
const keptMemory = {
  MALLOC_TRIM_THRESHOLD_: String(64 * 1024 ** 2),
  MALLOC_MMAP_THRESHOLD_: String(32 * 1024 ** 2),
};
/** Another program may take the free port that was found before PostgreSQL does. */
const startAttempts = 3;
/** After a power cut PostgreSQL first reads what it had noted last. */
const recoveryLimitMs = 60_000;

export interface PostgresServer {
  /** The settings that lead the application to this server's database. */
  environment: Record<'DB_HOST' | 'DB_PORT' | 'DB_NAME' | 'DB_USER' | 'DB_PASSWORD', string>;
  /** Whether anybody else is connected: a second start on the same data, or a tool for looking at them. */
  isInUse(): Promise<boolean>;
  /** 'immediate' leaves the data as a power cut would. */
  stop(mode?: 'fast' | 'immediate'): Promise<void>;
}

/** The user that PostgreSQL runs as when we are root, since it refuses to be root itself. */
interface ServerUser {
  uid: number;
  gid: number;
}

/**
 * Starts PostgreSQL on the data of this folder, which it creates at the first start. If one runs there already, of a
 * second start or of one that was killed, that one is used. `parameters` are PostgreSQL's own settings.
 */
export async function startPostgres(folder: string, parameters: Record<string, string> = {}): Promise<PostgresServer> {
  const user = await serverUser(folder);
  const home = reachableFolder(resolve(folder), user);
  if (home !== resolve(folder)) bringData(folder, home);
  mkdirSync(home, { recursive: true });
  chmodSync(home, 0o700);
  if (user) giveTo(user, home);

  const programs = reachablePrograms(await findPostgresPrograms(dataVersion(home)), user);
  const run = async (program: string, ...options: string[]) => {
    const env = { ...process.env, ...keptMemory };
    await promisify(execFile)(join(programs, program), options, { ...user, env, cwd: home });
  };
  if (dataVersion(home) === null) await createData(home, user, run);
  else await mendCopy(home, programs, user);
  const environment = (await findRunning(home)) ?? (await launch(home, parameters, run));
  return {
    environment,
    isInUse: () => isInUse(environment),
    stop: (mode = 'fast') => run('pg_ctl', 'stop', '--pgdata', dataFolder(home), '--mode', mode, '--wait', '--silent'),
  };
}

type Run = (program: string, ...options: string[]) => Promise<void>;

const dataFolder = (home: string) => join(home, 'data');
const passwordFile = (home: string) => join(home, 'password');
const newPassword = () => randomBytes(18).toString('base64url');
/** It also says where the server listens. */
const lockFileOf = (home: string) => join(dataFolder(home), 'postmaster.pid');
const portOf = (lockFile: string) => readFileSync(lockFile, 'utf8').split('\n')[3];

/** The major version that made the data; null when there are none yet. */
function dataVersion(home: string): number | null {
  const file = join(dataFolder(home), 'PG_VERSION');
  return existsSync(file) ? Number.parseInt(readFileSync(file, 'utf8'), 10) : null;
}

/** Somebody else's data that root has copied to where only root can read them: they go where PostgreSQL can. */
function bringData(folder: string, home: string): void {
  if (dataVersion(home) !== null || dataVersion(folder) === null) return;
  const unfinished = `${home}-${process.pid}`;
  cpSync(folder, unfinished, { recursive: true, verbatimSymlinks: true });
  rmSync(home, { recursive: true, force: true });
  renameSync(unfinished, home);
}

/** All that lies in the folder, since a copy belongs to whoever made it. */
function giveTo({ uid, gid }: ServerUser, folder: string): void {
  const files = statSync(folder).uid === uid ? [] : readdirSync(folder, { recursive: true, encoding: 'utf8' });
  for (const file of files) lchownSync(join(folder, file), uid, gid);
  // Last, so that an interrupted start begins again.
  chownSync(folder, uid, gid);
}

/** Data appear under their name only when they are complete: an interrupted first start leaves none behind. */
async function createData(home: string, user: ServerUser | undefined, run: Run): Promise<void> {
  const unfinished = join(home, 'unfinished');
  rmSync(unfinished, { recursive: true, force: true });
  writePassword(home, user, newPassword());
  const access = ['--username', 'accounting', '--pwfile', passwordFile(home), '--auth', 'scram-sha-256'];
  // The same order and letter case on every machine, whatever languages are installed there.
  const language = ['--encoding', 'UTF8', '--locale', 'C', '--locale-provider', 'icu', '--icu-locale', 'en'];
  await run('initdb', '--pgdata', unfinished, ...access, ...language);
  renameSync(unfinished, dataFolder(home));
}

/** What data lose on their way from another disk, out of an archive or in a power cut, and PostgreSQL insists on. */
async function mendCopy(home: string, programs: string, user: ServerUser | undefined): Promise<void> {
  chmodSync(dataFolder(home), 0o700);
  const lockFile = lockFileOf(home);
  // Written in one go, so that only a power cut leaves it without the port.
  if (existsSync(lockFile) && !portOf(lockFile)) rmSync(lockFile);
  if (existsSync(passwordFile(home))) return;
  const password = newPassword();
  const changing = promisify(execFile)(
    join(programs, 'postgres'),
    ['--single', '-D', dataFolder(home), '-c', 'exit_on_error=on', 'postgres'],
    { ...user, cwd: home },
  );
  changing.child.stdin?.end(`ALTER ROLE accounting PASSWORD '${password}'\n`);
  await changing;
  writePassword(home, user, password);
}

function writePassword(home: string, user: ServerUser | undefined, password: string): void {
  writeFileSync(passwordFile(home), password, { mode: 0o600 });
  if (user) chownSync(passwordFile(home), user.uid, user.gid);
}

async function launch(
  home: string,
  parameters: Record<string, string>,
  run: Run,
): Promise<PostgresServer['environment']> {
  const log = join(home, 'postgres.log');
  for (let attempt = 1; ; attempt++) {
    rmSync(log, { force: true });
    const settings = {
      port: await freePort(),
      // A restore replaces all tables in one transaction.
      max_locks_per_transaction: '256',
      ...parameters,
      listen_addresses: '127.0.0.1',
      unix_socket_directories: '',
    };
    const options = Object.entries(settings).map(([name, value]) => `-c ${name}=${value}`);
    try {
      await run(
        'pg_ctl',
        'start',
        '--pgdata',
        dataFolder(home),
        '--log',
        log,
        '--options',
        options.join(' '),
        '--wait',
        '--silent',
      );
    } catch (error) {
      if (attempt < startAttempts) continue;
      const reason = existsSync(log) ? readFileSync(log, 'utf8') : String(error);
      throw new Error(`PostgreSQL could not be started in ${home}:\n${reason}`);
    }
    const environment = await findRunning(home);
    if (environment) return environment;
    throw new Error(`PostgreSQL was started in ${home}, but does not answer.`);
  }
}

/**
 * The way to the server that runs on these data, or null. Makes the application's database when it is missing. Where
 * nobody lets us in, PostgreSQL decides at its start whether the data are free.
 */
async function findRunning(home: string): Promise<PostgresServer['environment'] | null> {
  const lockFile = lockFileOf(home);
  if (!existsSync(lockFile)) return null;
  const environment = {
    DB_HOST: '127.0.0.1',
    DB_PORT: portOf(lockFile) ?? '',
    DB_NAME: databaseName,
    DB_USER: 'accounting',
    DB_PASSWORD: readFileSync(passwordFile(home), 'utf8'),
  };
  try {
    const isOurs = await whenRecovered(() => withMaintenanceClient(environment, (client) => serves(client, home)));
    if (!isOurs) {
      rmSync(lockFile);
      return null;
    }
    await withMaintenanceClient(environment, async (client) => {
      const found = await client.query('SELECT 1 FROM pg_database WHERE datname = $1', [databaseName]);
      if (found.rowCount === 0) await client.query(`CREATE DATABASE ${databaseName}`);
    });
    return environment;
  } catch (error) {
    // What a crash or a power cut left behind: nobody listens there any more, or a PostgreSQL of somebody else.
    if (['ECONNREFUSED', '28P01', '28000'].includes((error as { code?: string }).code ?? '')) return null;
    throw error;
  }
}

/**
 * Whether this server runs on the data of this folder. A folder that was copied while its PostgreSQL ran has the lock
 * file of the original, which must not get the copy's entries. One that was moved meanwhile has another path than the
 * lock file says and is still in use, so the server is asked what it sees.
 */
async function serves(client: pg.Client, home: string): Promise<boolean> {
  const name = `seen-${randomBytes(8).toString('hex')}`;
  const mark = join(dataFolder(home), name);
  writeFileSync(mark, '');
  try {
    const { rows } = await client.query('SELECT (pg_stat_file($1, true)).size IS NOT NULL AS "isSeen"', [name]);
    return rows[0].isSeen;
  } finally {
    rmSync(mark);
  }
}

async function whenRecovered<T>(work: () => Promise<T>): Promise<T> {
  for (const end = Date.now() + recoveryLimitMs; ; await setTimeout(500)) {
    try {
      return await work();
    } catch (error) {
      if ((error as { code?: string }).code !== '57P03' || Date.now() > end) throw error;
    }
  }
}

async function isInUse(environment: PostgresServer['environment']): Promise<boolean> {
  return withMaintenanceClient(environment, async (client) => {
    // PostgreSQL takes a moment to notice that a program has ended.
    for (let attempt = 0; attempt < 10; attempt++) {
      const others = await client.query(
        `SELECT 1 FROM pg_stat_activity WHERE backend_type = 'client backend' AND pid <> pg_backend_pid()`,
      );
      if (others.rowCount === 0) return false;
      await setTimeout(100);
    }
    return true;
  });
}

/** Work on the server itself, such as making and dropping databases. */
export async function withMaintenanceClient<T>(
  environment: PostgresServer['environment'],
  work: (client: pg.Client) => Promise<T>,
): Promise<T> {
  const client = new pg.Client({
    host: environment.DB_HOST,
    port: Number(environment.DB_PORT),
    database: 'postgres',
    user: environment.DB_USER,
    password: environment.DB_PASSWORD,
  });
  await client.connect();
  try {
    return await work(client);
  } finally {
    await client.end();
  }
}

async function serverUser(folder: string): Promise<ServerUser | undefined> {
  if (process.getuid?.() !== 0) return undefined;
  const owner = existsSync(folder) ? statSync(folder) : { uid: 0, gid: 0 };
  if (owner.uid !== 0) return { uid: owner.uid, gid: owner.gid };
  const name = (await idOf('postgres', '-u')) === null ? 'nobody' : 'postgres';
  return { uid: (await idOf(name, '-u')) ?? 0, gid: (await idOf(name, '-g')) ?? 0 };
}

async function idOf(userName: string, kind: '-u' | '-g'): Promise<number | null> {
  try {
    return Number((await promisify(execFile)('id', [kind, userName])).stdout);
  } catch {
    return null;
  }
}

/** The folder itself, or the same one of the open place when a folder above it is closed to the server's user. */
function reachableFolder(folder: string, user: ServerUser | undefined): string {
  mkdirSync(dirname(folder), { recursive: true });
  if (!user || canEnter(dirname(folder), user)) return folder;
  return join(makeOpenFolder(), folder.replaceAll(/[^\w.]+/g, '-'));
}

function makeOpenFolder(): string {
  mkdirSync(openFolder, { recursive: true });
  chmodSync(openFolder, 0o755);
  return openFolder;
}

function canEnter(folder: string, user: ServerUser): boolean {
  const above = dirname(folder);
  if (above !== folder && !canEnter(above, user)) return false;
  const { uid, mode } = statSync(folder);
  return uid === user.uid || (mode & 0o001) !== 0;
}

function reachablePrograms(programs: PostgresPrograms, user: ServerUser | undefined): string {
  if (!user || canEnter(programs.folder, user)) return programs.folder;
  const copy = join(makeOpenFolder(), `postgresql-${programs.version}`);
  if (!existsSync(copy)) {
    // Complete or absent, also when two starts copy at once.
    const unfinished = `${copy}-${process.pid}`;
    cpSync(dirname(programs.folder), unfinished, { recursive: true, verbatimSymlinks: true });
    renameSync(unfinished, copy);
  }
  return join(copy, 'bin');
}

/**
 * None of those that the system itself gives away, to connections as well: whoever ends and starts again on this port
 * finds it free.
 */
export async function freePort(): Promise<string> {
  for (;;) {
    const port = randomInt(20_000, 32_768);
    const probe = createServer().listen(port, '127.0.0.1');
    try {
      await once(probe, 'listening');
    } catch (error) {
      if (['EADDRINUSE', 'EACCES'].includes((error as { code?: string }).code ?? '')) continue;
      throw error;
    }
    probe.close();
    await once(probe, 'close');
    return String(port);
  }
}
