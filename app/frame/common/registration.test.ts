/*
 * Feeds bodies to the registration check, most of them made from one valid body with a field or
 * two changed, and compares the cleaned result or the refusal. Lengths on both sides of the limits
 * are covered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateUserRegistration } from './registration.ts';

/**
 * The blanks round the e-mail must go, those round the password must stay.
 */
const valid = { username: 'ann_b-1', email: ' ann@example.com ', password: ' secret ' };

test('a registration is cleaned, its password is not', () => {
  const checked = validateUserRegistration({ ...valid, plan: 'trial' });
  assert.deepEqual(checked, { valid: true, body: { ...valid, email: 'ann@example.com', plan: 'trial' } });
});

test('the first broken rule is named', () => {
  // Where e-mail and password are both wrong, the e-mail's sentence is expected, since its rule
  // stands first.
  const refusals: [changes: object | null, sentence: string][] = [
    [null, 'Username, email, and password are required'],
    [{ password: undefined }, 'Username, email, and password are required'],
    [{ username: 'ab' }, 'Username must be between 3 and 50 characters'],
    [{ username: 'a'.repeat(51) }, 'Username must be between 3 and 50 characters'],
    [{ username: 'ann.b' }, 'Username can only contain letters, numbers, underscores, and hyphens'],
    [{ email: 'ann', password: 'short' }, 'Please enter a valid email address'],
    [{ password: 'short' }, 'Password must be at least 6 characters long'],
    [{ password: 'p'.repeat(129) }, 'Password cannot exceed 128 characters'],
  ];
  // null skips the spread and is handed over as the body itself.
  for (const [changes, error] of refusals)
    assert.deepEqual(validateUserRegistration(changes && { ...valid, ...changes }), { valid: false, error });
  for (const changes of [{ username: 'abc' }, { username: 'a'.repeat(50) }, { password: 'p'.repeat(128) }])
    assert.equal(validateUserRegistration({ ...valid, ...changes }).valid, true);
});
