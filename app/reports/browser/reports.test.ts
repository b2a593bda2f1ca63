/*
 * Runs the reports in a real browser against a test server and compares screen, files and papers
 * with a few known bookings. The tests share one page and one bakery and build on each other in
 * order: the second goes on where the first stopped, and later ones count the invoice that the
 * aging test creates. Bookings are made directly, while customers, invoices and settings mostly go
 * through the API. Tests that need other accounts or another business year create a company of
 * their own, to leave the bakery's sums alone.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { readPdf } from '../../../tools/testing/pdf.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { createTransaction } from '../../ledger/server/journal/journal.ts';

const server = await startTestServer();
const owner = await server.register();
const { page, signIn, screenshot, notice } = await openBrowser();
const books = await owner.createCompany('Lovelace Bakery');
const { accounts } = await openBooks(books.companyId);
type Name = keyof typeof accounts;

/**
 * Books one amount between two accounts, so that each transaction balances by itself.
 */
const book = (date: string, debit: Name, credit: Name, amount: number, description = '') =>
  createTransaction(books.companyId, null, { transaction_date: date, description }, [
    { account_id: accounts[debit], debit: amount },
    { account_id: accounts[credit], credit: amount },
  ]);
// Lies before the year under test. It becomes the opening balance in the ledger and the other
// column in the comparison.
await book('2025-11-03', 'Checking', 'Sales', 1_500_000);
// Together with the next sale this makes 26,180.50 + 118,420.50 = 144,601.00, the income that the
// tests expect for 2026.
await book('2026-01-14', 'Checking', 'Sales', 26_180.5, 'Cakes for the harbour festival');
await book('2026-03-30', 'Checking', 'Sales', 118_420.5, 'Bread and pastry');
// The two rents make 14,700 + 300 = 15,000.00. That leaves a net income of 129,601.00 and
// 1,629,601.00 in Checking.
await book('2026-04-02', 'Rent', 'Checking', 14_700, 'Rent of the bakery');
await book('2026-05-02', 'Rent', 'Checking', 300, 'Rent of the oven');

/**
 * Filled by the aging test. The payment and the customer report further down use it, so they
 * cannot run without that test.
 */
let customerId = 0;

const area = page.locator('#reportDisplayArea');
/** A form that is still being filled would take back what is typed. */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();
/** The cells of each row, without the line breaks between them. */
const rows = () =>
  area
    .locator('tbody tr')
    .evaluateAll((all) =>
      all.map((row) => [...(row as HTMLTableRowElement).cells].map((cell) => cell.textContent.trim()).join(' | ')),
    );
/**
 * Fixed days keep the expected sums the same whatever the day of the run is.
 */
const year = 'dateFrom=2026-01-01&dateTo=2026-12-31';
const download = async (item: string) => {
  await page.click('#downloadReport');
  // The wait starts together with the click, because a download that began before anybody listened
  // would be missed. The name must start with the given text, so 'PDF' does not match 'Board-ready
  // PDF'.
  const [file] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('menuitem', { name: new RegExp(`^${item}`) }).click(),
  ]);
  return { name: file.suggestedFilename(), bytes: readFileSync(await file.path()) };
};

