/*
 * Drives payments, vendor credits and refunds through the HTTP routes of a test server and
 * compares bills, ledger balances, payables and stock with figures worked out by hand. One server
 * and one user serve all the tests; each test takes a company of its own from office, so their
 * books don't mix. Within a test the steps build on each other: amounts asserted late depend on
 * every payment before them, so a step can't be moved or dropped without working out the rest
 * again.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { readPayables } from '../../../../tools/testing/payables.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Sets up a new company with a bank account, an expense account and a vendor, and returns helpers
 * tied to them. The helpers that create things don't check the status, so a refused request shows
 * up only later, as an undefined id.
 */
async function office() {
  const books = await owner.createCompany();
  const account = async (accountName: string, accountType: string) =>
    (await books.post('/api/accounts', { accountName, accountType })).body.id as number;
  const [bank, supplies] = [await account('Operating', 'Bank'), await account('Printing Supplies', 'Expense')];
  const vendor = async (vendor_name: string) => (await books.post('/api/vendors', { vendor_name })).body.id as number;
  const vendorId = await vendor('Northern Paper');
  // One line for the whole amount, debited to the supplies account. The fields are spread last, so
  // a test can replace the date, the currency or the items themselves.
  const bill = async (amount: number, fields: object = {}) => {
    const items = [{ description: 'Paper', unit_price: amount, account_id: supplies }];
    const { body } = await books.post('/api/bills', { vendor_id: vendorId, bill_date: '2026-03-05', items, ...fields });
    return body.id as number;
  };
  const header = {
    payment_date: '2026-03-20',
    payment_account_id: bank,
    payment_method: 'Check',
    reference_number: '1043',
  };
  // The fields override the header and the vendor. If they hold no amount, the payment is as large
  // as its allocations and nothing is left over.
  const pay = (fields: object) => books.post('/api/bill-payments/batch', { vendor_id: vendorId, ...header, ...fields });
  // amount_paid arrives as text such as '0.00', so it is made a number before it is compared.
  const state = async (id: number) => {
    const { amount_paid, status } = (await books.get(`/api/bills/${id}`)).body;
    return [Number(amount_paid), status];
  };
  const unapplied = async () => (await books.get(`/api/vendors/${vendorId}/unapplied-payments`)).body;
  const balances = async () => {
    await readPayables(books.companyId);
    return readBalances(books.companyId);
  };
  // The vendor's balance counts unapplied money as paid, so it can be 0 while a bill is still
  // partly open.
  const owed = async () => (await books.get('/api/vendors')).body.find((each: any) => each.id === vendorId).balance;
  return { books, account, bank, supplies, vendor, vendorId, bill, header, pay, state, unapplied, balances, owed };
}

