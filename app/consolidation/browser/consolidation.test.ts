/*
 * Drives the consolidation screens in a browser against a test server, with two companies of one
 * owner that have billed each other. The setup books their sales and purchases once, and the three
 * tests share those books, the page and its session. The first test takes a group from its
 * creation through a posted run to the reports, then unposts the run. The others move cash between
 * the books and edit an entry tagged with its partner. Order matters: the third test opens its
 * form on the page that the second leaves signed in.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { openTradingCompany } from '../../../tools/testing/company-group.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
const owner = await server.register();
const { page, signIn, screenshot, notice } = await openBrowser();
const mill = await openTradingCompany(owner, 'Portland Flour Mill');
const bakery = await openTradingCompany(owner, 'Lovelace Bakery');
// The purchase is dated two days after the sale, and the run still has to pair them.
await mill.sell(bakery, '2026-03-10', 12_400);
await bakery.buy(mill, '2026-03-12', 12_400, 'Office Expenses');
// One side books 800.50, the other 800. They still make a pair, and they are the one discrepancy
// that the run reports.
await bakery.sell(mill, '2026-05-01', 800.5);
await mill.buy(bakery, '2026-05-01', 800, 'Meals');
// The bakery books nothing against these 90, which makes them the one unmatched item.
await mill.sell(bakery, '2026-11-30', 90);
await mill.sell('Harbour Hotel', '2026-03-15', 3000);
await bakery.sell('Casco Bay Ferries', '2026-06-15', 25_000);

/**
 * Playwright refuses to click when a name fits several elements, so buttons in hidden views and
 * dialogs have to be left out.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name }).filter({ visible: true });
const container = page.locator('#consolidationContainer');
/**
 * A dialog counts as open once it is visible and no longer marked busy; filling it earlier could
 * meet fields that are still being loaded.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

test('two companies that bill each other show, after a posted run, only their business with others', async () => {
  await signIn(mill, '/?view=consolidation');
  await button('Create Your First Group').click();
  await opened('consolidationGroupModal');
  const form = page.locator('#consolidationGroupModal');
  await form.getByRole('textbox', { name: 'Name' }).fill('Bread');
  await form.getByLabel('Parent company').selectOption('Portland Flour Mill');
  await form.getByLabel('Reporting currency').selectOption('CAD');
  await form.getByLabel('Company', { exact: true }).selectOption('Lovelace Bakery');
  await form.getByLabel('Ownership %').fill('60.5');
  await screenshot('consolidation-group-form');
  await form.getByRole('button', { name: 'Save' }).click();
  await container.getByText('60.5%').waitFor();
  await container.getByText('Currency: CAD').waitFor();
  await screenshot('consolidation-groups');

  await button('Runs').click();
  await button('New run').click();
  await page.locator('#runPeriodStart').fill('2026-01-01');
  await page.locator('#runPeriodEnd').fill('2026-12-31');
  await button('Create and match').click();
  await notice('Matched 2 pair(s), 1 discrepancy(ies), 1 unmatched item(s).');
  await container.getByText('2 pairs ready to eliminate.').waitFor();
  await button('Generate').click();
  await notice('Generated 4 elimination entries from 2 pairs.');
  await container.getByText('0/4 approved').waitFor();
  await screenshot('consolidation-run');

  await button('Add Manual').click();
  const manual = page.locator('#manualEliminationModal');
  // 20 against 19.99 leaves the cent that the form must report. The dialog is then cancelled, so
  // the count of entries stays at 4.
  for (const [index, [account, amount]] of [
    ['Rent', '20'],
    ['Inventory', '19.99'],
  ].entries()) {
    const line = manual.locator('.manual-elim-row').nth(index);
    await line.getByLabel('Entity').selectOption('Portland Flour Mill');
    await line.locator('input.cs-combo, .cs-combo input').first().fill(account!);
    await page.keyboard.press('Enter');
    await line.getByLabel('Amount').fill(amount!);
  }
  await manual.getByText('Off by $0.01').waitFor();
  await screenshot('consolidation-manual');
  await manual.getByRole('button', { name: 'Cancel' }).click();
  await button("Don't save").click();

  // A plain string would match any name that contains it, "Approve all" too. The pattern with
  // first() approves a single entry, hence 1/4.
  await button(/^Approve$/)
    .first()
    .click();
  await container.getByText('1/4 approved').waitFor();
  await button('Approve all').click();
  await container.getByText('4/4 approved').waitFor();
  await button('Post run').click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Post' }).click();
  await button('Unpost').waitFor();

  await page.goto(`${server.url}/?view=consolidated-reports&company=${mill.companyId}`);
  const report = page.locator('#consolidatedReport');
  await report.getByText('Net Income').waitFor();
  const run = await page.locator('#consolidatedRunSelect option[data-members]').getAttribute('value');
  await page.locator('#consolidatedRunSelect').selectOption(run);
  await report.getByText('Eliminations').waitFor();
  // Takes the first row that contains the label and drops its label cell, so index 0 is the first
  // column of amounts.
  const cells = (label: string) =>
    report
      .locator('tr', { hasText: label })
      .first()
      .evaluate((row) => [...(row as HTMLTableRowElement).cells].slice(1).map((cell) => cell.textContent.trim()));
  // The columns are bakery, mill, sum, eliminations and rest. The bakery has 800.50 + 25,000, the
  // mill 12,400 + 90 + 3,000. Eliminated are 12,400 + 800, in full although the ownership is
  // 60.5%. What is left is 28,000 from outsiders, the unmatched 90 and the 0.50 by which the
  // second pair differs.
  assert.deepEqual(await cells('Total Income'), ['25,800.50', '15,490.00', '41,290.50', '(13,200.00)', '28,090.50']);
  assert.deepEqual(await cells('Office Expenses'), ['12,400.00', '–', '12,400.00', '(12,400.00)', '–']);
  await screenshot('consolidated-income');
  // Another period than the run's own drops its eliminations, so the run is picked again below
  // before the balance sheet is read.
  await page.locator('#consolidatedPreset select').selectOption('year_to_date');
  await notice('A run eliminates only what was billed in its own period');
  await report.getByText('Eliminations').waitFor({ state: 'detached' });
  await page.locator('#consolidatedRunSelect').selectOption(run);
  await page.getByRole('tab', { name: 'Balance Sheet' }).click();
  await report.getByText('Total Liabilities and Equity').waitFor();
  // The last cell is the amount after eliminations: a run must leave the balance sheet in balance.
  assert.equal((await cells('Total Assets')).at(-1), (await cells('Total Liabilities and Equity')).at(-1));
  await screenshot('consolidated-balance');
  for (const [tab, text] of [
    ['Trial Balance', 'Total Credits'],
    ['Comparative P&L', 'Portland Flour Mill'],
    ['Client Summary', 'Last entry'],
    ['Comparison', 'A year before'],
  ] as const) {
    await page.getByRole('tab', { name: tab, exact: true }).click();
    await report.getByText(text).first().waitFor();
    await screenshot(`consolidated-${tab.toLowerCase().replace(/\W+/g, '-')}`);
  }

  // Once it is posted no more, the reports do without it.
  await owner.post(`/api/consolidation-runs/${run}/unpost`);
  // Leaving the view and coming back shows the reports again without reloading the page, so a
  // choice kept from before would be noticed.
  await page.evaluate(() => (window as any).showContent('consolidation'));
  await page.evaluate(() => (window as any).showContent('consolidated-reports'));
  assert.equal(await page.locator('#consolidatedRunSelect').inputValue(), '');
});

test('cash moves to the other company in both books, and is only taken back there together', async () => {
  await signIn(mill, '/?view=consolidation');
  await button('Transfer').click();
  await opened('icTransferModal');
  const form = page.locator('#icTransferModal');
  await form.getByLabel('Amount').fill('250');
  for (const [side, name, offset] of [
    ['Source', mill.name, 'Prepaid Expenses'],
    ['Dest', bakery.name, 'Long-Term Loan'],
  ] as const) {
    // The company comes before its accounts, since the accounts on offer are those of the chosen
    // company.
    await form.locator(`#ict${side}Company`).selectOption(name);
    for (const [kind, account] of [
      ['Cash', 'Business Checking'],
      ['Offset', offset],
    ] as const) {
      // The typed field is the element right after the select, so the test fills that one and lets
      // Enter take the match.
      const field = form.locator(`#ict${side}${kind}Account + *`);
      await field.fill(account);
      await page.keyboard.press('Enter');
    }
  }
  await screenshot('consolidation-transfer');
  await form.getByRole('button', { name: 'Record transfer' }).click();
  await notice('Intercompany transfer recorded.');
  // The answer may be a list or an object that holds one; the second request is made only for a
  // bare list. The first entry is taken as the transfer.
  const [entry] = (await mill.get('/api/transactions')).body.transactions ?? (await mill.get('/api/transactions')).body;
  // It resolves when the dialog is answered.
  await page.evaluate((id) => void (window as any).editTransaction(id), entry.id);
  await button('Void in both books').click();
  await notice('Transfer voided in both books');
});

test('an entry says in its form which company it is with', async () => {
  const lines = [
    { account_id: mill.accounts.Rent, debit: 5 },
    { account_id: mill.accounts.Cash, credit: 5 },
  ];
  const tagged = { transaction_date: '2026-08-01', lines, intercompanyPartnerCompanyId: bakery.companyId };
  const { id } = (await mill.post('/api/transactions', tagged)).body;
  // Asks the server anew at each call, so the assertions concern what is stored and not what the
  // form shows.
  const partner = async () => (await mill.get(`/api/transactions/${id}`)).body.intercompany_partner_company_id;
  // With void, evaluate doesn't wait for the editor's promise; the wait for the opened dialog
  // follows below.
  await page.evaluate((id) => void (window as any).openAdvancedTransactionEditor(id), id);
  const form = page.locator('#enhancedTransactionModal');
  await opened('enhancedTransactionModal');
  await form.getByLabel('With').waitFor();
  assert.equal(await form.getByLabel('With').inputValue(), String(bakery.companyId));
  await screenshot('journal-partner');
  assert.equal(await partner(), bakery.companyId);
  // Opening the form has left the partner alone; unticking and saving must clear it to null.
  await form.getByLabel('Between two of your companies').uncheck();
  await form.getByRole('button', { name: 'Update Transaction' }).click();
  await notice('Transaction updated');
  assert.equal(await partner(), null);
});
