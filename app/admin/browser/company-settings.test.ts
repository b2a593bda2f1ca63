import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import type { Request } from 'playwright-core';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const owner = await (await startTestServer()).register('Ada');
const { page, signIn, notice, screenshot } = await openBrowser();

const button = (name: string) => page.getByRole('button', { name, exact: true });

async function openSettings(books: CompanySession, section: string): Promise<void> {
  await signIn(books);
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await page.evaluate((section) => (window as any).showContent('settings', section), section);
}

test('reminders are usual until somebody changes them, and only who may can save them', async () => {
  const books = await owner.createCompany();
  const stored = async () => (await books.get(`/api/companies/${books.companyId}/reminder-settings`)).body;
  const message = page.locator('#reminderSaveMessage');
  await openSettings(books, 'reminders');
  const options = page.locator('#reminderOptionsSection');
  assert.ok(!(await options.isVisible()));
  await page.getByLabel('Remind customers').check();
  await screenshot('reminders');
  assert.deepEqual(
    await options.locator('input').evaluateAll((fields) => fields.map(({ value, checked }: any) => checked || value)),
    ['3', true, true, true],
  );
  await page.getByLabel('Days before the due date').fill('0');
  for (const days of ['7', '14', '30']) await page.getByLabel(days, { exact: true }).uncheck();
  // It is seen for a moment only.
  const isTold = page.waitForFunction(
    () => document.getElementById('reminderSaveMessage')!.textContent === 'Reminder settings saved',
  );
  await button('Save').click();
  await isTold;
  assert.deepEqual(await stored(), { enabled: true, days_before_due: 3, days_after_due: [] });

  await openSettings(await books.addMember('accountant'), 'reminders');
  assert.equal(await options.locator(':checked').count(), 0);
  await page.getByLabel('Days before the due date').fill('9');
  await button('Save').click();
  await message.getByText('Failed to save settings').waitFor();
  assert.equal((await stored()).days_before_due, 3);
});

test("a company's record is edited in all of its sections at once, and only what was changed is sent", async () => {
  const books = await owner.createCompany('Lovelace Bakery');
  const path = `/api/companies/${books.companyId}`;
  await books.put(`${path}/email-settings`, { reply_to_email: 'office@bakery.example', smtp_password: 'secret' });
  const open = (section: string) => page.locator(`[data-section-link="${section}"]`).click();
  const value = (id: string) => page.locator(`#${id}`).inputValue();
  await openSettings(books, 'company-information');
  await screenshot('company-information');
  await page.locator('#editCompanyBtn').click();
  await page.locator('#companyName').fill('Nobody');
  await open('preferences');
  await page.locator('#companyEmailMethod').selectOption('smtp');
  await page.locator('#companySmtpHost').fill('wrong.example');
  await page.locator('#cancelCompanyPreferencesBtn').click();
  assert.deepEqual([await value('companyEmailMethod'), await value('companyName')], ['relay', 'Lovelace Bakery']);
  assert.ok((await page.locator('#companyName').isDisabled()) && (await page.locator('#smtpConfigSection').isHidden()));

  await page.locator('#editCompanyPreferencesBtn').click();
  await page.locator('#companyDefaultInvoiceStatus').selectOption('Saves and finalizes');
  await page.locator('#companyCurrency').selectOption('EUR');
  await page.locator('#companyEmailMethod').selectOption('smtp');
  await page.locator('#companySmtpHost').fill('mail.example');
  await screenshot('company-preferences');
  await page.locator('#companyDefaultInvoiceStatus').scrollIntoViewIfNeeded();
  await open('company-information');
  await page.locator('#companyName').fill('Lovelace & Daughters');
  await page.getByLabel('Address', { exact: true }).fill('Hafenstraße 12');
  await page.locator('#companyFiscalYear').selectOption('June 30');
  // Somebody else is at the same record meanwhile.
  await books.put(path, { city: 'Portland' });
  await page.keyboard.press('Enter');
  await notice('Saved');
  assert.equal(await page.locator('#currentCompanyName').textContent(), 'Lovelace & Daughters');
  const saved = (await books.get(`${path}/info`)).body;
  const expected = {
    name: 'Lovelace & Daughters',
    address: 'Hafenstraße 12',
    city: 'Portland',
    fiscal_year_end: '06-30',
    base_currency: 'EUR',
    default_invoice_status: 'sent',
    email_method: 'smtp',
    smtp_host: 'mail.example',
    smtp_secure: true,
    reply_to_email: 'office@bakery.example',
  };
  assert.deepEqual(Object.fromEntries(Object.keys(expected).map((name) => [name, saved[name]])), expected);
  const { rows } = await query('SELECT smtp_password IS NOT NULL AS kept FROM companies WHERE id = $1', [
    books.companyId,
  ]);
  assert.ok(rows[0]!.kept);

  // In a client's books these routes would still reach the own installation.
  await page.evaluate(() => {
    Object.assign(window, { remoteClientMode: true });
    return (window as any).showContent('settings', 'company-information');
  });
  await page.locator('[data-section-link="users"]').waitFor({ state: 'hidden' });
  assert.equal(await page.locator('#companyName').isVisible(), false);
  assert.equal(await page.locator('#companyEmailMethod').isVisible(), false);
});

