import { chmodSync, globSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isRunning } from '../../app/frame/server/private-folders.ts';

const prefix = join(tmpdir(), 'accounting-test-');

/** A folder for this process, which removes it when it is done. */
export function makeTestFolder(): string {
  const folder = mkdtempSync(`${prefix}${process.pid}-`);
  // Root's PostgreSQL runs as another user, who has to reach the data.
  chmodSync(folder, 0o755);
  return folder;
}

/** A run that was killed leaves its PostgreSQL behind, which ends by itself when its files are gone. */
export function removeAbandonedFolders(): void {
  for (const folder of globSync(`${prefix}*`)) {
    const owner = Number(folder.slice(prefix.length).split('-', 1)[0]);
    if (isRunning(owner)) continue;
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // Another user's, who will remove it.
    }
  }
}
