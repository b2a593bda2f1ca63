/*
 * Runs refunds end to end against a test server and simulated gateways: card refunds, refunds
 * whose gateway answer is lost, and checks written to customers. The server, its owner and the
 * gateways are shared by the tests, while `shop` gives each its own company. `gateways.fate` is
 * shared state, so a test that sets it has to set it back. Amounts are checked on the invoice, on
 * the payment and in the ledger balances.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { settleOpenRefunds } from './gateway-refunds.ts';

const gateways = await startGateways();
const server = await startTestServer();
const owner = await server.register();

/**
 * Sets up a company with gateways and one customer. `sell` can be called repeatedly for further
 * paid invoices of that customer; the `refund` and `state` it returns belong to its own invoice.
 */
async function shop() {
  const books = await owner.createCompany();
  const ids = await addGateways(books);
  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body.id as number;
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const account = (name: string) => accounts.find((each) => each.account_name === name)!.id;
  /** An invoice of 100, paid by card. */
  const sell = async () => {
    const invoice = { customer_id: customer, invoice_date: '2026-03-05', items: [{ unit_price: 100 }] };
    const { id } = (await books.post('/api/invoices', invoice)).body;
    const paid = await books.post(`/api/customers/${customer}/payments`, {
      payment_date: '2026-03-10',
      payment_amount: 100,
      deposit_to_account_id: account('Undeposited Funds'),
      applications: [{ invoice_id: id, amount_applied: 100 }],
      process_gateway: true,
      gateway_id: ids.stripe,
      payment_method_id: 'pm_good',
    });
    assert.equal(paid.status, 201, JSON.stringify(paid.body));
    const [payment] = (await books.get(`/api/invoices/${id}/payments`)).body;
    // `fields` come last, so a test can replace the payment id or the reason, or add a
    // `request_key`.
    const refund = (amount: number, fields: object = {}) =>
      books.post(`/api/invoices/${id}/refund`, {
        amount,
        reason: 'customer_request',
        gatewayPaymentId: payment.gateway_payment_id,
        gatewayProvider: payment.gateway_provider,
        ...fields,
      });
    // Puts paid, owed and status into one string: a refund of 60 out of 100 reads '40.00 60.00
    // partial'.
    const state = async () => {
      const { amount_paid, balance_due, status } = (await books.get(`/api/invoices/${id}`)).body;
      return `${amount_paid} ${balance_due} ${status}`;
    };
    return { id, payment, refund, state };
  };
  return { books, customer, account, sell };
}