test('the audit log is searched page by page', async () => {
  const books = await owner.createCompany();
  await query('DELETE FROM accounting_audit_log WHERE company_id = $1', [books.companyId]);
  await query(
    `INSERT INTO accounting_audit_log (company_id, user_id, entity_type, entity_id, action, changes, created_at)
     SELECT $1, $2, CASE number % 10 WHEN 0 THEN 'lock_date' ELSE 'account' END, number, 'update',
       json_build_object('summary', 'Change ' || number), timestamp '2026-01-01 12:00' + number * interval '1 day'
     FROM generate_series(1, 120) number`,
    [books.companyId, owner.userId],
  );
  await openSettings(books, 'audit-log');
  const rows = page.locator('#auditLogTableBody > tr');
  const firstChange = () => rows.first().locator('> td').last().innerText();
  const found = page.locator('#auditLogSummary');
  await page.getByText('120 changes').waitFor();
  await screenshot('audit-log');
  assert.deepEqual([await rows.count(), await firstChange()], [50, 'Change 120']);
  await button('Last page').click();
  await page.getByText('101–120 of 120').waitFor();
  assert.deepEqual([await rows.count(), await firstChange()], [20, 'Change 20']);

  await page.getByLabel('Kind of record').selectOption('Lock Date');
  await page.locator('#auditLogEndDate').fill('2026-02-10');
  await button('Search').click();
  await found.getByText('4 changes').waitFor();
  assert.equal(await firstChange(), 'Change 40');
  assert.match(await rows.first().innerText(), /Ada\tUpdate\tLock Date #40/);

  await button('Clear').click();
  const { accounts } = await openBooks(books.companyId);
  const rent = (debitAmount: number) => ({
    transactionDate: '2026-03-01',
    description: 'Office',
    entries: [
      { accountId: accounts.Rent, debitAmount, description: 'March' },
      { accountId: accounts.Checking, creditAmount: debitAmount },
    ],
  });
  const { id } = (await books.post('/api/transactions', rent(5000))).body;
  await books.put(`/api/transactions/${id}`, rent(50));
  await button('Search').click();
  await rows.getByText('Transaction updated').click();
  assert.match(
    await firstChange(),
    /Before\s+03\/01\/2026 · Office · \$5,000\.00[\s\S]+After\s+03\/01\/2026 · Office · \$50\.00/,
  );
  await screenshot('audit-log-entries');

  await button('Clear').click();
  assert.equal(await rows.innerText(), 'Click "Search" to load audit log entries');
  await page.route('**/api/audit-log?*', (route) => route.fulfill({ status: 500, json: { error: 'Out of order' } }));
  await button('Search').click();
  await rows.getByText('Failed to load audit log').waitFor();
  await page.unroute('**/api/audit-log?*');
});

test('viewers can use whatever the chart of accounts and the settings offer them: nothing of it writes', async () => {
  const books = await owner.createCompany();
  await books.put('/api/tracking-settings', { track_classes: true, track_locations: true });
  await books.post('/api/classes', { name: 'Retail' });
  await books.post('/api/sales-reps', { name: 'Grace' });
  await books.post('/api/custom-fields/definitions', { entityType: 'bill', fieldName: 'Lot', fieldType: 'text' });
  await books.put('/api/settings/lock-date', { lock_date: '2020-12-31' });
  const writes: string[] = [];
  const unanswered = new Set<Request>();
  page.on('requestfinished', (request) => void unanswered.delete(request));
  page.on('requestfailed', (request) => void unanswered.delete(request));
  page.on('request', (request) => {
    const { pathname } = new URL(request.url());
    if (pathname.startsWith('/api/')) unanswered.add(request);
    // What somebody sets for themselves is no part of the books.
    if (request.method() !== 'GET' && /^\/api\/(?!user-app-settings)/.test(pathname)) writes.push(pathname);
  });
  await openSettings(await books.addMember('viewer'), 'all');
  await page.getByText('Retail').waitFor();
  for (const view of ['settings', 'accounts']) {
    await page.evaluate((view) => (window as any).showContent(view), view);
    // Viewers write to support as everybody does: its forms open for them too.
    const controls = page.locator(
      `[data-view="${view}"] :is(button:not([data-action="register"], [data-section="bug-reporting"] *),
        input[type="checkbox"]):enabled`,
    );
    for (const control of await controls.all()) {
      // What the last click has asked for may draw other controls.
      while (unanswered.size > 0) await setTimeout(5);
      if (await control.isVisible()) await control.click();
    }
    assert.equal(await page.locator('.modal:visible').count(), 0);
  }
  assert.deepEqual(writes, []);
});

test('on Windows 10 the desktop program shows itself where the user wants it', async () => {
  await page.addInitScript(() => {
    const calls: string[] = [];
    const desktopBridge = {
      getDisplayMode: async () => ({ isWindows10: true, currentMode: 'builtin', firefoxInstalled: false }),
      setDisplayMode: async (mode: string) => {
        calls.push(mode);
        return mode === 'default' ? { success: true } : { success: false, error: 'The choice could not be saved' };
      },
      restartApp: async () => void calls.push('restart'),
    };
    Object.assign(window, { calls, desktopBridge });
  });
  await openSettings(await owner.createCompany(), 'display-mode');
  assert.ok(await page.getByLabel('In Firefox').isDisabled());
  await page.getByLabel('In your default browser').check();
  await button('Restart now').click();
  await screenshot('display-mode');
  await page.getByLabel('In a window of its own').check();
  await page.getByText('Failed to change display mode: The choice could not be saved').waitFor();
  assert.deepEqual(await page.evaluate('calls'), ['default', 'restart', 'builtin']);
});
