// Folders for files that must not outlive the request that needs them: what somebody sends, and books that a restore has
// unpacked. They lie there readable, so a server removes at its start what others have left that were killed.
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';

const prefix = 'accounting-private-';
const own = new Set<string>();

/** Only this computer's user can enter it. Whoever asks for one removes it. */
export async function makePrivateFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), `${prefix}${process.pid}-`));
  own.add(basename(folder));
  return folder;
}

export async function removeAbandonedFolders(): Promise<void> {
  for (const name of await readdir(tmpdir()).catch(() => [])) {
    if (!name.startsWith(prefix) || own.has(name)) continue;
    const owner = Number(name.slice(prefix.length).split('-', 1)[0]);
    // In a container every start has the same number.
    if (owner !== process.pid && isRunning(owner)) continue;
    // Another user's stay, who will remove them.
    await rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {});
  }
}

export function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
