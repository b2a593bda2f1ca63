// Tables in files that people bring from elsewhere: as CSV or as a spreadsheet, they become the same rows of texts.
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import type { CellObject, DenseWorkSheet } from '@e965/xlsx';
import { unzipSync, zipSync } from 'fflate';
import Papa from 'papaparse';
import { utcDateStr } from '../common/local-dates.ts';
import { decodeText } from '../common/text-file.ts';
import { badRequest, Refusal } from './refusal.ts';
import type { UploadedFile } from './uploads.ts';

/** The rows of a CSV file or of a spreadsheet's first sheet, headings included. Null for a file of another kind. */
export async function readFileRows({
  filename,
  path,
}: Pick<UploadedFile, 'filename' | 'path'>): Promise<string[][] | null> {
  const kind = extname(filename).toLowerCase();
  if (kind === '.csv') return readCsvAsRows(path);
  return kind === '.xlsx' || kind === '.xls' ? readSheetAsRows(path) : null;
}

export async function readCsvAsRows(path: string): Promise<string[][]> {
  return Papa.parse<string[]>(await readTextFile(path), { transform: (cell) => cell.trim() }).data;
}

/** More than any list that people keep by hand. */
const mostUnpackedBytes = 200 * 1024 ** 2;

/** Days arrive as 'YYYY-MM-DD', numbers with a decimal point. */
export async function readSheetAsRows(path: string): Promise<string[][]> {
  // It takes long to load, and most servers never read a spreadsheet.
  const [content, { read, utils }] = await Promise.all([readFile(path), import('@e965/xlsx')]);
  try {
    const options = { cellDates: true, UTC: true, dense: true, sheetStubs: true };
    const { Sheets: sheets, SheetNames: names } = read(unpack(content), options);
    const sheet = sheets[names[0]!]!;
    takeWrittenFormulas((sheet as Partial<DenseWorkSheet>)['!data'] ?? []);
    const rows = utils.sheet_to_json<unknown[]>(sheet, {
      header: 1,
      defval: '',
      blankrows: false,
      UTC: true,
    });
    return rows.map((cells) => cells.map(textOf));
  } catch (error) {
    if (error instanceof Refusal) throw error;
    console.warn('A spreadsheet could not be read:', (error as Error).message);
    throw badRequest('This spreadsheet cannot be read. Save it as .xlsx or .csv and try again.');
  }
}

/** Reports of other products write an amount as the formula "=-12.5", without what it comes to. */
function takeWrittenFormulas(rows: readonly CellObject[][]): void {
  for (const cells of rows)
    for (const [place, cell] of (cells ?? []).entries()) {
      if (cell?.t !== 'z') continue;
      if (/^-?\d+(\.\d+)?$/.test(cell.f ?? '')) cells[place] = { t: 'n', v: Number(cell.f) };
      else delete cells[place];
    }
}

/**
 * A small .xlsx may hold a thousand times its own size. Its parts get as much room as they ask for together, and no more when
 * they have lied. Other spreadsheets aren't packed.
 */
function unpack(content: Buffer): Uint8Array {
  if (!content.subarray(0, 2).equals(Buffer.from('PK'))) return content;
  let size = 0;
  const parts = unzipSync(content, {
    filter: ({ originalSize }) => {
      size += originalSize;
      if (size > mostUnpackedBytes)
        throw badRequest('This spreadsheet is too large. Save the part that you need as .csv.');
      return true;
    },
  });
  return zipSync(parts, { level: 0 });
}

function textOf(cell: unknown): string {
  // A sum of cents may be 5.6e-17 there, where people see 0.00.
  if (typeof cell === 'number') return String(Number(cell.toFixed(8)));
  return cell instanceof Date ? utcDateStr(cell) : String(cell ?? '').trim();
}

export const readTextFile = async (path: string): Promise<string> => decodeText(await readFile(path));
