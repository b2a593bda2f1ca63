import assert from 'node:assert/strict';
import test from 'node:test';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { callerWith } from '../../../../tools/testing/session.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';

/**
 * These top-level awaits finish before the tests below are registered, so both can use the server
 * and the owner at once. A change to gateways.fate lasts until it is set back, in the other test
 * too.
 */
const gateways = await startGateways();
const server = await startTestServer();
const owner = await server.register();
const today = todayLocal();

/**
 * A new company for each call keeps the counts and sums of one test free of the other's records.
 */
async function shop() {
  const books = await owner.createCompany();
  await addGateways(books);
  const customer = async (customer_name: string) => {
    const id = (await books.post('/api/customers', { customer_name })).body.id as number;
    // The address is built from the company's and the customer's id, so two customers can't
    // collide on one login, even across companies on the shared server.
    const account = { email: `${books.companyId}-${id}@example.org`, password: 'long enough', customerId: id };
    // Registering ties the login to the customer record through customerId; the token comes from
    // the separate login that follows, so the order counts.
    await books.post('/api/portal/register', account);
    const { token } = (await callerWith(server.url).post('/api/portal/login', account)).body;
    return { id, visitor: callerWith(server.url, { Authorization: `Bearer ${token}` }) };
  };
  return { books, customer };
}

test('customers see their own invoices and payments, in the currency of each', async () => {
  const { books, customer } = await shop();
  const [ann, bob] = [await customer('Ann'), await customer('Bob')];
  // The extra fields are spread last and so override the default date. The internal note is there
  // to be searched for later: it must not turn up in anything the customer receives.
  const bill = async (customer_id: number, unit_price: number, fields: object = {}) => {
    const invoice = { customer_id, invoice_date: '2026-03-05', items: [{ unit_price }], internal_notes: 'Pays late' };
    return (await books.post('/api/invoices', { ...invoice, ...fields })).body.id as number;
  };
  // This is the oldest of Ann's three invoices by date, which is what puts it alone on the second
  // page further down.
  const first = await bill(ann.id, 100);
  await bill(ann.id, 50, { currency: 'EUR', exchange_rate: 0.5, invoice_date: '2026-03-06' });
  await bill(ann.id, 7, { status: 'draft', invoice_date: '2026-03-07' });
  const foreign = await bill(bob.id, 900);
  // The payment needs an account to be deposited in, and its id is known only after looking it up
  // by name.
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const deposit_account_id = accounts.find((account) => account.account_name === 'Business Checking')!.id;
  const payment = { amount: 30, payment_date: '2026-03-08', deposit_account_id, notes: 'Asked twice' };
  await books.post(`/api/invoices/${first}/payment`, payment);

  // The unpaid 170 is 100 less the 30 paid, plus 50 EUR at a rate of 0.5, which makes 100. The
  // draft of 7 adds nothing to the sum but does count among the three invoices.
  const { summary, recentInvoices } = (await ann.visitor.get('/api/portal/dashboard')).body;
  assert.deepEqual(
    [summary, recentInvoices.length],
    [{ totalInvoices: 3, unpaidAmount: 170, activeSubscriptions: 0 }, 3],
  );
  // Three invoices at two a page make two pages, and the second starts at offset (2 - 1) * 2 = 2,
  // leaving one row.
  const list = (await ann.visitor.get('/api/portal/invoices?status=all&page=2&limit=2')).body;
  assert.deepEqual(
    [list.invoices.map(({ id }: { id: number }) => id), list.pagination],
    [[first], { currentPage: 2, totalPages: 2, totalInvoices: 3, limit: 2 }],
  );
  // The payment was stored with a note, yet the customer gets null in its place; amounts arrive as
  // text with two decimals.
  const shown = (await ann.visitor.get(`/api/portal/invoices/${first}`)).body;
  assert.deepEqual(
    [shown.invoice.balance_due, shown.items.length, shown.payments[0].amount, shown.payments[0].notes],
    ['70.00', 1, '30.00', null],
  );
  const payments = (await ann.visitor.get('/api/portal/payments')).body;
  assert.deepEqual([payments.payments[0].invoice_total, payments.pagination.totalPayments], ['100.00', 1]);
  assert.doesNotMatch(JSON.stringify([shown, payments, list]), /Pays late|Asked twice/);
  // An invoice of another customer is refused with a 404 rather than a 403, so the answer doesn't
  // reveal that it exists.
  await expectRefusal(ann.visitor.get(`/api/portal/invoices/${foreign}`), 404, 'Invoice not found');
  await expectRefusal(ann.visitor.post(`/api/portal/invoices/${foreign}/payment-link`), 404, 'Invoice not found');
  const { url } = (await ann.visitor.post(`/api/portal/invoices/${first}/payment-link`)).body;
  // The last segment of the link is enough to open the invoice: this caller sends no Authorization
  // header.
  const page = await callerWith(server.url).get(`/api/public/payment-portal/${url.split('/').at(-1)}`);
  assert.equal(page.body.invoice.id, first);
});

