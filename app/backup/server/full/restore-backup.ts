// Puts a backup in place of the data of all companies. Users, their passwords and their sessions stay as they are. It is
// one transaction, so whatever ends it leaves the books as they were.
import { createReadStream, createWriteStream } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { database, withOwnConnection } from '../../../frame/server/database.ts';
import { workAlone } from '../../../frame/server/pause.ts';
import { makePrivateFolder } from '../../../frame/server/private-folders.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readCatalog } from '../tables/catalog.ts';
import { nameFullDisk } from '../whole-file.ts';
import { type BackupMetadata, findBackup, type ListedBackup } from './backup-files.ts';
import { chunkSize, createBackup } from './create-backup.ts';
import { decryptBackup } from './file-encryption.ts';
import { readArchiveOrigin, readJsonOrigin } from './origin.ts';
import { findPostgresTools, missingTools } from './postgres-tools.ts';
import { removeReplacedTables } from './replaced-tables.ts';
import { restoreArchive } from './restore-archive.ts';
import { restoreJsonFallback } from './restore-json.ts';
import { planSettling } from './settling.ts';

export interface RestoreOptions {
  backupPath: string;
  password: string | null;
  /** Saves the present data first; without that backup nothing is restored. */
  createSafetyBackup: boolean;
  /** Who restores, and so takes over what nobody here has made. */
  administratorId: number;
}

export interface RestoreResult {
  backup_restored: string;
  metadata: BackupMetadata | null;
  safety_backup: string | null;
  /** Users of the backup who are nobody in this installation. */
  unknown_users: string[];
  /** Tables that this version doesn't have, and whose rows are missing now. */
  unknown_tables: string[];
}

const restoreLock = 7_301_005;

export async function restoreBackup(options: RestoreOptions): Promise<RestoreResult> {
  const backup = await findBackup(options.backupPath);
  if (backup.size === 0) throw badRequest('Backup file is empty (0 bytes)');
  return withOwnConnection(async (client) => {
    const { rows } = await client.query('SELECT pg_try_advisory_lock($1) AS is_free', [restoreLock]);
    if (!rows[0].is_free) throw new Refusal(409, 'Another backup is being restored at the moment.');
    const folder = await makePrivateFolder();
    try {
      return await restoreFrom(backup, folder, options);
    } catch (error) {
      throw nameMissingRoom(nameFullDisk(error as Error, folder));
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  });
}

/** The database itself only says "out of shared memory". Some providers leave it less room than PostgreSQL usually has. */
function nameMissingRoom(error: Error): Error {
  if (error.message.includes('out of shared memory'))
    error.message =
      'PostgreSQL has no room to replace so many tables at once, so nothing was changed. Set max_locks_per_transaction to ' +
      '256 in its settings, restart it and restore again.';
  return error;
}

async function restoreFrom(
  backup: ListedBackup,
  folder: string,
  { password, createSafetyBackup, administratorId }: RestoreOptions,
): Promise<RestoreResult> {
  const path = await unpack(backup, folder, password);
  const isArchive = (await readBeginning(path)).toString('latin1') === 'PGDMP';
  const tools = isArchive ? await findPostgresTools() : null;
  if (isArchive && !tools) throw new Refusal(409, missingTools);
  const origin = tools ? await readArchiveOrigin(tools, path) : await readJsonOrigin(path);
  // Whatever the backup itself is refused for comes before the long work.
  await planSettling(await readCatalog(database), origin, administratorId);
  return workAlone(async () => {
    // What others save while it is made would be in neither backup.
    const safety = createSafetyBackup ? await createBackup({ type: 'manual' }) : null;
    const catalog = await readCatalog(database);
    const { sql, strangers } = await planSettling(catalog, origin, administratorId);
    let unknown_tables: string[] = [];
    await removeReplacedTables();
    if (tools) await restoreArchive(tools, path, folder, catalog, sql);
    else unknown_tables = await restoreJsonFallback(path, catalog, sql);
    // The backup is in place whatever becomes of this.
    await tidyUp().catch((error) => console.error('After a restore:', (error as Error).message));
    return {
      backup_restored: backup.path,
      metadata: backup.metadata,
      safety_backup: safety?.backup_path ?? null,
      unknown_users: strangers,
      unknown_tables,
    };
  });
}

async function tidyUp(): Promise<void> {
  await removeReplacedTables();
  await database.query('ANALYZE');
}

/** The content decides what has to be undone, whatever the file is called. Answers the path of the plain backup. */
async function unpack(backup: ListedBackup, folder: string, password: string | null): Promise<string> {
  let { path } = backup;
  if (isEncrypted(backup)) {
    const decrypted = join(folder, 'decrypted');
    await decryptBackup(path, decrypted, password, backup.metadata?.encryption ?? null);
    path = decrypted;
  }
  if (!(await readBeginning(path)).subarray(0, 2).equals(Buffer.from([0x1f, 0x8b]))) return path;
  const unpacked = join(folder, 'unpacked');
  try {
    await pipeline(createReadStream(path), createGunzip({ chunkSize }), createWriteStream(unpacked, { mode: 0o600 }));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).syscall) throw error;
    throw badRequest('The backup file is damaged or incomplete.');
  }
  return unpacked;
}

export const isEncrypted = ({ filename, metadata }: ListedBackup) => metadata?.encrypted ?? filename.endsWith('.enc');

async function readBeginning(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(5), 0, 5, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/** What can be said of a backup without reading it. */
export async function validateBackup(backupPath: string) {
  const backup = await findBackup(backupPath);
  const { path, size, metadata, filename } = backup;
  return { valid: true, path, size, encrypted: isEncrypted(backup), compressed: /\.gz(\.|$)/.test(filename), metadata };
}
