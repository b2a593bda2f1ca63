/*
 * Drives the receivables screens in a real browser against a running server, from the counter
 * terminal to subscriptions, installments, statements and retainers. The tests share one server,
 * one owner, one page and one set of gateways, and each makes its own company, so document numbers
 * start again at 0001 and balances do not mix. Data is prepared through the API, the work is done
 * by clicking and typing, and the results are read from notices, from the page and, where money is
 * taken at the counter, from the books. The second test also steers the gateways and the database
 * to break a charge midway.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { raiseBarrier } from '../../../tools/testing/barrier.ts';
import { readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { addGateways, startGateways } from '../../../tools/testing/gateways.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { settleOpenCharges } from '../server/gateways/open-charges.ts';

/**
 * What the gateways hold outlives a single test, so whoever counts payments must subtract those
 * that were there before.
 */
const gateways = await startGateways();
const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });

/**
 * The whole name must match: 'Save' does not find 'Save receipt'. Where a longer name is meant,
 * the tests ask the page directly with a pattern.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const text = (id: string) => page.locator(`#${id}`).innerText();
/**
 * Waits until the element is visible and no longer marked aria-busy, so that a form is not filled
 * while it is still loading.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

/**
 * Chooses from a list that is searched by typing. The input is the element right after the one
 * with the id, and the first option containing the text wins, whatever its case: 'café' finds Café
 * Zuse. The text becomes a regular expression, so a dot or bracket in it would not be taken
 * literally.
 */
async function pick(id: string, typed: string): Promise<void> {
  await page.locator(`#${id} + input`).focus();
  await page.keyboard.type(typed);
  await page
    .getByRole('option', { name: new RegExp(typed, 'i') })
    .first()
    .click();
}

// Answers the request for Stripe's script with a tiny version, so the page needs no connection to
// Stripe. Mounting writes the card number as plain text, which the tests wait for as the sign that
// the card field is ready, and each card becomes the payment method pm_good.
await page.route('https://js.stripe.com/**', (route) =>
  route.fulfill({
    contentType: 'text/javascript',
    body: `window.Stripe = () => ({
      elements: () => ({ create: () => ({ mount(place) { place.textContent = '4242 4242 4242 4242'; }, on() {}, destroy() {} }) }),
      createPaymentMethod: async () => ({ paymentMethod: { id: 'pm_good' } }),
    });`,
  }),
);

