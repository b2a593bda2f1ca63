/*
 * Encrypts 300,000 bytes of text into a file, then checks how the file's ending, the parameters
 * noted beside it and the password decide whether `decryptBackup` gives the text back or refuses.
 */
import assert from 'node:assert/strict';
import { createWriteStream, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { test } from 'node:test';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { decryptBackup, startEncryption } from './file-encryption.ts';

test('an encrypted file opens by its password alone, and an older one with what stands beside it', async () => {
  const folder = makeTestFolder();
  const [file, older, plain] = ['new', 'older', 'plain'].map((name) => join(folder, name)) as [string, string, string];
  const books = 'books '.repeat(50_000);
  const encryption = await startEncryption('snow');
  await pipeline([Readable.from([Buffer.from(books)]), ...encryption.steps, createWriteStream(file)]);
  const noted = encryption.parameters();
  // GCM cipher text is as long as the plain text, so this cuts off just the 80 bytes of ending.
  writeFileSync(older, readFileSync(file).subarray(0, books.length));
  // The salt '00' would lead to another key: that case passes only because the file's own ending
  // wins.
  for (const [path, beside] of [
    [file, null],
    [file, { ...noted, salt: '00' }],
    [older, noted],
  ] as const) {
    await decryptBackup(path, plain, 'snow', beside);
    assert.equal(readFileSync(plain, 'utf8'), books);
    await assert.rejects(decryptBackup(path, plain, 'ice', beside), /Invalid password/);
  }
  await assert.rejects(decryptBackup(older, plain, 'snow', null), /metadata is missing/);
  // The 20 bytes left of the ending lack the mark, so they are read as cipher text and the tag no
  // longer fits.
  truncateSync(file, books.length + 20);
  await assert.rejects(decryptBackup(file, plain, 'snow', noted), /corrupted backup/);
});
