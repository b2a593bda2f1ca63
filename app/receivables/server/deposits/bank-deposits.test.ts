/*
 * Drives bank deposits through the API of one company and checks the ledger after the steps that
 * move money. Payments and cash sales are received into Undeposited Funds, grouped into deposits,
 * changed, refunded and released again. The tests share the company, the customer and the money
 * left waiting by earlier tests, so they depend on their order. The last one covers the customer's
 * saved bank accounts, which stand apart from deposits.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
/**
 * Looks in the list fetched once above, so the names are those from before the rename below.
 */
const account = (name: string) => accounts.find((each) => each.account_name === name)!.id;
const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body.id;
// With the account renamed, the waiting lists can only work if the server recognises it by
// something other than its name. `readBalances` reports it as 'Cash drawer' from here on.
await query("UPDATE accounts SET account_name = 'Cash drawer' WHERE id = $1", [account('Undeposited Funds')]);

/**
 * Goes into Undeposited Funds unless told otherwise, and returns the id of the new payment.
 */
async function receive(payment_amount: number, deposit_to_account_id = account('Undeposited Funds')): Promise<number> {
  const payment = { payment_date: '2026-03-10', payment_amount, deposit_to_account_id };
  return (await books.post(`/api/customers/${customer}/payments`, payment)).body.id;
}
const waiting = async () =>
  (await books.get('/api/payments/undeposited')).body.map((payment: { id: number }) => payment.id);
const deposit = (payment_ids: number[]) => ({
  deposit_date: '2026-03-12',
  bank_account_id: account('Business Checking'),
  payment_ids,
});

test('payments reach the bank as one amount, each in one deposit only', async () => {
  // The awaits run one after another, so the ids ascend. All three share a date, which leaves the
  // id to decide their order in the list.
  const [first, second, third] = [await receive(100), await receive(50), await receive(25.5)] as const;
  // Paid straight into a bank account, so it must not appear among the waiting payments.
  await receive(7, account('Business Savings'));
  assert.deepEqual(await waiting(), [first, second, third]);
  // Both requests want the second payment at the same time. Either may win, but the other has to
  // be refused, or the 50 would reach the bank twice.
  const answers = await Promise.all([
    books.post('/api/bank-deposits', deposit([first, second, third])),
    books.post('/api/bank-deposits', deposit([second])),
  ]);
  assert.deepEqual(answers.map((answer) => answer.status).toSorted(), [201, 400]);
  const made = answers.find((answer) => answer.status === 201)!.body.deposit;
  const path = `/api/bank-deposits/${made.id}`;
  // If the smaller deposit won the race, it holds the second payment alone; this brings it to all
  // three, so the rest of the test starts from the same state either way.
  await books.put(path, deposit([first, second, third]));
  assert.deepEqual(await waiting(), []);
  // The bank gets 100 + 50 + 25.5 = 175.5, and receivables fall by that plus the 7 paid into
  // savings. The drawer is back at zero and does not appear.
  assert.deepEqual(await readBalances(books.companyId), {
    'Business Checking': 175.5,
    'Business Savings': 7,
    'Accounts Receivable': -182.5,
  });

  // Leaving out the 50 turns 175.50 into 125.50 under the same deposit number, and the payment
  // left out waits again.
  const changed = await books.put(path, deposit([first, third]));
  assert.deepEqual([changed.body.deposit_number, changed.body.total_amount], ['DEP-0001', '125.50']);
  assert.deepEqual(await waiting(), [second]);
  await expectRefusal(books.delete(`/api/customer-payments/${first}`), 400, /part of a bank deposit/);
  await expectRefusal(books.put(path, deposit([])), 400, /at least one payment/);
  await expectRefusal(books.put(path, deposit([first, 999_999])), 404, 'Payment not found');
  const found = (await books.get(`/api/bank-deposits/by-transaction/${made.transaction_id}`)).body;
  assert.deepEqual([found.id, found.items.length, found.items[0].customer_name], [made.id, 2, 'Harbour Hotel']);
  // An invoice with the same number as the deposit: looking up its entry must not lead to the
  // deposit.
  const invoice = { customer_id: customer, invoice_date: '2026-03-01', items: [{ unit_price: 5 }] };
  const { body } = await books.post('/api/invoices', { ...invoice, invoice_number: 'DEP-0001' });
  const { transaction_id } = (await books.get(`/api/invoices/${body.id}`)).body;
  const other = books.get(`/api/bank-deposits/by-transaction/${transaction_id}`);
  await expectRefusal(other, 404, 'Deposit details not found');

  assert.equal((await books.delete(path)).status, 200);
  assert.deepEqual(await waiting(), [first, second, third]);
  // The 125.50 of the deleted deposit joins the 50 released before.
  assert.equal((await readBalances(books.companyId))['Cash drawer'], 175.5);
});

