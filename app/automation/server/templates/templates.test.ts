// Templates through their routes, and what the run makes of them.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { ListedTemplate } from '../../common/templates.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const path = '/api/memorized-transactions';
const today = todayLocal();

const accounts: Record<string, any>[] = (await books.get('/api/accounts')).body;
const accountOf = (type: string) => accounts.find((account) => account.account_type === type)!.id as number;
const [bank, expense, income] = [accountOf('Bank'), accountOf('Expense'), accountOf('Income')];
const customerId = await add('/api/customers', { customer_name: 'Acme' });
const vendorId = await add('/api/vendors', { vendor_name: 'Landlord' });

async function add(place: string, body: object): Promise<number> {
  const answer = await books.post(place, body);
  assert.equal(answer.status, 201, JSON.stringify(answer.body));
  return answer.body.id ?? Object.values<any>(answer.body).find((value) => value?.id)?.id;
}

const rent = (more: object = {}) => ({
  transaction_type: 'transaction',
  template_name: 'Rent',
  entity_type: 'none',
  entity_id: 0,
  frequency: 'monthly',
  days_in_advance: 0,
  start_date: today,
  end_date: null,
  auto_create: true,
  template_data: {
    original_type: 'Check',
    description: 'Check #1007 - Landlord',
    reference: '1007',
    entries: [
      { account_id: expense, debit: 900, credit: 0, memo: 'Rent', entity_type: 'vendor', entity_id: vendorId },
      { account_id: bank, debit: 0, credit: 900, memo: '' },
    ],
  },
  ...more,
});
const retainer = (more: object = {}) => ({
  ...rent(),
  transaction_type: 'invoice',
  template_name: 'Retainer',
  entity_type: 'customer',
  entity_id: customerId,
  template_data: {
    due_date_offset: 30,
    notes: 'Thank you',
    items: [{ id: 99, invoice_id: 7, description: 'Advice', quantity: 3, amount: 100, account_id: income }],
  },
  ...more,
});

async function memorize(body: object): Promise<ListedTemplate> {
  const answer = await books.post(path, body);
  assert.equal(answer.status, 201, JSON.stringify(answer.body));
  return answer.body;
}
const read = async (id: number): Promise<ListedTemplate> => (await books.get(`${path}/${id}`)).body;
const processNow = async () => (await books.post(`${path}/process-now`)).body;
const invoicesOf = async (id: number) =>
  (
    await query(
      `SELECT invoice_date, due_date, total_amount, transaction_id IS NOT NULL AS is_posted
       FROM memorized_transaction_history JOIN invoices ON invoices.id = document_id
       WHERE memorized_transaction_id = $1 AND document_type = 'invoice' ORDER BY invoice_date`,
      [id],
    )
  ).rows;

test('a weekly retainer that was missed for two weeks is billed on each of its days', async () => {
  const start = addDays(today, -14);
  const template = await memorize(retainer({ frequency: 'weekly', start_date: start, days_in_advance: 2 }));
  assert.equal(template.next_date, addDays(start, -2));
  assert.deepEqual((template.template_data.items as object[])[0], {
    description: 'Advice',
    quantity: 3,
    amount: 100,
    account_id: income,
  });
  assert.deepEqual((await processNow()).failed, []);
  const days = [start, addDays(start, 7), today];
  assert.deepEqual(
    await invoicesOf(template.id),
    days.map((day) => ({ invoice_date: day, due_date: addDays(day, 30), total_amount: '100.00', is_posted: true })),
  );
  const after = await read(template.id);
  assert.deepEqual(
    [after.next_date, after.last_created_date, after.calculated_dates.invoice_date, after.instances_created],
    [addDays(today, 5), today, addDays(today, 7), '3'],
  );
  await checkReceivables(books.companyId);
});

test('a check waits to be printed without its old number', async () => {
  const template = await memorize(rent());
  await processNow();
  const { body: history } = await books.get(`${path}/${template.id}/history`);
  const { body: entry } = await books.get(`/api/transactions/${history[0].document_id}`);
  const { transaction_type, description, reference_number, print_later, entries } = entry;
  assert.deepEqual(
    [transaction_type, description, reference_number, print_later],
    ['Check', 'Check - Landlord', null, true],
  );
  assert.deepEqual([entries[0].entity_id, entries[0].debit], [vendorId, '900.00']);
});
