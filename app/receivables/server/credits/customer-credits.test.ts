/*
 * Follows one credit memo through its whole life over HTTP: written with tax, applied to two
 * invoices, used up and voided. After the main steps it compares what the invoices still owe with
 * the balances of the ledger, which have to move together. The steps depend on each other, since
 * each figure results from the ones before it.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();
const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body.id;
const credits = `/api/customers/${customer}/credits`;

async function bill(unit_price: number): Promise<number> {
  const invoice = { customer_id: customer, invoice_date: '2026-03-05', items: [{ unit_price }] };
  return (await books.post('/api/invoices', invoice)).body.id;
}
const owed = async (id: number) => (await books.get(`/api/invoices/${id}`)).body.balance_due;
/**
 * `fields` is spread last, so a test can add a tax code or an invoice, or replace a default.
 */
const memo = (credit_amount: number, fields: object = {}) =>
  books.post(credits, { credit_amount, credit_date: '2026-03-10', reason: 'Two chairs came back', ...fields });

test('a credit memo takes its tax along, pays two invoices, and gives them back when it is voided', async () => {
  // Together 8.25 percent, so a credit of 100 takes 8.25 of tax along and is worth 108.25.
  const code = {
    code: 'TX',
    name: 'Texas',
    components: [
      { name: 'State', rate: 6.25 },
      { name: 'City', rate: 2 },
    ],
  };
  const tax = (await books.post('/api/tax-codes', code)).body;
  const [first, second] = [await bill(30), await bill(200)];
  // The id is accepted at the top of the answer or inside `taxCode`. The memo pays the first
  // invoice in full, and 108.25 - 30 = 78.25 is left.
  const written = await memo(100, { tax_code_id: tax.id ?? tax.taxCode?.id, invoice_id: first });
  assert.equal(written.status, 201, written.body.error);
  assert.equal(await owed(first), '0.00');
  const [open] = (await books.get(credits)).body;
  assert.deepEqual([open.credit_number, open.credit_amount, open.available_amount], ['CM-0001', '108.25', '78.25']);
  // The whole memo is off the receivable at once, not just the applied part: 230 - 108.25 =
  // 121.75. The tax is split by component.
  assert.deepEqual(await readBalances(books.companyId), {
    'Accounts Receivable': 121.75,
    'Sales Revenue': 230,
    'Sales Returns & Allowances': -100,
    'State Payable': -6.25,
    'City Payable': -2,
  });

  const apply = (amount_applied: number) =>
    books.post(`${credits}/${open.id}/apply`, { invoice_id: second, amount_applied });
  await expectRefusal(apply(78.26), 400, /has \$78.25 left/);
  // Two times 50 is more than 78.25, so one call must fail, even when both arrive together. 28.25
  // is left for the next one.
  const twice = await Promise.all([apply(50), apply(50)]);
  assert.deepEqual(twice.map((answer) => answer.status).toSorted(), [200, 400]);
  assert.equal((await apply(28.25)).status, 200);
  // 200 - 50 - 28.25 = 121.75 is still owed. The credit is used up, so the list of open ones is
  // empty.
  assert.deepEqual([await owed(second), (await books.get(credits)).body], ['121.75', []]);
  // Three applications, but one line in the history: the memo changed the balance, applying it did
  // not.
  const history = (await books.get(`/api/customers/${customer}/history?tab=payments`)).body.entries;
  assert.deepEqual(
    history.map((entry: any) => [entry.type, entry.reference, entry.amount, entry.runningBalance]),
    [['credit', 'CM-0001', '-108.25', '121.75']],
  );

  await expectRefusal(books.delete(`/api/invoices/${first}`), 400, /is paid by the credit of 30\.00 on 03\/10\/2026/);
  const voided = await books.post(`${credits}/${open.id}/void`, { void_reason: null });
  assert.equal(voided.body.message, 'Credit CM-0001 voided');
  // Both invoices are owed in full again, and the ledger below must look as if the memo had never
  // been written.
  assert.deepEqual([await owed(first), await owed(second)], ['30.00', '200.00']);
  assert.deepEqual(await readBalances(books.companyId), { 'Accounts Receivable': 230, 'Sales Revenue': 230 });
  await expectRefusal(apply(1), 400, /voided already/);
});
