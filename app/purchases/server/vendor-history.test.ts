/*
 * Builds up one vendor's account from two bills, a credit, a payment that also uses the credit,
 * and a card charge. It then reads the history, the balance and the vendor list and holds them
 * against the ledger's Accounts Payable. The company and the vendor are made once at the top, and
 * the expected figures depend on the order and dates of the entries.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const user = await (await startTestServer()).register();
const books = await user.createCompany();
const { accounts } = await openBooks(books.companyId);
const id: number = (await books.post('/api/vendors', { vendor_name: 'Northern Paper' })).body.id;

async function post(path: string, body: object): Promise<any> {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, answer.body.error);
  return answer.body;
}

const bill = (bill_number: string, bill_date: string, unit_price: number, fields: object = {}) =>
  post('/api/bills', {
    vendor_id: id,
    bill_number,
    bill_date,
    due_date: bill_date,
    items: [{ description: 'Paper', unit_price, account_id: accounts.Rent }],
    ...fields,
  });

/**
 * Puts each entry on one line as type, reference, amount and the balance after it, so that order
 * and figures are compared together.
 */
async function read(query = ''): Promise<string[]> {
  const { status, body } = await books.get(`/api/vendors/${id}/history?${query}`);
  assert.equal(status, 200, body.error);
  return body.entries.map((entry: any) => `${entry.type} ${entry.reference} ${entry.amount} = ${entry.runningBalance}`);
}

test("a vendor's page says what the ledger says, whatever kind of entry has changed it", async () => {
  const first = await bill('A-1', '2026-01-05', 100);
  // 80 EUR at a rate of 0.8 stand as 100 in the company's currency: the amount is divided by the
  // rate.
  await bill('A-2', '2026-01-06', 80, { currency: 'EUR', exchange_rate: 0.8 });
  const { id: credit } = await post('/api/vendor-credits', {
    vendor_id: id,
    credit_number: 'CM-1',
    credit_date: '2026-01-07',
    amount: 30,
    account_id: accounts.Rent,
  });
  // Of the 75 paid, 60 go to the bill and 15 stay over. The credit adds 20, so the bill keeps 100
  // - 60 - 20 = 20 and the credit keeps 10.
  await post('/api/bill-payments/batch', {
    vendor_id: id,
    payment_date: '2026-01-08',
    payment_account_id: accounts.Checking,
    reference_number: '2217',
    amount: 75,
    allocations: [{ bill_id: first.id, amount: 60 }],
    credit_applications: [{ credit_id: credit, bill_id: first.id, amount: 20 }],
  });
  const party = { entity_type: 'vendor', entity_id: id };
  await post('/api/transactions', {
    transaction_date: '2026-01-09',
    reference_number: 'Card',
    entries: [
      { account_id: accounts.Travel, debit: 9, ...party },
      { account_id: accounts.Card, credit: 9 },
    ],
  });
  // Read from the bottom up: the bills bring 100 and 200, the credit alone changes nothing, the
  // payment leaves 125 and the use of the credit 105. The card charge touches no payable, so it
  // shows its 9.00 and leaves the balance as it was.
  const all = [
    'other Card 9.00 = 105.00',
    'credit use CM-1 -20.00 = 105.00',
    'bill payment 2217 -75.00 = 125.00',
    'vendor credit CM-1 -30.00 = 200.00',
    'bill A-2 100.00 = 200.00',
    'bill A-1 100.00 = 100.00',
  ];
  assert.deepEqual(await read(), all);
  assert.deepEqual(await read('tab=bills&sort=date_asc'), [all[5], all[4]]);
  assert.equal((await read('payables_only=true')).length, 4);
  assert.equal((await readBalances(books.companyId))['Accounts Payable'], 105);
  const { due, ...figures } = (await books.get(`/api/vendors/${id}/balance`)).body;
  // Overdue may exceed outstanding: the bills still lack 20 + 100 = 120, while the 15 paid but not
  // assigned lower only what is owed as a whole.
  assert.deepEqual(figures, { outstanding: 105, overdue: 120, credits: 10, open_bills: 2 });
  assert.deepEqual(
    due.map((each: any) => [each.bill_number, each.balance]),
    [
      ['A-1', 20],
      ['A-2', 100],
    ],
  );
  const { vendors, summary } = (await books.get('/api/vendors?page=1')).body;
  assert.deepEqual([vendors[0].balance, vendors[0].overdue], [105, 120]);
  assert.deepEqual(summary, { count: 1, outstanding: 105, overdue: 120 });
  // The second company belongs to the same user, so it is the company and not the login that
  // decides what can be found.
  const stranger = await user.createCompany();
  await expectRefusal(stranger.get(`/api/vendors/${id}/history`), 404, 'Vendor not found');
  await expectRefusal(stranger.get(`/api/vendor-credits/${credit}`), 404, 'Vendor credit not found');
});
