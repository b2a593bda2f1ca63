/*
 * Runs the validators of customers and vendors directly, without a server. The customer passes
 * with its name trimmed, and the vendor is refused once for each broken rule, with the exact
 * sentence expected.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateCustomerData, validateVendorData } from './party-payload.ts';

test('customers and vendors are held to the same rules under their own name', () => {
  // Valid for either kind: an empty e-mail counts as not given, and the spaces around the notes
  // must come back untouched.
  const party = { email: '', zipCode: '12345-6789', notes: ' as typed ' };
  assert.deepEqual(validateCustomerData({ ...party, customerName: ' Acme ' }), {
    valid: true,
    body: { ...party, customerName: 'Acme' },
  });

  // A name of two spaces is trimmed to nothing first, so it is missing rather than too short. The
  // row with both a bad e-mail and a bad phone pins the order: the e-mail is reported.
  const refusals: [changes: object, sentence: string][] = [
    [{ vendorName: '  ' }, 'Vendor name is required'],
    [{ vendorName: 'A' }, 'Vendor name must be between 2 and 100 characters'],
    [{ email: 'nobody', phone: 'none' }, 'Please enter a valid email address'],
    [{ phone: 'none' }, 'Please enter a valid phone number'],
    [{ zipCode: '1234' }, 'Please enter a valid ZIP code (12345 or 12345-6789)'],
    [{ zipCode: 'SW1A 1AA', country: 'USA' }, 'Please enter a valid ZIP code (12345 or 12345-6789)'],
    [{ companyName: 'c'.repeat(101) }, 'Company name cannot exceed 100 characters'],
    [{ address: 'a'.repeat(256) }, 'Address cannot exceed 255 characters'],
    [{ city: 'c'.repeat(51) }, 'City cannot exceed 50 characters'],
    [{ state: 's'.repeat(51) }, 'State cannot exceed 50 characters'],
  ];
  for (const [changes, error] of refusals)
    assert.deepEqual(validateVendorData({ vendorName: 'Acme', ...party, ...changes }), { valid: false, error });
  assert.ok(validateCustomerData({ customerName: 'Acme', zipCode: 'SW1A 1AA', country: 'United Kingdom' }).valid);
});
