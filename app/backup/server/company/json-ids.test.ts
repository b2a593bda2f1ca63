import assert from 'node:assert/strict';
import test from 'node:test';
import { exchangeIds } from './json-ids.ts';

test('an id within JSON is what its name says, or the type beside it', () => {
  const lines = [
    { account_id: 3, entity_type: 'vendor', entity_id: 5 },
    { entity_type: null, entity_id: 7 },
  ];
  const exchanged = exchangeIds({ lines, quantity: 9, itemIds: ['4'] }, (member, id) => `${member} ${id}`);
  assert.deepEqual(exchanged, {
    lines: [
      { account_id: 'account_id 3', entity_type: 'vendor', entity_id: 'vendor_id 5' },
      { entity_type: null, entity_id: 'entity_id 7' },
    ],
    quantity: 9,
    itemIds: ['itemIds 4'],
  });
});
