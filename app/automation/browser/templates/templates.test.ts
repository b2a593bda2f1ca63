/*
 * Drives the page of memorized transactions in a real browser against a test server, and checks
 * the outcome through the API and the account balances. Both tests share one company, one page and
 * the helpers at the top, so templates of the first are still listed in the second. Within a test
 * the steps build on each other: each creation moves a template's next date and count, and the
 * closing balances of the first test add up whatever was posted on the way. Adding, dropping or
 * moving a step therefore changes the numbers expected later.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Locator } from 'playwright-core';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { calculateNextDate } from '../../common/template-dates.ts';
import type { ListedTemplate } from '../../common/templates.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const books = await owner.createCompany();
/**
 * Account ids by name, as the template lines and the balance check need them.
 */
const { accounts } = await openBooks(books.companyId);

const path = '/api/memorized-transactions';
const templates = async (): Promise<ListedTemplate[]> => (await books.get(path)).body;
/**
 * Read from the server, not from the table, so a comparison shows that an order was saved and not
 * merely drawn.
 */
const names = async () => (await templates()).map(({ template_name: name }) => name);
/**
 * hasText matches part of a row's text, so the name of a new template must not occur in another
 * row that a test uses.
 */
const row = (name: string) => page.locator('#memorizedTransactionsTableBody tr').filter({ hasText: name });
const choose = async (name: string, command: string) => {
  await row(name).getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: command, exact: true }).click();
};

const today = todayLocal();
/**
 * The body is spread last, so a caller can replace the defaults, as the retainers do with their
 * start date.
 */
const memorize = (body: object) =>
  books.post(path, { frequency: 'monthly', auto_create: true, start_date: today, ...body });

const dialog = (id: string) => page.locator(`#${id}`);
/**
 * A form fills itself after it appears and is marked busy until then. Typing earlier could be
 * overwritten by the values that arrive.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();
const closed = (id: string) => dialog(id).waitFor({ state: 'hidden' });
/**
 * The exact name matters: "Save" would otherwise also match "Save and finalize" or "Save Entry".
 */
const press = (name: string, id: string) => dialog(id).getByRole('button', { name, exact: true }).click();
const find = async (name: string) => (await templates()).find((template) => template.template_name === name)!;
const nextDate = async (name: string) => (await find(name)).calculated_dates.invoice_date;

/**
 * Works the combo box by keyboard alone: the typed text narrows the choice and Enter takes the
 * match, so the text has to lead to the wanted entry first.
 */
async function pick(line: Locator, typed: string): Promise<void> {
  await line.locator('.cs-combo').first().focus();
  await page.keyboard.type(typed);
  await page.keyboard.press('Enter');
}

