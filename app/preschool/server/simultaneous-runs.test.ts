// Several people bill the same month, add and remove charges and delete drafts at once. Each family and agency has one invoice for
// the month, and each charge stands on one.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer } from '../../../tools/testing/session.ts';
import { query } from '../../frame/server/database.ts';

/**
 * Sets workers against each other on one company and then compares the invoices in the database
 * with what they should come to. The server, the company and its session are made once, before the
 * test, and shared by the workers. Each worker draws its steps from its own seed, and the requests
 * of several overlap on the same two months. SURVIVAL_ROUNDS multiplies the 12 steps of a worker
 * for longer runs.
 */
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 12;
const server = await startTestServer();
const books = await (await server.register()).createCompany();
const { companyId } = books;

test('no family is billed twice for a month, and no charge', async () => {
  const agency = (await books.post('/api/customers', { customerName: 'Agency' })).body.id;
  const children: number[] = [];
  for (let family = 0; family < 6; family += 1) {
    const family_customer_id = (await books.post('/api/customers', { customerName: `Family ${family}` })).body.id;
    const child = {
      family_customer_id,
      first_name: 'A',
      last_name: 'B',
      tuition_override: 500,
      start_date: '2026-01-01',
    };
    const subsidy = { subsidy_agency_customer_id: agency, subsidy_monthly_amount: 100 };
    // For an even family, family % 2 is 0, and spreading 0 adds no fields. So families 1, 3 and 5
    // have a subsidy of 100 and the others have none.
    children.push((await books.post('/api/preschool/children', { ...child, ...(family % 2 && subsidy) })).body.id);
  }
  // Collects the kinds of step that went through at least once, over all workers. Without it the
  // test could pass although, say, each deletion was refused.
  const succeeded = new Set<string>();
  // Picks a row that meets the condition at this moment. Another worker may bill or delete it
  // before the request that uses its id arrives, and the requests have to cope with that.
  const among = async (table: string, condition: string, place: number) => {
    const { rows } = await query<{ id: number }>(`SELECT id FROM ${table} WHERE company_id = $1 AND ${condition}`, [
      companyId,
    ]);
    // Without rows, place % 0 is NaN, the lookup finds nothing and the id becomes 0, so the
    // request asks for a row that isn't there instead of failing here.
    return rows[place % rows.length]?.id ?? 0;
  };
  const work = async (seed: number) => {
    const below = randomNumbers(seed);
    const month = () => ['2026-02', '2026-03'][below(2)]!;
    const steps: Record<string, () => Promise<Answer>> = {
      charge: () =>
        books.post('/api/preschool/charges', {
          ...{ child_id: children[below(children.length)], charge_type: 'supply', description: 'Paint' },
          ...{ amount: 1 + below(20), charge_date: `${month()}-10` },
        }),
      uncharge: async () =>
        books.delete(`/api/preschool/charges/${await among('ps_charges', 'invoice_id IS NULL', below(50))}`),
      draft: () => books.post('/api/preschool/tuition-run', { month: month(), preview: false, status: 'draft' }),
      post: () => books.post('/api/preschool/tuition-run', { month: month(), preview: false, status: 'unpaid' }),
      unbill: async () => books.delete(`/api/invoices/${await among('invoices', "status = 'draft'", below(50))}`),
    };
    // A kind that stands here twice is drawn twice as often: charges, drafts and unbilling 2 times
    // in 8, the others once.
    const kinds = ['charge', 'charge', 'uncharge', 'draft', 'draft', 'post', 'unbill', 'unbill'];
    for (let step = 0; step < stepsEach; step += 1) {
      const name = kinds[below(kinds.length)]!;
      const { status, body } = await steps[name]!();
      // Refusals are expected when workers get in each other's way, such as for a charge that was
      // billed meanwhile. Only a status of 500 fails the test.
      assert.notEqual(status, 500, `${name}: ${body.error}`);
      if (status < 300) succeeded.add(name);
      // A run may answer well and still list failures. None of them may show the database's own
      // message about a unique key: a collision has to be met before it gets that far.
      for (const failure of body.failures ?? []) assert.doesNotMatch(failure.error, /duplicate key|went wrong/);
    }
  };
  // The last function names the kinds of step that haven't succeeded yet.
  await letCrowdWork(8, work, () =>
    ['charge', 'uncharge', 'draft', 'post', 'unbill'].filter((name) => !succeeded.has(name)),
  );

  // Works out anew what each family's invoice should come to: 500 of tuition, less the subsidy,
  // plus the charges that point to it. For family 1 with charges of 7 and 12 that is 500 - 100 +
  // 19 = 419. A charge billed twice, or one marked as billed without its line, makes the two sums
  // differ.
  const { rows: wrong } = await query(
    `SELECT billed.invoice_id, total_amount, lines FROM ps_billed_invoices billed JOIN invoices ON invoices.id = billed.invoice_id
       CROSS JOIN LATERAL (
         SELECT 500 - COALESCE((
           SELECT sum(subsidy_monthly_amount) FROM ps_children WHERE family_customer_id = billed_customer_id
         ), 0) + COALESCE((SELECT sum(amount) FROM ps_charges WHERE invoice_id = invoices.id), 0) AS lines
       ) owed
     WHERE billed.company_id = $1 AND kind = 'family' AND total_amount <> lines`,
    [companyId],
  );
  assert.deepEqual(wrong, [], 'Each invoice bills the month and the charges that name it');
  // Tuition runs are the only step here that writes invoices, so one without its mark in
  // ps_billed_invoices was left behind by a run that was cut short.
  const { rows: stray } = await query(
    `SELECT id FROM invoices WHERE company_id = $1 AND id NOT IN (SELECT invoice_id FROM ps_billed_invoices)`,
    [companyId],
  );
  assert.deepEqual(stray, []);
  await checkReceivables(companyId);
});
