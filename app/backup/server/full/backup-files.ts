// The backups of the whole database that lie on this computer: what their names say, what is known of each, which of them
// are too old.
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { appVersion } from '../../../frame/server/branding.ts';
import { query } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import {
  defaultFullBackupsDir,
  legacyBackupsDir,
  resolveFullBackupsDir,
  resolveSecondaryFullBackupsDir,
} from './backup-folders.ts';
import type { EncryptionParameters } from './file-encryption.ts';

export type BackupType = 'daily' | 'manual' | 'pre_update';

/** What a file of the same name with `.meta.json` at its end says of a backup. */
export interface BackupMetadata {
  app_version: string;
  backup_date: string;
  database_name: string;
  company_count?: number;
  user_count?: number;
  transaction_count?: number;
  /** Why the numbers are missing. */
  error?: string;
  backup_file: string;
  backup_size: number;
  encrypted: boolean;
  encryption: EncryptionParameters | null;
}

export interface ListedBackup {
  filename: string;
  path: string;
  /** In bytes. */
  size: number;
  created: Date;
  /** When the file came into its folder: a copy may be younger than the backup. */
  stored: Date;
  metadata: BackupMetadata | null;
  location: 'primary' | 'default' | 'legacy-app' | 'secondary';
}

const RETENTION_DAYS = 30;
/** For a second folder that doesn't answer: whoever wants to see the others shouldn't wait for it. */
const patienceMs = 1000;
/** Stay however old they are: after a long holiday, or when the clock was wrong, there would be no others. */
const keptCount = 3;
const dayMs = 24 * 60 * 60 * 1000;

const backupName = /(\.backup|^corvanta_(daily|manual|pre_update)_.*(?<!\.meta)\.json)(\.gz)?(\.enc)?$/;
/** Those made before an update are kept for good. */
const passingName = /^corvanta_(daily|manual)_.*(?<!\.meta)\.(backup|json)(\.gz)?(\.enc)?$/;

export const metadataPath = (backupPath: string) => `${backupPath}.meta.json`;

/** Without its ending, which says how it was made. */
export function generateBackupFilename(type: BackupType, version: string | null): string {
  const moment = new Date().toISOString().slice(0, 19).replaceAll(':', '-');
  const kind = type === 'pre_update' ? `pre_update_v${version ?? appVersion}` : type;
  return `corvanta_${kind}_${moment}`;
}

/** Of every folder that may hold any, the newest first. A backup that lies in several is listed once. */
export async function listBackups(): Promise<ListedBackup[]> {
  try {
    const byName = new Map<string, ListedBackup>();
    for (const backup of await scanKnownFolders(await resolveSecondaryFullBackupsDir(patienceMs)))
      if (!byName.has(backup.filename)) byName.set(backup.filename, backup);
    return [...byName.values()].sort(
      (left, right) =>
        right.created.getTime() - left.created.getTime() || right.stored.getTime() - left.stored.getTime(),
    );
  } catch (error) {
    console.error('Error listing backups:', error);
    return [];
  }
}

/** The second folder comes last: its copies count on the day on which the first disk is broken. */
async function scanKnownFolders(second: string | null): Promise<ListedBackup[]> {
  const { dir } = await resolveFullBackupsDir();
  const places = [
    { dir, location: 'primary' as const },
    { dir: defaultFullBackupsDir(), location: 'default' as const },
    { dir: legacyBackupsDir(), location: 'legacy-app' as const },
    { dir: second, location: 'secondary' as const },
  ];
  const found: ListedBackup[] = [];
  const seen = new Set<string>();
  for (const place of places) {
    if (!place.dir || seen.has(resolve(place.dir))) continue;
    seen.add(resolve(place.dir));
    found.push(...(await scanBackupDirectory(place.dir, place.location)));
  }
  return found;
}

/** Those of the future come from a clock that was wrong, and say nothing about today. */
export async function findNewestBackup(): Promise<ListedBackup | undefined> {
  const backups = await listBackups();
  return backups.find(({ created }) => created.getTime() <= Date.now());
}

/** The backup at this path. Only those in the known folders are taken: a file of another origin could hold any SQL. */
export async function findBackup(path: string): Promise<ListedBackup> {
  const backups = await scanKnownFolders(await resolveSecondaryFullBackupsDir());
  const found = backups.find((backup) => resolve(backup.path) === resolve(path));
  if (!found) throw notFound(`Backup file not found: ${path}`);
  return found;
}

async function scanBackupDirectory(dir: string, location: ListedBackup['location']): Promise<ListedBackup[]> {
  const names = await readdir(dir).catch(() => []);
  const backups = names
    .filter((name) => backupName.test(name))
    .map(async (filename) => {
      const path = join(dir, filename);
      const { size, mtime: stored } = await stat(path);
      const created = readMoment(filename) ?? stored;
      return { filename, path, size, created, stored, metadata: await readMetadata(path), location };
    });
  // What was deleted meanwhile is no backup any more.
  return (await Promise.allSettled(backups)).flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []));
}

/** What `generateBackupFilename` has written into the name. */
function readMoment(filename: string): Date | null {
  const [, day, time] = /_(\d{4}-\d\d-\d\d)T(\d\d-\d\d-\d\d)\b/.exec(filename) ?? [];
  const moment = new Date(`${day}T${time?.replaceAll('-', ':')}Z`);
  return Number.isNaN(moment.getTime()) ? null : moment;
}

async function readMetadata(backupPath: string): Promise<BackupMetadata | null> {
  try {
    return JSON.parse(await readFile(metadataPath(backupPath), 'utf8'));
  } catch {
    return null;
  }
}

/**
 * Removes what is older, also from the second folder. Never fails the backup that was just made. Backups from before the
 * first user came from another computer and stay: they may be all that is left of its books.
 */
export async function cleanupOldBackups(retentionDays = RETENTION_DAYS): Promise<void> {
  const { dir } = await resolveFullBackupsDir();
  const second = await resolveSecondaryFullBackupsDir();
  const { rows } = await query<{ begin: Date | null }>('SELECT min(created_at) AS begin FROM users');
  const begin = rows[0]!.begin ?? new Date();
  const folders = new Set([dir, second].filter((folder) => folder !== null).map((folder) => resolve(folder)));
  for (const folder of folders) {
    try {
      const passing = (await scanBackupDirectory(folder, 'primary')).filter(
        ({ filename, created }) => passingName.test(filename) && created >= begin,
      );
      passing.sort((left, right) => right.stored.getTime() - left.stored.getTime());
      for (const { path, filename, stored } of passing.slice(keptCount)) {
        if (stored.getTime() >= Date.now() - retentionDays * dayMs) continue;
        await removeBackup(path);
        console.log(`Old backup deleted: ${filename}`);
      }
    } catch (error) {
      console.error(`Error cleaning up old backups in ${folder}:`, (error as Error).message);
    }
  }
}

/** With what is known of it. */
export async function removeBackup(path: string): Promise<void> {
  await rm(path);
  await rm(metadataPath(path), { force: true });
}

/** With its copy. Looks only in the folders of backups, whatever path the name pretends to have. */
export async function deleteBackup(name: string): Promise<string> {
  const filename = basename(name.replaceAll('\\', '/'));
  const own = (await scanKnownFolders(await resolveSecondaryFullBackupsDir())).filter(
    (backup) => backup.filename === filename && backup.location !== 'legacy-app',
  );
  if (own.length === 0) throw notFound('Backup file not found');
  for (const { path } of own) await removeBackup(path);
  return filename;
}
