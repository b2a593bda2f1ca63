/*
 * Asks a running test server for profitability and checks the answers against figures that can be
 * worked out by hand. The tests share one server and one registered owner, but each opens a
 * company of its own, so that their books don't mix. openJoinery fills such a company through the
 * API and hands back helpers to sell, post and read; figures boils an answer down to what the
 * assertions compare.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readStatement } from '../../../../tools/testing/reports.ts';
import { type Answer, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import type { Dimension, Member, Profitability } from '../../common/profitability/profitability.ts';
import { comparisonPeriod } from './profitability.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Stops at a refused request and shows the server's answer, so that a failed set-up isn't taken
 * for wrong figures later.
 */
const done = async (answer: Promise<Answer>) => {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
};

/** A joinery that sells chairs from stock and charges for their delivery. */
async function openJoinery() {
  const books = await owner.createCompany();
  const create = (path: string, body: object) => done(books.post(path, body));
  const accounts: { id: number; account_type: string }[] = await done(books.get('/api/accounts'));
  const account = (type: string) => accounts.find((each) => each.account_type === type)!.id;
  const chair = (await create('/api/products', { name: 'Chair', unit_price: 100, cost: 40, track_inventory: true })).id;
  const delivery = (await create('/api/products', { name: 'Delivery', unit_price: 30 })).id;
  const hotel = (await create('/api/customers', { customer_name: 'Harbour Hotel' })).id;
  const school = (await create('/api/customers', { customer_name: 'School' })).id;
  const vendor_id = (await create('/api/vendors', { vendor_name: 'Sawmill' })).id;
  // Ten chairs at 40 go into stock before anything is sold. Buying them changes no figure below;
  // each chair sold later brings its 40 into the cost of goods.
  await create('/api/bills', {
    ...{ vendor_id, bill_number: '1', bill_date: '2026-01-02', due_date: '2026-02-02' },
    items: [{ product_id: chair, quantity: 10, unit_price: 40 }],
  });
  const invoice = (customer_id: number, items: object[], rest: object = {}) =>
    create('/api/invoices', { customer_id, invoice_date: '2026-03-01', due_date: '2026-04-01', items, ...rest });
  const book = (debit: number, credit: number, amount: number, header: object = {}) =>
    create('/api/transactions', {
      ...{ transaction_date: '2026-03-05', ...header },
      lines: [
        { account_id: debit, debit: amount },
        { account_id: credit, credit: amount },
      ],
    });
  const read = (dimension: Dimension, rest = ''): Promise<Profitability> =>
    done(books.get(`/api/cfo/profitability?dimension=${dimension}&from=2026-01-01&to=2026-12-31${rest}`));
  return { books, create, account, chair, delivery, hotel, school, invoice, book, read };
}

/**
 * Amounts by name as [revenue, cogs, contribution], the unassigned rest among them. Names must
 * differ within a test, or one would overwrite the other.
 */
const figures = ({ members, unassigned }: Profitability) =>
  Object.fromEntries(
    [...members, unassigned].map((each: Member) => [each.name, [each.revenue, each.cogs, each.contribution]]),
  );

test('a customer who costs more than they bring in stands out, down to the entries', async () => {
  const { books, create, account, chair, delivery, hotel, school, invoice, book, read } = await openJoinery();
  await invoice(hotel, [
    { product_id: chair, quantity: 2, unit_price: 100 },
    { product_id: delivery, quantity: 1, unit_price: 30 },
  ]);
  // Three chairs at 30 less the discount of 9 leave an income of 81, against 3 × 40 = 120 of
  // goods.
  const cheap = await invoice(school, [{ product_id: chair, quantity: 3, unit_price: 30 }], { discount_amount: 9 });
  // Counts for the school, as the entry names it: 81 - 120 - 25 = -64. The 500 below name nobody
  // and stay unassigned.
  await book(account('Expense'), account('Bank'), 25, { entity_type: 'customer', entity_id: school });
  await book(account('Expense'), account('Bank'), 500);

  const byCustomer = await read('customer');
  assert.deepEqual(figures(byCustomer), {
    'Harbour Hotel': [230, 80, 150],
    School: [81, 120, -64],
    Unassigned: [0, 0, -500],
  });
  // Chair gets 200 from the hotel and 81 from the school, and 5 × 40 of cost. Neither expense has
  // a product, so 525 stay unassigned.
  const byProduct = await read('product');
  assert.deepEqual(figures(byProduct), {
    Chair: [281, 200, 81],
    Delivery: [30, 0, 30],
    Unassigned: [0, 0, -525],
  });
  const { Total } = await readStatement(books.companyId, 'income-statement', {
    dateFrom: '2026-01-01',
    dateTo: '2026-12-31',
  });
  // Both breakdowns come to the same net income: 150 - 64 - 500 and 81 + 30 - 525 are each -414.
  for (const { totals, tie_out } of [byCustomer, byProduct])
    assert.deepEqual([totals.contribution, tie_out.ties], [Total, true]);

  // Members come by contribution, the highest first, and Unassigned isn't among them: the second
  // is the school.
  const [, worst] = byCustomer.members;
  const cost = worst!.top_accounts.find((each) => each.account_type === 'Cost of Goods Sold')!;
  const { lines } = await done(
    books.get(
      `/api/cfo/profitability/lines?dimension=customer&key=${worst!.key}&account_id=${cost.account_id}&from=2026-01-01&to=2026-12-31`,
    ),
  );
  assert.deepEqual([lines.length, lines[0].debit, lines[0].number], [1, 120, cheap.invoice_number]);

  // A credit memo belongs to its customer as well.
  await create(`/api/customers/${hotel}/credits`, {
    credit_date: '2026-05-05',
    credit_amount: 50,
    reason: 'A scratch',
  });
  const later = await read('customer', '&compare=prior_year');
  assert.deepEqual(figures(later)['Harbour Hotel'], [180, 80, 100]);
  // Nothing was booked in 2025, so the change is the whole revenue: 230 less the memo's 50.
  assert.deepEqual(
    [later.tie_out.ties, later.compare_from, later.members[0]!.change!.revenue],
    [true, '2025-01-01', 180],
  );
});

