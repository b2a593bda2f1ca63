/*
 * Runs validateAccountData on one accepted account and on a table of changes that each make it
 * fail with a given sentence.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateAccountData } from './account-payload.ts';

test('an account needs a name, a known type and a sensible number and parent', () => {
  // The spaces and the empty number are deliberate: the expected body holds the trimmed name and
  // null.
  const valid = { accountName: ' Petty cash ', accountType: 'Bank', accountNumber: '' };
  assert.deepEqual(validateAccountData({ ...valid, parentAccountId: '17', detailType: 'Cash' }), {
    valid: true,
    body: {
      accountName: 'Petty cash',
      accountType: 'Bank',
      accountNumber: null,
      parentAccountId: '17',
      detailType: 'Cash',
    },
  });
  assert.equal(validateAccountData({ ...valid, accountType: 'Other Expense' }).valid, true);

  // Each change is laid over the valid account. A name of spaces counts as missing, while 'x' gets
  // as far as the length rule. The array [17] is refused although Number([17]) is 17.
  const refusals: [changes: object, sentence: string][] = [
    [{ accountType: '' }, 'Account name and type are required'],
    [{ accountName: '   ' }, 'Account name and type are required'],
    [{ accountName: 'x' }, 'Account name must be between 2 and 100 characters'],
    [
      { accountNumber: '12 00' },
      'Invalid account number format. Use only letters, numbers, hyphens, and underscores (max 20 characters)',
    ],
    [{ accountType: 'Expenses' }, 'Invalid account type selected'],
    ...['0', '-3', '2.5', 0, 'x', [17]].map((parentAccountId): [object, string] => [
      { parentAccountId },
      'Invalid parent account ID',
    ]),
  ];
  for (const [changes, error] of refusals)
    assert.deepEqual(validateAccountData({ ...valid, ...changes }), { valid: false, error });
});
