/*
 * Checks the thousands separator of the count and the plural endings: entry loses its y, day keeps
 * it after a vowel, match takes es.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { countOf } from './words.ts';

test('one of a kind is named in the singular, all others in the plural of their noun', () => {
  const counts: [number, string][] = [
    [1, 'journal entry'],
    [0, 'journal entry'],
    [2, 'day'],
    [3, 'match'],
    [1200, 'line'],
  ];
  assert.deepEqual(
    counts.map(([count, noun]) => countOf(count, noun)),
    ['1 journal entry', '0 journal entries', '2 days', '3 matches', '1,200 lines'],
  );
});
