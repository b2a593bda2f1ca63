/*
 * Tests the asset register and its depreciation through the HTTP routes of a running test server,
 * and the choice of accounts by a direct call. One server and one owner serve the whole run, and
 * tests stay apart by opening a company of their own. Most amounts follow from one sample asset, a
 * van for 1200 over one year, which makes 100 a month. Where depreciation is posted, the register
 * is held against the account balances.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { checkReview } from '../../../../tools/testing/review.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { AssetRegister, DepreciationPeriod } from '../../common/depreciation.ts';
import { resolveDepreciationAccounts } from './depreciation-accounts.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Opens a company with just the accounts a test names and returns helpers bound to it. Without
 * accounts, posting has nowhere to go, which one test relies on.
 */
async function openRegister(accounts: Record<string, string> = {}) {
  const books = await owner.createCompany();
  await openBooks(books.companyId);
  await addAccounts(books.companyId, accounts);
  // Fields in more replace those of the sample van, so a test states only what matters to it.
  const add = async (more = {}) => {
    const asset = {
      asset_name: 'Van',
      purchase_date: '2024-01-20',
      purchase_cost: 1200,
      useful_life_years: 1,
      ...more,
    };
    return books.post('/api/accountant/fixed-assets', asset);
  };
  const register = async () => (await books.get('/api/accountant/fixed-assets')).body as AssetRegister;
  const schedule = async (id: number) =>
    (await books.get(`/api/fixed-assets/${id}/schedule`)).body as DepreciationPeriod[];
  return { books, add, register, schedule };
}

async function addAccounts(companyId: number, accounts: Record<string, string>): Promise<void> {
  for (const [name, type] of Object.entries(accounts))
    await query('INSERT INTO accounts (company_id, account_name, account_type) VALUES ($1, $2, $3)', [
      companyId,
      name,
      type,
    ]);
}

/**
 * The least that posting needs: an expense account and a fixed asset account whose names are
 * recognized.
 */
const chart = { Depreciation: 'Expense', 'Accumulated Depreciation': 'Fixed Asset' };

test('a van is depreciated, a wrong month taken back, and register and balance sheet agree', async () => {
  const { books, add, register, schedule } = await openRegister(chart);
  const { id } = (await add()).body.asset;
  const path = `/api/fixed-assets/${id}`;
  assert.equal((await books.post(`${path}/generate-schedule`)).body.periods, 12);
  const periods = await schedule(id);
  // Takes positions in the schedule as first generated: 0 is January 2024, 1 is February. The ids
  // are kept from then, so later calls can also name a period that has since been posted or
  // replaced.
  const post = (...chosen: number[]) =>
    books.post(`${path}/post-depreciation`, { schedule_ids: chosen.map((index) => periods[index]!.id) });

  // The months are chosen out of order and January is skipped, yet each gets its own entry, dated
  // at the end of its month.
  const posted = await post(2, 1);
  assert.deepEqual([posted.body.total_depreciation, posted.body.periods_posted], [200, 2]);
  assert.deepEqual(await readBalances(books.companyId), { Depreciation: 200, 'Accumulated Depreciation': -200 });
  const { rows: entries } = await query(
    'SELECT id, transaction_date, description FROM transactions WHERE company_id = $1 ORDER BY transaction_date',
    [books.companyId],
  );
  assert.deepEqual(
    entries.map(({ transaction_date, description }) => [transaction_date, description]),
    [
      ['2024-02-29', 'Depreciation February 2024: Van'],
      ['2024-03-31', 'Depreciation March 2024: Van'],
    ],
  );
  // An entry made by depreciation cannot be voided by itself, as the schedule would still call the
  // month posted.
  assert.match((await books.post(`/api/transactions/${entries[0].id}/void`)).body.error, /belongs to/);
  // One posted month among the chosen refuses the whole request, so January stays open.
  assert.match((await post(0, 1)).body.error, /posted already/);
  assert.equal((await books.post(`${path}/post-depreciation`, {})).status, 400);

  await books.put('/api/settings/lock-date', { lock_date: '2024-01-31' });
  // January falls in the locked time, and April is refused along with it.
  assert.equal((await post(0, 3)).status, 403);
  // Generating again replaces only the open months, 12 less the 2 posted. The posted ones keep
  // their ids.
  assert.equal((await books.post(`${path}/generate-schedule`)).body.periods, 10);
  assert.deepEqual(
    (await schedule(id)).filter((period) => period.posted).map((period) => period.id),
    [periods[1]!.id, periods[2]!.id],
  );

  const takeBack = (index: number) => books.post(`${path}/take-back-depreciation`, { schedule_id: periods[index]!.id });
  // Months are taken back from the latest on. Once March is open again, February is the last one,
  // which the second attempt at March is told.
  assert.equal((await takeBack(1)).body.error, 'Only the last period, March 2024, can be taken back');
  assert.equal((await takeBack(2)).status, 200);
  assert.match((await takeBack(2)).body.error, /Only the last period, February 2024/);
  assert.deepEqual((await register()).summary, { totalCost: 1200, totalDepreciation: 100, netBookValue: 1100 });
  assert.deepEqual(await readBalances(books.companyId), { Depreciation: 100, 'Accumulated Depreciation': -100 });
  await checkReview(books.companyId);
});

