import assert from 'node:assert/strict';
import test from 'node:test';
import {
  calculateMemorizedTransactionDates,
  calculateNextDate,
  calculateNextOccurrence,
  firstDateAfter,
  upcomingDates,
} from './template-dates.ts';

test('steps go by the calendar, and a day that a month lacks runs on into the next', () => {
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
  assert.deepEqual(upcomingDates('2025-01-31', 'monthly', '2025-03-31'), ['2025-01-31', '2025-03-03']);
});

test('a template made from a document goes on after it, and never begins in the past', () => {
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
  assert.deepEqual(dates({ due_date_offset: 30 }), ['2025-01-31', '2025-03-02', '2025-04-02']);
  assert.deepEqual(dates({ original_invoice_date: '2025-02-03T00:00', due_date_offset: -2 }), [
    '2025-02-03',
    '2025-02-01',
    '2025-03-01',
  ]);
  assert.deepEqual(dates({ due_date_offset: 0, due_date: '2025-02-10' }), ['2025-01-31', '2025-02-10', '2025-03-03']);
});
