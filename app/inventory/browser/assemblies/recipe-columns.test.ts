/*
 * Checks that headings turn into column positions, with -1 for a column that isn't recognised, and
 * that rows are read through such positions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { guessColumns, recipeRows } from './recipe-columns.ts';

test('the columns of a file with recipes are found by their headings', () => {
  // `Qty/Unit` is reduced to `qtyunit`, which no list holds, so the third file's quantity stays
  // -1.
  for (const [headers, columns] of [
    ['Assembly,Component,Quantity,Yield %', [0, 1, 2, 3]],
    ['ItemInventoryAssemblyLineQuantity,FullName,ItemInventoryAssemblyLineItemRefFullName', [1, 2, 0, -1]],
    ['Item,Name,Part,Qty/Unit', [0, 2, -1, -1]],
  ] as const) {
    const found = guessColumns(headers.split(','));
    assert.deepEqual([found.assembly, found.component, found.quantity, found.yield], columns, headers);
  }
  // Position 2 lies past the end of this row and gives an empty text, while a yield column of -1
  // gives null.
  assert.deepEqual(recipeRows([[' Set ', 'Mug']], { assembly: 0, component: 1, quantity: 2, yield: -1 }), [
    { assembly: 'Set', component: 'Mug', quantity: '', yield_percent: null },
  ]);
});
