/*
 * Posts one ordinary entry and reads it through both journal views, which must show the same rows.
 * As the view without pay writes its columns out by hand, a column that is added to a table and
 * forgotten there fails here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from './journal.ts';
import { journalWithoutPay, wholeJournal } from './journal-view.ts';

useTestDatabase();

test('entries that are no secret are the same for all readers, column by column', async () => {
  const { companyId, accounts } = await openBooks();
  const lines = [
    { account_id: accounts.Rent, debit: 30, memo: 'March', entity_name: 'Ann' },
    { account_id: accounts.Checking, credit: 30 },
  ];
  await createTransaction(companyId, null, { transaction_date: '2026-03-01', description: 'Rent' }, lines);
  for (const part of ['entries', 'lines', 'countedLines'] as const) {
    const [whole, seen] = await Promise.all(
      [wholeJournal, journalWithoutPay].map((journal) => query(`SELECT * FROM ${journal[part]} shown ORDER BY id`)),
    );
    // Two empty results would be equal as well and prove nothing.
    assert.ok(whole!.rows.length > 0);
    assert.deepEqual(seen!.rows, whole!.rows);
  }
});