test('one check pays several bills; what is left waits, and pays the next bill', async () => {
  const { books, bill, pay, state, unapplied, balances, owed, vendor } = await office();
  const [first, second] = [await bill(100), await bill(50)];
  const allocations = [
    { bill_id: first, amount: 100 },
    { bill_id: second, amount: 30 },
  ];
  // The allocations add up to 130, so 120 can't cover them, and neither a negative amount nor text
  // with a thousands separator is accepted.
  for (const amount of [120, -130, '1,300']) assert.equal((await pay({ amount, allocations })).status, 400);
  // One cent more than the bill of 50 has open.
  assert.equal((await pay({ allocations: [{ bill_id: second, amount: 50.01 }] })).status, 400);
  // The bills belong to another vendor than the one being paid.
  assert.equal((await pay({ vendor_id: await vendor('Other'), allocations })).status, 400);
  const key = { request_key: 'one-check-of-today' };
  // Both requests run at the same time with one key. They must answer with the same entry, and
  // with the same 20 left over: 150 less the allocated 130.
  const answers = await Promise.all([1, 2].map(() => pay({ amount: 150, allocations, ...key })));
  const entry = answers[0]!.body.transaction_id;
  assert.deepEqual(
    answers.map(({ status, body }) => [status, body.transaction_id, body.unapplied_amount]),
    [201, 201].map((status) => [status, entry, 20]),
  );
  assert.deepEqual(
    [await state(first), await state(second)],
    [
      [100, 'paid'],
      [30, 'partial'],
    ],
  );
  // The entry takes the full 150 off Accounts Payable, the unapplied 20 included. That account
  // ends at zero, and accounts at zero don't appear here.
  assert.deepEqual(await balances(), { Operating: -150, 'Printing Supplies': 150 });
  // The second bill has 20 open and 20 wait unapplied, which cancel out.
  assert.equal(await owed(), 0);
  assert.deepEqual(
    (await unapplied()).map((each: any) => [each.transaction_id, each.reference_number, each.unapplied]),
    [[entry, '1043', 20]],
  );
  // An entry that pays bills can't be voided as a plain transaction, since the bills would go on
  // counting it as paid.
  const refused = (await books.post(`/api/transactions/${entry}/void`, {})).body;
  assert.match(refused.error, /belongs to bill payment 1043/);

  const third = await bill(15);
  const apply = (bill_id: number, amount: number) =>
    books.post(`/api/bills/${bill_id}/apply-unapplied-payment`, { transaction_id: entry, amount });
  // The second bill has 20 open and the entry has 20 left, so 20.01 is a cent too much for both.
  assert.equal((await apply(second, 20.01)).status, 400);
  // This uses 15 of the 20 that wait; the next line uses the remaining 5.
  assert.deepEqual((await apply(third, 15)).body.bill.status, 'paid');
  assert.equal((await apply(second, 5)).status, 200);
  // Three rows, not four: the 5 was added to the 30 that this entry already paid on the second
  // bill.
  assert.equal((await books.get(`/api/bill-payments?transaction_id=${entry}`)).body.length, 3);
  // Bills of 165 less the one payment of 150 leave 15 owed.
  assert.deepEqual([await state(second), await unapplied(), await owed()], [[35, 'partial'], [], 15]);
});

