/*
 * Posts an invoice, a bill, a customer payment and a bill payment through the API of a test server
 * and notes the owner that each journal entry carries. It then wipes the owners, runs the
 * migrations again and expects the same owners back. The order counts: the payment needs the
 * invoice, the bill payment needs the bill, and the owners must be read before they are wiped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { runMigrations } from '../../frame/server/schema.ts';
import { schema } from './schema.ts';

const books = await (await (await startTestServer()).register()).createCompany();

async function add(path: string, body: object): Promise<number> {
  const { status, body: answer } = await books.post(path, body);
  assert.ok(status < 300, JSON.stringify(answer));
  return answer.id;
}

test('entries of documents that an older version has posted change with these alone', async () => {
  const accounts: { id: number; account_type: string }[] = (await books.get('/api/accounts')).body;
  // Takes the first account of a type, so the new company must come with Income, Expense and Bank
  // accounts.
  const accountOf = (type: string) => accounts.find((account) => account.account_type === type)!.id;
  const date = '2026-03-05';
  const customer_id = await add('/api/customers', { customer_name: 'Harbour Hotel' });
  const vendor_id = await add('/api/vendors', { vendor_name: 'Acme Estates' });
  const line = { description: 'Rooms', quantity: 1, unit_price: 100 };
  const invoice_id = await add('/api/invoices', {
    customer_id,
    invoice_date: date,
    status: 'sent',
    items: [{ ...line, account_id: accountOf('Income') }],
  });
  const bill_id = await add('/api/bills', {
    vendor_id,
    bill_date: date,
    items: [{ ...line, account_id: accountOf('Expense') }],
  });
  const bank = accountOf('Bank');
  await add(`/api/customers/${customer_id}/payments`, {
    payment_date: date,
    payment_amount: 100,
    deposit_to_account_id: bank,
    applications: [{ invoice_id, amount_applied: 100 }],
  });
  const allocations = [{ bill_id, amount: 100 }];
  await add('/api/bill-payments/batch', { vendor_id, payment_date: date, payment_account_id: bank, allocations });
  const owners = async () => (await query('SELECT id, owner_type, owner_id FROM transactions ORDER BY id')).rows;
  const posted = await owners();
  // The rows come by id, so the types are sorted to make the order of posting irrelevant. Four
  // entries also show that nothing else has posted.
  assert.deepEqual(posted.map((entry) => entry.owner_type).sort(), ['bill', 'bill payment', 'invoice', 'payment']);

  await query('UPDATE transactions SET owner_type = NULL, owner_id = NULL');
  // The section's name must go from the record too, so that the migrations take its work as still
  // to be done.
  await query("DELETE FROM schema_sections WHERE name = 'entries of older documents'");
  await runMigrations(schema);
  assert.deepEqual(await owners(), posted);
});
