/*
 * Checks pairDocuments with a table of small cases, each giving invoices, bills and the pairs of
 * ids expected from them. The cases cover the order of preference, the limits of the tolerance and
 * the match of seller and buyer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pairDocuments } from './matching.ts';

/**
 * The sides are given just where a document departs from the default of its list.
 */
type Written = [id: number, day: number, cents: number, sides?: [companyId: number, partnerId: number]];

const documents = (sides: [number, number], written: Written[]) =>
  written.map(([id, day, cents, [companyId, partnerId] = sides]) => {
    // Date.parse needs the two-digit day of the ISO form, so day 8 is written as 08.
    return { id, companyId, partnerId, date: `2026-03-${String(day).padStart(2, '0')}`, cents };
  });

test('an invoice gets the closest bill of the other company, and each document one partner', () => {
  const cases: [what: string, invoices: Written[], bills: Written[], pairs: [number, number][]][] = [
    [
      'the amount goes before the date',
      [[1, 10, 5000]],
      [
        [7, 10, 5050],
        [8, 15, 5000],
      ],
      [[1, 8]],
    ],
    [
      'then the date, in either direction',
      [[1, 10, 5000]],
      [
        [7, 14, 5000],
        [8, 8, 5000],
      ],
      [[1, 8]],
    ],
    [
      'then the older record',
      [
        [2, 10, 5000],
        [1, 10, 5000],
      ],
      [
        [9, 10, 5000],
        [8, 10, 5000],
      ],
      [
        [1, 8],
        [2, 9],
      ],
    ],
    [
      'the closer pair wins over the earlier invoice',
      [
        [1, 10, 5060],
        [2, 10, 5000],
      ],
      [[7, 10, 5000]],
      [[2, 7]],
    ],
    ['both limits belong to the range', [[1, 10, 5000]], [[7, 17, 5100]], [[1, 7]]],
    [
      'a cent or a day beyond it is none',
      [[1, 10, 5000]],
      [
        [7, 10, 5101],
        [8, 18, 5000],
      ],
      [],
    ],
    [
      'only the two sides of one sale',
      [[1, 10, 5000]],
      [
        [7, 10, 5000, [3, 1]],
        [8, 10, 5000, [2, 3]],
      ],
      [],
    ],
  ];
  for (const [what, invoices, bills, expected] of cases) {
    // Company 1 sells to company 2, so the bills name the sides the other way round. With this
    // tolerance, 5100 on day 17 still matches 5000 on day 10.
    const pairs = pairDocuments(documents([1, 2], invoices), documents([2, 1], bills), { cents: 100, days: 7 });
    const ids = pairs.map(({ invoice, bill }) => [invoice.id, bill.id]);
    assert.deepEqual(ids, expected, what);
  }
});