test('a statement has the same rows on screen, in the PDF and in the CSV, and its figures open their entries', async () => {
  await signIn(books, `/?view=reports`);
  await page.locator('#reportList').waitFor();
  await screenshot('reports-list');
  await signIn(books, `/?view=reports&report=income-statement&${year}`);
  await area.locator('.report-result').waitFor();
  // Names of sections have a single cell and therefore no separator. The other rows show their
  // amount after it.
  assert.deepEqual(await rows(), [
    'Income',
    'Sales | 144,601.00',
    'Total Income | 144,601.00',
    'Gross Profit | 144,601.00',
    'Expenses',
    'Rent | 15,000.00',
    'Total Expenses | 15,000.00',
    'Net Income | $129,601.00',
  ]);

  // Total Expenses shows the same amount, but a total has no account behind it and so no button.
  // That leaves Rent as the match.
  await area.getByRole('button', { name: '15,000.00' }).click();
  const panel = page.locator('#figureEntries');
  // The footer with the sum is waited for, so that the text is not read from a half-filled panel.
  await panel.locator('footer').waitFor();
  // White space is collapsed first, as a dot does not match a line break. The later rent comes
  // before the earlier one.
  assert.match(
    (await panel.innerText()).replace(/\s+/g, ' '),
    /oven .*300.00 .*bakery .*14,700.00 2 entries \$15,000.00/,
  );
  await screenshot('report-income');

  const csv = await download('CSV');
  assert.match(csv.name, /^Income_Statement_.*\.csv$/);
  // Amounts in the file have neither quotes nor separators for thousands, unlike those on screen.
  assert.match(csv.bytes.toString(), /"Total Income",144601.00\n/);
  const pdf = await download('PDF');
  assert.match((await readPdf(pdf.bytes))[0]!, /Lovelace Bakery\nIncome Statement\n.*\n(.*\n)*Net Income \$129,601.00/);
  // This entry is in the menu because the statement on screen is not a comparison.
  assert.match((await download('Board')).name, /^Board_Ready_income_statement_Lovelace_Bakery_/);
  // The paper opens in a window of its own, which must be awaited before the click is over.
  const [paper] = await Promise.all([page.waitForEvent('popup'), page.click('#printReport')]);
  await paper.locator('.grand').waitFor();
  assert.match(await paper.locator('.grand').innerText(), /Net Income\s+\$129,601.00/);
  await paper.close();
});

test('years stand side by side, and the address brings the report back', async () => {
  // There is no new sign-in: the income statement of the test before is still open.
  await page.selectOption('#reportCompareMode', 'previous-year');
  await area.locator('th', { hasText: '% Change' }).waitFor();
  // 129,601 less 1,500,000 is −1,370,399, and divided by 1,500,000 that gives −91.4%.
  assert.equal((await rows()).at(-1), 'Net Income | $129,601.00 | $1,500,000.00 | −$1,370,399.00 | −91.4%');
  // After a reload, the address is what tells the page which report and which comparison to show.
  await page.reload();
  await area.locator('th', { hasText: '% Change' }).waitFor();
  await screenshot('report-comparison');
  await page.selectOption('#reportCompareMode', '');
  // Waits until the comparison is gone, or the next steps could start while the old table is still
  // there.
  await area.locator('th', { hasText: '% Change' }).waitFor({ state: 'detached' });
  // Gives the balance sheet a row of this name, whose figure is opened below.
  await books.post('/api/accounts', { accountName: 'Retained Earnings', accountType: 'Equity' });
  await page.locator('.parent-view:visible').click();
  await page.locator('[data-report="balance-sheet"]').click();
  // The second result is waited for, since this report draws more than one.
  await area.locator('.report-result').nth(1).waitFor();
  await screenshot('report-balance');
  // The name of the account can be a button as well, so the last button of the row is taken for
  // the figure.
  const retained = area.locator('tr', { hasText: 'Retained Earnings' }).getByRole('button').last();
  const amount = (await retained.innerText()).trim();
  await retained.click();
  const panel = page.locator('#figureEntries');
  await panel.getByText('Income of years that are not closed').waitFor();
  // The amount is read from the row and not written here. What counts is that the entries add up
  // to the figure that was clicked.
  assert.equal(await panel.locator('footer .amount').innerText(), `$${amount}`);
  // Opening the balance sheet from the list made a new step in the history, so one step back is
  // the list again.
  await page.goBack();
  await page.locator('#reportList').waitFor();
});

test('what was posted to a parent itself leads to these entries alone', async () => {
  // A company of its own, because moving accounts below each other would change the bakery's rows.
  const shop = await owner.createCompany('Shop');
  const { accounts: own } = await openBooks(shop.companyId);
  // Puts Travel below Rent, which makes Rent a parent that also has entries of its own.
  await query('UPDATE accounts SET parent_account_id = $1 WHERE id = $2', [own.Rent, own.Travel]);
  // 50 goes to the parent itself and 70 to the account below it, so the text of each entry tells
  // where it was posted.
  for (const [account_id, debit] of [
    [own.Rent, 50],
    [own.Travel, 70],
  ] as const)
    await createTransaction(shop.companyId, null, { transaction_date: '2026-02-01', description: `Paid ${debit}` }, [
      { account_id, debit },
      { account_id: own.Checking, credit: debit },
    ]);
  await signIn(shop, `/?view=reports&report=income-statement&${year}`);
  await area.getByRole('button', { name: 'Other Rent' }).click();
  const register = page.locator('[data-view="register"]');
  // Waiting for the entry that must be there comes first. Otherwise the count of zero below could
  // be taken from an empty register.
  await register.getByText('Paid 50').first().waitFor();
  assert.equal(await register.getByText('Paid 70').count(), 0);
  // 'Other Rent' is a name of the report's row, and the register must show the account's real one.
  assert.doesNotMatch(await register.locator('.content-title').innerText(), /Other/);
  await screenshot('report-to-register');
});

