/*
 * Tests the scenario routes over HTTP against a started test server, with a fresh company for each
 * test so that figures and ids do not mix. The first test follows one scenario through preview,
 * saving, running, renaming and comparing, with amounts chosen so that the weekly balances can be
 * worked out by hand. The second sends bodies that must be refused and checks the exact sentences.
 * Server and owner are made once and shared by both.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Answer, startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { ScenarioRun } from '../../common/scenarios/scenarios.ts';

const server = await startTestServer();
const owner = await server.register();
/**
 * Taken once, so that all dates of a test are counted from the same day.
 */
const today = todayLocal();
const inDays = (days: number) => addDays(today, days);

/**
 * Puts the answer's body into the failure message, so a refused call shows its reason and not just
 * a status.
 */
const done = async (answer: Promise<Answer>) => {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
};

test('a hire and a lost customer name the week in which cash is lowest', async () => {
  const books = await owner.createCompany();
  const create = (path: string, body: object) => done(books.post(path, body));
  const accounts: { id: number; account_type: string }[] = await done(books.get('/api/accounts'));
  // Takes the first account of a type; a newly made company already has accounts of the types used
  // here.
  const account = (type: string) => accounts.find((each) => each.account_type === type)!.id;
  const hotel = (await create('/api/customers', { customer_name: 'Harbour Hotel' })).id;
  // Puts 5000 in the bank, which is the opening cash of the forecast.
  await create('/api/transactions', {
    transaction_date: today,
    lines: [
      { account_id: account('Bank'), debit: 5000 },
      { account_id: account('Income'), credit: 5000 },
    ],
  });
  // Due in 8 days, so the 2400 falls in the second week and lifts the base from 5000 to 7400.
  await create('/api/invoices', {
    ...{ customer_id: hotel, invoice_date: today, due_date: inDays(8) },
    items: [{ unit_price: 2400 }],
  });
  // The monthly cost is chosen to come to 700 a week. The hire starts on day 7, the first day of
  // week 2, and so leaves week 1 untouched.
  const adjustments = [
    { type: 'hire', headcount: 1, monthly_cost_per_head: 3043.75, start_date: inDays(7) },
    { type: 'lose_customer', customer_id: hotel, start_date: today },
  ];
  const scenario = { name: 'Harder times', horizon_weeks: 4, adjustments };
  const preview = (body: object): Promise<ScenarioRun> => done(books.post('/api/cfo/scenarios/preview', body));
  // The company has no forecast yet, so even a sound scenario gets the answer that one is needed.
  assert.equal((await preview(scenario)).needs_forecast, true);
  // Sent side by side on purpose: without the lock in createDefaultForecast, calls could each find
  // no forecast and each make one.
  const made = await Promise.all([1, 2, 3].map(() => create('/api/cfo/scenarios/base-forecast', {})));
  assert.equal(new Set(made.map((forecast) => forecast.id)).size, 1, 'Two first clicks make one forecast');

  const run = await preview(scenario);
  // Week 2 loses the 2400 of the customer and 700 for the hire: 7400 - 3100 = 4300. Each later
  // week costs another 700, giving 3600 and 2900.
  assert.deepEqual(
    run.periods.map((period) => [period.base_closing, period.scenario_closing]),
    [
      [5000, 5000],
      [7400, 4300],
      [7400, 3600],
      [7400, 2900],
    ],
  );
  const { low_point, runway, first_negative } = run.result;
  // Cash falls from 5000 to 2900 in four weeks, a pace at which 5000 lasts 2.2 months. It never
  // goes below 0, so first_negative is null.
  assert.deepEqual([low_point.label, low_point.balance, first_negative, runway.months], ['Week 4', 2900, null, 2.2]);
  // The cash impact is three weeks of 700 plus the 2400 that no longer comes in.
  assert.deepEqual([run.cash_impact, run.profit_impact], [-4500, run.profit_impact]);

  const saved = (await create('/api/cfo/scenarios', scenario)).scenario;
  const first = await create(`/api/cfo/scenarios/${saved.id}/run`, {});
  // Saving must not alter the outcome: the stored scenario runs to the same periods as its preview
  // did.
  assert.deepEqual(first.periods, run.periods);
  // Carries the stamp from before the first change. That change moves updated_at on, so the second
  // call with the same stamp is stale and gets 409.
  const renamed = { name: 'Hard times', updated_at: saved.updated_at };
  await done(books.put(`/api/cfo/scenarios/${saved.id}`, renamed));
  assert.equal((await books.put(`/api/cfo/scenarios/${saved.id}`, { ...renamed, name: 'Mine' })).status, 409);

  // Has no changes, so its series must equal the base series.
  const other = (await create('/api/cfo/scenarios', { name: 'Nothing', horizon_weeks: 4 })).scenario;
  // The same id as number and as text counts once, and 0 and a word are dropped, which leaves two
  // scenarios in the order given.
  const ids = [saved.id, String(saved.id), 0, 'word', other.id];
  const compared = await create('/api/cfo/scenarios/compare', { ids });
  assert.deepEqual(
    [compared.scenarios.map((each: any) => each.name), compared.same_base, compared.scenarios[1].series],
    [['Hard times', 'Nothing'], true, compared.base_series],
  );
  const viewer = await books.addMember('viewer');
  // The role alone is not relied on here: the owner first switches on the viewer's access to the
  // CFO center.
  await done(books.put(`/api/companies/${books.companyId}/users/${viewer.userId}/cfo-access`, { enabled: true }));
  // Comparing is open to a viewer and saving is not, although both are POST calls.
  const asViewer = [
    (await viewer.post('/api/cfo/scenarios/compare', { ids: [saved.id] })).status,
    (await viewer.post('/api/cfo/scenarios', scenario)).status,
  ];
  assert.deepEqual(asViewer, [200, 403]);
});

