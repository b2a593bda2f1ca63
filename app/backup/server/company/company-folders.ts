// Where the files of single companies lie: a folder for each, below the user's documents or where the administrator says.
import { constants } from 'node:fs';
import { access, mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { branding } from '../../../frame/server/branding.ts';
import { resolveCompanyBackupsBase } from '../full/backup-folders.ts';

export function getDefaultCompanyBackupsBase(): string {
  return join(homedir(), 'Documents', branding.paths.backupsFolder);
}

/** Names of files take 255 bytes, which letters beyond English soon fill, and the moment of the file comes behind it. */
const longestName = 60;

/** In the order in which they are tried; the last one is for servers that run without a user's folder. */
export async function companyBackupsBases(): Promise<string[]> {
  const shared = process.platform === 'win32' ? (process.env.ProgramData ?? 'C:\\ProgramData') : '/var/lib';
  const chosen = await resolveCompanyBackupsBase();
  const usual = [getDefaultCompanyBackupsBase(), join(shared, branding.app.nameTechnical, 'company-backups')];
  return [...new Set([...(chosen ? [chosen] : []), ...usual])];
}

/**
 * The company's own folder, in the first base that can be written: a file in another place beats no file at all. What no
 * file system takes is left out of the name.
 */
export async function findCompanyFolder(company: { id: number; name: string }): Promise<string> {
  const letters = [...company.name.replace(/[^\p{L}\p{N} -]/gu, '').trim()];
  const name = letters.slice(0, longestName).join('').trim() || `Company ${company.id}`;
  let reason: unknown;
  for (const base of await companyBackupsBases()) {
    try {
      const folder = join(base, name);
      await mkdir(folder, { recursive: true });
      await access(folder, constants.W_OK);
      return folder;
    } catch (error) {
      reason ??= error;
    }
  }
  throw reason;
}
