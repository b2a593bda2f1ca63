/*
 * Pins down by example how accounts become a tree, how a comparison becomes a table and then CSV,
 * and how growth figures become sentences. The tests need neither server nor database: they hand
 * small literals to the shared functions and compare whole results, so a changed word, order or
 * rounding shows up. The `account` helper builds rows for the first two tests, and the third
 * builds its own periods.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { arrangeAccounts } from './account-tree.ts';
import { tableToCsv } from './report-table.ts';
import { comparisonTable, percentChange } from './statement-tables.ts';
import type { Comparison } from './statements.ts';
import { generateTrendInsights } from './trends.ts';

const account = (id: number, accountName: string, parentAccountId: number | null, ...values: number[]) => ({
  id,
  accountName,
  accountNumber: null,
  parentAccountId,
  values,
});

// Odd parents are tried along with plain ones: Elsewhere names a parent that isn't in the list and
// comes out at the top, while Chicken and Egg name each other and must neither loop nor vanish.
test('parents hold what is beneath them, and nobody gets lost', () => {
  const accounts = [
    account(1, 'Travel', null, 500),
    account(2, 'Trains', 1, 100),
    account(3, 'Hotels', 1, 100),
    account(4, 'Elsewhere', 99, 7),
    account(5, 'A cent', null, 0.01),
    account(6, 'Chicken', 7, 1),
    account(7, 'Egg', 6, 2),
  ];
  // Depth turns into dashes and just the first value is written, so one string shows place, name
  // and sum of a row.
  const rows = (options = {}) =>
    arrangeAccounts(accounts, (each) => each.values, options).map(
      ({ accountName, depth, values }) => `${'-'.repeat(depth)}${accountName} ${values[0]}`,
    );
  // Travel holds 500 itself and 100 from each child, hence 700. Its own 500 gets the row "Other
  // Travel", so that the rows beneath add up to the parent.
  const trees = ['Travel 700', '-Trains 100', '-Hotels 100', '-Other Travel 500', 'Elsewhere 7'];
  assert.deepEqual(rows({ ownRows: true }), [...trees, 'A cent 0.01', 'Chicken 3', '-Egg 2', '-Other Chicken 1']);
  // Hiding zeros drops a single cent too, so a remainder of rounding doesn't keep a row alive.
  assert.deepEqual(rows({ ownRows: true, hideZeros: true }), [...trees, 'Chicken 3', '-Egg 2', '-Other Chicken 1']);
});

test('a comparison leaves as it stands on screen', () => {
  const report: Comparison = {
    report: 'income-statement',
    accountingMethod: 'cash',
    periods: ['2026', '2025'].map((label) => ({ label, dateFrom: '', dateTo: '' })),
    sections: [
      { label: 'Cost of Goods Sold', totalLabel: 'Total Cost of Goods Sold', rows: [], total: [0, 0] },
      {
        label: 'Expenses',
        totalLabel: 'Total Expenses',
        rows: [{ ...account(1, '=Rent', null, 1000, 800), accountNumber: '6100' }, account(2, 'Garage', 1, 0, 100.01)],
        total: [1000, 900.01],
      },
      { label: 'Other', totalLabel: 'Total Other', rows: [account(3, 'Dust', null, 0.01, 0)], total: [0.01, 0] },
    ],
    summary: [
      { label: 'Gross Profit', values: [0, 900.01], emphasis: false },
      { label: 'Net Income', values: [-1000, 0], emphasis: true },
    ],
  };
  // The sections with nothing or one cent in them disappear, but Gross Profit keeps its place
  // before Expenses. Garage stays although its newest value is 0, because the older one is 100.01.
  // Rent includes Garage: 800 + 100.01 = 900.01, and 99.99 more is 11.1%.
  const table = comparisonTable(report, { company: 'Acme', hideZeros: true });
  assert.equal(
    tableToCsv(table),
    [
      '\uFEFF"Account","2026","2025","$ Change","% Change"',
      '"Gross Profit",0.00,900.01,-900.01,-100.0',
      '"Expenses",,,,',
      '"6100 - =Rent",1000.00,900.01,99.99,11.1',
      '"  Garage",0.00,100.01,-100.01,-100.0',
      '"Total Expenses",1000.00,900.01,99.99,11.1',
      '"Net Income",-1000.00,0.00,-1000.00,',
      '',
    ].join('\n'),
  );
  // The change is measured against the size of the older value, so its sign can't turn the result
  // round: from -100 to 50 is +150%, from 2 to -3 is -250%. From 0 there is no percentage.
  assert.deepEqual(
    [
      [50, -100],
      [1, 0],
      [-3, 2],
    ].map(percentChange),
    [150, null, -250],
  );
});

test('trends are told in words only where they say something', () => {
  // The first array is growth of revenue, expenses and assets, the second the margin of the first
  // and of the latest period.
  const tell = ([revenue, expenses, assets]: number[], [marginBefore, margin]: number[]) => {
    const metrics = { revenue: 0, expenses: 0, netIncome: 0, assets: 0 };
    const period = { label: '', startDate: '2026-01-01', endDate: '2026-12-31' };
    const growth = { revenueGrowth: revenue!, expenseGrowth: expenses!, netIncomeGrowth: 0, assetGrowth: assets! };
    return generateTrendInsights([
      { ...period, metrics: { ...metrics, profitMargin: marginBefore! } },
      { ...period, metrics: { ...metrics, profitMargin: margin! }, growth },
    ]).map(({ point, rest }) => point + rest);
  };
  const nothing = ['Compare multiple periods to generate insights about your business trends.'];
  // Figures exactly on a limit say nothing: 10 for revenue, 15 for assets, 2 points of margin, and
  // expenses that grow just as fast as revenue.
  assert.deepEqual(tell([10, 10, 15], [20, 22]), nothing);
  // The lower limits, -5 and -2 points, are silent as well. Expenses outgrow revenue here, but
  // that is told only while revenue grows.
  assert.deepEqual(tell([-5, 3, 0], [20, 18]), nothing);
  assert.deepEqual(tell([-12.34, -20, 0], [20, 17.9]), [
    'Revenue declining by 12.3%. Consider investigating causes.',
    'Declining margins: Profit margin decreased by 2.1 percentage points.',
  ]);
  assert.deepEqual(tell([20, 25, 15.1], [20, 22.5]), [
    'Strong revenue growth of 20.0% indicates healthy business expansion.',
    'Expenses growing faster than revenue (25.0% vs 20.0%). Margin compression detected.',
    'Improving profitability: Profit margin increased by 2.5 percentage points.',
    'Significant asset growth of 15.1% suggests business expansion.',
  ]);
  // A growth of 4% is too small for a sentence of its own, yet enough to compare expenses with.
  // Their fall keeps its minus sign.
  assert.deepEqual(tell([4, -3, 0], [0, 0]), [
    'Excellent cost control: Revenue growing 4.0% while expenses only −3.0%.',
  ]);
});
