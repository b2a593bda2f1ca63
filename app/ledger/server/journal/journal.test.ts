/*
 * Follows entries from the rounding of their lines to the balances of the accounts, mostly against
 * a real database. Such tests open books of their own, post, void or delete in them, and compare
 * the balances once the transaction has ended, because changes are only noted while entries are
 * written. Amounts are chosen so that an entry lost, counted twice or left behind gives a
 * different sum.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import {
  applyBalanceChanges,
  journalTransaction,
  recalculateAllAccountBalances,
  recomputeAccountBalances,
} from './balances.ts';
import { beforeEntriesGo } from './entries-that-go.ts';
import { createTransaction, postEntries, writeCreditJournalEntry } from './journal.ts';
import { deleteEntriesOf, deleteTransaction } from './journal-delete.ts';
import { balanceLines, type EntryLine } from './journal-lines.ts';
import { voidEntry } from './void.ts';

useTestDatabase();

const header = { transaction_date: '2025-03-04' };

/**
 * Books of a new company, so tests don't see each other's sums. `balances` names only accounts
 * that aren't at zero, which is why expected results leave the others out.
 */
async function newBooks() {
  const { companyId, accounts } = await openBooks();
  const move = (debit: AccountName, credit: AccountName, amount: number): EntryLine[] => [
    { account_id: accounts[debit], debit: amount },
    { account_id: accounts[credit], credit: amount },
  ];
  return { companyId, accounts, move, balances: () => readBalances(companyId) };
}

test('lines are rounded to cents and stay in balance', () => {
  const unbalanced = { message: 'Journal entry does not balance (debits 100.01, credits 100.00)' };
  // Debits come back as positive cents, credits as negative ones. Three thirds of 100 round to
  // 9999 cents, and the missing cent goes to the first line. 12.30 and 0.615 pass against 12.92,
  // since 1230 + 62 = 1292; three times 4.305 doesn't, since 3 × 431 = 1293 and the exact sums
  // differ too. Lines that round to nothing drop out, unless there are no others.
  const cases: [debits: (number | string)[], credits: (number | string)[], cents: number[] | { message: string }][] = [
    [[33.333, 33.333, 33.334], [100], [3334, 3333, 3333, -10000]],
    [['100.004'], ['100'], [10000, -10000]],
    [[0.1, 0.2], [0.3], [10, 20, -30]],
    [[262.9], [262.9], [26290, -26290]],
    [[-5], [-5], [-500, 500]],
    [[100.01], [100], unbalanced],
    [[100.005], [100], unbalanced],
    [['12.30', 0.615], [12.92], [1230, 62, -1292]],
    [[4.305, 4.305, 4.305], [12.92], { message: 'Journal entry does not balance (debits 12.915, credits 12.920)' }],
    [
      [10, 0, 0.004],
      [10, ''],
      [1000, -1000],
    ],
    [[0], [0], [0, 0]],
    [[1e14], [1e14], { message: 'An amount is too large' }],
  ];
  for (const [debits, credits, expected] of cases) {
    const lines = [
      ...debits.map((debit) => ({ account_id: 1, debit })),
      ...credits.map((credit) => ({ account_id: 2, credit })),
    ];
    if (!Array.isArray(expected)) assert.throws(() => balanceLines(lines), expected);
    else
      assert.deepEqual(
        balanceLines(lines).map((line) => line.cents),
        expected,
      );
  }
});

test('postings to one account at the same moment all count', async () => {
  const { companyId, move, balances } = await newBooks();
  const directions = [move('Checking', 'Sales', 10), move('Rent', 'Checking', 1), move('Savings', 'Checking', 2)];
  // Each of the three directions is posted 40 times: by 20 transactions as their first entry and
  // by 20 as their second. Checking ends at 40 × 10 - 40 × 1 - 40 × 2 = 280.
  const postings = Array.from({ length: 60 }, (_, index) =>
    transaction(async (client) => {
      // Two entries in one transaction touch the accounts in changing order.
      await writeCreditJournalEntry(client, companyId, null, header, directions[index % 3]!);
      await writeCreditJournalEntry(client, companyId, null, header, directions[(index + 1) % 3]!);
    }),
  );
  await Promise.all(postings);
  assert.deepEqual(await balances(), { Checking: 280, Savings: 80, Sales: 400, Rent: 40 });
});

test('a deadlock costs nobody their entry', async () => {
  const { companyId, accounts, move, balances } = await newBooks();
  // Makes the deadlock certain: each transaction locks its first account and waits here until the
  // other has one too, then asks for the account the other holds. PostgreSQL ends one of them, and
  // `journalTransaction` has to run it again for both entries to count. The second run finds the
  // promise resolved and doesn't wait.
  const both = Promise.withResolvers<void>();
  let holders = 0;
  const post = (...order: AccountName[]) =>
    journalTransaction(async (client) => {
      for (const name of order) {
        await client.query('SELECT FROM accounts WHERE id = $1 FOR NO KEY UPDATE', [accounts[name]]);
        holders += 1;
        if (holders === 2) both.resolve();
        await both.promise;
      }
      await writeCreditJournalEntry(client, companyId, null, header, move('Checking', 'Sales', 10));
    });
  await Promise.all([post('Rent', 'Travel'), post('Travel', 'Rent')]);
  assert.deepEqual(await balances(), { Checking: 20, Sales: 20 });
});

