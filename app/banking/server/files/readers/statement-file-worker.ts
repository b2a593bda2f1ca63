// Reads a statement file of any format, in a process of its own: a file from anywhere may be built to take all time and
// memory.
import { extname } from 'node:path';
import Papa from 'papaparse';
import { readSheetAsRows, readTextFile } from '../../../../frame/server/file-rows.ts';
import { badRequest, Refusal } from '../../../../frame/server/refusal.ts';
import { type CardLines, readAsCard } from '../../../common/files/card-lines.ts';
import type { FileLine } from '../../../common/files/statements.ts';
import { parseIif } from './iif.ts';
import { parseOfx } from './ofx.ts';
import { parseQif } from './qif.ts';
import { parseTable } from './table.ts';

export interface StatementFile {
  path: string;
  filename: string;
  /** Of tables; without a delimiter the file tells. */
  hasHeader: boolean;
  delimiter: string;
  /** What is bought with a card is money out, however its bank writes it. */
  isCard: boolean;
}

const formats: Record<string, string> = {
  '.csv': 'csv',
  '.txt': 'csv',
  '.xlsx': 'excel',
  '.xls': 'excel',
  '.qif': 'qif',
  '.qfx': 'qfx',
  '.qbo': 'qbo',
  '.iif': 'iif',
};

/** By the extension of the file's name. */
export const detectFileFormat = (filename: string): string => formats[extname(filename).toLowerCase()] ?? 'csv';

export interface ReadLines extends CardLines<FileLine> {
  format: string;
  isCard: boolean;
}

export async function readStatementFile(file: StatementFile): Promise<ReadLines> {
  const format = detectFileFormat(file.filename);
  try {
    const lines = await readers[format]!(file);
    // Of several accounts the chosen one is one: which, the user says later.
    const isCard = file.isCard && new Set(lines.map((line) => line.account)).size < 2;
    return { format, isCard, ...(isCard ? readAsCard(lines) : { lines, isTurned: false }) };
  } catch (error) {
    const prefix = prefixes[format];
    throw prefix && error instanceof Refusal ? badRequest(prefix + error.message) : error;
  }
}

const prefixes: Record<string, string> = {
  qbo: 'Failed to parse QBO file: ',
  qfx: 'Failed to parse QFX file: Failed to parse QBO file: ',
};

const readers: Record<string, (file: StatementFile) => Promise<FileLine[]>> = {
  csv: async ({ path, delimiter, hasHeader }) =>
    parseTable(Papa.parse<string[]>(await readTextFile(path), { delimiter }).data, hasHeader),
  excel: async ({ path, hasHeader }) => parseTable(await readSheetAsRows(path), hasHeader),
  qif: async ({ path }) => parseQif(await readTextFile(path)),
  qfx: async ({ path }) => parseOfx(await readTextFile(path)),
  qbo: async ({ path }) => parseOfx(await readTextFile(path)),
  iif: async ({ path }) => parseIif(await readTextFile(path)),
};
