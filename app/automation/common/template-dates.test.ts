/*
 * Checks the dates of documents that templates create repeatedly: single steps, lists of coming
 * dates, missed runs, the first date after a source document, and due dates. A step past the end
 * of a month rolls over into the next, and several later expectations follow from that. Today is
 * passed in where it matters, so the results hold on whatever day the tests run.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { addDays } from '../../frame/common/dates.ts';
import {
  calculateMemorizedTransactionDates,
  calculateNextDate,
  calculateNextOccurrence,
  findLeftOutMonth,
  findMissed,
  firstDateAfter,
  upcomingDates,
} from './template-dates.ts';

test('steps go by the calendar, and a day that a month lacks runs on into the next', () => {
  // One month after January 31 would be February 31, which runs on to March 3, or to March 2 in a
  // leap year. Two steps at once give March 31, so they differ from two single steps in a row.
  const cases: [date: string, frequency: string, steps: number, next: string][] = [
    ['2025-03-08', 'weekly', 1, '2025-03-15'],
    ['2025-01-31', 'monthly', 1, '2025-03-03'],
    ['2024-01-31', 'monthly', 1, '2024-03-02'],
    ['2025-01-31', 'monthly', 2, '2025-03-31'],
    ['2025-11-30', 'quarterly', 1, '2026-03-02'],
    ['2025-08-31', 'semi-annually', 1, '2026-03-03'],
    ['2024-02-29', 'annually', 1, '2025-03-01'],
    ['2024-02-29', 'manual', 1, '2024-02-29'],
  ];
  for (const [date, frequency, steps, next] of cases) assert.equal(calculateNextDate(date, frequency, steps), next);
  assert.throws(() => calculateNextDate('2025-01-01', 'biweekly'), /^Error: Invalid frequency: biweekly$/);
  // The list goes on from the date before: after March 3 comes April 3, which is beyond the end,
  // so March 31 isn't in it.
  assert.deepEqual(upcomingDates('2025-01-31', 'monthly', '2025-03-31'), ['2025-01-31', '2025-03-03']);
  for (const [first, frequency, month] of [
    ['2025-01-31', 'monthly', '2025-02'],
    ['2025-03-31', 'monthly', '2025-04'],
    ['2025-11-30', 'quarterly', '2026-02'],
    ['2025-01-31', 'weekly', undefined],
    ['2025-01-28', 'monthly', undefined],
  ] as const)
    assert.equal(findLeftOutMonth(upcomingDates(first, frequency, null))?.month, month, `${first} ${frequency}`);
});

test('missed documents are counted by the dates that they would have had', () => {
  const run = { is_active: true, status: 'active', auto_create: true, days_in_advance: 3, template_data: {} };
  // Each first date lies 3 days after its run. On January 1 the run for January 4 isn't missed
  // yet, so the daily list ends with January 3. Counting stops at 1000 dates, and a manual
  // template has just one.
  const cases: [frequency: string, first: string, end: string | null, count: number, last: string][] = [
    ['daily', '2026-12-25', null, 10, '2027-01-03'],
    ['daily', '1990-01-01', null, 1000, '1992-09-26'],
    ['weekly', '2026-01-29', '2026-12-31', 49, '2026-12-31'],
    ['monthly', '2026-01-31', null, 12, '2027-01-03'],
    ['quarterly', '2020-01-31', null, 28, '2026-11-01'],
    ['annually', '2020-01-31', null, 7, '2026-01-31'],
    ['manual', '2020-01-31', null, 1, '2020-01-31'],
  ];
  for (const [frequency, first, end_date, count, last] of cases) {
    const template = { ...run, frequency, end_date, next_date: addDays(first, -3) } as Parameters<typeof findMissed>[0];
    assert.deepEqual(findMissed(template, '2027-01-01'), { count, first, last }, `${frequency} ${first}`);
  }
});

test('a template made from a document goes on after it, and never begins in the past', () => {
  // Quarters from June 30, 2025 reach December 30, 2026, which is already past, so March 30, 2027
  // comes first. Manual has no step and takes today instead.
  const cases: [date: string, frequency: string, first: string][] = [
    ['2027-01-01', 'monthly', '2027-02-01'],
    ['2026-12-31', 'weekly', '2027-01-07'],
    ['2025-06-30', 'quarterly', '2027-03-30'],
    ['2027-02-15', 'monthly', '2027-03-15'],
    ['2026-12-01', 'manual', '2027-01-01'],
  ];
  for (const [date, frequency, first] of cases) assert.equal(firstDateAfter(date, frequency, '2027-01-01'), first);
});

test('the document is due by its own offset, or on the date that an older template stores', () => {
  const template = { frequency: 'monthly', days_in_advance: 5, next_date: '2025-01-26' };
  const dates = (template_data: object) => {
    const now = calculateMemorizedTransactionDates({ ...template, template_data });
    return [
      now.invoiceDate,
      now.dueDate,
      calculateNextOccurrence({ ...template, template_data }, now.invoiceDate).dueDate,
    ];
  };
  // 30 days after January 31 is March 2. The next invoice falls on March 3, and its due date is
  // counted from there to April 2.
  assert.deepEqual(dates({ due_date_offset: 30 }), ['2025-01-31', '2025-03-02', '2025-04-02']);
  assert.deepEqual(dates({ original_invoice_date: '2025-02-03T00:00', due_date_offset: -2 }), [
    '2025-02-03',
    '2025-02-01',
    '2025-03-01',
  ]);
  // The stored due date holds for the current document; the next one is due by the offset of 0, on
  // its own date, March 3.
  assert.deepEqual(dates({ due_date_offset: 0, due_date: '2025-02-10' }), ['2025-01-31', '2025-02-10', '2025-03-03']);
});