test('the register lists all assets, counts those in service, and is open to whom the books are', async () => {
  const { books, add, register, schedule } = await openRegister();
  // Each case breaks one rule and leaves the rest of the van valid. 1200.01 is one cent above the
  // cost, and 101 is one year above the longest life.
  for (const wrong of [
    { asset_name: ' ' },
    { purchase_date: '' },
    { purchase_cost: 0 },
    { salvage_value: 1200.01 },
    { salvage_value: -1 },
    { useful_life_years: 0 },
    { useful_life_years: 101 },
    { depreciation_method: 'guessed' },
  ])
    assert.equal((await add(wrong)).status, 400, JSON.stringify(wrong));
  const { asset } = (await add({ purchase_date: '2020-01-01', purchase_cost: 50 })).body;
  assert.deepEqual([asset.salvage_value, asset.depreciation_method], ['0.00', 'straight-line']);
  await books.put(`/api/fixed-assets/${asset.id}`, { ...asset, disposal_date: '2021-01-01' });
  const { id } = (await add({ asset_name: 'Oven' })).body.asset;
  const { assets, summary } = await register();
  // The sold van is still listed, but only the oven's 1200 counts in the sum. The oven comes first
  // because it was bought later.
  assert.deepEqual([assets.map((listed) => listed.asset_name), summary.netBookValue], [['Oven', 'Van'], 1200]);
  await books.post(`/api/fixed-assets/${id}/generate-schedule`);
  const chosen = { schedule_ids: [(await schedule(id))[0]!.id] };
  // This company has no depreciation accounts, and the refusal names the one to create.
  assert.match(
    (await books.post(`/api/fixed-assets/${id}/post-depreciation`, chosen)).body.error,
    /"Depreciation Expense"/,
  );

  // The same owner may read the register of one company while working in another, but a schedule
  // and changes are bound to the current company.
  const elsewhere = await owner.createCompany();
  assert.equal(
    (await elsewhere.get(`/api/accountant/fixed-assets?companyId=${books.companyId}`)).body.assets.length,
    2,
  );
  assert.deepEqual((await elsewhere.get(`/api/fixed-assets/${id}/schedule`)).body, []);
  assert.equal((await elsewhere.post(`/api/fixed-assets/${id}/generate-schedule`)).status, 404);
  const stranger = await (await server.register()).createCompany();
  const refusal = await stranger.get(`/api/accountant/fixed-assets?companyId=${books.companyId}`);
  assert.deepEqual([refusal.status, refusal.body.error], [403, 'Access denied to this company']);
});

