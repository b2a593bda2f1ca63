import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { runReport } from '../../../../tools/testing/reports.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import type { GeneralLedger, LedgerLinePage, TrialBalance } from '../../common/ledgers.ts';

await useTestDatabase();

const { companyId, accounts } = await openBooks();
const book = (date: string, debit: AccountName, credit: AccountName, amount: number) =>
  createTransaction(companyId, null, { transaction_date: date, description: `${debit} for ${credit}` }, [
    { account_id: accounts[debit], debit: amount },
    { account_id: accounts[credit], credit: amount },
  ]);
await book('2024-12-31', 'Checking', 'Equity', 1000);
for (let day = 1; day <= 9; day += 1) await book(`2025-01-0${day}`, 'Rent', 'Checking', day);
await book('2025-01-05', 'Checking', 'Sales', 500);
await book('2025-02-01', 'Checking', 'Sales', 1);

test('the trial balance balances, and agrees with the registers', async () => {
  const { accounts: rows, totals } = await runReport<TrialBalance>(companyId, 'trial-balance', {
    asOfDate: '2025-12-31',
  });
  const shown = rows.filter((row) => row.debit + row.credit > 0);
  assert.deepEqual(
    Object.fromEntries(shown.map((row) => [row.accountName, row.debit || row.credit])),
    await readBalances(companyId),
  );
  assert.deepEqual(totals, { debit: 1501, credit: 1501, difference: 0 });
});

test('the general ledger leads from balances to their lines, part by part', async () => {
  const period = { dateFrom: '2025-01-01', dateTo: '2025-01-31' };
  const ledger = await runReport<GeneralLedger>(companyId, 'general-ledger', period);
  const checking = ledger.accounts.find((account) => account.id === accounts.Checking)!;
  const { openingBalance, debit, credit, closingBalance } = checking;
  assert.deepEqual([openingBalance, debit, credit, closingBalance], [1000, 500, 45, 1455]);
  assert.deepEqual(ledger.totals, { debit: 545, credit: 545 });

  const pages: LedgerLinePage[] = [];
  for (let after: string | null = ''; after !== null; after = pages.at(-1)!.next) {
    const query = { ...period, accountId: String(accounts.Checking), limit: '4', after };
    pages.push(await runReport<LedgerLinePage>(companyId, 'general-ledger/lines', query));
  }
  assert.deepEqual(
    pages.map((page) => page.lines.length),
    [4, 4, 2],
  );
  assert.equal(pages[1]!.openingBalance, pages[0]!.lines[3]!.balance);
  assert.equal(pages[2]!.lines[1]!.balance, closingBalance);
  await assert.rejects(
    runReport(companyId + 1, 'general-ledger/lines', { accountId: String(accounts.Checking) }),
    /not found/,
  );
});
