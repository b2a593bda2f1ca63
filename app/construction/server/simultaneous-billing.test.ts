// Many people open jobs, bill them, release retainage and delete drafts at once. Whatever is refused, each job's applications run
// from 1 without a gap, and what they withhold is held or billed once.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer } from '../../../tools/testing/session.ts';
import { query } from '../../frame/server/database.ts';

/**
 * Workers take random steps through the API against one company, each worker with a seed of its
 * own, and SQL then looks for jobs whose figures don't fit together. Refusals are expected on the
 * way, since the workers go for the same few rows; only a status of 500 fails a step. By default
 * each call of `work` takes 25 steps, and SURVIVAL_ROUNDS multiplies that.
 */
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 25;
const server = await startTestServer();
const books = await (await server.register()).createCompany();
const { companyId } = books;

test('numbers are unique, applications have no gap, and retainage is billed once', async () => {
  const customer_id = (await books.post('/api/customers', { customerName: 'Owner' })).body.id;
  const succeeded = new Set<string>();
  // Picks among the four newest rows, so that workers collide. With two rows, 3 gives 3 % 2 = 1,
  // the second newest. Without rows the index is NaN and the id 0, which no SERIAL column hands
  // out by itself.
  const latest = async (table: string, among: number, condition = 'TRUE') => {
    const text = `SELECT id FROM ${table} WHERE company_id = $1 AND ${condition} ORDER BY id DESC LIMIT 4`;
    const { rows } = await query<{ id: number }>(text, [companyId]);
    return rows[among % rows.length]?.id ?? 0;
  };
  const work = async (seed: number) => {
    const below = randomNumbers(seed);
    const steps: Record<string, () => Promise<Answer>> = {
      // At 7.5 percent most amounts don't withhold whole cents: 10.10 gives 0.7575, so rounding is
      // put to the test as well.
      open: () => books.post('/api/construction/jobs', { job_name: 'Job', customer_id, retainage_percent: 7.5 }),
      bill: async () =>
        books.post(`/api/construction/jobs/${await latest('cn_jobs', below(4))}/pay-apps`, {
          lines: [{ description: 'Work', this_period: 1 + below(5000) / 100 }],
        }),
      release: async () =>
        books.post(`/api/construction/jobs/${await latest('cn_jobs', below(4))}/release-retainage`, {}),
      // The draft may belong to an application or to a release, whose row then goes with it.
      unbill: async () => books.delete(`/api/invoices/${await latest('invoices', below(4), "status = 'draft'")}`),
      issue: async () => books.post(`/api/invoices/${await latest('invoices', below(4), "status = 'draft'")}/send`, {}),
    };
    // Repeated names weigh more: three steps in eight bill, two delete a draft.
    const kinds = ['open', 'bill', 'bill', 'bill', 'release', 'unbill', 'unbill', 'issue'];
    for (let step = 0; step < stepsEach; step += 1) {
      const name = kinds[below(kinds.length)]!;
      const { status, body } = await steps[name]!();
      assert.notEqual(status, 500, `${name}: ${body.error}`);
      if (status < 300) succeeded.add(name);
    }
  };
  // Names the kinds of step that haven't succeeded yet, for any worker.
  await letCrowdWork(8, work, () =>
    ['open', 'bill', 'release', 'unbill', 'issue'].filter((name) => !succeeded.has(name)),
  );

  // Numbers are unique within a job, so a count below the highest number shows a gap: 1, 2 and 4
  // count 3 but reach 4. Without a release the second comparison is null and only the first
  // decides. A job has one release at most, so max() merely folds its repeated total.
  const { rows: wrong } = await query(
    `SELECT job_number, count(application.id), max(application_number), sum(retainage_this_period) AS withheld,
       max(released.total_amount) AS released
     FROM cn_jobs job JOIN cn_pay_apps application ON job_id = job.id
       LEFT JOIN cn_retainage_releases release ON release.job_id = job.id
       LEFT JOIN invoices released ON released.id = release.invoice_id
     WHERE job.company_id = $1 GROUP BY job.id
     HAVING count(application.id) <> max(application_number) OR sum(retainage_this_period) <> max(released.total_amount)`,
    [companyId],
  );
  assert.deepEqual(wrong, []);
  // Work of 50.00 without stored materials at 7.5 percent withholds 3.75, so the invoice must ask
  // for 46.25.
  const { rows: unlike } = await query(
    `SELECT application.id FROM cn_pay_apps application JOIN invoices ON invoices.id = invoice_id
     WHERE application.company_id = $1
       AND total_amount <> this_period_total + materials_stored_total - retainage_this_period`,
    [companyId],
  );
  assert.deepEqual(unlike, [], 'Each application asks for what it says');
  await checkReceivables(companyId);
});
