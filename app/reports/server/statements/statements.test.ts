/*
 * Books small sets of entries in a real database and checks the statements made from them, figure
 * by figure. Most tests open a company of their own through `newBooks`, book entries with `book`
 * and read a report with `readStatement` or `runReport`; the ones on the cash basis and the cache
 * go through the server's routes instead. The server and its registered owner are shared, so tests
 * keep apart by company alone. The expected figures follow from the amounts booked above them, so
 * changing one entry changes the numbers further down.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { type AccountName, openBooks } from '../../../../tools/testing/books.ts';
import { readStatement, runReport } from '../../../../tools/testing/reports.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { closeFiscalYear } from '../../../ledger/server/year-end/year-end.ts';
import type { TrendPeriod } from '../../common/trends.ts';
import { findReportHandler } from '../engine/report-runner.ts';

const server = await startTestServer();
const owner = await server.register();

const actor = { id: -1, ip: '' };

/**
 * A company for one test, with helpers bound to it. The fiscal year's end is set before anything
 * is booked or read, because the split between retained earnings and net income depends on it.
 */
async function newBooks(fiscalYearEnd = '12-31') {
  const { companyId, accounts } = await openBooks();
  await query('UPDATE companies SET fiscal_year_end = $2 WHERE id = $1', [companyId, fiscalYearEnd]);
  // Books one amount on two accounts, so an entry balances by construction. `more` goes into the
  // head of the transaction, such as its type, class or location.
  const book = (date: string, debit: AccountName, credit: AccountName, amount: number, more = {}) =>
    createTransaction(companyId, null, { transaction_date: date, ...more }, [
      { account_id: accounts[debit], debit: amount },
      { account_id: accounts[credit], credit: amount },
    ]);
  const sheet = (asOfDate: string) => readStatement(companyId, 'balance-sheet', { asOfDate });
  const income = (dateFrom: string, dateTo: string) =>
    readStatement(companyId, 'income-statement', { dateFrom, dateTo });
  return { companyId, accounts, book, sheet, income };
}

test('earnings of unclosed years stand in retained earnings, those of this one on their own line', async () => {
  const { companyId, book, sheet, income } = await newBooks();
  await book('2024-05-01', 'Checking', 'Sales', 6000);
  await book('2025-03-01', 'Rent', 'Checking', 500);
  // An opening balance counts among all earnings but not in the year's net income, so these 70
  // belong to retained earnings although they are dated in 2025.
  await book('2025-01-01', 'Checking', 'Sales', 70, { transaction_type: 'Opening Balance' });
  // All earnings are 6000 - 500 + 70 = 5570. The year's own result is -500, which leaves 5570 +
  // 500 = 6070 for retained earnings.
  const unclosed = { Checking: 5570, 'Retained Earnings': 6070, 'Net Income': -500, Total: 5570 };
  assert.deepEqual(await sheet('2025-06-30'), unclosed);
  // At the end of 2024 the year is still open, so its income stands as net income.
  assert.deepEqual(await sheet('2024-12-31'), { Checking: 6000, 'Net Income': 6000, Total: 6000 });

  await closeFiscalYear(companyId, actor, '2024-12-31');
  // Closed and over: the same 6000 has moved to retained earnings, and the line of net income is
  // gone.
  assert.deepEqual(await sheet('2024-12-31'), { Checking: 6000, 'Retained Earnings': 6000, Total: 6000 });
  // One day earlier the year was not over, so the closing must not show yet.
  assert.deepEqual(await sheet('2024-12-30'), { Checking: 6000, 'Net Income': 6000, Total: 6000 });
  // The closing put 6000 on the account itself, and only 70 is left to adjust. The sum is 6070 as
  // before, so closing a past year leaves later sheets alone.
  assert.deepEqual(await sheet('2025-06-30'), unclosed);
  // If the closing counted, it would cancel the sales and the year would show 0.
  assert.deepEqual(await income('2024-01-01', '2024-12-31'), { Sales: 6000, Total: 6000 }, 'Closings earn nothing');
});

