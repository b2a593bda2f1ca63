/*
 * Puts five pairs of counts through the notice and compares text, kind and whether matching opens.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildBankSyncNotification } from './sync-notice.ts';

test('a sync tells how many lines are new and how many were there', () => {
  // Staged count, duplicate count, text, opensMatching. 0 with 1 and 0 with 2 are both there
  // because noun and pronoun change with the number: "it was" against "they were all".
  const cases: [number, number, string, boolean][] = [
    [3, 1, 'Synced 3 new transactions (1 already imported — skipped). Ready for matching.', true],
    [1, 0, 'Synced 1 transaction. Ready for matching.', true],
    [0, 1, 'Teller returned 1 transaction, but it was already imported previously. Nothing new to review.', false],
    [
      0,
      2,
      'Teller returned 2 transactions, but they were all already imported previously. Nothing new to review.',
      false,
    ],
    [0, 0, 'No new transactions to import', false],
  ];
  for (const [stagedCount, duplicateCount, text, opensMatching] of cases) {
    const notice = buildBankSyncNotification({ stagedCount, duplicateCount });
    // Compares the whole object, so a further property of the notice fails here too.
    assert.deepEqual(notice, { text, kind: opensMatching ? 'success' : 'info', opensMatching });
  }
});
