// Backups of the whole database, for the primary administrator, and the one that the desktop program asks for before an
// update.
import { statfs } from 'node:fs/promises';
import { basename } from 'node:path';
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { plainAddress } from '../../../frame/server/addresses.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, forbidden, Refusal } from '../../../frame/server/refusal.ts';
import type { Call, Route } from '../../../frame/server/routes.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import { getDefaultCompanyBackupsBase } from '../company/company-folders.ts';
import { type BackupType, deleteBackup, findNewestBackup, listBackups } from './backup-files.ts';
import {
  type BackupDirs,
  defaultFullBackupsDir,
  getCustomBackupDirs,
  isSameFolder,
  resolveFullBackupsDir,
  setCustomBackupDirs,
  validateBackupDir,
} from './backup-folders.ts';
import { createBackup } from './create-backup.ts';
import { createRecordedBackup, readBackupLog, readBackupStatus, writeLog } from './outcomes.ts';
import { restoreBackup, validateBackup } from './restore-backup.ts';
import { getSchedulerStatus, megabytes, triggerManualBackup } from './schedule.ts';

const dayMs = 24 * 60 * 60 * 1000;
/**
 * The age in readHealth is rounded down to whole days and must exceed this, so 3 days and 20 hours
 * still counts as 3 and passes, while 4 full days is an error.
 */
const staleAfterDays = 3;
const reminderAfterDays = 7;

/**
 * Where a route has no `failure` sentence, its handler turns errors into answers itself: through
 * explain, with a Refusal of its own, or, for the reminder, by answering false.
 */
export const backupRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/backups',
    access: 'installationAdmin',
    failure: 'Failed to list backups',
    handle: async () => {
      const backups = (await listBackups()).map((backup) => ({ ...backup, size_mb: megabytes(backup.size) }));
      return { success: true, count: backups.length, backups };
    },
  },
  {
    method: 'POST',
    path: '/api/internal/pre-update-backup',
    access: 'public',
    handle: async (call) => {
      // The route is public, so this check stands in for a sign-in and has to come before any work
      // is done.
      if (!isOwnProgram(call)) throw forbidden('Internal endpoint - localhost only');
      // A version that can't go into a file name becomes null instead of an error, so the update
      // still gets its backup.
      const version = readVersion(fieldsOf(call.body).version);
      // No `cleanup` is passed, so createBackup removes no old backups on this path.
      const backup = await explain('Failed to create pre-update backup', () =>
        createBackup({ type: 'pre_update', version }),
      );
      return {
        success: true,
        message: 'Pre-update backup created successfully',
        filename: basename(backup.backup_path),
        size_mb: megabytes(backup.backup_size),
      };
    },
  },
  {
    method: 'POST',
    path: '/api/backups/create',
    access: 'installationAdmin',
    handle: async (call) => {
      const { type: wanted, version, compress, password } = fieldsOf(call.body);
      // Any other value, or none, means a manual backup: 'weekly' becomes 'manual' and isn't
      // refused.
      const type: BackupType = wanted === 'daily' || wanted === 'pre_update' ? wanted : 'manual';
      // Packing is turned off by a literal false alone; a missing value or the text 'false' leaves
      // it on. A backup before an update doesn't trigger the removal of old ones.
      const options = {
        type,
        version: readVersion(version),
        compress: compress !== false,
        password: readPassword(password),
        cleanup: type !== 'pre_update',
      };
      // Only a manual backup goes through triggerManualBackup; the other two types are recorded
      // under their own name, such as "daily backup". If either way fails, describeDisk adds the
      // folder and its free space to the answer, since a full disk is a likely reason.
      const backup = await explain(
        'Failed to create backup',
        () => (type === 'manual' ? triggerManualBackup(options) : createRecordedBackup(`${type} backup`, options)),
        describeDisk,
      );
      // `encryption` holds the parameters or null, so `encrypted` in the answer is an object or
      // null and not a boolean.
      const { backup_path: path, backup_size: size, encryption, metadata } = backup;
      return {
        success: true,
        message: 'Backup created successfully',
        backup: { path, size, size_mb: megabytes(size), encrypted: encryption, metadata },
        used_fallback_dir: backup.used_fallback_dir,
        requested_dir: backup.requested_dir,
        used_json_fallback: backup.method === 'json_fallback',
        degraded_reason: backup.degraded_reason,
      };
    },
  },
  {
    method: 'GET',
    path: '/api/backups/health',
    access: 'installationAdmin',
    failure: 'Failed to check backup health',
    handle: readHealth,
  },
  {
    method: 'POST',
    path: '/api/backups/restore',
    access: 'installationAdmin',
    handle: async (call) => {
      const { backupPath, password, createSafetyBackup } = fieldsOf(call.body);
      // The safety backup is skipped only for a literal false, so a caller who forgets the field
      // still gets one. Path and password are checked here, outside explain, and keep their own
      // messages.
      const options = {
        backupPath: readPath(backupPath),
        password: readPassword(password),
        createSafetyBackup: createSafetyBackup !== false,
        administratorId: call.user.id,
      };
      // The restored file is taken out of the result so that it is answered once, as
      // `restored_from`. What remains is spread last, so a field of the same name in it would win
      // over those written here.
      const { backup_restored, ...result } = await explain('Failed to restore backup', () => restoreBackup(options));
      // This is reached only after a successful restore, because explain throws otherwise.
      await writeLog(`${call.user.username} restored ${backup_restored}`, 'SUCCESS');
      return { success: true, message: 'Database restored successfully', restored_from: backup_restored, ...result };
    },
  },
  {
    method: 'GET',
    path: '/api/backups/scheduler/status',
    access: 'installationAdmin',
    failure: 'Failed to get scheduler status',
    handle: async () => ({ success: true, scheduler: await getSchedulerStatus() }),
  },
  {
    method: 'GET',
    path: '/api/backups/log',
    access: 'installationAdmin',
    failure: 'Failed to read backup log',
    handle: async (call) => {
      // A missing or unreadable number gives NaN, and NaN > 0 is false, so it ends up as undefined
      // just like 0 or -5. The text '20abc' is read as 20.
      const lines = Number.parseInt(call.query.lines ?? '', 10);
      return { success: true, log: await readBackupLog(lines > 0 ? lines : undefined) };
    },
  },
  {
    method: 'POST',
    path: '/api/backups/validate',
    access: 'installationAdmin',
    handle: async (call) => {
      const path = readPath(fieldsOf(call.body).backupPath);
      return { success: true, validation: await explain('Failed to validate backup', () => validateBackup(path)) };
    },
  },
  {
    method: 'DELETE',
    path: '/api/backups/:filename',
    access: 'installationAdmin',
    handle: async (call) => {
      // A Refusal, such as the 404 for an unknown name, passes through with its own status;
      // anything else becomes a 500 with the reason in its sentence.
      const filename = await deleteBackup(call.params.filename!).catch((error) => {
        throw error instanceof Refusal ? error : new Refusal(500, `Failed to delete backup: ${error.message}`);
      });
      return { message: 'Backup deleted successfully', filename, deleted: new Date().toISOString() };
    },
  },
  {
    method: 'GET',
    path: '/api/backup-settings',
    access: 'installationAdmin',
    failure: 'Failed to get backup settings',
    handle: async () => ({
      success: true,
      ...(await savedFolders()),
      default_full_backup_dir: defaultFullBackupsDir(),
      default_company_backup_dir: getDefaultCompanyBackupsBase(),
    }),
  },
  {
    method: 'POST',
    path: '/api/backup-settings',
    access: 'installationAdmin',
    failure: 'Failed to save backup settings',
    handle: async (call) => {
      // readFolders throws before anything is stored, so one bad folder leaves all the old choices
      // in place. A field left out counts as null and clears that choice. The folders are then
      // read again, so the answer shows what is in effect now.
      await setCustomBackupDirs(await readFolders(fieldsOf(call.body)));
      return { success: true, message: 'Backup locations saved', ...(await savedFolders()) };
    },
  },
  {
    method: 'GET',
    path: '/api/backup-reminder',
    access: 'signedIn',
    // A reminder isn't worth an error, so a failed lookup simply shows none.
    handle: async (call) => ({ show: await shouldRemind(call.localUserId).catch(() => false) }),
  },
];