test('a fiscal year may end on any day', async () => {
  const { book, sheet } = await newBooks('06-30');
  // The first day of the fiscal year that ends on 2026-06-30, so both entries fall into one year
  // across two calendar years.
  await book('2025-07-01', 'Checking', 'Sales', 100);
  await book('2026-03-15', 'Checking', 'Sales', 20);
  assert.equal((await sheet('2026-03-15'))['Net Income'], 120);
  // One day into the next fiscal year, the 120 is earlier income, though nobody closed the year.
  assert.deepEqual(await sheet('2026-07-01'), { Checking: 120, 'Retained Earnings': 120, Total: 120 });
});

test('accounts of older types count, and lines are chosen by class, dimension and sales rep', async () => {
  const { companyId, accounts, book, income } = await newBooks();
  // Written straight to the table, to give the account the plural spelling of its type.
  await query("UPDATE accounts SET account_type = 'Expenses' WHERE id = $1", [accounts.Travel]);
  const { rows: classes } = await query("INSERT INTO classes (company_id, name) VALUES ($1, 'Retail') RETURNING id", [
    companyId,
  ]);
  await book('2025-02-01', 'Travel', 'Checking', 100, { class_id: classes[0].id });
  await book('2025-02-02', 'Checking', 'Sales', 900);
  assert.deepEqual(await income('2025-01-01', '2025-12-31'), { Sales: 900, Travel: 100, Total: 800 });
  const year = { dateFrom: '2025-01-01', dateTo: '2025-12-31' };
  const chosen = (filter: Record<string, string>) =>
    readStatement(companyId, 'income-statement', { ...year, ...filter });
  // Only the line of the class is left, so the result is a loss of 100 without the sales.
  assert.deepEqual(await chosen({ classId: String(classes[0].id) }), { Travel: 100, Total: -100 });
  // An id that can't be read must match nothing. Dropping the filter would show the whole
  // company's figures as those of one class.
  assert.deepEqual(await chosen({ classId: 'nonsense' }), { Total: 0 }, 'Nothing instead of everything');
  // No entry here carries a sales rep, so the answer is empty.
  assert.deepEqual(await chosen({ sales_rep_ids: '1' }), { Total: 0 });
});

