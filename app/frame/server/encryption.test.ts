/*
 * Exercises key setup and the stored form of encrypted values against a test database. Both tests
 * share the one key that the encryption module holds, so their order matters: the first needs it
 * unset, the second establishes it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { query } from './database.ts';
import { decrypt, decryptOrPlain, encrypt, initEncryptionKey } from './encryption.ts';

await useTestDatabase();

test('nothing is encrypted under a key that no later start could have', async () => {
  assert.throws(() => encrypt('123-45-6789'), /not initialized/);
  // The form is checked before anything is assigned, so the rejected text leaves the key empty and
  // `encrypt` still throws afterwards.
  process.env.PAYROLL_ENCRYPTION_KEY = 'my secret';
  await assert.rejects(initEncryptionKey(query), /PAYROLL_ENCRYPTION_KEY must begin with 64 hexadecimal digits/);
  delete process.env.PAYROLL_ENCRYPTION_KEY;
  assert.throws(() => encrypt('123-45-6789'), /not initialized/);
});

test('values come back as they were, under the key that the database keeps', async () => {
  // Neither call finds a key yet, so both go on to establish one; the single row must hold the key
  // that was answered.
  const [key] = await Promise.all([initEncryptionKey(query), initEncryptionKey(query)]);
  const { rows } = await query("SELECT secret_value FROM app_secrets WHERE secret_name = 'payroll_encryption_key'");
  assert.deepEqual(rows, [{ secret_value: key }]);

  for (const value of ['x', 'sixteen letters!', 'Müller: 税務 🧾']) assert.equal(decrypt(encrypt(value)), value);
  // Padding is always added: one letter fills up to one block of 32 digits, sixteen letters take a
  // second block, hence 64.
  assert.match(encrypt('x') ?? '', /^[0-9a-f]{32}:[0-9a-f]{32}$/);
  assert.match(encrypt('sixteen letters!') ?? '', /^[0-9a-f]{32}:[0-9a-f]{64}$/);
  assert.notEqual(encrypt('x'), encrypt('x'));
  assert.deepEqual([encrypt(''), encrypt(null), decrypt('')], [null, null, null]);
  assert.throws(() => decrypt('plain text'));
  assert.deepEqual([decryptOrPlain('plain text'), decryptOrPlain(encrypt('hidden'))], ['plain text', 'hidden']);
});
