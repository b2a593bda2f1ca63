/*
 * Drives the revenue endpoints over HTTP against a test server with one company, whose customer,
 * accounts and contracts the tests share. The tests build on each other and must run in order: the
 * waterfall expects the 1200 that the first test recognized, and its own contract is cancelled
 * before it ends. Expected successes mostly go through a helper that fails on a status of 300 or
 * more, while refusals call the company's client directly so that status and message can be
 * checked. Expected figures are worked out from round contract values spread over four months.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { ListedObligation } from '../../common/revenue/contracts.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const { accounts } = await openBooks(books.companyId);
/**
 * send is called here ahead of its declaration, which works only because function declarations are
 * hoisted; as a const arrow function it would throw at this point.
 */
const customer = (await send('POST', '/api/customers', { customer_name: 'Harbour Hotel' })).id;
const deferred = (
  await send('POST', '/api/accounts', { accountName: 'Deferred', accountType: 'Other Current Liability' })
).id;

/**
 * Returns the parsed body and puts path and answer into the failure message. The client method is
 * called detached from books, so it can't rely on this.
 */
async function send(method: 'GET' | 'POST' | 'PUT' | 'DELETE', path: string, body?: object): Promise<any> {
  const call = { GET: books.get, POST: books.post, PUT: books.put, DELETE: books.delete }[method];
  const answer = await call(path, body);
  assert.ok(answer.status < 300, `${path}: ${JSON.stringify(answer.body)}`);
  return answer.body;
}

const contracts = '/api/revenue-recognition/contracts';

/**
 * By default a contract runs for four whole months, so 400 earns 100 a month and 800 earns 200.
 * The fields come last and can override any default.
 */
const sign = (contract_name: string, contract_value: number, fields: object = {}) =>
  send('POST', contracts, {
    contract_name,
    contract_value,
    customer_id: customer,
    recognition_method: 'straight_line',
    start_date: '2026-01-01',
    end_date: '2026-04-30',
    deferred_revenue_account_id: deferred,
    revenue_account_id: accounts.Sales,
    ...fields,
  });

const bill = (invoice_date: string, unit_price: number) =>
  send('POST', '/api/invoices', {
    customer_id: customer,
    invoice_date,
    status: 'sent',
    items: [{ description: 'Support', quantity: 1, unit_price, account_id: accounts.Sales }],
  });