// Goes through the routes, because the cash basis follows the links between documents and their
// payments, which plain entries don't have.
test('on the cash basis, invoices, bills and credits count as far as they are paid', async () => {
  const books = await owner.createCompany();
  // Checks each answer at once, so that a refused document fails here with its message and not
  // later as a wrong figure.
  const done = async (answer: Promise<{ status: number; body: any }>) => {
    const { status, body } = await answer;
    assert.ok(status < 300, JSON.stringify(body));
    return body;
  };
  const accounts = (await books.get('/api/accounts')).body as {
    id: number;
    account_name: string;
    account_type: string;
  }[];
  const bank = accounts.find((account) => account.account_name === 'Business Checking')!.id;
  const rent = accounts.find((account) => account.account_type === 'Expense')!;
  const customer_id = (await done(books.post('/api/customers', { customer_name: 'Harbour Hotel' }))).id;
  const vendor_id = (await done(books.post('/api/vendors', { vendor_name: 'Casco Bay Power' }))).id;
  // Makes one line for each price. An invoice with several lines is needed to see how a partial
  // payment is spread.
  const invoice = async (invoice_date: string, ...prices: number[]) =>
    (
      await done(
        books.post('/api/invoices', { customer_id, invoice_date, items: prices.map((unit_price) => ({ unit_price })) }),
      )
    ).id;
  const pay = (invoice_id: number, payment_date: string, amount: number) =>
    done(
      books.post(`/api/customers/${customer_id}/payments`, {
        payment_date,
        payment_amount: amount,
        deposit_to_account_id: bank,
        applications: [{ invoice_id, amount_applied: amount }],
      }),
    );
  // The two lines come to 300, and a payment of 100 covers a third of each: 33.33 and 66.67.
  const large = await invoice('2025-11-10', 99.99, 200.01);
  await pay(large, '2025-12-05', 100);
  await pay(large, '2026-01-10', 200);
  // Of these 80 the credit below settles 50. That part counts as income and the credit takes it
  // back, so the two cancel in total income.
  const returned = await invoice('2025-12-10', 80);
  await done(
    books.post(`/api/customers/${customer_id}/credits`, {
      credit_amount: 50,
      credit_date: '2025-12-15',
      reason: 'Returned',
      invoice_id: returned,
    }),
  );
  const { id: bill } = await done(
    books.post('/api/bills', {
      vendor_id,
      bill_date: '2025-12-01',
      bill_number: 'A1',
      items: [{ unit_price: 90, account_id: rent.id }],
    }),
  );
  const paid = {
    vendor_id,
    payment_date: '2025-12-20',
    payment_account_id: bank,
    allocations: [{ bill_id: bill, amount: 30 }],
  };
  // Pays 30 of the bill of 90, so a third of the rent counts on the cash basis.
  await done(books.post('/api/bill-payments/batch', paid));

  const read = (dateFrom: string, dateTo: string, accountingMethod: string) =>
    runReport(books.companyId, 'income-statement', { dateFrom, dateTo, accountingMethod });
  const totalsOf = async (from: string, to: string, method: string) => {
    const { totals } = await read(from, to, method);
    return [totals.totalIncome, totals.totalExpenses, totals.netIncome];
  };
  // Everything counts by its own date: 300 + 80 - 50 = 330 of income and the full bill of 90.
  assert.deepEqual(await totalsOf('2025-01-01', '2025-12-31', 'accrual'), [330, 90, 240]);
  // Only the first payment of 100 and the 30 paid on the bill count in 2025.
  assert.deepEqual(await totalsOf('2025-01-01', '2025-12-31', 'cash'), [100, 30, 70]);
  assert.deepEqual(await totalsOf('2026-01-01', '2026-12-31', 'cash'), [200, 0, 200]);
  // The parts of both payments, 100 and 200, must come to exactly 300 again, although the lines
  // were divided into thirds.
  assert.deepEqual(await totalsOf('2025-12-01', '2026-12-31', 'cash'), [300, 30, 270], 'Periods add up to the cent');

  // What stands behind a figure comes to the figure, whenever its documents were written.
  const { income } = await read('2025-12-01', '2025-12-31', 'cash');
  // The credit lowers another line of income, so the account above 0 is the one the invoices were
  // booked on.
  const sales = income.find((account: { periodActivity: number }) => account.periodActivity > 0);
  const period = { dateFrom: '2025-12-01', dateTo: '2025-12-31', accountId: String(sales.id) };
  const { lines } = await runReport(books.companyId, 'general-ledger/cash-lines', period);
  // Chosen by the day of payment but listed under the day of the invoice: lines of November stand
  // behind a figure of December.
  assert.deepEqual(
    lines.map((line: { date: string; credit: number }) => [line.date, line.credit]),
    [
      ['2025-12-10', 50],
      ['2025-11-10', 66.67],
      ['2025-11-10', 33.33],
    ],
  );
  // The three lines above, 50 + 66.67 + 33.33. Total income for the same month is 100, since the
  // credit of 50 is on another account.
  assert.equal(sales.periodActivity, 150);

  // No figures are compared in this loop; it fails only if one of the six sheets can't be read.
  for (const asOfDate of ['2025-11-30', '2025-12-31', '2026-01-31']) {
    await readStatement(books.companyId, 'balance-sheet', { asOfDate });
    await readStatement(books.companyId, 'balance-sheet', { asOfDate, accountingMethod: 'cash' });
  }
  const sheet = { asOfDate: '2025-12-31', accountingMethod: 'cash' };
  // The bank took in 100 and paid out 30. The unpaid parts of invoices and bill appear nowhere on
  // this basis.
  assert.deepEqual(await readStatement(books.companyId, 'balance-sheet', sheet), {
    'Business Checking': 70,
    'Net Income': 70,
    Total: 70,
  });
});

