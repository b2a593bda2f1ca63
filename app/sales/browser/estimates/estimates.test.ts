/*
 * Drives a browser against a test server through the life of an estimate: written, signed or
 * mailed, then billed in parts or converted. Both tests share one server, one owner and one page,
 * while beforeEach gives each test a new company, so both can expect numbers that begin at
 * EST-0001 and INV-0001. Small helpers press buttons, type and pick from lists, and the tests wait
 * for a notice or text before they build on a step. The HTTP API is used beside the page to
 * prepare records, to play a second writer and to read what was stored.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { startRelay } from '../../../../tools/testing/signature-relay.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;

/**
 * Locators look their element up anew at each use, so this constant stays good after signIn has
 * loaded another address.
 */
const view = page.locator('#estimateDetailModal');
const text = (id: string) => page.locator(`#${id}`).innerText();
/**
 * The exact name keeps "Send" from matching "Send for acceptance". Where a dialog repeats the name
 * of a button beneath it, as "Send" does in the second test, the last one in the document is
 * taken.
 */
const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click();
/**
 * Counts lines from 1 as a user does, while nth counts from 0.
 */
const line = (number: number) => page.locator('#estimateItemsBody tr').nth(number - 1);

let books: CompanySession;

beforeEach(async () => {
  books = await owner.createCompany('Erika & Sons');
  const { accounts } = await openBooks(books.companyId);
  const income_account_id = accounts.Sales;
  await books.post('/api/products', { name: 'Fence', description: 'Oak fence', unit_price: 500, income_account_id });
  // With is_percentage set, the unit price of 10 means ten percent off and not ten dollars.
  const discount = { product_type: 'discount', is_percentage: true, unit_price: 10, income_account_id };
  await books.post('/api/products', { name: 'Neighbours', ...discount });
  await books.post('/api/customers', { customer_name: 'Harbour Hotel', email: 'office@hotel.example' });
});

async function openEstimates(): Promise<void> {
  await signIn(books, '/?view=estimates');
  // Until the list has lost its unread mark its rows may not be there, so the tests begin after
  // that.
  await page.locator('#estimatesContent .record-list:not(.unread)').waitFor();
}

/** Types into the field that has the focus, and takes what its list offers for that. */
async function choose(typed: string, key = 'Enter'): Promise<void> {
  await keyboard.type(typed);
  // The key must wait for the offer: pressed sooner, it would find nothing in the list to take.
  await page.locator('.cs-list-item', { hasText: typed }).first().waitFor();
  await keyboard.press(key);
}

async function pickItem(number: number, typed: string): Promise<void> {
  await line(number).getByRole('combobox', { name: 'Item' }).focus();
  await choose(typed);
}

test('an estimate is written, signed behind its link, and billed by draws and percentages to the last cent', async () => {
  const links = await startRelay();
  await openEstimates();
  await press('New estimate');
  await page.locator('#estimateFormModal:not([aria-busy])').waitFor();
  // Nothing is focused here first, so this also proves that the new form puts the cursor into the
  // customer field.
  await choose('harb', 'Tab');
  await pickItem(1, 'fence');
  await line(1).getByLabel('Quantity').fill('2');
  await pickItem(2, 'neigh');
  await page.locator('#estimateTaxRate').fill('5.5');
  // 2 × 500 less 10 %, and 5.5 % of the fence.
  assert.deepEqual([await text('estimateSubtotal'), await text('estimateTotal')], ['$900.00', '$955.00']);
  await page.getByLabel('Payment schedule').check();
  await press('Add draw');
  await press('Add draw');
  await press('Split evenly');
  const amounts = () =>
    page.locator('.sched-amount').evaluateAll((all: HTMLInputElement[]) => all.map((each) => each.value));
  // 955.00 in three parts is 318.33 each, which makes 954.99; the last draw takes the missing
  // cent. The fourth field is empty and gets no share.
  assert.deepEqual(await amounts(), ['318.33', '318.33', '318.34', '']);
  await page.locator('.sched-amount').first().fill('300');
  // 300.00 + 318.33 + 318.34 = 936.67, which leaves 18.33 of the 955.00.
  assert.equal(await text('estimateScheduleBalance'), 'Scheduled: $936.67 / $955.00 ($18.33 remaining)');
  await press('Rest into the last');
  assert.match(await text('estimateScheduleBalance'), /Balanced/);
  await screenshot('estimate-form');
  await keyboard.press('Control+Enter');
  await notice('Estimate EST-0001 saved');
  await view.getByText('Oak fence').waitFor();
  await screenshot('estimate-view-draft');

  await press('Send for acceptance');
  assert.equal(await page.locator('#appPromptInput').inputValue(), 'office@hotel.example');
  await press('Send');
  // The company has no mail account, so the link is the user's to pass on.
  await page.getByText('The link is ready, but it was not sent').waitFor();
  await press('Close');
  await press('Check for a signature');
  await notice('No signature yet');
  const png =
    'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  // The relay has one link by now, the one just sent. Setting its state plays the customer's part,
  // and the next check brings the answer into the books.
  const [link] = links.values();
  link!.state = { status: 'accepted', signer_name: 'Ada Byron', signature_type: 'drawn', signature_data: png };
  await press('Check for a signature');
  await notice('Estimate EST-0001 was accepted and signed by Ada Byron!');
  await view.getByText('Accepted by').waitFor();
  await screenshot('estimate-view-accepted');

  await press('Bill draws');
  // Pressed with no draw ticked on purpose, to see the refusal before a draw is chosen.
  await press('Create invoice');
  await page.getByText('Select at least one draw to invoice.').waitFor();
  await page.getByLabel('Draw 1').check();
  assert.equal(await text('drawSelectionTotal'), '$300.00');
  await screenshot('estimate-draws');
  await press('Create invoice');
  await press('Not now');
  await view.getByText('Billed, INV-0001').waitFor();
  await press('Bill a part');
  // The percentage is of the whole estimate and not of what is left: 40 % of 955.00 is 382.00,
  // though 300.00 is billed already.
  await page.locator('#progressPercent').fill('40');
  assert.equal(await text('progressAmountDisplay'), '$382.00');
  await screenshot('estimate-part');
  await press('Create invoice');
  await notice('Progress invoice created: 40% → INV-0002');
  await press('Bill a part');
  // 60 % would be 573.00, but 955.00 − 300.00 − 382.00 leaves 273.00, so the invoice must be
  // refused.
  await page.locator('#progressPercent').fill('60');
  await press('Create invoice');
  await page.getByText('573.00 is too much: of EST-0001, 273.00 is left to bill').waitFor();
  // 28.586 % are 272.996…
  await page.locator('#progressPercent').fill('28.586');
  assert.equal(await text('progressAmountDisplay'), '$273.00');
  await page.locator('#progressPercent').fill('');
  await page.getByLabel('All that is left').check();
  assert.equal(await text('progressAmountDisplay'), '$273.00');
  await press('Create invoice');
  await notice('INV-0003');
  // 300.00 + 382.00 + 273.00 = 955.00: the three invoices together owe exactly the estimate's
  // total, with no cent lost to rounding.
  assert.equal((await readBalances(books.companyId)).Receivable, 955);
  // With nothing left to bill, the button has to go from the view.
  await view.getByRole('button', { name: 'Bill a part' }).waitFor({ state: 'detached' });
  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  await screenshot('estimate-view-billed');
  await page.setViewportSize({ width: 390, height: 844 });
  await page.waitForTimeout(300);
  await screenshot('estimate-view-phone');
  // The page is shared, so the next test would otherwise run at phone width.
  await page.setViewportSize({ width: 1280, height: 900 });
});

