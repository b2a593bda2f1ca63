// The preview of a list: what the file holds, and what of it the company has already.
import { join } from 'node:path';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { Answer, type UploadCall } from '../../../frame/server/routes.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import { seesPay } from '../../../ledger/common/pay-readers.ts';
import { customerKind, vendorKind } from '../../../parties/common/party-kinds.ts';
import { type DuplicateAccounts, type ListName, type ListRecord, listNames } from '../../common/master-lists.ts';
import type { ParsedList } from '../../common/migration-answers.ts';
import type { readListFile } from './list-file-worker.ts';

/**
 * The worker gets the path of its module. The import above is of the type alone, so the reader's
 * code is not loaded into this process by it.
 */
const reader = join(import.meta.dirname, 'list-file-worker.ts');
const limits = { timeoutMs: 60_000, tooMuch: 'This file is too large or damaged.' };

export const employeesRefusal = 'Only administrators, managers and accountants can import employees.';

const instructions = [
  'Rename or merge them in the other product, so that each account has a name of its own under its parent.',
  'Then export the list again, and upload the new file.',
];

/** What the readers of all phases need of an upload. */
export type FileToRead = Pick<UploadCall, 'companyId' | 'userRole' | 'files' | 'body'>;

/**
 * Reads and reports, but stores nothing: the records go to the client, which sends the chosen ones
 * to executePhase1.
 */
export async function parseMasterData(call: FileToRead): Promise<ParsedList | Answer> {
  const { companyId, files, body, userRole } = call;
  const [file] = files;
  if (!file) throw badRequest('No file uploaded');
  const list = listNames.find((name) => name === fieldsOf(body).dataType);
  if (!list) throw badRequest(`dataType must be one of: ${listNames.join(', ')}`);
  // Comes before the file is read, so pay data is not even parsed for a role that may not see it.
  if (list === 'employees' && !seesPay(userRole)) throw forbidden(employeesRefusal);
  const asked = { path: file.path, filename: file.filename, list };
  const { records, itemGroupMembers, check } = await runInWorker<typeof readListFile>(
    reader,
    'readListFile',
    asked,
    limits,
  );
  // A chart with repeated accounts yields no records at all. Rent listed twice is answered with
  // the leaf name Rent, its path and a count of 2, along with the instructions.
  if (check?.hasDuplicates) {
    const error: DuplicateAccounts = { type: 'DUPLICATE_ACCOUNTS', duplicates: check.conflicts, instructions };
    return new Answer(400, { success: false, error });
  }
  await markDuplicates(companyId, list, records);
  return { success: true, records, ...(itemGroupMembers.length > 0 && { itemGroupMembers }) };
}

/**
 * Sets the mark on the records in place, and only for customers and vendors; records of other
 * lists carry no isDuplicate from here. The mark is for the preview: createParties does not read
 * it and leaves taken names to the database.
 */
async function markDuplicates(companyId: number, list: ListName, records: readonly ListRecord[]): Promise<void> {
  if (list !== 'customers' && list !== 'vendors') return;
  const { table, nameColumn } = list === 'customers' ? customerKind : vendorKind;
  const { rows } = await database.query<{ name: string }>(
    `SELECT lower(btrim(${nameColumn})) AS name FROM ${table} WHERE company_id = $1`,
    [companyId],
  );
  // Both sides are trimmed and in lower case, so "ANN " in the file meets Ann in the table. A name
  // that occurs twice in the file but not in the table is not marked.
  const known = new Set(rows.map((row) => row.name));
  for (const record of records)
    record.isDuplicate = known.has(
      String(record[nameColumn] ?? '')
        .trim()
        .toLowerCase(),
    );
}