test('each column of a comparison is the statement of its period', async () => {
  const { companyId, book } = await newBooks('06-30');
  await book('2024-08-01', 'Checking', 'Sales', 100);
  await book('2025-08-01', 'Checking', 'Sales', 300);
  await book('2025-09-01', 'Rent', 'Checking', 50);
  // A fiscal year from July: the first column has 300 of sales and 50 of rent, the one a year
  // before only the 100 of August 2024.
  const compared = await runReport(companyId, 'comparison', {
    report: 'income-statement',
    dateFrom: '2025-07-01',
    dateTo: '2026-06-30',
    compareMode: 'previous-year',
  });
  assert.deepEqual(
    compared.summary.map((line: { values: number[] }) => line.values),
    [
      [300, 100],
      [250, 100],
    ],
  );
  const sheets = await runReport(companyId, 'comparison', {
    report: 'balance-sheet',
    asOfDate: '2025-09-10',
    compareMode: 'years',
    comparePeriods: '3',
  });
  const labels = sheets.periods.map((period: { label: string }) => period.label);
  assert.deepEqual(labels, ['Sep 10, 2025', 'Jun 30, 2025', 'Jun 30, 2024']);
  // Assets run backwards in time: 100 + 300 - 50 = 350, then 100, then 0, because the first sale
  // came after June 2024. The third line of the summary must show the same, or a column wouldn't
  // balance.
  assert.deepEqual(sheets.summary[0].values, [350, 100, 0]);
  assert.deepEqual(sheets.summary[2].values, [350, 100, 0]);
  // Drops accounts that are 0 in all columns, which the sheet may list as well.
  const equity = sheets.sections.at(-1).rows.filter((row: { values: number[] }) => row.values.some(Boolean));
  // The 100 is net income on the last day of its own fiscal year and retained earnings in the
  // next, so it changes lines between the columns.
  assert.deepEqual(
    equity.map((row: { accountName: string; values: number[] }) => [row.accountName, ...row.values]),
    [
      ['Retained Earnings', 100, 0, 0],
      ['Net Income', 250, 100, 0],
    ],
  );
});

test('cash changes by income and by what moved between the other accounts', async () => {
  const { companyId, book } = await newBooks();
  // Lies before the period, so it may only show up as beginning cash.
  await book('2024-12-01', 'Checking', 'Equity', 1000);
  await book('2025-02-01', 'Receivable', 'Sales', 500);
  await book('2025-03-01', 'Checking', 'Receivable', 300);
  await book('2025-04-01', 'Rent', 'Card', 80);
  // Cash leaves through a second bank account, so the change in cash has to cover both.
  await book('2025-05-01', 'Equity', 'Savings', 50);
  // The closing falls on the last day of the period, where it would empty net income and add a
  // movement in equity if it were counted.
  await closeFiscalYear(companyId, actor, '2025-12-31');
  const year = { dateFrom: '2025-01-01', dateTo: '2025-12-31' };
  const { totals, operatingActivities, financingActivities } = await runReport(companyId, 'cash-flow', year);
  const impacts = (rows: { accountName: string; cashFlowImpact: number }[]) =>
    rows.map((row) => [row.accountName, row.cashFlowImpact]);
  // Net income is 500 - 80 = 420. The rent on the card cost no cash yet and adds 80, while 200 of
  // the sales are still unpaid.
  assert.deepEqual(impacts(operatingActivities), [
    ['Net Income', 420],
    ['Card', 80],
    ['Receivable', -200],
  ]);
  assert.deepEqual(impacts(financingActivities), [['Equity', -50]], 'A closing moves no cash');
  const { netOperating, netFinancing, netCashChange, beginningCash, endingCash } = totals;
  // 300 from operations less 50 paid to the owner is 250, and 1000 + 250 = 1250.
  assert.deepEqual([netOperating, netFinancing, netCashChange, beginningCash, endingCash], [300, -50, 250, 1000, 1250]);
});

