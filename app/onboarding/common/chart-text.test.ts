/*
 * Runs readChartText over a table of pasted texts and compares number, name and type of the
 * accounts in their order. The cases go from tabs with headings and commas without them to a
 * report with groups, loose lines and blank text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readChartText } from './chart-text.ts';

/**
 * An account without a number keeps its place in the triple as undefined, which the strict
 * comparison tells from an empty string.
 */
const read = (text: string) => readChartText(text).map(({ number, name, type }) => [number, name, type]);

test('charts are read from columns, reports and plain lines', () => {
  const cases: [string, ReturnType<typeof read>][] = [
    [
      'Type\tAccount\tNo.\nBank\tMain Street Bank\t1000\nAsset\tInventory\t1300\nLiability\tCredit Card Blue\t2100\n\t\t\nTotal\t\t',
      [
        ['1000', 'Main Street Bank', 'Bank'],
        ['1300', 'Inventory', 'Inventory'],
        ['2100', 'Credit Card Blue', 'Credit Card'],
      ],
    ],
    [
      '4000,"Sales, wholesale",Income\n5000,Tiles,COGS\n',
      [
        ['4000', 'Sales, wholesale', 'Income'],
        ['5000', 'Tiles', 'Cost of Goods Sold'],
      ],
    ],
    [
      'Current Assets\n1000 · Checking\n1400 Deposits\nTotal Current Assets\nExpenses:\nRent\nUtilities:Gas\nTotal Expenses',
      [
        ['1000', 'Checking', 'Bank'],
        ['1400', 'Deposits', 'Other Current Asset'],
        [undefined, 'Rent', 'Expense'],
        [undefined, 'Utilities - Gas', 'Expense'],
      ],
    ],
    [
      'Cash\nTruck loan - Loan\nOwner draws (Equity)\nRepair income',
      [
        [undefined, 'Cash', 'Bank'],
        [undefined, 'Truck loan', 'Loan'],
        [undefined, 'Owner draws', 'Equity'],
        [undefined, 'Repair income', 'Income'],
      ],
    ],
    ['  \n\n', []],
  ];
  // The text doubles as the message, so a failure shows which input caused it.
  for (const [text, accounts] of cases) assert.deepEqual(read(text), accounts, text);
});
