import assert from 'node:assert/strict';
import { test } from 'node:test';
import { arrangeAccounts } from './account-tree.ts';
import { tableToCsv } from './report-table.ts';
import { comparisonTable, percentChange } from './statement-tables.ts';
import type { Comparison } from './statements.ts';

const account = (id: number, accountName: string, parentAccountId: number | null, ...values: number[]) => ({
  id,
  accountName,
  accountNumber: null,
  parentAccountId,
  values,
});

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
  const rows = (options = {}) =>
    arrangeAccounts(accounts, (each) => each.values, options).map(
      ({ accountName, depth, values }) => `${'-'.repeat(depth)}${accountName} ${values[0]}`,
    );
  const trees = ['Travel 700', '-Trains 100', '-Hotels 100', '-Other Travel 500', 'Elsewhere 7'];
  assert.deepEqual(rows({ ownRows: true }), [...trees, 'A cent 0.01', 'Chicken 3', '-Egg 2', '-Other Chicken 1']);
  assert.deepEqual(rows({ ownRows: true, hideZeros: true }), [...trees, 'Chicken 3', '-Egg 2', '-Other Chicken 1']);
});

test('a comparison leaves as it stands on screen', () => {
  const report: Comparison = {
    report: 'income-statement',
    accountingMethod: 'cash',
    periods: ['2026', '2025'].map((label) => ({ label, dateFrom: '', dateTo: '' })),
    sections: [
      {
        label: 'Expenses',
        totalLabel: 'Total Expenses',
        rows: [{ ...account(1, '=Rent', null, 1000, 800), accountNumber: '6100' }, account(2, 'Garage', 1, 0, 100.01)],
        total: [1000, 900.01],
      },
      { label: 'Other', totalLabel: 'Total Other', rows: [account(3, 'Dust', null, 0.01, 0)], total: [0.01, 0] },
    ],
    summary: [{ label: 'Net Income', values: [-1000, 0], emphasis: true }],
  };
  const table = comparisonTable(report, { company: 'Acme', hideZeros: true });
  assert.equal(
    tableToCsv(table),
    [
      '\uFEFF"Account","2026","2025","$ Change","% Change"',
      '"Expenses",,,,',
      '"6100 - =Rent",1000.00,900.01,99.99,11.1',
      '"  Garage",0.00,100.01,-100.01,-100.0',
      '"Total Expenses",1000.00,900.01,99.99,11.1',
      '"Net Income",-1000.00,0.00,-1000.00,',
      '',
    ].join('\n'),
  );
  assert.deepEqual(
    [
      [50, -100],
      [1, 0],
      [-3, 2],
    ].map(percentChange),
    [150, null, -250],
  );
});
