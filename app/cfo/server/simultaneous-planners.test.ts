// Eight people save one budget, post it, choose default forecasts, add and delete scenarios and keep snapshots, while they post
// and void entries and close a year. Whatever happens, nothing is a mixture of two people's work, and no kept answer is older
// than the books.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { letCrowdTakeSteps, type Step } from '../../../tools/testing/crowd.ts';
import { readStatement } from '../../../tools/testing/reports.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import { closeFiscalYear } from '../../ledger/server/year-end/year-end.ts';
import type { ForecastRun } from '../common/forecast/forecast.ts';

/**
 * The steps and the test below share this one server and company, so whatever a step leaves behind
 * is still there when the checks run.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany();
const { companyId, accounts } = await openBooks(books.companyId);
const today = todayLocal();
/**
 * The budget and the year-end close both fall in the calendar year before today's, while
 * forecasts, the overview and the balance sheet are read as of today.
 */
const lastYear = Number(today.slice(0, 4)) - 1;

const budgetId = (await books.post('/api/budgets', { name: 'Plan', fiscal_year: lastYear })).body.id;
/**
 * Created one after the other, so the order of the ids is fixed and `seed % 2` picks the same
 * forecast for the same seed. Forecasts made by the step that creates a default never join this
 * list, yet compete for the same default.
 */
const forecastIds: number[] = [];
for (const name of ['One', 'Two']) forecastIds.push((await books.post('/api/forecasts', { name })).body.id);

const planned = [accounts.Sales, accounts.Rent, accounts.Travel];
/**
 * Day 28 exists in each month, so no leap year matters. Three months for three accounts make the
 * nine lines the test counts later.
 */
const months = ['01', '02', '03'].map((month) => ({
  period_start: `${lastYear}-${month}-01`,
  period_end: `${lastYear}-${month}-28`,
}));

const steps: Record<string, Step> = {
  'saved the budget': (amount) => {
    // One save gives the same amount to all nine lines. That makes the amount the mark of a save:
    // lines with two different amounts can only come from two saves.
    const lines = planned.flatMap((account_id) => months.map((month) => ({ account_id, ...month, amount })));
    return books.post(`/api/budgets/${budgetId}/lines`, { lines, amend: true });
  },
  'posted the budget': async () => {
    await books.put(`/api/budgets/${budgetId}`, { status: 'approved' });
    return books.post(`/api/budgets/${budgetId}/post-to-gl`, {});
  },
  'chose a default': (seed) => books.put(`/api/forecasts/${forecastIds[seed % 2]}`, { is_default: true }),
  'created a default': (seed) => books.post('/api/forecasts', { name: `Of ${seed}`, is_default: true }),
  'deleted a scenario': async (seed) => {
    // The scenario is created first because both racing calls need its id. The adjustment may
    // arrive before or after the deletion, so its own answer is ignored and only the deletion's is
    // returned. What counts is that no adjustment labelled 'Gone' is left at the end.
    const path = `/api/forecasts/${forecastIds[seed % 2]}`;
    const { id } = (await books.post(`${path}/scenarios`, { name: 'Short-lived' })).body;
    const adjustment = { label: 'Gone', amount: 1_000_000, expected_date: today, scenario_id: id };
    const [, deleted] = await Promise.all([
      books.post(`${path}/adjustments`, adjustment),
      books.delete(`/api/forecast-scenarios/${id}`),
    ]);
    return deleted;
  },
  'kept a snapshot': (seed) => books.post(`/api/forecasts/${forecastIds[seed % 2]}/snapshot`, {}),
  'posted and voided': async (seed) => {
    const lines = [
      { account_id: accounts.Checking, debit: 10 + seed },
      { account_id: accounts.Sales, credit: 10 + seed },
    ];
    // Even seeds date the entry in the year that another step closes, so a refusal is possible and
    // is returned as false. Seed 3 posts 13 today and voids it; seed 4 posts 14 to last June and
    // lets it stand.
    const date = seed % 2 ? today : `${lastYear}-06-15`;
    const { status, body } = await books.post('/api/transactions', { transaction_date: date, lines });
    return status === 201 && seed % 3 === 0 ? books.post(`/api/transactions/${body.id}/void`, {}) : status === 201;
  },
  'closed the year': async () => {
    // Closed already, it refuses.
    return closeFiscalYear(companyId, { id: -1, ip: '' }, `${lastYear}-12-31`).then(
      () => true,
      () => false,
    );
  },
  'read the answers': async () => {
    // Reading while others write gives the server the chance to keep an answer that is soon out of
    // date. `overviewPath` is declared below the steps, which works because a step runs only once
    // the whole module has been evaluated.
    const reads = [overviewPath, ...forecastIds.map((id) => `/api/forecasts/${id}/run`)].map((path) => books.get(path));
    return (await Promise.all(reads)).every(({ status }) => status === 200);
  },
};
const overviewPath = `/api/cfo/overview?asOf=${today}`;

