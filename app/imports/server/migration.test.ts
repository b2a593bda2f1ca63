// A shop moves in from another product, with its lists, its balances and its history.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import {
  importer,
  journalExport,
  type OtherEntry,
  openBalances,
  trialBalance,
  trialBalanceExport,
} from '../../../tools/testing/other-product.ts';
import { readPayables } from '../../../tools/testing/payables.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { runReport } from '../../../tools/testing/reports.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Rows of four IIF files, with tabs between the fields. The account rows lack their leading
 * keyword, which iif adds; the other lists carry theirs.
 */
const lists = {
  accounts: [
    '!ACCNT\tNAME\tREFNUM\tTIMESTAMP\tACCNTTYPE',
    ...['First Bank\t1\t0\tBANK', 'Accounts Receivable\t2\t0\tAR', 'Undeposited Funds\t3\t0\tOCASSET'],
    ...['Inventory Asset\t4\t0\tOCASSET', 'Trade Payables\t5\t0\tAP', 'Sales Tax Payable\t6\t0\tOCLIAB'],
    ...['Payroll Liabilities\t7\t0\tOCLIAB', "Owner's Equity\t8\t0\tEQUITY", 'Merchandise Sales\t9\t0\tINC'],
    ...[
      'Late Fees\t10\t0\tINC',
      'Cost of Goods Sold\t11\t0\tCOGS',
      'Premises\t12\t0\tEXP',
      'Premises:Shop Rent\t13\t0\tEXP',
    ],
    ...['Wages\t14\t0\tEXP'],
  ],
  customers: [
    '!CUST\tNAME\tBADDR1\tBADDR2\tEMAIL',
    'CUST\tHarbor Tile\t12 Oak Street\tSpringfield, IL 62701\tinfo@harbor.test',
    'CUST\tOakridge Supply\t\t\t',
  ],
  vendors: ['!VEND\tNAME\tADDR1', 'VEND\tTimber Co\t3 Mill Road', 'VEND\t3M\t'],
  items: [
    '!INVITEM\tNAME\tINVITEMTYPE\tACCNT\tASSETACCNT\tCOGSACCNT\tPRICE\tCOST\tQNTY',
    'INVITEM\tTile\tINVENTORY\tIncome:Merchandise Sales\tInventory Asset\tCost of Goods Sold\t5.00\t2.00\t100',
  ],
} as const;

/**
 * Rows that begin with "!" or with CUST, VEND or INVITEM stay as they are. Any other row is an
 * account, so "Wages" and its fields get ACCNT and a tab in front.
 */
const iif = (rows: readonly string[]) =>
  rows
    .map((row) => (/^(!|[A-Z]+\t)/.test(row) && /^(!|CUST|VEND|INVITEM)/.test(row) ? row : `ACCNT\t${row}`))
    .join('\r\n');

