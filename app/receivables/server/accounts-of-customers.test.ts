/*
 * Runs statements, retainers and imported payments through the HTTP routes of a test server, with
 * figures small enough to add up by hand. The tests share one company, `books`, and a second one,
 * `stranger`, that must not reach its records. They build on each other's state: the list of owing
 * customers in the first test expects a single name, so it has to run before the import test bills
 * another customer. The import test also writes to the database directly, to start with rows that
 * are already stored.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
/**
 * Belongs to the same user as `books`, so a 404 here proves that the company is checked and not
 * just the login.
 */
const stranger = await owner.createCompany();
const add = async (customer_name: string) => (await books.post('/api/customers', { customer_name })).body.id as number;
const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
/**
 * Found by name, so the payments below depend on a new company getting an account that is called
 * exactly this.
 */
const bank = accounts.find((account) => account.account_name === 'Business Checking')!.id;

test('a statement ends on what the ledger says, and the other kind on the same', async () => {
  const customer = await add('Harbour Hotel');
  // `fields` comes last in the body, so a test can add a currency or a status to the plain
  // invoice.
  const bill = (invoice_date: string, unit_price: number, fields: object = {}) =>
    books.post('/api/invoices', { customer_id: customer, invoice_date, items: [{ unit_price }], ...fields });
  const { body: first } = await bill('2026-01-10', 100);
  // The rate is euros per dollar: 45 / 0.9 = 50, the amount that both statements must show.
  await bill('2026-03-10', 45, { currency: 'EUR', exchange_rate: 0.9 });
  // A draft is not owed yet. Its 7 must turn up in neither statement nor in the count of open
  // invoices.
  await bill('2026-03-11', 7, { status: 'draft' });
  // `applied` may be less than the payment, and the difference stays with the customer as unused
  // money.
  const pay = (payment_date: string, payment_amount: number, applied: number) =>
    books.post(`/api/customers/${customer}/payments`, {
      payment_date,
      payment_amount,
      deposit_to_account_id: bank,
      applications: [{ invoice_id: first.id, amount_applied: applied }],
    });
  // Entered and then deleted, inside the period. It must leave no entry behind, and the invoice
  // must be open in full again for the next payment.
  const wrong = await pay('2026-02-01', 60, 60);
  await books.delete(`/api/customer-payments/${wrong.body.id}`);
  // 60 goes to the first invoice, which leaves 40 of it open, and 10 of the payment stays unused.
  await pay('2026-02-10', 70, 60);
  await books.post(`/api/customers/${customer}/credits`, {
    credit_amount: 5,
    credit_date: '2026-03-20',
    reason: 'Broken',
  });

  const read = async (type: string, end_date = '2026-12-31') => {
    const period = `start_date=2026-02-01&end_date=${end_date}&statement_type=${type}`;
    return (await books.get(`/api/customers/${customer}/statement?${period}`)).body;
  };
  const activity = await read('activity');
  // The invoice of January 10 lies before the start of the period, so it is part of the opening
  // balance and not an entry.
  assert.equal(activity.opening_balance, 100);
  // The balance runs on from the opening one: 100 - 70 = 30, 30 + 50 = 80, 80 - 5 = 75.
  assert.deepEqual(
    activity.entries.map((entry: any) => [entry.date, entry.type, entry.amount, entry.balance]),
    [
      ['2026-02-10', 'Customer Payment', -70, 30],
      ['2026-03-10', 'Invoice', 50, 80],
      ['2026-03-20', 'Credit Memo', -5, 75],
    ],
  );
  // The same 75 put together from what is open: 40 - 10 + 50 - 5. Payment and credit count below
  // zero, with just their unused parts.
  const open = await read('open');
  assert.deepEqual(
    open.items.map((item: any) => [item.type, item.amount]),
    [
      ['invoice', 40],
      ['payment', -10],
      ['invoice', 50],
      ['credit', -5],
    ],
  );
  // A period that ends on March 1 knows the first invoice and the payment but nothing later: 100 -
  // 70 = 30.
  assert.deepEqual([activity.balance, open.balance, (await read('activity', '2026-03-01')).balance], [75, 75, 30]);
  // What was paid later was open then.
  for (const day of ['2026-02-05', '2026-02-10', '2026-03-15'])
    assert.equal((await read('open', day)).balance, (await read('activity', day)).balance, day);
  assert.equal((await stranger.get(`/api/customers/${customer}/statement`)).status, 404);

  // A customer without a balance must not appear in the batch list that is read next.
  await add('Owes nothing');
  // Here unused money is not taken off: 40 + 50 = 90 is outstanding and 10 + 5 = 15 is listed
  // beside it. The difference is the 75 of the statements.
  const { customers, total_outstanding } = (await books.get('/api/customer-statements/batch')).body;
  assert.deepEqual(
    customers.map((each: any) => [each.name, each.outstanding_balance, each.open_invoices, each.unused_money]),
    [['Harbour Hotel', 90, 2, 15]],
  );
  assert.equal(total_outstanding, 90);
});

