/*
 * Sends requests to a running server and checks what the simulated gateways were asked and what
 * the books hold afterwards. The tests share one gateways object: `asked` keeps the requests,
 * `things` what was made at the gateways, and `fate`, `cards` and `captureStatus` steer how they
 * answer, so a test that changes the fate sets it back. Books are kept apart by opening a new
 * company with shop(). Charges whose answer was lost are followed up by settleOpenCharges, which
 * leaves young ones alone; ageCharges has to run first to make them old enough.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { raiseBarrier } from '../../../../tools/testing/barrier.ts';
import { readBalances } from '../../../../tools/testing/books.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { settleOpenCharges } from './open-charges.ts';
import { createOrder, invoiceTag } from './paypal-client.ts';
import { getCompanyStripeGateway } from './stripe-client.ts';

const gateways = await startGateways();
const server = await startTestServer();
const owner = await server.register();

/**
 * Opens a company with both gateways, one customer and its bank account, so balances start from
 * nothing. Calling it twice in a test gives a second company, whose ids must be of no use to the
 * first.
 */
async function shop() {
  const books = await owner.createCompany();
  const ids = await addGateways(books);
  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body.id as number;
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const bank = accounts.find((account) => account.account_name === 'Business Checking')!.id;
  // Makes an invoice with a single item and answers its id; the extra fields come last and may
  // replace the others.
  const bill = async (unit_price: number, fields: object = {}) => {
    const invoice = { customer_id: customer, invoice_date: '2026-03-05', items: [{ unit_price }], ...fields };
    return (await books.post('/api/invoices', invoice)).body.id as number;
  };
  return { books, ids, customer, bank, bill };
}

/** Lets the charges count as left behind by their requests. */
const ageCharges = () => query("UPDATE gateway_charges SET created_at = created_at - interval '5 minutes'");

test('keys are stored encrypted, never answered, and kept when a form sends none', async () => {
  const { books, ids, bank } = await shop();
  const path = `/api/payment-gateways/${ids.stripe}`;
  const change = {
    gateway_provider: 'stripe',
    api_key_secret: '',
    deposit_to_account_id: bank,
    default_fee_percentage: 3.25,
  };
  assert.equal((await books.put(path, change)).body.message, 'Stripe gateway saved');
  const listed = (await books.get('/api/payment-gateways')).body;
  // The list is ordered by provider, so PayPal comes first although Stripe is the one that was
  // changed.
  assert.deepEqual(
    listed.map((row: any) => [row.gateway_provider, row.is_active, row.deposit_to_account_id]),
    [
      ['paypal', true, null],
      ['stripe', true, bank],
    ],
  );
  // The pattern would find the column name api_key_secret as well, so the field may not even be
  // listed as null.
  assert.doesNotMatch(JSON.stringify(listed), /secret/);
  const { rows } = await query('SELECT api_key_secret FROM payment_gateway_settings WHERE id = $1', [ids.stripe]);
  assert.doesNotMatch(rows[0].api_key_secret, /secret/);
  // The stored key must still work after a change that sent none: a client made from the company's
  // gateway has to reach its account.
  const { client } = (await getCompanyStripeGateway(books.companyId))!;
  assert.equal((await client.accounts.retrieveCurrent()).id, 'acct_1');

  const key = { gateway_provider: 'stripe', api_key_secret: 'sk_test_1' };
  const tested = await books.post('/api/payment-gateways/test-connection', key);
  assert.deepEqual([tested.body.account_name, tested.body.test_mode], ['Harbour Shop', true]);
  const paypal = books.post('/api/payment-gateways/test-connection', { ...key, gateway_provider: 'paypal' });
  await expectRefusal(paypal, 400, "Gateway 'paypal' not yet supported");
  // shop() has set up Stripe already, so a second Stripe account is refused, and below the first
  // can't be turned into a PayPal account.
  await expectRefusal(books.post('/api/payment-gateways', key), 400, /set up already/);
  await expectRefusal(books.put(path, { gateway_provider: 'paypal' }), 400, /Stripe account/);
  const stranger = await shop();
  await expectRefusal(books.put(path, { deposit_to_account_id: stranger.bank }), 404, 'Account not found');
  // Removing another company's gateway is answered with success but does nothing, as the next line
  // shows: both are still there.
  assert.equal((await stranger.books.delete(path)).body.success, true);
  assert.equal((await books.get('/api/payment-gateways')).body.length, 2);
  const clerk = await books.addMember('accountant');
  assert.equal((await clerk.put(path, { is_active: false })).status, 403);
});

