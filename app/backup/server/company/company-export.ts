// One company as a file: every row that belongs to it, from one state of the database.
import { createWriteStream } from 'node:fs';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { type Runner, readSnapshot } from '../../../frame/server/database.ts';
import { encryptionKeyDigest } from '../../../frame/server/encryption.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { type Extent, writeBooks } from '../books-file/write-books.ts';
import { ofCompany, readCatalog, transferableTables } from '../tables/catalog.ts';
import { writeWholeFile } from '../whole-file.ts';
import { findCompanyFolder } from './company-folders.ts';

export interface ExportMetadata {
  company_id: number;
  company_name: string;
  /** With the id it tells the company from those of other installations. */
  company_created_at: string;
  export_date: string;
  /** When the users of this installation registered, by id: so an import knows who is the same person there. */
  people: Record<string, string>;
  exported_by: number | null;
  /** Of the key that the encrypted fields need. */
  key_digest: string;
}

export interface ExportResult {
  success: true;
  file_path: string;
  tables_exported: number;
  records_exported: number;
  metadata: ExportMetadata & Extent;
}

/** Writes the company's file into its folder, or to `outputPath`, and never over another file. */
export async function exportCompanyData(
  companyId: number,
  userId: number | null = null,
  outputPath?: string,
): Promise<ExportResult> {
  return readSnapshot(async (client) => {
    const metadata = await describeCompany(client, companyId, userId);
    let extent: Extent = { table_count: 0, total_records: 0 };
    const write = async (path: string) => {
      const books = companyAsJson(client, companyId, metadata, (measured) => {
        extent = measured;
      });
      await pipeline(books, createWriteStream(path, { mode: 0o600, flush: true }));
    };
    const wanted = outputPath ?? (await defaultPath({ id: companyId, name: metadata.company_name }));
    const file_path = await writeWholeFile(wanted, write);
    return {
      success: true,
      file_path,
      tables_exported: extent.table_count,
      records_exported: extent.total_records,
      metadata: { ...metadata, ...extent },
    };
  });
}

/** The text of the file, for whoever packs or encrypts it on its way. */
export async function* companyAsJson(
  client: Runner,
  companyId: number,
  metadata: ExportMetadata,
  measured?: (extent: Extent) => void,
): AsyncGenerator<string> {
  const catalog = await readCatalog(client);
  const tables = [catalog.tables.get('companies')!, ...transferableTables(catalog)];
  const selections = tables.map((table) => ({ table, condition: ofCompany(table, catalog), params: [companyId] }));
  yield* writeBooks(client, metadata, selections, measured);
}

export async function describeCompany(
  client: Runner,
  companyId: number,
  userId: number | null,
): Promise<ExportMetadata> {
  const { rows } = await client.query<Omit<ExportMetadata, 'exported_by' | 'key_digest'>>(
    `SELECT id AS company_id, name AS company_name, to_json(created_at) AS company_created_at, to_json(now()) AS export_date,
       (SELECT json_object_agg(id, created_at) FROM users) AS people
     FROM companies WHERE id = $1`,
    [companyId],
  );
  if (!rows[0]) throw notFound('Company not found');
  return { ...rows[0], exported_by: userId, key_digest: encryptionKeyDigest() };
}

async function defaultPath(company: { id: number; name: string }): Promise<string> {
  const folder = await findCompanyFolder(company);
  const moment = new Date().toISOString().slice(0, 19).replace('T', ' ').replaceAll(':', '-');
  return join(folder, `${basename(folder)} ${moment}.json`);
}
