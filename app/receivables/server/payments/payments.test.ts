/*
 * Runs the payment routes against a real test server and compares the answers, the state of the
 * invoices and the balances of the ledger. Every test sets up a company of its own through one
 * helper, then bills, pays, corrects and voids, mostly over HTTP. The database is written to
 * directly where a test needs a lock date or a sales rep. The steps within a test build on each
 * other, so a changed amount or order shifts the figures expected further down.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { parseReportTrackingFilters } from '../../../ledger/server/dimensions/report-filters.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { type GatewayPaymentRequest, recordGatewayInvoicePayment } from './gateway-payments.ts';

/**
 * Server and owner are shared by all tests; what keeps the tests apart is the company that each
 * one creates.
 */
const server = await startTestServer();
const owner = await server.register();

/**
 * A new company means payment numbers from PMT-0001 and balances that start at nothing, on which
 * the exact figures below rely.
 */
async function shop() {
  const books = await owner.createCompany();
  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const bank = accounts.find((account) => account.account_name === 'Business Checking')!.id;
  // Bills one item without a quantity, dated before the payments. The extra fields come last, so
  // they can replace the date, the customer or the currency.
  const bill = async (unit_price: number, fields: object = {}) => {
    const invoice = { customer_id: customer.id, invoice_date: '2026-03-05', items: [{ unit_price }], ...fields };
    return (await books.post('/api/invoices', invoice)).body.id as number;
  };
  // Returns the whole answer and not just its body, because many tests look at the status of a
  // refusal. Extra fields again override the defaults, as with the deposit account set to null.
  const pay = (payment_amount: number, applied: [id: number, amount: number][], fields: object = {}) =>
    books.post(`/api/customers/${customer.id}/payments`, {
      payment_date: '2026-03-10',
      payment_amount,
      deposit_to_account_id: bank,
      applications: applied.map(([invoice_id, amount_applied]) => ({ invoice_id, amount_applied })),
      ...fields,
    });
  // Puts paid amount, balance and both statuses into one string, so that a single comparison shows
  // when any of them is out of step: "80.00 20.00 partial partial".
  const state = async (id: number) => {
    const { amount_paid, balance_due, payment_status, status } = (await books.get(`/api/invoices/${id}`)).body;
    return `${amount_paid} ${balance_due} ${payment_status} ${status}`;
  };
  return { books, customerId: customer.id as number, bank, bill, pay, state };
}