test('classes stand beside what has none, and add up to the income statement', async () => {
  const { companyId, book } = await newBooks();
  const { rows } = await query(
    "INSERT INTO classes (company_id, name) VALUES ($1, 'Retail'), ($1, 'Unused') RETURNING id",
    [companyId],
  );
  await book('2025-02-01', 'Checking', 'Sales', 100, { class_id: rows[0].id });
  await book('2025-02-02', 'Checking', 'Sales', 30);
  const report = await runReport(companyId, 'profit-loss-by-class', {
    start_date: '2025-01-01',
    end_date: '2025-12-31',
  });
  // "Unused" has no entries and gets no column.
  assert.deepEqual(
    report.columns.map((column: { label: string }) => column.label),
    ['Retail', 'Not specified', 'Total'],
  );
  // Net income by column; the 30 without a class is 130 - 100.
  assert.deepEqual(report.summary.at(-1).values, [100, 30, 130]);
});

test('what each location owns stands beside the rest, and the total is the balance sheet', async () => {
  const { companyId, accounts, book } = await newBooks();
  const { rows } = await query(
    "INSERT INTO tracking_locations (company_id, name) VALUES ($1, 'Harbour') RETURNING id",
    [companyId],
  );
  await book('2024-02-01', 'Checking', 'Sales', 100, { location_id: rows[0].id });
  await book('2025-02-02', 'Rent', 'Checking', 30, { location_id: rows[0].id });
  await book('2025-02-03', 'Checking', 'Sales', 7);
  // Paid for the harbour out of a till that is nobody's.
  const ofHarbour = { location_id: rows[0].id };
  // Only the line of the rent names the harbour, so the entry doesn't balance within that
  // location.
  await createTransaction(companyId, null, { transaction_date: '2025-03-04' }, [
    { account_id: accounts.Rent, debit: 5, ...ofHarbour },
    { account_id: accounts.Checking, credit: 5 },
  ]);
  const report = await runReport(companyId, 'balance-sheet-by-location', { asOfDate: '2025-12-31' });
  assert.deepEqual(
    report.columns.map((column: { label: string }) => column.label),
    ['Harbour', 'Not specified', 'Total'],
  );
  const { totals } = await runReport(companyId, 'balance-sheet', { asOfDate: '2025-12-31' });
  assert.equal(totals.totalAssets, 72);
  // Harbour holds 100 - 30 = 70. The rest is 7 - 5 = 2, for the till that paid the rent has no
  // location. The lines are assets, liabilities, and liabilities with equity.
  assert.deepEqual(
    report.summary.map((line: { values: number[] }) => line.values),
    [
      [70, 2, 72],
      [0, 0, 0],
      [70, 2, 72],
    ],
  );
  const harbour = { locationId: `${rows[0].id}` };
  // Harbour earned 100 - 30 - 5 = 65 but holds 70. The 5 that others paid for it fills the gap in
  // equity.
  assert.equal((await readStatement(companyId, 'balance-sheet', harbour))['Balance with other locations'], 5);
  const trial = await runReport(companyId, 'trial-balance', harbour);
  // The same 5 closes the trial balance as a credit on its last line.
  assert.deepEqual([trial.accounts.at(-1).credit, trial.totals.difference], [5, 0]);
  const flow = await runReport(companyId, 'cash-flow', { dateFrom: '2025-01-01', dateTo: '2025-12-31', ...harbour });
  // Net income in 2025 is -35, and the 5 paid by others is added back, which leaves the 30 that
  // left the harbour's own bank.
  assert.deepEqual(
    flow.operatingActivities.map((row: { cashFlowImpact: number }) => row.cashFlowImpact),
    [-35, 5],
  );
  assert.deepEqual([flow.totals.netOperating, flow.totals.netCashChange], [-30, -30]);
});

