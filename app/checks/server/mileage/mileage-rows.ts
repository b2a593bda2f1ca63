// Finds the trips in the table of a file. Titles may stand above its headings and sums below the last trip.
import { readText } from '../../../frame/common/body-columns.ts';
import { utcDateStr } from '../../../frame/common/local-dates.ts';
import { centsToNumber, parseAmount } from '../../../frame/common/money.ts';
import { findDateFormat, parseCSVDate } from '../../../frame/common/written-dates.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type ImportedTrip, readDistance, tripCategories } from '../../common/mileage.ts';

/** Which headings name a field, by words that they hold. Each heading serves the first field that wants it. */
const headings = {
  trip_date: /\bdate\b|^day$/,
  file_deduction: /deduct|\bamount\b|\bvalue\b/,
  distance: /^(?!.*\b(?:rate|odometer)\b).*(?:distance|miles|mileage|kilomet)/,
  vehicle_name: /vehicle|\bcar\b/,
  purpose: /purpose|reason|description/,
  category: /type|category|classification/,
  start_location: /^(?!.*\b(?:time|odometer|date)\b).*\b(?:start|from|origin)\b/,
  end_location: /^(?!.*\b(?:time|odometer|date)\b).*\b(?:end|to|destination)\b/,
  notes: /notes?\b|memo|comment/,
};
type Field = keyof typeof headings;

/** Titles and a date stand above the headings of some exports, but not a whole page of them. */
const mostRowsAbove = 25;

export function mileageParseRows(rows: readonly (readonly unknown[])[]): { trips: ImportedTrip[] } {
  const texts = rows.map((cells) =>
    cells.map((cell) => (cell instanceof Date ? utcDateStr(cell) : String(cell ?? '').trim())),
  );
  const top = texts.slice(0, mostRowsAbove).findIndex((cells) => {
    const columns = findColumns(cells);
    return columns.has('trip_date') && columns.has('distance');
  });
  if (top < 0)
    throw badRequest('No trips were found in this file. It needs a row of headings with a date and a distance.');
  const columns = findColumns(texts[top]!);
  const cell = (cells: readonly string[], field: Field) => cells[columns.get(field) ?? -1] ?? '';
  // Sums and notes below the trips have no date.
  const lines = texts.slice(top + 1).filter((cells) => /\d/.test(cell(cells, 'trip_date')));
  if (lines.length === 0) throw badRequest('This file holds no trips. Choose other dates and export it again.');
  const days = lines.map((cells) => withoutTime(cell(cells, 'trip_date')));
  const format = findDateFormat(days.filter((day) => !beginsWithYear(day)));
  const trips = lines.map((cells, index) => {
    const text = (field: Field) => readText(cell(cells, field));
    const deduction = parseAmount(cell(cells, 'file_deduction'));
    return {
      trip_date: readDay(days[index]!, format),
      distance: readDistance(plainNumber(cell(cells, 'distance'))),
      start_location: text('start_location'),
      end_location: text('end_location'),
      purpose: text('purpose'),
      vehicle_name: text('vehicle_name'),
      category: readCategory(cell(cells, 'category')),
      file_deduction: deduction === null ? null : centsToNumber(deduction),
      notes: text('notes'),
    };
  });
  return { trips };
}

function findColumns(cells: readonly string[]): Map<Field, number> {
  const names = cells.map((cell) => cell.toLowerCase());
  const taken = new Map<Field, number>();
  for (const [field, words] of Object.entries(headings) as [Field, RegExp][]) {
    const place = names.findIndex((name, index) => words.test(name) && ![...taken.values()].includes(index));
    if (place >= 0) taken.set(field, place);
  }
  return taken;
}

function withoutTime(text: string): string {
  return text.replace(/[T ,]+\d{1,2}:\d{2}.*$/, '');
}

/** Spreadsheets hold real dates beside typed ones. These are clear by themselves and say nothing of the others. */
function beginsWithYear(day: string): boolean {
  return /^\d{4}\D/.test(day);
}

/** Months may be written out, too. */
function readDay(text: string, format: string): string | null {
  const day = parseCSVDate(text, beginsWithYear(text) ? 'YYYY-MM-DD' : format);
  if (day || !/[a-z]{3}/i.test(text)) return day;
  const moment = new Date(`${text} UTC`);
  return Number.isNaN(moment.getTime()) ? null : utcDateStr(moment);
}

function readCategory(text: string): string {
  const word = text.toLowerCase();
  return Object.keys(tripCategories).find((category) => word.startsWith(category)) ?? 'business';
}

/** '1,012.5 mi' and '12,5 km' as numbers are written in code. */
function plainNumber(distance: string): string {
  return distance.replace(/,(?=\d{3}\b)|\s*[a-z]+\.?$/gi, '').replace(',', '.');
}
