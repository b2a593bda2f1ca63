import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { processDunning, processSubscriptionBilling } from './billing.ts';
import { addBillingInterval } from './billing-periods.ts';
import { processLateFees } from './late-fees.ts';

const gateways = await startGateways();
const server = await startTestServer();
const owner = await server.register();
const today = todayLocal();

/**
 * Gives a test a new company and short helpers bound to it. They return bare ids, so that a test
 * reads as a story of who subscribes to what.
 */
async function club() {
  const books = await owner.createCompany();
  const mails = await catchMail(books);
  const plan = async (fields: object = {}) => {
    // The random name keeps plans apart, as a company cannot have two of the same name. A test
    // that cares about the name overrides it through the fields.
    const { body } = await books.post('/api/subscription-plans', {
      plan_name: `Plan ${Math.random()}`,
      amount: 30,
      billing_interval: 'monthly',
      ...fields,
    });
    return body.plan.id as number;
  };
  const member = async (name: string, email?: string) =>
    (await books.post('/api/customers', { customer_name: name, email })).body.id as number;
  const subscribe = async (customer_id: number, plan_id: number, start_date: string, fields: object = {}) => {
    const answer = await books.post('/api/subscriptions', { customer_id, plan_id, start_date, ...fields });
    // A refused subscription stops the test here with the server's answer, and not later with a
    // puzzling count of invoices.
    assert.equal(answer.status, 201, JSON.stringify(answer.body));
    return answer.body.subscription.id as number;
  };
  const invoices = async () =>
    (await query('SELECT total_amount, customer_id FROM invoices WHERE company_id = $1 ORDER BY id', [books.companyId]))
      .rows;
  // Looks the subscription up in the list, so it gives undefined for one that is not listed.
  const read = async (id: number) => (await books.get('/api/subscriptions')).body.find((each: any) => each.id === id);
  return { books, mails, plan, member, subscribe, invoices, read };
}

test('periods keep to their day, which short months replace by their last', () => {
  // The anchor is the day of the month a subscription started from. From February 28 a monthly
  // period with anchor 31 returns to March 31, while without an anchor it stays on the 28th. Three
  // months from November 30 would be February 30, so the last day, February 28, takes its place.
  // An unknown interval leaves the date as it is.
  for (const [date, interval, anchor, expected] of [
    ['2026-01-31', 'monthly', 31, '2026-02-28'],
    ['2026-02-28', 'monthly', 31, '2026-03-31'],
    ['2026-02-28', 'monthly', undefined, '2026-03-28'],
    ['2031-02-28', 'yearly', 29, '2032-02-29'],
    ['2026-11-30', 'quarterly', 30, '2027-02-28'],
    ['2026-12-29', 'weekly', undefined, '2027-01-05'],
    ['2026-12-31', 'daily', undefined, '2027-01-01'],
    ['2026-12-31', 'fortnightly', undefined, '2026-12-31'],
  ] as const)
    assert.equal(addBillingInterval(date, interval, anchor), expected, `${date} ${interval} ${anchor}`);
});

test('each period that has ended is billed once and sent; trials and pauses are free, and what ends is not billed again', async () => {
  const { books, mails, plan, member, subscribe, invoices, read } = await club();
  const monthly = await plan();
  const ann = await member('Ann', 'ann@example.org');
  // Subscribing twice with the same request key must give the same subscription, as when a client
  // repeats a request whose answer it never got. Two months back means that one period has ended
  // about a month ago and the next ends about today.
  const annSubscribes = () => subscribe(ann, monthly, addMonths(today, -2), { request_key: 'answer lost' });
  const behind = await annSubscribes();
  assert.equal(await annSubscribes(), behind);
  await subscribe(await member('Ben'), monthly, addDays(today, -3));
  // The 14 days of trial end today, so the run turns this one active without an invoice.
  const trying = await subscribe(await member('Cem'), await plan({ trial_period_days: 14 }), addDays(today, -14));
  const leaving = await subscribe(await member('Dee'), monthly, addMonths(today, -1));
  await books.post(`/api/subscriptions/${leaving}/cancel`, { cancel_at_period_end: true });
  const restingFrom = addMonths(today, -1);
  const resting = await subscribe(await member('Eve'), monthly, restingFrom);
  await books.post(`/api/subscriptions/${resting}/pause`);
  // Moves the pause ten days back, so that resuming has days to add to the period.
  await query('UPDATE customer_subscriptions SET paused_on = paused_on - 10 WHERE id = $1', [resting]);

  // Two runs at the same time must not bill the same period twice. Ann's first period is the one
  // invoice expected: Ben's has not ended, Cem was on trial, Dee leaves and Eve is paused.
  await Promise.all([processSubscriptionBilling(), processSubscriptionBilling()]);
  assert.deepEqual(
    (await invoices()).map((invoice) => invoice.total_amount),
    ['30.00'],
  );
  assert.equal(mails.length, 1);
  assert.deepEqual([mails[0]!.to, (await read(trying)).status], [['ann@example.org'], 'active']);
  assert.equal((await read(leaving)).status, 'canceled');
  const resumed = (await books.post(`/api/subscriptions/${resting}/resume`)).body.subscription;
  // Not always ten days from today: a month from the last day of February ends before that of March does.
  assert.equal(resumed.current_period_end, addDays(addMonths(restingFrom, 1), 10));
  // The first call made it active, and resuming takes a subscription that is paused or past due.
  await expectRefusal(books.post(`/api/subscriptions/${resting}/resume`), 404, /cannot be resumed/);

  // A locked day puts the next bill off, and so does a company that is deactivated.
  await query('UPDATE companies SET lock_date = $2 WHERE id = $1', [books.companyId, today]);
  await processSubscriptionBilling();
  await query('UPDATE companies SET lock_date = NULL, is_active = FALSE WHERE id = $1', [books.companyId]);
  await processSubscriptionBilling();
  assert.equal((await invoices()).length, 1);
  await query('UPDATE companies SET is_active = TRUE WHERE id = $1', [books.companyId]);
  await processSubscriptionBilling();
  // The run before bills Ann's second period, and this one finds nothing more that is due. Two
  // invoices of 30 make the 60 in both balances below.
  await processSubscriptionBilling();
  assert.equal((await invoices()).length, 2);
  assert.ok((await read(behind)).current_period_end > today);
  assert.deepEqual(await readBalances(books.companyId), { 'Accounts Receivable': 60, 'Sales Revenue': 60 });
});