// Ahead is billed 50 in April against 400 earned. Behind is billed 100 in February and 900 in
// March against 800 earned, so it turns from earned ahead to paid ahead within March.
test('what was billed and what was earned is compared, contract by contract', async () => {
  const ahead = await sign('Ahead', 400);
  const behind = await sign('Behind', 800);
  const invoice = await bill('2026-02-10', 100);
  const path = `${contracts}/${behind.id}`;
  const [own] = (await send('GET', `${path}/obligations`)) as ListedObligation[];
  const other = await send('POST', `${path}/obligations`, { name: 'Training', recognition_method: 'ratable' });
  const bind = (obligation_id: number | null, amount: number) =>
    books.post(`${path}/link-invoice`, { invoice_id: invoice.id, obligation_id, amount });
  // Binding 60 still answers with the income line of the whole invoice, 100.00, next to the
  // deferred account of the contract.
  const bound = await bind(own!.id, 60);
  assert.deepEqual(
    [bound.body.deferred_revenue_account_id, bound.body.income_lines.map((line: { amount: string }) => line.amount)],
    [deferred, ['100.00']],
  );
  await expectRefusal(bind(other.id, 50), 400, 'Cannot bind $50.00 — only $40.00 of this invoice is unbound.');
  // With 60 of 100 bound, 40.02 is too much but 40.01 passes further down: one cent over is
  // tolerated.
  await expectRefusal(bind(other.id, 40.02), 400, /^Cannot bind/);
  // 80 alone would fit into 100. It is refused because the 60 already bound to the same obligation
  // still counts.
  await expectRefusal(bind(own!.id, 80), 400, /^Cannot bind/);
  await expectRefusal(
    books.post(`${contracts}/${ahead.id}/link-invoice`, { invoice_id: invoice.id, obligation_id: own!.id, amount: 1 }),
    400,
    'Obligation does not belong to this contract',
  );
  assert.equal((await bind(other.id, 40.01)).status, 201);
  // Removing a link frees its amount: 40.01 stays bound and 59.99 fills the invoice to exactly
  // 100.
  await send('DELETE', `${path}/links/${bound.body.id}`);
  // This answer is not checked here, but the billed total of 1000 further down depends on it.
  await bind(own!.id, 59.99);
  // Two amounts at once, which together exceed the invoice.
  const [march, april] = [await bill('2026-03-05', 900), await bill('2026-04-05', 50)];
  // Both requests ask for the full 900 of one invoice. Exactly one may succeed, whichever comes
  // first, hence the sorted statuses.
  const both = [1, 2].map(() => books.post(`${path}/link-invoice`, { invoice_id: march.id, amount: 900 }));
  assert.deepEqual((await Promise.all(both)).map(({ status }) => status).sort(), [201, 400]);
  await send('POST', `${contracts}/${ahead.id}/link-invoice`, { invoice_id: april.id, amount: 50 });
  await send('POST', '/api/revenue-recognition/post', { post_all: true });
  // Behind has earned 800 in total and was billed 100 + 900, which leaves a liability of 200 and
  // no asset.
  const { contract_asset, contract_liability, billed_total } = await send('GET', `${path}/reconciliation`);
  assert.deepEqual([contract_asset, contract_liability, billed_total], [0, 200, 1000]);

  const period = (name: string, from: string, to: string) =>
    send('GET', `/api/reports/${name}?periodStart=${from}&periodEnd=${to}`);
  const position = await period('contract-asset-liability-rollforward', '2026-03-01', '2026-03-31');
  // At the end of February Ahead has earned 200 unbilled and Behind 400 against 100 billed: 200 +
  // 300 = 500. At the end of March only the 300 of Ahead remain.
  assert.deepEqual(position.contract_asset, { beginning: 500, net_change: -200, ending: 300 });
  // By the end of March Behind has earned 600 and was billed 1000, so 400 is owed in service.
  assert.deepEqual(position.contract_liability, { beginning: 0, net_change: 400, ending: 400 });
  // The year is not the sum of its months. In March 300 of the 900 billed settles earlier revenue
  // and leaves 600 as additions, while over the whole year nothing was unbilled at the start, so
  // all 1050 billed are additions.
  for (const [from, to, beginning, additions, releases, ending] of [
    ['2026-01-01', '2026-01-31', 0, 0, 0, 0],
    ['2026-03-01', '2026-03-31', 0, 600, 200, 400],
    ['2026-04-01', '2026-04-30', 400, 0, 200, 200],
    ['2026-01-01', '2026-12-31', 0, 1050, 850, 200],
  ] as const) {
    const { period_start, period_end, ...sums } = await period('deferred-revenue-rollforward', from, to);
    assert.deepEqual(sums, { beginning, additions, releases, ending }, from);
    assert.equal(beginning + additions - releases, ending);
  }
});

test('the waterfall and what remains add up to what was agreed', async () => {
  const today = todayLocal();
  // The dates hang on today, so the contract lies in the future and within twelve months whenever
  // the test runs.
  const later = await sign('Later', 900, { start_date: addDays(today, 10), end_date: addDays(today, 20) });
  const waterfall = await send('GET', '/api/reports/revenue-waterfall?grouping=quarterly');
  const { total_recognized, total_future, total_contracted } = waterfall;
  // 1200 is the 400 and 800 of the first test, fully recognized; 900 is the new contract.
  assert.deepEqual([total_recognized, total_future, total_contracted], [1200, 900, 2100]);
  // Three months at 100 + 200 make 900 for the first quarter.
  assert.deepEqual(waterfall.buckets[0], {
    bucket: '2026-01-01',
    label: 'Q1 2026',
    recognized: 900,
    future: 0,
    total: 900,
    cumulative: 900,
  });
  const remaining = await send('GET', '/api/reports/remaining-performance-obligations');
  assert.deepEqual([remaining.total_remaining, remaining.within_12_months, remaining.unscheduled], [900, 900, 0]);
  // The two older contracts have nothing left and drop out of the list.
  assert.deepEqual(remaining.contracts, [
    {
      contract_id: later.id,
      contract_name: 'Later',
      customer_name: 'Harbour Hotel',
      allocated: 900,
      recognized: 0,
      remaining: 900,
    },
  ]);
  await send('PUT', `${contracts}/${later.id}`, { status: 'cancelled' });
  assert.equal((await send('GET', '/api/reports/revenue-waterfall?grouping=weekly')).total_future, 0);
  await expectRefusal(books.get('/api/reports/deferred-revenue-rollforward?periodStart=soon'), 400, /no valid date/);
});

