/*
 * Runs against a test server and one customer, whose entries the two tests share. The helpers
 * `invoice` and `enter` post through the API, and `read` flattens each history entry to one string
 * of reference, amount and running balance. The first test writes three invoices and two journal
 * entries and reads them back in several views. The second needs those invoices to be there, so
 * the tests must run in this order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { historySorts } from '../../parties/common/party-account.ts';

const user = await (await startTestServer()).register();
const session = await user.createCompany();
const { accounts } = await openBooks(session.companyId);
const id: number = (await session.post('/api/customers', { customerName: 'Harbour Hotel' })).body.customerId;
const path = `/api/customers/${id}/history`;

/**
 * `fields` is spread last, so a test can override any default, such as the status or the currency.
 * The due date equals the invoice date, which makes these invoices overdue from the start.
 */
async function invoice(number: string, date: string, price: number, fields: object = {}): Promise<number> {
  const { status, body } = await session.post('/api/invoices', {
    invoice_number: number,
    customer_id: id,
    invoice_date: date,
    due_date: date,
    status: 'sent',
    items: [{ description: 'Bread', quantity: 1, unit_price: price, account_id: accounts.Sales }],
    ...fields,
  });
  assert.equal(status, 201, body.error);
  return body.id;
}

/** Takes what the customer owes in or out, or only names them. */
async function enter(date: string, reference: string, debit: number, credit: number, amount: number) {
  const party = { entity_type: 'customer', entity_id: id };
  const { status, body } = await session.post('/api/transactions', {
    transaction_date: date,
    reference_number: reference,
    entries: [
      { account_id: debit, debit: amount, ...party },
      { account_id: credit, credit: amount, ...party },
    ],
  });
  assert.equal(status, 201, body.error);
}

/**
 * Joining amount and running balance into one string lets a single `deepEqual` check values and
 * order together.
 */
async function read(query = '') {
  const { status, body } = await session.get(`${path}?${query}`);
  assert.equal(status, 200, body.error);
  return body.entries.map((entry: any) => `${entry.reference} ${entry.amount} = ${entry.runningBalance}`);
}

test('the running balance holds all that the customer owes, whatever the list leaves out', async () => {
  await invoice('A-1', '2025-01-10', 100.1);
  await enter('2025-01-20', 'Cheque', accounts.Checking, accounts.Receivable, 50.05);
  await enter('2025-01-20', 'Cash sale', accounts.Checking, accounts.Sales, 9);
  // Entered after A-1 but dated before it, so the running balance has to follow the dates and not
  // the order of entry. 800 EUR at a rate of 0.8 count as 800 / 0.8 = 1000 dollars.
  await invoice('A-2', '2025-01-05', 800, { currency: 'EUR', exchange_rate: 0.8 });
  await invoice('A-3', '2025-01-30', 20, { status: 'draft' });
  // Read from the bottom: 1000.00, plus 100.10, less 50.05, unchanged by the cash sale because it
  // touches no receivable account, plus the draft of 20.00 gives 1070.05.
  const all = [
    'A-3 20.00 = 1070.05',
    'Cash sale 9.00 = 1050.05',
    'Cheque -50.05 = 1050.05',
    'A-1 100.10 = 1100.10',
    'A-2 1000.00 = 1000.00',
  ];
  assert.deepEqual(await read(), all);
  assert.deepEqual(await read('sort=date_asc'), all.toReversed());
  // The cash sale disappears and the older invoices are cut off by date, yet the balances stay the
  // same: they are not summed anew from the rows shown.
  assert.deepEqual(await read('receivables_only=true&from_date=2025-01-20'), [all[0], all[2]]);
  assert.deepEqual(await read('tab=invoices&sort=amount_asc'), [all[0], all[3], all[4]]);
  // The cheque was a plain journal entry, not a customer payment, so this tab stays empty.
  assert.deepEqual(await read('tab=payments'), []);
  for (const sort of Object.keys(historySorts)) assert.equal((await read(`sort=${sort}`)).length, 5);
  const { pagination } = (await session.get(`${path}?page=1&limit=2`)).body;
  assert.equal(pagination.totalCount, 5);
});

test('the figures name what is open, overdue and due next', async () => {
  const { body } = await session.get(`/api/customers/${id}/balance`);
  const { due, ...figures } = body;
  // 1000 + 100.1 + 20 = 1120.1. The cheque of 50.05 does not lower this sum, since it was not
  // applied to any invoice; the history therefore ends at 1070.05 instead.
  assert.deepEqual(figures, { outstanding: 1120.1, overdue: 1120.1, paid: 0, open_invoices: 3 });
  assert.deepEqual(
    due.map((each: any) => [each.invoice_number, each.balance]),
    [
      ['A-2', 1000],
      ['A-1', 100.1],
      ['A-3', 20],
    ],
  );
  // The same user with a second company: access goes by company, so the customer is not found
  // there.
  const stranger = await user.createCompany();
  await expectRefusal(stranger.get(path), 404, 'Customer not found');
  await expectRefusal(stranger.get(`/api/customers/${id}/balance`), 404, 'Customer not found');
});