test('a plan keeps its name for itself, and stays while somebody pays for it', async () => {
  const { books, plan, member, subscribe } = await club();
  const id = await plan({ plan_name: 'Gold', description: 'All of it' });
  const add = (fields: object) => books.post('/api/subscription-plans', { plan_name: 'Gold', amount: 5, ...fields });
  // A new plan with a billing interval needs an amount above zero: 0 counts as missing. The change
  // further down does accept 0.
  await expectRefusal(add({ amount: 0, billing_interval: 'monthly' }), 400, /^Missing required fields/);
  await expectRefusal(add({ billing_interval: 'biweekly' }), 400, /^Invalid billing_interval. Must be/);
  // The name alone decides, so another interval does not make it a different plan.
  await expectRefusal(add({ billing_interval: 'daily' }), 400, 'A plan with this name already exists');
  const path = `/api/subscription-plans/${id}`;
  const changed = (await books.put(path, { amount: 0, description: null, is_active: true })).body.plan;
  // A null description leaves the stored text in place, and a name that is not sent stays too.
  assert.deepEqual([changed.amount, changed.description, changed.plan_name], ['0.00', 'All of it', 'Gold']);
  const subscription = await subscribe(await member('Ann'), id, today);
  await expectRefusal(books.delete(path), 400, /active subscriptions/);
  await books.post(`/api/subscriptions/${subscription}/cancel`);
  assert.equal((await books.delete(path)).status, 200);
  // The canceled subscription leaves the list together with its plan.
  assert.deepEqual((await books.get('/api/subscriptions')).body, []);
});

