import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openFunds } from '../../../../tools/testing/funds.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { classifyNetAsset } from '../../common/net-assets.ts';

const owner = await (await startTestServer()).register();

test('activities lead from one financial position to the next, closed or not', async () => {
  const books = await owner.createCompany();
  const { book, restrict } = await openFunds(books);
  const [roof, endowment] = [await restrict('Roof'), await restrict('Endowment', { restriction_type: 'permanent' })];
  await book('2024-06-01', 'Checking', 'Sales', 40, roof);
  await book('2025-02-01', 'Checking', 'Sales', 200, roof);
  await book('2025-02-01', 'Checking', 'Sales', 500, endowment);
  await book('2025-02-01', 'Checking', 'Sales', 1000);
  await book('2025-03-01', 'Rent', 'Card', 150, roof);
  await book('2025-03-02', 'Checking', 'Equity', 7);
  const release = { amount: 150, release_date: '2025-03-01' };
  await books.post(`/api/donor-restrictions/${roof}/release`, release);

  const report = async (name: string, query: string) => (await books.get(`/api/reports/${name}?${query}`)).body;
  const check = async () => {
    const year = await report('statement-of-activities', 'dateFrom=2025-01-01&dateTo=2025-12-31');
    const split = (without: number, restricted: number) => ({ without, with: restricted, total: without + restricted });
    const { totalRevenue, totalExpenses, released, change, otherChanges, beginning, ending } = year;
    assert.deepEqual(
      { totalRevenue, totalExpenses, released, change, otherChanges, beginning, ending },
      {
        totalRevenue: split(1000, 700),
        totalExpenses: split(150, 0),
        released: split(150, -150),
        change: split(1000, 550),
        otherChanges: split(7, 0),
        beginning: split(0, 40),
        ending: split(1007, 590),
      },
    );
    const position = await report('statement-of-financial-position', 'asOf=2025-12-31');
    assert.deepEqual(position.totals, { assets: 1747, liabilities: 150, netAssets: 1597 });
    assert.deepEqual(position.netAssets, {
      without_donor_restrictions: { total: 1007, restrictions: [] },
      with_donor_restrictions_temporary: { total: 90, restrictions: [{ id: roof, name: 'Roof', amount: 90 }] },
      with_donor_restrictions_permanent: {
        total: 500,
        restrictions: [{ id: endowment, name: 'Endowment', amount: 500 }],
      },
    });
  };
  await check();
  const close = (fiscalYearEnd: string) => books.post('/api/accounting/close-year', { fiscalYearEnd });
  for (const year of ['2024-12-31', '2025-12-31']) assert.equal((await close(year)).status, 200);
  await check();
  const schedule = await report('schedule-of-net-assets-by-restriction', '');
  assert.deepEqual(schedule.grandTotal, { original: 740, released: 150, remaining: 590, count: 2 });
  const before = await report('schedule-of-net-assets-by-restriction', 'asOf=2025-02-28');
  assert.deepEqual(before.grandTotal, { original: 740, released: 0, remaining: 740, count: 2 });
  const releasable = async (query: string) => {
    const { count, total_releasable } = await report('funds-available-for-release', query);
    return [count, total_releasable];
  };
  assert.deepEqual(
    [await releasable(''), await releasable('asOf=2024-12-31')],
    [
      [1, 90],
      [1, 40],
    ],
  );
});

test('expenses stand in the column of their function, and grants against their budget', async () => {
  const books = await owner.createCompany();
  const { book, restrict, accounts } = await openFunds(books);
  await books.put(`/api/accounts/${accounts.Rent}`, { functional_classification: 'fundraising' });
  const grant = await restrict('Youth', { original_amount: 100 });
  await book('2025-12-31', 'Rent', 'Checking', 30, grant);
  await book('2026-01-01', 'Rent', 'Checking', 90, grant);
  await book('2026-02-01', 'Travel', 'Checking', 20);
  await book('2026-02-01', 'Checking', 'Travel', 25);
  const period = 'dateFrom=2026-01-01&dateTo=2026-12-31';
  const expenses = (await books.get(`/api/reports/statement-of-functional-expenses?${period}`)).body;
  assert.deepEqual(expenses.totals, {
    program: 0,
    management_general: 0,
    fundraising: 90,
    unclassified: -5,
    total: 85,
  });
  const { grants } = (await books.get(`/api/reports/grant-budget-vs-actual?${period}`)).body;
  const { accounts: spentOn, ...use } = grants[0];
  assert.deepEqual(use, {
    id: grant,
    name: 'Youth',
    budget: 100,
    spent: 120,
    spent_in_period: 90,
    used_pct: 120,
    is_over_budget: true,
  });
  assert.deepEqual(
    spentOn.map((each: any) => [each.accountName, each.spent]),
    [['Rent', 120]],
  );
});

test('a classification says more than the number of an account', () => {
  const cases: [subtype: string | null, number: string | null, expected: string][] = [
    ['net_assets_without_donor_restrictions', '3100', 'without_donor_restrictions'],
    ['retained_earnings', '3100', 'with_donor_restrictions_temporary'],
    [null, '3200', 'with_donor_restrictions_permanent'],
    ['net_assets_with_donor_restrictions_permanent', null, 'with_donor_restrictions_permanent'],
    [null, '3900', 'without_donor_restrictions'],
  ];
  for (const [account_subtype, account_number, expected] of cases)
    assert.equal(classifyNetAsset({ account_subtype, account_number }), expected);
});
