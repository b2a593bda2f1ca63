/*
 * Tests closing and reopening fiscal years, the prompt for years still open, and the repair of
 * balances, in a browser against a test server. Server, browser page and owner are shared by the
 * tests, while each test gets a new company with three years that are over, so closings and lock
 * dates don't carry over. The tests act through the page or its published functions, and prepare
 * or check through the server and the database. A lock date on the oldest year serves in several
 * tests to make one step fail while others succeed.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { type AccountName, openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register('Ada');
const { page, signIn, screenshot, notice } = await openBrowser();

/**
 * The exact match matters: "Reopen" would otherwise also find "Reopen All Years".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const question = page.locator('#confirmModal');
const closings = page.locator('#fiscalYearClosingsList');
/**
 * Calls a function the page has published on window. Name and arguments travel as one array
 * because evaluate passes a single argument into the page.
 */
const call = (name: string, ...args: unknown[]) =>
  page.evaluate(([name, args]) => (window as any)[name as string](...(args as [])), [name, args]);

/**
 * Counted from today, so the three years are over whenever the tests run. In 2025 they would be
 * 2022, 2023 and 2024.
 */
const thisYear = Number(todayLocal().slice(0, 4));
const [eldest, middle, last] = [thisYear - 3, thisYear - 2, thisYear - 1] as const;
let books: CompanySession;
let accounts: Record<AccountName, number>;

/** Three years that are over: one with income, one with a loss and one in which both are equal. */
beforeEach(async () => {
  // Has to come first: accounts and post both depend on the new company.
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
  await post(`${eldest}-05-02`, 'Checking', 'Sales', 1_250_000.5);
  await post(`${middle}-05-02`, 'Rent', 'Checking', 800);
  await post(`${last}-05-02`, 'Checking', 'Sales', 300);
  await post(`${last}-06-02`, 'Travel', 'Checking', 300);
});

/**
 * Posts two lines of the same amount, one debit and one credit, so that the transaction balances.
 * The assertion stops a test whose preparation has already failed.
 */
async function post(transactionDate: string, debit: AccountName, credit: AccountName, amount: number): Promise<void> {
  const entries = [
    { accountId: accounts[debit], debitAmount: amount },
    { accountId: accounts[credit], creditAmount: amount },
  ];
  assert.equal((await books.post('/api/transactions', { transactionDate, entries })).status, 201);
}

async function openSettings(): Promise<void> {
  await signIn(books);
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await call('showContent', 'settings', 'year-end');
}

test('years are closed from the settings, and reopened', async () => {
  await openSettings();
  await closings.getByText('No fiscal years have been closed yet.').waitFor();
  await button('Close the Books').click();
  await notice('Please select a fiscal year end date');

  // The company's years end in December, so a date in June matches none of them and only brings up
  // the explanation.
  await page.getByLabel('Fiscal year ending').fill(`${eldest}-06-30`);
  await page.getByText(`No fiscal year that waits to be closed ends on 06/30/${eldest}.`).waitFor();
  await page.getByLabel('Fiscal year ending').fill(`${eldest}-12-31`);
  await page.getByText('net income $1,250,000.50, accounts to close: 1').waitFor();
  await screenshot('year-end');
  await button('Close the Books').click();
  // Looks inside the question, because the button behind it has the same name.
  await question.getByRole('button', { name: 'Close the Books' }).click();
  await notice(
    `Fiscal year ${eldest} closed successfully! Net income of $1,250,000.50 transferred to Retained Earnings.`,
  );
  await closings.getByText(`Fiscal Year Ending 12/31/${eldest}`).waitFor();
  await screenshot('year-end-closed');
  assert.match(await closings.innerText(), /Net Income: \$1,250,000\.50 \| Closed by Ada on/);
  // Closing has emptied Sales of the oldest year's 1,250,000.50; the 300 of the last year remain,
  // as that year is still open.
  assert.equal((await readBalances(books.companyId)).Sales, 300);

  // The lock date refuses with the server's sentence, and the user goes on.
  await books.put('/api/settings/lock-date', { lock_date: `${eldest}-12-31` });
  await button('Reopen').click();
  await question.getByRole('button', { name: 'Reopen' }).click();
  await notice(`Cannot reopen the fiscal year ending ${eldest}-12-31`);
  await books.put('/api/settings/lock-date', { lock_date: null });
  await button('Reopen').click();
  await question.getByRole('button', { name: 'Reopen' }).click();
  await closings.getByText('No fiscal years have been closed yet.').waitFor();
  // Reopening brings the amount back: 1,250,000.50 + 300 = 1,250,300.50.
  assert.equal((await readBalances(books.companyId)).Sales, 1_250_300.5);
});