/** The books over there, up to April. */
const entries: OtherEntry[] = [
  {
    type: 'General Journal',
    date: '2025-01-01',
    lines: { 'First Bank': 9000, 'Inventory Asset': 1000, "Owner's Equity": -10_000 },
  },
  {
    type: 'Invoice',
    date: '2025-11-20',
    num: '990',
    name: 'Harbor Tile',
    lines: { 'Accounts Receivable': 300, 'Merchandise Sales': -300 },
  },
  {
    type: 'Invoice',
    date: '2025-12-05',
    num: '991',
    name: 'Oakridge Supply',
    lines: { 'Accounts Receivable': 100, 'Merchandise Sales': -100 },
  },
  {
    type: 'Bill',
    date: '2025-12-20',
    num: 'T-1',
    name: 'Timber Co',
    lines: { 'Trade Payables': -60, 'Inventory Asset': 60 },
  },
  { type: 'Check', date: '2025-12-30', num: '12', lines: { 'First Bank': -250, 'Premises:Shop Rent': 250 } },

  {
    ...{ type: 'Invoice', date: '2026-01-10', num: '1001', name: 'Harbor Tile' },
    lines: {
      'Accounts Receivable': 108.25,
      'Merchandise Sales': -100,
      'Sales Tax Payable': -8.25,
      'Cost of Goods Sold': 40,
      'Inventory Asset': -40,
    },
  },
  {
    type: 'Bill',
    date: '2026-01-12',
    num: 'T-2',
    name: 'Timber Co',
    lines: { 'Trade Payables': -250, 'Inventory Asset': 200, Premises: 50 },
  },
  {
    type: 'Invoice',
    date: '2026-01-15',
    num: '1002',
    name: 'Oakridge Supply',
    lines: { 'Accounts Receivable': 500, 'Merchandise Sales': -500 },
  },
  {
    type: 'Payment',
    date: '2026-01-20',
    name: 'Oakridge Supply',
    lines: { 'Undeposited Funds': 300, 'Accounts Receivable': -300 },
  },
  { type: 'Deposit', date: '2026-01-22', lines: { 'First Bank': 300, 'Undeposited Funds|Oakridge Supply': -300 } },
  {
    type: 'Bill Pmt -Check',
    date: '2026-02-01',
    num: '13',
    name: 'Timber Co',
    lines: { 'Trade Payables': 160, 'First Bank': -160 },
  },
  {
    type: 'Payment',
    date: '2026-02-05',
    name: 'Harbor Tile',
    lines: { 'First Bank': 200, 'Accounts Receivable': -200 },
  },
  {
    type: 'Credit Memo',
    date: '2026-02-10',
    num: 'C-1',
    name: 'Oakridge Supply',
    lines: { 'Accounts Receivable': -50, 'Merchandise Sales': 50 },
  },
  {
    ...{ type: 'General Journal', date: '2026-03-01', num: '5' },
    lines: { 'Accounts Receivable|Harbor Tile:Job 7': 75, 'Late Fees': -75, 'Trade Payables|3M': -45, Premises: 45 },
  },
  {
    type: 'Bill Credit',
    date: '2026-03-10',
    num: 'T-2b',
    name: 'Timber Co',
    lines: { 'Trade Payables': 30, 'Inventory Asset': -30 },
  },
  {
    type: 'Payment',
    date: '2026-03-20',
    num: '77',
    name: 'Harbor Tile',
    lines: { 'Undeposited Funds': 108.25, 'Accounts Receivable': -108.25 },
  },
  {
    type: 'Paycheck',
    date: '2026-03-25',
    name: 'Ana Rivera',
    lines: { Wages: 1000, 'First Bank': -900, 'Payroll Liabilities': -100 },
  },

  {
    type: 'Invoice',
    date: '2026-04-02',
    num: '1003',
    name: 'Harbor Tile',
    lines: { 'Accounts Receivable': 80, 'Merchandise Sales': -80 },
  },
  { type: 'Deposit', date: '2026-04-03', lines: { 'First Bank': 108.25, 'Undeposited Funds|Harbor Tile': -108.25 } },
];
/**
 * Entries up to the end of 2025 are left out, because the opening balances hold them already and
 * they would count twice. ISO dates compare correctly as text. Up to the end of March this gives
 * 12 entries, up to the end of April 14.
 */
const upTo = (day: string) => entries.filter((entry) => entry.date > '2025-12-31' && entry.date <= day);

/**
 * Adds up what each party owes or is owed over all age groups, since the comparison is about
 * balances and not about age. Parties that come to zero are dropped, so a settled customer does
 * not appear as a difference.
 */
const agingOf = async (companyId: number, name: 'ar-aging' | 'ap-aging', asOfDate: string) => {
  const { agingBuckets } = await runReport(companyId, name, { asOfDate });
  const sums: Record<string, number> = {};
  for (const document of Object.values(agingBuckets).flat() as any[]) {
    const party = document.customerName ?? document.vendorName ?? '';
    // Rounded to cents after each addition. Otherwise a tiny binary remainder could keep a settled
    // party from being exactly zero in the filter below.
    sums[party] = Math.round(((sums[party] ?? 0) + document.amountDue) * 100) / 100;
  }
  return Object.fromEntries(Object.entries(sums).filter(([, sum]) => sum !== 0));
};

/** Debits less credits by account. What closings carried stands in its own account again, as over there. */
async function ledgerOf(companyId: number, day: string): Promise<Record<string, number>> {
  // Builds full names from the root, such as "Premises:Shop Rent", because the entries above name
  // accounts that way. Closing entries are left out, as they would empty the income and expenses
  // of 2025, which the comparison needs. Accounts at zero are dropped.
  const { rows } = await query<{ name: string; amount: number }>(
    `WITH RECURSIVE path AS (
       SELECT id, account_name AS name FROM accounts WHERE company_id = $1 AND parent_account_id IS NULL
       UNION ALL
       SELECT account.id, path.name || ':' || account_name FROM accounts account JOIN path ON path.id = parent_account_id
     )
     SELECT name, sum(debit - credit)::float8 AS amount FROM path JOIN transaction_entries line ON account_id = path.id
     JOIN transactions entry ON entry.id = transaction_id
     WHERE line.transaction_date <= $2 AND transaction_type <> 'Year-End Close'
     GROUP BY name HAVING sum(debit - credit) <> 0`,
    [companyId, day],
  );
  return Object.fromEntries(rows.map(({ name, amount }) => [name, amount]));
}

