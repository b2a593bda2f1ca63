/*
 * Runs closings, reopenings and previews against a database and compares the balances that they
 * leave. Each test opens books of its own through newBooks, posts entries of two lines and then
 * closes or reopens years by their last day. The earlier tests follow amounts through several
 * years, including moved year ends and late postings. The last three put transactions in each
 * other's way on purpose, so the order in which they take locks and wait is part of what they
 * prove.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { raiseBarrier } from '../../../../tools/testing/barrier.ts';
import { type AccountName, openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { createTransaction } from '../journal/journal.ts';
import { setLockDate } from './period-lock.ts';
import { closeFiscalYear, listClosings, previewUnclosedYears, reopenClosedYear } from './year-end.ts';

useTestDatabase();

const actor = { id: -1, ip: '127.0.0.1' };

async function newBooks() {
  const { companyId, accounts } = await openBooks();
  // The account to debit comes first, then the one to credit. An expense is therefore booked as
  // ('Rent', 'Checking') and income as ('Checking', 'Sales').
  const book = (date: string, debit: AccountName, credit: AccountName, amount: number) =>
    createTransaction(companyId, null, { transaction_date: date }, [
      { account_id: accounts[debit], debit: amount },
      { account_id: accounts[credit], credit: amount },
    ]);
  return {
    companyId,
    accounts,
    book,
    close: (yearEnd: string) => closeFiscalYear(companyId, actor, yearEnd),
    reopen: (yearEnd: string) => reopenClosedYear(companyId, yearEnd),
    balances: () => readBalances(companyId),
    // Latest year end first, as listClosings sorts them.
    closedYears: async () => (await listClosings(companyId)).map((closing) => closing.fiscal_year_end),
  };
}

test('closings carry income into retained earnings, and a late posting opens its year again', async () => {
  const { companyId, book, close, balances, closedYears } = await newBooks();
  await book('2023-11-05', 'Checking', 'Sales', 100);
  await book('2024-02-01', 'Rent', 'Checking', 30);
  await book('2024-03-01', 'Checking', 'Sales', 50);
  // The first open year starts on the day of the first entry, not on January 1.
  const expected = {
    fiscalYearEnd: '2023-12-31',
    startDate: '2023-11-05',
    netIncome: 100,
    incomeAccounts: 1,
    expenseAccounts: 0,
  };
  assert.deepEqual((await previewUnclosedYears(companyId))[0], { year: 2023, ...expected });

  assert.equal((await close('2023-12-31')).netIncome, 100);
  assert.equal((await close('2024-12-31')).netIncome, 20);
  // 100 - 30 + 50 = 120 in Checking, and 100 + 20 from the two closings in Retained Earnings.
  // Sales and Rent are at zero and do not appear.
  assert.deepEqual(await balances(), { Checking: 120, 'Retained Earnings': 120 });
  assert.deepEqual(await previewUnclosedYears(companyId), []);
  await assert.rejects(close('2024-12-31'), /already closed/);

  const late = await book('2023-12-15', 'Travel', 'Checking', 8);
  assert.deepEqual(late.reopenedYears, [{ year: 2023, fiscalYearEnd: '2023-12-31' }]);
  // Only the closing of 2023 is taken back, so its 100 of Sales returns beside the new 8 of
  // Travel. The 20 that 2024 carried over stays.
  assert.deepEqual(await balances(), { Checking: 112, Sales: 100, Travel: 8, 'Retained Earnings': 20 });
  assert.deepEqual(await closedYears(), ['2024-12-31']);

  assert.equal((await close('2023-12-31')).netIncome, 92);
  assert.deepEqual(await balances(), { Checking: 112, 'Retained Earnings': 112 });
});

test('a closing covers every open day before it, so no earlier year can be closed twice', async () => {
  const { book, close, reopen, balances } = await newBooks();
  await book('2022-05-01', 'Checking', 'Sales', 10);
  await book('2023-05-01', 'Checking', 'Sales', 20);
  // Nothing was closed before, so this closing reaches back to the first entry and takes 2022
  // along: 10 + 20 = 30.
  assert.equal((await close('2023-12-31')).netIncome, 30);
  await assert.rejects(close('2022-12-31'), /The closing of the year ending 2023-12-31 already covers 2022-12-31/);
  await reopen('2023-12-31');
  assert.deepEqual(await balances(), { Checking: 30, Sales: 30 });
  // With the large closing gone, the years can be closed one by one, the earlier first, and each
  // carries only its own income.
  assert.equal((await close('2022-12-31')).netIncome, 10);
  assert.equal((await close('2023-12-31')).netIncome, 20);
});

test('a company that moves its year end can still close what was open before', async () => {
  const { companyId, book, close, balances, reopen } = await newBooks();
  const endYearsOn = (day: string) =>
    query('UPDATE companies SET fiscal_year_end = $2 WHERE id = $1', [companyId, day]);
  const unclosed = async () =>
    (await previewUnclosedYears(companyId)).map(({ startDate, fiscalYearEnd, netIncome }) => [
      startDate,
      fiscalYearEnd,
      netIncome,
    ]);
  // Stands for the last day of February: the years end on the 28th in 2023 and 2025, and on the
  // 29th in 2024.
  await endYearsOn('02-29');
  await book('2023-02-28', 'Checking', 'Sales', 100);
  await book('2023-03-01', 'Checking', 'Sales', 20);
  await book('2024-02-29', 'Rent', 'Checking', 3);
  await book('2024-03-01', 'Checking', 'Sales', 5);
  assert.deepEqual(await unclosed(), [
    ['2023-02-28', '2023-02-28', 100],
    ['2023-03-01', '2024-02-29', 17],
    ['2024-03-01', '2025-02-28', 5],
  ]);
  // Oldest first, as a later closing would cover the open years before it.
  for (const yearEnd of ['2023-02-28', '2024-02-29', '2025-02-28']) await close(yearEnd);
  await reopen('2024-02-29');
  await endYearsOn('12-31');
  // The reopened span from 2023-03-01 to 2024-02-29 is now cut at the new year end. The 20 falls
  // before the cut and the 3 of rent after it. The old end in February still counts, because the
  // next closing starts right behind it.
  assert.deepEqual(await unclosed(), [
    ['2023-03-01', '2023-12-31', 20],
    ['2024-01-01', '2024-02-29', -3],
  ]);
  for (const [, yearEnd, netIncome] of await unclosed())
    assert.equal((await close(String(yearEnd))).netIncome, netIncome);
  // 100 + 20 - 3 + 5 = 122, the same as if the year end had never moved.
  assert.deepEqual([await unclosed(), await balances()], [[], { Checking: 122, 'Retained Earnings': 122 }]);
});

test('only year ends can be closed, and those again that a late posting opened', async () => {
  const { companyId, book, close, closedYears } = await newBooks();
  await book('2023-05-01', 'Checking', 'Sales', 10);
  await assert.rejects(close('2023-11-30'), {
    message: 'No fiscal year ends on 2023-11-30. The one that holds this day ends on 2023-12-31.',
  });
  await close('2023-12-31');
  await query("UPDATE companies SET fiscal_year_end = '06-30' WHERE id = $1", [companyId]);
  // This late posting opens 2023 again, after the company has moved its year end to June.
  await book('2023-05-02', 'Checking', 'Sales', 5);
  // Both entries are from May, so 10 + 5 falls in the year to June. The days from July to December
  // hold no income and are not listed.
  assert.deepEqual(
    (await previewUnclosedYears(companyId)).map((year) => [year.fiscalYearEnd, year.netIncome]),
    [['2023-06-30', 15]],
  );
  // December 31 is no year end of the company any more, but it is the end of a year that was
  // opened again, so it may be closed.
  await close('2023-12-31');
  assert.deepEqual(await closedYears(), ['2023-12-31']);
});

test('a locked year end can neither be closed nor reopened', async () => {
  const { companyId, book, close, reopen, balances } = await newBooks();
  await book('2023-05-01', 'Checking', 'Sales', 10);
  await close('2023-12-31');
  // The lock reaches past both year ends: 2023, which is closed, and 2024, which is not.
  await transaction((client) => setLockDate(client, companyId, actor.id, '2024-12-31', { skipPermission: true }));
  const refusal = (verb: string, year: number) => ({
    status: 403,
    message: new RegExp(`^Cannot ${verb} the fiscal year ending ${year}-12-31: .* lock date \\(2024-12-31\\)`),
  });
  await assert.rejects(reopen('2023-12-31'), refusal('reopen', 2023));
  await assert.rejects(close('2024-12-31'), refusal('close', 2024));
  assert.deepEqual(await balances(), { Checking: 10, 'Retained Earnings': 10 });
});

test('a posting that a closing or a lock overtakes is refused at its end', async () => {
  const { companyId, accounts, close, balances } = await newBooks();
  // Posts within an open transaction and lets something else commit before the posting does.
  const slowPosting = (overtaking: () => Promise<unknown>) =>
    transaction(async (client) => {
      const lines = [
        { account_id: accounts.Checking, debit: 5 },
        { account_id: accounts.Sales, credit: 5 },
      ];
      // Handing over the client keeps the entry in this transaction, so it is still uncommitted
      // when the other one runs.
      await createTransaction(companyId, null, { transaction_date: '2023-06-01' }, lines, client);
      await overtaking();
    });
  await assert.rejects(
    slowPosting(() => close('2023-12-31')),
    { status: 409 },
  );
  const lock = () =>
    transaction((client) => setLockDate(client, companyId, actor.id, '2023-06-30', { skipPermission: true }));
  await assert.rejects(slowPosting(lock), { status: 403 });
  assert.deepEqual(await balances(), {});
  // The closing left no entry either: it could not see the uncommitted posting and had nothing to
  // carry over.
  const { rows } = await query('SELECT FROM transactions WHERE company_id = $1', [companyId]);
  assert.equal(rows.length, 0);
});

test('a closing holds no accounts while it waits for somebody who creates one', async () => {
  const { companyId, book, close } = await newBooks();
  await book('2023-05-01', 'Checking', 'Sales', 10);
  // Takes the advisory lock for new accounts first, so the closing has to stop there.
  const barrier = await raiseBarrier(`SELECT pg_advisory_xact_lock(hashtext('posting accounts'), ${companyId})`);
  const closing = close('2023-12-31');
  await barrier.reachedBy(closing);
  // NOWAIT fails at once if another transaction holds one of these rows, so passing this line
  // shows that the waiting closing has locked none.
  await query('SELECT FROM accounts WHERE company_id = $1 FOR NO KEY UPDATE NOWAIT', [companyId]);
  await barrier.lift();
  assert.equal((await closing).netIncome, 10);
});

test('a closing that is given up to end a deadlock is done again', async () => {
  const { companyId, book, close } = await newBooks();
  await book('2023-05-01', 'Checking', 'Sales', 10);
  const closing = await transaction(async (client) => {
    // The closing is the one that notices.
    await client.query("SET LOCAL deadlock_timeout = '1min'");
    // First half of the deadlock: the closing gets the advisory lock and then waits for these
    // rows.
    await client.query('SELECT FROM accounts WHERE company_id = $1 FOR NO KEY UPDATE', [companyId]);
    const { rows } = await client.query('SELECT pg_backend_pid() AS pid');
    const closed = close('2023-12-31');
    const waiting = 'SELECT FROM pg_stat_activity WHERE $1 = ANY (pg_blocking_pids(pid))';
    // Goes on only when some session is blocked by this one. Asking for the advisory lock earlier
    // could take it before the closing does, and no deadlock would arise.
    while ((await query(waiting, [rows[0].pid])).rowCount === 0) await delay(5);
    await client.query("SELECT pg_advisory_xact_lock(hashtext('posting accounts'), $1)", [companyId]);
    // Wrapped in an object, because an async function that returns a bare promise waits for it.
    // The transaction would then never commit, while the closing waits for its rows.
    return { closed };
  });
  assert.equal((await closing.closed).netIncome, 10);
});
