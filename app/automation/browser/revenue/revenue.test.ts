/*
 * Drives the revenue pages in a real browser against a test server and compares what they show
 * with the balances in the books. The first test follows one contract from its form through
 * allocation, posting, billing, modification and disclosures, each stage building on the amounts
 * left by the one before. The second sets a standalone selling price for a product. Both share one
 * server and one page, so they run in order and the second has to set its own window size. Waiting
 * for notices and for dialogs to finish loading keeps the steps in step with the server.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { revenueJob } from '../../server/revenue/posting.ts';

// It would post what is due while the contract is still being entered.
mock.method(revenueJob, 'run', async () => {});
const server = await startTestServer();
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });

const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Takes the last match, since a dialog can hold more than one button of the same name.
 */
const inDialog = (id: string, name: string) => page.locator(`#${id}`).getByRole('button', { name, exact: true }).last();
/**
 * Waits until the dialog is there and no longer marked as busy, so that late data cannot overwrite
 * what is typed next.
 */
const ready = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

/**
 * Chooses in a field with suggestions: the visible input is the sibling right after the element
 * with the id, and Enter accepts the suggestion for the typed text.
 */
async function pick(id: string, typed: string): Promise<void> {
  await page.locator(`#${id} + input`).focus();
  await page.keyboard.type(typed);
  await page.keyboard.press('Enter');
}

/**
 * Fills one field after the other, in the order of the keys, by element id.
 */
async function fill(values: Record<string, string>): Promise<void> {
  for (const [id, value] of Object.entries(values)) await page.locator(`#${id}`).fill(value);
}

