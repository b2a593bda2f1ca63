/*
 * Pins down the rules by which lines are matched to a statement, sorted and checked for oddities,
 * using a few made-up lines for each rule. The first two tests run a table of cases through one
 * assertion and pass the case as its message, so that a failure names it. Expected answers are
 * line ids or finding texts, never whole objects.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findDiscrepancies } from './discrepancies.ts';
import { type SortMode, sortLines } from './line-order.ts';
import { matchStatement } from './match-statement.ts';
import type { OpenLine } from './sessions.ts';

const line = (id: number, day: string, amount: number, more: Partial<OpenLine> = {}) =>
  ({ id, transaction_date: day, net_amount: amount.toFixed(2), is_reconciled: 0, ...more }) as OpenLine;

test('each line of a statement ticks the nearest equal one that is left', () => {
  const lines = [
    line(6, '2027-01-20', -45),
    line(5, '2027-01-11', 30),
    line(4, '2027-01-09', 30),
    line(3, '2027-01-03', -45),
    line(2, '2027-01-02', 100, { is_reconciled: 1 }),
    line(1, '2027-01-01', 100.01),
    line(0, '2027-01-03', 100),
  ];
  const cases: [statement: [date: string | null, amount: number][], ids: (number | null)[]][] = [
    [[['2027-01-19', -45]], [6]],
    [
      [
        ['2027-01-19', -45],
        ['2027-01-02', -45],
        ['2027-01-03', -45],
      ],
      [6, 3, null],
    ],
    [[['2027-01-10', 30]], [5]],
    [[[null, -45]], [6]],
    [[['2027-01-03', 45]], [null]],
    [[['2027-01-03', 100]], [2]],
    [[['2027-01-02', 100.006]], [1]],
    [
      [
        ['2027-01-03', 100],
        ['2027-01-03', 100],
      ],
      [2, 0],
    ],
    [[['2027-01-02', Number.NaN]], [null]],
  ];
  for (const [statement, ids] of cases) {
    const shown = statement.map(([date, amount]) => ({ date, amount, description: '', memo: '' }));
    assert.deepEqual(
      matchStatement(shown, lines).map((match) => match?.id ?? null),
      ids,
      JSON.stringify(statement),
    );
  }
});

test('names and check numbers order lines, and lines without one come last both ways', () => {
  const lines = [
    line(5, '2027-01-05', -5, { payee_name: 'beta', reference: '9' }),
    line(4, '2027-01-04', 40, { description: 'Alpha', reference: '10' }),
    line(3, '2027-01-03', -30, { reference: ' ' }),
    line(2, '2027-01-03', 7, { payee_name: 'Gamma', reference: '2217' }),
  ];
  const cases: Partial<Record<SortMode, number[]>> = {
    date_desc: [5, 4, 3, 2],
    date_asc: [2, 3, 4, 5],
    amount_desc: [4, 3, 2, 5],
    payee_asc: [4, 5, 2, 3],
    payee_desc: [2, 5, 4, 3],
    ref_asc: [5, 4, 2, 3],
    ref_desc: [2, 4, 5, 3],
  };
  for (const [mode, ids] of Object.entries(cases)) {
    const sorted = sortLines(lines, mode as SortMode, (each) => Number(each.net_amount));
    assert.deepEqual(
      sorted.map(({ id }) => id),
      ids,
      mode,
    );
  }
});

test('what looks odd among ticked lines is named', () => {
  const ticked = (id: number, day: string, amount: number) => line(id, day, amount, { is_reconciled: 1 });
  const odd = [
    ticked(1, '2026-10-02', 20),
    ticked(2, '2026-10-01', -20),
    ticked(3, '2027-01-01', 20),
    ticked(4, '2026-12-31', 0),
    ticked(5, '2026-12-31', 0),
    line(6, '2026-01-01', 20),
  ];
  assert.deepEqual(
    findDiscrepancies(odd, '2026-12-31').map((finding) => finding.split('\n')[1]),
    ['$20.00', '1 transaction(s) are more than 90 days old.', '1 transaction(s) are dated after the statement date.'],
  );
  // Amounts run from 1 to 101 so that no two are equal and volume is the one thing left to report:
  // 100 lines pass, 101 don't.
  const many = Array.from({ length: 101 }, (_, index) => ticked(index, '2026-12-31', index + 1));
  assert.equal(findDiscrepancies(many.slice(1), '2026-12-31').length, 0);
  assert.match(findDiscrepancies(many, '2026-12-31')[0]!, /^HIGH VOLUME:\n101/);
});