test('a shop sets up Stripe, charges cards at the counter, sells for cash and makes a payment page', async () => {
  const books = await owner.createCompany();
  const { id: customer } = (await books.post('/api/customers', { customer_name: 'Café Zuse' })).body;
  // The invoice has to be open for the terminal to offer it with $60.00 due.
  await books.post('/api/invoices', {
    customer_id: customer,
    invoice_date: '2026-03-05',
    status: 'sent',
    items: [{ unit_price: 60, description: 'Bread' }],
  });
  await signIn(books, '/?view=virtual-terminal');
  await button('Open the settings').click();
  await page.getByRole('button', { name: 'Add payment gateway' }).click();
  await opened('gatewayConfigModal');
  await page.locator('#gatewayProvider').selectOption('stripe');
  await page.getByLabel('Publishable key').fill('pk_test_1');
  await page.locator('#gatewaySecretKey').fill('sk_test_1');
  await button('Test connection').click();
  await notice('Connected! Account: Harbour Shop (Test Mode)');
  await screenshot('gateway-form');
  await button('Save').click();
  await notice('Stripe gateway saved');
  await button('Edit Stripe').waitFor();
  await screenshot('gateway-settings');

  // Loads the terminal afresh, now that a gateway is saved; the card field appears this time.
  await page.goto('/?view=virtual-terminal');
  await page.getByText('4242 4242').waitFor();
  await pick('vtDepositAccount', 'business check');
  await pick('vtCustomer', 'café');
  // No amount is typed for this charge: the $60.00 comes from the chosen invoice.
  await page.locator('#vtInvoice').selectOption({ label: 'INV-0001 — $60.00 due' });
  assert.match(await text('vtFeePreview'), /\$2\.04/);
  await screenshot('terminal');
  await button('Charge card').click();
  await notice('$60.00 charged and recorded as payment PMT-0001');
  // Neither customer nor invoice is chosen again, so this charge becomes a sales receipt for a
  // walk-in rather than a payment. The deposit account is not picked again either, yet the money
  // arrives in the same one, as the balance below shows.
  await page.locator('#vtAmount').fill('12.50');
  await button('Charge card').click();
  await notice('$12.50 charged and recorded as sales receipt SR-0001');
  await page.locator('#vtRecent').getByText('Walk-in').waitFor();

  await page.goto('/?view=sales-receipts');
  await button('SR-0001').waitFor();
  await button('New sales receipt').first().click();
  await opened('salesReceiptModal');
  // Finds the account by its number. It is not Business Checking, so the 10.48 of this receipt
  // stays out of the balance checked below.
  await pick('receiptDepositAccount', '1050');
  await page.locator('#receiptItemsBody .receipt-description').first().fill('Two loaves');
  await page.locator('#receiptItemsBody .receipt-price').first().fill('9.99');
  // 5% of 9.99 is 0.4995, rounded to 0.50, which makes 10.49.
  await page.locator('#receiptTaxRate').fill('5');
  assert.equal(await text('receiptTotal'), '$10.49');
  // A tax typed by hand goes before the one worked out from the rate: 9.99 + 0.49 = 10.48.
  await page.locator('#receiptTypedTax').fill('0.49');
  assert.equal(await text('receiptTotal'), '$10.48');
  await screenshot('receipt-form');
  await button('Save receipt').click();
  await notice('Sales receipt SR-0002 recorded — $10.48');
  await button('SR-0002').click();
  await page.locator('#salesReceiptDetailModal').getByText('Two loaves').waitFor();
  await screenshot('receipt-view');
  // The two card charges make 72.50, and less the fees 69.80 is left. Accounts Receivable is
  // undefined, not 0, since the invoice of 60 is fully paid and the account has no entry among the
  // balances.
  const balances = await readBalances(books.companyId);
  // The card company has kept 2.04 and 0.66.
  assert.deepEqual([balances['Business Checking'], balances['Accounts Receivable']], [72.5 - 2.04 - 0.66, undefined]);
  await checkReceivables(books.companyId);

  await page.goto('/?view=checkout-links');
  await button('New link').first().click();
  await opened('createCheckoutLinkModal');
  await page.locator('#checkoutTitle').fill('Spring Sale — 20% off!');
  await page.locator('#checkoutAmount').fill('80');
  await button('Create Link').click();
  await notice('Checkout link created!');
  await button('Spring Sale — 20% off!').click();
  await page.getByAltText('Payment QR code').waitFor();
  await screenshot('checkout-code');
  // The wait starts before the click; a download that began earlier than the wait would be missed.
  const download = page.waitForEvent('download');
  await button('Download').click();
  // The title is put in lower case, and each run of other characters, such as ' — ' or '% ',
  // becomes one hyphen, with none left at the end.
  assert.equal((await download).suggestedFilename(), 'qr-spring-sale-20-off.png');
});

// Three sales of 12.50 look alike: same amount, same card, no customer. The test tells a new sale
// from a repeated attempt by counting what Stripe has taken after each step: 1, then 2, then 3.
test('whoever buys the same after a card whose payment is not recorded yet pays too, and nobody pays twice', async () => {
  const books = await owner.createCompany();
  await addGateways(books);
  await signIn(books, '/?view=virtual-terminal');
  await page.getByText('4242 4242').waitFor();
  await pick('vtDepositAccount', 'business check');
  const amount = page.locator('#vtAmount');
  // The gateways keep other things besides payments, hence the prefix; a payment that was begun
  // but did not succeed is not counted.
  const isTaken = ({ id, status }: { id: string; status?: string }) => id.startsWith('pi_') && status === 'succeeded';
  // Payments left from the test before are in the same store, so counting starts from here.
  const takenBefore = [...gateways.things.values()].filter(isTaken).length;
  const countTaken = () => [...gateways.things.values()].filter(isTaken).length - takenBefore;
  // Call it before the click and await it afterwards, or a quick answer could slip by.
  const sent = () => page.waitForResponse('**/api/virtual-terminal/charge*');
  // Lets the gateway take the payment while its answer to the confirmation gets lost, so the
  // server can only report 502 and does not know the outcome. The fate is reset at once, so the
  // next attempt reaches Stripe normally.
  const loseAnswer = async () => {
    gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
    await amount.fill('12.50');
    const answer = sent();
    await button('Charge card').click();
    assert.equal((await answer).status(), 502);
    gateways.fate = () => undefined;
  };

  await loseAnswer();
  // A SHARE lock lets others read the receipts but holds up an INSERT. The repeated charge
  // therefore gets as far as writing its receipt, with the money already taken, and waits there.
  const barrier = await raiseBarrier('LOCK TABLE sales_receipts IN SHARE MODE');
  const answer = sent();
  await button('Charge card').click();
  // The barrier reports which database process is waiting at it, and ending that process breaks
  // the server's connection in the middle of recording.
  await query('SELECT pg_terminate_backend($1)', [await barrier.reachedBy(answer)]);
  await notice('Stripe has taken $12.50, but the books could not be reached. Do not take the money again');
  // The lock must go before the next sale, which has to write a receipt of its own.
  await barrier.lift();
  // The lost attempt and its repetition are one payment.
  assert.equal(countTaken(), 1);

  // The cashier has been told not to take the money again, so the same amount typed anew is the
  // next customer's. It must not be mistaken for the payment that is still missing from the books.
  await amount.fill('12.50');
  await button('Charge card').click();
  await notice('$12.50 charged and recorded as sales receipt');
  assert.equal(countTaken(), 2, 'The next customer pays');

  await loseAnswer();
  // The amount is not typed again: after the lost answer the form still holds the same sale, so
  // this click repeats it and finds the payment already made.
  await button('Charge card').click();
  await notice('$12.50 had been charged already and is recorded as sales receipt');
  assert.equal(countTaken(), 3, 'Trying again charges nothing');

  // Makes the charges five minutes older before the open ones are settled, as if time had passed
  // since the connection broke.
  await query("UPDATE gateway_charges SET created_at = created_at - interval '5 minutes'");
  await settleOpenCharges();
  // Two sales were recorded at the counter, which is 25.00. Settling adds the first, which Stripe
  // had taken but the books had missed: 3 × 12.50 = 37.50.
  assert.equal((await readBalances(books.companyId))['Sales Revenue'], 37.5);
});