test('a contract with three obligations becomes revenue, is billed and modified, and the disclosures agree', async () => {
  const owner = await (await server.register()).createCompany();
  const { accounts } = await openBooks(owner.companyId);
  const customer = (await owner.post('/api/customers', { customer_name: 'Harbour Hotel and Conference Centre' })).body;
  // The deferred revenue account is a liability of its own, written straight to the database, so
  // that its balance can be checked separately from the others.
  await query(
    "INSERT INTO accounts (company_id, account_name, account_type) VALUES ($1, 'Deferred', 'Other Current Liability')",
    [owner.companyId],
  );
  // Three of its twelve months are over, whatever day it is.
  const start = addMonths(todayLocal(), -3);
  // Also the name of the contract's own obligation, which is why the Edit button further down is
  // found by it.
  const name = 'Care of the network, the tills and the booking system';

  await signIn(owner, '/?view=revenue-recognition');
  await button('Create First Contract').click();
  await ready('revRecContractModal');
  await fill({ revRecContractName: name, revRecContractValue: '12,000' });
  await pick('revRecCustomer', 'Harbour');
  await pick('revRecDeferredAccount', 'Deferred');
  await pick('revRecRevenueAccount', 'Sales');
  // Twelve months from the start, less one day, make exactly twelve monthly periods.
  await fill({ revRecStartDate: start, revRecEndDate: addDays(addMonths(start, 12), -1) });
  // The milestone method is tried on the way: 11,999.99 against a value of 12,000 must show the
  // missing cent. The contract itself is then created as straight-line.
  await page.locator('#revRecMethod').selectOption('milestone');
  await page.getByLabel('Milestone name').first().fill('Everything runs');
  await page.getByLabel('Amount', { exact: true }).first().fill('11,999.99');
  await page.getByText('(Difference: $0.01)').waitFor();
  await screenshot('revenue-form-milestones');
  await page.locator('#revRecMethod').selectOption('straight_line');
  // 12,000 over twelve months.
  assert.equal(await page.locator('#revRecPerPeriodAmount').innerText(), '$1,000.00/month (12 months)');
  await screenshot('revenue-form');
  await button('Create Contract').click();
  await notice('Contract created');
  await screenshot('revenue-contracts');

  await button(name).click();
  await ready('revRecObligationsModal');
  const obligations = [
    { poName: 'Setup', poSSP: '2,000', method: 'milestone' },
    { poName: 'Training of everybody at the reception', poSSP: '1,000', method: 'percent_complete' },
  ];
  // The method is a choice in a list and cannot be filled like text, so it is split off from the
  // two fields whose keys are element ids.
  for (const { method, ...fields } of obligations) {
    await button('Add obligation').click();
    await ready('revRecObligationFormModal');
    await page.locator('#poMethod').selectOption(method);
    await fill(fields as Record<string, string>);
    await inDialog('revRecObligationFormModal', 'Save').click();
    // The next round clicks a button in the dialog underneath, so the form has to be gone first.
    await page.locator('#revRecObligationFormModal').waitFor({ state: 'hidden' });
  }
  // With 9,000 for the contract's own obligation the selling prices add up to 2,000 + 1,000 +
  // 9,000 = 12,000. That equals the price, so allocation gives every obligation exactly its
  // selling price.
  await button(`Edit ${name}`).click();
  await ready('revRecObligationFormModal');
  await fill({ poSSP: '9,000' });
  await screenshot('revenue-obligation-form');
  await inDialog('revRecObligationFormModal', 'Save').click();
  await notice('Obligation updated');
  await button('Allocate').click();
  await notice('$12,000.00 allocated: Setup $2,000.00');
  await button('Complete Setup').click();
  await fill({ milestoneDate: start });
  await inDialog('revRecMilestoneModal', 'Complete').click();
  await notice('Milestone completed');
  // Completes, reopens and completes again, to show that taking a completion back leaves nothing
  // behind that would spoil the total posted later.
  await button('Open Setup again').click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Open again' }).click();
  await notice('Milestone is open again');
  await button('Complete Setup').click();
  await fill({ milestoneDate: start });
  await inDialog('revRecMilestoneModal', 'Complete').click();
  await button('Open Setup again').waitFor();
  await button('Report progress of Training of everybody at the reception').click();
  // 40 % of the 1,000 allocated to the training is 400.
  await fill({ progressPercent: '40' });
  await screenshot('revenue-progress');
  await inDialog('revRecProgressModal', 'Save').click();
  await notice('$400.00 earned by');
  await page.locator('summary').click();
  await screenshot('revenue-obligations');
  await inDialog('revRecObligationsModal', 'Close').click();

  await page.getByRole('tab', { name: 'Pending' }).click();
  await page.getByRole('cell', { name: 'Setup', exact: true }).waitFor();
  await screenshot('revenue-pending');
  await button('Recognize All Entries').click();
  // One entry of 2,000 for the setup, one of 400 for the training, and three months of the 9,000
  // at 750 each, which is 2,250: five entries and 4,650 together.
  await notice('5 entries posted, $4,650.00 in all');
  // Nothing has been billed yet, so the deferred account is below zero by the whole amount
  // recognized.
  assert.deepEqual(await readBalances(owner.companyId), { Sales: 4650, Deferred: -4650 });

  const invoice = await owner.post('/api/invoices', {
    customer_id: customer.id ?? customer.customer?.id,
    invoice_date: todayLocal(),
    status: 'sent',
    tax_rate: 8,
    items: [
      { description: 'First installment', quantity: 1, unit_price: 5000, account_id: accounts.Sales },
      { description: 'Cables', quantity: 1, unit_price: 500, account_id: accounts.Sales },
    ],
  });
  // The body serves as the message, so a refused invoice shows its reason at once.
  assert.equal(invoice.status, 201, JSON.stringify(invoice.body));
  await page.getByRole('tab', { name: 'Contracts' }).click();
  await button(name).click();
  await ready('revRecObligationsModal');
  await button('Invoices').last().click();
  await button('Bind an Invoice').click();
  await ready('revRecBindingFormModal');
  // Index 0 is the placeholder; the invoice just created comes after it.
  await page.locator('#bindInvoice').selectOption({ index: 1 });
  // The lines make 5,500, and 8 % tax on them is 440, together 5,940.
  await page.getByText('Unbound balance on this invoice: $5940.00, $440.00 of it sales tax.').waitFor();
  // The proposal leaves out the tax: 5,940 − 440 = 5,500. The test then binds 5,000, the part that
  // belongs to the contract.
  assert.equal(await page.locator('#bindAmount').inputValue(), '5500.00');
  await fill({ bindAmount: '5000' });
  await screenshot('revenue-binding-form');
  await inDialog('revRecBindingFormModal', 'Bind').click();
  await notice('Invoice bound to contract');
  // Both invoice lines were entered on the sales account, while a bound invoice should feed the
  // deferred one. The warning offers to move a line.
  await page.getByText('These lines credit income.').waitFor();
  await screenshot('revenue-bindings');
  await button('Move First installment to deferred revenue').click();
  await notice('Line moved to deferred revenue');
  // The cables are income of their own.
  await page.locator('#revRecIncomeLines').waitFor({ state: 'detached' });
  // Moving the installment takes 5,000 from sales to deferred: sales are 4,650 recognized plus 500
  // for the cables, and deferred is −4,650 + 5,000 = 350.
  assert.deepEqual(await readBalances(owner.companyId), {
    Receivable: 5940,
    Sales: 5150,
    Deferred: 350,
    'Sales Tax Payable': 440,
  });
  await inDialog('revRecBindingsModal', 'Close').click();

  await button('Modifications').click();
  await button('New Modification').click();
  await ready('revRecModificationModal');
  await page.locator('#modType').selectOption('price_change');
  await page.locator('#modObligation').selectOption({ label: name });
  // Raises the contract's own obligation from 9,000 to 10,800, which adds 1,800 to what is still
  // to come.
  await fill({ modNewAllocated: '10,800', modNote: 'Two more tills' });
  await screenshot('revenue-modification-form');
  await button('Record').click();
  // Recording alone changes nothing: Apply is reached after Approve, and it asks for confirmation.
  await button('Approve').click();
  await button('Apply').click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Apply' }).click();
  await notice('Modification applied:');
  await screenshot('revenue-modifications');
  await inDialog('revRecModsListModal', 'Close').click();
  await button('Variable consideration').click();
  await button('New Variable Consideration').click();
  await ready('revRecVCFormModal');
  await fill({ vcAmount: '-500', vcConstraintPct: '10' });
  // The constraint holds back a tenth of the estimate: −500 × 0.9 = −450.
  await page.getByText('−$500.00 estimated × (1 − 10.00%) = −$450.00 constrained.').waitFor();
  await inDialog('revRecVCFormModal', 'Save').click();
  await notice('Added');
  // Opening the saved estimate again shows that the percentage survives the trip to the server and
  // back as 10.00, and is not turned into a fraction.
  await button('Edit Refunds').click();
  await ready('revRecVCFormModal');
  assert.equal(await page.locator('#vcConstraintPct').inputValue(), '10.00');
  await inDialog('revRecVCFormModal', 'Save').click();
  await notice('Updated');
  await screenshot('revenue-estimates');
  await inDialog('revRecVCModal', 'Close').click();
  await screenshot('revenue-modified');
  await inDialog('revRecObligationsModal', 'Close').click();

  await page.getByRole('tab', { name: 'Disclosures' }).click();
  const report = (title: string) => page.getByRole('region', { name: title });
  // The same 350 as in the books: 5,000 billed less 4,650 recognized.
  await report('Deferred revenue').locator('.report-subresult', { hasText: '350.00' }).waitFor();
  await report('Contract assets and liabilities').getByText('350.00').first().waitFor();
  // After the modification the obligations are worth 2,000 + 1,000 + 10,800 = 13,800. Less the
  // 4,650 recognized, 9,150 remain; the estimate of −450 is not part of it.
  await report('Remaining performance obligations').getByText('9,150.00').first().waitFor();
  await report('Revenue by period').locator('.report-subresult', { hasText: '4,650.00' }).waitFor();
  await screenshot('revenue-disclosures');
  await button('Annual').click();
  await page.locator('#discGroupingAnnual[aria-pressed="true"]').waitFor();
  await page.getByRole('tab', { name: 'Dashboard' }).click();
  await page.getByText('Progress by method').waitFor();
  await screenshot('revenue-dashboard');
  // The chosen tab has to survive a reload: the dashboard must appear again without a click.
  await page.reload();
  await page.getByText('Progress by method').waitFor();
  await page.getByRole('tab', { name: 'Contracts' }).click();
  await button(`More for ${name}`).click();
  await page.getByRole('menuitem', { name: 'Edit' }).click();
  await ready('revRecContractModal');
  await page.locator('#revRecStatus').selectOption('paused');
  await screenshot('revenue-form-edit');
  await button('Update Contract').click();
  // The class comes from the look that belongs to "paused" in the table of statuses.
  await page.locator('#revRecTabContent .status-soon', { hasText: 'Paused' }).waitFor();
  await page.getByRole('tab', { name: 'Guide' }).click();
  await page.getByText('A customer has agreed to pay').waitFor();
  await screenshot('revenue-guide');

  // The same data once more on a narrow screen with the dark theme, for the screenshots.
  await page.setViewportSize({ width: 390, height: 844 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  // Each tab is paired with something that appears once its content is drawn, so that no
  // screenshot catches it half loaded.
  for (const [tab, content] of [
    ['Dashboard', page.getByText('Progress by method')],
    ['Disclosures', report('Revenue by period').locator('.report-subresult')],
    ['Contracts', button(name)],
  ] as const) {
    await page.getByRole('tab', { name: tab }).click();
    await content.waitFor();
    await screenshot(`revenue-phone-${tab.toLowerCase()}`);
  }
  await button(name).click();
  await ready('revRecObligationsModal');
  await screenshot('revenue-phone-obligations');
});

// Covers the price entered by hand. The price must reach both the history in the dialog and the
// column of the product list.
test('a product has a standalone selling price, by hand or from past sales', async () => {
  const owner = await (await server.register()).createCompany();
  const product = await owner.post('/api/products', { name: 'Oven cleaning', product_type: 'service', unit_price: 80 });
  assert.equal(product.status, 200, JSON.stringify(product.body));
  // The first test leaves the page at the width of a phone.
  await page.setViewportSize({ width: 1440, height: 900 });
  await signIn(owner, '/?view=products');
  // Before a price is set the column shows a dash, not the product's unit price of 80.
  await page.locator('.product-ssp-cell', { hasText: '–' }).waitFor();
  // The pointer goes to the row first, before its button is clicked.
  await page.getByText('Oven cleaning').hover();
  await button('Standalone selling price of Oven cleaning').click();
  await page.getByText('No SSP set yet — set one below.').waitFor();
  await fill({ sspAmountInput: '75', sspNotesInput: 'Price list of the spring' });
  await button('Set price').click();
  await notice('SSP saved');
  await page.locator('#productSSPHistory').getByText('Price list of the spring').waitFor();
  await screenshot('selling-price');
  await inDialog('productSSPModal', 'Close').click();
  // 75 differs from the unit price of 80 on purpose: the column can show it only if it reads the
  // selling price.
  await page.locator('.product-ssp-cell', { hasText: '$75.00' }).waitFor();
  await screenshot('selling-price-column');
});