test('a corrected estimate replaces a colleague’s only when the user says so, and becomes an invoice paid in parts', async () => {
  const [customer] = (await books.get('/api/customers')).body;
  // The odd cent makes an even split in two unequal, 50.00 and 50.01, which the schedule further
  // down relies on.
  const items = [{ description: 'Gate', quantity: 1, unit_price: 100.01 }];
  const estimate = { customer_id: customer.id, estimate_date: '2026-03-05', items };
  const { id } = (await books.post('/api/estimates', estimate)).body;
  await openEstimates();
  await screenshot('estimates');
  await page.locator('#estimatesTableBody').getByRole('button', { name: 'EST-0001', exact: true }).click();
  await view.getByText('Gate').waitFor();
  await press('Edit');
  await page.locator('#estimateFormModal:not([aria-busy])').waitFor();
  // Changes the estimate through the API while the form is open, so the form now holds an older
  // state and saving it has to ask.
  await books.put(`/api/estimates/${id}`, { notes: 'Call before noon' });
  await line(1).getByLabel('Description').fill('Garden gate');
  await press('Save estimate');
  await press('Save mine');
  await view.getByText('Garden gate').waitFor();
  // The wait for the download starts before the click; the other way round the event could pass
  // unheard. The popup below is awaited in the same way.
  const [file] = await Promise.all([page.waitForEvent('download'), press('PDF')]);
  assert.equal(file.suggestedFilename(), 'Estimate-EST-0001.pdf');
  const [paper] = await Promise.all([page.waitForEvent('popup'), press('Print')]);
  await paper.getByText('Garden gate').waitFor();
  await paper.close();
  const mails = await catchMail(books);
  await press('Send');
  await page.getByText('To: office@hotel.example (status will change to "Sent")').waitFor();
  await press('Send');
  await notice('Estimate sent successfully!');
  assert.equal(mails.length, 1);
  await page.locator('#estimatesTableBody').getByText('Sent').waitFor();
  await page.locator('#estimatesTableBody').getByRole('button', { name: 'EST-0001', exact: true }).click();
  // The form was read before this note was written, so "Save mine" has replaced it.
  assert.equal(await view.getByText('Call before noon').count(), 0);
  await press('Convert to invoice');
  await press('Convert');
  await notice('Converted to Invoice INV-0001!');
  await press('View it');
  assert.deepEqual((await books.delete(`/api/estimates/${id}`)).body, { error: 'Cannot delete a converted estimate' });

  await press('Pay in parts');
  // One part of 50.00 against 100.01 leaves 50.01, so saving must fail and name the difference.
  await page.locator('.inv-sched-amount').first().fill('50');
  await press('Save schedule');
  await page
    .getByText('Payment schedule total ($50.00) must equal the invoice total ($100.01). Difference: $50.01')
    .waitFor();
  await press('Add draw');
  await press('Split evenly');
  await screenshot('invoice-schedule-editor');
  await press('Save schedule');
  await notice('Payment schedule saved');
  await page.locator('#invoiceDetailModal').getByText('$50.01').waitFor();
  await screenshot('invoice-schedule');

  await signIn(books, '/?view=settings');
  await page.locator('#settingsSectionSelector').selectOption('invoice-branding');
  await page.locator('#acceptanceExpiryDays').fill('45');
  await page.locator('#acceptanceTerms').scrollIntoViewIfNeeded();
  await screenshot('estimate-settings');
  await press('Save terms');
  await notice('Acceptance settings updated');
  // Asks the server for the number, since the notice alone doesn't prove what was stored.
  assert.equal((await books.get('/api/acceptance-settings')).body.acceptance_default_expiry_days, 45);
});