/** All that a migration may write, to be compared. */
async function snapshot(companyId: number): Promise<unknown> {
  // A table that is not in this list is not compared, so one that a migration begins to write has
  // to be added here for the last assertion to notice it.
  const tables = [
    'accounts',
    'customers',
    'vendors',
    'products',
    'invoices',
    'bills',
    'customer_payments',
    'transactions',
    'import_records',
  ];
  const contents: Record<string, unknown[]> = {};
  for (const table of tables) {
    const { rows } = await query(`SELECT * FROM ${table} WHERE company_id = $1 ORDER BY id`, [companyId]);
    // The time of the last change is ignored: a row may have been changed and put back. All other
    // columns have to match, ids included.
    contents[table] = rows.map(({ updated_at, ...row }) => row);
  }
  return contents;
}

// The steps build on one another and can't be reordered: lists, opening balances, closing of 2025,
// history, documents, a second file that overlaps the first, and finally the removal of every
// batch. After most steps the ledger is compared with sums taken straight from the entries above.
test('a shop moves in, goes on here, and can take all of it back', async () => {
  const books = await owner.createCompany();
  const { companyId } = books;
  const { send, run } = importer(books);
  // Taken after the company was created, so the accounts that a new company starts with are part
  // of what must remain.
  const before = await snapshot(companyId);

  const platform = 'quickbooks-desktop';
  const parsed: Record<string, unknown[]> = {};
  for (const [dataType, rows] of Object.entries(lists))
    parsed[dataType] = (await send('parse-master-data', `${dataType}.IIF`, iif(rows), { dataType, platform })).records;
  const { created, skipped } = await run('execute-phase1', { platform, ...parsed });
  // How many of the 14 accounts exist in a new company is not the point here, so created and
  // skipped are added together.
  assert.deepEqual(
    [created.accounts + skipped.accounts, created.customers, created.vendors, created.items],
    [14, 2, 2, 1],
  );

  const migrationDate = '2025-12-31';
  // The expected balances come from the entries themselves. First Bank, for example, has 9000 less
  // the rent of 250, so 8750.
  const opening = trialBalance(entries, migrationDate);
  const report = await send('parse-trial-balance', 'trial.csv', trialBalanceExport(opening), { migrationDate });
  // Empty because the first phase has brought every account that the report names.
  assert.deepEqual(report.accountsToCreate, []);
  const { details } = await run('execute-phase2', { migrationDate, trialBalance: report.records });
  assert.deepEqual(details, { balancesSet: Object.keys(opening).length, failedMatches: 0, migrationDate });
  assert.deepEqual(await ledgerOf(companyId, migrationDate), opening);
  // Closes 2025 while the opening balances lie in it. This shows that the next phases get by with
  // a closed year, and it causes the refusal that the removal at the end has to deal with.
  assert.equal((await books.post('/api/accounting/close-year', { fiscalYearEnd: migrationDate })).status, 200);
  // The same report a second time changes no balance, even though the year is closed by now.
  assert.equal((await run('execute-phase2', { migrationDate, trialBalance: report.records })).details.balancesSet, 0);

  // One row with a date that does not exist and one with a word for an amount. They have the
  // numbers 14 and 15, by which they are recognised among the failures.
  const broken = ['Check,99/99/2026,14,,,First Bank,,20.00', 'Check,03/28/2026,15,,,First Bank,,twenty'];
  const file = await send('parse-transactions', 'history.csv', journalExport(upTo('2026-03-31'), broken), { platform });
  // The count of 14 is made of the 12 good entries and the 2 broken ones, which are listed as
  // failed but do not stop the file.
  assert.deepEqual([file.count, file.alreadyImported, file.beforeMigration, file.failed.length], [14, 0, 0, 2]);
  const history = await run('execute-phase3', { fileId: file.fileId, platform });
  // All 12 entries lie in 2026, so no closed year had to be reopened for them.
  assert.deepEqual([history.imported, history.skipped, history.alreadyImported, history.reopenedYears], [12, 2, 0, []]);
  assert.deepEqual(
    history.failedTransactions.map(({ reason, rawRecords }: any) => [reason, rawRecords[0].num]),
    [
      ['The date "99/99/2026" can\'t be read', '14'],
      ['The amount "twenty" can\'t be read', '15'],
    ],
  );
  const end = '2026-03-31';
  // Equal to the cent, which also shows that the two broken rows left nothing in the ledger.
  assert.deepEqual(await ledgerOf(companyId, end), trialBalance(entries, end));

  // The lists of documents know whose the opening balances were.
  const listed = (names: string[], account: string) =>
    entries
      .filter(({ name = '', date }) => names.includes(name) && date <= end)
      .map(({ type, date, num = '', name, lines }) => ({ type, date, num, name, amount: String(lines[account]) }));
  // Starts in 2025 on purpose: invoices 990 and 991 are so far just part of one opening balance.
  // The journal entry of March has no name of its own and is therefore not in the list.
  const customerTransactions = listed(['Harbor Tile', 'Oakridge Supply'], 'Accounts Receivable');
  const vendorTransactions = listed(['Timber Co'], 'Trade Payables');
  const details2 = await run('import-detailed-bills-invoices', {
    customerTransactions,
    vendorTransactions,
    chunkInfo: { isLast: true },
  });
  // The invoices are 990, 991, 1001 and 1002, the bills T-1 and T-2. Payments and credits are in
  // the lists too but don't count as either.
  assert.deepEqual([details2.invoicesCreated, details2.billsCreated], [4, 2]);
  // The documents explain amounts that are booked already, so creating them must not move any
  // account.
  assert.deepEqual(await ledgerOf(companyId, end), trialBalance(entries, end));
  // Oakridge Supply, for example, has 100 and 500 invoiced, 300 paid and 50 credited, which leaves
  // 250.
  assert.deepEqual(await agingOf(companyId, 'ar-aging', end), openBalances(entries, 'Accounts Receivable', end));
  // Payables are credits and so negative in the entries, while the report shows what is owed as
  // positive. Timber Co: 60 and 250 billed, less 160 paid and 30 credited, gives 120.
  const owed = Object.entries(openBalances(entries, 'Trade Payables', end)).map(([name, amount]) => [name, -amount]);
  assert.deepEqual(await agingOf(companyId, 'ap-aging', end), Object.fromEntries(owed));
  await checkReceivables(companyId);
  await readPayables(companyId);

  // This file starts in January again, as an export made later would. The 12 entries that are here
  // already must be recognised, which leaves the invoice and the deposit of April.
  const april = await send('parse-transactions', 'april.csv', journalExport(upTo('2026-04-30')), { platform });
  assert.deepEqual([april.count, april.alreadyImported], [14, 12]);
  const second = await run('execute-phase3', { fileId: april.fileId, platform });
  assert.deepEqual([second.imported, second.alreadyImported, second.skipped], [2, 12, 0]);
  assert.deepEqual(await ledgerOf(companyId, '2026-04-30'), trialBalance(entries, '2026-04-30'));
  // Invoice 1003 is the one that the detailed lists did not reach, as they ended in March. Its
  // document is made from the imported entry alone.
  assert.equal((await run('synthesize-bills-invoices', {})).stats.invoicesCreated, 1);
  await checkReceivables(companyId);
  await readPayables(companyId);

  const { history: batches } = (await books.get('/api/qb-import/history')).body;
  // Takes back each batch in the order in which the history lists them.
  for (const { id, batch_name: name } of batches) {
    let answer = await books.delete(`/api/qb-import-batches/${id}`);
    // A batch with entries in the closed year is refused until 2025 is reopened. The error has to
    // name the year, and the same request must then go through.
    if (answer.status === 409) {
      assert.deepEqual([answer.body.error, answer.body.closedYears], ['year_end_closing_exists', [2025]]);
      assert.equal((await books.post('/api/year-end/reopen/2025', {})).status, 200);
      answer = await books.delete(`/api/qb-import-batches/${id}`);
    }
    assert.equal(answer.status, 200, `${name}: ${JSON.stringify(answer.body)}`);
    // Read after each removal, so that the books are looked at in every state between and not just
    // at the end.
    await readBalances(companyId);
  }
  // Beyond the imported rows being gone, accounts that were there before must have their old
  // values back.
  assert.deepEqual(await snapshot(companyId), before);
});