test('every charge carries the stamp, on sessions that make payments too', async () => {
  const { books } = await shop();
  const { client } = (await getCompanyStripeGateway(books.companyId))!;
  // The caller's own metadata has to survive: the stamp is added beside the order, not in its
  // place.
  await client.paymentIntents.create({ amount: 100, currency: 'usd', metadata: { order: '7' } });
  assert.deepEqual(gateways.asked.at(-1)!.body.metadata, { order: '7', corvanta: '1' });
  const marks = [];
  for (const mode of ['payment', 'subscription'] as const) {
    // What counts is the request that was sent, so an error in the answer is swallowed.
    await client.checkout.sessions.create({ mode, success_url: 'https://shop.example' }).catch(() => {});
    const { metadata, payment_intent_data } = gateways.asked.at(-1)!.body;
    marks.push([metadata, payment_intent_data]);
  }
  const stamp = { corvanta: '1' };
  // Stripe takes payment_intent_data in payment mode alone, so a subscription's session carries
  // the stamp on itself and leaves that field out.
  assert.deepEqual(marks, [
    [stamp, { metadata: stamp }],
    [stamp, undefined],
  ]);
});

test('a card pays once, however often its answer gets lost, and its payment is booked with the fee', async () => {
  const { books, ids, customer, bank, bill } = await shop();
  const invoice = await bill(100);
  // The same request_key goes out with each try, as when one form is sent repeatedly. That key is
  // how the server knows a try again from a second payment.
  const pay = (fields: object = {}) =>
    books.post(`/api/customers/${customer}/payments`, {
      payment_date: '2026-03-10',
      payment_amount: 100,
      deposit_to_account_id: bank,
      applications: [{ invoice_id: invoice, amount_applied: 100 }],
      process_gateway: true,
      gateway_id: ids.stripe,
      payment_method_id: 'pm_good',
      request_key: 'key-of-the-form',
      ...fields,
    });
  const confirmations = () => gateways.asked.filter(({ path }) => path.endsWith('/confirm')).length;

  // The books are asked first: no card is charged for what they refuse.
  await expectRefusal(pay({ payment_amount: 90 }), 400, /more than the \$90.00 received/);
  // One card is declined, the other wants its owner's confirmation. Nobody can give that here, so
  // the refusal points to the pay link.
  gateways.cards = { pm_bad: 'declined', pm_asks: 'confirm' };
  assert.equal(confirmations(), 0);
  const declined = await pay({ payment_method_id: 'pm_bad' });
  assert.deepEqual([declined.body.error, declined.body.declined], ['Your card was declined.', true]);
  await expectRefusal(pay({ payment_method_id: 'pm_asks' }), 400, /pay link/);

  // 'lost' means that the gateway does its work and the answer doesn't arrive, so the card is
  // charged while the server can't know it. With 'down' nothing happens at the gateway.
  gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
  await expectRefusal(pay(), 502, /charged only once/);
  gateways.fate = () => undefined;
  // Two tries at once, after the lost one, have to end in the same payment, not in one each.
  const [paid, again] = await Promise.all([pay(), pay()]);
  assert.equal(paid.status, 201, JSON.stringify(paid.body));
  assert.deepEqual(
    [paid.body.id, paid.body.gateway_provider, paid.body.reference_number],
    [again.body.id, 'stripe', paid.body.gateway_transaction_id],
  );
  // The key is known but the content differs, so this is neither a repeat nor a new payment.
  await expectRefusal(pay({ memo: 'Changed since' }), 409, /charged already/);
  const taken = [...gateways.things.values()].filter(
    ({ id, status }) => id.startsWith('pi_') && status === 'succeeded',
  );
  assert.equal(taken.length, 1);
  // The fee of 3.20 is taken from what reaches the bank, 100 − 3.20 = 96.80, while revenue stays
  // whole. Accounts Receivable is absent because the invoice is paid in full and accounts at zero
  // aren't listed.
  assert.deepEqual(await readBalances(books.companyId), {
    'Business Checking': 96.8,
    'Merchant Fees': 3.2,
    'Sales Revenue': 100,
  });
});

