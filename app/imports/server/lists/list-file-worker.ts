// Reads lists of other products, in a process of its own.
import { readFileRows, readTextFile } from '../../../frame/server/file-rows.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import {
  checkForDuplicateIIFAccountNames,
  type IIFDuplicateCheck,
  type ListedAccount,
} from '../../common/account-names.ts';
import { splitIIFRows } from '../../common/iif-format.ts';
import { readIIFList } from '../../common/iif-lists.ts';
import type { ReadList } from '../../common/list-records.ts';
import { readTableList } from '../../common/list-tables.ts';
import type { ListName } from '../../common/master-lists.ts';

export interface ListFile {
  path: string;
  filename: string;
  list: ListName;
}

/**
 * Duplicate names are looked for among accounts only; for other lists `check` is null, which
 * differs from a check that found nothing.
 */
export async function readListFile({
  path,
  filename,
  list,
}: ListFile): Promise<ReadList & { check: IIFDuplicateCheck | null }> {
  const read = await readRecords(path, filename, list);
  const check = list === 'accounts' ? checkForDuplicateIIFAccountNames(read.records as ListedAccount[]) : null;
  return { ...read, check };
}

async function readRecords(path: string, filename: string, list: ListName): Promise<ReadList> {
  // A .txt file is taken for IIF here, whereas the worker for transactions parses it as delimited
  // text.
  if (/\.(iif|txt)$/i.test(filename)) {
    const read = readIIFList(splitIIFRows(await readTextFile(path)), list);
    // An IIF file can hold several lists, so one without the list asked for may be sound, and the
    // message says which to export.
    if (read.records.length > 0) return read;
    throw badRequest(`This file holds no ${list}. Export that list, and upload it here.`);
  }
  const rows = await readFileRows({ path, filename });
  if (!rows) throw badRequest('Unsupported file type. Upload an .iif, .csv, .xlsx or .xls file.');
  const read = readTableList(rows, list);
  // Null means that no heading row was found, an empty list that there was one with nothing below
  // it. The two get different messages, so this test must come first.
  if (!read) throw badRequest(`No row of this file names the columns of a list of ${list}.`);
  if (read.records.length === 0) throw badRequest(`This file holds no ${list}.`);
  return read;
}
