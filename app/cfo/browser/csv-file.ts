// Tables of these screens as files for spreadsheets.
import { saveFile } from '../../frame/browser/downloads.ts';
import { writeCsvRows } from '../../reports/common/report-table.ts';

export function saveCsv(name: string, rows: readonly (readonly unknown[])[]): void {
  // Spreadsheets know by the mark that it isn't in their country's own letters.
  saveFile(new File([`\uFEFF${writeCsvRows(rows)}`], `${name}.csv`, { type: 'text/csv;charset=utf-8' }));
}

/** 'Plan 2027 (draft)' is 'plan-2027-draft-' in the name of a file. */
export const fileWords = (text: string): string => text.replace(/[^a-z0-9]+/gi, '-').toLowerCase();
