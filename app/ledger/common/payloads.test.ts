/*
 * Holds the checks of accounts, customers and vendors to exact results. Each test passes one valid
 * body, then lays single changes over a valid one and expects the sentence of the rule that they
 * break.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateCustomerData, validateVendorData } from '../../parties/common/party-payload.ts';
import { validateAccountData } from './account-payload.ts';

test('an account needs a name, a known type and a sensible number and parent', () => {
  const valid = { accountName: ' Petty cash ', accountType: 'Bank', accountNumber: '' };
  // The parent stays the string '17', and detailType, which no rule mentions, has to survive in
  // the body.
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

  // An empty type breaks the rule on known types as well, yet the sentence about required fields
  // is expected, so the order of the rules matters.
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

test('customers and vendors are held to the same rules under their own name', () => {
  // An empty email is accepted as not given, and the notes must come back with their spaces,
  // unlike the name.
  const party = { email: '', zipCode: '12345-6789', notes: ' as typed ' };
  assert.deepEqual(validateCustomerData({ ...party, customerName: ' Acme ' }), {
    valid: true,
    body: { ...party, customerName: 'Acme' },
  });

  // The third case breaks two rules at once and pins that the email is reported before the phone.
  // The long texts are one character over their limits, such as 101 for 100.
  const refusals: [changes: object, sentence: string][] = [
    [{ vendorName: '  ' }, 'Vendor name is required'],
    [{ vendorName: 'A' }, 'Vendor name must be between 2 and 100 characters'],
    [{ email: 'nobody', phone: 'none' }, 'Please enter a valid email address'],
    [{ phone: 'none' }, 'Please enter a valid phone number'],
    [{ zipCode: '1234' }, 'Please enter a valid ZIP code (12345 or 12345-6789)'],
    [{ companyName: 'c'.repeat(101) }, 'Company name cannot exceed 100 characters'],
    [{ address: 'a'.repeat(256) }, 'Address cannot exceed 255 characters'],
    [{ city: 'c'.repeat(51) }, 'City cannot exceed 50 characters'],
    [{ state: 's'.repeat(51) }, 'State cannot exceed 50 characters'],
  ];
  // The changes are spread last so that they override both the name and the shared fields.
  for (const [changes, error] of refusals)
    assert.deepEqual(validateVendorData({ vendorName: 'Acme', ...party, ...changes }), { valid: false, error });
});
