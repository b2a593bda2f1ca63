import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { callerWith } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';

const gateways = await startGateways();
const server = await startTestServer();
const owner = await server.register();
const stranger = callerWith(server.url);

/**
 * Makes a company with gateways, one customer and one invoice of 100, and returns a first link to
 * it. `fields` is spread last, so a test can add columns to the invoice or override them.
 */
async function shop(fields: object = {}) {
  const books = await owner.createCompany();
  await addGateways(books);
  const customer = { customer_name: 'Harbour Hotel', email: 'office@hotel.example' };
  const customer_id = (await books.post('/api/customers', customer)).body.id as number;
  const invoice = { customer_id, invoice_date: '2026-03-05', items: [{ unit_price: 100 }], ...fields };
  const id = (await books.post('/api/invoices', invoice)).body.id as number;
  const link = async () => (await books.post(`/api/invoices/${id}/generate-payment-link`)).body;
  const { token } = await link();
  const path = `/api/public/payment-portal/${token}`;
  // Sends the whole 100 with a good card unless `asked` says otherwise, and through the first
  // link, whatever links are made later.
  const pay = (asked: object = {}) =>
    stranger.post(`${path}/pay`, { amount: 100, stripePaymentMethodId: 'pm_good', ...asked });
  return { books, id, customerId: customer_id, link, path, pay };
}

test('a link shows its invoice and no more, and takes a card and PayPal until nothing is owed', async () => {
  const { books, path, pay } = await shop({
    internal_notes: 'Pays late',
    notes: 'Thank you',
    currency: 'EUR',
    exchange_rate: 0.5,
  });
  const page = (await stranger.get(path)).body;
  const { invoice_number, balance_due, payment_status, currency, notes, items } = page.invoice;
  assert.deepEqual(
    [invoice_number, balance_due, payment_status, currency, notes, items.length],
    ['INV-0001', '100.00', 'unpaid', 'EUR', 'Thank you', 1],
  );
  assert.deepEqual(
    [page.paymentGateways.stripe.publicKey, page.paymentGateways.paypal.clientId],
    ['pk_test_1', 'client'],
  );
  // Searches the whole answer as text, so an internal note or a secret fails the test in whatever
  // field it turns up.
  assert.doesNotMatch(JSON.stringify(page), /Pays late|secret/);

  gateways.cards = { pm_asks: 'confirm', pm_bad: 'declined' };
  // The amount has a fraction of a cent. The balance of 50.00 expected below shows that it is
  // charged as 50.00.
  const half = { amount: 50.004, stripePaymentMethodId: 'pm_asks', request_key: 'key-of-the-page' };
  const asked = await pay(half);
  assert.equal(asked.status, 402);
  // The first request stops at 402 because the bank wants a confirmation. Once that is given, the
  // same body with the same key finishes the payment.
  gateways.answerBank(asked.body.client_secret);
  const paid = { success: true, payment: { new_balance: '50.00', payment_status: 'partial' } };
  assert.deepEqual((await pay(half)).body, paid);
  assert.deepEqual((await pay(half)).body, paid, 'The same request again, although 50 more would be owed');
  // One cent too much: 5001 cents are asked for and 5000 are owed.
  await expectRefusal(pay({ amount: 50.01 }), 400, 'Payment amount exceeds balance due');
  await expectRefusal(pay({ amount: '' }), 400, 'Payment amount must be greater than zero');

  const order = await stranger.post(`${path}/paypal-order`, { amount: 50 });
  assert.equal(order.body.status, 'CREATED');
  const capture = () => stranger.post(`${path}/paypal-capture`, { order_id: order.body.order_id });
  const last = { success: true, payment: { new_balance: '0.00', payment_status: 'paid' } };
  // The array awaits one capture after the other, so the second meets an order already captured
  // and must report the same result.
  assert.deepEqual([(await capture()).body, (await capture()).body], [last, last]);
  // Two euros for a dollar.
  const { 'Undeposited Funds': funds, 'Merchant Fees': fees } = await readBalances(books.companyId);
  // 100 euros at a rate of 0.5 are 200 dollars, and what the gateways keep as fees is missing from
  // the funds. Both accounts together must make up the 200.
  assert.deepEqual([funds, fees], [200 - fees!, fees]);
});

