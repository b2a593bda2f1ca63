import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../server/database.ts';

const server = await startTestServer();
const { page, signIn } = await openBrowser();
const owner = await server.register();
const books = await owner.createCompany('Bakery');
await signIn(books);

const shownIn = (window: Page) => window.locator('.content-section:not(.hidden) .content-title');

test('a link opens its view here, or in a window of its own that begins with it', async () => {
  const link = page.locator('a.sidebar-item', { hasText: 'Settings' });
  const before = await shownIn(page).innerText();
  const opened = page.context().waitForEvent('page');
  await link.click({ modifiers: ['ControlOrMeta'] });
  const window = await opened;
  await shownIn(window).getByText('Settings').waitFor();
  await window.locator('a.sidebar-item.active', { hasText: 'Settings' }).waitFor();
  await window.close();
  assert.equal(await shownIn(page).innerText(), before);
  await link.click();
  await shownIn(page).getByText('Settings').waitFor();

  const second = page.context().waitForEvent('page');
  await page.evaluate(() => (window as any).openCurrentViewInNewWindow());
  await shownIn(await second)
    .getByText('Settings')
    .waitFor();
  await (await second).close();
});

test('the sidebar and the "New" menu share their groups, and the view on screen is in sight', async () => {
  const views = await page.locator('.sidebar-header').allInnerTexts();
  assert.deepEqual(views, ['Sales', 'Purchases', 'Banking', 'Payroll', 'Accounting', 'Planning', 'Tools', 'Company']);
  const actions = await page.locator('#quickActionMenu .menu-heading').allTextContents();
  // Nothing new is begun in the last two.
  assert.deepEqual(actions, views.slice(0, -2));

  const isInSight = (view: string) =>
    page.locator(`.sidebar-item[data-section="${view}"]`).evaluate((link) => {
      const [item, list] = [link, link.closest('.sidebar-sections')!].map((element) => element.getBoundingClientRect());
      return item!.top >= list!.top && item!.bottom <= list!.bottom;
    });
  await page.evaluate(() => (window as any).showContent('customers'));
  assert.equal(await isInSight('settings'), false);
  await page.evaluate(() => (window as any).showContent('settings'));
  assert.equal(await isInSight('settings'), true);
});

test('a menu is gone through by letters and arrows, and closes behind whoever leaves it', async () => {
  const focused = () => page.locator(':focus').innerText();
  await page.getByRole('button', { name: 'New', exact: true }).press('Enter');
  const steps = {
    i: 'Invoice',
    ArrowRight: 'Expense',
    ArrowLeft: 'Invoice',
    p: 'Payment',
    End: 'Budget',
    ArrowDown: 'Customer',
  };
  for (const [key, item] of Object.entries(steps)) {
    await page.keyboard.press(key);
    assert.equal(await focused(), item, key);
  }
  await page.keyboard.press('Shift+Tab');
  assert.equal(await focused(), 'New');
  await page.keyboard.press('Shift+Tab');
  await page.locator('#quickActionMenu').waitFor({ state: 'hidden' });

  for (const key of ['Alt+M', ...'loa', 'Enter']) await page.keyboard.press(key);
  await shownIn(page).getByText('Loans', { exact: true }).waitFor();
  await page.keyboard.press('Alt+N');
  assert.equal(await focused(), 'Customer');
  await page.keyboard.press('Escape');
});

test('back and forward lead through the views, and leave a dialog over its own', async () => {
  const open = (view: string) => page.evaluate((view) => (window as any).showContent(view), view);
  const title = (text: string) => shownIn(page).getByText(text, { exact: true }).waitFor();
  for (const view of ['accounts', 'transactions', 'settings']) await open(view);
  await page.goBack();
  await title('Transactions');
  await page.goBack();
  await title('Chart of Accounts');
  await page.goForward();
  await title('Transactions');
  await page.evaluate(() => (window as any).openGeneralJournalModal());
  await page.goBack();
  assert.equal(await shownIn(page).innerText(), 'Transactions');
  await page.keyboard.press('Escape');
  await page.goBack();
  await title('Chart of Accounts');
});

test('a statement is built once its view is there, also in another window', async () => {
  const outcome = await page.evaluate(async () => {
    const page = window as any;
    const shown = () => document.querySelector<HTMLElement>('.content-section:not(.hidden)')?.dataset.view;
    const opened: string[] = [];
    page.open = (address: string) => void opened.push(new URL(address).search);
    const ran = new Promise((resolve) => {
      page.generateBalanceSheet = () => resolve(shown());
    });
    const answers = [
      page.navigateView(new MouseEvent('click', { ctrlKey: true }), 'reports', 'generateBalanceSheet'),
      page.navigateView(new MouseEvent('auxclick', { button: 1 }), 'reports', 'unknownAction'),
      page.navigateView(null, 'accounts', 'generateBalanceSheet'),
    ];
    return { answers, opened, ranOn: await ran };
  });
  assert.deepEqual(outcome, {
    answers: [false, false, false],
    opened: ['?view=reports&report=balance&company=1', '?view=reports&company=1'],
    ranOn: 'accounts',
  });
});

test('each window keeps its company, and those opened from it begin with it', async () => {
  const others = await owner.createCompany('Brewery');
  const nameIn = (window: Page) => window.locator('#currentCompanyName');
  await signIn(books);
  await nameIn(page).getByText('Bakery').waitFor();
  const other = await page.context().newPage();
  await other.goto('/');
  await other.evaluate((id) => (window as any).selectCompany(id, 'Other'), others.companyId);
  await nameIn(other).getByText('Brewery').waitFor();

  await page.reload();
  await nameIn(page).getByText('Bakery').waitFor();
  const opened = page.context().waitForEvent('page');
  await page.locator('a.sidebar-item', { hasText: 'Settings' }).click({ modifiers: ['ControlOrMeta'] });
  await nameIn(await opened)
    .getByText('Bakery')
    .waitFor();
  assert.equal(new URL((await opened).url()).search, '?view=settings');
  await (await opened).close();
  await other.reload();
  await nameIn(other).getByText('Brewery').waitFor();
  await other.close();
});

test('when the service is back its notices go, and the view reads itself anew', async () => {
  await signIn(books, '/?view=transactions');
  await page.getByText('No transactions found.').waitFor();
  await page.route('**/api/**', (route) => route.abort());
  await page.evaluate(() => (window as any).showContent('transactions'));
  await page.locator('#serviceOfflineBanner').waitFor();
  await page.locator('.notice-error').waitFor();
  await query(
    "INSERT INTO transactions (company_id, transaction_date, description) VALUES ($1, '2026-03-04', 'Posted meanwhile')",
    [books.companyId],
  );
  await page.unroute('**/api/**');
  await page.locator('#serviceOfflineBanner').waitFor({ state: 'detached' });
  await page.getByText('Posted meanwhile').first().waitFor();
  await page.locator('.notice-error').waitFor({ state: 'detached' });
});

test('closing the window with something unsaved in it asks first', async () => {
  const leave = async () => {
    let asked = false;
    page.once('dialog', (dialog) => {
      asked = dialog.type() === 'beforeunload';
      return dialog.accept();
    });
    await page.reload();
    page.removeAllListeners('dialog');
    await shownIn(page).waitFor();
    return asked;
  };
  assert.equal(await leave(), false);
  await page.locator('#content-area').click();
  await page.evaluate(() => (window as any).unsavedChanges.markDirty('anyModal'));
  assert.equal(await leave(), true);
});
