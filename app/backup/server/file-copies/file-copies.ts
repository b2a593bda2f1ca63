// Copies of `accounting.db`, the single file in which versions before PostgreSQL kept their books. Nothing starts the
// schedule by itself; whoever still has such a file calls `initializeAutomaticBackups`.
import { copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { Cron } from 'croner';
import type { Route } from '../../../frame/server/routes.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';

const schedule = '0 2 * * *';
const timezone = 'America/New_York';
const retentionDays = 30;
const maxBackups = 30;

const source = () => resolve('accounting.db');
const folder = () => resolve('backups', 'automatic');

interface Copy {
  filename: string;
  created: Date;
  /** In bytes. */
  size: number;
}

type CopyResult =
  { success: true; filename: string; path: string; size: number; created: string } | { success: false; error: string };

/** Makes a copy and removes those that are too old or too many. Never rejects. */
export async function createAutomaticBackup(): Promise<CopyResult> {
  try {
    const created = new Date().toISOString();
    const filename = `auto-backup-${created.replace(/[:.]/g, '-')}.db`;
    const path = join(folder(), filename);
    await mkdir(folder(), { recursive: true });
    await copyFile(source(), path);
    const { size } = await stat(path);
    console.log(`Automatic backup created: ${filename}`);
    await prune();
    return { success: true, filename, path, size, created };
  } catch (error) {
    console.error('Automatic backup failed:', error);
    return { success: false, error: (error as Error).message };
  }
}

/** Copies every night, and once in a moment. Answers the function that ends it. */
export function initializeAutomaticBackups(): () => void {
  if (isDemoMode()) {
    console.log('Automatic backups are skipped: the data of the demo is reset every night.');
    return () => {};
  }
  const nightly = new Cron(schedule, { timezone, unref: true }, () => void createAutomaticBackup());
  const first = setTimeout(createAutomaticBackup, 5000).unref();
  return () => {
    nightly.stop();
    clearTimeout(first);
  };
}

export const fileCopyRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/backup-status',
    access: 'signedIn',
    failure: 'Failed to get backup status',
    handle: async () => {
      const copies = await listCopies();
      const settings = { enabled: true, schedule, retentionDays, maxBackups, totalBackups: copies?.length ?? 0 };
      if (!copies) return { automaticBackups: { ...settings, lastBackup: null } };
      const nextScheduledBackup = new Cron(schedule, { timezone }).nextRun();
      const scheduleDescription = 'Daily at 2:00 AM';
      return {
        automaticBackups: { ...settings, scheduleDescription, lastBackup: copies[0] ?? null, nextScheduledBackup },
      };
    },
  },
];

/** The newest first; null without a folder. */
async function listCopies(): Promise<Copy[] | null> {
  const names = await readdir(folder()).catch((error) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
  if (!names) return null;
  const copies = names
    .filter((name) => name.startsWith('auto-backup-') && name.endsWith('.db'))
    .map(async (filename) => {
      const { birthtime: created, size } = await stat(join(folder(), filename));
      return { filename, created, size };
    });
  // Two copies of one moment still have different names.
  return (await Promise.all(copies)).sort(
    (left, right) => right.created.getTime() - left.created.getTime() || right.filename.localeCompare(left.filename),
  );
}

async function prune(): Promise<void> {
  const oldest = Date.now() - retentionDays * 24 * 60 * 60 * 1000;
  for (const [index, { filename, created }] of ((await listCopies()) ?? []).entries()) {
    if (index < maxBackups && created.getTime() >= oldest) continue;
    try {
      await rm(join(folder(), filename));
      console.log(`Old automatic backup deleted: ${filename}`);
    } catch (error) {
      console.error(`Old automatic backup kept, since it could not be deleted: ${filename}`, error);
    }
  }
}