test('the prompt closes the ticked years one after the other, and goes on after a refusal', async () => {
  // Locks the end of the oldest year, so closing that one is refused later while the newer years
  // stay free.
  await books.put('/api/settings/lock-date', { lock_date: `${eldest}-12-31` });
  await openSettings();
  await button('Find Years to Close').click();
  const years = page.locator('#yearEndCloseYearsList label');
  await years.first().waitFor();
  await screenshot('year-end-prompt');
  // The oldest period starts with the first posting on May 2, the later ones on January 1. The
  // loss is written with a real minus sign and not a hyphen. The last year nets to 0 but still has
  // two accounts to close, one of income and one of expense.
  assert.deepEqual(await years.allInnerTexts(), [
    `Fiscal Year ${eldest}\nPeriod: 05/02/${eldest} - 12/31/${eldest}\nNet Income: $1,250,000.50 (1 accounts to close)`,
    `Fiscal Year ${middle}\nPeriod: 01/01/${middle} - 12/31/${middle}\nNet Income: −$800.00 (1 accounts to close)`,
    `Fiscal Year ${last}\nPeriod: 01/01/${last} - 12/31/${last}\nNet Income: $0.00 (2 accounts to close)`,
  ]);
  // Pins down that a result of 0 gets the same class as a profit.
  assert.deepEqual(
    await page
      .locator('#yearEndCloseYearsList')
      .locator('.text-success, .text-danger')
      .evaluateAll((amounts) => amounts.map(({ className }) => className)),
    ['text-success', 'text-danger', 'text-success'],
  );
  // Unticks the middle year. Of the two left, the oldest is refused and the last is closed, which
  // gives both notices below.
  await page.locator('.year-end-checkbox').nth(1).uncheck();
  await button('Close Selected Years').click();
  await notice('Successfully closed 1 fiscal year(s)');
  await notice(`Some years failed to close: ${eldest}: Cannot close the fiscal year ending ${eldest}-12-31`);
  await closings.getByText(`Fiscal Year Ending 12/31/${last}`).waitFor();
});

test('all closed years are reopened at once', async () => {
  for (const year of [eldest, middle, last])
    assert.equal((await books.post('/api/accounting/close-year', { fiscalYearEnd: `${year}-12-31` })).status, 200);
  // Set only after the closings, which it would have refused; now it keeps the oldest year from
  // being reopened.
  await books.put('/api/settings/lock-date', { lock_date: `${eldest}-12-31` });
  await openSettings();
  await button('Reopen All Years').click();
  await question.getByText('REOPEN ALL FISCAL YEARS?').waitFor();
  // The question lists the years from newest to oldest. The brackets are escaped because the text
  // is used as a regular expression.
  assert.match(await question.innerText(), new RegExp(`3 closed year\\(s\\):\n• ${last}\n• ${middle}\n• ${eldest}\n`));
  await question.getByRole('button', { name: 'Reopen All' }).click();
  await notice('Reopened 2 year(s), 1 failed. Check console for details.');
  // Waits until a second heading is gone, since allInnerTexts reads at once and could still find
  // the old list.
  await closings.locator('strong').nth(1).waitFor({ state: 'detached' });
  assert.deepEqual(await closings.locator('strong').allInnerTexts(), [`Fiscal Year Ending 12/31/${eldest}`]);
});

test('the prompt shows up by itself unless the user wants to be reminded later', async () => {
  const prompt = page.locator('#yearEndClosePromptModal');
  await openSettings();
  await call('autoCloseYears');
  assert.ok(await prompt.isVisible());
  await page.getByLabel('Remind me later').check();
  await page.getByLabel('in 30 days').check();
  // Escape is no button of the prompt, yet the ticked reminder has to be stored, which proves that
  // every way out goes through onClose.
  await page.keyboard.press('Escape');
  await notice('Year-end close reminder set for 30 day(s)');
  await call('autoCloseYears');
  assert.ok(!(await prompt.isVisible()));

  const month = 30 * 86_400_000;
  // Replaces the clock inside the page only. The time is taken after the reminder was stored, so
  // 30 days later lies at or past its end and the prompt may appear again.
  await page.evaluate((time) => (Date.now = () => time), Date.now() + month);
  await call('autoCloseYears');
  assert.ok(await prompt.isVisible());
  await button('Not Now').click();
  assert.equal(await call('isYearEndReminderActive'), false, 'Without the tick nothing is put off');

  // Answers in place of the server to show the difference: autoCloseYears stays silent about the
  // error, while the button reports it with its own wording.
  await page.route('**/unclosed-years-preview', (route) =>
    route.fulfill({ status: 500, json: { error: 'Out of order' } }),
  );
  await call('autoCloseYears');
  assert.equal(await page.getByText('Out of order').count(), 0);
  await button('Find Years to Close').click();
  await notice('Failed to check for unclosed years');
  await page.unroute('**/unclosed-years-preview');
});

test('wrong balances are worked out again', async () => {
  const before = await readBalances(books.companyId);
  // Writes a wrong balance into all accounts of the company, past the application, so that only a
  // new calculation from the entries can restore the values read before.
  await query('UPDATE accounts SET balance = 12 WHERE company_id = $1', [books.companyId]);
  await openSettings();
  await button('Recalculate Balances').click();
  await question.getByRole('button', { name: 'Recalculate' }).click();
  await notice('All account balances recalculated successfully');
  assert.deepEqual(await readBalances(books.companyId), before);
});
