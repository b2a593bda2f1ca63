/*
 * Checks that the changes in the exported rows add up to the change of the total, using bare
 * figures cast to the full types.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Member, MemberFigures, Profitability } from '../../common/profitability/profitability.ts';
import { fileRows } from './profit-columns.ts';

test('changes add up, with those who bought nothing any more', () => {
  const figures = (revenue: number) => ({ revenue, contribution: revenue }) as MemberFigures;
  const member = (name: string, now: number, then: number): Member =>
    ({
      ...{ ...figures(now), name, comparison: figures(then) },
      change: { revenue: now - then, contribution: now - then, contribution_pct_pts: null },
    }) as Member;
  const data = {
    ...{ dimension_label: 'Customer', from: '2026-01-01', to: '2026-12-31', compare: 'prior_year', truncated: null },
    ...{ members: [member('Hotel', 500, 200)], unassigned: member('Unassigned', 0, -50) },
    ...{ totals: figures(500), comparison_totals: figures(850), tie_out: { ties: true } },
  } as unknown as Profitability;
  // The total was 850 before, of which Hotel and Unassigned explain 200 − 50 = 150. The other 700
  // belong to members now gone, and 300 + 50 − 700 gives the total's −350.
  const [head, ...rows] = fileRows(data, data.members);
  const change = head!.indexOf('Change in contribution');
  // The slice leaves out the blank row and the note.
  assert.deepEqual(
    rows.slice(0, 4).map((row) => [row[0], row[change]]),
    [
      ['Hotel', 300],
      ['Unassigned (no customer)', 50],
      ['Others of the comparison period', -700],
      ['Total (net income)', -350],
    ],
  );
});