test('a payment moves to the right bill without its check; whoever corrects it keeps what else it holds', async () => {
  const { books, bill, pay, state, unapplied, balances, header } = await office();
  const [first, second] = [await bill(100), await bill(60)];
  // 100 go to the first bill and 10 stay unapplied on the entry.
  const entry = (await pay({ amount: 110, allocations: [{ bill_id: first, amount: 100 }] })).body.transaction_id;
  const payments = async () => (await books.get(`/api/bill-payments?transaction_id=${entry}`)).body;
  const [{ id }] = await payments();
  const move = (amount: number, request_key?: string) =>
    books.post(`/api/bill-payments/${id}/move`, { target_bill_id: second, amount, request_key });
  // The target has only 60 open.
  assert.equal((await move(60.01)).status, 400);
  // The second call repeats the key and gets the stored answer. Had it moved another 25, the first
  // bill would be down to 50 and the move of 35 would not fit on the second.
  const [moved, repeated] = [await move(25, 'lost answer'), await move(25, 'lost answer')];
  assert.deepEqual([repeated.status, repeated.body], [200, moved.body]);
  // Without a key this is a new move: 25 and 35 fill the second bill, and 40 of the first payment
  // stay.
  assert.equal((await move(35)).status, 200);
  assert.deepEqual(
    [await state(first), await state(second)],
    [
      [40, 'partial'],
      [60, 'paid'],
    ],
  );
  assert.match((await books.delete(`/api/bills/${second}`)).body.error, /paid by the payment of 60.00 on 03\/20\/2026/);
  // A discount of 61 would bring the bill to 39, below the 40 already paid. With 60 the total
  // equals what was paid and the bill closes; with 0 it opens again.
  assert.match((await books.put(`/api/bills/${first}`, { discount_amount: 61 })).body.error, /less than 40.00/);
  assert.equal((await books.put(`/api/bills/${first}`, { discount_amount: 60 })).body.status, 'paid');
  assert.equal((await books.put(`/api/bills/${first}`, { discount_amount: 0 })).body.status, 'partial');

  // A bank's fee on the same entry, and 10.00 that pay no bill yet.
  const rows = await payments();
  // 110 less the parts of 40 and 60 leaves 10.00, the same on both rows because it belongs to the
  // entry. Nothing else pays either bill, hence the zeros.
  assert.deepEqual(
    rows.map((row: any) => [row.bill_other_applied, row.entry_rest]),
    [
      ['0', '10.00'],
      ['0', '10.00'],
    ],
  );
  const change = (allocations: object[], fields: object = {}) =>
    books.put(`/api/bill-payments/transaction/${entry}`, { ...header, ...fields, allocations });
  // The bill's own 40 from this payment is not held against it, so the limit is the full 100.
  assert.match((await change([{ id: rows[0].id, amount: 100.01 }])).body.error, /has only 100.00 left/);
  assert.match((await change([], { payment_account_id: 999_999 })).body.error, /Account not found/);
  const payable = (await books.get('/api/accounts')).body.find(
    (each: any) => each.account_name === 'Accounts Payable',
  ).id;
  // Paying out of Accounts Payable would debit and credit the same account. For the same reason no
  // line of a bill may debit it, as the next refusal shows.
  assert.match((await change([], { payment_account_id: payable })).body.error, /account that the money comes from/);
  const twice = { items: [{ description: 'Paper', unit_price: 500, account_id: payable }] };
  assert.match((await books.put(`/api/bills/${first}`, twice)).body.error, /Choose what was bought/);
  // Only the first part is named, and it goes from 40 to 30. The other 60 and the 10 that pay no
  // bill stay, so the entry falls from 110 to 100, and 160 billed less 100 leaves 60 payable.
  assert.equal((await change([{ id: rows[0].id, amount: 30 }], { payment_date: '2026-03-21' })).status, 200);
  assert.deepEqual(await balances(), { 'Accounts Payable': 60, Operating: -100, 'Printing Supplies': 160 });

  // The answer gives the 60 this call released; the list below shows 70, since 10 were waiting
  // before.
  assert.deepEqual((await books.post(`/api/bill-payments/${rows[1].id}/unapply`, {})).body, {
    unapplied_amount: 60,
    transaction_id: entry,
    bill: { id: second, amount_paid: '0.00', status: 'unpaid' },
  });
  // The row went with the first release, so without a request key the repeat finds nothing.
  assert.equal((await books.post(`/api/bill-payments/${rows[1].id}/unapply`, {})).status, 404);
  assert.deepEqual(
    (await unapplied()).map((each: any) => each.unapplied),
    [70],
  );
  // Only the part of 30 on the first bill is still there to delete. The entry shrinks from 100 to
  // the 70 that pay no bill, which leaves 160 - 70 = 90 payable.
  const removed = (await books.delete(`/api/bill-payments/by-transaction/${entry}`)).body;
  assert.equal(removed.allocationsDeleted, 1);
  assert.deepEqual(await balances(), { 'Accounts Payable': 90, Operating: -70, 'Printing Supplies': 160 });
  // What is left pays no bill, and so is a plain entry.
  assert.equal((await books.delete(`/api/transactions/${entry}`)).status, 200);
  // This payment is allocated in full, so nothing keeps its entry alive once the allocation is
  // deleted.
  const whole = (await pay({ allocations: [{ bill_id: first, amount: 100 }] })).body.transaction_id;
  await books.delete(`/api/bill-payments/by-transaction/${whole}`);
  assert.equal((await books.get(`/api/transactions/${whole}`)).status, 404);
  assert.deepEqual(await balances(), { 'Accounts Payable': 160, 'Printing Supplies': 160 });
});