test('selling prices follow each other, by hand or from invoices', async () => {
  const { rows } = await query<{ id: number }>(
    "INSERT INTO products (company_id, name, unit_price) VALUES ($1, 'Support', 15) RETURNING id",
    [books.companyId],
  );
  const item = rows[0]!.id;
  const path = `/api/items/${item}/ssp`;
  // The product's unit_price of 15 is not taken as a selling price: without an entry the answer is
  // null.
  assert.equal(await send('GET', path), null);
  await expectRefusal(books.post(`${path}/recompute`, {}), 400, /Not enough invoice line history/);
  await send('POST', path, { ssp_amount: 10, effective_from: '2026-01-01' });
  await send('POST', path, { ssp_amount: 12.5 });
  assert.equal((await send('GET', path)).ssp_amount, '12.50');
  const current = await send('GET', '/api/items/ssp');
  assert.deepEqual(
    current.map((price: { item_id: number; ssp_amount: string }) => [price.item_id, price.ssp_amount]),
    [[item, '12.50']],
  );
  const invoice = (prices: number[], money: object = {}) => {
    const items = prices.map((unit_price) => ({ description: 'Support', quantity: 1, unit_price, product_id: item }));
    return send('POST', '/api/invoices', { customer_id: customer, invoice_date: '2026-01-05', items, ...money });
  };
  // The line at 0 doesn't count towards the sample, which is why its size is 3 and not 4.
  await invoice([10, 20, 0]);
  // 32 EUR at a rate of 0.8 count as 32 / 0.8 = 40. The samples 10, 20 and 40 give a median of 20
  // and an average of 23.33.
  await invoice([32], { currency: 'EUR', exchange_rate: 0.8 });
  const median = await send('POST', `${path}/recompute`, { method: 'observable_median' });
  assert.deepEqual(
    [median.ssp_amount, median.sample_size, median.notes],
    ['20.00', 3, 'Auto-computed from 3 invoice line(s)'],
  );
  assert.equal((await send('POST', `${path}/recompute`, { method: 'observable_avg' })).ssp_amount, '23.33');
  // Newest first: only the latest price is open, and the three before it were closed today.
  const history = await send('GET', `${path}/history`);
  assert.deepEqual(
    history.map((price: { ssp_amount: string; effective_to: string | null }) => [price.ssp_amount, price.effective_to]),
    [
      ['23.33', null],
      ['20.00', todayLocal()],
      ['12.50', todayLocal()],
      ['10.00', todayLocal()],
    ],
  );
  await expectRefusal(books.post(path, { ssp_amount: 'dear' }), 400, 'ssp_amount is required');
  // A price to come is replaced before its day.
  await send('POST', path, { ssp_amount: 90, effective_from: addDays(todayLocal(), 30) });
  // A price is answered as soon as it is entered, even thirty days ahead of its day.
  assert.equal((await send('GET', path)).ssp_amount, '90.00');
  await send('POST', path, { ssp_amount: 30 });
  assert.equal((await send('GET', path)).ssp_amount, '30.00');
});

test('estimates count with what is not withheld', async () => {
  const contract = await sign('Estimated', 1000);
  // Must come before the first estimate, which names no percentage and takes this default.
  await send('PUT', `/api/companies/${books.companyId}`, { default_var_consideration_constraint_pct: 20 });
  const path = `${contracts}/${contract.id}/variable-consideration`;
  const bonus = await send('POST', path, { consideration_type: 'performance_bonus', estimated_amount: 1000 });
  // constraint_amount is what counts after withholding: 1000 less 20 % is 800.
  assert.deepEqual([bonus.constraint_pct, bonus.constraint_amount], ['20.00', '800.00']);
  await send('POST', path, { consideration_type: 'rebate', estimated_amount: -1000, constraint_pct: 30 });
  // 1000 fixed + 800 bonus - 700 rebate (-1000 less 30 %) = 1100.
  assert.equal((await send('GET', `${contracts}/${contract.id}`)).proposed_price, '1100.00');
  const price = { transaction_price: '1100.00', allocation_method: 'relative_ssp' };
  const { message } = await send('POST', `${contracts}/${contract.id}/allocate`, price);
  assert.equal(message, '$1,100.00 allocated: Estimated $1,100.00');
  assert.equal(
    (await send('PUT', `${path}/${bonus.id}`, { constraint_pct: 50, notes: null })).constraint_amount,
    '500.00',
  );
  // The change to 50 % above renewed updated_at, so the stamp from the creation is stale and the
  // update conflicts.
  const outdated = { estimated_amount: 1000, updated_at: bonus.updated_at };
  await expectRefusal(books.put(`${path}/${bonus.id}`, outdated), 409, /Somebody else/);
  // The percentage is rounded to 33.33 before it is applied: 66.67 % of -300 is -200.01, where an
  // unrounded third would give -200.00.
  const third = { consideration_type: 'rebate', estimated_amount: -300, constraint_pct: 100 / 3 };
  assert.equal((await send('POST', path, third)).constraint_amount, '-200.01');
  for (const constraint_pct of [101, -1])
    await expectRefusal(
      books.put(`${path}/${bonus.id}`, { constraint_pct }),
      400,
      'constraint_pct must be between 0 and 100',
    );
});