test('goods that were given away cost something, services don’t, and returns have no margin', async () => {
  const { create, chair, hotel, school, invoice, read } = await openJoinery();
  const advice = (await create('/api/products', { name: 'Advice', unit_price: 30, cost: 25 })).id;
  // The free chair still costs the 40 it was bought for. Advice isn't tracked as stock, so its
  // cost of 25 doesn't appear.
  await invoice(hotel, [
    { product_id: chair, quantity: 1, unit_price: 0 },
    { product_id: advice, quantity: 1, unit_price: 30 },
  ]);
  assert.deepEqual(figures(await read('product')), { Advice: [30, 0, 30], Chair: [0, 40, -40], Unassigned: [0, 0, 0] });
  await create(`/api/customers/${school}/credits`, { credit_date: '2026-03-05', credit_amount: 50, reason: 'Late' });
  const returned = (await read('customer')).members.find(({ name }) => name === 'School')!;
  // With an income of -50 there is nothing to take a percentage of: both are null, where a plain
  // division would give 100.
  assert.deepEqual([returned.contribution, returned.contribution_pct, returned.gross_margin_pct], [-50, null, null]);
});

test('tags and hours find their members, and what is voided cancels itself out with them', async () => {
  const { books, create, account, hotel, invoice, book, read } = await openJoinery();
  const shop = (await create('/api/classes', { name: 'Shop' })).id;
  await book(account('Bank'), account('Income'), 70, { class_id: shop });
  const { id } = await book(account('Bank'), account('Income'), 40, { class_id: shop });
  // Voiding has to take the 40 out of Shop itself. Were the class lost on the way, Shop would show
  // 110 and Unassigned -40.
  await create(`/api/transactions/${id}/void`, {});
  assert.deepEqual(figures(await read('class')), { Shop: [70, 0, 70], Unassigned: [0, 0, 0] });

  const project = (await create('/api/projects', { name: 'Staircase', code: 'S1', customer_id: hotel })).id;
  const billed = await invoice(hotel, [{ unit_price: 300 }, { unit_price: 100 }]);
  // Ties the line of 300 to an hour of the project straight in the database. The line of 100 gets
  // none and stays unassigned, with the 70 from Shop: 170.
  const { rows } = await query<{ id: number }>(
    `WITH hours AS (
       INSERT INTO time_entries (company_id, project_id, entry_date) VALUES ($1, $2, '2026-03-01') RETURNING id
     )
     UPDATE invoice_items SET time_entry_id = hours.id FROM hours WHERE invoice_id = $3 AND unit_price = 300
     RETURNING invoice_items.id`,
    [books.companyId, project, billed.id],
  );
  assert.equal(rows.length, 1);
  const byProject = await read('project');
  assert.deepEqual(figures(byProject), { 'S1 · Staircase': [300, 0, 300], Unassigned: [170, 0, 170] });
  assert.deepEqual([byProject.members[0]!.key, byProject.members[0]!.kind], [`j:${project}`, 'time_project']);
  // The question after this is the same as before and names both days, so a kept answer could be
  // served: renaming must have put it out of use.
  await done(books.put(`/api/projects/${project}`, { name: 'Stairs' }));
  assert.equal((await read('project')).members[0]!.name, 'Stairs', 'No kept answer has the old name');
});

test('periods are compared as on all statements, and strange questions are refused', async () => {
  // A whole quarter goes back by months, from 90 days to 92, and 29 February falls back to the
  // 28th.
  const cases = [
    ['2026-01-01', '2026-03-31', 'prior_period', '2025-10-01 2025-12-31'],
    ['2024-02-01', '2024-02-29', 'prior_year', '2023-02-01 2023-02-28'],
    ['2026-01-15', '2026-02-14', 'prior_period', '2025-12-15 2026-01-14'],
  ] as const;
  for (const [from, to, compare, expected] of cases) {
    const before = comparisonPeriod({ from, to }, compare);
    assert.equal(`${before.from} ${before.to}`, expected);
  }
  const books = await owner.createCompany();
  const statuses = [];
  for (const wrong of ['?dimension=planet', '?from=2026-02-30', '?from=2026-02-01&to=2026-01-01', '/lines?key=1'])
    statuses.push((await books.get(`/api/cfo/profitability${wrong}`)).status);
  assert.deepEqual(statuses, [400, 400, 400, 400]);
  const empty = (await books.get('/api/cfo/profitability')).body;
  // With no dimension on offer the answer still comes, without members, and zero ties with zero.
  assert.deepEqual([empty.available_dimensions, empty.members, empty.tie_out.ties], [[], [], true]);
});
