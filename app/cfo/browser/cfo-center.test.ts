/*
 * Walks one owner through the CFO center in a real browser against a test server: budget, target
 * on a tile, cash forecast, and access for another member. The transactions are booked once,
 * before the tests run, and leave 16,000 in Checking. The tests share that company and a single
 * page, so their order matters: the second one goes on where the first left the browser, without
 * signing in. Steps wait for a notice or text on screen before the next one, since saving and
 * loading happen in the background.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { addDays, addMonths } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { createTransaction } from '../../ledger/server/journal/journal.ts';
import { lastOfMonth } from '../common/budgets/budget-periods.ts';

const server = await startTestServer();
const owner = await server.register();
const { page, signIn, notice } = await openBrowser();
const books = await owner.createCompany('Lovelace Bakery');
const { accounts } = await openBooks(books.companyId);
const today = todayLocal();
/** The last day of the month before. */
const closed = lastOfMonth(addMonths(today, -1));

/**
 * The same amount goes to both lines, so the transaction balances. Accounts are given by their
 * name in the test books and looked up for their id.
 */
const book = (
  date: string,
  debit: keyof typeof accounts,
  credit: keyof typeof accounts,
  amount: number,
  description = '',
) =>
  createTransaction(books.companyId, null, { transaction_date: date, description }, [
    { account_id: accounts[debit], debit: amount },
    { account_id: accounts[credit], credit: amount },
  ]);
// Checking ends at 20,000 − 1,000 − 3,000 = 16,000, which the target and the forecast below rely
// on. Rent is booked twelve months before the closed month, so it lies outside the month that the
// budget is compared with.
await book(addMonths(closed, -12), 'Rent', 'Checking', 1000);
await book(closed, 'Checking', 'Sales', 20_000);
await book(closed, 'Travel', 'Checking', 3000, 'Flights to the fair');

/**
 * A dialog that is still marked busy does not match, so fields are filled only after that mark is
 * gone.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();
const showTab = (tab: string) => page.locator(`#cfoTab-${tab}`).click();

test('an owner budgets the year, and the center says which account is off and why', async () => {
  await signIn(books, '/?view=budgets');
  await page.getByRole('button', { name: 'New budget' }).first().click();
  await opened('budgetModal');
  await page.fill('#budgetName', 'Plan');
  // The year is that of the closed month, not of today: in January, last month belongs to the year
  // before, and a budget for the new year would not cover it.
  await page.fill('#budgetFiscalYear', closed.slice(0, 4));
  await page.locator('#budgetModal').getByRole('button', { name: 'Save' }).click();
  await notice('Budget created');
  await opened('budgetDetailModal');
  // Travel did nothing in the year before, so it is added by its name.
  const field = (name: string) => page.getByRole('textbox', { name: `${name}, Jan` });
  await page.locator('.budget-add input').fill('Travel');
  await page.getByRole('option', { name: /Travel/ }).click();
  // The field works out the sum: 1200/12 is 100 for January. Copied to all twelve months it makes
  // the 1,200.00 checked below, and the 12 entries in the notice.
  await field('Travel').fill('1200/12');
  await field('Travel').press('Tab');
  await page.getByRole('button', { name: 'Copy the first amount of Travel' }).click();
  assert.equal(await page.locator(`#budgetRowTotal_${accounts.Travel}`).innerText(), '1,200.00');
  await page.locator('#budgetDetailModal').getByRole('button', { name: 'Save' }).click();
  await notice('Saved 12 budget entries');

  await signIn(books, '/?view=cfo-center&tab=budget');
  // Travel has 3,000 booked in the closed month against a budget of 100, so it is the account to
  // explain.
  await page.locator('#cfoBvaPreset').selectOption('last-month');
  const row = page.locator(`tr[data-account="${accounts.Travel}"]`);
  await row.locator('.drill', { hasText: '3,000.00' }).click();
  await page.locator('.drill-panel').getByText('Flights to the fair').waitFor();
  await row.getByRole('button', { name: 'Explain Travel' }).click();
  await page.fill('#cfoBvaCommentInput', 'The fair was moved to Lyon');
  await page.locator('.bva-editor').getByRole('button', { name: 'Save' }).click();
  await notice('Comment saved');
  await page.getByText('1 of 1 explained').waitFor();
});

test('a target shows at once, and a tile leads to the statement behind it', async () => {
  await showTab('overview');
  const cash = page.locator('[data-kpi="cash"]');
  await cash.press('Enter');
  // Above the 16,000 in cash, so the tile must turn to "Off target" and the sidebar must count
  // one.
  await page.getByLabel('Target in dollars').fill('50000');
  await page.locator('.target-editor').getByRole('button', { name: 'Save' }).click();
  await cash.getByText('Off target').waitFor();
  await page.locator('.sidebar-item[data-section="cfo-center"] .badge', { hasText: '1' }).waitFor();
  await cash.press('Enter');
  await page.getByRole('link', { name: 'Balance sheet' }).click();
  await page.locator('#reportDisplayArea').getByText('Total Assets').waitFor();
});

test('the forecast names the week in which cash runs short, and what leads there', async () => {
  await signIn(books, '/?view=cfo-center&tab=cash-forecast');
  await page.getByRole('button', { name: 'Create Forecast' }).click();
  await opened('cffForecastModal');
  await page.fill('#cffName', 'Thirteen weeks');
  await page.locator('#cffForecastModal').getByRole('button', { name: 'Save' }).click();
  await page.getByText('Nothing to project yet').waitFor();
  await page.getByRole('button', { name: 'Adjustment', exact: true }).click();
  await opened('cffAdjModal');
  await page.fill('#cffAdjLabel', 'New oven');
  // 16,000 − 18,000 gives the lowest point of −$2,000.00 expected below. The minus sign and the
  // thousands separator are typed as a person would.
  await page.fill('#cffAdjAmount', '-18,000');
  await page.fill('#cffAdjDate', addDays(today, 8));
  await page.locator('#cffAdjModal').getByRole('button', { name: 'Save' }).click();
  await page.getByRole('alert').getByText('Lowest point: −$2,000.00').waitFor();
  await page.getByRole('button', { name: 'Week 2', exact: true }).click();
  await page.locator('.cff-lines').getByText('New oven').waitFor();
});

test('a controller sees the center once an administrator has let them in', async () => {
  const controller = await books.addMember('accountant');
  const link = page.locator('.sidebar-item[data-section="cfo-center"]');
  await signIn(controller, '/?view=cfo-center');
  await page.getByText('You do not have access to the CFO / Boardroom Center.').waitFor();
  // Counted after the refusal is on screen: a count does not wait, and would also be zero on a
  // page not yet drawn.
  assert.equal(await link.count(), 0);

  await signIn(books, '/?view=settings');
  await page.evaluate(() => (window as any).showContent('settings', 'all'));
  await page.getByRole('checkbox', { name: `CFO center for ${controller.username}` }).click();
  await notice(`The CFO center is open to ${controller.username}`);
  // The controller signs in anew, and this time gets to the center through the sidebar link that
  // was absent before.
  await signIn(controller, '/?view=accounts');
  await link.click();
  await page.locator('[data-kpi="cash"]').waitFor();
});