test('the rent, three retainers and a check stand in the books once', async () => {
  const customers = [];
  for (const customer_name of ['Harbour Hotel', 'Northern Lights Property Management and Holdings', 'Quay Bakery'])
    customers.push((await books.post('/api/customers', { customer_name })).body.id);
  // The first two start two days ago and are due once. The third starts 100 days ago, which makes
  // four monthly dates up to today, roughly 100, 70, 39 and 9 days back: these are the "4 missed"
  // further down.
  for (const [index, entity_id] of customers.entries())
    await memorize({
      transaction_type: 'invoice',
      entity_type: 'customer',
      entity_id,
      template_name: `Retainer ${index + 1}`,
      start_date: addDays(today, index === 2 ? -100 : -2),
      template_data: {
        items: [{ description: 'Retainer', quantity: 2, unit_price: 250, account_id: accounts.Sales, amount: 500 }],
        due_date_offset: 14,
        notes: 'Thank you',
      },
    });
  // The class is there to be lost: the check form doesn't show it, and a later step makes sure
  // that it outlives an edit.
  const { id: class_id } = (await books.post('/api/classes', { name: 'Bakery' })).body;
  await memorize({
    transaction_type: 'transaction',
    template_name: 'Check - Rent',
    template_data: {
      class_id,
      original_type: 'Check',
      reference: '1001',
      description: 'Rent',
      entries: [
        { account_id: accounts.Rent, debit: 900, credit: 0, memo: 'Hall 4', entity_name: 'Acme Estates' },
        { account_id: accounts.Checking, debit: 0, credit: 900, memo: 'Rent', entity_name: 'Acme Estates' },
      ],
    },
  });
  // Set straight in the database once the template exists, so that creating its invoice has to
  // fail with a reason.
  await query('UPDATE customers SET is_active = FALSE WHERE id = $1', [customers[1]]);

  await signIn(books, '/?view=memorized-transactions');
  await page.getByRole('button', { name: 'Create what is due' }).click();
  await notice('Not created: Retainer 2');
  // The reason stands under the template's name, and ends in the long name of the second customer.
  await row('Retainer 2').getByText('Holdings is inactive').waitFor();
  await screenshot('memorized-list');
  assert.deepEqual(await names(), ['Retainer 3', 'Retainer 2', 'Retainer 1', 'Check - Rent']);
  // The wait is set up before the click. Started afterwards, it could miss an answer that had
  // already come.
  const moved = page.waitForResponse(/reorder/);
  await choose('Retainer 1', 'Move up');
  await moved;
  const saved = page.waitForResponse(/reorder/);
  // A drop in the lower half of a row puts the dragged one below it. Moving up gave 3, 1, 2,
  // Check; dropping 3 below the check gives 1, 2, Check, 3.
  await row('Retainer 3').dragTo(row('Check - Rent'), { targetPosition: { x: 20, y: 25 } });
  await saved;
  assert.deepEqual(await names(), ['Retainer 1', 'Retainer 2', 'Check - Rent', 'Retainer 3']);

  // Creating what is due left these four alone. They are made only after the user has answered the
  // question.
  await row('Retainer 3').getByRole('button', { name: '4 missed…' }).click();
  await screenshot('memorized-missed');
  await press('Create 4', 'missedDocumentsDialog');
  await notice('4 created');
  assert.equal((await find('Retainer 3')).instances_created, '4');

  // By hand, in the form of its kind: the template moves on once that is saved.
  const nextRetainer = await nextDate('Retainer 1');
  await row('Retainer 1').getByRole('button', { name: 'Create Now' }).click();
  await opened('newInvoiceModal');
  // The form opens with the template's next date, not today's, and the due date follows from its
  // due_date_offset of 14.
  assert.equal(await page.locator('#invoiceDate').inputValue(), nextRetainer);
  assert.equal(await page.locator('#dueDate').inputValue(), addDays(nextRetainer, 14));
  await screenshot('memorized-invoice');
  await press('Save and finalize', 'newInvoiceModal');
  await opened('invoiceDetailModal');
  await page.keyboard.press('Escape');
  // Saving the invoice moves the template on by exactly one month from the date it was made for.
  assert.equal(await nextDate('Retainer 1'), calculateNextDate(nextRetainer, 'monthly'));

  // The check is changed in its own form, and posts nothing there.
  await row('Check - Rent').getByRole('button', { name: 'Edit' }).click();
  await opened('writeCheckModal');
  await screenshot('memorized-check');
  // The amount of the check and that of its split are separate fields, and both must come to 950
  // for the entry to balance.
  await page.locator('#checkAmount').fill('950');
  await page.locator('.check-split-amount').first().fill('950');
  await press('Update Template', 'writeCheckModal');
  await notice('Memorized transaction updated successfully');
  await closed('writeCheckModal');
  const rent = await find('Check - Rent');
  assert.equal(rent.template_data.class_id, class_id, 'The form shows no classes here, and leaves them alone');
  assert.deepEqual(
    rent.template_data.entries!.map(({ debit, credit, memo }) => [debit, credit, memo]),
    [
      [950, 0, 'Hall 4'],
      [0, 950, 'Rent'],
    ],
  );
  await row('Check - Rent').getByRole('button', { name: 'Create Now' }).click();
  await opened('writeCheckModal');
  // The same dialog has just served to edit the template. Its title must be back to that of an
  // ordinary check, or saving would change the template instead of posting.
  assert.equal(await dialog('writeCheckModal').locator('.modal-title').innerText(), 'Write Check');
  await press('Save', 'writeCheckModal');
  await closed('writeCheckModal');
  // One check came from creating what was due, at 900, and one from this form, at 950. The edit in
  // between counts for nothing.
  assert.equal((await find('Check - Rent')).instances_created, '2');

  // A bill is set up without ever having been written.
  await books.post('/api/vendors', { vendor_name: 'Acme Estates' });
  await page.getByRole('button', { name: 'Recurring invoice or bill' }).click();
  await opened('recurringTransactionFormModal');
  await page.locator('#recurringName').fill('Cleaning');
  await page.locator('#recurringType').selectOption('bill');
  await pick(dialog('recurringEntityChoice'), 'acme');
  // A locator looks its element up anew at each use, so this one also serves below, when the form
  // opens again with the lines of an invoice.
  const line = dialog('recurringLineItems').locator('tr').first();
  await line.getByLabel('Description').fill('Weekly cleaning');
  await line.getByLabel('Amount').fill('125.50');
  // The first Save is meant to be refused: the line has no account yet, and its combo box turns
  // invalid. With the account picked, the second goes through.
  await press('Save', 'recurringTransactionFormModal');
  await line.locator('.cs-combo:invalid').waitFor();
  await pick(line, 'rent');
  await screenshot('recurring-form');
  await press('Save', 'recurringTransactionFormModal');
  await notice('Cleaning memorized');
  await page.evaluate(() => (window as any).openRecurringTransactionModal());
  const cleaning = dialog('recurringTransactionList').locator('tr').filter({ hasText: 'Cleaning' });
  await cleaning.getByRole('button', { name: 'Create Now' }).click();
  await press('Create', 'confirmModal');
  await notice('Bill created successfully!');
  await screenshot('recurring-list');
  await page.keyboard.press('Escape');
  await closed('recurringTransactionModal');

  // The lines of an invoice keep what this form doesn't show. Their quantity stays where the new amount allows it.
  await row('Retainer 1').getByRole('button', { name: 'Edit' }).click();
  await opened('editMemorizedModal');
  await screenshot('memorized-editor');
  await press('Edit lines…', 'editMemorizedModal');
  await opened('recurringTransactionFormModal');
  await line.getByLabel('Amount').fill('600');
  await press('Save', 'recurringTransactionFormModal');
  await closed('recurringTransactionFormModal');
  const { items, notes, total_amount } = (await find('Retainer 1')).template_data;
  const { quantity, unit_price, account_id, amount } = items![0]!;
  // The amount of 600 divides evenly by the quantity of 2, so the quantity stays and the unit
  // price goes from 250 to 300. The account and the notes, which weren't touched, come through
  // unchanged.
  assert.deepEqual([quantity, unit_price, account_id, amount, notes], [2, 300, accounts.Sales, 600, 'Thank you']);
  assert.equal(total_amount, undefined);

  // Whatever is asked for again is there already.
  const { body } = await books.post(`${path}/process-now`, {});
  assert.deepEqual(
    body.failed.map((each: ListedTemplate) => each.template_name),
    ['Retainer 2'],
  );
  const { Sales, Rent, Checking } = await readBalances(books.companyId);
  // Sales hold two invoices of Retainer 1 and four of Retainer 3, all made before its amount
  // became 600. Rent holds both checks and the bill of 125.50. The bill isn't paid, so Checking
  // shows the checks alone. A document made twice by the last run would show up here.
  assert.deepEqual([Sales, Rent, Checking], [6 * 500, 900 + 950 + 125.5, -900 - 950]);
});

