/*
 * Posts sales to test books and reads the income statement and the balance sheet inside one
 * snapshot, where both must show the same profit. The steps build on each other, as sales add up:
 * 10 before the first snapshot, 30 by the second.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { readStatement } from '../../../../tools/testing/reports.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { reportSnapshot } from './report-snapshot.ts';

await useTestDatabase();
const { companyId, accounts } = await openBooks();
const day = '2027-03-01';
const sell = (amount: number) =>
  createTransaction(companyId, null, { transaction_date: day }, [
    { account_id: accounts.Checking, debit: amount },
    { account_id: accounts.Sales, credit: amount },
  ]);
const income = () => readStatement(companyId, 'income-statement', { dateFrom: '2027-01-01', dateTo: day });
const sheet = () => readStatement(companyId, 'balance-sheet', { asOfDate: day });

test('reports within one snapshot agree, whatever is posted between them', async () => {
  await sell(10);
  let pair = await reportSnapshot(async () => {
    const earned = await income();
    // Comes between the two reads, so a balance sheet that read the books afresh would show 30
    // beside earnings of 10.
    await sell(20);
    return { earned, owned: await sheet() };
  });
  assert.deepEqual([pair.earned.Total, pair.owned['Net Income']], [10, 10]);

  pair = await reportSnapshot(async (client) => {
    // Not awaited yet, so that the failing query overlaps with both reports; `assert.rejects`
    // takes its rejection up before it could go unhandled.
    const broken = reportSnapshot(() => client.query('SELECT 1 / 0'));
    const [, earned, owned] = await Promise.all([assert.rejects(broken, /division by zero/), income(), sheet()]);
    return { earned, owned };
  });
  assert.deepEqual([pair.earned.Total, pair.owned['Net Income']], [30, 30], 'One that fails leaves the others alone');
});
