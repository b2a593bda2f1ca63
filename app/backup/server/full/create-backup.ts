// Makes a backup of all companies: by PostgreSQL's own tools, or as JSON where they are missing. It goes to its file as a
// stream, packed and encrypted on the way, so that no plain text is left anywhere and large books need no memory.
import { createReadStream, createWriteStream } from 'node:fs';
import { stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { appVersion } from '../../../frame/server/branding.ts';
import { connectionSettings, query, readSnapshot, withOwnConnection } from '../../../frame/server/database.ts';
import { databaseAsJson } from '../books-file/whole-database.ts';
import { getInstallationTables } from '../tables/table-registry.ts';
import { writeWholeFile } from '../whole-file.ts';
import {
  type BackupMetadata,
  type BackupType,
  cleanupOldBackups,
  generateBackupFilename,
  metadataPath,
} from './backup-files.ts';
import {
  defaultFullBackupsDir,
  getCustomBackupDirs,
  isSameFolder,
  type ResolvedDir,
  resolveFullBackupsDir,
  resolveSecondaryFullBackupsDir,
} from './backup-folders.ts';
import { type EncryptionParameters, startEncryption } from './file-encryption.ts';
import { describeOrigin, withStoredOrigin } from './origin.ts';
import { findPostgresTools, missingTools, startTool } from './postgres-tools.ts';

export interface BackupOptions {
  type?: BackupType;
  /** In the name of a backup before an update. */
  version?: string | null;
  compress?: boolean;
  password?: string | null;
  /** Removes old backups afterwards. */
  cleanup?: boolean;
}

export interface MirrorResult {
  configured: boolean;
  ok: boolean;
  dir: string | null;
  error: string | null;
}

export interface CreatedBackup {
  success: true;
  backup_path: string;
  backup_size: number;
  encryption: EncryptionParameters | null;
  metadata: BackupMetadata;
  method: 'pg_dump' | 'json_fallback';
  used_fallback_dir: boolean;
  requested_dir: string | null;
  /** For people; null when nothing had to stand in for something else. */
  degraded_reason: string | null;
  secondary: MirrorResult;
}

/** Packing and unpacking wait for another thread at each chunk. */
export const chunkSize = 512 * 1024;

type Packing = Required<Pick<BackupOptions, 'compress' | 'password'>>;

const backupLock = 7_301_004;

export async function createBackup(options: BackupOptions = {}): Promise<CreatedBackup> {
  const folder = await resolveFullBackupsDir();
  const usual = defaultFullBackupsDir();
  try {
    return await createBackupIn(folder, options);
  } catch (error) {
    // As where the chosen folder can't be reached, one in the usual folder beats none.
    const isFull = (error as NodeJS.ErrnoException).code === 'ENOSPC';
    if (!isFull || resolve(folder.dir) === resolve(usual)) throw error;
    return createBackupIn({ dir: usual, requested: folder.dir }, options);
  } finally {
    // Also after a failure: what is too old may be what fills the disk.
    if (options.cleanup) await cleanupOldBackups();
  }
}

/** One at a time, whoever asks for it. */
async function createBackupIn({ dir, requested }: ResolvedDir, options: BackupOptions): Promise<CreatedBackup> {
  const { type = 'manual', version = null, compress = true, password = null } = options;
  const reasons = requested ? [`The folder ${requested} could not be used, so the backup was saved in ${dir}.`] : [];
  const wanted = join(dir, generateBackupFilename(type, version));
  const { path, metadata, method } = await withOwnConnection(async (client) => {
    await client.query('SELECT pg_advisory_lock($1)', [backupLock]);
    try {
      return { ...(await dumpDatabase(wanted, { compress, password })), method: 'pg_dump' as const };
    } catch (error) {
      console.warn('The backup is made as JSON:', (error as Error).message);
      reasons.push(`The backup was saved in a simpler form (JSON). ${(error as Error).message}`);
      return { ...(await exportDatabase(wanted, { compress, password })), method: 'json_fallback' as const };
    }
  });
  const secondary = await mirrorBackupToSecondary(path, metadata.encrypted);
  return {
    success: true,
    backup_path: path,
    backup_size: metadata.backup_size,
    encryption: metadata.encryption,
    metadata,
    method,
    used_fallback_dir: requested !== null,
    requested_dir: requested,
    degraded_reason: reasons.join(' ') || null,
    secondary,
  };
}

interface WrittenBackup {
  path: string;
  metadata: BackupMetadata;
}

async function dumpDatabase(wanted: string, packing: Packing): Promise<WrittenBackup> {
  const tools = await findPostgresTools();
  if (!tools) throw new Error(missingTools);
  const kept = getInstallationTables().flatMap((table) => [table, `${table}_id_seq`]);
  const options = ['--format=custom', '--schema=public', ...kept.map((name) => `--exclude-table=${name}`)];
  return withStoredOrigin(() =>
    writeBackup(`${wanted}.backup`, packing, async (send) => {
      const { child, ended } = await startTool(tools, 'pg_dump', ['--no-password', ...options]);
      try {
        // What it had written before it failed would be no backup.
        await Promise.all([send(child.stdout!), ended]);
      } finally {
        child.kill();
      }
    }),
  );
}

async function exportDatabase(wanted: string, packing: Packing): Promise<WrittenBackup> {
  const origin = { ...(await describeOrigin()), app_version: appVersion, export_date: new Date().toISOString() };
  return writeBackup(`${wanted}.json`, packing, (send) =>
    readSnapshot((client) => send(Readable.from(databaseAsJson(client, origin), { highWaterMark: 2 }))),
  );
}

/** Packs, encrypts and stores what `fill` sends. */
async function writeBackup(
  wanted: string,
  { compress, password }: Packing,
  fill: (send: (content: Readable) => Promise<void>) => Promise<void>,
): Promise<WrittenBackup> {
  let metadata: BackupMetadata;
  // The long text of the JSON form takes several times as long at the highest level.
  const level = wanted.endsWith('.json') ? 2 : 9;
  const name = `${wanted}${compress ? '.gz' : ''}${password ? '.enc' : ''}`;
  const path = await writeWholeFile(name, async (draft, path) => {
    const encryption = password ? await startEncryption(password) : null;
    await fill(async (content) => {
      const steps = [...(compress ? [createGzip({ level, chunkSize })] : []), ...(encryption?.steps ?? [])];
      await pipeline([content, ...steps, createWriteStream(draft, { mode: 0o600, flush: true })]);
    });
    metadata = {
      ...(await getBackupMetadata()),
      backup_file: basename(path),
      backup_size: (await stat(draft)).size,
      encrypted: encryption !== null,
      encryption: encryption?.parameters() ?? null,
    };
    // First, so that no backup is ever listed without it.
    await writeFile(metadataPath(path), JSON.stringify(metadata, null, 2), { flush: true });
  });
  return { path, metadata: metadata! };
}

type Counts = Pick<BackupMetadata, 'company_count' | 'user_count' | 'transaction_count' | 'error'>;

async function getBackupMetadata() {
  const counts = await query<Counts>(
    `SELECT (SELECT count(*) FROM companies) AS company_count, (SELECT count(*) FROM users) AS user_count,
       (SELECT count(*) FROM transactions) AS transaction_count`,
  ).then(
    ({ rows }) => rows[0]!,
    (error: Error): Counts => ({ error: error.message }),
  );
  const { database = '' } = await connectionSettings();
  return { app_version: appVersion, backup_date: new Date().toISOString(), database_name: database, ...counts };
}

/** Copies the backup to the second folder, if there is one. Never fails the backup itself. */
export async function mirrorBackupToSecondary(backupPath: string, isEncrypted: boolean): Promise<MirrorResult> {
  const { fullDirSecondary: chosen } = await getCustomBackupDirs();
  if (!chosen) return { configured: false, ok: true, dir: null, error: null };
  const failed = (error: string): MirrorResult => {
    console.warn(`⚠️ The second copy of this backup is missing, the backup itself is fine: ${error}`);
    return { configured: true, ok: false, dir: chosen, error };
  };
  const dir = await resolveSecondaryFullBackupsDir();
  if (!dir) return failed(`Second backup folder "${chosen}" is not reachable right now`);
  if (await isSameFolder(dir, dirname(backupPath)))
    return failed('Second backup folder is the same as the folder the backup was saved to');
  try {
    await writeWholeFile(join(dir, basename(backupPath)), async (draft, path) => {
      const copy = (from: string, to: string) =>
        pipeline(createReadStream(from), createWriteStream(to, { mode: 0o600, flush: true }));
      await copy(backupPath, draft);
      await copy(metadataPath(backupPath), metadataPath(path)).catch((error) => {
        if (isEncrypted) throw error;
      });
    });
    return { configured: true, ok: true, dir, error: null };
  } catch (error) {
    return failed((error as Error).message);
  }
}
