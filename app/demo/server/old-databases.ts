// Test databases that the older file store has left in the folder of its companies.
import { mkdir, readdir, rename, stat } from 'node:fs/promises';
import { join } from 'node:path';

const folder = './companies/';
/** A company may well be called "Fresh Market", so nothing is deleted. */
const putAside = join(folder, 'removed');
const keptMs = 7 * 24 * 3_600_000;

export async function cleanUpDatabases(): Promise<{ cleanedFiles: string[]; remainingFiles: number }> {
  const databases = (await readdir(folder)).filter((name) => name.endsWith('.db'));
  const cleanedFiles: string[] = [];
  for (const name of databases.filter((name) => /^(test|fresh)_/.test(name))) {
    const { mtimeMs } = await stat(join(folder, name));
    if (Date.now() - mtimeMs <= keptMs) continue;
    await mkdir(putAside, { recursive: true });
    await rename(join(folder, name), join(putAside, name));
    console.log(`🗑️ Cleaned up old test database: ${name}`);
    cleanedFiles.push(name);
  }
  return { cleanedFiles, remainingFiles: databases.length - cleanedFiles.length };
}
