// Colleagues plan, post and take back the same months while the assets are corrected and the lock date moves. Whatever is refused, each month has one
// entry or none, and the register says what the accounts say.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { letCrowdWork } from '../../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { checkReview } from '../../../../tools/testing/review.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import type { AssetRegister, DepreciationPeriod } from '../../common/depreciation.ts';

const owner = await (await startTestServer()).register();
/**
 * The SQL checks at the end look at whole tables, without a company in their conditions, so no
 * other company may have assets or entries in this database.
 */
const books = await owner.createCompany();

test('each month of an asset is in the books once or not at all', async () => {
  const ids: number[] = [];
  for (const depreciation_method of ['straight-line', 'declining-balance']) {
    const asset = { asset_name: 'Van', purchase_date: '2024-01-20', purchase_cost: 10_000, useful_life_years: 2 };
    const { body } = await books.post('/api/accountant/fixed-assets', { ...asset, depreciation_method });
    ids.push(body.asset.id);
    await books.post(`/api/fixed-assets/${body.asset.id}/generate-schedule`);
  }
  // Names of the steps that worked at least once. Without them the test could pass although nearly
  // everything was refused.
  const succeeded = new Set<string>();
  const refusals = new Set<string>();
  const work = async (seed: number) => {
    const below = randomNumbers(seed);
    for (let step = 0; step < 25; step++) {
      const path = `/api/fixed-assets/${ids[below(ids.length)]}`;
      const steps = {
        plan: () => books.post(`${path}/generate-schedule`),
        // The schedule is read first and posted in a second request, which leaves the others time
        // to post or replan the same periods.
        post: async () => {
          const periods = (await books.get(`${path}/schedule`)).body as DepreciationPeriod[];
          const open = periods.filter((period) => !period.posted).map(({ id }) => id);
          // With nothing open `below` still gets 1, the choice is empty and the server refuses it.
          // With 24 open, a first of 5 and a draw of 2, `slice(5, 8)` sends three periods.
          const first = below(open.length || 1);
          return books.post(`${path}/post-depreciation`, { schedule_ids: open.slice(first, first + 1 + below(3)) });
        },
        change: async () => {
          const { assets } = (await books.get('/api/accountant/fixed-assets')).body as AssetRegister;
          const asset = assets.find(({ id }) => path.endsWith(`/${id}`));
          // The cost lies between 10,000 and 11,500 and the life between 1 and 3 years, so a
          // correction often meets months that are posted already.
          const terms = { purchase_cost: 10_000 + 500 * below(4), useful_life_years: 1 + below(3) };
          return books.put(path, { ...asset, ...terms });
        },
        'take back': () => books.post(`${path}/take-back-depreciation`),
        // Moves back and forth between 2024-01-15 and 2024-06-15, among the first months of the
        // schedules.
        lock: () => books.put('/api/settings/lock-date', { lock_date: `2024-0${1 + below(6)}-15` }),
      };
      // Posting is listed three times, so it is drawn in three of seven steps and there is
      // something to take back.
      const names = ['plan', 'post', 'post', 'post', 'change', 'take back', 'lock'] as const;
      const name = names[below(names.length)]!;
      const { status, body } = await steps[name]();
      // Being refused is part of the game; a status of 500 or more is a fault of the server.
      assert.ok(status < 500, `${name}: ${JSON.stringify(body)}`);
      if (status < 300) succeeded.add(name);
      else refusals.add(`${name} ${status}`);
    }
  };
  // Answers the steps that haven't succeeded yet, which is an empty list once each of them has.
  await letCrowdWork(8, work, () =>
    ['plan', 'post', 'change', 'take back', 'lock'].filter((name) => !succeeded.has(name)),
  );
  assert.ok(refusals.size > 0, 'They got into each other’s way');

  const { rows: months } = await query(
    `SELECT asset_id, date_trunc('month', period_date) AS month FROM depreciation_schedules
     GROUP BY 1, 2 HAVING count(*) > 1`,
  );
  assert.deepEqual(months, [], 'No month is planned twice');
  // The full join keeps what has no partner on either side. Amount and date are part of the join,
  // so an entry with a wrong amount shows up too. Periods that are neither posted nor linked are
  // left out, because AND binds before OR.
  const { rows: entries } = await query(
    `SELECT entry.id AS entry_id, period.id AS period_id FROM depreciation_schedules period
     FULL JOIN transactions entry ON entry.id = journal_entry_id AND entry.total_amount = depreciation_amount
       AND entry.transaction_date = period_date
     WHERE entry.id IS NULL AND posted OR period.id IS NULL`,
  );
  assert.deepEqual(entries, [], 'Each posted month has its entry, and each entry its month');
  const { rows: assets } = await query(
    `SELECT sum(accumulated_depreciation)::float8 AS recorded, (
       SELECT sum(depreciation_amount) FILTER (WHERE posted)::float8 FROM depreciation_schedules) AS posted
     FROM fixed_assets`,
  );
  const { recorded, posted } = assets[0];
  assert.equal(recorded, posted);
  // Credits are negative here. If everything was taken back in the end, no account may have a
  // balance.
  const balances = recorded > 0 ? { 'Accumulated Depreciation': -recorded, Depreciation: recorded } : {};
  assert.deepEqual(await readBalances(books.companyId), balances);

  // What is left is written off to the last cent.
  await books.put('/api/settings/lock-date', { lock_date: null });
  for (const id of ids) {
    // Planned anew, because a correction may have changed cost or life since the last plan.
    await books.post(`/api/fixed-assets/${id}/generate-schedule`);
    const periods = (await books.get(`/api/fixed-assets/${id}/schedule`)).body as DepreciationPeriod[];
    const schedule_ids = periods.filter((period) => !period.posted).map((period) => period.id);
    if (schedule_ids.length > 0) await books.post(`/api/fixed-assets/${id}/post-depreciation`, { schedule_ids });
  }
  assert.equal((await books.get('/api/accountant/fixed-assets')).body.summary.netBookValue, 0);
  await checkReview(books.companyId);
});