test('customers pause, resume and cancel what they subscribe to, and Stripe hears of it first', async () => {
  const { books, customer } = await shop();
  const [ann, bob] = [await customer('Ann'), await customer('Bob')];
  const plan = async (plan_name: string, amount: number) =>
    (await books.post('/api/subscription-plans', { plan_name, amount, billing_interval: 'monthly' })).body.plan
      .id as number;
  // Only Silver's id is needed. Same costs as much as Silver, to show that a plan of equal price
  // counts as neither an upgrade nor a downgrade.
  const [silver] = [await plan('Silver', 30), await plan('Gold', 60), await plan('Bronze', 10), await plan('Same', 30)];
  // The gateway changes this very object, so later assertions read its fields to see what was
  // asked of Stripe. It has a customer of its own because a new card must be attached to that
  // customer.
  const stripe = gateways.add('sub', {
    status: 'active',
    currency: 'usd',
    items: { data: [] },
    cancel_at_period_end: false,
    customer: gateways.add('cus', {}).id,
  });
  const subscription = { customer_id: ann.id, plan_id: silver, start_date: today, gateway_subscription_id: stripe.id };
  const { id } = (await books.post('/api/subscriptions', subscription)).body.subscription;
  const path = `/api/portal/subscriptions/${id}`;
  const act = (action: string, body: object = {}) => ann.visitor.post(`${path}/${action}`, body);

  // Months differ in length, so the expected days are worked out from today instead of being
  // written down.
  const days = Math.round((Date.parse(addMonths(today, 1)) - Date.parse(today)) / 86_400_000);
  const upcoming = { amount: '30.00', billing_date: addDays(today, days), days_until_billing: days };
  assert.deepEqual((await ann.visitor.get(path)).body.upcomingInvoice, upcoming);
  const { currentPlan, upgrades, downgrades } = (await ann.visitor.get(`${path}/available-plans`)).body;
  assert.deepEqual(
    [currentPlan, upgrades[0].plan_name, downgrades[0].plan_name, upgrades.length + downgrades.length],
    [{ id: silver, name: 'Silver', amount: 30 }, 'Gold', 'Bronze', 2],
  );
  await expectRefusal(bob.visitor.post(`${path}/pause`), 404, 'Subscription not found');

  // With the gateway down the pause must fail as a whole. That the later pause is accepted proves
  // the row was still active, since handlers refuse to pause anything else.
  gateways.fate = () => 'down';
  const failed = await act('pause');
  assert.deepEqual(
    [failed.status, failed.body.error, typeof failed.body.details],
    [500, 'Failed to pause subscription', 'string'],
  );
  gateways.fate = () => undefined;
  // The company has switched its gateway off, but Stripe would go on charging.
  const { stripe: gatewayId } = Object.fromEntries(
    ((await books.get('/api/payment-gateways')).body as { id: number; gateway_provider: string }[]).map((row) => [
      row.gateway_provider,
      row.id,
    ]),
  );
  await books.put(`/api/payment-gateways/${gatewayId}`, { is_active: false });
  assert.deepEqual((await act('pause')).body.subscription, { id: String(id), status: 'paused' });
  assert.equal(stripe.pause_collection.behavior, 'mark_uncollectible');
  // Unlike pausing, changing the card asks for a gateway that is switched on, so it is refused
  // here and works once the gateway is active again.
  await expectRefusal(act('payment-method', { paymentMethodId: 'pm_1' }), 400, 'Payment gateway not configured');
  await books.put(`/api/payment-gateways/${gatewayId}`, { is_active: true });

  await expectRefusal(act('pause'), 400, 'Only active subscriptions can be paused');
  // Without cancelImmediately the cancellation is merely scheduled, and a paused subscription may
  // be cancelled too.
  assert.equal((await act('cancel')).body.subscription.cancelAtPeriodEnd, true);
  assert.equal(stripe.cancellation_details.comment, 'Customer requested cancellation');
  await act('resume');
  const { subscriptions } = (await ann.visitor.get('/api/portal/subscriptions')).body;
  assert.deepEqual(
    [subscriptions[0].status, subscriptions[0].cancel_at_period_end],
    ['active', true],
    'Resuming withdraws nothing',
  );
  assert.equal((await act('reactivate')).body.subscription.cancelAtPeriodEnd, false);
  // The first call cleared the schedule, so a second finds nothing to withdraw.
  await expectRefusal(act('reactivate'), 400, 'Subscription is not scheduled for cancellation');

  const card = gateways.add('pm', {});
  assert.equal((await act('payment-method', { paymentMethodId: card.id })).status, 200);
  assert.deepEqual([card.customer, stripe.default_payment_method], [stripe.customer, card.id]);
  const end = { password: 'long enough', confirmationText: 'DELETE MY ACCOUNT' };
  // The account can't go while the subscription runs; the same request succeeds at the end, after
  // the immediate cancellation.
  await expectRefusal(ann.visitor.delete('/api/portal/account', end), 400, /^Cannot delete account with active/);
  assert.equal((await act('cancel', { cancelImmediately: true })).body.subscription.status, 'canceled');
  assert.equal(stripe.status, 'canceled');
  await expectRefusal(act('cancel'), 400, 'Subscription cannot be canceled');
  assert.equal((await ann.visitor.delete('/api/portal/account', end)).status, 200);
});