test('the ledger opens the lines of an account below it, and its file has all of them', async () => {
  await signIn(books, `/?view=reports&report=general-ledger&${year}`);
  // The lines below an account are read on this click, so the test waits for one of them before
  // going on.
  await area.getByRole('button', { name: 'Checking' }).click();
  await area.getByText('Rent of the oven').waitFor();
  await screenshot('report-ledger');
  const checking = (await rows()).find((row) => row.includes('Checking'))!;
  // The opening balance of 1,500,000 plus 144,601 less 15,000 makes the closing 1,629,601.
  assert.match(checking, /1,500,000.00 \| 144,601.00 \| 15,000.00 \| 1,629,601.00$/);
  const { bytes } = await download('CSV');
  // The last line of Checking has an empty field before the 300.00 and carries the balance after
  // it, which equals the closing balance on screen.
  assert.match(bytes.toString(), /"2026-05-02",.*"Rent of the oven",,300.00,1629601.00\n/);
  await notice('Report exported to CSV');
  const [firstPage] = await readPdf((await download('PDF')).bytes);
  assert.match(firstPage!, /^Lovelace Bakery\nGeneral Ledger\nJanuary 1 to December 31, 2026\n/);
  assert.match(firstPage!, /Rent of the oven 300.00 1,629,601.00/);
  await signIn(books, `/?view=reports&report=trial-balance&asOfDate=2026-12-31`);
  await area.locator('.report-result').waitFor();
  // One side is Checking with 1,629,601 and Rent with 15,000, the other is Sales with 1,500,000
  // and 144,601. Both make 1,644,601.
  assert.equal((await rows()).at(-1), 'Total | $1,644,601.00 | $1,644,601.00');
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('report-phone');
  // The page is shared, so its size is put back for the tests that follow.
  await page.setViewportSize({ width: 1280, height: 800 });
});

test('what customers owe stands by its age, and leads to the invoice', async () => {
  const { body: customer } = await books.post('/api/customers', {
    customer_name: 'Harbour Hotel and Conference Centre',
  });
  customerId = customer.id;
  const items = [{ description: 'Bread', quantity: 1, unit_price: 1234.5 }];
  // From October 31 to December 31 are 61 days, the first day of the group from 61 to 90.
  const dates = { invoice_date: '2026-10-01', due_date: '2026-10-31' };
  const invoice = await books.post('/api/invoices', { customer_id: customer.id, ...dates, items, status: 'sent' });
  // On a refusal the server's answer is put into the message, which tells more than the status.
  assert.ok(invoice.status < 300, JSON.stringify(invoice.body));
  await signIn(books, '/?view=reports&report=ar-aging&asOfDate=2026-12-31');
  await area.locator('.report-result').waitFor();
  // The amount stands in the fourth column of ages and again in the total. The other ages show a
  // dash.
  assert.equal((await rows())[0], 'Harbour Hotel and Conference Centre | – | – | – | 1,234.50 | – | 1,234.50');
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await screenshot('report-aging');
  // Calls the function that the page offers on window, and the report with a section for each age
  // must come up.
  await page.evaluate(() => (window as any).generateARAgingReport());
  await area.locator('.report-section', { hasText: '61–90 days' }).waitFor();
  await area.getByText('61–90 days (1 invoice)').waitFor();
  await screenshot('report-aging-detail');
  // A row with a record behind it opens that record, here the invoice with the bread.
  await area.getByRole('button', { name: 'Harbour Hotel' }).click();
  await page.getByText('Bread').first().waitFor();
  // The address names no vendor, so the run stops before it asks for figures and puts the sentence
  // into the empty area.
  await signIn(books, '/?view=reports&report=vendor-transactions');
  await area.getByText('Please select a vendor first').waitFor();
  await page.click('#printReport');
  // Nothing is on screen to print. The notice is in the words of this report, not the general
  // "Please generate" sentence.
  await notice('No vendor report data available for printing');
});

