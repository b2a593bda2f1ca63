/*
 * Checks payment plans and payment terms, mostly by HTTP calls to a started test server, with
 * `dueDates` called directly. The tests share one company but make their own customers and
 * invoices, so their plans do not mix. What an invoice has got is written straight into the
 * database, which lets a test set the paid amount without recording a payment.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { dueDates } from './payment-plans.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();

// One month after January 31 would be February 31, which becomes March 3. The next date is counted
// from there, so it is April 3 and does not go back to the end of the month. A frequency the code
// does not know, such as `yearly` here, repeats the first day.
test('installments fall due by the calendar; short months hand their days on', () => {
  for (const [frequency, start, expected] of [
    ['monthly', '2026-01-31', ['2026-01-31', '2026-03-03', '2026-04-03']],
    ['quarterly', '2026-11-30', ['2026-11-30', '2027-03-02', '2027-06-02']],
    ['biweekly', '2026-03-01', ['2026-03-01', '2026-03-15', '2026-03-29']],
    ['yearly', '2026-03-01', ['2026-03-01', '2026-03-01', '2026-03-01']],
  ] as const)
    assert.deepEqual(dueDates(start, 3, frequency), expected, frequency);
});

test('a plan covers what is open, and is done when its installments are paid', async () => {
  const customer = (await books.post('/api/customers', { customer_name: 'Hotel' })).body.id;
  const invoice = { customer_id: customer, invoice_date: '2026-01-05', items: [{ unit_price: 100 }] };
  const { id } = (await books.post('/api/invoices', invoice)).body;
  // Leaves 60 of the 100 open, which is what the plan is expected to cover.
  await query('UPDATE invoices SET amount_paid = 40 WHERE id = $1', [id]);
  const wanted = { number_of_installments: 2, installment_amount: 30, frequency: 'monthly', start_date: '2026-02-01' };
  const path = `/api/invoices/${id}/payment-plans`;
  // The count is checked before the invoice is looked up, and before dates are worked out for it.
  await expectRefusal(books.post(path, { ...wanted, number_of_installments: 1_000_000 }), 400, /at most 1000/);
  // Another company of the same owner must not reach the invoice, so it gets the answer for an
  // unknown one.
  const stranger = await owner.createCompany();
  await expectRefusal(stranger.post(path, wanted), 404, 'Invoice not found');
  const { plan } = (await books.post(path, wanted)).body;
  assert.deepEqual([plan.total_amount, plan.next_due_date], ['60.00', '2026-02-01']);

  const read = async () => (await books.get(`/api/payment-plans/${plan.id}`)).body;
  const { installments } = await read();
  // Picks the installment by its place in the list read above. A call without `request_key` leaves
  // the key out of the JSON body.
  const pay = (index: number, amount_paid: number, request_key?: string) =>
    books.post(`/api/payment-plans/${plan.id}/installments/${installments[index].id}/pay`, {
      payment_id: null,
      amount_paid,
      paid_date: '2026-02-03',
      request_key,
    });
  // One cent more than the 30.00 left, so 3001 is compared with 3000.
  await expectRefusal(pay(0, 30.01), 400, /\$30\.00 of this installment/);
  // The same key sent twice stands for a repeat after a lost answer: both calls succeed, but 10 is
  // counted once. Had it counted twice, the 20 that follows would exceed the 10 left, and the due
  // date would stay on February 1.
  for (const _ of [1, 2]) assert.equal((await pay(0, 10, 'answer lost')).status, 200);
  await pay(0, 20);
  assert.equal((await read()).plan.next_due_date, '2026-03-01');
  await pay(1, 30);
  // With nothing open there is no next date, so it is null and not the last due date.
  assert.deepEqual([(await read()).plan.status, (await read()).plan.next_due_date], ['completed', null]);
});

test('what the invoice gets pays the first installments, until it is taken back', async () => {
  const customer_id = (await books.post('/api/customers', { customer_name: 'Inn' })).body.id;
  const { id } = (
    await books.post('/api/invoices', { customer_id, invoice_date: '2026-01-05', items: [{ unit_price: 90 }] })
  ).body;
  const wanted = { number_of_installments: 3, installment_amount: 30, frequency: 'monthly', start_date: '2026-02-01' };
  const { plan } = (await books.post(`/api/invoices/${id}/payment-plans`, wanted)).body;
  // Replaces the invoice's paid amount and reads the plan afresh. No installment is paid by hand
  // in this test, so the states it returns follow from the invoice alone.
  const state = async (paid: number) => {
    await query('UPDATE invoices SET amount_paid = $2 WHERE id = $1', [id, paid]);
    const { plan: read, installments } = (await books.get(`/api/payment-plans/${plan.id}`)).body;
    const paidParts = installments.map((each: any) => `${each.status} ${Number(each.amount_paid)}`);
    return [read.status, read.next_due_date, ...paidParts];
  };
  // The 45 fills the first installment with 30 and leaves 15 for the second, which is therefore
  // the next one due.
  assert.deepEqual(await state(45), ['active', '2026-03-01', 'paid 30', 'partial 15', 'pending 0']);
  assert.deepEqual(await state(90), ['completed', null, 'paid 30', 'paid 30', 'paid 30']);
  // Going back to 0 reopens the installments, which shows that the states of the earlier readings
  // were not stored.
  assert.deepEqual(await state(0), ['active', '2026-02-01', 'pending 0', 'pending 0', 'pending 0']);
});

// Three times 33.33 is one cent short of 100, so the last is 33.34. Three times 66.67 is one cent
// over 200, so the last is 66.66.
test('installments add up to what is owed, to the cent', async () => {
  const customer_id = (await books.post('/api/customers', { customer_name: 'Café' })).body.id;
  for (const [unit_price, installment_amount, last] of [
    [100, 33.33, '33.34'],
    [200, 66.67, '66.66'],
  ]) {
    const invoice = { customer_id, invoice_date: '2026-01-05', items: [{ unit_price }] };
    const { id } = (await books.post('/api/invoices', invoice)).body;
    const wanted = { number_of_installments: 3, installment_amount, frequency: 'monthly', start_date: '2026-02-01' };
    const { plan } = (await books.post(`/api/invoices/${id}/payment-plans`, wanted)).body;
    const { installments } = (await books.get(`/api/payment-plans/${plan.id}`)).body;
    assert.equal(installments[2].amount_due, last);
  }
});

// Net 60 is made first but listed last, as it is no default. The two defaults are ordered by name.
// The list is compared whole, so another test that adds terms to the shared company would break
// this one.
test('usual terms come first, by name', async () => {
  for (const [term_name, is_default] of [
    ['Net 60', false],
    ['Net 30', true],
    ['2/10', true],
  ])
    assert.equal((await books.post('/api/payment-terms', { term_name, is_default, net_days: 30 })).status, 201);
  const names = (await books.get('/api/payment-terms')).body.map((term: { term_name: string }) => term.term_name);
  assert.deepEqual(names, ['2/10', 'Net 30', 'Net 60']);
});
