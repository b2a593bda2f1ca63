/*
 * Posts a few entries for two vendors, some naming the vendor in the header and some in a line,
 * and then a bill with its payment. It reads the list and the total back through the API. The
 * entries share one set of books and build on each other, so a further entry changes the expected
 * rows and sums.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();

test('what was spent without a bill is listed once for each entry and summed up, bills and their payments are not', async () => {
  const books = await (await server.register()).createCompany();
  const { accounts } = await openBooks(books.companyId);
  const [ours, theirs] = await Promise.all(
    ['Northern Paper', 'Lamp & Co'].map(
      async (vendor_name) => (await books.post('/api/vendors', { vendor_name })).body.id,
    ),
  );
  const tag = (entity_id: number) => ({ entity_type: 'vendor', entity_id });
  const post = async (lines: object[], header: object = {}) => {
    const entry = { transaction_date: '2026-03-05', transaction_type: 'Check', ...header, entries: lines };
    const { status, body } = await books.post('/api/transactions', entry);
    assert.equal(status, 201, JSON.stringify(body));
  };
  const spent = (account_id: number, debit: number, further: object = {}) => ({
    account_id,
    debit,
    credit: 0,
    ...further,
  });
  const paid = (credit: number) => ({ account_id: accounts.Checking, debit: 0, credit });
  await post([paid(120), spent(accounts.Rent, 120)], tag(ours));
  // The header names one vendor and the Travel line the other. A line's own vendor wins, so 30
  // counts for ours, and the untagged Rent line leaves 5 for theirs.
  await post([spent(accounts.Rent, 5), spent(accounts.Travel, 30, tag(ours)), paid(35)], tag(theirs));
  // Nothing in the header names a vendor here; the tagged line alone brings the entry in, and as a
  // credit it lowers the total by 10.
  await post([{ account_id: accounts.Travel, debit: 0, credit: 10, ...tag(ours) }, spent(accounts.Checking, 10)]);
  const items = [{ description: 'Paper', unit_price: 9, account_id: accounts.Rent }];
  const bill = (await books.post('/api/bills', { vendor_id: ours, bill_date: '2026-03-06', items })).body;
  const payment = { vendor_id: ours, payment_date: '2026-03-07', payment_account_id: accounts.Checking };
  await books.post('/api/bill-payments/batch', { ...payment, allocations: [{ bill_id: bill.id, amount: 9 }] });

  const rows = (await books.get(`/api/vendors/${ours}/transactions`)).body;
  // All three entries have the same date, so the latest one posted comes first.
  assert.deepEqual(
    rows.map((row: any) => [row.account_name, row.debit_amount, row.credit_amount]),
    [
      ['Travel', '0.00', '10.00'],
      ['Travel', '30.00', '0.00'],
      ['Rent', '120.00', '0.00'],
    ],
  );
  const total = async (id: number) => (await books.get(`/api/vendors/${id}/direct-expense-total`)).body;
  // 120 + 30 - 10 = 140, from three different entries.
  assert.deepEqual(await total(ours), { total: 140, transactionCount: 3 });
  assert.deepEqual(await total(theirs), { total: 5, transactionCount: 1 });
});
