/*
 * Drives a browser through the ways in which a document becomes a template, against a test server
 * with a company of its own. It is one long test whose steps build on each other: the templates
 * pile up in the same books, and later steps count on the earlier ones and on the dialogs they
 * left open or closed. Documents are set up through the API or written into forms, the memorizing
 * itself happens in the page, and the stored result is mostly read back through the API.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { firstDateAfter } from '../../common/template-dates.ts';
import type { ListedTemplate } from '../../common/templates.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;
const books = await owner.createCompany();
const { accounts } = await openBooks(books.companyId);

const dialog = (id: string) => page.locator(`#${id}`);
/**
 * A dialog counts as open only when it is no longer marked busy. Reading or filling fields before
 * that could meet values that are still being set.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();
/**
 * Without exact, Playwright accepts a part of the name, and 'Save' would also match any longer
 * label that contains it.
 */
const press = (name: string, id: string) => dialog(id).getByRole('button', { name, exact: true }).click();
/**
 * Reads from the server, so the checks see what was stored and not what the page shows.
 */
const templates = async (): Promise<ListedTemplate[]> => (await books.get('/api/memorized-transactions')).body;

test('a retainer, a bill, the rent and a recurring entry become templates', async () => {
  const { id: customer_id } = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  const { id: vendor_id } = (await books.post('/api/vendors', { vendor_name: 'Acme Estates' })).body;
  // Two times 250 makes 500, and 10 percent tax brings it to 550. The due date lies 30 days after
  // the invoice date. Both numbers are expected in the template below.
  const invoice = await books.post('/api/invoices', {
    customer_id,
    invoice_date: '2026-03-01',
    due_date: '2026-03-31',
    status: 'sent',
    tax_rate: 10,
    items: [{ description: 'Retainer', quantity: 2, unit_price: 250, account_id: accounts.Sales }],
  });
  await signIn(books, '/?view=invoices');
  await page.getByText('Harbour Hotel').first().waitFor();
  await page.evaluate((id) => (window as any).openInvoiceDetailModal(id), invoice.body.id);
  await page.getByRole('button', { name: 'Memorize' }).click();
  await opened('memorizeTransactionModal');
  const firstDate = page.locator('#memorizeStartDate');
  // The proposal depends on the day the test runs, so the expected date is worked out with the
  // same function instead of being written down.
  assert.equal(await firstDate.inputValue(), firstDateAfter('2026-03-01', 'monthly', todayLocal()));
  // The date field hasn't been touched yet, so it has to follow the frequency.
  await page.locator('#memorizeFrequency').selectOption('annually');
  assert.equal(await firstDate.inputValue(), firstDateAfter('2026-03-01', 'annually', todayLocal()));
  await page.locator('#memorizeFrequency').selectOption('monthly');
  // From here on the date is the user's own and has to survive the changes of frequency below.
  await firstDate.fill('2027-01-31');
  await page.locator('#memorizeDaysInAdvance').fill('3');
  // Three days in advance of January 31 is January 28.
  assert.equal(await dialog('memorizeFirstProcessingDatePreview').innerText(), '01/28/2027');
  // February 2027 has 28 days, so its day 31 runs over to March 3, and the date after that counts
  // on from there to April 3.
  assert.match(await dialog('memorizeDates').innerText(), /01\/31\/2027, 03\/03\/2027, 04\/03\/2027/);
  await page.locator('#memorizeFrequency').selectOption('manual');
  // A manual template can't create anything by itself. The frequency goes back to monthly before
  // the box is ticked, because Playwright would wait in vain for a disabled one.
  assert.equal(await page.locator('#memorizeAutoCreate').isDisabled(), true);
  await page.locator('#memorizeFrequency').selectOption('monthly');
  await page.locator('#memorizeAutoCreate').check();
  await screenshot('memorize');
  await press('Memorize', 'memorizeTransactionModal');
  await notice(`Invoice for Customer #${customer_id} memorized`);
  await keyboard.press('Escape');
  // This is the only template so far, so the first one is the retainer.
  const [retainer] = await templates();
  const { due_date_offset, total_amount, currency_code, items } = retainer!.template_data;
  // The stored next_date is the day of processing, January 28, and not the date of the document,
  // January 31.
  assert.deepEqual([retainer!.next_date, due_date_offset, total_amount, currency_code], ['2027-01-28', 30, 550, 'USD']);
  // The item keeps its account but not the id of the invoice line it came from.
  assert.deepEqual([items![0]!.account_id, items![0]!.id], [accounts.Sales, undefined]);

  // The rent, as it was paid once: memorized from the list, then from its form under the same name.
  await books.post('/api/transactions', {
    transactionDate: '2026-03-01',
    transactionType: 'Check',
    description: 'Rent',
    reference: '1001',
    entityType: 'vendor',
    entityId: vendor_id,
    entries: [
      { accountId: accounts.Rent, debitAmount: 900, creditAmount: 0 },
      { accountId: accounts.Checking, debitAmount: 0, creditAmount: 900 },
    ],
  });
  await page.evaluate(() => (window as any).showContent('transactions'));
  // The first round memorizes from the list's menu and meets no namesake. The second goes through
  // the transaction form, proposes the same name, and so has to answer the question about the
  // duplicate.
  for (const choice of [null, 'Replace existing']) {
    const row = page.locator('#transactionsTableBody tr').filter({ hasText: 'Rent' }).first();
    await row.getByRole('button', { name: 'More' }).click();
    await page.getByRole('menuitem', { name: choice ? 'Open with all lines' : 'Memorize' }).click();
    if (choice) {
      await opened('enhancedTransactionModal');
      await screenshot('transaction');
      await press('Memorize', 'enhancedTransactionModal');
    }
    await opened('memorizeTransactionModal');
    // Type and description joined, the same by both ways.
    assert.equal(await page.locator('#memorizeTemplateName').inputValue(), 'Check - Rent');
    await press('Memorize', 'memorizeTransactionModal');
    if (choice) {
      await dialog('duplicateTemplateDialog').waitFor();
      await screenshot('memorize-again');
      await press(choice, 'duplicateTemplateDialog');
    }
    // Storing is finished once the dialog is gone; only then may the next round start or the
    // templates be read.
    await dialog('memorizeTransactionModal').waitFor({ state: 'hidden' });
  }
  const checks = (await templates()).filter((template) => template.transaction_type === 'transaction');
  // Two rounds leave one template, because the second replaced the first. The retainer has the
  // type 'invoice' and isn't counted.
  assert.equal(checks.length, 1);
  // The party is kept as type and id only, without the name.
  assert.deepEqual(checks[0]!.template_data.party, { entity_type: 'vendor', entity_id: vendor_id });

  // A check that was never posted: the next ones say the same on their paper.
  await page.evaluate(() => (window as any).openWriteCheckModal());
  await opened('writeCheckModal');
  await page.locator('#checkPayeeName').fill('Lee');
  await dialog('writeCheckModal').getByRole('combobox', { name: 'Paid from' }).fill('Checking');
  await keyboard.press('Enter');
  await page.locator('#checkAmount').fill('80');
  await page.locator('#checkMemo').fill('Window cleaning');
  await page.locator('.check-split-row').first().getByRole('combobox').fill('Travel');
  await keyboard.press('Enter');
  await press('Memorize', 'writeCheckModal');
  await opened('memorizeTransactionModal');
  // The form's description begins with "Check" and ends with the payee; what stands between them
  // is left open.
  assert.match(await page.locator('#memorizeTemplateName').inputValue(), /^Check - Check.* - Lee$/);
  await press('Memorize', 'memorizeTransactionModal');
  await dialog('memorizeTransactionModal').waitFor({ state: 'hidden' });
  const descriptions = (await templates()).map(({ template_data: { description } }) => description);
  // The memo takes precedence over the description in the content, although the proposed name is
  // built from the description.
  assert.ok(descriptions.includes('Window cleaning'), descriptions.join());
  // Memorizing neither saved nor closed the check, so it can still be saved from the same form.
  await press('Save', 'writeCheckModal');
  await dialog('writeCheckModal').waitFor({ state: 'hidden' });

  await page.evaluate(() => (window as any).openRecurringJournalEntryModal());
  await opened('recurringJournalEntryModal');
  await page.locator('#rjeTemplateName').fill('Depreciation');
  await page.locator('#rjeDescription').fill('Van');
  const line = (number: number) => page.locator('.rje-line').nth(number);
  // The account is typed key by key into the focused box and taken with Enter, while the amount is
  // simply filled in.
  const write = async (number: number, account: string, side: string, amount: string) => {
    await line(number).locator('.cs-combo').focus();
    await keyboard.type(account);
    await keyboard.press('Enter');
    await line(number).locator(`.rje-${side}`).fill(amount);
  };
  await write(0, 'travel', 'debit', '100');
  await write(1, 'equity', 'credit', '90');
  // Debits of 100 against credits of 90 leave 10, so the first attempt to save has to be refused.
  assert.equal(await dialog('rjeBalanceCheck').innerText(), 'Debits: $100.00 | Credits: $90.00 | Difference: $10.00');
  await press('Save template', 'recurringJournalEntryModal');
  await notice('Debits ($100.00) must equal credits ($90.00)');
  // Now the sums match at 100, but the third line has an amount and no account, which brings up
  // the next refusal.
  await line(2).locator('.rje-credit').fill('10');
  await press('Save template', 'recurringJournalEntryModal');
  await notice('Choose an account for each amount');
  // Emptying the third line and raising the second to 100 leaves two complete lines that balance.
  await line(2).locator('.rje-credit').fill('');
  await line(1).locator('.rje-credit').fill('100');
  await screenshot('recurring-entry');
  await press('Save template', 'recurringJournalEntryModal');
  await notice('Depreciation memorized');
  const entry = (await templates()).find((template) => template.transaction_type === 'journal_entry')!;
  // The untouched lines are dropped, amounts are numbers, and each line takes the description as
  // its memo.
  assert.deepEqual(entry.template_data.entries, [
    { account_id: accounts.Travel, debit: 100, credit: 0, memo: 'Van' },
    { account_id: accounts.Equity, debit: 0, credit: 100, memo: 'Van' },
  ]);

  await page.evaluate(() => (window as any).openNewInvoiceModal());
  await opened('newInvoiceModal');
  await press('Memorize', 'newInvoiceModal');
  // Everything that is missing is named in one notice.
  await notice('To memorize, please fill in: Customer, At least one line item with a description');

  const { id: employee_id } = (await books.post('/api/employees', { first_name: 'Ada', last_name: 'Berg' })).body;
  const paycheck = { employee_id, pay_date: '2026-03-31', gross: 2000, bank_account_id: accounts.Checking };
  const { transaction_id } = (await books.post('/api/payroll/paycheck', paycheck)).body;
  // A paycheck is refused as soon as its entry is read, before any dialog opens.
  await page.evaluate((id) => (window as any).memorizeTransactionFromList(id), transaction_id);
  await notice('Paychecks are not memorized');

  // The last step only takes a picture of the form on a narrow, dark screen.
  await page.setViewportSize({ width: 390, height: 800 });
  await page.emulateMedia({ colorScheme: 'dark' });
  await page.evaluate(() => (window as any).openRecurringJournalEntryModal());
  await opened('recurringJournalEntryModal');
  await screenshot('recurring-entry-phone');
});
