/*
 * Checks how a payment and a set of credits are spread over bills, in the order in which the bills
 * are given. Amounts are whole cents, written so that 60_00 reads as 60.00.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { allocateCash, allocateCredits, creditUses } from './bill-allocation.ts';

const bill = (id: number, dueCents: number, creditCents = 0) => ({ id, dueCents, creditCents });

test('a payment pays what is due first, and what credits leave of it', () => {
  const cases: [paidCents: number, cash: [number, number][], rest: number][] = [
    [
      100_00,
      [
        [1, 60_00],
        [2, 40_00],
      ],
      0,
    ],
    [
      200_00,
      [
        [1, 60_00],
        [2, 70_00],
        [3, 5_00],
      ],
      65_00,
    ],
    [10_00, [[1, 10_00]], 0],
    [0, [], 0],
  ];
  // Bill 3 needs 25 - 20 = 5 in cash, and bill 4 is covered by credit and gets no entry. Of 200,
  // 60 + 70 + 5 are used and 65 remain.
  const bills = [bill(1, 60_00), bill(2, 70_00), bill(3, 25_00, 20_00), bill(4, 10_00, 10_00)];
  for (const [paidCents, cash, rest] of cases)
    assert.deepEqual(allocateCash(bills, paidCents), { cash: new Map(cash), rest });
});

test('the oldest credit is used up first, over as many bills as it takes', () => {
  const spread = allocateCredits([bill(1, 40_00), bill(2, 60_00)], 80_00);
  assert.deepEqual(
    [...spread],
    [
      [1, 40_00],
      [2, 40_00],
    ],
  );
  const credits = [
    { id: 7, remainingCents: 30_00 },
    { id: 8, remainingCents: 50_00 },
  ];
  // Credit 7 runs out on bill 1, so credit 8 adds the missing 10 and has 40 left for bill 2. Bill
  // 3 has no credit assigned and doesn't appear.
  assert.deepEqual(creditUses([bill(1, 40_00, 40_00), bill(2, 60_00, 40_00), bill(3, 9_00)], credits), [
    { credit_id: 7, bill_id: 1, cents: 30_00 },
    { credit_id: 8, bill_id: 1, cents: 10_00 },
    { credit_id: 8, bill_id: 2, cents: 40_00 },
  ]);
});