test('the dashboard says how the firm stands, and what was put away stays away', async () => {
  await signIn(books, '/');
  const tile = (name: string) => page.locator('.tile', { hasText: name });
  await tile('Needs attention').getByText('1 invoice is overdue').waitFor();
  // The same balance as in the ledger. The cents may stand on a line of their own, hence the
  // optional break.
  assert.match(await tile('Cash').innerText(), /\$1,629,601\n?\.00/);
  assert.match(await tile('Customers owe you').innerText(), /31 to 60 days\s+\$0\.00\s+Older\s+\$1,234\.50/);
  await screenshot('dashboard');
  await page.getByRole('button', { name: 'Dismiss: 1 invoice is overdue' }).click();
  await page.reload();
  // Waits for figures after the reload. Without this, the count of zero would also pass on a page
  // that has not loaded yet.
  await tile('Customers owe you').getByText('$1,234.50').first().waitFor();
  assert.equal(await page.getByText('1 invoice is overdue').count(), 0);
});

test('a report that was memorized for last year runs for the year before today', async () => {
  await signIn(books, '/?view=reports&report=income-statement');
  await area.locator('.report-result').waitFor();
  await page.selectOption('#reportDatePresets_sel', 'last_year');
  // The year is left out, as it depends on the day of the run. Waiting here makes sure that the
  // new period is on screen before it is memorized.
  await area.getByText('January 1 to December 31').waitFor();
  await page.click('#memorizeReport');
  await opened('memorizeReportModal');
  await page.fill('#memorizeName', 'For the bank');
  await page.locator('#memorizeReportModal').getByRole('button', { name: 'Save' }).click();
  await notice('Memorized as "For the bank"');
  // Stored under the plain aging's name with isDetailed, the form in which the view itself
  // memorizes the detail report.
  const aging = { name: 'Who owes us', report_type: 'standard:ar_aging', config: { isDetailed: true } };
  assert.equal((await books.post('/api/memorized-reports', aging)).status, 201);
  await signIn(books, '/?view=reports');
  const kept = page.locator('#memorizedReportsList');
  // The list names it as the detail report, so the setting was read along with the type.
  await kept.getByText('Receivables Aging Detail').waitFor();
  await kept.getByText('Income Statement · Last Year').waitFor();
  await screenshot('reports-memorized');
  await kept.getByText('For the bank').click();
  await area.getByText('January 1 to December 31').waitFor();
  // The preset itself came back and not just two dates, so the report moves along with the
  // calendar.
  assert.equal(await page.inputValue('#reportDatePresets_sel'), 'last_year');
});

test('the year of a report is that of the company, however late the page hears of it', async () => {
  const firm = await owner.createCompany('June');
  // Set directly in the database before the page loads, so the company has this year end from the
  // first request on.
  await query("UPDATE companies SET fiscal_year_end = '06-30' WHERE id = $1", [firm.companyId]);
  // It asks again once the server answers.
  await page.route('**/api/companies/current', (route) => route.abort(), { times: 1 });
  // The address has a preset and no dates. The page must work out the days itself, and for that it
  // has to know when the company's year ends.
  await signIn(firm, '/?view=reports&report=income-statement&preset=this_year');
  await area.getByText('to June 30').waitFor();
});