// Here the subscription and the payment plan belong to one customer, and the payment terms made at
// the end are tried on a new invoice.
test('a customer subscribes, pays an invoice in installments and is asked for the first', async () => {
  const books = await owner.createCompany();
  const { id: customer } = (await books.post('/api/customers', { customer_name: 'Café Zuse' })).body;
  await books.post('/api/invoices', {
    customer_id: customer,
    invoice_date: '2026-03-05',
    status: 'sent',
    items: [{ unit_price: 100, description: 'Oven' }],
  });
  await signIn(books, '/?view=subscription-plans');
  await button('New plan').last().click();
  await opened('subscriptionPlanModal');
  await page.locator('#subscriptionPlanName').fill('Bread every morning');
  await page.locator('#subscriptionPlanAmount').fill('240');
  await screenshot('plan-form');
  await button('Save').click();
  await notice('Subscription plan created successfully');

  await page.goto(`/?view=customer&id=${customer}`);
  await page.getByRole('tab', { name: 'Subscriptions' }).click();
  await button('New subscription').click();
  await opened('customerSubscriptionModal');
  await page.locator('#subscriptionPlan').selectOption({ label: 'Bread every morning - $240.00 / Monthly' });
  await button('Subscribe').click();
  await notice('Subscription created successfully');
  await button('Pause').click();
  // The page has a Pause button of its own behind the question, so the search is limited to the
  // dialog.
  await page.locator('#confirmModal').getByRole('button', { name: 'Pause' }).click();
  await notice('Subscription paused successfully');
  await button('Resume').waitFor();
  await screenshot('customer-subscriptions');
  await button('Resume').click();
  await button('Let it run out').click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Let it run out' }).click();
  await notice('Subscription will be canceled at end of current period');

  await page.getByRole('tab', { name: 'Invoices' }).click();
  await page.locator('#customerDue').getByText('INV-0001').click();
  await button('Payment plan').click();
  await opened('createPaymentPlanModal');
  // Nothing is typed into the form: as it opens, it splits the 100.00 into three, and a third is
  // shown as 33.33.
  assert.equal(await text('planInstallment'), '$33.33');
  await screenshot('payment-plan-form');
  await button('Create plan').click();
  await notice('Payment plan created successfully!');

  await page.goto('/?view=payment-plans');
  await button('Invoice INV-0001').click();
  await button('Record payment of installment 1').click();
  await opened('recordInstallmentPaymentModal');
  await page.locator('#recordInstallmentPaymentModal').getByRole('button', { name: 'Save' }).click();
  await notice('Installment payment recorded successfully!');
  // Waits for the second installment's button first, because count() on the next line looks once
  // and does not wait for the list to be redrawn.
  await button('Record payment of installment 2').waitFor();
  assert.equal(await button('Record payment of installment 1').count(), 0);
  await screenshot('payment-plan');
  await page.locator('#paymentPlanDetailModal .modal-footer').getByRole('button', { name: 'Close' }).click();
  await button('Payment terms').click();
  await button('New Payment Term').click();
  await opened('createPaymentTermModal');
  await page.locator('#termName').fill('Wholesale');
  await page.locator('#termNetDays').fill('21');
  // No grace period is typed, and the saved term shows it as 0 days.
  await page.locator('#termLateFeeType').selectOption('flat');
  await page.locator('#termLateFeeAmount').fill('25');
  await page.locator('#createPaymentTermModal').getByRole('button', { name: 'Save' }).click();
  await page.getByText('Late fee: $25.00 (0 day grace period)').waitFor();
  await screenshot('payment-terms');

  // Invoices offer the company's own terms.
  await page.goto('/?view=invoices');
  await button('New invoice').first().click();
  await opened('newInvoiceModal');
  await page.locator('#invoiceDate').fill('2026-05-01');
  // The due date follows from the invoice date and the term's net days: 1 May plus 21 days is 22
  // May.
  await page.locator('#paymentTerms').selectOption('Wholesale');
  assert.equal(await page.locator('#dueDate').inputValue(), '2026-05-22');
});

