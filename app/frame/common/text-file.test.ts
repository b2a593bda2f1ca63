/*
 * Decodes one text from four encodings and expects it back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeText } from './text-file.ts';

test('files are read in whichever way their program wrote them', () => {
  const text = 'Café;12,50 €';
  const marked = Buffer.from(`\uFEFF${text}`, 'utf16le');
  assert.equal(decodeText(marked), text);
  assert.equal(decodeText(Buffer.from(marked).swap16()), text);
  assert.equal(decodeText(Buffer.from(`\uFEFF${text}`)), text);
  // In windows-1252 these bytes are é and €; they are no valid UTF-8, which starts the fallback.
  assert.equal(decodeText(Buffer.from('Caf\xe9;12,50 \x80', 'latin1')), text);
});
