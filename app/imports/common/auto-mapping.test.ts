/*
 * Checks which existing record a given one is matched with, how surely and with what action:
 * accounts one by one, then customers through a whole run with its summary and the mappings
 * applied.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AutoMapper } from './auto-mapping.ts';

/**
 * The tests can share it because normalized names are kept per array of existing records, and each
 * test builds its own.
 */
const mapper = new AutoMapper();

test('Accounts are matched by name or number, else by the closest name', () => {
  const existing = [
    { id: 1, account_name: 'office supplies', account_type: 'Expense' },
    { id: 2, account_name: 'Utility', account_number: '1000', account_type: 'Expense' },
    { id: 3, account_name: 'Bank Service Charges', account_type: 'Current Liabilities' },
  ];
  const match = (account: object) => {
    const { targetAccount, confidence, matchType, action } = mapper.findBestAccountMatch(account, existing);
    return [targetAccount?.id ?? null, Number(confidence.toFixed(3)), matchType, action];
  };
  assert.deepEqual(match({ account_name: ' Office Supplies ' }), [1, 1, 'exact_name', 'map']);
  assert.deepEqual(match({ name: 'Power', account_number: '1000' }), [2, 1, 'account_number', 'map']);
  assert.deepEqual(match({ name: 'Power', account_number: '1000 ' }), [null, 0, 'no_match', 'create']);
  // Three edits in nine letters give 1 - 3/9, above the floor of 0.6 but too low to map.
  assert.deepEqual(match({ name: 'Utilities' }), [2, 0.667, 'fuzzy_name', 'review']);
  // Eight missing characters of twenty give exactly 0.6, and a name must score higher than that.
  assert.deepEqual(match({ name: 'Bank Charges' }), [null, 0, 'no_match', 'create']);
  // Three edits in fifteen characters give exactly 0.8: mapping takes more than that, needsReview
  // less.
  const [edge] = mapper.mapAccounts([{ name: 'Office Supplies' }], [{ account_name: 'Office Supply' }]);
  assert.deepEqual([edge!.confidence, edge!.action, edge!.needsReview], [0.8, 'review', false]);
  const created = mapper.findBestAccountMatch({ name: 'Trade', type: 'Accounts Payable' }, existing);
  assert.deepEqual([created.suggestedAccountNumber, created.suggestedParent?.id], ['2000', 3]);
  const unknown = mapper.findBestAccountMatch({ name: 'x', type: 'Other Income' }, existing);
  assert.deepEqual([unknown.suggestedAccountNumber, unknown.suggestedParent], ['9000', null]);
});

test('The first customer that matches exactly in any way wins, and sums tell what needs a look', () => {
  const existing = [
    { id: 1, customer_name: 'Harbor', phone: '(217) 555-0142', email: 'A@harbor.test' },
    { id: 2, customer_name: 'Ana Rivera' },
  ];
  // Harbor stands first and has the same ten digits as the first customer, so its phone wins
  // before the equal name of the second record is reached. The seven digits of the last one are
  // too few to be compared.
  const given = [
    { customer_name: 'Ana Rivera', phone: '217.555.0142' },
    { name: 'Somebody', email: 'a@Harbor.test ' },
    { name: 'Nobody', phone: '555-0142' },
  ];
  const results = mapper.autoMap({ customers: given }, { customers: existing });
  assert.deepEqual(
    results.customers.map(({ mapping, confidence }) => [
      mapping.targetCustomer?.id ?? null,
      mapping.matchType,
      confidence,
    ]),
    [
      [1, 'phone', 0.95],
      [1, 'email', 1],
      [null, 'no_match', 0],
    ],
  );
  assert.deepEqual(results.summary, { totalItems: 3, autoMapped: 2, needsReview: 1, confidence: 2 / 3 });
  assert.equal(mapper.applyMappings(results).customers.length, 2);
  // Without items the share is set to 0 instead of dividing by zero.
  assert.equal(mapper.autoMap({}, {}).summary.confidence, 0);
});
