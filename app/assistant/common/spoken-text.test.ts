/*
 * Checks the plain text functions by calling them directly, without server or browser. Expected
 * lengths follow from the limits in `spoken-text.ts`, 220, 600 and 900 characters, so they change
 * with them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chunkText, cleanForSpeech, wakeMatch, withoutNoises } from './spoken-text.ts';

test('only words are spoken', () => {
  const cases: [string | null, string][] = [
    ['**Acme** is owed 100 — see https://example.com/a?b=1 👍', 'Acme is owed 100 — see link'],
    ['```\ncode\n```', ''],
    ['# Title\n> a | b', 'Title a b'],
    [null, ''],
  ];
  for (const [text, spoken] of cases) assert.equal(cleanForSpeech(text), spoken);
});

test('a text is divided so that the voice begins soon and no clip is long', () => {
  const lengths = (text: string) => chunkText(text).map((chunk) => chunk.length);
  // Without a full stop all 1500 letters are one sentence, which is cut hard at 900.
  assert.deepEqual(lengths('x'.repeat(1500)), [900, 600]);
  assert.deepEqual(chunkText('One. Two!'), ['One. Two!']);
  assert.deepEqual(lengths(`${'a'.repeat(299)}. Short.`), [300, 6]);
  // Each sentence has 21 characters with its space: ten fit into the first clip (210), then 28
  // into the next (588).
  const many = 'Nineteen letters in. '.repeat(60);
  const [first, ...others] = lengths(many);
  assert.ok(first! <= 220 && others.length > 1 && others.every((length) => length <= 600));
  assert.equal(chunkText(many).join(' '), many.trim());
  assert.deepEqual(chunkText('He said "stop." Then 3.5 more'), ['He said "stop." Then 3.5 more']);
  assert.deepEqual(chunkText('...'), ['...']);
});

test('a name is heard with a letter or two wrong, and not in other words', () => {
  const names = ['Wrenlo', 'Velka', 'Élodie'];
  // "Renlow" is two edits from "wrenlo", which six letters allow; "vel ka" matches only once its
  // space is gone.
  for (const heard of ['Hey Velka, hello', 'welka', 'Renlow?', 'vel ka', 'elodie'])
    assert.ok(wakeMatch(heard, names), heard);
  for (const heard of ['', 'well', 'the vendor', 'balance']) assert.ok(!wakeMatch(heard, names), heard);
  assert.ok(!wakeMatch('anything', ['', '  ']));
  assert.equal(withoutNoises('[BLANK_AUDIO] (keys clicking)'), '');
});
