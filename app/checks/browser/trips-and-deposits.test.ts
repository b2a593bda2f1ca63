/*
 * Drives the mileage, deposit and check forms in a real browser against a test server, and
 * compares what they show with what the API and the account balances then hold. Both tests share
 * one user and one page, but each works in a company of its own, so their balances don't mix. The
 * steps within a test build on each other: a trip or deposit saved early is reopened, changed and
 * counted later. The second test also has to reset the window size and colors that the first
 * leaves behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;
const books = await owner.createCompany();

/**
 * Finds any element by its id, fields and totals as well as dialogs.
 */
const dialog = (id: string) => page.locator(`#${id}`);
/**
 * Waits until the dialog is visible and no longer marked `aria-busy`, so that nothing is typed
 * into a form still being prepared.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

// Follows one trip from the form through editing, an import that contains it again, and the
// expense made from it.
test('trips are logged, imported and paid for', async () => {
  const { id: customer_id } = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  await signIn(books, '/?view=mileage');
  await page.getByText('No trips yet').waitFor();
  await screenshot('mileage-empty');
  await page.getByRole('button', { name: 'Log trip' }).last().click();
  await opened('mileageModal');
  await page.getByLabel('Date', { exact: true }).fill('2026-12-30');
  // The field accepts a sum: 10 + 2.5 is 12.5 miles one way, and the round trip makes it 25. The
  // deduction of $18.13 below is for those 25 miles.
  await page.getByLabel('Miles one way').fill('10+2.5');
  await page.getByLabel('Round trip').check();
  await page.getByLabel('Purpose').fill('Measure the kitchen');
  await page.getByLabel('Customer').last().click();
  await keyboard.type('harb');
  await keyboard.press('Enter');
  assert.equal(await dialog('mileageDeductionPreview').innerText(), '$18.13');
  await screenshot('trip-form');
  await page.getByRole('button', { name: 'Save' }).click();
  await notice('Trip logged!');

  // The customer has gone since, but the trip keeps them.
  await books.put(`/api/customers/${customer_id}`, { customer_name: 'Harbour Hotel', is_active: false });
  await page.reload();
  // Opens the trip by its date or, failing such a button, by the first row link.
  await page.getByRole('button', { name: 'Dec 30, 2026' }).or(page.locator('.row-link')).first().click();
  await opened('mileageModal');
  // The form shows the 12.5 miles one way again, although the API holds the full 25, as the
  // comparison below shows.
  assert.equal(await dialog('mileageDistance').inputValue(), '12.5');
  await page.getByLabel('Notes').fill('Gate code 12');
  await page.getByRole('button', { name: 'Save' }).click();
  await notice('Trip updated');
  const { logs } = (await books.get('/api/mileage')).body;
  assert.deepEqual([logs[0].customer_id, Number(logs[0].distance), logs[0].notes], [customer_id, 25, 'Gate code 12']);

  await page.getByRole('button', { name: 'Import' }).click();
  await opened('mileageImportModal');
  const lines = ['Date,Distance,Purpose,Start,End,Vehicle,Type'];
  // Writes one trip for each day of February 2026, from 3.5 miles on the first to 98 on the 28th.
  for (let day = 1; day <= 28; day += 1)
    lines.push(
      `2/${day}/2026,${day * 3.5},Delivery to the restaurants at the old harbour,Bakery,Old harbour,Transit van,Business`,
    );
  // Adds the trip logged above once more and one without a distance, which makes 30 lines: 28 to
  // import, one duplicate and one incomplete.
  lines.push('12/30/2026,25,Measure the kitchen,,,,Business', '3/1/2026,,Forgotten,,,,Business');
  const file = { name: 'trips.csv', mimeType: 'text/csv', buffer: Buffer.from(lines.join('\n')) };
  await page.locator('#mileageImportFile').setInputFiles(file);
  await page.getByText('30 trips, 1 already logged, 1 without date or distance').waitFor();
  await screenshot('mileage-import');
  await page.getByRole('button', { name: 'Import trips' }).click();
  // The 28 trips of February go in. Of the two other lines, the notice counts just one as failed.
  await notice('Imported 28 trips, 1 failed (see console).');

  // Counting starts at 0, so this waits for the 29th row: 28 imported trips and the one logged by
  // hand.
  await page.locator('tbody tr').nth(28).waitFor();
  await page.locator('tbody tr').first().hover();
  await screenshot('mileage');
  await page
    .locator('tbody tr')
    .first()
    .getByRole('button', { name: /Create expense/ })
    .click();
  await opened('mileageExpenseModal');
  // Typed without a click, so this relies on the dialog putting the focus into the account field.
  await keyboard.type('checking');
  await keyboard.press('Enter');
  await screenshot('trip-expense');
  await page.getByRole('button', { name: 'Create expense', exact: true }).last().click();
  await notice('Mileage expense of $18.13 recorded');
  // The expense takes 18.13 from the bank account and adds the same to Travel; the import has
  // posted nothing.
  assert.deepEqual(await readBalances(books.companyId), { 'Business Checking': -18.13, Travel: 18.13 });
  await page.emulateMedia({ colorScheme: 'dark' });
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('mileage-phone');
  await page.locator('.row-link').first().click();
  await opened('mileageModal');
  await screenshot('trip-form-phone');
  await keyboard.press('Escape');
});

// Saves a deposit of several lines, edits it twice, and checks that untouched lines keep their ids
// and memos. It then tries memorizing in the check form of the same company.
test('a deposit of mixed money keeps what nobody has edited', async () => {
  await page.setViewportSize({ width: 1280, height: 900 });
  await page.emulateMedia({ colorScheme: 'light' });
  const other = await owner.createCompany();
  const { accounts } = await openBooks(other.companyId);
  const { id: customer_id } = (await other.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  await signIn(other, '/?view=transactions');
  await page.getByRole('button', { name: 'New', exact: true }).waitFor();
  /** What the form has handed to the dialog that keeps templates. */
  const memorized = async () => {
    await opened('memorizeTransactionModal');
    return page.evaluate(async () => {
      await (window as any).closeModal('memorizeTransactionModal');
      return (window as any)._lastViewedTransaction;
    });
  };
  await page.evaluate(() => (window as any).openMakeDepositModal());
  await opened('makeDepositModal');
  await keyboard.type('checking');
  await keyboard.press('Enter');
  await page.locator('#quickDepositMemo').fill('May rents');
  const field = (row: number, name: string) => page.locator('.deposit-item').nth(row).locator(`.deposit-${name}`);
  // The account and customer lists are typed into through the `.cs-combo` that directly follows
  // the field; Enter takes the match.
  const pick = async (row: number, name: string, typed: string) => {
    await page.locator('.deposit-item').nth(row).locator(`.deposit-${name} + .cs-combo`).focus();
    await keyboard.type(typed);
    await keyboard.press('Enter');
  };
  await pick(0, 'from', 'harb');
  await pick(0, 'account', 'sales');
  await field(0, 'check-number').fill('12-34');
  await field(0, 'amount').fill('1,250');
  // This line has an amount but no account yet, so the save below must be refused. The total still
  // counts it, 1,250 + 200, and no transaction is stored.
  await field(1, 'amount').fill('200');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  assert.equal(await dialog('depositTotalDisplay').innerText(), '$1,450.00');
  assert.equal((await other.get('/api/transactions')).body.transactions.length, 0);
  await pick(1, 'account', 'sales');
  await field(1, 'payment-method').selectOption('Cash');
  await field(1, 'memo').fill('garage');
  await screenshot('deposit-form');
  await page.getByRole('button', { name: 'Memorize' }).click();
  const { entries, transaction_type, description } = await memorized();
  assert.deepEqual([transaction_type, description], ['Deposit', 'May rents']);
  // One debit of 1450 stands against both lines. The first line has no memo of its own, so its
  // check number is joined with the memo of the deposit; the second joins the payment method with
  // 'garage'.
  assert.deepEqual(
    entries.map((line: any) => [line.account_id, line.debit, line.credit, line.memo, line.entity_id]),
    [
      [accounts.Checking, 1450, 0, 'May rents', undefined],
      [accounts.Sales, 0, 1250, 'Check #12-34 - May rents', customer_id],
      [accounts.Sales, 0, 200, 'Cash - garage', undefined],
    ],
  );
  await page.getByRole('button', { name: 'Save and New' }).click();
  await notice('Deposit saved');
  await opened('makeDepositModal');
  assert.equal(await field(0, 'amount').inputValue(), '');
  await page.evaluate(() => (window as any).closeModal('makeDepositModal'));
  // Relies on the company having a single transaction, whose full entry is then fetched by id.
  const stored = async () => {
    const [{ id }] = (await other.get('/api/transactions')).body.transactions;
    return (await other.get(`/api/transactions/${id}`)).body;
  };
  // The stored amounts come back as strings with two decimals and a missing customer as null,
  // unlike the numbers and undefined of the memorized entry.
  const texts = (entry: any) => entry.entries.map((line: any) => [line.memo, line.debit, line.credit, line.entity_id]);
  const saved = await stored();
  assert.deepEqual(texts(saved), [
    ['May rents', '1450.00', '0.00', null],
    ['Check #12-34 - May rents', '0.00', '1250.00', customer_id],
    ['Cash - garage', '0.00', '200.00', null],
  ]);

  // As an import has written it.
  await query("UPDATE transaction_entries SET memo = 'Checking refund' WHERE id = $1", [saved.entries[2].id]);
  await page.evaluate((id) => (window as any).editTransaction(id), saved.id);
  await opened('makeDepositModal');
  await screenshot('deposit-edit');
  // The number is recovered from the memo 'Check #12-34 - May rents', with its own hyphen intact.
  assert.equal(await field(0, 'check-number').inputValue(), '12-34');
  await field(1, 'amount').fill('250');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await dialog('makeDepositModal').waitFor({ state: 'hidden' });
  const changed = await stored();
  // Only the amount of the last line was edited, so the ids stay and the memo 'Checking refund'
  // isn't rebuilt from the payment method.
  assert.deepEqual(
    changed.entries.map((line: any) => [line.id, line.memo]),
    saved.entries.map((line: any, index: number) => [line.id, index === 2 ? 'Checking refund' : line.memo]),
  );
  assert.deepEqual(await readBalances(other.companyId), { Checking: 1500, Sales: 1500 });

  // Some of it stays in the drawer.
  await page.evaluate((id) => (window as any).editTransaction(id), saved.id);
  await opened('makeDepositModal');
  await page.getByLabel('All Accounts').check();
  await field(0, 'amount').fill('100');
  await pick(2, 'account', 'equity');
  // 100 + 250 - 400 would make the deposit -50, which the form refuses by marking an amount
  // invalid. With -50 instead, 300 remains for the bank.
  await field(2, 'amount').fill('-400');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.locator('.deposit-amount:invalid').waitFor();
  await field(2, 'amount').fill('-50');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await dialog('makeDepositModal').waitFor({ state: 'hidden' });
  assert.deepEqual(await readBalances(other.companyId), { Checking: 300, Sales: 350, Equity: -50 });
  await page.evaluate((id) => (window as any).editTransaction(id), saved.id);
  await opened('makeDepositModal');
  const amounts = [0, 1, 2].map((row) => field(row, 'amount').inputValue());
  // The negative line has to come back in the same row and with its sign.
  assert.deepEqual(await Promise.all(amounts), ['100.00', '250.00', '-50.00']);
  await page.evaluate(() => (window as any).closeModal('makeDepositModal'));

  await page.evaluate(() => (window as any).openWriteCheckModal());
  await opened('writeCheckModal');
  const memorizeCheck = () => dialog('writeCheckModal').getByRole('button', { name: 'Memorize' }).click();
  await memorizeCheck();
  // With an empty form the notice names all that is missing at once; the payee isn't among it.
  await notice('To memorize, please fill in: Amount, Bank Account, At least one split line with an account and amount');
  await page.evaluate(
    ([bank, rent]) => {
      const names = window as any;
      (document.getElementById('checkBankAccount') as HTMLSelectElement).value = String(bank);
      names.addCheckSplitLine(rent, 250, '');
    },
    [accounts.Checking, accounts.Rent] as const,
  );
  await page.locator('#checkPayeeName').fill('Acme Supply');
  await page.locator('#checkNumber').fill('1001');
  // One cent less than the split line of 250, which is enough to be refused.
  await page.locator('#checkAmount').fill('249.99');
  await memorizeCheck();
  await notice('Distribution total ($250.00) must equal check amount ($249.99) before memorizing.');
  await page.locator('#checkAmount').fill('250');
  await memorizeCheck();
  // The tracking fields are set aside; the rest is compared strictly, so an additional key in the
  // entry would fail the test.
  const { class_id, location_id, tracking_assignments, ...check } = await memorized();
  // A payee typed by name belongs to no stored customer or vendor, so the type and id are null,
  // and both entries carry the name.
  const payee = { entity_type: null, entity_id: null, entity_name: 'Acme Supply' };
  assert.deepEqual(check, {
    transaction_type: 'Check',
    description: 'Check #1001 - Acme Supply',
    reference: '1001',
    payee_address: null,
    entries: [
      { account_id: accounts.Rent, debit: 250, credit: 0, memo: 'Check #1001', ...payee },
      { account_id: accounts.Checking, debit: 0, credit: 250, memo: 'Check #1001', ...payee },
    ],
  });
});
