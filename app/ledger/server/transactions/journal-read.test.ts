/*
 * Books three entries through the journal and reads them back by account, by page and by id,
 * against the test database. The expectations rest on dates first and ids second, so both the
 * dates and the order of booking matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { createTransaction } from '../journal/journal.ts';
import { getTransactionById, getTransactionsByAccount, getTransactionsByCompany } from './journal-read.ts';

useTestDatabase();

test('entries are read newest first, the lines of an account in the order of their days', async () => {
  const { companyId, accounts } = await openBooks();
  const book = async (date: string, debit: AccountName, credit: AccountName, amount: number) => {
    const lines = [
      { account_id: accounts[debit], debit: amount },
      { account_id: accounts[credit], credit: amount },
    ];
    return (await createTransaction(companyId, null, { transaction_date: date }, lines)).id;
  };
  // The check is booked before the older deposit, so sorting by id alone would fail; it shares its
  // day with the sale, so the id breaks that tie.
  const check = await book('2025-03-05', 'Rent', 'Checking', 30);
  const deposit = await book('2025-03-01', 'Checking', 'Sales', 100);
  const sale = await book('2025-03-05', 'Checking', 'Sales', 50);

  const running = async (account: AccountName) =>
    (await getTransactionsByAccount(accounts[account], companyId)).map((line) => [
      line.id,
      Number(line.running_balance),
    ]);
  assert.deepEqual(await running('Checking'), [
    [deposit, 100],
    [check, 70],
    [sale, 120],
  ]);
  // Credits raise an income account: 0 + 100 = 100, then 100 + 50 = 150.
  assert.deepEqual(await running('Sales'), [
    [deposit, 100],
    [sale, 150],
  ]);

  // Newest first is sale, check, deposit; an offset of 1 skips the sale.
  const page = await getTransactionsByCompany(companyId, 2, 1);
  assert.deepEqual(
    page.map((entry) => entry.id),
    [check, deposit],
  );
  assert.deepEqual(
    page[1]!.entries.map(({ account_name, debit, credit }) => [account_name, debit, credit]),
    [
      ['Checking', 100, 0],
      ['Sales', 0, 100],
    ],
  );
  assert.equal((await getTransactionById(check, companyId))?.id, check);
  // An id that exists under another company gives null, not an error.
  assert.equal(await getTransactionById(check, companyId + 1), null);
});