test('a cash sale goes to the bank with the payments, and stays as long as it lies there', async () => {
  const sale = {
    receipt_date: '2026-04-01',
    deposit_account_id: account('Undeposited Funds'),
    items: [{ unit_price: 12.5 }],
  };
  const receipt = (await books.post('/api/sales-receipts', sale)).body;
  const path = `/api/sales-receipts/${receipt.id}`;
  const payment = await receive(40);
  const waitingSales = async () => (await books.get('/api/sales-receipts/undeposited')).body;
  // A waiting sale uses the field names of a payment, with the receipt number as `payment_number`.
  const [{ payment_number, payment_amount }] = await waitingSales();
  assert.deepEqual([payment_number, payment_amount], [receipt.receipt_number, '12.50']);
  const both = { ...deposit([payment]), receipt_ids: [receipt.id] };
  const answers = await Promise.all([books.post('/api/bank-deposits', both), books.post('/api/bank-deposits', both)]);
  assert.deepEqual(answers.map((answer) => answer.status).toSorted(), [201, 400]);
  const made = answers.find((answer) => answer.status === 201)!.body.deposit;
  const depositPath = `/api/bank-deposits/${made.id}`;
  const { total_amount, items, receipts } = (await books.get(depositPath)).body;
  assert.deepEqual([total_amount, items.length, receipts[0].id], ['52.50', 1, receipt.id]);
  assert.deepEqual(await waitingSales(), []);

  await expectRefusal(books.delete(path), 400, /part of a bank deposit/);
  const stranger = await owner.createCompany();
  // Neither the bank account nor the receipt belongs to the second company.
  await expectRefusal(stranger.post('/api/bank-deposits', { ...both, payment_ids: [] }), 404, /not found/);

  // The body names no `receipt_ids`, so the sale leaves the deposit. Only then can it be deleted,
  // which was refused above.
  assert.equal((await books.put(depositPath, deposit([payment]))).status, 200);
  assert.equal((await waitingSales()).length, 1);
  assert.equal((await books.delete(path)).status, 200);
  assert.equal((await books.delete(depositPath)).status, 200);
  await checkReceivables(books.companyId);
});

test('cash that is paid back out of the drawer does not wait for the bank any more', async () => {
  const drawer = account('Undeposited Funds');
  // Checks on each call that the waiting payments add up to the ledger balance of the drawer. It
  // sums payments alone, so it holds only while no cash sale is waiting.
  const inDrawer = async () => {
    const { body } = await books.get('/api/payments/undeposited');
    const sum = body.reduce((total: number, { payment_amount }: any) => total + Number(payment_amount), 0);
    assert.equal(sum, (await readBalances(books.companyId))['Cash drawer'] ?? 0);
    return sum;
  };
  // 215.5 at this point: 100 + 50 + 25.5 from the first test and 40 from the second.
  const before = await inDrawer();
  const payment_id = await receive(80);
  const refund = { refund_date: '2026-03-11', refund_from_account_id: drawer, payment_id };
  const payBack = (refund_amount: number) =>
    books.post(`/api/customers/${customer}/refunds`, { ...refund, refund_amount });
  const { body: first } = await payBack(30);
  assert.equal(await inDrawer(), before + 50);
  // Raising the payment to 90 keeps the refund of 30, so 60 wait.
  assert.equal((await books.put(`/api/payments/${payment_id}`, { payment_amount: 90 })).status, 200);
  assert.equal(await inDrawer(), before + 60);
  await books.put(`/api/payments/${payment_id}`, { payment_amount: 80 });
  const { body: made } = await books.post('/api/bank-deposits', deposit([payment_id]));
  // The deposit took 50, the payment less its refund. Undoing the refund now would put 30 back
  // into a payment that has already gone to the bank.
  await expectRefusal(books.delete(`/api/customer-refunds/${first.id}`), 409, /taken to the bank/);
  await books.delete(`/api/bank-deposits/${made.deposit.id}`);
  // 30 + 50 uses up the whole 80, so nothing of this payment waits.
  assert.equal((await payBack(50)).status, 201);
  assert.equal(await inDrawer(), before);
  assert.equal((await books.delete(`/api/customer-refunds/${first.id}`)).status, 200);
  assert.equal(await inDrawer(), before + 30);
});

test('saved bank accounts put the usual one first, and belong to their customer', async () => {
  const other = (await books.post('/api/customers', { customer_name: 'Inn' })).body.id;
  // Written directly to the table to control the dates: the default account is the oldest, so it
  // can come first only because of its flag.
  await query(
    `INSERT INTO customer_bank_accounts (company_id, customer_id, last_4, is_default, created_at)
     VALUES ($1, $2, '1111', TRUE, '2020-01-01'), ($1, $2, '2222', FALSE, '2021-01-01'), ($1, $2, '3333', FALSE, '2022-01-01')`,
    [books.companyId, customer],
  );
  const path = `/api/customers/${customer}/bank-accounts`;
  const { body } = await books.get(path);
  assert.deepEqual(
    body.map((each: { last_4: string }) => each.last_4),
    ['1111', '3333', '2222'],
  );
  // The account exists, but under another customer of the same company; the same id works with the
  // right customer below.
  await expectRefusal(
    books.delete(`/api/customers/${other}/bank-accounts/${body[0].id}`),
    404,
    'Bank account not found',
  );
  assert.equal((await books.delete(`${path}/${body[0].id}`)).body.success, true);
});
