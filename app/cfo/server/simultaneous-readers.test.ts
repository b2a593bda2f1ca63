// Eight people bill, credit, void, retag and rename, while others read all tabs, explain flags, record covenant tests and save one
// scenario. Whatever happens, no line of income or expenses is lost between the members of a dimension, nothing is a mixture of
// two people's work, and no kept answer is older than the books.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letCrowdTakeSteps, type Step } from '../../../tools/testing/crowd.ts';
import { readStatement } from '../../../tools/testing/reports.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { addDays } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import type { Member, Profitability } from '../common/profitability/profitability.ts';
import type { WhatIfScenario } from '../common/scenarios/scenarios.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany('Quarry Road');
const today = todayLocal();
/**
 * The bills carry this date and the invoices today's, so the range from here to today takes in
 * both ends of the activity.
 */
const since = addDays(today, -20);

/**
 * For the setup, where a refusal must stop the run at once and show the server's answer. The steps
 * call `books` directly instead, because under a crowd they hand back the answer for the helper to
 * judge.
 */
const create = async (path: string, body: object): Promise<any> => {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, JSON.stringify(answer.body));
  return answer.body;
};
const accounts: { id: number; account_type: string }[] = (await books.get('/api/accounts')).body;
/**
 * Takes the first account of the type. A type that the company lacks throws here when `id` is
 * read.
 */
const account = (type: string) => accounts.find((each) => each.account_type === type)!.id;
/**
 * Waits for each creation, so index 0 is North and index 1 is South in each list, and `seed % 2`
 * means the same thing throughout.
 */
const several = async (path: string, bodyOf: (name: string) => object): Promise<number[]> => {
  const ids: number[] = [];
  for (const name of ['North', 'South']) ids.push((await create(path, bodyOf(name))).id);
  return ids;
};
const customers = await several('/api/customers', (customer_name) => ({ customer_name }));
const classes = await several('/api/classes', (name) => ({ name }));
const products = await several('/api/products', (name) => ({
  ...{ name, unit_price: 100, cost: 40, track_inventory: true },
}));
const vendor_id = (await create('/api/vendors', { vendor_name: 'Sawmill' })).id;
/**
 * Both bills have the same vendor, dates and amount and differ only in their number. They are
 * there to raise the duplicate flag that `flag` looks up.
 */
const bill = (bill_number: string) =>
  books.post('/api/bills', {
    ...{ vendor_id, bill_number, bill_date: since, due_date: today },
    items: [{ account_id: account('Expense'), quantity: 1, unit_price: 1250 }],
  });
for (const number of ['A-1', 'A-2']) assert.equal((await bill(number)).status, 201);
// Stock is bought before anything is sold: 500 of each product, while an invoice takes one of the
// first and two of the second.
await create('/api/bills', {
  ...{ vendor_id, bill_number: 'Stock', bill_date: since, due_date: today },
  items: products.map((product_id) => ({ product_id, quantity: 500, unit_price: 40 })),
});
const covenant = await create('/api/cfo/covenants', {
  lender: 'Savings bank',
  metric: 'current_ratio',
  threshold: 1.2,
});
await create('/api/cfo/scenarios/base-forecast', {});
/**
 * The seed goes into the name, description, horizon and both adjustments, so any part of a saved
 * scenario tells whose it is. Seed 3 gives 'Plan 3', 13 weeks and two amounts of -4000 labelled
 * 'Of 3'.
 */
const scenarioOf = (seed: number) => ({
  ...{ name: `Plan ${seed}`, description: `By ${seed}`, horizon_weeks: 10 + seed },
  adjustments: [1, 2].map((part) => ({
    ...{ id: `${part}`, type: 'one_off', start_date: today, amount: -1000 * (seed + 1), label: `Of ${seed}` },
  })),
});
const { scenario } = await create('/api/cfo/scenarios', scenarioOf(0));

/**
 * The order matters: the test takes the first three answers as profitability reports and compares
 * them with the income statement.
 */
const tabs = [
  ...['customer', 'product', 'class'].map(
    (dimension) => `/api/cfo/profitability?dimension=${dimension}&from=${since}&to=${today}`,
  ),
  ...['covenants/status', 'risk', 'tax-reserve'].map((tab) => `/api/cfo/${tab}?asOf=${today}`),
];
/**
 * Prices differ by seed and leave odd cents. Seed 1 bills South 34.33 for one North and 68.66 for
 * two South, 102.99 in all.
 */
const invoice = (seed: number) =>
  books.post('/api/invoices', {
    ...{ customer_id: customers[seed % 2], invoice_date: today, due_date: today },
    items: products.map((product_id, place) => ({ product_id, quantity: 1 + place, unit_price: 33.33 + seed })),
  });
const credit = (seed: number) =>
  books.post(`/api/customers/${customers[seed % 2]}/credits`, {
    ...{ credit_date: today, credit_amount: 7.77, reason: 'A scratch' },
  });