test('a card whose answer nobody waits for is booked later, and what can’t be booked is listed', async () => {
  const { books, customer, bank, bill } = await shop();
  const charge = (fields: object) =>
    books.post('/api/virtual-terminal/charge', {
      amount: 50,
      deposit_account_id: bank,
      payment_method_id: 'pm_good',
      ...fields,
    });
  gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
  assert.equal((await charge({ description: 'Two chairs', email: 'ann@example.org' })).status, 502);
  gateways.fate = () => undefined;
  // The charge is too young here: its request could still be at work, and booking it now might
  // book it twice.
  await settleOpenCharges();
  assert.deepEqual(await readBalances(books.companyId), {}, 'Requests that are under way are left alone');
  await ageCharges();
  await settleOpenCharges();
  // The second run has to find nothing left to do; otherwise the balances below would be doubled.
  await settleOpenCharges();
  const [receipt] = (await books.get('/api/sales-receipts')).body.receipts;
  assert.deepEqual([receipt.total_amount, receipt.payment_method], ['50.00', 'Credit Card']);
  const afterWalkIn = { 'Business Checking': 48.25, 'Merchant Fees': 1.75, 'Sales Revenue': 50 };
  // Deleting the receipt would take the sale out of the books while the customer's card stays
  // charged, so it is refused and the balances stay as they were.
  await expectRefusal(books.delete(`/api/sales-receipts/${receipt.id}`), 400, /would not pay that back/);
  assert.deepEqual(await readBalances(books.companyId), afterWalkIn);

  // Sent again after a lost answer, although the invoice is paid by now.
  const twice = { customer_id: customer, invoice_id: await bill(50), request_key: 'key-of-the-terminal' };
  const [first, second] = [await charge(twice), await charge(twice)];
  assert.deepEqual([second.status, second.body.number], [200, first.body.number]);

  // Somebody else pays the invoice while the card is being charged.
  const invoice = await bill(50);
  gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
  assert.equal((await charge({ customer_id: customer, invoice_id: invoice })).status, 502);
  gateways.fate = () => undefined;
  // 30 of the 50 are paid elsewhere, which leaves 20 open. The card's 50 no longer fits and has to
  // be listed with the booking that was meant, so that the money isn't forgotten.
  const body = { amount: 30, payment_date: '2026-03-11', deposit_account_id: bank };
  assert.equal((await books.post(`/api/invoices/${invoice}/payment`, body)).status, 201);
  await ageCharges();
  await settleOpenCharges();
  const { rows } = await query('SELECT amount, error, booking FROM gateway_payments_unbooked WHERE company_id = $1', [
    books.companyId,
  ]);
  assert.equal(rows.length, 1);
  assert.match(rows[0].error, /owes 20.00 only/);
  assert.deepEqual(rows[0].booking.booking.body.applications, [{ invoice_id: invoice, amount_applied: '50.00' }]);
});

test('money that arrives while the database is away is booked later, and nobody has to look after it', async () => {
  const { books, bank } = await shop();
  const sale = { amount: 50, deposit_account_id: bank, payment_method_id: 'pm_good', request_key: 'key-of-the-sale' };
  const charge = () => books.post('/api/virtual-terminal/charge', sale);
  gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
  assert.equal((await charge()).status, 502);
  gateways.fate = () => undefined;

  // A SHARE lock lets others read sales_receipts but not write to it, so the request gets through
  // the charge and then stops where it books the receipt.
  const barrier = await raiseBarrier('LOCK TABLE sales_receipts IN SHARE MODE');
  const again = charge();
  // reachedBy gives the database process that waits at the lock. Ending it cuts the connection
  // after the card has paid and before the books know of it.
  await query('SELECT pg_terminate_backend($1)', [await barrier.reachedBy(again)]);
  await expectRefusal(again, 502, /has taken \$50\.00, but the books could not be reached/);
  // The lock has to go before the charges are settled, or that booking would wait at it too.
  await barrier.lift();
  await ageCharges();
  await settleOpenCharges();
  assert.deepEqual(await readBalances(books.companyId), {
    'Business Checking': 48.25,
    'Merchant Fees': 1.75,
    'Sales Revenue': 50,
  });
});

