// The files of companies that lie on this computer, for the administrators of these companies.
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { query } from '../../../frame/server/database.ts';
import type { SignedInCall } from '../../../frame/server/routes.ts';
import { openBooks, readMetadata } from '../books-file/read-books.ts';
import { companyBackupsBases } from './company-folders.ts';

export interface ExportFile {
  path: string;
  company_id: number;
  company_name: string;
  export_date: string | null;
  total_records: number | null;
  /** In bytes. */
  size: number;
}

/**
 * The newest first. Other members see none: imported into a company of their own, a file would show them pay and bank
 * details. A file counts as its company's only when that was registered at the same moment: on another computer
 * the same id is somebody else's. An API key and an accountant's grant see those of their one company.
 */
export async function listExportFiles({ user, boundCompanyId }: SignedInCall): Promise<ExportFile[]> {
  const { rows } = await query<{ id: number; created_at: string }>(
    `SELECT company.id, to_json(company.created_at) AS created_at
     FROM companies company JOIN company_users member ON member.company_id = company.id
       JOIN user_roles role ON role.id = role_id AND role_name = 'admin'
     WHERE member.user_id = $1 AND company.id = COALESCE($2, company.id)`,
    [user.id, boundCompanyId],
  );
  const own = new Map(rows.map((company) => [company.id, company.created_at]));
  const files = (await Promise.all((await companyBackupsBases()).map(filesBelow))).flat();
  const described = await Promise.all(files.map((path) => describe(path, own)));
  return described
    .filter((file) => file !== null)
    .sort((left, right) => (right.export_date ?? '').localeCompare(left.export_date ?? ''));
}

async function filesBelow(base: string): Promise<string[]> {
  const names = await readdir(base, { recursive: true }).catch(() => []);
  return names.filter((name) => name.endsWith('.json')).map((name) => join(base, name));
}

/** Null for whatever is none of these companies' files. */
async function describe(path: string, own: ReadonlyMap<number, string>): Promise<ExportFile | null> {
  try {
    const file = openBooks(path);
    const metadata = await readMetadata(file).finally(() => file.destroy());
    const { company_id: id, company_name: name, company_created_at: createdAt } = metadata;
    if (!createdAt || own.get(Number(id)) !== createdAt) return null;
    const { size } = await stat(path);
    return {
      path,
      company_id: Number(id),
      company_name: String(name),
      export_date: metadata.export_date ? String(metadata.export_date) : null,
      total_records: Number(metadata.total_records) || null,
      size,
    };
  } catch {
    return null;
  }
}
