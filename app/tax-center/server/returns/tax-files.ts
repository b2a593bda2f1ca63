// The files in which worksheet and trial balance leave for the accountant.
import Papa from 'papaparse';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import type { Call } from '../../../frame/server/routes.ts';
import { guardCell } from '../../../reports/common/report-table.ts';

export type TaxFileRow = (string | number)[];

/** '-1234.50' */
export const decimal = (amount: number): string => centsToDecimal(toCents(amount)!);

/**
 * The name arrives without its ending, which is added here, as taxFileName gives none.
 */
export function answerTaxCsv(call: Call, name: string, rows: readonly TaxFileRow[]): Buffer {
  const content = Buffer.from(taxCsv(rows));
  return answerFile(call, { name: `${name}.csv`, type: 'text/csv; charset=utf-8', content });
}

/**
 * The byte order mark at the start lets spreadsheet programs read the text as UTF-8. Papa puts
 * line ends only between rows, so the last one is added by hand.
 */
export function taxCsv(rows: readonly TaxFileRow[]): string {
  return `\uFEFF${Papa.unparse(
    rows.map((row) => row.map(guardCell)),
    { newline: '\r\n' },
  )}\r\n`;
}

/** 'Oak-Pine-LLC-return-worksheet-2025' */
export function taxFileName(company: string, what: string, taxYear: number): string {
  // 'Oak & Pine, LLC' loses the ampersand and the comma, and the run of spaces left behind becomes
  // one hyphen: 'Oak-Pine-LLC'. \w knows only ASCII letters, digits and the underscore, so a name
  // wholly in another script ends up empty and 'company' takes its place.
  const plain = company
    .replace(/[^\w -]/g, '')
    .trim()
    .replace(/ +/g, '-');
  return `${plain || 'company'}-${what}-${taxYear}`;
}