test('chosen accounts and days make a report, which can be memorized and changed', async () => {
  await signIn(books, '/?view=reports');
  await page.locator('[data-report="custom-report"]').click();
  // With no account chosen the fields are not taken, and the notice says why.
  await page.getByRole('button', { name: 'Generate report' }).click();
  await notice('Please select at least one account');
  // The names must match exactly, so that a longer name with the same word in it is not checked
  // instead.
  for (const name of ['Checking', 'Rent']) await page.getByRole('checkbox', { name, exact: true }).check();
  await page.getByText('2 accounts chosen').waitFor();
  // Starting in April leaves out the sales, and the two rents remain as the bookings of the
  // period.
  await page.fill('#customReportStartDate', '2026-04-01');
  await page.check('#includeTransactionsCheckbox');
  await screenshot('custom-report-setup');
  await page.setViewportSize({ width: 390, height: 800 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await screenshot('custom-report-phone');
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.getByRole('button', { name: 'Generate report' }).click();
  await area.getByText('Rent of the oven').first().waitFor();
  // Each account shows 14,700 + 300 = 15,000.00. Below that, both lines of each rent are listed,
  // as both of their accounts were chosen.
  assert.deepEqual(await rows(), [
    'Accounts',
    'Checking |  |  | 15,000.00 | –',
    'Rent |  |  | – | 15,000.00',
    'Transactions',
    '04/02/2026 | Rent | Rent of the bakery | – | 14,700.00',
    '04/02/2026 | Checking | Rent of the bakery | 14,700.00 | –',
    '05/02/2026 | Rent | Rent of the oven | – | 300.00',
    '05/02/2026 | Checking | Rent of the oven | 300.00 | –',
  ]);
  await screenshot('custom-report');
  // Stores both accounts and the transactions, before the selection is changed below.
  await page.click('#memorizeReport');
  await opened('memorizeReportModal');
  await page.locator('#memorizeReportModal').getByRole('button', { name: 'Save' }).click();
  await notice('Memorized as "Custom Report"');

  await page.getByRole('button', { name: 'Change selection' }).click();
  // Changes the open fields on purpose, so that the memorized report has something to undo.
  await page.uncheck('#includeTransactionsCheckbox');
  await page.getByRole('checkbox', { name: 'Checking', exact: true }).uncheck();
  await page.fill('#customReportEndDate', '2026-12-31');
  await page.getByRole('button', { name: 'Generate report' }).click();
  // With Checking and the transactions gone, the amount appears on one button, that of Rent.
  await area.getByRole('button', { name: '15,000.00' }).click();
  await page.locator('#figureEntries').getByText('2 entries').waitFor();
  await page.locator('#reportsContent .parent-view').click();
  await page.locator('#memorizedReportsList').getByText('Custom Report').first().click();
  await area.getByText('Transactions').waitFor();
  // Two names of sections, two accounts and four lines make eight rows, as before. The stored
  // selection has replaced the changed one.
  assert.equal((await rows()).length, 8);
});

test('a memorized custom report runs for its period of today, and without the filters of the one before', async () => {
  const { body: rep } = await books.post('/api/sales-reps', { name: 'Ann' });
  // Days long past, so that any use of them shows up as 2001 in the heading.
  const stored = { accountIds: [accounts.Rent], startDate: '2001-01-01', endDate: '2001-01-31' };
  // Stores a report through the API and returns the id by which it can be run.
  const keep = async (name: string, config: object) =>
    (await books.post('/api/memorized-reports', { name, report_type: 'custom_builder', config })).body.id;
  // Has fixed dates and a sales rep. It runs first, so that its filter could be left behind for
  // the next one.
  const byAnn = await keep('Sold by Ann', { ...stored, salesRepIds: [rep.id] });
  // Has the same stored dates, but also a preset, which must win over them.
  const lastMonth = await keep('Rent of last month', { ...stored, date_preset: 'last_month' });
  await signIn(books, '/?view=reports');
  await page.locator('#memorizedReportsList').getByText('Rent of last month').waitFor();
  const headingOf = async (id: number) => {
    // The function runs inside the page and cannot see variables of the test, so the id is handed
    // over as an argument.
    await page.evaluate((id) => (window as any).runMemorizedReport(id), id);
    return area.locator('header').innerText();
  };
  assert.match(await headingOf(byAnn), /January 1 to January 31, 2001, Sales reps: Ann$/);
  // Neither the stored year nor the name from the run before may appear.
  assert.doesNotMatch(await headingOf(lastMonth), /2001|Ann/);
});

test('trends stand side by side and are told in words', async () => {
  await signIn(books, '/?view=reports');
  await page.locator('[data-report="trend-analysis"]').click();
  // The setup starts with three periods, and this test fills two.
  await page.getByRole('button', { name: 'Remove Period 3' }).click();
  const periods = [
    ['Before', '2025-01-01', '2025-12-31'],
    ['After', '2026-01-01', '2026-12-31'],
  ] as const;
  for (const [index, [label, start, end]] of periods.entries()) {
    await page.locator('.trend-period-label').nth(index).fill(label);
    await page.locator('.trend-period-start').nth(index).fill(start);
    await page.locator('.trend-period-end').nth(index).fill(end);
  }
  await page.getByRole('button', { name: 'Add period' }).click();
  await page.locator('.trend-period-start').last().fill('2026-04-01');
  await page.locator('.trend-period-end').last().fill('2026-06-30');
  // The label was made from the dates: April to June is the second quarter. The next line checks
  // that a label typed by hand is left alone.
  assert.equal(await page.locator('.trend-period-label').last().inputValue(), 'Q2 2026');
  assert.equal(await page.locator('.trend-period-label').first().inputValue(), 'Before');
  // The added period took the third place again, so the same button name removes it.
  await page.getByRole('button', { name: 'Remove Period 3' }).click();
  await screenshot('trends-setup');
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('trends-phone');
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.getByRole('button', { name: 'Generate report' }).click();
  await area.getByText('Revenue declining').waitFor();
  // 144,601.00 from the bookings plus the invoice of 1,234.50 makes 145,835.50. Against 1,500,000
  // that is −90.3%.
  assert.equal((await rows())[0], 'Revenue | 1,500,000.00 | 145,835.50 | −90.3%');
  await screenshot('trends');
});

test('payments and cash sales wait for the bank side by side', async () => {
  const funds = { accountName: 'Undeposited Funds', accountType: 'Other Current Asset' };
  await books.post('/api/accounts', funds);
  // The new account's id is looked up by its name in the list of accounts.
  const listed = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const waiting = listed.find((account) => account.account_name === funds.accountName)!.id;
  const payment = { payment_date: '2026-09-02', payment_amount: 40, deposit_to_account_id: waiting };
  await books.post(`/api/customers/${customerId}/payments`, payment);
  const items = [{ unit_price: 12.5 }];
  // Booked after the payment but dated one day before it, so the expected order shows that rows go
  // by date.
  const sale = { receipt_date: '2026-09-01', deposit_account_id: waiting, customer_name: 'Ann', items };
  await books.post('/api/sales-receipts', sale);
  await signIn(books, '/?view=reports&report=undeposited-funds');
  await area.locator('.report-result').waitFor();
  // The pattern takes out everything between the first and the last separator, which leaves the
  // name and the amount. 12.50 and 40.00 make 52.50.
  assert.deepEqual(
    (await rows()).map((row) => row.replace(/ \|.*\| /, ': ')),
    ['Ann: 12.50', 'Harbour Hotel and Conference Centre: 40.00', 'Total: $52.50'],
  );
  // The row of a cash sale opens its receipt, the first one of this company.
  await area.getByRole('button', { name: 'Ann' }).click();
  await page.getByText('SR-0001').first().waitFor();
});

test('one account, one customer and the other reports open from the list', async () => {
  await signIn(books, `/?view=reports&report=account-detail&${year}&accountId=${accounts.Rent}`);
  await area.getByText('Rent of the oven').waitFor();
  const texts = await rows();
  // No rent was booked before 2026, so the account starts at zero.
  assert.match(texts[0]!, /^Opening Balance .* 0\.00$/);
  // The last line adds 300 to the 14,700 of April and shows the sum as its balance.
  assert.match(texts.at(-1)!, /^05\/02\/2026 .*Rent of the oven \| {2}\| 300\.00 \| 15,000\.00$/);
  assert.match((await download('CSV')).bytes.toString(), /"2026-05-02",.*,300.00,15000.00\n/);
  await screenshot('report-account');
  await signIn(books, `/?view=reports&report=customer-transactions&${year}&customerId=${customerId}`);
  await area.getByText('Harbour Hotel').first().waitFor();
  await page.getByRole('button', { name: 'Customize columns' }).click();
  // With three columns switched off, four cells must remain in a row, which the pattern below
  // checks.
  for (const name of ['Reference', 'Notes', 'Accounts'])
    await page.getByRole('checkbox', { name, exact: true }).uncheck();
  await screenshot('report-customer');
  await page.keyboard.press('Escape');
  assert.match((await rows())[0]!, /^10\/01\/2026 \| [^|]+ \| Invoice \| 1,234.50$/);
  // Two transactions: the invoice of 1,234.50 and the payment of 40.00 from the test before make
  // 1,274.50.
  assert.equal(
    await area.locator('.figures').innerText(),
    'Total Transactions\n2\nTotal Amount\n$1,274.50\nCurrent Balance\n$1,234.50',
  );
  const file = await download('PDF');
  assert.match(file.name, /^Customer Report - Harbour Hotel and Conference Centre \d/);
  assert.match((await readPdf(file.bytes))[0]!, /Current Balance\n.*\$1,234.50\n/);
  const [party] = await Promise.all([page.waitForEvent('popup'), page.click('#printReport')]);
  await party.getByText('Current Balance').waitFor();
  assert.equal(await party.title(), 'Customer Report - Harbour Hotel and Conference Centre');
  await party.screenshot({ path: 'dist/screenshots/report-customer-paper.png' });
  await party.close();
  // A year without bookings, to see the report's own sentence for an empty result.
  await page.fill('#reportDateFrom', '2001-01-01');
  await page.fill('#reportDateTo', '2001-12-31');
  await page.keyboard.press('Enter');
  await area.getByText('No transactions found for this customer in the selected date range.').waitFor();
  await screenshot('report-customer-empty');
  // The customer report is on screen and no comparison, so the export must refuse.
  await page.evaluate(() => (window as any).exportComparativeReportCSV());
  await notice('Please generate the comparison first');
  // Empties both dates. After Enter the first one has to be filled again, with January 1, and the
  // cursor must stay in the field that was used last.
  for (const id of ['#reportDateFrom', '#reportDateTo']) await page.fill(id, '');
  await page.keyboard.press('Enter');
  assert.match(await page.inputValue('#reportDateFrom'), /^\d{4}-01-01$/);
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'reportDateTo');
  await signIn(books, '/?view=reports');
  await page.locator('#reportList').waitFor();
  // The link is in the page but hidden, so its visibility is checked and not its presence.
  assert.equal(await page.getByText('Profit & Loss by Class').isVisible(), false);
  await books.put('/api/tracking-settings', { track_classes: true, track_locations: true });
  // The settings were changed past the page, which learns of them when it loads again.
  await page.reload();
  await page.getByText('Profit & Loss by Class').waitFor();
  // The keys are read from the page, so a report that is added to the list is tried here without a
  // change to this test.
  const keys = await page
    .locator('[data-report]')
    .evaluateAll((all) => all.map((each) => each.getAttribute('data-report')));
  for (const key of keys) {
    await page.locator(`[data-report="${key}"]`).click();
    // A report may answer with a table, with a sentence or with fields of its own, and each of
    // these counts as opened.
    await page.locator('#reportDisplayArea > :is(table, p), .report-setup').locator('visible=true').first().waitFor();
    // The key is the message of the assertion, which tells in a loop which report failed.
    assert.equal(await page.locator('.notice-text').filter({ hasText: 'Error' }).count(), 0, key!);
    if (key === 'balance-sheet-by-location') await screenshot('report-by-location');
    if (key === 'chart-of-accounts') {
      // Closing one section must take its accounts off the screen, and the wait for 'detached'
      // proves that the row is gone.
      await area.getByRole('button', { name: 'Income', exact: true }).click();
      await area.getByRole('button', { name: 'Sales', exact: true }).waitFor({ state: 'detached' });
      await screenshot('report-chart');
      await area.getByRole('button', { name: 'Collapse all' }).click();
      // With everything closed, just the names of the sections are left.
      assert.deepEqual(await rows(), ['Assets', 'Liabilities', 'Equity', 'Income', 'Expenses']);
      await area.getByRole('button', { name: 'Expand all' }).click();
      await area.getByRole('button', { name: 'Edit Sales' }).click();
      await opened('editAccountModal');
      await page.fill('#editAccountName', 'Sales of bread');
      await page.locator('#editAccountModal').getByRole('button', { name: 'Save' }).click();
      // Nobody refreshes the report here. The change in the list of accounts runs it again and
      // brings the new name.
      await area.getByText('Sales of bread').waitFor();
    }
    // Each round ends on the list, where the next link is clicked.
    await page.locator('#reportsContent .parent-view').click();
  }
});
