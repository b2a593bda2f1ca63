/*
 * Checks the round trip of a scenario draft, from fresh changes over the payload to a stored
 * scenario opened again, and the axis values that charts are drawn with. The fresh changes carry
 * their type as id and start on a fixed day, so the results don't depend on the current date.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { niceTicks } from '../nice-ticks.ts';
import { type DraftChange, draftOf, missingDetail, newChange, toPayload } from './draft.ts';
import { type AdjustmentType, adjustmentTypes, type WhatIfScenario } from './scenarios.ts';

test('a change says what it lacks, and is sent once it is whole', () => {
  const fresh = (type: AdjustmentType, fields: Partial<DraftChange> = {}) => ({
    ...newChange(type, type, '2027-03-01'),
    ...fields,
  });
  // Null stands where the preset values are enough: 5 percent, −10 percent and 2 weeks.
  assert.deepEqual(
    adjustmentTypes.map((type) => missingDetail(fresh(type))),
    [
      'the monthly cost per person',
      null,
      'which customer',
      'the amount per month',
      null,
      'the loan amount',
      null,
      'the amount',
    ],
  );
  const draft = {
    ...{ id: null, updated_at: null, name: '', description: '', base_forecast_id: null, horizon_weeks: 13 },
    adjustments: [
      fresh('one_off', { amount: '-50' }),
      fresh('loan', { amount: '1200', annual_rate: '' }),
      fresh('one_off', { amount: 0 }),
    ],
  };
  // The one-off of 0 is dropped as incomplete. The other keeps −50 although its sign was typed,
  // because the direction decides, and the loan's empty rate and repayment arrive as 0.
  const { name, adjustments } = toPayload(draft, { completeOnly: true });
  assert.deepEqual(
    [name, ...adjustments.map((each) => [each.amount, each.annual_rate, each.monthly_repayment])],
    ['Untitled scenario', [-50, undefined, undefined], [1200, 0, 0]],
  );
  assert.equal(toPayload(draft).adjustments.length, 3);
  // The cast allows a scenario with no more than this test needs.
  const stored = { id: 5, adjustments: [{ type: 'one_off', amount: -50 }] } as unknown as WhatIfScenario;
  const [opened] = draftOf(stored).adjustments;
  assert.deepEqual([opened!.amount, opened!.direction], [50, 'out']);
});

test('an axis has round values around all that is drawn', () => {
  assert.deepEqual(niceTicks(12_300, 87_900, 5).ticks, [0, 20_000, 40_000, 60_000, 80_000, 100_000]);
  assert.deepEqual(niceTicks(0, 0, 5).ticks, [-1, -0.5, 0, 0.5, 1]);
  // A single value has no span of its own, so the axis has to open one around it.
  const { low, high, ticks } = niceTicks(-42_000, -42_000, 4);
  assert.deepEqual([low, high, ticks.length], [-48_000, -36_000, 7]);
});
