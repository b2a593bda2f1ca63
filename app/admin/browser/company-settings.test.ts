import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const owner = await (await startTestServer()).register('Ada');
const { page, signIn, screenshot } = await openBrowser();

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
  await button('Save').click();
  await message.getByText('Reminder settings saved').waitFor();
  assert.deepEqual(await stored(), { enabled: true, days_before_due: 3, days_after_due: [] });

  await openSettings(await books.addMember('accountant'), 'reminders');
  assert.equal(await options.locator(':checked').count(), 0);
  await page.getByLabel('Days before the due date').fill('9');
  await button('Save').click();
  await message.getByText('Failed to save settings').waitFor();
  assert.equal((await stored()).days_before_due, 3);
});

test('a company says where it is, how its invoices begin, and which server sends them', async () => {
  const books = await owner.createCompany();
  const info = async () => (await books.get(`/api/companies/${books.companyId}/info`)).body;
  await books.put(`/api/companies/${books.companyId}/email-settings`, { reply_to_email: 'office@bakery.example' });
  await openSettings(books, 'company-information');
  await page.getByLabel('Address', { exact: true }).fill('Hafenstraße 12');
  await page.getByLabel('City').fill('Portland');
  await screenshot('company-information');
  await page.keyboard.press('Enter');
  await page.getByText('Saved', { exact: true }).waitFor();
  const { address, city } = await info();
  assert.deepEqual([address, city], ['Hafenstraße 12', 'Portland']);

  await openSettings(books, 'preferences');
  await page.getByLabel('Enter in a new invoice').selectOption('Saves and finalizes');
  await button('Save').first().click();
  await page.getByText('Saved', { exact: true }).waitFor();
  await page.getByLabel('Send invoices and estimates with').selectOption('smtp');
  await page.locator('#companySmtpHost').fill('mail.example');
  await screenshot('company-preferences');
  await Promise.all([page.waitForResponse('**/email-settings'), button('Save').last().click()]);
  const saved = await info();
  assert.deepEqual(
    [saved.default_invoice_status, saved.email_method, saved.smtp_host, saved.smtp_secure, saved.reply_to_email],
    ['sent', 'smtp', 'mail.example', true, 'office@bakery.example'],
  );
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
  page.on('request', (request) => {
    if (request.method() !== 'GET' && request.url().includes('/api/')) writes.push(request.url());
  });
  await openSettings(await books.addMember('viewer'), 'all');
  await page.getByText('Retail').waitFor();
  for (const view of ['settings', 'accounts']) {
    await page.evaluate((view) => (window as any).showContent(view), view);
    const controls = page.locator(
      `[data-view="${view}"] :is(button:not([data-action="register"]), input[type="checkbox"]):enabled`,
    );
    for (const control of await controls.all()) if (await control.isVisible()) await control.click();
    assert.equal(await page.locator('.modal:visible').count(), 0);
  }
  assert.deepEqual(writes, []);
});