const flag = async () => {
  const { flags } = (await books.get('/api/cfo/risk')).body;
  // When no duplicate flag is in the list, a key of the same form stands in, so that the step
  // still has a path to call.
  const key = flags.find(({ check }: { check: string }) => check === 'duplicate_bill')?.key ?? 'dup_bill:1:2';
  return `/api/cfo/risk/flags/${encodeURIComponent(key)}/dismiss`;
};

const steps: Record<string, Step> = {
  billed: invoice,
  credited: credit,
  'voided a credit': async (seed) => {
    // The credit has to exist before it can be voided, as its id is part of the path.
    const { status, body } = await credit(seed);
    return status < 300 && books.post(`/api/customers/${customers[seed % 2]}/credits/${body.id}/void`, {});
  },
  'deleted an invoice': async (seed) => {
    const { status, body } = await invoice(seed);
    return status === 201 && books.delete(`/api/invoices/${body.id}`);
  },
  // The same entry is sent again with the other class. Its 11.11 must leave one class and arrive
  // in the other, and never be counted in both or in neither.
  retagged: async (seed) => {
    const entry = (class_id: number) => ({
      ...{ transaction_date: today, class_id },
      lines: [
        { account_id: account('Expense'), debit: 11.11 },
        { account_id: account('Bank'), credit: 11.11 },
      ],
    });
    const { status, body } = await books.post('/api/transactions', entry(classes[seed % 2]!));
    return status === 201 && books.put(`/api/transactions/${body.id}`, entry(classes[(seed + 1) % 2]!));
  },
  // Seeds of equal parity rename the same customer, while invoices and credits for that customer
  // are being made.
  renamed: (seed) => books.put(`/api/customers/${customers[seed % 2]}`, { customer_name: `Customer of ${seed}` }),
  'read all tabs': async () => {
    const answers = await Promise.all(tabs.map((path) => books.get(path)));
    return answers.every(({ status }) => status === 200);
  },
  'dismissed and restored': async () => {
    const path = await flag();
    // Both requests go to the same flag at once, so either may come first. Only the answer to the
    // dismissal is returned; the other is awaited and dropped.
    const [dismissed] = await Promise.all([books.post(path, { note: 'Two deliveries' }), books.delete(path)]);
    return dismissed;
  },
  'recorded a test': () => books.post(`/api/cfo/covenants/${covenant.id}/tests`, { test_date: today }),
  'saved the scenario': (seed) => books.put(`/api/cfo/scenarios/${scenario.id}`, scenarioOf(seed)),
};

test('people who read while others bill see all of the income statement, and nothing old', async () => {
  await letCrowdTakeSteps(8, steps);

  // Reads the tabs one by one and keeps their order, which both the comparison and the `slice(0,
  // 3)` below depend on.
  const read = async () => {
    const answers: any[] = [];
    for (const path of tabs) answers.push((await books.get(path)).body);
    return answers;
  };
  // These answers must be read before the invalidation. They are what the server had kept, and the
  // second reading is what it computes without them.
  const kept = await read();
  await books.post('/api/reports/invalidate-cache');
  assert.deepEqual(kept, await read());

  const { Total } = await readStatement(books.companyId, 'income-statement', { dateFrom: since, dateTo: today });
  for (const { dimension, members, unassigned, tie_out } of kept.slice(0, 3) as Profitability[]) {
    // Each contribution is rounded to whole cents before adding, so floating-point remainders
    // can't spoil the exact comparison. The unassigned part is included because activity without a
    // customer, product or class still belongs to the income statement.
    const cents = [...members, unassigned].map(({ contribution }: Member) => Math.round(contribution * 100));
    const sum = cents.reduce((total, each) => total + each, 0) / 100;
    // The sum is worked out here as well as read from `tie_out`, so the report's own claim to
    // agree isn't the only evidence. The dimension is the message, to show which report failed.
    assert.deepEqual([sum, tie_out.ties], [Total, true], dimension);
  }

  const { tests } = (await books.get(`/api/cfo/covenants/${covenant.id}/tests`)).body;
  // Every recorded test has the same covenant and date, so however many people record one, a
  // single row may remain.
  assert.equal(tests.length, 1);
  const { scenarios } = (await books.get('/api/cfo/scenarios')).body;
  const saved: WhatIfScenario = scenarios[0];
  // 'Plan ' has five characters, so what follows is the seed: 'Plan 3' gives 3. The other fields
  // are then checked against that seed, whichever save came last. A name from one save with labels
  // from another would fail.
  const seed = Number(saved.name.slice(5));
  const { name, description, horizon_weeks } = saved;
  assert.deepEqual(
    { name, description, horizon_weeks, labels: saved.adjustments.map(({ label }) => label) },
    { name: `Plan ${seed}`, description: `By ${seed}`, horizon_weeks: 10 + seed, labels: [`Of ${seed}`, `Of ${seed}`] },
  );
});