test('a euro bill is paid in euros, and its last payment takes the cent that is left', async () => {
  const { books, bill, pay, balances, owed } = await office();
  const id = await bill(100, { currency: 'EUR', exchange_rate: 0.9 });
  // The rate is euros for one dollar: 100 / 0.9 = 111.11. The balance of the vendor is in dollars.
  assert.equal(await owed(), 111.11);
  const part = (amount: number) => ({ allocations: [{ bill_id: id, amount }] });
  // A payment in euros can't leave a rest: 20 paid with only 10 allocated is refused.
  assert.equal((await pay({ ...part(10), amount: 20 })).status, 400);
  for (const amount of [33.33, 33.33]) assert.equal((await pay(part(amount))).status, 201);
  // Each 33.33 euros is 37.03 dollars after rounding, so 111.11 - 74.06 = 37.05 remain.
  assert.equal(await owed(), 37.05);
  // By itself 33.34 / 0.9 rounds to 37.04. The payment that closes the bill takes the 37.05 that
  // is left, otherwise a cent would stay in Accounts Payable for good.
  const last = (await pay(part(33.34))).body;
  assert.deepEqual(await balances(), { Operating: -111.11, 'Printing Supplies': 111.11 });
  const [payment] = (await books.get(`/api/bill-payments?transaction_id=${last.id}`)).body;
  // Releasing would leave unapplied money on a euro payment, which isn't allowed when recording
  // one either. The rate is fixed too while payments that were converted with it exist.
  assert.equal((await books.post(`/api/bill-payments/${payment.id}/unapply`, {})).status, 400);
  assert.equal((await books.put(`/api/bills/${id}`, { exchange_rate: 0.8 })).status, 400);
  await books.delete(`/api/bill-payments/${payment.id}`);
  // Deleting gives back the 37.05 that was posted, not the 37.04 that a new conversion would give.
  assert.equal(await owed(), 37.05);
});

test('a credit pays bills and is paid back, each with its share of the tax; goods leave at once', async () => {
  const { books, account, bank, bill, vendorId, pay, state, balances } = await office();
  const claimed = await account('HST Recoverable', 'Other Current Asset');
  const components = [{ name: 'HST', rate: 13, recoverable: true, itc_account_id: claimed }];
  const code = (await books.post('/api/tax-codes', { name: 'HST 13%', code: 'HST', components })).body;
  const returns = await account('Returned Paper', 'Expense');
  const credit = async (fields: object) =>
    (
      await books.post('/api/vendor-credits', {
        vendor_id: vendorId,
        credit_date: '2026-03-10',
        account_id: returns,
        ...fields,
      })
    ).body;
  // The tax code's id is taken from either shape of the answer. 13 percent on 100 makes a credit
  // of 113.00.
  const taxed = await credit({ credit_number: 'CN-1', amount: 100, tax_code_id: code.id ?? code.taxCode?.id });
  assert.equal(taxed.amount, '113.00', JSON.stringify([taxed, code]));
  const [first, second] = [await bill(56.5), await bill(80)];
  const use = (id: number, bill_id: number, amount: number, application_date = '2026-03-12') =>
    books.post(`/api/vendor-credits/${id}/apply`, { bill_id, amount, application_date });
  assert.deepEqual((await use(taxed.id, first, 0)).body.error, 'Bill and amount required');
  assert.deepEqual((await use(taxed.id, first, 1, '12 March')).body.error, 'A valid date is required');
  // Two halves of one credit are used at the same moment. Both must count against what remains:
  // 113 - 56.50 - 56.50 = 0.
  const race = await Promise.all([first, second].map((id) => use(taxed.id, id, 56.5)));
  assert.deepEqual(
    race.map(({ status }) => status),
    [200, 200],
  );
  // The entry carries the day the credit was applied, not the day of the credit itself.
  const entry = (await books.get(`/api/transactions/${race[0]!.body.transaction_id}`)).body;
  assert.equal(entry.transaction_date, '2026-03-12');
  // The second bill still has 23.50 open, so it is the used-up credit that refuses this cent.
  assert.equal((await use(taxed.id, second, 0.01)).status, 400);
  // Bills of 136.50 less the credit of 113 leave 23.50 payable. Each half brought 50 of the
  // returns and 6.50 of the tax.
  assert.deepEqual(await balances(), {
    'Accounts Payable': 23.5,
    'Printing Supplies': 136.5,
    'HST Recoverable': -13,
    'Returned Paper': -100,
  });

  // Credits and money in one payment; credits alone need no account.
  const plain = await credit({ credit_number: 'CN-2', amount: 30 });
  // The bill is dated after the payment of March 20, so the money and the credit are used on a
  // bill that begins later.
  const third = await bill(40, { bill_date: '2026-03-25' });
  const paid = await pay({
    amount: 20,
    allocations: [{ bill_id: third, amount: 20 }],
    credit_applications: [{ credit_id: plain.id, bill_id: third, amount: 20 }],
  });
  assert.deepEqual([paid.status, await state(third)], [201, [40, 'paid']], JSON.stringify(paid.body));
  // Before the bill's own day both were still the vendor's.
  await balances();
  // Of the credit of 30, 20 went to the bill and 10 remain: 11 is too much to refund, and 4 leaves
  // 6.00.
  const refund = { amount: 4, refund_date: '2026-03-30', deposit_to_account_id: bank };
  assert.equal((await books.post(`/api/vendor-credits/${plain.id}/refund`, { ...refund, amount: 11 })).status, 400);
  assert.equal((await books.post(`/api/vendor-credits/${plain.id}/refund`, refund)).body.remaining_amount, '6.00');
  // With no money in the payment there is no entry for it, so transaction_id is null. The 6 use up
  // the credit.
  const alone = {
    amount: 0,
    payment_account_id: null,
    credit_applications: [{ credit_id: plain.id, bill_id: second, amount: 6 }],
  };
  assert.equal((await pay(alone)).body.transaction_id, null);
  assert.deepEqual((await books.get(`/api/vendor-credits?vendor_id=${vendorId}&status=open`)).body, []);
  // The refund is what blocks the deletion: once it is deleted, the credit can go even though it
  // is applied to bills.
  assert.equal((await books.delete(`/api/vendor-credits/${plain.id}`)).status, 400);
  const [{ id: refundId }] = (await books.get(`/api/vendor-credits/${plain.id}/refunds`)).body;
  await books.delete(`/api/vendor-credits/${plain.id}/refunds/${refundId}`);
  assert.equal((await books.delete(`/api/vendor-credits/${plain.id}`)).status, 200);
  // Deleting the credit takes its 20 off the third bill and its 6 off the second; the money paid
  // and the other credit stay.
  assert.deepEqual(
    [await state(third), await state(second)],
    [
      [20, 'partial'],
      [56.5, 'partial'],
    ],
  );
  await balances();
});

