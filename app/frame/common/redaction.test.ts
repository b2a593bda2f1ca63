/*
 * Compares a redacted body with the expected copy, and the body with a clone taken before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { filterSensitiveData } from './redaction.ts';

test('sensitive fields are hidden at any depth and the original stays whole', () => {
  const sentAt = new Date(0);
  // The text 'token' in the list stays, since only field names count. The Date is no plain object
  // and passes through.
  const body = { Password: 'x', client_secret: { apiKey: 'y', id: 1 }, users: [{ token: { a: 1 } }, 'token'], sentAt };
  const original = structuredClone(body);
  assert.deepEqual(filterSensitiveData(body), {
    Password: '[REDACTED]',
    client_secret: { apiKey: '[REDACTED]', id: 1 },
    users: [{ token: '[REDACTED]' }, 'token'],
    sentAt,
  });
  assert.deepEqual(body, original);
  assert.deepEqual([null, 'secret', 3].map(filterSensitiveData), [null, 'secret', 3]);
});
