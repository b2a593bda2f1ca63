// The programs by which PostgreSQL writes its data into a file and reads them again. They come with an installed server
// or client, but not with the one that `npm install` brings.
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { globSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { connectionSettings, query } from '../../../frame/server/database.ts';

type Tool = 'pg_dump' | 'pg_restore' | 'psql';

/** What the user has to do where they are missing. */
export const missingTools =
  'The backup programs of PostgreSQL (pg_dump, pg_restore, psql) were not found in a version that fits the database. ' +
  'Install the PostgreSQL client tools on this computer.';

/** Where packages and installers put the programs without adding them to the path. */
const usualFolders = [
  '/usr/lib/postgresql/*/bin',
  '/usr/pgsql-*/bin',
  '/opt/homebrew/opt/{postgresql,libpq}*/bin',
  '/usr/local/opt/{postgresql,libpq}*/bin',
  '/Library/PostgreSQL/*/bin',
  'C:/Program Files/PostgreSQL/*/bin',
  'C:/Program Files (x86)/PostgreSQL/*/bin',
];

/** The folder with the newest of them, or null where there are none or the server is newer: they refuse it then. */
export async function findPostgresTools(): Promise<string | null> {
  const extension = process.platform === 'win32' ? '.exe' : '';
  const onPath = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  const places = process.env.POSTGRES_TOOLS ? [process.env.POSTGRES_TOOLS] : [...onPath, ...usualFolders];
  const folders = new Set(globSync(places.map((place) => join(place, `pg_restore${extension}`))).map(dirname));
  const versions = await Promise.all(
    [...folders].map(async (folder) => ({ folder, version: await versionOf(folder) })),
  );
  const { rows } = await query<{ version: number }>(
    "SELECT current_setting('server_version_num')::integer / 10000 AS version",
  );
  const fitting = versions.filter(({ version }) => version >= rows[0]!.version);
  return fitting.sort((left, right) => right.version - left.version)[0]?.folder ?? null;
}

/** 0 where one of them is missing. */
async function versionOf(folder: string): Promise<number> {
  const tools: Tool[] = ['pg_dump', 'pg_restore', 'psql'];
  const answers = tools.map((tool) => promisify(execFile)(join(folder, tool), ['--version']));
  const versions = await Promise.all(answers).catch(() => []);
  return Math.min(...versions.map(({ stdout }) => Number(/\) (\d+)/.exec(stdout)?.[1] ?? 0)), versions.length && 99);
}

export interface RunningTool {
  child: ChildProcess;
  /** Rejects with the tool's own words when it has failed. */
  ended: Promise<void>;
}

/** The password goes by the environment: everybody on the computer can read a command line. */
export async function startTool(folder: string, tool: Tool, options: readonly string[]): Promise<RunningTool> {
  const { host, port, user, password, database } = await connectionSettings();
  const child = spawn(join(folder, tool), options, {
    env: {
      ...process.env,
      PGHOST: host,
      PGPORT: String(port),
      PGUSER: user,
      PGDATABASE: database,
      ...(typeof password === 'string' && { PGPASSWORD: password }),
    },
    windowsHide: true,
  });
  let complaint = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    complaint = (complaint + text).slice(0, 2000);
  });
  const ended = new Promise<void>((resolve, reject) => {
    child.once('error', reject);
    child.once('close', (code) => {
      if (code === 0) resolve();
      else reject(new Error(`${tool} failed: ${complaint.trim() || `it ended with ${code}`}`));
    });
  });
  ended.catch(() => {});
  return { child, ended };
}