test('a card gets back what it paid, never more, and the invoice is owed again', async () => {
  const { books, account, sell } = await shop();
  const { id, payment, refund, state } = await sell();
  const other = await sell();
  // One cent more than the payment of 100.00.
  await expectRefusal(refund(100.01), 400, /^100\.00 of this payment are left/);
  // The other payment is a real one of the same customer, but it paid another invoice.
  await expectRefusal(refund(10, { gatewayPaymentId: other.payment.gateway_payment_id }), 400, /does not belong/);
  await expectRefusal(refund(10, { reason: 'whim' }), 400, /reason/);
  // Two refunds of 60 at once would make 120 out of 100, so one has to lose. Either may come
  // first, which is why the statuses are sorted before comparing.
  const both = await Promise.all([refund(60), refund(60)]);
  assert.deepEqual(both.map((answer) => answer.status).toSorted(), [200, 400]);
  assert.equal(await state(), '40.00 60.00 partial');
  const readPayment = async () => (await books.get(`/api/payments/${payment.payment_id}`)).body;
  assert.equal((await readPayment()).gateway_status, 'partially_refunded');

  // The money waited for the bank: what is left of it gets there.
  const waiting = (await books.get('/api/payments/undeposited')).body;
  // 100.00 paid, less the fee of 3.20 and the 60.00 sent back, leaves 36.80 to be deposited.
  assert.equal(waiting.find((each: any) => each.id === payment.payment_id).payment_amount, '36.80');
  const deposit = {
    deposit_date: '2026-03-12',
    bank_account_id: account('Business Checking'),
    payment_ids: [payment.payment_id],
  };
  assert.equal((await books.post('/api/bank-deposits', deposit)).status, 201);

  // 60 and 40 use up the payment, so the invoice is wholly owed again. The payment has been
  // deposited by now, so this refund comes out of the bank account and no longer out of
  // Undeposited Funds.
  assert.equal((await refund(40)).body.payment_status, 'unpaid');
  assert.equal(await state(), '0.00 100.00 sent');
  assert.equal((await readPayment()).gateway_status, 'refunded');
  // Checking got 36.80 and gave back 40.00, which makes -3.20. Undeposited Funds still holds the
  // other sale, 100 less its fee of 3.20, and the two fees add up to 6.40. Receivables are the 100
  // owed again; the refunds leave the revenue of both sales as it was.
  assert.deepEqual(await readBalances(books.companyId), {
    'Business Checking': -3.2,
    'Undeposited Funds': 96.8,
    'Accounts Receivable': 100,
    'Merchant Fees': 6.4,
    'Sales Revenue': 200,
  });
  const [last] = (await books.get(`/api/invoices/${id}/refunds`)).body;
  assert.deepEqual(
    [last.refund_amount, last.gateway_status, last.refunded_by_username === null],
    ['40.00', 'succeeded', false],
  );
  assert.equal((await books.get(`/api/refunds/${last.id}`)).body.invoice_number, 'INV-0001');
  const { entries } = (await books.get(`/api/customers/${(await readPayment()).customer_id}/history?tab=payments`))
    .body;
  assert.equal(entries.filter((entry: any) => entry.type === 'refund').length, 2);
});

test('a refund whose answer got lost is made once; a refused one changes nothing', async () => {
  const { books, sell } = await shop();
  const { payment, refund, state } = await sell();
  const request_key = 'key-of-the-refund';
  // Only the request that makes a refund loses its answer; other calls get through, so the refund
  // can be looked up later.
  gateways.fate = ({ path, method }) => (path === '/v1/refunds' && method === 'POST' ? 'lost' : undefined);
  await expectRefusal(refund(30, { request_key }), 502, /paid once only/);
  // As long as the outcome is unknown, the invoice still counts as paid.
  assert.equal(await state(), '100.00 0.00 paid');
  // The undecided 30 is already held back from the payment: 100 less 30 leaves 70, so 71 is
  // refused.
  await expectRefusal(refund(71), 400, /^70\.00 .* left/);
  await expectRefusal(books.put(`/api/payments/${payment.payment_id}`, { applications: [] }), 400, /stays with/);
  gateways.fate = () => undefined;
  // Ages the refund in the database instead of waiting five minutes for it.
  await query("UPDATE payment_refunds SET refunded_at = refunded_at - interval '5 minutes'");
  await settleOpenRefunds();
  // The second run has to find nothing left to do: the invoice drops by 30 once, to 70.00, and not
  // by 60.
  await settleOpenRefunds();
  assert.equal(await state(), '70.00 30.00 partial');
  // Three requests with one key, sent together, all answer with the same refund id, and the
  // invoice drops by a single 5, from 70.00 to 65.00.
  const clicked = await Promise.all([1, 2, 3].map(() => refund(5, { request_key: 'a-double-click' })));
  assert.deepEqual(
    clicked.map((answer) => [answer.status, answer.body.refund_id]),
    clicked.map(() => [200, clicked[0]!.body.refund_id]),
  );
  assert.equal(await state(), '65.00 35.00 partial');
  // The key of the lost request now answers with the settled refund, and no second 30 is sent.
  const again = await refund(30, { request_key });
  assert.deepEqual([again.status, again.body.status], [200, 'succeeded']);
  // Refunds that exist at the gateway are compared with the distinct gateway ids in the table.
  // Both sides span the companies of all tests run so far, so nothing is filtered by company.
  const made = [...gateways.things.keys()].filter((id) => id.startsWith('re_'));
  await books.get('/api/refunds');
  assert.equal(
    made.length,
    new Set((await query('SELECT gateway_refund_id AS id FROM payment_refunds')).rows.map((row) => row.id)).size,
  );

  // Here the gateway fails on the payment itself, and the 10 asked for must not show on the
  // invoice.
  gateways.fate = ({ path }) => (path.startsWith('/v1/payment_intents') ? 'down' : undefined);
  await refund(10, { request_key: 'one-that-is-down' });
  gateways.fate = () => undefined;
  assert.equal(await state(), '65.00 35.00 partial');
});

