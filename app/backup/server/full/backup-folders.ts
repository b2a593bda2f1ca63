// Where backups go. The administrator may choose a folder for those of the whole database, a second one that gets a copy
// of each, and one for the files of companies. Whoever writes asks here: a chosen folder may lie on a computer that is
// asleep, and then a backup in the usual folder beats none.
import { execFile } from 'node:child_process';
import { mkdir, realpath, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { query, transaction } from '../../../frame/server/database.ts';

export interface BackupDirs {
  fullDir: string | null;
  companyDir: string | null;
  fullDirSecondary: string | null;
}

const settingKeys: Record<keyof BackupDirs, string> = {
  fullDir: 'backup_dir_full',
  companyDir: 'backup_dir_company',
  fullDirSecondary: 'backup_dir_full_secondary',
};

const LOCAL_PROBE_TIMEOUT_MS = 5000;
const NETWORK_PROBE_TIMEOUT_MS = 20_000;
/** How long the result of a probe counts. */
const keptMs = 30_000;

const programFolder = resolve(import.meta.dirname, '../../../..');

/** The desktop program, whose own folder is replaced by every update. Installed for one user, it lies among that user's data. */
export const isInstalledCopy = (): boolean =>
  /Program Files|\.asar\.unpacked/.test(programFolder) || Boolean(process.env.PORTABLE_EXECUTABLE_DIR);

export function defaultFullBackupsDir(): string {
  if (process.env.BACKUP_FOLDER) return resolve(process.env.BACKUP_FOLDER);
  return isInstalledCopy()
    ? join(homedir(), 'AppData', 'Roaming', 'corvanta-pro', 'data', 'backups')
    : join(programFolder, 'backups');
}

/** Into which older versions of the desktop program wrote, or null. */
export const legacyBackupsDir = () => (isInstalledCopy() ? join(programFolder, 'backups') : null);

export async function getCustomBackupDirs(): Promise<BackupDirs> {
  const { rows } = await query<{ key: string; value: string }>(
    "SELECT key, value FROM system_settings WHERE key LIKE 'backup_dir_%'",
  );
  const chosen = (name: keyof BackupDirs) => rows.find(({ key }) => key === settingKeys[name])?.value || null;
  return {
    fullDir: chosen('fullDir'),
    companyDir: chosen('companyDir'),
    fullDirSecondary: chosen('fullDirSecondary'),
  };
}

export async function setCustomBackupDirs(dirs: BackupDirs): Promise<void> {
  await transaction(async (client) => {
    await client.query("DELETE FROM system_settings WHERE key LIKE 'backup_dir_%'");
    for (const [name, key] of Object.entries(settingKeys)) {
      const dir = dirs[name as keyof BackupDirs];
      if (dir) await client.query('INSERT INTO system_settings (key, value) VALUES ($1, $2)', [key, dir]);
    }
  });
}

export interface ResolvedDir {
  dir: string;
  /** The chosen folder that could not be used. */
  requested: string | null;
}

/** The folder that takes backups of the whole database now. */
export async function resolveFullBackupsDir(): Promise<ResolvedDir> {
  const { fullDir } = await getCustomBackupDirs();
  const usual = defaultFullBackupsDir();
  if (!fullDir) return { dir: usual, requested: null };
  const problem = await probe(fullDir);
  if (!problem) return { dir: fullDir, requested: null };
  console.warn(`⚠️ Custom backup folder unavailable (${fullDir}): ${problem} — falling back to default: ${usual}`);
  return { dir: usual, requested: fullDir };
}

/** Null when none is chosen, or when it can't be reached: in that time, if one is given. */
export async function resolveSecondaryFullBackupsDir(patienceMs?: number): Promise<string | null> {
  const { fullDirSecondary: dir } = await getCustomBackupDirs();
  if (!dir) return null;
  const answers = [probe(dir)];
  // It begins here, since a busy database says nothing about the folder.
  if (patienceMs) answers.push(delay(patienceMs, 'No answer yet', { ref: false }));
  return (await Promise.race(answers)) ? null : dir;
}

/** The chosen folder for the files of companies, or null for the usual one. */
export async function resolveCompanyBackupsBase(): Promise<string | null> {
  const { companyDir: dir } = await getCustomBackupDirs();
  const problem = dir && (await probe(dir));
  if (!problem) return dir;
  console.warn(`⚠️ Custom company backup folder unavailable (${dir}): ${problem} — falling back to default location`);
  return null;
}

/** Null for a folder in which backups can be written, else a sentence that says what to do about it. */
export async function validateBackupDir(dir: string): Promise<string | null> {
  if (!isAbsolute(dir)) return 'Please enter a full folder path (e.g. D:\\Corvanta Backups)';
  try {
    await tryFolder(dir, { create: true });
    return null;
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    const reason = code ?? message;
    const isUnreachable = code !== timedOut && /UNKNOWN|EPERM|ENOENT|ENOTFOUND|EACCES/.test(reason);
    if (!isUnreachable || !(await isNetworkPath(dir))) return message;
    return (
      'Could not reach that shared folder. Check that the other computer is awake and on the same network, that the ' +
      'folder is actually shared from it, and that the share name in the path is correct. Tip: open the path in File ' +
      `Explorer first — if it opens there and you save the credentials, it will work here. (${reason})`
    );
  }
}

/** A folder has many names: Windows takes letters in either case, and links lead anywhere. */
export async function isSameFolder(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([one, other].map((dir) => realpath(dir).catch(() => resolve(dir))));
  return first === second;
}

export async function isNetworkPath(dir: string): Promise<boolean> {
  if (/^(\\\\|\/\/)/.test(dir)) return true;
  const drive = process.platform === 'win32' && /^([a-z]:)[\\/]/i.exec(dir)?.[1];
  if (!drive) return false;
  const answer = await promisify(execFile)('net', ['use', drive], { timeout: 2000 }).catch(() => null);
  return /remote name/i.test(answer?.stdout ?? '');
}

const results = new Map<string, { problem: Promise<string | null>; startedAt: number }>();

/** Why the folder can't be written, or null. Whoever asks soon again gets the same answer. */
function probe(dir: string): Promise<string | null> {
  const known = results.get(dir);
  if (known && Date.now() - known.startedAt < keptMs) return known.problem;
  const problem = tryFolder(dir).then(
    () => null,
    (error: Error) => error.message,
  );
  results.set(dir, { problem, startedAt: Date.now() });
  return problem;
}

interface Trial {
  step: string;
  end: Promise<void>;
}

/**
 * Folders from which the file system still owes an answer. A share that is gone keeps one of the few threads waiting that
 * read and write all files of the server, so it is asked once.
 */
const trials = new Map<string, Trial>();
const timedOut = 'ETIMEDOUT';

async function tryFolder(dir: string, { create = false } = {}): Promise<void> {
  const trial = trials.get(dir) ?? startTrial(dir, create);
  const isRemote = await isNetworkPath(dir);
  const limit = new AbortController();
  const tooLong = delay(isRemote ? NETWORK_PROBE_TIMEOUT_MS : LOCAL_PROBE_TIMEOUT_MS, null, limit).then(() => {
    const hint = isRemote ? hints.network : hints.local;
    throw Object.assign(new Error(`${trial.step} timed out — ${hint}`), { code: timedOut });
  });
  await Promise.race([trial.end, tooLong]).finally(() => limit.abort());
}

/**
 * A folder is created when it is chosen, and never later: where its disk isn't there, the copies would go to the disk of
 * the books, and nobody would know.
 */
function startTrial(dir: string, create: boolean): Trial {
  const trial: Trial = { step: 'Creating folder', end: Promise.resolve() };
  const work = async () => {
    if (create) await mkdir(dir, { recursive: true });
    trial.step = 'Writing to folder';
    const file = join(dir, `.write-test-${process.pid}`);
    await writeFile(file, 'ok');
    await rm(file);
  };
  trial.end = work().finally(() => trials.delete(dir));
  trial.end.catch(() => {});
  trials.set(dir, trial);
  return trial;
}

const hints = {
  network:
    'the computer may be asleep or offline, the shared folder name may not exist on it, or Windows may not have saved ' +
    'sign-in credentials for it. Open the path in File Explorer first — if it prompts for a username and password, save ' +
    'them, then try again here',
  local: 'the folder may be blocked by Windows Controlled Folder Access',
};