test('of many entries a bad one is refused alone', async () => {
  const { companyId, move, balances } = await newBooks();
  const stranger = await newBooks();
  // Only the first and last may be posted, 10 + 50 = 60. The second is found out after it was
  // inserted, as its lines name accounts of another company, and is deleted again. The others are
  // refused before anything is written.
  const entries = [
    { header, lines: move('Checking', 'Sales', 10) },
    { header, lines: stranger.move('Checking', 'Sales', 20) },
    { header, lines: [...move('Checking', 'Sales', 30), { account_id: 1, debit: 1 }] },
    { header: { transaction_date: 'soon' }, lines: move('Checking', 'Sales', 40) },
    { header: { ...header, reference_number: 'x'.repeat(101) }, lines: move('Checking', 'Sales', 1) },
    { header: { ...header, description: 'half a \ud83d' }, lines: move('Checking', 'Sales', 1) },
    { header, lines: move('Checking', 'Sales', 1).map((line) => ({ ...line, memo: 'nothing\0' })) },
    { header, lines: move('Checking', 'Sales', 50) },
  ];
  const results = await transaction((client) =>
    postEntries(
      client,
      entries.map((entry) => ({ companyId, userId: null, ...entry })),
    ),
  );
  assert.deepEqual(
    results.map((result) => result instanceof Refusal),
    [false, true, true, true, true, true, true, false],
  );
  assert.deepEqual(await balances(), { Checking: 60, Sales: 60 });
  assert.deepEqual(await stranger.balances(), {});
});

test('an entry rolled back to a savepoint leaves the balances alone', async () => {
  const { companyId, accounts, move, balances } = await newBooks();
  await transaction(async (client) => {
    await writeCreditJournalEntry(client, companyId, null, header, move('Checking', 'Sales', 10));
    // The 99 was already noted as a balance change when the error comes. Going back to the
    // savepoint must drop that note along with the rows, or Checking would show 109.
    const failing = client.savepoint(async () => {
      await writeCreditJournalEntry(client, companyId, null, header, move('Checking', 'Sales', 99));
      throw new Error('changed my mind');
    });
    await assert.rejects(failing, /changed my mind/);
    await applyBalanceChanges(client);
    const { rows } = await client.query('SELECT balance FROM accounts WHERE id = $1', [accounts.Checking]);
    assert.equal(rows[0].balance, '10.00');
    // The 10 is already applied by now. If its note outlived that, the commit would add it again
    // and end at 25.
    await writeCreditJournalEntry(client, companyId, null, header, move('Checking', 'Sales', 5));
  });
  assert.deepEqual(await balances(), { Checking: 15, Sales: 15 });
});

test('a document takes all of its entries along, and nobody else’s', async () => {
  const { companyId, move, balances } = await newBooks();
  const owner = { type: 'invoice', id: 7 };
  const post = (id: number, amount: number) =>
    createTransaction(companyId, null, { ...header, owner: { ...owner, id } }, move('Checking', 'Sales', amount));
  const sale = await post(7, 10);
  await post(7, 3);
  await post(8, 50);
  // Voiding adds an entry that takes the sale back and belongs to the voided entry, not to the
  // invoice. `deleteEntriesOf` must find it all the same: left behind, it would pull Checking down
  // to 40.
  await transaction((client) => voidEntry(client, companyId, null, sale.id, owner));
  await transaction((client) => deleteEntriesOf(client, companyId, owner));
  assert.deepEqual(await balances(), { Checking: 50, Sales: 50 });
  const { rows } = await query('SELECT owner_id FROM transactions WHERE company_id = $1', [companyId]);
  assert.deepEqual(rows, [{ owner_id: 8 }]);
});

test('whoever hangs something on an entry of others hears before it goes, and may keep it', async () => {
  const { companyId, move, balances } = await newBooks();
  const { id } = await createTransaction(companyId, null, header, move('Checking', 'Sales', 60));
  const heard: string[] = [];
  let isPaid = true;
  beforeEntriesGo(async (client, { verb, entryIds }) => {
    // Nothing here takes the listener off again, so it must keep out of entries that aren't its
    // own.
    if (!entryIds.includes(id)) return [];
    // Finding both lines shows that the listener is asked while they still exist.
    const { rows } = await client.query('SELECT FROM transaction_entries WHERE transaction_id = ANY ($1)', [entryIds]);
    heard.push(`${verb} ${rows.length} lines`);
    if (isPaid) throw badRequest('Its commission was paid');
    return [];
  });
  const takeBack = () => journalTransaction((client) => voidEntry(client, companyId, null, id));
  await assert.rejects(deleteTransaction(id, companyId), /commission/);
  await assert.rejects(takeBack(), /commission/);
  assert.deepEqual(await balances(), { Checking: 60, Sales: 60 });
  isPaid = false;
  await takeBack();
  await deleteTransaction(id, companyId);
  assert.deepEqual(heard, ['delete 2 lines', 'void 2 lines', 'void 2 lines', 'delete 2 lines']);
});

test('damaged balances are summed up again, beside entries of the same transaction', async () => {
  const { companyId, accounts, move, balances } = await newBooks();
  // Every account gets 5 too much, also those without entries, which must return to zero.
  const damage = () => query('UPDATE accounts SET balance = balance + 5 WHERE company_id = $1', [companyId]);
  await createTransaction(companyId, null, header, move('Checking', 'Sales', 10));
  await damage();
  await transaction(async (client) => {
    await createTransaction(companyId, null, header, move('Rent', 'Checking', 4), client);
    // The sum already includes the 4 posted just before. Adding its noted change on top would
    // leave Checking at 2 and Rent at 8.
    await recalculateAllAccountBalances(client, companyId);
  });
  assert.deepEqual(await balances(), { Checking: 6, Sales: 10, Rent: 4 });
  await damage();
  await transaction(async (client) => {
    await createTransaction(companyId, null, header, move('Rent', 'Checking', 1), client);
    // There is nothing to await here: the new sums have to be in place once the transaction has
    // ended.
    recomputeAccountBalances(client, Object.values(accounts));
  });
  assert.deepEqual(await balances(), { Checking: 5, Sales: 10, Rent: 5 });
});