test('an asset is corrected, sold in the middle of a year, or deleted when it was entered by mistake', async () => {
  const { books, add, register, schedule } = await openRegister(chart);
  // 150 was depreciated before these books: January's 100 and half of February. The schedule
  // therefore starts with the 50 left for February.
  const first = (await add({ prior_depreciation: 150 })).body.asset;
  const path = `/api/fixed-assets/${first.id}`;
  const listed = async () => (await register()).assets[0]!;
  // Sends the listed asset back with its current updated_at, as a form would, so only the given
  // fields differ.
  const change = async (more: object) => books.put(path, { ...(await listed()), ...more });
  const amounts = async () => (await schedule(first.id)).map((period) => Number(period.depreciation_amount));
  const post = async (count: number) => {
    const open = (await schedule(first.id)).filter((period) => !period.posted).slice(0, count);
    return books.post(`${path}/post-depreciation`, { schedule_ids: open.map(({ id }) => id) });
  };
  await books.post(`${path}/generate-schedule`);
  assert.deepEqual(await amounts(), [50, ...Array(10).fill(100)]);
  assert.equal((await post(2)).status, 200);

  // The months that are left make up for the higher cost.
  assert.equal((await change({ purchase_cost: 2400 })).status, 200);
  // At 2400 a month costs 200. By the end of April 800 should be recorded, and 150 + 50 + 100 =
  // 300 is, so April takes 500.
  assert.deepEqual(await amounts(), [50, 100, 500, ...Array(8).fill(200)]);
  // first still carries the updated_at from before the last change, so it is refused as outdated.
  assert.equal((await books.put(path, { ...first, purchase_cost: 2000 })).status, 409);
  // 300 is recorded already, one more than the new cost allows.
  assert.match((await change({ purchase_cost: 299 })).body.error, /More depreciation is recorded/);
  assert.equal((await change({ disposal_date: '2024-01-19' })).status, 400);
  // The month of the sale gets no depreciation, so a sale in March contradicts the posted March.
  assert.match((await change({ disposal_date: '2024-03-31' })).body.error, /March 2024 is posted/);
  assert.equal((await books.delete(path)).status, 400);

  // The body holds one field and no updated_at. The other fields stay as stored, and the schedule
  // now ends with May.
  assert.equal((await books.put(path, { disposal_date: '2024-06-15' })).status, 200);
  assert.deepEqual(await amounts(), [50, 100, 500, 200]);
  assert.deepEqual((await register()).summary.netBookValue, 0);
  // An explicit null puts the asset back in service, and the months cut off by the sale return.
  assert.equal((await change({ disposal_date: null })).status, 200);
  // The open months are April with 500 and eight months of 200.
  assert.equal((await post(99)).body.total_depreciation, 2100);
  assert.equal((await register()).summary.netBookValue, 0);
  // The books show 2250, not 2400, because the 150 from before was never posted here.
  assert.deepEqual(await readBalances(books.companyId), { Depreciation: 2250, 'Accumulated Depreciation': -2250 });

  const mistake = (await add({ asset_name: 'Vam' })).body.asset;
  await books.post(`/api/fixed-assets/${mistake.id}/generate-schedule`);
  const elsewhere = await owner.createCompany();
  assert.equal((await elsewhere.delete(`/api/fixed-assets/${mistake.id}`)).status, 404);
  assert.equal((await elsewhere.put(`/api/fixed-assets/${mistake.id}`, mistake)).status, 404);
  assert.equal((await books.delete(`/api/fixed-assets/${mistake.id}`)).status, 200);
  assert.equal((await register()).assets.length, 1);
  await checkReview(books.companyId);
});

