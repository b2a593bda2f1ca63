// The report "Memorized Transaction Listing", whose rows become templates here.
import Papa from 'papaparse';
import type { Frequency } from '../../automation/common/templates.ts';
import { centsToNumber } from '../../frame/common/money.ts';
import { findDecimalSign, parseWrittenAmount } from '../../frame/common/written-amounts.ts';
import { findDateFormat, parseCSVDate } from '../../frame/common/written-dates.ts';

/**
 * Turns the text of an exported listing into templates and describes what an import of them takes
 * and answers. The heading row is searched for first, and the places of its cells then serve each
 * read of the rows below it. Date format and decimal sign are settled once over the kept rows, so
 * they must be known before any single row is converted.
 */
export interface ListedTemplate {
  name: string;
  type: string;
  sourceAccount: string;
  amount: number;
  frequency: Frequency;
  /** 'YYYY-MM-DD' */
  nextDate: string | null;
}

/** `import-qb` */
export interface TemplatesToImport {
  transactions: (ListedTemplate & { sourceAccountId: number | null; categoryAccountId: number | null })[];
}

export interface ImportedTemplates {
  success: true;
  imported: number;
  skipped: number;
  errors?: { name: string; error: string }[];
}

/** What has no equal here waits for somebody to start it. */
const frequencies: Record<string, Frequency> = {
  daily: 'daily',
  weekly: 'weekly',
  'every two weeks': 'bi-weekly',
  monthly: 'monthly',
  quarterly: 'quarterly',
  'twice a year': 'semi-annually',
  annually: 'annually',
  yearly: 'annually',
};

const headings = {
  name: ['transaction name', 'name'],
  type: ['type', 'transaction type'],
  sourceAccount: ['source account', 'account'],
  amount: ['amount'],
  frequency: ['frequency', 'how often'],
  nextDate: ['next date'],
};

/** Empty when the text is no such report. Headings of groups have no type. */
export function readMemorizedListing(text: string): ListedTemplate[] {
  const rows = Papa.parse<string[]>(text, { skipEmptyLines: 'greedy' }).data.map((row) =>
    row.map((cell) => cell.trim()),
  );
  const placeOf = (row: readonly string[], field: keyof typeof headings) =>
    row.findIndex((cell) => headings[field].includes(cell.toLowerCase()));
  // Name and type must stand in the same row, so titles above the headings are passed over.
  const headingIndex = rows.findIndex((row) => placeOf(row, 'name') >= 0 && placeOf(row, 'type') >= 0);
  if (headingIndex < 0) return [];
  const heading = rows[headingIndex]!;
  // A heading that is missing gives place -1, and row[-1] is undefined, so an absent column reads
  // as '' just like a row that is too short.
  const cell = (row: readonly string[], field: keyof typeof headings) => row[placeOf(heading, field)] ?? '';
  const found = rows.slice(headingIndex + 1).filter((row) => cell(row, 'name') && cell(row, 'type'));
  const format = findDateFormat(found.map((row) => cell(row, 'nextDate')).filter(Boolean));
  const sign = findDecimalSign(found.map((row) => cell(row, 'amount')));
  // An amount that can't be parsed becomes 0 and an unlisted frequency 'manual', so neither drops
  // the row. 'Every Two Weeks' is lowercased first and gives 'bi-weekly'.
  return found.map((row) => ({
    name: cell(row, 'name'),
    type: cell(row, 'type'),
    sourceAccount: cell(row, 'sourceAccount'),
    amount: centsToNumber(parseWrittenAmount(cell(row, 'amount'), sign) ?? 0),
    frequency: frequencies[cell(row, 'frequency').toLowerCase()] ?? 'manual',
    nextDate: parseCSVDate(cell(row, 'nextDate'), format),
  }));
}