/**
 * A program on this computer. Behind a proxy everybody's connection comes from here, and a page in a browser may send
 * requests here too: neither asks without one of these headers.
 */
function isOwnProgram({ raw, headers }: Call): boolean {
  const address = plainAddress(raw.socket.remoteAddress ?? '');
  // Node gives the names of incoming headers in lower case, so they have to be written that way
  // here.
  const passedOn = ['forwarded', 'via', 'x-forwarded-for', 'x-forwarded-host', 'x-forwarded-proto', 'x-real-ip'];
  // The mere presence of a header is enough, whatever its value. Browsers add `origin` to POST
  // requests and `sec-fetch-site` to requests they make, which tells a page from a program.
  const isDirect = ![...passedOn, 'origin', 'sec-fetch-site'].some((name) => headers[name] !== undefined);
  return (address === '127.0.0.1' || address === '::1') && isDirect;
}

/** For the name of a file. */
function readVersion(value: unknown): string | null {
  // At most 40 characters, the first a letter or digit, and no slash at all: '1.4.0-beta' passes,
  // while '../2' fails at its first character and gives null.
  return typeof value === 'string' && /^[a-z0-9][a-z0-9.-]{0,39}$/i.test(value) ? value : null;
}

/**
 * Null means no encryption. A value of another type, such as a number, is refused and not dropped,
 * or the caller would get an unencrypted backup while believing it had a password.
 */
function readPassword(value: unknown): string | null {
  if (typeof value === 'string') return value || null;
  if (value === undefined || value === null) return null;
  throw badRequest('The password must be a text');
}

function readPath(value: unknown): string {
  if (typeof value !== 'string' || !value) throw badRequest('Backup path is required');
  return value;
}

