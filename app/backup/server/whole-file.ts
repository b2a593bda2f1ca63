// Backups appear under their name only when they are whole, whatever ends the server or fills the disk before.
import { existsSync } from 'node:fs';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

const unfinished = '.partial';
const abandonedAfterMs = 24 * 60 * 60 * 1000;

/** Names that are about to be given: two backups within a second get two. */
const reserved = new Set<string>();

/**
 * Lets `write` fill a file of another name and then gives it this one, or the next free one: "Books (2).json". Answers the
 * path that it got. `write` sees to it that the content has reached the disk (`flush` of a stream).
 */
export async function writeWholeFile(
  wanted: string,
  write: (draft: string, path: string) => Promise<void>,
): Promise<string> {
  const path = reserveName(wanted);
  const draft = `${path}${unfinished}`;
  try {
    await mkdir(dirname(path), { recursive: true });
    await removeAbandoned(dirname(path));
    await write(draft, path);
    await rename(draft, path);
    return path;
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {});
    throw nameFullDisk(error as Error, dirname(path));
  } finally {
    reserved.delete(path);
  }
}

/** Whoever can make room has to know where. */
export function nameFullDisk(error: Error, folder: string): Error {
  if (error.message.startsWith('ENOSPC'))
    error.message = `The disk with the folder ${folder} is full. Make room there and try again.`;
  return error;
}

function reserveName(wanted: string): string {
  const ending = /(\.(json|backup|pdf))?(\.gz)?(\.enc)?$/.exec(wanted)![0];
  const name = wanted.slice(0, wanted.length - ending.length);
  let path = wanted;
  for (let number = 2; reserved.has(path) || existsSync(path); number++) path = `${name} (${number})${ending}`;
  reserved.add(path);
  return path;
}

/** What a server left that was ended while it wrote. */
async function removeAbandoned(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    if (!name.endsWith(unfinished) || reserved.has(path.slice(0, -unfinished.length))) continue;
    const { mtimeMs } = await stat(path);
    if (mtimeMs < Date.now() - abandonedAfterMs) await rm(path, { force: true });
  }
}
