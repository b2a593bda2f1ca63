/*
 * Plays the work with customer money through the browser, from receiving and refunding to bank
 * deposits, and then compares the ledger balances with what the clicks should have booked. Server,
 * gateways and page are started once and shared by the tests, while each test gets a new company
 * with one customer. Numbers such as PMT-0001 and INV-0002 therefore begin anew and can be written
 * into the tests. Invoices are made through the API and money mostly through the forms. Within a
 * test the steps build on each other, so their order matters.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { addGateways, startGateways } from '../../../tools/testing/gateways.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { type CompanySession, startTestServer } from '../../../tools/testing/server.ts';

const gateways = await startGateways();
const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });

const form = page.locator('#customerPaymentModal');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const text = (id: string) => page.locator(`#${id}`).innerText();
/**
 * A dialog is marked busy while it loads. Waiting until the mark is gone keeps a test from typing
 * into fields that the loading would still overwrite.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

let books: CompanySession;
let customer: number;

/** Stands for Stripe's own field: it takes any card. */
const cardScript = `window.Stripe = () => ({
  elements: () => ({ create: () => ({ mount(place) { place.textContent = '4242 4242 4242 4242'; }, on() {}, destroy() {} }) }),
  createPaymentMethod: async () => ({ paymentMethod: { id: window.card ?? 'pm_good' } }),
});`;
// Answered inside the browser, so the card field needs no network. The script reads `window.card`
// only when a payment method is created, which lets a test change the card between two saves
// without loading the page again.
await page.route('https://js.stripe.com/**', (route) =>
  route.fulfill({ contentType: 'text/javascript', body: cardScript }),
);

/** Stands for PayPal's buttons: whoever presses one has approved the order. */
const buttonsScript = `window[document.currentScript.dataset.namespace] = { Buttons: (handlers) => ({
  async render(place) {
    place.innerHTML = '<button type="button">PayPal</button>';
    place.firstChild.onclick = () =>
      handlers.createOrder().then((orderID) => handlers.onApprove({ orderID }), handlers.onError);
  },
}) };`;
// The script puts its object under the name that the page asks for in `data-namespace`. Pressing
// the button creates the order first and approves it with the id that came back; an order that
// can't be created goes to `onError`.
await page.route('https://www.paypal.com/**', (route) =>
  route.fulfill({ contentType: 'text/javascript', body: buttonsScript }),
);

beforeEach(async () => {
  books = await owner.createCompany();
  const name = 'Harbour Hotel and Conference Centre, Portland Waterfront Holdings';
  customer = (await books.post('/api/customers', { customer_name: name, email: 'office@hotel.example' })).body.id;
});

/**
 * Makes an invoice of one line through the API and returns its id. The amount is in dollars, and
 * `fields` come last in the spread, so they replace the defaults of the same name.
 */
async function bill(amount: number, fields: object = {}): Promise<number> {
  const invoice = {
    customer_id: customer,
    invoice_date: '2026-03-05',
    due_date: '2026-04-04',
    status: 'sent',
    ...fields,
  };
  return (await books.post('/api/invoices', { ...invoice, items: [{ description: 'Catering', unit_price: amount }] }))
    .body.id;
}

/**
 * The picker's own text field follows the select directly, which is why the selector takes the
 * input next to the id. Typing narrows the list and Enter takes the match.
 */
async function pickAccount(id: string, typed: string): Promise<void> {
  await page.locator(`#${id} + input`).focus();
  await page.keyboard.type(typed);
  await page.keyboard.press('Enter');
}