test('a retainer is drawn down to nothing, and no further', async () => {
  const customer_id = await add('Client');
  await expectRefusal(books.post('/api/retainers', { customer_id, retainer_name: 'Advice' }), 400, /are required/);
  const asked = { customer_id, retainer_name: 'Advice', retainer_amount: 500, notes: 'By phone' };
  const { retainer } = (await books.post('/api/retainers', asked)).body;
  // The agreed 500 is no deposit, so the balance starts at zero. The frequency was not sent and
  // falls back to monthly.
  assert.deepEqual([retainer.balance, retainer.billing_frequency], ['0.00', 'monthly']);
  const path = `/api/retainers/${retainer.id}`;
  const move = (kind: string, amount: unknown, fields: object = {}) =>
    books.post(`${path}/${kind}`, { amount, ...fields });
  // Both deposits carry the same key, so the second must not count. The refused draw below proves
  // it: 500.00 is available, not 1000.00.
  const twice = { request_key: 'the-one-deposit' };
  assert.equal((await move('deposit', 500, twice)).body.message, '$500.00 deposited to retainer');
  await move('deposit', 500, twice);
  await expectRefusal(move('draw', 500.01), 400, 'Insufficient retainer balance. Available: $500.00');
  await expectRefusal(move('draw', 'all'), 400, 'Draw amount must be greater than 0');
  // Each draw fits into 500 but both together do not. Which one wins is open, so the statuses are
  // sorted before they are compared.
  const draws = await Promise.all([move('draw', 300), move('draw', 300)]);
  assert.deepEqual(draws.map((answer) => answer.status).toSorted(), [200, 400]);
  // An amount of 0 leaves the agreed 500.00 as it was, while notes that are not sent are cleared.
  // The balance is 500 - 300 = 200.
  const changed = (await books.put(path, { retainer_amount: 0, status: 'paused' })).body.retainer;
  assert.deepEqual(
    [changed.retainer_amount, changed.notes, changed.balance, changed.total_drawn],
    ['500.00', null, '200.00', '300.00'],
  );
  // Newest first. The repeated deposit and the refused draws have left no rows.
  const history = (await books.get(`${path}/transactions`)).body;
  assert.deepEqual(
    history.map((each: any) => each.description),
    ['Retainer draw-down', 'Retainer deposit'],
  );
  assert.equal((await stranger.post(`${path}/draw`, { amount: 1 })).status, 404);
});

test('rows of a file find their customer by name, whole names first, and nobody without one', async () => {
  // Contains 'acme' as well, so the first row of the file has to prefer the customer whose whole
  // name matches. The percent sign checks that names are not read as search patterns.
  const long = await add('ACME 100% Rent and Sons');
  const acme = await add('Acme');
  const invoice = { customer_id: acme, invoice_date: '2026-03-05', items: [{ unit_price: 1 }] };
  const { invoice_number } = (await books.post('/api/invoices', invoice)).body;
  // Written straight into the tables, so the test covers the matching alone and not the reading of
  // a file.
  const { rows } = await query('INSERT INTO payment_import_batches (company_id) VALUES ($1) RETURNING id', [
    books.companyId,
  ]);
  // WITH ORDINALITY counts from 1, so row numbers follow the order of the names. Each row gets the
  // same invoice number, which belongs to Acme. Taken as a pattern, 'a%s' would match the long
  // name.
  await query(
    `INSERT INTO payment_import_items (company_id, batch_id, row_number, raw_customer_name, raw_invoice_number)
     SELECT $1, $2, number, name, $4 FROM unnest($3::text[]) WITH ORDINALITY AS row (name, number)`,
    [books.companyId, rows[0].id, ['acme', '100% rent', 'a%s', ' '], invoice_number],
  );
  const path = `/api/payments/import/${rows[0].id}`;
  const process = async () => (await books.post(`${path}/process`)).body;
  assert.deepEqual(await process(), { success: true, successful_imports: 2, failed_imports: 2 });
  // The second row finds its customer by a part of the name but gets no invoice, as the number
  // belongs to another customer. It still counts as imported.
  const { batch, items } = (await books.get(path)).body;
  assert.equal(batch.status, 'completed');
  assert.deepEqual(
    items.map((item: any) => [item.matched_customer_id, item.matched_invoice_number, item.error_message]),
    [
      [acme, invoice_number, null],
      [long, null, null],
      [null, null, 'Customer not found: a%s'],
      [null, null, 'Customer not found:  '],
    ],
  );
  // Rows that were matched or failed are not tried again, so a second run counts nothing.
  assert.deepEqual(await process(), { success: true, successful_imports: 0, failed_imports: 0 });
  assert.equal((await stranger.post(`${path}/process`)).status, 404);
});