test('trends compare periods in the order of their ends', async () => {
  const { companyId, book } = await newBooks();
  await book('2024-02-01', 'Checking', 'Sales', 100);
  await book('2025-02-01', 'Checking', 'Sales', 150);
  await book('2025-03-01', 'Rent', 'Checking', 30);
  const period = (year: number) => ({ label: `${year}`, startDate: `${year}-01-01`, endDate: `${year}-12-31` });
  // The later year is passed first on purpose, so that the order of the answer can't come from the
  // order of the question.
  const body = { periods: [period(2025), period(2024)], accountType: null };
  const [first, last] = (await findReportHandler('/api/reports/trend-analysis')({
    companyId,
    query: {},
    body,
  })) as TrendPeriod[];
  // The earliest period has nothing before it to grow from.
  assert.deepEqual([first!.label, last!.label, first!.growth], ['2024', '2025', undefined]);
  // The margin is 120 of 150, or 80 percent. Assets are a balance and include the year before: 100
  // + 150 - 30 = 220.
  assert.deepEqual(last!.metrics, { revenue: 150, expenses: 30, netIncome: 120, profitMargin: 80, assets: 220 });
  // Growth is in percent of the period before. Expenses were 0 in 2024, which nothing can be a
  // percentage of, so the answer is null.
  assert.deepEqual(last!.growth, { revenueGrowth: 50, expenseGrowth: null, netIncomeGrowth: 20, assetGrowth: 120 });
});

test('a kept report is served until something changes, and only to its company', async () => {
  const books = await owner.createCompany();
  const other = await owner.createCompany();
  const address = '/api/reports/income-statement?dateFrom=2025-01-01&dateTo=2025-12-31';
  // One id for each type, sorted downwards by type, so Income comes before Bank and the names on
  // the left match.
  const [income, bank] = (
    await query(
      "SELECT min(id) AS id FROM accounts WHERE company_id = $1 AND account_type IN ('Income', 'Bank') GROUP BY account_type ORDER BY account_type DESC",
      [books.companyId],
    )
  ).rows;
  const sell = () =>
    books.post('/api/transactions', {
      transaction_date: '2025-05-05',
      lines: [
        { account_id: bank.id, debit: 10 },
        { account_id: income.id, credit: 10 },
      ],
    });
  const net = async (session = books) => (await session.get(address)).body.totals.netIncome;
  // Asks once before the sale, so that a report of 0 may be kept, which the sale must then make
  // obsolete.
  assert.equal(await net(), 0);
  assert.equal((await sell()).status, 201);
  assert.equal(await net(), 10);
  // A report is kept after it was answered.
  const change = () =>
    query(
      `UPDATE report_cache SET report_data = jsonb_set(report_data::jsonb, '{totals,netIncome}', '-1')
       WHERE company_id = $1 AND report_data::jsonb #>> '{totals,netIncome}' = '10'`,
      [books.companyId],
    );
  // Changes the kept copy to a figure the books can't give. No row matches until the report of 10
  // has been written, so the loop tries again every 20 milliseconds.
  while ((await change()).rowCount === 0) await setTimeout(20);
  assert.equal(await net(), -1, 'It comes from the cache');
  // The same address and dates, asked for another company, must not find the altered copy.
  assert.equal(await net(other), 0);
  assert.equal((await books.post('/api/reports/invalidate-cache')).status, 200);
  // With the kept copy dropped, the figure is worked out from the books again.
  assert.equal(await net(), 10);

  // Without its table, reading and keeping both fail, and the report has to be computed all the
  // same.
  await query('ALTER TABLE report_cache RENAME TO lost_cache');
  assert.equal(await net(), 10, 'A broken cache costs time, not the report');
  await query('ALTER TABLE lost_cache RENAME TO report_cache');
});