/** Files and folders fail in ways that only whoever reads the reason can help. */
async function explain<Result>(
  sentence: string,
  work: () => Promise<Result>,
  describe: () => Promise<object> = async () => ({}),
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    // A Refusal keeps its status and flags and isn't logged; any other error is written to the
    // console and becomes a 500. In both cases `sentence` becomes the message and the original
    // reason moves to `details`.
    const isRefused = error instanceof Refusal;
    if (!isRefused) console.error(`${sentence}:`, error);
    const flags = isRefused ? error.flags : {};
    const details = (error as Error).message;
    throw new Refusal(isRefused ? error.status : 500, sentence, { ...flags, details, ...(await describe()) });
  }
}

async function describeDisk() {
  const { dir } = await resolveFullBackupsDir();
  // Where the disk can't be asked, the answer carries null for the free space, and the report of
  // the real failure still goes out.
  const space = await statfs(dir).catch(() => null);
  // Available blocks times block size gives bytes: 262144 blocks of 4096 bytes are 1024 MB. A full
  // disk gives 0, which differs from the null for unknown.
  return {
    backup_directory: dir,
    free_space_mb: space && Math.round((space.bavail * space.bsize) / 1024 / 1024),
  };
}

/** A missing second copy, or a backup in a simpler form, still leaves a good one. */
async function readHealth() {
  // Before the first outcome is recorded there is no status, and the empty object lets the three
  // fields below fall back to null.
  const status = (await readBackupStatus()) ?? {};
  const { last_failure = null, last_mirror_failure = null, last_degraded = null } = status;
  // A backup found on the disk counts before the recorded moment of the last success, which is
  // used only when no file is found. With neither, the age stays null.
  const newestAt = (await findNewestBackup())?.created.toISOString() ?? status.last_success_at ?? null;
  const age = newestAt === null ? null : Math.floor((Date.now() - Date.parse(newestAt)) / dayMs);
  // No known backup is as bad as a stale one. A recorded failure is an error even when the newest
  // backup is from today.
  const isError = last_failure !== null || age === null || age > staleAfterDays;
  const isWarning = last_mirror_failure !== null || last_degraded !== null;
  return {
    success: true,
    healthy: !isError && !isWarning,
    severity: isError ? 'error' : isWarning ? 'warning' : 'ok',
    last_failure,
    mirror_failure: last_mirror_failure,
    degraded: last_degraded,
    newest_backup_at: newestAt,
    days_since_backup: age,
    backup_directory: (await resolveFullBackupsDir()).dir,
    secondary_directory: (await getCustomBackupDirs()).fullDirSecondary,
  };
}

/**
 * The chosen folders may be null, and a chosen one may be out of reach, so the folder that backups
 * really go to is given separately.
 */
async function savedFolders() {
  const { fullDir, companyDir, fullDirSecondary } = await getCustomBackupDirs();
  return {
    full_backup_dir: fullDir,
    full_backup_dir_secondary: fullDirSecondary,
    company_backup_dir: companyDir,
    effective_full_backup_dir: (await resolveFullBackupsDir()).dir,
  };
}

/** Each chosen folder is tried before any of them is saved. */
async function readFolders(fields: Record<string, unknown>): Promise<BackupDirs> {
  // A blank or missing field becomes null and skips the check. Otherwise validateBackupDir gives a
  // problem as text, which is put behind the label of its field.
  const read = async (field: string, label: string) => {
    const dir = textOrNull(fields[field])?.trim() || null;
    const problem = dir && (await validateBackupDir(dir));
    if (problem) throw badRequest(`${label}: ${problem}`);
    return dir;
  };
  // The fields are read one after the other, so with several bad folders the first in this order
  // is the one reported.
  const fullDir = await read('full_backup_dir', 'Full database backup folder');
  const companyDir = await read('company_backup_dir', 'Company backup folder');
  const fullDirSecondary = await read('full_backup_dir_secondary', 'Second backup folder');
  // Without a chosen primary folder, the second one is compared with the usual folder, since that
  // is where the backups would go.
  if (fullDirSecondary && (await isSameFolder(fullDirSecondary, fullDir ?? defaultFullBackupsDir())))
    throw badRequest('Second backup folder must be different from the primary full-database backup folder.');
  return { fullDir, companyDir, fullDirSecondary };
}

/** Backups on the disk of the books don't survive it, which a user hears once, some days after they have begun. */
async function shouldRemind(userId: number | null): Promise<boolean> {
  const { fullDir, companyDir } = await getCustomBackupDirs();
  // Choosing either folder ends the reminder, including one for company backups alone. These cases
  // are settled without asking the users table.
  if (isDemoMode() || userId === null || fullDir || companyDir) return false;
  // A user without a settings row has NULL here after the LEFT JOIN, and IS NOT TRUE accepts that
  // as not dismissed. No columns are selected because only the number of rows matters.
  const { rowCount } = await query(
    `SELECT FROM users LEFT JOIN user_app_settings settings ON settings.user_id = users.id
     WHERE users.id = $1 AND users.created_at < now() - make_interval(days => $2)
       AND backup_reminder_dismissed IS NOT TRUE`,
    [userId, reminderAfterDays],
  );
  return rowCount > 0;
}