test('all that is due is posted at once, by whoever is first', async () => {
  const { books, add, register, schedule } = await openRegister(chart);
  const month = todayLocal().slice(0, 7);
  const terms = { purchase_cost: 1200, useful_life_years: 1 };
  const ids: number[] = [];
  // The first asset started two months ago and the second one month ago, both on the first day, so
  // their past months are due in full.
  for (const purchase_date of [addMonths(`${month}-01`, -2), addMonths(`${month}-01`, -1)]) {
    const { id } = (await add({ ...terms, purchase_date })).body.asset;
    await books.post(`/api/fixed-assets/${id}/generate-schedule`);
    ids.push(id);
  }
  const colleague = await books.addMember('accountant');
  const postDue = (session: typeof colleague) => session.post('/api/fixed-assets/post-due', { asset_ids: ids });
  // A month falls due on its last day. On that day the current month counts for both assets, 3 + 2
  // months at 100; on other days it is 2 + 1.
  const isMonthOver = addDays(todayLocal(), 1).slice(0, 7) !== month;
  const due = isMonthOver ? 500 : 300;
  assert.equal(
    (await register()).assets.reduce((sum, asset) => sum + Number(asset.due_depreciation), 0),
    due,
  );
  // Both requests start together. One posts everything, and the other finds nothing left and is
  // refused, so the balances hold the amount once.
  const answers = await Promise.all([postDue(books), postDue(colleague)]);
  assert.deepEqual(answers.map(({ status }) => status).sort(), [200, 400]);
  assert.deepEqual(await readBalances(books.companyId), { Depreciation: due, 'Accumulated Depreciation': -due });
  assert.equal((await schedule(ids[0]!)).filter(({ posted }) => posted).length, isMonthOver ? 3 : 2);
  assert.equal(
    (await (await owner.createCompany()).post('/api/fixed-assets/post-due', { asset_ids: ids })).status,
    404,
  );
});

test('the accounts are found by their names', async () => {
  const { companyId } = await openBooks();
  // The number is the third value of an account. In the first case the general expense account
  // wins over one for vehicles with a lower number, while the accumulated account follows the
  // category. In the second an account of a wrong type is passed over, and upper and lower case do
  // not matter. In the third "Equipment" is enough to match "IT Equipment".
  const cases: [accounts: string[][], category: string, expense: string | null, accumulated: string | null][] = [
    [
      [
        ['Depreciation Expense', 'Expense', '6100'],
        ['Depreciation Expense - Vehicles', 'Expense', '6050'],
        ['Accumulated Depreciation', 'Fixed Asset', '1750'],
        ['Accumulated Depreciation - Vehicles', 'Fixed Asset', '1760'],
      ],
      'Vehicles',
      'Depreciation Expense',
      'Accumulated Depreciation - Vehicles',
    ],
    [
      [
        ['Depreciation Expense Reserve', 'Other Current Asset', '1'],
        ['Vehicle depreciation expense', 'Other Expense', '2'],
        ['Accumulated Depreciation - Buildings', 'Fixed Asset', '1'],
        ['Accumulated Depreciation', 'Fixed Asset', '2'],
      ],
      'Land',
      'Vehicle depreciation expense',
      'Accumulated Depreciation',
    ],
    [
      [
        ['Depreciation', 'Expense', ''],
        ['Accumulated Depreciation', 'Fixed Asset', '1'],
        ['Accumulated Depreciation - Equipment', 'Fixed Asset', '2'],
      ],
      'IT Equipment',
      'Depreciation',
      'Accumulated Depreciation - Equipment',
    ],
    [[['Depreciation', 'Other Asset', '']], '', null, null],
  ];
  for (const [accounts, category, expense, accumulated] of cases) {
    // Accounts of the case before would otherwise be candidates too.
    await query('DELETE FROM accounts WHERE company_id = $1', [companyId]);
    const { rows } = await query<{ id: number; account_name: string }>(
      `INSERT INTO accounts (company_id, account_name, account_type, account_number)
       SELECT $1, name, type, number FROM unnest($2::text[], $3::text[], $4::text[]) AS account (name, type, number)
       RETURNING id, account_name`,
      [companyId, ...[0, 1, 2].map((column) => accounts.map((account) => account[column]))],
    );
    const nameOf = (id: number | null) => rows.find((account) => account.id === id)?.account_name ?? null;
    const found = await resolveDepreciationAccounts(companyId, { category });
    assert.deepEqual([nameOf(found.expenseAccountId), nameOf(found.accumulatedAccountId)], [expense, accumulated]);
  }
});