test('each link is live for 30 days by itself, and answers for its own payments only', async () => {
  const { books, link, path, pay } = await shop();
  const second = await link();
  assert.match(second.url, /^https?:\/\/[^/]+\/pay\/[0-9a-f]{64}$/);
  assert.deepEqual(second.warnings, ['This link opens in the network of your firm only.']);
  // Set while the server is running, so the address must be read when a link is made. The slash at
  // its end must not be doubled in the link.
  process.env.PAYMENT_PORTAL_URL = 'https://pay.example/shop/';
  const third = await link();
  assert.deepEqual([third.url, third.warnings], [`https://pay.example/shop/pay/${third.token}`, []]);
  // The variable belongs to the whole process, and the links made further down would carry this
  // address, too.
  delete process.env.PAYMENT_PORTAL_URL;

  assert.equal((await pay({ amount: 60, request_key: 'somebodys-key' })).body.payment.new_balance, '40.00');
  const other = `/api/public/payment-portal/${second.token}`;
  // The key of the first link's payment, sent through the second link. Were keys shared, the
  // answer would be that of the payment of 60; as they are kept apart, this counts as a new
  // payment of 60 against the 40 still owed.
  const guessed = { amount: 60, stripePaymentMethodId: 'pm_good', request_key: 'somebodys-key' };
  await expectRefusal(stranger.post(`${other}/pay`, guessed), 400, 'Payment amount exceeds balance due');
  // The smallest id is the link that `shop` made first. The second one leads to the same invoice
  // and has to outlive it.
  await query(
    'UPDATE payment_portal_tokens SET expires_at = now() WHERE id = (SELECT min(id) FROM payment_portal_tokens WHERE company_id = $1)',
    [books.companyId],
  );
  await expectRefusal(stranger.get(path), 404, 'Payment link not found or expired');
  await expectRefusal(pay(), 404, 'Payment link not found or expired');
  assert.equal((await stranger.get(other)).body.invoice.balance_due, '40.00');
  const { rows } = await query('SELECT FROM payment_portal_tokens WHERE token = $1', [second.token]);
  assert.equal(rows.length, 0, 'The database keeps digests only');
  // A company just created has no invoices, so whoever owns number 1, it is not this one.
  await expectRefusal(
    (await owner.createCompany()).post('/api/invoices/1/generate-payment-link'),
    404,
    'Invoice not found',
  );
});

test('a link takes no more cards after 20 declined ones, however many are tried at once', async () => {
  const { books, id, customerId, link, pay } = await shop();
  gateways.cards = { pm_bad: 'declined' };
  // All 25 start together, so a count that is read first and raised later would let more than 20
  // through. They stay below the 40 payment requests that a link may make, so the refusals come
  // from the count of declined cards.
  const tries = await Promise.all(
    Array.from({ length: 25 }, () => pay({ amount: 1, stripePaymentMethodId: 'pm_bad' })),
  );
  const declined = tries.filter(({ body }) => body.declined).length;
  assert.equal(declined, 20, JSON.stringify(tries.map(({ status, body }) => [status, body.error])));
  // Even a good card is refused now: the limit holds for the link, not for the card.
  await expectRefusal(pay(), 429, /ask the company for a new link/);

  const account = { email: 'office@hotel.example', password: 'first password' };
  await books.post('/api/portal/register', { ...account, customerId });
  const { token } = (await stranger.post('/api/portal/login', account)).body;
  const customer = callerWith(server.url, { Authorization: `Bearer ${token}` });
  // A link that the customer gets from their own portal account takes over the count of declined
  // cards. Otherwise they could start again at zero whenever they liked.
  const { url } = (await customer.post(`/api/portal/invoices/${id}/payment-link`)).body;
  const again = `/api/public/payment-portal/${url.split('/').at(-1)}/pay`;
  const card = { amount: 1, stripePaymentMethodId: 'pm_bad' };
  await expectRefusal(stranger.post(again, card), 429, /ask the company/);
  // A link made by the company starts afresh: the card reaches the gateway again and is declined
  // there.
  const { token: fresh } = await link();
  assert.equal((await stranger.post(`/api/public/payment-portal/${fresh}/pay`, card)).body.declined, true);
});

test('nobody pays a company while it is archived', async () => {
  const { books, path, pay } = await shop();
  await books.put(`/api/companies/${books.companyId}/archive`, {});
  await expectRefusal(stranger.get(path), 404, 'Payment link not found or expired');
  await expectRefusal(pay(), 404, 'Payment link not found or expired');
  // The link itself has survived the archiving and works again without being replaced.
  await books.put(`/api/companies/${books.companyId}/unarchive`, {});
  assert.equal((await pay()).status, 200);
});

test('what an invoice may be paid with holds for its link, too', async () => {
  const bank = await shop({ restrict_payment_methods: 'ach_only' });
  await expectRefusal(bank.pay(), 400, /cannot be paid by card/);
  await expectRefusal(
    stranger.post(`${bank.path}/paypal-order`, { amount: 100 }),
    400,
    'This invoice cannot be paid with PayPal.',
  );
  assert.equal((await stranger.get(bank.path)).body.invoice.restrict_payment_methods, 'ach_only');
  assert.match((await stranger.post(`${bank.path}/bank-payment`)).body.url, /^https:/);
  // Nothing can be paid on a draft yet, so the card payment fails as a surplus, and there is no
  // bank page to lead to.
  const draft = await shop({ status: 'draft' });
  await expectRefusal(draft.pay(), 400, 'Payment amount exceeds balance due');
  await expectRefusal(stranger.post(`${draft.path}/bank-payment`), 409, /cannot be paid from a bank account/);
});