// The credit memo of 50 is drawn down by refunds of 30 and 20. Deleting the second opens 20 of it
// again.
test('a check to a customer uses up what they have to their credit, and gives it back when deleted', async () => {
  const { books, customer, account } = await shop();
  const pay = (refund_amount: number, fields: object = {}) =>
    books.post(`/api/customers/${customer}/refunds`, {
      refund_date: '2026-03-20',
      refund_amount,
      refund_method: 'Check',
      refund_from_account_id: account('Business Checking'),
      ...fields,
    });
  await expectRefusal(pay(20), 400, /write a credit memo first/);
  const credit = { credit_amount: 50, credit_date: '2026-03-15', reason: 'Returned chair' };
  assert.equal((await books.post(`/api/customers/${customer}/credits`, credit)).status, 201);
  const [{ id: credit_id }] = (await books.get(`/api/customers/${customer}/credits`)).body;
  const paid = await pay(30, { credit_id, request_key: 'the-first-refund' });
  assert.equal(paid.body.refund.refund_number, 'REF-0001');
  // The same key gives back the first refund, so the credit is charged 30 once and 20 is left.
  assert.equal((await pay(30, { credit_id, request_key: 'the-first-refund' })).body.id, paid.body.id);
  // One cent more than the 20.00 left of the credit.
  await expectRefusal(pay(20.01, { credit_id }), 400, /Less than \$20\.01 was left/);
  // The day before the credit memo of Mar 15: on that date the customer had no credit to pay out.
  await expectRefusal(pay(20, { refund_date: '2026-03-14' }), 400, /by Mar 14, 2026/);
  // Names no credit, yet the list below shows it booked against the one that was open.
  assert.equal((await pay(20)).status, 201);
  const [listed] = (await books.get('/api/refunds')).body;
  assert.deepEqual(
    [listed.refund_number, listed.refund_account_name, listed.credit_id],
    ['REF-0002', 'Business Checking', credit_id],
  );
  const nextCheck = async () =>
    (await books.get(`/api/checks/next-number?bankAccountId=${account('Business Checking')}`)).body.nextNumber;
  assert.equal(await nextCheck(), '1001', 'A refund without a check takes no number');
  // Receivables are missing because they came to zero: the credit memo took off 50 and the refunds
  // of 30 and 20 put it back.
  const balances = { 'Business Checking': -50, 'Sales Returns & Allowances': -50 };
  assert.deepEqual(await readBalances(books.companyId), balances);
  assert.equal((await books.delete(`/api/customer-refunds/${listed.id}`)).status, 200);
  assert.equal((await books.get(`/api/customers/${customer}/credits`)).body[0].remaining_balance, '20.00');
  // With the refund of 20 gone, the customer has 20 to their credit again, which shows as a
  // negative receivable.
  assert.equal((await readBalances(books.companyId))['Accounts Receivable'], -20);
  assert.equal((await pay(5, { check_number: '1001' })).status, 201);
  assert.equal(await nextCheck(), '1002');

  const payment = {
    payment_date: '2026-03-16',
    payment_amount: 90,
    deposit_to_account_id: account('Business Checking'),
  };
  const { id: payment_id } = (await books.post(`/api/customers/${customer}/payments`, payment)).body;
  // The payment of 90 was applied to no invoice, so 40 of it can be paid back. From then on the
  // payment cannot move to another customer, since this one has had money out of it.
  assert.equal((await pay(40, { payment_id })).status, 201);
  const { id: customer_id } = (await books.post('/api/customers', { customer_name: 'Inn' })).body;
  await expectRefusal(books.put(`/api/payments/${payment_id}`, { customer_id }), 400, /so it stays theirs/);
});
