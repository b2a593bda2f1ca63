/*
 * Runs `exchangeIds` and `tableMeant` together over nested lines, without a database, to pin down
 * which table each id is taken to belong to.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { exchangeIds, tableMeant } from './json-ids.ts';

test('an id within JSON is what its name says, or else the type beside it', () => {
  const tables = new Set(['accounts', 'transactions', 'vendors', 'checks', 'items']);
  const catalog = {
    tableCalled: (word: string) => (tables.has(`${word.toLowerCase()}s`) ? `${word.toLowerCase()}s` : null),
  };
  const lines = [
    { account_id: 3, account_type: 'Bank', entity_type: 'vendor', entity_id: 5 },
    { entity_type: null, entity_id: 7 },
    { transaction_id: 8, transaction_type: 'Check' },
  ];
  // The callback answers the table's name before the id, so the result shows each choice.
  // `itemIds` hands its name down to its elements, `sales_account_id` is found by its last word,
  // and `quantity` never reaches the callback.
  const exchanged = exchangeIds(
    { lines, quantity: 9, itemIds: ['4'], sales_account_id: 6 },
    (member, id, type) => `${tableMeant(catalog, member, type)} ${id}`,
  );
  assert.deepEqual(exchanged, {
    lines: [
      { account_id: 'accounts 3', account_type: 'Bank', entity_type: 'vendor', entity_id: 'vendors 5' },
      { entity_type: null, entity_id: 'null 7' },
      { transaction_id: 'transactions 8', transaction_type: 'Check' },
    ],
    quantity: 9,
    itemIds: ['items 4'],
    sales_account_id: 'accounts 6',
  });
});
