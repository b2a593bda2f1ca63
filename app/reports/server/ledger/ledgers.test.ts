/*
 * Runs the ledger reports against a test database and checks their figures, the way they are cut
 * into parts, and the findings of the diagnosis. The tests share the company and the entries
 * booked at the top, so one more entry there changes the expected numbers of several tests. The
 * last test books a further entry and then damages it by hand, so tests that rely on balanced
 * books have to come before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { runReport } from '../../../../tools/testing/reports.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import type {
  BalanceDiagnosis,
  CustomReport,
  GeneralLedger,
  JournalPage,
  LedgerLinePage,
  TrialBalance,
} from '../../common/ledgers.ts';
import { findReportHandler } from '../engine/report-runner.ts';

// Has to be done before the books are opened, as they are written to this database.
await useTestDatabase();

const { companyId, accounts } = await openBooks();
/**
 * Both lines carry the same amount, so the entries balance until a test changes one.
 */
const book = (date: string, debit: AccountName, credit: AccountName, amount: number) =>
  createTransaction(companyId, null, { transaction_date: date, description: `${debit} for ${credit}` }, [
    { account_id: accounts[debit], debit: amount },
    { account_id: accounts[credit], credit: amount },
  ]);
// One day before the January period, so it shows up there only as the opening balance of Checking.
await book('2024-12-31', 'Checking', 'Equity', 1000);
// The rents add up to 1 + 2 + ... + 9 = 45.
for (let day = 1; day <= 9; day += 1) await book(`2025-01-0${day}`, 'Rent', 'Checking', day);
// Booked after all the rents but dated among them, so the order by day has to come before the
// order by id.
await book('2025-01-05', 'Checking', 'Sales', 500);
// Outside January, but part of the reports that run to the end of the year or have no end.
await book('2025-02-01', 'Checking', 'Sales', 1);

test('the trial balance balances, and agrees with the registers', async () => {
  const { accounts: rows, totals } = await runReport<TrialBalance>(companyId, 'trial-balance', {
    asOfDate: '2025-12-31',
  });
  const shown = rows.filter((row) => row.debit + row.credit > 0);
  // A row has its balance on one side only, so the side that isn't zero is the one to compare.
  assert.deepEqual(
    Object.fromEntries(shown.map((row) => [row.accountName, row.debit || row.credit])),
    await readBalances(companyId),
  );
  // Checking has 1000 + 500 + 1 - 45 = 1456, which makes 1501 with the rent of 45; on the other
  // side are 1000 of Equity and 501 of Sales.
  assert.deepEqual(totals, { debit: 1501, credit: 1501, difference: 0 });
});

test('the general ledger leads from balances to their lines, part by part', async () => {
  const period = { dateFrom: '2025-01-01', dateTo: '2025-01-31' };
  const ledger = await runReport<GeneralLedger>(companyId, 'general-ledger', period);
  const checking = ledger.accounts.find((account) => account.id === accounts.Checking)!;
  const { openingBalance, debit, credit, closingBalance } = checking;
  // 1000 + 500 - 45 = 1455.
  assert.deepEqual([openingBalance, debit, credit, closingBalance], [1000, 500, 45, 1455]);
  assert.deepEqual(ledger.totals, { debit: 545, credit: 545 });

  const pages: LedgerLinePage[] = [];
  // The empty place asks for the first part, and null as `next` ends the loop.
  for (let after: string | null = ''; after !== null; after = pages.at(-1)!.next) {
    const query = { ...period, accountId: String(accounts.Checking), limit: '4', after };
    pages.push(await runReport<LedgerLinePage>(companyId, 'general-ledger/lines', query));
  }
  // Checking has ten lines in January, nine rents and one sale.
  assert.deepEqual(
    pages.map((page) => page.lines.length),
    [4, 4, 2],
  );
  assert.equal(pages[1]!.openingBalance, pages[0]!.lines[3]!.balance);
  assert.equal(pages[2]!.lines[1]!.balance, closingBalance);
  // The account exists, but not for the other company.
  await assert.rejects(
    runReport(companyId + 1, 'general-ledger/lines', { accountId: String(accounts.Checking) }),
    /not found/,
  );
});

test('the journal goes through all entries of a period', async () => {
  const period = { dateFrom: '2025-01-01', dateTo: '2025-01-31', limit: '6' };
  const first = await runReport<JournalPage>(companyId, 'journal', period);
  assert.deepEqual(first.totals, { transactionCount: 10, debit: 545, credit: 545 });
  // The first six entries are the rents of 1 to 5 and the sale, 515 in all; the remaining four add
  // 6 + 7 + 8 + 9 and lead to 545.
  const second = await runReport<JournalPage>(companyId, 'journal', { ...period, after: first.next! });
  assert.equal(first.transactions.length + second.transactions.length, 10);
  assert.equal(second.transactions.at(-1)!.runningTotal, 545);
  assert.equal(second.next, null);
  assert.deepEqual(
    second.transactions.at(-1)!.lines.map((line) => [line.accountName, line.debit, line.credit]),
    [
      ['Rent', 9, 0],
      ['Checking', 0, 9],
    ],
  );
});

test('a custom report has the chosen accounts and their lines', async () => {
  // Neither the null nor the empty date limits the report, so it covers all days.
  const body = { accountIds: [accounts.Sales, accounts.Rent], startDate: null, endDate: '', includeTransactions: true };
  const ask = (more = {}) =>
    findReportHandler('/api/reports/custom-report')({
      companyId,
      query: {},
      body: { ...body, ...more },
    }) as Promise<CustomReport>;
  const report = await ask();
  assert.deepEqual(
    report.accounts.map((account) => [account.accountName, account.debit, account.credit]),
    [
      ['Rent', 45, 0],
      ['Sales', 0, 501],
    ],
  );
  // Nine rents and two sales.
  assert.equal(report.transactions!.length, 11);
  // Ten of the eleven lines are in the first part, which leaves the sale of February.
  const rest = await ask({ limit: 10, after: (await ask({ limit: 10 })).next });
  assert.deepEqual(
    rest.transactions!.map((line) => line.transaction_date),
    ['2025-02-01'],
  );
  // The entries were booked without a sales rep, so the filter lets none of their lines through.
  const filtered = await ask({ sales_rep_ids: [1], startDate: '2025-01-01' });
  assert.deepEqual(filtered.transactions, []);
});

test('a diagnosis names the entry that is out of balance', async () => {
  const odd = await book('2025-03-01', 'Travel', 'Checking', 9);
  // The new entry is still in balance here, which shows that the later findings come from the
  // change alone.
  const isFine = await runReport<BalanceDiagnosis>(companyId, 'balance-diagnostics', { asOfDate: '2025-12-31' });
  assert.deepEqual(
    [isFine.unbalancedTransactions, isFine.misdatedTransactions, isFine.staleBalances, isFine.totals.difference],
    [[], [], [], 0],
  );
  // Goes past the journal: the debit rises from 9 to 10 against a credit of 9, a difference of 1.
  // The stored balance of Travel stays at 9 while its lines now give 10; Checking's line isn't
  // touched, so only Travel is stale.
  await query('UPDATE transaction_entries SET debit = 10 WHERE transaction_id = $1 AND debit > 0', [odd.id]);
  const found = await runReport<BalanceDiagnosis>(companyId, 'balance-diagnostics', { asOfDate: '2025-12-31' });
  assert.deepEqual(
    found.unbalancedTransactions.map(({ id, difference }) => [id, difference]),
    [[odd.id, 1]],
  );
  assert.deepEqual(
    found.staleBalances.map((account) => account.accountName),
    ['Travel'],
  );
});