test('a check for two invoices is applied later in full, corrected and taken back', async () => {
  const { books, bill, pay, state } = await shop();
  const [first, second] = [await bill(100), await bill(50)];
  const paid = await pay(130, [[first, 100]], { payment_method: 'Check', reference_number: '1042' });
  assert.equal(paid.status, 201);
  assert.equal(paid.body.payment_number, 'PMT-0001');
  // 130 received less 100 applied leaves 30, so the payment counts as partial although the invoice
  // is paid in full.
  assert.deepEqual([paid.body.status, paid.body.unapplied_amount], ['partial', '30.00']);
  assert.equal(await state(first), '100.00 0.00 paid paid');
  // The whole 130 lowers the receivable, the unapplied 30 included: 150 billed less 130 leaves 20.
  assert.deepEqual(await readBalances(books.companyId), {
    'Business Checking': 130,
    'Accounts Receivable': 20,
    'Sales Revenue': 150,
  });

  // Lists and reports find it by its customer, and by who sold what it pays.
  const { transactions } = (await books.get('/api/transactions?search=harbour&limit=1')).body;
  assert.deepEqual([transactions[0].id, transactions[0].entity_name], [paid.body.transaction_id, 'Harbour Hotel']);
  const rep = await query("INSERT INTO sales_reps (company_id, name) VALUES ($1, 'Ann') RETURNING id", [
    books.companyId,
  ]);
  await query('UPDATE invoices SET sales_rep_id = $2 WHERE id = $1', [first, rep.rows[0].id]);
  // The payment itself names no sales rep. It is found through the invoice that it pays, which is
  // why the filter has to return both entries.
  const filter = parseReportTrackingFilters({ query: { sales_rep_ids: String(rep.rows[0].id) }, body: {} });
  const sold = await query(
    `SELECT transaction_type FROM transactions t WHERE true ${filter.sql} ORDER BY id`,
    filter.params,
  );
  assert.deepEqual(
    sold.rows.map((entry) => entry.transaction_type),
    ['Invoice', 'Customer Payment'],
  );

  const path = `/api/payments/${paid.body.id}`;
  const applications = [
    { invoice_id: first, amount_applied: 80 },
    { invoice_id: second, amount_applied: 50 },
  ];
  // 80 and 50 use up the 130. The list sent replaces the old one, so the first invoice goes back
  // from 100 paid to 80.
  const changed = await books.put(path, { applications, updated_at: paid.body.updated_at });
  assert.deepEqual([changed.body.status, changed.body.unapplied_amount], ['applied', '0.00']);
  assert.equal(await state(first), '80.00 20.00 partial partial');
  assert.equal(await state(second), '50.00 0.00 paid paid');
  // The same timestamp again is out of date, because the change before has moved updated_at. The
  // conflict is refused with 409.
  assert.equal((await books.put(path, { applications, updated_at: paid.body.updated_at })).status, 409);
  // As long as the payment stands, neither the invoice it pays nor its journal entry can be
  // deleted on its own.
  assert.equal((await books.delete(`/api/invoices/${first}`)).status, 400);
  assert.equal((await books.delete(`/api/transactions/${paid.body.transaction_id}`)).status, 400);

  // More of the invoice than was paid: its status follows its new total.
  const invoice = (await books.get(`/api/invoices/${second}`)).body;
  // 70 billed with 50 paid leaves 20 open, so a paid invoice becomes partial again.
  await books.put(`/api/invoices/${second}`, { items: [{ ...invoice.items[0], unit_price: 70 }] });
  assert.equal(await state(second), '50.00 20.00 partial partial');
  // One dollar below what was paid is refused, so the invoice stays at 70 for the balances below.
  const less = await books.put(`/api/invoices/${second}`, { items: [{ ...invoice.items[0], unit_price: 49 }] });
  assert.match(less.body.error, /cannot come to less than the 50\.00 that were paid/);

  assert.equal((await books.delete(`/api/customer-payments/${paid.body.id}`)).body.message, 'Payment PMT-0001 deleted');
  // Voiding works once. The second attempt is refused and does not take the money back twice.
  assert.equal((await books.delete(`/api/customer-payments/${paid.body.id}`)).status, 400);
  assert.equal(await state(first), '0.00 100.00 unpaid sent');
  // The bank is back at zero and so is missing here. What is owed is 100 plus the 70 of the raised
  // invoice.
  assert.deepEqual(await readBalances(books.companyId), { 'Accounts Receivable': 170, 'Sales Revenue': 170 });
  // The deletion that was refused above goes through now that no payment holds the invoice.
  assert.equal((await books.delete(`/api/invoices/${first}`)).status, 200);
});