test('what Stripe bills and collects is read back once, and Stripe hears of every change first', async () => {
  const { books, plan, member, subscribe, read } = await club();
  await addGateways(books);
  // Stripe counts in seconds, not milliseconds. Noon in local time keeps the moment away from
  // either edge of the day.
  const seconds = (date: string) => Math.floor(Date.parse(`${date}T12:00:00`) / 1000);
  const period = { current_period_start: seconds(today), current_period_end: seconds(addMonths(today, 1)) };
  const terms = { status: 'active', items: { data: [period] }, cancel_at_period_end: false };
  const stripe = gateways.add('sub', { ...terms, currency: 'usd' });
  // Adds a Stripe invoice of 3000 cents, which is 30 dollars. It is tied to the subscription
  // through its parent, and its line carries the period billed.
  const bill = (status: string) =>
    gateways.add('in', {
      status,
      attempted: true,
      total: 3000,
      currency: 'usd',
      parent: { subscription_details: { subscription: stripe.id } },
      lines: { data: [{ period: { start: seconds(today), end: seconds(addMonths(today, 1)) } }] },
    });
  // Lays the trail from an invoice to its fee: the invoice payment names a payment intent, that
  // names the charge, and the charge holds the balance transaction with a fee of 117 cents.
  const collect = (invoice: { id: string }) => {
    const balance_transaction = { fee: 117, currency: 'usd', exchange_rate: null };
    const charge = gateways.add('ch', { balance_transaction });
    const payment_intent = gateways.add('pi', { latest_charge: charge.id });
    gateways.add('inpay', { invoice: invoice.id, amount_paid: 3000, payment: { payment_intent } });
    return charge;
  };
  // This bill is paid before the subscription is known here, so creating the subscription has to
  // book it without waiting for a nightly run.
  const first = bill('paid');
  const charge = collect(first);
  const [customer_id, plan_id] = [await member('Ann'), await plan()];
  const { id: gateway_subscription_id } = gateways.add('sub', { ...terms, currency: 'eur' });
  const inEuros = { customer_id, plan_id, start_date: today, gateway_subscription_id };
  await expectRefusal(books.post('/api/subscriptions', inEuros), 400, /this one is in EUR$/);
  const id = await subscribe(customer_id, plan_id, today, {
    payment_method: 'stripe',
    gateway_subscription_id: stripe.id,
  });
  // Of the 30.00 collected, 1.17 went to fees, which leaves 28.83. Revenue is booked in full.
  const booked = { 'Undeposited Funds': 28.83, 'Merchant Fees': 1.17, 'Sales Revenue': 30 };
  assert.deepEqual(await readBalances(books.companyId), booked);
  assert.deepEqual(charge.metadata, { corvanta: '1' });

  const second = bill('open');
  // The gateway serves this very object, so changing it here is what the next read from Stripe
  // sees.
  stripe.status = 'past_due';
  // Ends the period today, so that the subscription is due when the jobs run.
  await query('UPDATE customer_subscriptions SET current_period_end = $2 WHERE id = $1', [id, today]);
  await processSubscriptionBilling();
  await processDunning();
  const late = await read(id);
  assert.deepEqual([late.status, late.failed_payment_count], ['past_due', 1]);
  Object.assign(second, { status: 'paid' });
  stripe.status = 'active';
  collect(second);
  await processDunning();
  // The second run must not book the same payment again: twice 28.83 is 57.66.
  await processDunning();
  assert.equal((await read(id)).status, 'active');
  assert.equal((await readBalances(books.companyId))['Undeposited Funds'], 57.66);

  // With the gateway down the cancellation fails before anything is stored, so the subscription
  // stays active here as it does at Stripe.
  gateways.fate = () => 'down';
  assert.equal((await books.post(`/api/subscriptions/${id}/cancel`)).status, 502);
  gateways.fate = () => undefined;
  assert.equal((await read(id)).status, 'active');
  await books.post(`/api/subscriptions/${id}/cancel`);
  assert.deepEqual([stripe.status, (await read(id)).status], ['canceled', 'canceled']);
});

test('being late costs once, by the terms or by the installments of a plan', async () => {
  const { books, member, invoices } = await club();
  const customer_id = await member('Ann');
  const terms = { net_days: 10, late_fee_enabled: true, grace_period_days: 3 };
  await books.post('/api/payment-terms', {
    ...terms,
    term_name: 'Net 10',
    late_fee_type: 'percent',
    late_fee_amount: 1.5,
  });
  // The terms must be older than the invoices they apply to. At 60 days they cover the invoice of
  // 40 days ago but not that of 70.
  await query("UPDATE payment_terms SET created_at = now() - interval '60 days'");
  const bill = async (ageDays: number, payment_terms: string, fields: object = {}) => {
    // An invoice falls due ten days after its date, so one that is 14 days old is 4 days late, one
    // day past the grace of 3.
    const [invoice_date, due_date] = [addDays(today, -ageDays), addDays(today, 10 - ageDays)];
    const invoice = { customer_id, invoice_date, due_date, payment_terms, items: [{ unit_price: 200 }], ...fields };
    return (await books.post('/api/invoices', invoice)).body.id as number;
  };
  await bill(14, 'Net 10');
  await bill(13, 'Net 10'); // within the days of grace
  await bill(70, 'Net 10'); // older than the terms
  await bill(30, 'Net 30');
  const planned = await bill(40, 'Net 10');
  const plan = {
    number_of_installments: 4,
    installment_amount: 50,
    frequency: 'weekly',
    start_date: addDays(today, -15),
    late_fee_type: 'flat',
  };
  // The second plan takes the place of the first, so the fee is 5 and not 50.
  for (const late_fee_amount of [50, 5])
    await books.post(`/api/invoices/${planned}/payment-plans`, { ...plan, late_fee_amount });
  // The first installment came as a payment of the invoice.
  await query('UPDATE invoices SET amount_paid = 50 WHERE id = $1', [planned]);
  await query('UPDATE companies SET is_active = FALSE WHERE id = $1', [books.companyId]);
  await processLateFees();
  assert.equal((await invoices()).length, 5, 'a deactivated company charges nobody');
  await query('UPDATE companies SET is_active = TRUE WHERE id = $1', [books.companyId]);
  await processLateFees();
  // Fees are invoices too, and a second run must add none.
  await processLateFees();
  const fees = (await invoices()).map((invoice) => invoice.total_amount).slice(5);
  // The first is 1.5 percent of 200 by the terms. The other two are the late installments at 5
  // each; the planned invoice is not charged by its terms as well.
  assert.deepEqual(fees, ['3.00', '5.00', '5.00']);

  // Terms name dollars, whatever the invoice is in.
  await query("UPDATE payment_terms SET late_fee_type = 'flat', late_fee_amount = 25");
  await bill(14, 'Net 10', { currency: 'JPY', exchange_rate: 150 });
  await processLateFees();
  // 25 dollars at a rate of 150 are 3750 yen.
  assert.equal((await invoices()).at(-1).total_amount, '3750.00');
});