test('a check for two invoices, a card for the rest, a deposit and a refund leave bank and customer right', async () => {
  // These rates give the fee that is expected further down: 2.9 % of 80.40 is 2.33, and with the
  // flat 0.30 it makes 2.63.
  await addGateways(books, { default_fee_percentage: 2.9, default_fee_flat: 0.3 });
  await bill(1_250_000);
  const second = await bill(330.4);
  await signIn(books, `/?view=customer&id=${customer}`);
  await button('Receive payment').click();
  await opened('customerPaymentModal');
  await page.locator('#custPayAmount').fill('330.40');
  // The other one is older, but nobody pays it in part with exactly this amount.
  assert.equal(await page.locator(`#custPayApply${second}`).inputValue(), '330.40');
  // No invoice asks for exactly this sum, so it is spread from the oldest on: 1,250,000.00 to the
  // first and the remaining 250.00 to the second.
  await page.locator('#custPayAmount').fill('1,250,250');
  assert.deepEqual(
    [await text('custPayAppliedAmount'), await text('custPayUnappliedAmount')],
    ['$1,250,250.00', '$0.00'],
  );
  await page.getByLabel('Reference').fill('2217');
  await screenshot('payment-form');
  await button('Save payment').click();
  await notice('Payment PMT-0001 of $1,250,250.00 recorded');

  await page.goto('/?view=invoices');
  await page.locator('#invoicesTableBody').getByRole('button', { name: 'INV-0002', exact: true }).click();
  await page.locator('#invoiceDetailModal').getByRole('button', { name: 'Receive payment' }).click();
  await opened('customerPaymentModal');
  // The second invoice has 330.40 − 250.00 = 80.40 left. Nobody has typed an amount, so the field
  // follows the invoice that the form was opened for.
  assert.equal(await page.locator('#custPayAmount').inputValue(), '80.40');
  await page.getByLabel('Charge a card now').check();
  // The digits are written by the script when it mounts the card field, so seeing them means that
  // the card can be read.
  await page.getByText('4242 4242').waitFor();
  assert.equal(await page.locator('#custPayGatewayFee').inputValue(), '2.63');
  await screenshot('payment-card');
  // The same open form is saved twice, first with a card that is declined and then with a good
  // one. The second try has to go out under a new request key, and the payment still becomes
  // PMT-0002.
  gateways.cards.pm_bad = 'declined';
  await page.evaluate(() => Object.assign(window, { card: 'pm_bad' }));
  await button('Save payment').click();
  await form.getByText('Your card was declined.').waitFor();
  await page.evaluate(() => Object.assign(window, { card: 'pm_good' }));
  await button('Save payment').click();
  await notice('Payment PMT-0002 of $80.40 recorded');

  // The invoice below has followed.
  await page.locator(`#invoicePayments-${second}`).getByText('PMT-0002').waitFor();
  await screenshot('invoice-payments');
  await page.getByRole('button', { name: 'Refund payment PMT-0002' }).click();
  await opened('refundModal');
  // One cent more than the payment of 80.40. The refund must not go through, and the dialog has to
  // stay open for the next amount.
  await page.locator('#refundAmount').fill('80.41');
  await page.locator('#refundReason').selectOption('order_canceled');
  await page.locator('#refundModal').getByRole('button', { name: 'Refund' }).click();
  await page.locator('#refundAmount').fill('40.20');
  await page.locator('#refundModal').getByRole('button', { name: 'Refund' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Refund' }).click();
  await notice('Refund of $40.20 processed successfully!');
  await page.locator(`#refundHistory-${second}`).getByText('Order Canceled').waitFor();

  await page.goto('/?view=bank-deposits');
  await page.getByText('No deposits yet').waitFor();
  await button('New deposit').last().click();
  await opened('bankDepositModal');
  await pickAccount('depositBankAccount', 'business check');
  await page.getByLabel('Deposit payment PMT-0001').check();
  assert.equal(await text('depositTotalAmount'), '$1,250,250.00');
  await screenshot('deposit-form');
  await button('Create Deposit').click();
  await notice('Deposit DEP-0001 created successfully! Total: $1,250,250.00');
  await screenshot('deposits');
  const { 'Business Checking': bank, 'Accounts Receivable': receivable } = await readBalances(books.companyId);
  // The check of 1,250,250.00 is now at the bank. The invoices came to 1,250,330.40 and both
  // payments covered them in full, so what is owed again is just the refunded 40.20.
  assert.deepEqual([bank, receivable], [1_250_250, 40.2]);
  await checkReceivables(books.companyId);

  await page.goto('/?view=payments');
  await button('PMT-0001').click();
  await form.getByText('was taken to the bank').waitFor();
  // A payment that lies in a deposit keeps its amount; the form locks the field and says why.
  assert.equal(await page.locator('#custPayAmount').isDisabled(), true);
  await screenshot('payment-deposited');
  await form.getByRole('button', { name: 'Cancel' }).click();
  await screenshot('payments');
});

test('a payment that came too high is credited, corrected, paid back and deleted', async () => {
  await bill(100);
  await signIn(books, `/?view=customer&id=${customer}`);
  await button('Receive payment').click();
  await opened('customerPaymentModal');
  // 150.00 for an invoice of 100.00 leaves 50.00 with the customer, and the steps below use that
  // up.
  await page.locator('#custPayAmount').fill('150');
  await form.getByText('Stays with the customer').waitFor();
  await button('Save & new').click();
  await notice('Payment PMT-0001 of $150.00 recorded');
  // The form opens again without the customer, as Save & new carries over nothing but the method.
  // The hint shows that the new form has been filled.
  await form.getByText('Select a customer above to see unpaid invoices').waitFor();
  await opened('customerPaymentModal');
  await form.getByRole('button', { name: 'Cancel' }).click();
  const funds = page.locator('#customerFunds');
  await funds.getByText('$50.00').waitFor();

  await funds.getByRole('button', { name: 'Credit memo' }).click();
  await opened('creditMemoModal');
  await page.locator('#creditMemoAmount').fill('20');
  await page.locator('#creditMemoReason').fill('Two cakes came back');
  await screenshot('credit-memo');
  await button('Create credit memo').click();
  await notice('Credit memo CM-0001 created');
  await funds.getByText('$20.00').waitFor();
  // Made after the credit memo, so that the credit and the rest of the payment have an open
  // invoice to go to.
  await bill(500);
  await funds.getByText('Credit CM-0001').click();
  await opened('customerCreditsModal');
  await screenshot('credits');
  await button('Apply').click();
  await opened('applyCustomerCreditModal');
  // The smaller of the two sums is offered: the credit has 20.00, the invoice owes 500.00.
  assert.equal(await page.locator('#creditAppliedAmount').inputValue(), '20.00');
  await page.locator('#applyCustomerCreditModal').getByRole('button', { name: 'Apply' }).click();
  await notice('Credit applied successfully! $20.00 applied to invoice');
  await page.locator('#customerCreditsModal').getByText('This customer has no open credits').waitFor();
  await page.locator('#customerCreditsModal .modal-footer').getByRole('button', { name: 'Close' }).click();

  await funds.getByRole('button', { name: 'Pay back' }).click();
  await opened('issueRefundModal');
  await pickAccount('issueRefundAccount', 'business check');
  await screenshot('issue-refund');
  await page.locator('#issueRefundAmount').fill('30');
  await page.locator('#issueRefundModal').getByRole('button', { name: 'Pay back' }).click();
  await notice('Refund REF-0001 of $30.00 issued successfully!');
  await funds.getByText('Payment PMT-0001').click();
  await form.getByText('INV-0002').waitFor();
  await opened('customerPaymentModal');
  // 100.00 went to the first invoice and 30.00 was paid back, so 20.00 of the 150.00 is left for
  // the second one. After that the customer has no open funds.
  await page.getByLabel('Payment for invoice INV-0002').fill('20');
  await form.getByRole('button', { name: 'Save', exact: true }).click();
  await notice('Payment PMT-0001 saved');
  await funds.getByText('None.').waitFor();
  await screenshot('customer-funds');
  const { 'Accounts Receivable': receivable } = await readBalances(books.companyId);
  // The first invoice is paid. The second lost 20.00 to the credit memo and 20.00 to the payment,
  // which leaves 460.00.
  assert.equal(receivable, 500 - 20 - 20);
  await checkReceivables(books.companyId);
});

test('cash sales are taken to the bank with the payments, and other money that waits is named', async () => {
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const account = (name: string) => accounts.find((each) => each.account_name === name)!.id;
  const waiting = account('Undeposited Funds');
  const sale = { receipt_date: '2026-03-05', deposit_account_id: waiting, items: [{ unit_price: 12.5 }] };
  assert.equal((await books.post('/api/sales-receipts', sale)).status, 201);
  const payment = { payment_date: '2026-03-05', payment_amount: 40, deposit_to_account_id: waiting };
  assert.equal((await books.post(`/api/customers/${customer}/payments`, payment)).status, 201);
  // Moves 5.00 from savings by a plain journal entry. It is neither a payment nor a cash sale, so
  // the deposit form can't offer it as a row and has to name it as a difference.
  const entries = [
    { accountId: waiting, debitAmount: 5, creditAmount: 0 },
    { accountId: account('Business Savings'), debitAmount: 0, creditAmount: 5 },
  ];
  await books.post('/api/transactions', { transactionDate: '2026-03-05', entries });
  await signIn(books, '/?view=bank-deposits');
  await button('New deposit').last().click();
  await opened('bankDepositModal');
  await page.locator('#bankDepositModal').getByText('Undeposited Funds holds $5.00 more').waitFor();
  await pickAccount('depositBankAccount', 'business check');
  await page.getByLabel('Deposit all payments').check();
  // The cash sale of 12.50 and the payment of 40.00; the 5.00 from the journal entry stays out.
  assert.equal(await text('depositTotalAmount'), '$52.50');
  await button('Create Deposit').click();
  await notice('Total: $52.50');
});

test('PayPal takes the money of one invoice and records it', async () => {
  const keys = { gateway_provider: 'paypal', api_key_public: 'client', api_key_secret: 'paypal-secret' };
  assert.equal((await books.post('/api/payment-gateways', keys)).status, 201);
  await bill(60);
  await bill(40);
  await signIn(books, `/?view=customer&id=${customer}`);
  await button('Receive payment').click();
  await opened('customerPaymentModal');
  // 100.00 covers both invoices, 60.00 and 40.00, which is one more than PayPal accepts.
  await page.locator('#custPayAmount').fill('100');
  await page.getByLabel('Take it by PayPal now').check();
  await button('PayPal').click();
  await form.getByText('PayPal pays one invoice at a time. Apply the payment to exactly one invoice.').waitFor();
  // Taking the tick away leaves the typed 100 in the amount field, so the amount has to be lowered
  // by hand in the next step.
  await page.getByLabel('Pay invoice INV-0002').uncheck();
  await page.locator('#custPayAmount').fill('60');
  await button('PayPal').click();
  await notice('PayPal payment PMT-0001 recorded ($60.00, PayPal fee $2.04)');
  await form.waitFor({ state: 'hidden' });
  const { 'Undeposited Funds': waiting, 'Accounts Receivable': receivable } = await readBalances(books.companyId);
  // What waits for the bank is the sum after the fee, 60.00 − 2.04 = 57.96. The customer still
  // owes the second invoice of 40.00.
  assert.deepEqual([waiting, receivable], [57.96, 40]);
});
