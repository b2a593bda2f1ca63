// What has become of backups, for people who look after them: a log of all events, and a small file with the last success
// and what has gone wrong since. Nothing here fails a backup.
import { appendFile, mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { branding } from '../../../frame/server/branding.ts';
import { logFolder } from '../../../frame/server/health/error-log.ts';
import { hasSupportStore, withSupportStore } from '../../../frame/server/health/support-store.ts';
import { resolveFullBackupsDir } from './backup-folders.ts';
import { type BackupOptions, type CreatedBackup, createBackup, type MirrorResult } from './create-backup.ts';

interface Incident {
  at: string;
  context: string;
  dir: string | null;
}

/**
 * A field that is absent was never recorded, while null in one of the three incidents means that a
 * later backup has cleared it.
 */
export interface BackupStatus {
  last_success_at?: string;
  last_success_path?: string | null;
  last_success_dir?: string | null;
  last_failure?: (Incident & { error: string }) | null;
  last_degraded?: (Incident & { reason: string }) | null;
  last_mirror_failure?: (Incident & { error: string | null }) | null;
  last_attempt_at?: string;
  last_attempt_context?: string;
}

interface Outcome {
  ok: boolean;
  context: string;
  path?: string;
  dir: string;
  error?: string;
  secondary?: MirrorResult;
  degradedReason?: string | null;
}

const logFile = () => join(logFolder(), 'backup.log');
const statusFile = () => join(logFolder(), 'backup-status.json');

/**
 * The console comes first, so the message is still seen where the log can't be written. That error
 * is only printed, so callers can await this without handling a rejection.
 */
export async function writeLog(message: string, level: 'INFO' | 'SUCCESS' | 'ERROR' = 'INFO'): Promise<void> {
  console.log(`[Backup Scheduler] ${message}`);
  try {
    await mkdir(dirname(logFile()), { recursive: true });
    await appendFile(logFile(), `[${new Date().toISOString()}] [${level}] ${message}\n`);
  } catch (error) {
    console.error('Error writing to backup log:', error);
  }
}

/** The last lines. */
export async function readBackupLog(lines = 100): Promise<string> {
  const text = await readFile(logFile(), 'utf8').catch(() => null);
  return text === null ? 'No backup log available yet.' : text.split('\n').slice(-lines).join('\n');
}

/**
 * Null for a missing file and for one that doesn't parse. `recordBackupOutcome` then starts from
 * an empty status, so what a damaged file held is lost with the next backup.
 */
export async function readBackupStatus(): Promise<BackupStatus | null> {
  try {
    return JSON.parse(await readFile(statusFile(), 'utf8'));
  } catch {
    return null;
  }
}

/** Two backups that end together take turns. */
let recording: Promise<void> = Promise.resolve();

export function recordBackupOutcome(outcome: Outcome): Promise<void> {
  // Reading has to happen inside the turn: read earlier, the status would lack what the backup
  // before it is still writing, and this one would overwrite that. The inner catch also keeps the
  // chain going, since after a rejection `then` would skip every later outcome.
  recording = recording.then(async () => {
    try {
      const status = statusAfter((await readBackupStatus()) ?? {}, outcome);
      await mkdir(dirname(statusFile()), { recursive: true });
      // Renaming within one folder swaps the file in one step, so `readBackupStatus` doesn't meet
      // a half-written one.
      await writeFile(`${statusFile()}.new`, JSON.stringify(status, null, 2));
      await rename(`${statusFile()}.new`, statusFile());
    } catch (error) {
      console.error('Could not record backup outcome:', (error as Error).message);
    }
  });
  return recording;
}

/**
 * Starts from the old status and replaces only what this outcome can tell. After a success on
 * Monday and a failure on Tuesday, `last_success_at` still says Monday beside the new
 * `last_failure`; a success on Wednesday moves the one and clears the other. A failure leaves
 * `last_degraded` as it was.
 */
function statusAfter(before: BackupStatus, outcome: Outcome): BackupStatus {
  const { ok, context, path = null, dir, error = '', secondary, degradedReason } = outcome;
  const at = new Date().toISOString();
  const status: BackupStatus = { ...before, last_attempt_at: at, last_attempt_context: context };
  if (ok) {
    Object.assign(status, { last_success_at: at, last_success_path: path, last_success_dir: dir, last_failure: null });
    status.last_degraded = degradedReason ? { at, context, reason: degradedReason, dir } : null;
  } else {
    status.last_failure = { at, context, error, dir };
  }
  // Without a configured mirror, or after a failed backup that brings no `secondary`, an earlier
  // mirror failure stays on record.
  if (secondary?.configured) {
    const { error: reason, dir: folder } = secondary;
    status.last_mirror_failure = secondary.ok ? null : { at, context, error: reason, dir: folder };
  }
  return status;
}

/** Makes a backup and keeps what became of it, under words such as "manual backup". */
export async function createRecordedBackup(context: string, options: BackupOptions): Promise<CreatedBackup> {
  try {
    const backup = await createBackup(options);
    const { backup_path: path, secondary, degraded_reason: degradedReason } = backup;
    // This doesn't reject when the status can't be written, so a finished backup doesn't end up in
    // the catch below as a failed one.
    await recordBackupOutcome({ ok: true, context, path, dir: dirname(path), secondary, degradedReason });
    return backup;
  } catch (error) {
    // Finding the folder may be the very thing that failed. An empty `dir` then keeps a second
    // error from hiding the first, which the caller still gets.
    const { dir } = await resolveFullBackupsDir().catch(() => ({ dir: '' }));
    await recordBackupOutcome({ ok: false, context, dir, error: (error as Error).message });
    throw error;
  }
}

/** Tells the maker's support, where the installation sends it reports. Paths stay out: they name people. */
export async function notifyBackupFailure(context: string, reason: string): Promise<void> {
  if (!hasSupportStore()) return;
  // A path counts from a slash, or a drive letter before one, at the start or after a space, quote
  // or opening parenthesis. It ends at the next quote, closing parenthesis or line break: "open
  // '/srv/a b.dump' failed" becomes "open '…' failed". Without quotes the words after it go too,
  // since a path may contain spaces. A slash within a word, as in "and/or", stays. Only `reason`
  // is treated so; `context` enters the subject unchanged and must not hold a path.
  const description = reason.replaceAll(/(["'(\s]|^)(?:[a-z]:)?[\\/][^"')\n]*/gi, '$1…');
  try {
    await withSupportStore((client) =>
      client.query(
        `INSERT INTO bug_reports (contact_email, contact_name, subject, description, severity, category, report_type,
           url_path, last_occurred_at, app_brand)
         VALUES ('backup@system', 'Backups', $1, $2, 'critical', 'auto_captured', 'auto', '/system/backups', now(), $3)`,
        [`[Auto] Failed: ${context}`, description, branding.app.nameTechnical],
      ),
    );
  } catch (error) {
    // Only printed, so a support store that can't be reached adds no second error for the caller.
    console.error('The failed backup could not be reported:', (error as Error).message);
  }
}