// Both templates start in five days, so nothing falls due while they are edited.
test('a deposit and an entry are changed with all that their lines say', async () => {
  const { id: customer_id } = (await books.post('/api/customers', { customer_name: 'Marina' })).body;
  const marina = { entity_type: 'customer', entity_id: customer_id, entity_name: 'Marina' };
  const entryOf = (template_name: string, original_type: string, entries: object[]) =>
    memorize({
      transaction_type: 'transaction',
      template_name,
      start_date: addDays(today, 5),
      template_data: { original_type, description: template_name, entries },
    });
  await entryOf('Berths', 'Deposit', [
    { account_id: accounts.Checking, debit: 80, credit: 0, memo: 'Berths' },
    { account_id: accounts.Sales, debit: 0, credit: 80, memo: 'Berths', ...marina },
  ]);
  await entryOf('Depreciation', 'Adjusting Entry', [
    { account_id: accounts.Travel, debit: 30, credit: 0, memo: 'Boat', ...marina },
    { account_id: accounts.Equity, debit: 0, credit: 30, memo: 'Depreciation' },
  ]);
  await signIn(books, '/?view=memorized-transactions');
  await row('Berths').getByRole('button', { name: 'Edit' }).click();
  await opened('makeDepositModal');
  await page.locator('.deposit-amount').first().fill('90');
  await screenshot('memorized-deposit');
  // Changes the template behind the open form, as a colleague would. The form still holds the old
  // updated_at, so saving has to ask first.
  await books.put(`${path}/${(await find('Berths')).id}`, { days_in_advance: 2 });
  await press('Update Template', 'makeDepositModal');
  // Cancel must leave the form open with what was typed. Only "Save mine" writes over the other
  // change.
  await press('Cancel', 'confirmModal');
  assert.equal(await dialog('makeDepositModal').isVisible(), true);
  await press('Update Template', 'makeDepositModal');
  await press('Save mine', 'confirmModal');
  await closed('makeDepositModal');
  const [bank, sales] = (await find('Berths')).template_data.entries!;
  // One amount in the form sets both sides of the entry, and the customer stays on the sales line.
  assert.deepEqual([bank!.debit, sales!.credit, sales!.entity_id], [90, 90, customer_id]);

  await row('Depreciation').getByRole('button', { name: 'Edit' }).click();
  await opened('editMemorizedModal');
  assert.equal(await page.locator('#editMemorizedType').inputValue(), 'Adjusting Entry');
  await page.locator('#editMemorizedDescription').fill('Boat and van');
  await page.locator('#editMemorizedFrequency').selectOption('manual');
  // Choosing the manual frequency ends the template at once, before anything is saved.
  assert.equal(await page.locator('#editMemorizedStatus').inputValue(), 'ended');
  await screenshot('memorized-entry');
  await press('Save', 'editMemorizedModal');
  await closed('editMemorizedModal');
  const { template_data: data, status } = await find('Depreciation');
  const [travel, equity] = data.entries!;
  // A line whose memo repeated the old description takes the new one, here "Boat and van". The
  // memo "Boat" was the line's own and stays, as does its customer.
  assert.deepEqual(
    [status, data.original_type, travel!.memo, travel!.entity_id, equity!.memo],
    ['ended', 'Adjusting Entry', 'Boat', customer_id, 'Boat and van'],
  );
  // An ended template can still be used by hand, and that counts as an instance.
  await row('Depreciation').getByRole('button', { name: 'Create Now' }).click();
  await opened('generalJournalModal');
  await press('Save Entry', 'generalJournalModal');
  await closed('generalJournalModal');
  assert.equal((await find('Depreciation')).instances_created, '1');
  await page.setViewportSize({ width: 390, height: 844 });
  await page.emulateMedia({ colorScheme: 'dark' });
  await screenshot('memorized-list-phone');
});
