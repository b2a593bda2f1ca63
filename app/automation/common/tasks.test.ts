/*
 * Checks reminders against fixed days: which day comes next, how near a due day is, and the words
 * for both. Each call that depends on today gets it as an argument, so the results don't change
 * with the clock. The tests share no state and can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatTaskDate, getScheduleDescription } from './task-words.ts';
import { calculateNextDueDate, dueStatusOf } from './tasks.ts';

// If today is the weekday asked for, the next one is 7 days ahead, not 0. Biweekly adds a week:
// Saturday is 1 day after Friday, so 8 days lead to January 9. Day 20 falls back to Monday, 3 plus
// 7 days ahead, on January 11.
test('the next day is counted from today', () => {
  // 1 January 2027 is a Friday, day 5.
  const cases: [type: string, day: number, today: string, next: string][] = [
    ['weekly', 5, '2027-01-01', '2027-01-08'],
    ['weekly', 6, '2027-01-01', '2027-01-02'],
    ['weekly', 0, '2027-01-01', '2027-01-03'],
    ['biweekly', 5, '2027-01-01', '2027-01-15'],
    ['biweekly', 6, '2027-01-01', '2027-01-09'],
    ['biweekly', 4, '2027-01-01', '2027-01-14'],
    ['biweekly', 20, '2027-01-01', '2027-01-11'],
    ['monthly', 20, '2027-01-05', '2027-02-20'],
    ['monthly', 15, '2027-01-31', '2027-02-15'],
    ['monthly', 31, '2028-01-05', '2028-02-29'],
    ['monthly', 0, '2027-12-31', '2028-01-01'],
    ['bimonthly', 31, '2027-02-28', '2027-04-30'],
    ['quarterly', 31, '2026-11-30', '2027-02-28'],
    ['yearly', 10, '2027-03-20', '2028-03-10'],
    ['yearly', 29, '2028-02-29', '2029-02-28'],
    ['now and then', 1, '2027-01-01', '2027-01-08'],
  ];
  for (const [type, day, today, next] of cases)
    assert.equal(calculateNextDueDate(type, day, today), next, `${type} ${day} from ${today}`);
});

test('lead days make a task upcoming before it is due', () => {
  // With one lead day the window ends on April 1, that day included, so April 2 is still future.
  const statusOf = (date: string | null, leadDays: number) => dueStatusOf(date, leadDays, '2027-03-31');
  assert.deepEqual(
    [
      statusOf(null, 9),
      statusOf('2027-03-30', 0),
      statusOf('2027-03-31', 0),
      statusOf('2027-04-01', 0),
      statusOf('2027-04-01', 1),
      statusOf('2027-04-02', 1),
    ],
    ['no_due_date', 'overdue', 'due_today', 'future', 'upcoming', 'future'],
  );
});

test('days and schedules in words', () => {
  const words = [
    null,
    '2027-03-01',
    '2027-03-02',
    '2027-03-05',
    '2027-03-08',
    '2027-03-09',
    '2028-01-02',
    '2027-02-28',
  ];
  // March 8, a week ahead, is the last day told as a distance; March 9 gets its date, and a day in
  // 2028 its year too.
  assert.deepEqual(
    [...words, '2027-01-20'].map((date) => formatTaskDate(date, '2027-03-01')),
    ['-', 'Today', 'Tomorrow', 'In 4 days', 'In 7 days', 'Mar 9', 'Jan 2, 2028', '1 day ago', '40 days ago'],
  );
  assert.deepEqual(
    [
      getScheduleDescription('weekly', 0),
      getScheduleDescription('biweekly', 9),
      getScheduleDescription('monthly', 22),
      getScheduleDescription('quarterly', 13),
      getScheduleDescription('now and then', 1),
    ],
    ['Every Sunday', 'Every 2 weeks on Monday', 'Monthly on the 22nd', 'Quarterly on the 13th', 'now and then'],
  );
});