test('nobody pays more than an invoice owes, another customer’s invoice, or in a locked period', async () => {
  const { books, customerId, bank, bill, pay, state } = await shop();
  const invoice = await bill(100);
  const stranger = (await books.post('/api/customers', { customer_name: 'Inn' })).body.id;
  // Both requests run at the same time for the same 100. Which of them wins is open, so the
  // statuses are sorted before they are compared: one is recorded, the other finds nothing left to
  // pay.
  const both = await Promise.all([pay(100, [[invoice, 100]]), pay(100, [[invoice, 100]])]);
  assert.deepEqual(both.map((answer) => answer.status).toSorted(), [201, 400]);
  // The refusals differ in one thing each: more than the invoice owes, more applied than received,
  // a draft, another customer's invoice, an unknown one, no money at all, and no account to
  // deposit to. Each bill made here stays unpaid, which matters for the count at the end.
  assert.equal((await pay(50, [[await bill(40), 50]])).status, 400);
  assert.equal((await pay(30, [[await bill(40), 40]])).status, 400);
  assert.equal((await pay(10, [[await bill(40, { status: 'draft' }), 10]])).status, 400);
  assert.equal((await pay(10, [[await bill(40, { customer_id: stranger }), 10]])).status, 400);
  assert.equal((await pay(10, [[999_999, 10]])).status, 404);
  assert.equal((await pay(0, [])).status, 400);
  assert.equal((await pay(5, [], { deposit_to_account_id: null })).status, 400);

  // The route of one invoice keeps what is left for the customer.
  const [single] = [await bill(40)];
  const body = { amount: 45, payment_date: '2026-03-11', deposit_account_id: bank, notes: 'Paid at the desk' };
  const rest = await books.post(`/api/invoices/${single}/payment`, body);
  // 45 received for an invoice of 40 leaves 5 unapplied. This route calls the memo `notes` and the
  // account `deposit_account_id`.
  assert.deepEqual([rest.body.unapplied_amount, rest.body.memo], ['5.00', 'Paid at the desk']);
  assert.equal((await books.get(`/api/invoices/${single}/payments`)).body[0].amount, '40.00');

  await query("UPDATE companies SET lock_date = '2026-03-31' WHERE id = $1", [books.companyId]);
  // The default payment date, 10 March, is now inside the locked days. The same lock keeps the
  // payment of 11 March from being voided.
  assert.equal((await pay(5, [])).status, 403);
  assert.equal((await books.delete(`/api/customer-payments/${rest.body.id}`)).status, 403);
  // Old money still pays new invoices: no balance of the locked days moves.
  const next = await bill(3, { invoice_date: '2026-04-01' });
  const applications = [
    { invoice_id: single, amount_applied: 40 },
    { invoice_id: next, amount_applied: 3 },
  ];
  // 40 and 3 of the 45 are applied, so 2 remain. Bank and receivable keep their amounts, which is
  // why the lock does not stand in the way.
  assert.equal((await books.put(`/api/payments/${rest.body.id}`, { applications })).body.unapplied_amount, '2.00');
  assert.equal(await state(next), '3.00 0.00 paid paid');
  // The two bills of 40 whose payments were refused. The draft is not counted, and the other
  // customer's bill is not this customer's.
  assert.equal((await books.get(`/api/customers/${customerId}/unpaid-invoices`)).body.length, 2);
});

test('euro invoices fall by the dollars that they were booked at, to the last cent', async () => {
  const { books, customerId, bill, pay } = await shop();
  // The rate is euros per dollar, so amounts are divided by it: 10 euros are booked as 11.11
  // dollars.
  const euro = { currency: 'EUR', exchange_rate: 0.9 };
  const invoice = await bill(10, euro);
  // Of these 20 euros just 10 are applied, and the payment is refused. The next one, applied to
  // its last euro, is accepted.
  assert.equal((await pay(20, [[invoice, 10]], { currency: 'EUR' })).status, 400);
  assert.equal((await pay(5, [[invoice, 5]], { currency: 'EUR' })).status, 201);
  // 11.11 dollars were booked and 5.56 are paid: the other 5 euros are 5.55.
  assert.equal((await pay(20, [[invoice, 5]])).body.unapplied_amount, '14.45');
  // The bank got 5.56 and 20.00. The invoice's 11.11 are used up exactly, so the receivable ends
  // at minus the 14.45 that are still unapplied, with no stray cent.
  assert.deepEqual(await readBalances(books.companyId), {
    'Business Checking': 25.56,
    'Accounts Receivable': -14.45,
    'Sales Revenue': 11.11,
  });

  // 111.11 dollars less twice 37.03, although 66.66 euros are 74.07.
  const other = await bill(100, euro);
  // Paid one after the other, so that each part is rounded by itself: 33.33 / 0.9 gives 37.03 both
  // times.
  for (const part of [33.33, 33.33]) await pay(part, [[other, part]], { currency: 'EUR' });
  // The 14.45 left over from the payment before is not taken off the outstanding amount.
  assert.equal((await books.get(`/api/customers/${customerId}/balance`)).body.outstanding, 37.05);
  await checkReceivables(books.companyId);
});

