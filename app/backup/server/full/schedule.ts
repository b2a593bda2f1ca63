// The backup of every night. It is due once nothing was saved since the last 02:00, so a computer that slept through the
// night makes it up, and one that failed is tried again an hour later.
import type { Job } from '../../../frame/server/jobs.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import { findNewestBackup, listBackups } from './backup-files.ts';
import { isInstalledCopy, resolveFullBackupsDir } from './backup-folders.ts';
import type { BackupOptions, CreatedBackup } from './create-backup.ts';
import { createRecordedBackup, notifyBackupFailure, readBackupStatus, writeLog } from './outcomes.ts';

/**
 * Has to stay below 10, because `getSchedulerStatus` puts a 0 before it.
 */
const BACKUP_HOUR = 2;
const hourMs = 60 * 60 * 1000;

let isBackupInProgress = false;

export const backupJob: Job = {
  name: 'Nightly backup',
  schedule: '0 * * * *',
  // Runs at every full hour and mostly finds nothing to do. At 03:00 a backup from 02:05 is
  // enough, while one from 01:30 makes a new one due. After a failure the newest is still too old,
  // so the next hour tries again.
  run: async () => {
    if (isDemoMode() || process.env.NIGHTLY_BACKUPS === 'off') return;
    const newest = await findNewestBackup();
    if (!newest || newest.created < lastBackupTime(new Date())) await performDailyBackup();
  },
};

/** The last 02:00 of this computer's clock. */
export function lastBackupTime(now: Date): Date {
  // A copy, since `setHours` would change the caller's date.
  const time = new Date(now);
  time.setHours(BACKUP_HOUR, 0, 0, 0);
  // At 01:15 today's 02:00 is still ahead, so yesterday's counts. At 02:00 sharp it is today's.
  if (time > now) time.setDate(time.getDate() - 1);
  return time;
}

async function performDailyBackup(): Promise<void> {
  const context = 'scheduled daily backup';
  // Read before the attempt, so it tells how things stood until now. While a failure is on record,
  // the hourly attempts send no further notice.
  const wasFine = !(await readBackupStatus())?.last_failure;
  isBackupInProgress = true;
  await writeLog('Starting daily backup');
  try {
    const backup = await createRecordedBackup(context, { type: 'daily', cleanup: true });
    await writeLog(`Daily backup completed successfully: ${backup.backup_path}`, 'SUCCESS');
    await writeLog(`Backup size: ${megabytes(backup.backup_size)} MB`);
  } catch (error) {
    // The error ends here: it is logged, and the job itself doesn't fail.
    const { message } = error as Error;
    await writeLog(`Daily backup failed: ${message}`, 'ERROR');
    if (wasFine) await notifyBackupFailure(context, message);
  } finally {
    isBackupInProgress = false;
  }
}

/** A backup that somebody has asked for. */
export async function triggerManualBackup(options: BackupOptions): Promise<CreatedBackup> {
  await writeLog('Manual backup triggered');
  try {
    // `type` comes last, so the options can't replace it.
    const backup = await createRecordedBackup('manual backup', { ...options, type: 'manual' });
    await writeLog(`Manual backup completed: ${backup.backup_path}`, 'SUCCESS');
    return backup;
  } catch (error) {
    await writeLog(`Manual backup failed: ${(error as Error).message}`, 'ERROR');
    // Unlike at night somebody waits for the answer, so the error goes on to the caller.
    throw error;
  }
}

export const megabytes = (bytes: number) => (bytes / 1024 / 1024).toFixed(2);

export async function getSchedulerStatus() {
  // Takes the first daily one in the list's order; manual backups don't count for this date.
  const daily = (await listBackups()).find(({ filename }) => filename.startsWith('corvanta_daily_'));
  return {
    running: !isDemoMode() && process.env.NIGHTLY_BACKUPS !== 'off',
    backup_in_progress: isBackupInProgress,
    last_backup_date: daily?.created.toDateString() ?? null,
    next_backup_time: `0${BACKUP_HOUR}:00`,
    check_interval_seconds: hourMs / 1000,
    backup_directory: (await resolveFullBackupsDir()).dir,
    is_installed: isInstalledCopy(),
  };
}