test('what makes no sense is refused in words', async () => {
  const books = await owner.createCompany();
  // A second user with a company of their own, whose customer is real but must not be usable from
  // the first company.
  const stranger = await (await server.register()).createCompany();
  const customer_id = (await done(stranger.post('/api/customers', { customer_name: 'Theirs' }))).id;
  const start_date = today;
  // Each body breaks one rule and is paired with the whole sentence expected. Limits are tried one
  // step outside, with 105 weeks and -101 percent. The new company has no forecasts, so 99 cannot
  // be one of its ids.
  const cases: [object, string][] = [
    [{}, 'Give the scenario a name'],
    [{ name: 'A', horizon_weeks: 105 }, 'horizon_weeks must be 1 to 104'],
    [{ name: 'A', base_forecast_id: 99 }, 'The base forecast was not found'],
    [{ name: 'A', adjustments: 5 }, 'adjustments must be an array'],
    [{ name: 'A', adjustments: [{ type: 'hire', start_date, headcount: 'two' }] }, 'How many people must be a number'],
    [{ name: 'A', adjustments: [{ type: 'price_change', start_date }] }, 'The percentage is required'],
    [
      { name: 'A', adjustments: [{ type: 'price_change', start_date, percent: -101 }] },
      'The percentage must be between -100 and 1000',
    ],
    [
      { name: 'A', adjustments: [{ type: 'lose_customer', start_date, customer_id }] },
      'The customer chosen in an adjustment was not found in this company',
    ],
  ];
  for (const [body, sentence] of cases) {
    const answer = await books.post('/api/cfo/scenarios', body);
    assert.deepEqual([answer.status, answer.body.error], [400, sentence]);
  }
  assert.equal(
    (await books.post('/api/cfo/scenarios/compare', { ids: [] })).body.error,
    'Pick at least one scenario to compare',
  );
  // A fraction of a week is cut off, not rounded, so 13.9 is kept as 13.
  const { scenario } = await done(books.post('/api/cfo/scenarios', { name: 'A', horizon_weeks: 13.9 }));
  assert.equal(scenario.horizon_weeks, 13);
  // To another company the scenario does not exist: the answer is the same as for an id that was
  // never given out.
  assert.equal((await stranger.delete(`/api/cfo/scenarios/${scenario.id}`)).body.error, 'Scenario not found');
});