test('an invoice stays on the receivable account that its payments have lowered', async () => {
  const { books, bill, pay } = await shop();
  const account = { accountName: 'Retainers Due', accountType: 'Accounts Receivable' };
  const { id: ar_account_id } = (await books.post('/api/accounts', account)).body;
  const invoice = await bill(100);
  const { id: payment } = (await pay(100, [[invoice, 100]])).body;
  // A function, because the same change is tried twice: refused while the payment stands, accepted
  // once it is voided.
  const move = () => books.put(`/api/invoices/${invoice}`, { ar_account_id });
  await expectRefusal(move(), 400, /keeps its receivable account/);
  await books.delete(`/api/customer-payments/${payment}`);
  assert.equal((await move()).status, 200);
  // The whole 100 has moved to the new account, and the usual receivable account is left with
  // nothing.
  assert.deepEqual(await readBalances(books.companyId), { 'Retainers Due': 100, 'Sales Revenue': 100 });
});

test('money from a gateway is booked once, on an open day, with its fee', async () => {
  const { books, bank, bill, state } = await shop();
  const invoice = await bill(100);
  // The payment date in the request lies within the locked days, so the booking has to find
  // another day.
  await query("UPDATE companies SET lock_date = '2026-03-31' WHERE id = $1", [books.companyId]);
  const request: GatewayPaymentRequest = {
    companyId: books.companyId,
    invoiceId: invoice,
    amount: 120,
    paymentDate: '2026-03-20',
    depositAccountId: bank,
    fee: 3.78,
    feeAccountId: null,
    gatewayProvider: 'stripe',
    gatewayTransactionId: 'cs_1',
    method: 'Credit Card',
    reference: 'pi_1',
    memo: 'Paid online',
    userId: null,
  };
  // Every call opens a transaction of its own, as repeated notices from a gateway would.
  const book = () => journalTransaction((client) => recordGatewayInvoicePayment(client, request));
  // Three bookings at once with the same gateway id. Sorting false before true puts the one that
  // really booked first, whichever it was.
  const results = (await Promise.all([book(), book(), book()])).toSorted(
    (a, b) => Number(a.alreadyRecorded) - Number(b.alreadyRecorded),
  );
  const { applied, overpaid, postedDate, paymentId } = results[0]!;
  // 100 settle the invoice and 20 are left over. The entry moves from 20 March to 1 April, the
  // first day after the lock.
  assert.deepEqual([applied, overpaid, postedDate], [100, 20, '2026-04-01']);
  // The two repeats are told that the payment is known and get the id of the first, so a caller
  // can go on with either answer.
  assert.deepEqual(
    results.map((result) => [result.alreadyRecorded, result.paymentId]),
    [false, true, true].map((known) => [known, paymentId]),
  );
  assert.equal(await state(invoice), '100.00 0.00 paid paid');
  // 120 less the fee of 3.78 reaches the bank. The receivable falls by the full 120 against 100
  // billed. No fee account was named in the request, and the fee lands in Merchant Fees.
  assert.deepEqual(await readBalances(books.companyId), {
    'Business Checking': 116.22,
    'Accounts Receivable': -20,
    'Sales Revenue': 100,
    'Merchant Fees': 3.78,
  });
  // The id shown with the invoice is the request's `reference`, not its gatewayTransactionId.
  const [listed] = (await books.get(`/api/invoices/${invoice}/payments`)).body;
  assert.deepEqual([listed.gateway_payment_id, listed.gateway_provider], ['pi_1', 'stripe']);
  // Money that a gateway has moved cannot be voided here, nor can its amount be changed; the memo
  // stays open to correction.
  assert.equal((await books.delete(`/api/customer-payments/${paymentId}`)).status, 400);
  assert.equal((await books.put(`/api/payments/${paymentId}`, { payment_amount: 90 })).status, 400);
  assert.equal((await books.put(`/api/payments/${paymentId}`, { memo: 'Web shop' })).body.memo, 'Web shop');
});
