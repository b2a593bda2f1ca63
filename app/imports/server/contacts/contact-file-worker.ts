// Reads spreadsheets of customers, vendors and sales reps, in a process of its own.
import { readFileRows, readTextFile } from '../../../frame/server/file-rows.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ImportedContact } from '../../common/list-imports.ts';
import { qboFindHeaderRow, readRowsBelow } from '../../common/list-tables.ts';
import { type ReadReps, readIIFReps, readTableReps } from '../../common/sales-rep-rows.ts';

export interface ReadContacts {
  contacts: ImportedContact[];
  detected: { empty: boolean; blank_name_rows: number; columns_seen: string[] };
}

export interface ContactFile {
  path: string;
  filename: string;
}

export async function readContactFile({
  list,
  ...file
}: ContactFile & { list: 'customers' | 'vendors' }): Promise<ReadContacts> {
  const rows = (await readTable(file)).filter((cells) => cells.some((cell) => cell !== ''));
  // What somebody typed by hand has its headings in the first row, whatever they are called.
  const top = Math.max(qboFindHeaderRow(rows, list), 0);
  const below = rows.length - top - 1;
  const records = below > 0 ? readRowsBelow(rows, top, list) : [];
  const contacts = records.map(({ customer_name, vendor_name, zip_code, payment_terms, ...record }) => ({
    name: String(customer_name ?? vendor_name),
    ...record,
    zip: zip_code,
  }));
  return {
    contacts,
    detected: {
      empty: below <= 0,
      blank_name_rows: Math.max(below, 0) - records.length,
      columns_seen: (rows[top] ?? []).filter((heading) => heading !== ''),
    },
  };
}

async function readTable(file: ContactFile): Promise<string[][]> {
  const rows = await readFileRows(file);
  if (rows) return rows;
  throw badRequest('Unsupported file type. Upload a .csv, .xlsx or .xls file.');
}

/** An export of QuickBooks Desktop is known by its first row, whatever the file is called. */
export async function parseSalesRepImportFile({ path, filename }: ContactFile): Promise<ReadReps> {
  if (/\.xlsx?$/i.test(filename)) return readTableReps(await readTable({ path, filename }));
  const text = (await readTextFile(path)).replaceAll('\uFEFF', '');
  const isIIF = /^!\w+\t/.test(text.trimStart());
  return isIIF ? readIIFReps(text) : readTableReps(await readTable({ path, filename: 'reps.csv' }));
}