test('a card whose answer got lost is booked also when the company stops taking cards', async () => {
  for (const way of ['switched off', 'removed']) {
    // Each way gets its own company, because the gateway is gone or switched off at the end of a
    // round.
    const { books, ids, bank } = await shop();
    gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
    const sale = { amount: 50, deposit_account_id: bank, payment_method_id: 'pm_good' };
    assert.equal((await books.post('/api/virtual-terminal/charge', sale)).status, 502);

    const path = `/api/payment-gateways/${ids.stripe}`;
    // While Stripe can't be reached, nobody knows whether the card was charged, and without the
    // keys nobody could find out. Removal has to wait until it answers.
    gateways.fate = () => 'down';
    await expectRefusal(books.delete(path), 409, /only this gateway can say what became of it/);
    gateways.fate = () => undefined;
    const left = way === 'removed' ? await books.delete(path) : await books.put(path, { is_active: false });
    assert.equal(left.status, 200);
    // New charges are refused from now on, yet the one made before still has to reach the books.
    await expectRefusal(books.post('/api/virtual-terminal/charge', sale), 400, /no active Stripe gateway/);
    await ageCharges();
    await settleOpenCharges();
    const expected = { 'Business Checking': 48.25, 'Merchant Fees': 1.75, 'Sales Revenue': 50 };
    assert.deepEqual(await readBalances(books.companyId), expected, way);
  }
});

test('PayPal pays the invoice that its order names, once the money has arrived', async () => {
  const { books, ids, bill } = await shop();
  const [invoice, other] = [await bill(50), await bill(50)];
  const order = (fields: object) =>
    books.post('/api/payment-gateways/paypal/create-order', { gateway_id: ids.paypal, invoice_id: invoice, ...fields });
  await expectRefusal(order({}), 400, /one invoice at a time/);
  // Amounts are rounded to cents before they are judged: 0.004 becomes 0.00 and is refused, 50.01
  // is a cent too much, and 50.004 becomes 50.00 and passes.
  await expectRefusal(order({ amount: 0.004 }), 400, 'Payment amount must be greater than zero');
  await expectRefusal(order({ amount: 50.01 }), 400, /exceeds the 50.00 still owed/);
  const { order_id } = (await order({ amount: 50.004 })).body;
  const unit = gateways.things.get(order_id)!.purchase_units[0];
  // custom_id ties the order to company and invoice. The capture below is held against it, so an
  // order can't pay a different invoice.
  assert.deepEqual(
    [unit.custom_id, unit.amount],
    [invoiceTag(books.companyId, invoice), { currency_code: 'USD', value: '50.00' }],
  );

  const capture = (invoice_id: number) =>
    books.post('/api/payment-gateways/paypal/capture-order', { gateway_id: ids.paypal, order_id, invoice_id });
  await expectRefusal(capture(other), 400, /does not belong/);
  assert.equal(unit.payments, undefined, 'No money is taken for another invoice');
  gateways.captureStatus = 'PENDING';
  await expectRefusal(capture(invoice), 400, /PENDING/);
  gateways.captureStatus = 'COMPLETED';
  // Even an old charge isn't booked while PayPal reports its capture as pending, so Undeposited
  // Funds has no balance yet.
  await ageCharges();
  await settleOpenCharges();
  assert.deepEqual((await readBalances(books.companyId))['Undeposited Funds'], undefined);
  // The money arrives at PayPal without another request from the customer; the next settling finds
  // and books it.
  unit.payments.captures[0].status = 'COMPLETED';
  await settleOpenCharges();
  // The payment is booked by now, so this late capture must answer with that same payment instead
  // of making a second.
  const answer = await capture(invoice);
  assert.deepEqual([answer.body.payment_number, answer.body.amount, answer.body.merchant_fee], ['PMT-0001', 50, 1.75]);
  // Two invoices of 50 make 100 of revenue, and one is still owed. The PayPal gateway names no
  // deposit account, so 50 − 1.75 = 48.25 lands in Undeposited Funds.
  assert.deepEqual(await readBalances(books.companyId), {
    'Undeposited Funds': 48.25,
    'Accounts Receivable': 50,
    'Merchant Fees': 1.75,
    'Sales Revenue': 100,
  });
  const stranger = { api_key_public: null, api_key_secret: null, is_live_mode: false };
  await assert.rejects(createOrder(stranger, 5), { status: 400, message: /no client ID/ });
});