test('returned goods leave stock for the account of their credit, and come back when it is deleted', async () => {
  const { books, bill, vendorId, account } = await office();
  const goods = { name: 'Mug', unit_price: 12, cost: 5, track_inventory: true, product_type: 'inventory' };
  const mug = (await books.post('/api/products', goods)).body;
  // The items replace the default line, so the amount of 0 is never used: the bill is 10 mugs at
  // 5, which is 50.
  const id = await bill(0, { items: [{ product_id: mug.id, quantity: 10, unit_price: 5 }] });
  const items = [{ product_id: mug.id, quantity: 4, unit_cost: 5, remove_from_inventory: true }];
  const account_id = await account('Returned Goods', 'Expense');
  const credit = { vendor_id: vendorId, credit_date: '2026-03-10', account_id, items };
  // No amount is sent: the credit is worth its items, 4 at 5, or 20.
  const saved = (await books.post('/api/vendor-credits', credit)).body;
  assert.deepEqual(await readStock(books.companyId), { Mug: [6, 30] });
  // Saving the credit already moves the cost of the 4 mugs from stock to its account, before any
  // bill uses it.
  assert.equal((await readBalances(books.companyId))['Returned Goods'], 20);
  await books.post(`/api/vendor-credits/${saved.id}/apply`, { bill_id: id, amount: 20 });
  // Applying the 20 credits Returned Goods, which falls to zero and drops out. 50 less 20 stay
  // payable, matched by the 6 mugs in stock.
  assert.deepEqual(await readBalances(books.companyId), { 'Accounts Payable': 30, Inventory: 30 });
  await books.delete(`/api/vendor-credits/${saved.id}`);
  // Deletion undoes both the return and the application: all 10 mugs are back and the full 50 is
  // owed again.
  assert.deepEqual(await readStock(books.companyId), { Mug: [10, 50] });
  assert.deepEqual(await readPayables(books.companyId), { 'Northern Paper': 50 });
});