test('an owner sees who owes what, prints their statement, and draws on what a client has paid up front', async () => {
  const books = await owner.createCompany();
  const { id: customer } = (await books.post('/api/customers', { customer_name: 'Café Zuse' })).body;
  const items = [{ unit_price: 60, description: 'Bread' }];
  const { id: invoice } = (
    await books.post('/api/invoices', { customer_id: customer, invoice_date: '2026-11-05', status: 'sent', items })
  ).body;
  // The payment needs an account to go into; it is looked up by name, as ids differ from company
  // to company.
  const bank = (await books.get('/api/accounts')).body.find((account: any) => account.account_name === 'Cash');
  const paid = { amount: 20, payment_date: '2026-11-09', deposit_account_id: bank.id, payment_method: 'Cash' };
  assert.equal((await books.post(`/api/invoices/${invoice}/payment`, paid)).status, 201);

  await signIn(books, '/?view=customer-statements');
  await button('Café Zuse').click();
  const statement = page.locator('#statementPrintArea');
  await statement.getByText('Balance brought forward').waitFor();
  // The first part is the 40.00 still owed, somewhere above the entries. Then come the invoice
  // with 60.00 and the payment with 20.00, followed by the running balance of 40.00. \s+ bridges
  // the gaps between cells, and [\s\S]* also crosses line ends.
  assert.match(await statement.innerText(), /\$40\.00[\s\S]*INV-0001\s+60\.00[\s\S]*PMT-0001\s+20\.00\s+40\.00/);
  await screenshot('statement');
  // The printed statement opens in a window of its own, and the wait for it has to begin before
  // the click.
  const printed = page.waitForEvent('popup');
  await button('Print').click();
  const paper = await printed;
  await paper.getByText('Balance Due').first().waitFor();
  await paper.screenshot({ path: 'dist/screenshots/statement-paper.png' });
  await paper.close();

  await page.goto('/?view=retainers');
  await button('New retainer').last().click();
  await opened('retainerModal');
  await pick('retainerCustomer', 'café');
  await page.locator('#retainerName').fill('Breakfast of 2027');
  await page.locator('#retainerAmount').fill('500');
  await screenshot('retainer-form');
  await button('Save').click();
  await notice('Retainer created!');
  // Creating the retainer has brought in no money; the 500.00 is there to draw on after this
  // deposit. The button is matched by the start of its name.
  await page.getByRole('button', { name: /^Deposit/ }).click();
  await page.locator('#retainerMoveAmount').fill('500');
  await button('Save').click();
  await notice('$500.00 deposited');
  await page.getByRole('button', { name: /^Draw/ }).click();
  // One cent more than there is, to try the limit itself. The form stays open after the refusal,
  // so the next amount is typed without pressing Draw again.
  await page.locator('#retainerMoveAmount').fill('500.01');
  await button('Save').click();
  await page.getByText('Insufficient retainer balance. Available: $500.00').waitFor();
  await page.locator('#retainerMoveAmount').fill('120');
  await button('Save').click();
  await notice('$120.00 drawn');
  await page.getByRole('button', { name: /^History/ }).click();
  // The sign before Draw is a true minus, not a hyphen; a hyphen here would find nothing.
  await page.locator('#retainerHistory').getByText('− Draw').waitFor();
  await screenshot('retainers');
});