test('an order of PayPal whose answer got lost is paid once, however often the customer tries', async () => {
  const { books, ids, bill } = await shop();
  const invoice = await bill(60);
  const asked = { gateway_id: ids.paypal, invoice_id: invoice, amount: 60 };
  const order = () => books.post('/api/payment-gateways/paypal/create-order', asked);
  const capture = (order_id: string) =>
    books.post('/api/payment-gateways/paypal/capture-order', { ...asked, order_id });
  const { order_id } = (await order()).body;
  const loseCaptures = (fate: 'down' | 'lost') => {
    gateways.fate = ({ path }) => (path.endsWith('/capture') ? fate : undefined);
  };
  // The request doesn't reach PayPal's books, but the server can't tell that from a lost answer
  // and has to warn that money may have been taken.
  loseCaptures('down');
  await expectRefusal(capture(order_id), 502, /may have been taken/);
  assert.equal((await order()).body.order_id, order_id, 'Nothing was taken, so the same order is paid');
  loseCaptures('lost');
  await expectRefusal(capture(order_id), 502, /may have been taken/);
  gateways.fate = () => undefined;
  // Asking for a new order first finds out what became of the old one. It was paid, so it gets
  // booked and the customer is told the payment's number.
  await expectRefusal(order(), 409, /taken the payment of invoice INV-0001 already. It is recorded as PMT-0001/);
  // Nothing is owed any more, and either wording will do: what matters is that no second order is
  // made.
  await expectRefusal(order(), 400, /exceeds the 0.00 still owed|cannot take a payment/);
  assert.deepEqual(await readBalances(books.companyId), {
    'Undeposited Funds': 57.96,
    'Merchant Fees': 2.04,
    'Sales Revenue': 60,
  });
});

test('a checkout link is a page of its own at Stripe, whose sales are not these books’ invoices', async () => {
  const { books } = await shop();
  const make = (fields: object) => books.post('/api/checkout-links', { title: 'Spring sale', ...fields });
  await expectRefusal(make({ title: ' ' }), 400, 'Title is required');
  await expectRefusal(make({ amount_type: 'fixed', amount: 0 }), 400, /greater than \$0/);
  const fixed = { amount_type: 'fixed', amount: 25, restrict_payment_methods: 'card_only', custom_field_label: 'Size' };
  const { body } = await make({ ...fixed, request_key: 'form-of-the-link' });
  // The form sent twice gives one link, not two pages that both take payments.
  assert.equal((await make({ ...fixed, request_key: 'form-of-the-link' })).body.id, body.id);
  const page = [...gateways.things.values()].find((thing) => thing.url === body.url)!;
  // Checkout pages go without the stamp that other charges carry, so their sales can be told from
  // payments that belong to these books.
  assert.deepEqual([page.metadata, page.payment_intent_data], [undefined, undefined]);
  assert.equal((await make({})).status, 201);

  const path = `/api/checkout-links/${body.id}`;
  const code = (await books.get(`${path}/qr`)).body;
  assert.deepEqual([code.url, code.dataUrl.startsWith('data:image/png;base64,')], [body.url, true]);
  await expectRefusal((await shop()).books.get(`${path}/qr`), 404, 'Checkout link not found');
  assert.deepEqual((await books.patch(`${path}/deactivate`)).body, {
    success: true,
    message: 'Checkout link deactivated',
  });
  // The value is text because requests to Stripe are form-encoded, where a boolean arrives as a
  // word.
  assert.equal(page.active, 'false');
  const listed = (await books.get('/api/checkout-links')).body as { id: number; is_active: boolean; amount: string }[];
  // The newest comes first: the link made with nothing but a title, still active and without an
  // amount, then the one switched off above.
  assert.deepEqual(
    listed.map((link) => [link.is_active, link.amount]),
    [
      [true, null],
      [false, '25.00'],
    ],
  );
  gateways.fate = () => 'down';
  // The link is deleted here although Stripe can't be told, so the answer has to warn that its
  // page stays open.
  assert.match((await books.delete(`/api/checkout-links/${listed[0]!.id}`)).body.warning, /still takes payments/);
  gateways.fate = () => undefined;
});
