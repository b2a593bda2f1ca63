/*
 * Checks how cells, dates, amounts, file extensions and headings are read, mostly as tables of
 * input and expected result that one helper runs through.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { columnFinder, detectFileFormat, parseAmount, parseFlexibleDate, processExcelValue } from './file-values.ts';

function checkCases<Given, Result>(read: (given: Given) => Result, cases: readonly (readonly [Given, Result])[]): void {
  // The input serves as the message, so a failure names its case.
  for (const [given, expected] of cases) assert.deepEqual(read(given), expected, String(given));
}

test('Cells, dates, amounts and file names of lists', () => {
  checkCases(detectFileFormat, [
    ['.xls', 'excel'],
    ['.txt', 'csv'],
    ['.dat', 'csv'],
    ['', 'csv'],
    ['constructor', 'csv'],
  ]);
  // Serial 45658 counts 45656 days from January 1, 1900, and a fraction is only the time of day.
  // Both limits, 25000 and 100000, stay numbers, as does 73051, which would fall in 2100.
  checkCases<unknown, unknown>(processExcelValue, [
    [null, ''],
    [45_658, '2025-01-01'],
    [45_658.75, '2025-01-01'],
    [25_000, 25_000],
    [100_000, 100_000],
    [73_051, 73_051],
    [new Date('2025-01-01T00:00:00Z'), '2025-01-01'],
    ['$ 1,234.50', '1,234.50'],
    ['-$5', '-$5'],
    ['(5.00)', '(5.00)'],
    [' Rent ', 'Rent'],
  ]);
  checkCases(parseFlexibleDate, [
    ['1/5/2024', '2024-01-05'],
    ['13/05/2024', '2024-05-13'],
    ['2024-1-5', '2024-01-05'],
    ['05.01.2024', '2024-05-01'],
    ['5 March 2024', '2024-03-05'],
    ['02/30/2024', null],
    ['', null],
    ['Total', null],
  ]);
  checkCases<string | number, number>(parseAmount, [
    ['(1,234.50)', -1234.5],
    ['$ 1,000', 1000],
    ['12.5 CR', 12.5],
    ['€1.234,56', 1.23456],
    ['USD 100', 0],
    [0, 0],
  ]);
});

test('A heading serves the first field that wants it', () => {
  const findColumn = columnFinder(['Date', 'Transaction Date', 'Number']);
  // Order counts: the first call takes Date, leaving the second only a partial match. Three
  // letters are too short to match within Number.
  assert.deepEqual([['date'], ['date'], ['num']].map(findColumn), ['Date', 'Transaction Date', null]);
});
