/*
 * Enters 2000 equal transactions and looks up 2000 equal bank lines in a single call, to show that
 * no entry answers two of them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { database, query } from '../../frame/server/database.ts';
import { findExistingMatches } from './existing-entries.ts';

await useTestDatabase();

test('thousands of equal lines find as many equal entries, each its own', async () => {
  const { companyId, accounts } = await openBooks();
  // Each transaction debits Rent and credits Checking with 5. On Checking, debit minus credit is
  // -5, which is what the -500 cents of the line are compared with.
  await query(
    `WITH entry AS (
       INSERT INTO transactions (company_id, transaction_date, total_amount)
       SELECT $1, '2027-01-05', 5 FROM generate_series(1, 2000) RETURNING id, company_id, transaction_date
     )
     INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
     SELECT company_id, id, transaction_date, line.* FROM entry, (VALUES ($2::integer, 5, 0), ($3::integer, 0, 5)) line`,
    [companyId, accounts.Rent, accounts.Checking],
  );
  // The rows are brand new; without fresh statistics the planner could choose a plan for far
  // smaller tables.
  await query('ANALYZE transactions, transaction_entries');
  const line = { ledgerAccountId: accounts.Checking, date: '2027-01-05', cents: -500, description: 'COFFEE' };
  const matches = await findExistingMatches(
    database,
    companyId,
    Array.from({ length: 2000 }, () => line),
  );
  // An entry given to two lines would leave fewer than 2000 different ids.
  assert.equal(new Set(matches.map((match) => match?.transaction_id)).size, 2000);
});