test('people who plan at once leave one plan, and answers that are up to date', async () => {
  await letCrowdTakeSteps(8, steps);

  // Grouping by amount shows both kinds of damage: a mixture gives several rows, such as 6 and 3,
  // and a save added to another of the same amount gives one row of 18.
  const { rows: amounts } = await query(
    'SELECT amount, count(*)::integer AS lines FROM budget_lines WHERE budget_id = $1 GROUP BY amount',
    [budgetId],
  );
  assert.deepEqual(
    amounts.map(({ lines }) => lines),
    [9],
    "One person's lines, whole",
  );
  const { rows: ledger } = await query(
    `SELECT account_id, sum(amount) AS adopted FROM budgetary_journal_entries WHERE budget_id = $1
     GROUP BY account_id ORDER BY account_id`,
    [budgetId],
  );
  // Each account was budgeted the same amount for three months, so an amount of 500 must be
  // adopted as 1500. A second posting that added to the first would show 3000. The numeric sort
  // matches the query's order by account.
  const expected = planned.toSorted((a, b) => a - b).map((account_id) => [account_id, 3 * Number(amounts[0].amount)]);
  assert.deepEqual(
    ledger.map(({ account_id, adopted }) => [account_id, Number(adopted)]),
    expected,
  );

  // The select list is empty on purpose: only the number of rows matters.
  const { rows: defaults } = await query('SELECT FROM cash_flow_forecasts WHERE company_id = $1 AND is_default', [
    companyId,
  ]);
  assert.equal(defaults.length, 1);
  // GROUP BY puts null scenario ids into one group, so repeated snapshots of a forecast without a
  // scenario are found too.
  const { rows: twice } = await query(
    `SELECT forecast_id FROM cash_flow_snapshots WHERE company_id = $1
     GROUP BY forecast_id, scenario_id, made_on, period_start HAVING count(*) > 1`,
    [companyId],
  );
  assert.deepEqual(twice, []);
  assert.equal((await query("SELECT FROM cash_flow_adjustments WHERE label = 'Gone'")).rowCount, 0);

  const answers = async () => {
    const overview = (await books.get(overviewPath)).body;
    const runs = await Promise.all(forecastIds.map(async (id) => (await books.get(`/api/forecasts/${id}/run`)).body));
    return { overview, runs: runs.map(({ periods }: ForecastRun) => periods) };
  };
  // The order is essential. Read after the invalidation, both sets would be computed anew, and
  // their equality would say nothing about kept answers.
  const kept = await answers();
  await books.post('/api/reports/invalidate-cache');
  const fresh = await answers();
  assert.deepEqual(kept, fresh);
  // Two equal answers could still both be wrong, so cash and the first period's opening balance
  // are also held against the balance sheet.
  const sheet = await readStatement(companyId, 'balance-sheet', { asOfDate: today });
  assert.equal(fresh.overview.components.cash, sheet.Checking);
  assert.equal(fresh.runs[0]![0]!.opening_balance, sheet.Checking);
});
