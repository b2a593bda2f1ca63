/*
 * Runs each type of change against one small forecast of two weeks and compares cash per week,
 * profit, label and warnings with figures worked out by hand. All cases share the same periods and
 * context, so changing one line there shifts the expected numbers of several cases. The first test
 * covers changes that take effect without a warning, the second those that must explain why they
 * do little or nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BaseLine, defaultLabel, effectOf, type RunContext } from './effects.ts';
import type { WhatIf } from './scenarios.ts';

/** Two weeks from a Monday. */
const periods = [
  { label: 'Week 1', period_start: '2027-03-01', period_end: '2027-03-07' },
  { label: 'Week 2', period_start: '2027-03-08', period_end: '2027-03-14' },
];
/**
 * A line falls on the first day of its week unless told otherwise. As in a real run, invoices and
 * bills are committed while recurring and budgeted lines are only projected, which decides whether
 * a price change touches them.
 */
const line = (period: number, source: BaseLine['source'], amount: number, rest: Partial<BaseLine> = {}): BaseLine => ({
  ...{
    period,
    source,
    amount,
    date: periods[period]!.period_start,
    committed: source === 'invoice' || source === 'bill',
  },
  ...rest,
});
/**
 * Customer 1 makes 1000 of 4000 in sales, so a quarter of the budget line is theirs. The invoice
 * of January and the bill of February are overdue and therefore sit in the first week. The second
 * bill has no accounts, so a change limited to an account must pass it by.
 */
const context: RunContext = {
  lines: [
    line(0, 'invoice', 500, { customer: 1, date: '2027-01-15' }),
    line(0, 'invoice', 300, { customer: 2 }),
    line(1, 'recurring', 200, { customer: 1 }),
    line(1, 'budget', 1000),
    line(0, 'bill', -400, { vendor: 7, accounts: { 5: 0.25, 6: 0.75 }, date: '2027-02-20' }),
    line(1, 'bill', -100, { vendor: 8, accounts: {} }),
  ],
  names: { customers: { 1: 'Harbour Hotel' }, vendors: { 7: 'Sawmill' }, accounts: { 5: 'Wood' } },
  sales: { total: 4000, byCustomer: { 1: 1000 } },
  spending: { 5: { type: 'Expense', amount: 600 }, 6: { type: 'Cost of Goods Sold', amount: 400 } },
};

type Change = Partial<WhatIf> & Pick<WhatIf, 'type'>;
const apply = (change: Change) => {
  // The change is spread last, so a case can replace the default dates.
  const whole = { id: 'a', label: '', start_date: '2027-03-01', end_date: null, ...change } as WhatIf;
  return { ...effectOf(whole, periods, context), label: defaultLabel(whole, context) };
};
/**
 * Adding 0 turns −0 into 0, which the strict comparison would otherwise tell apart.
 */
const rounded = (amounts: readonly number[]) => amounts.map((amount) => Math.round(amount * 100) / 100 + 0);

test('each change moves cash and profit in its own way', () => {
  // A month is 30.4375 days, so 2 × 1000 a month costs 2000 / 30.4375 × 7 = 459.96 a week. Losing
  // customer 1 takes 200 of recurring invoices and 250 of the budget from week 2, hence −450. The
  // loan bears 1% of 1200 = 12 in interest, which is all that reaches profit. Delaying all bills
  // by a week moves 400 into week 2 while the 100 there leaves the window: 400 − 100 = 300.
  // Limited to account 5, only 25% of the 400 moves.
  const cases: [Change, inflow: number[], outflow: number[], profit: number, label: string][] = [
    [
      { type: 'hire', headcount: 2, monthly_cost_per_head: 1000 } as Change,
      [0, 0],
      [459.96, 459.96],
      -919.92,
      'Hire 2 people',
    ],
    [
      {
        type: 'hire',
        headcount: 1,
        monthly_cost_per_head: 1000,
        start_date: '2027-03-08',
        end_date: '2027-03-08',
      } as Change,
      [0, 0],
      [0, 32.85],
      -32.85,
      'Hire 1 person',
    ],
    [{ type: 'price_change', percent: -10 } as Change, [0, 0], [0, 120], -120, 'Prices down 10%'],
    [
      { type: 'lose_customer', customer_id: 1, keep_open_invoices: false } as Change,
      [-500, -450],
      [0, 0],
      -459.96,
      'Lose Harbour Hotel',
    ],
    [
      { type: 'lose_customer', customer_id: 1, keep_open_invoices: true } as Change,
      [0, -450],
      [0, 0],
      -459.96,
      'Lose Harbour Hotel',
    ],
    [
      { type: 'new_revenue', amount_per_month: 1000, collection_days: 7 } as Change,
      [0, 229.98],
      [0, 0],
      459.96,
      'New revenue 1,000.00/month',
    ],
    [
      { type: 'expense_change', mode: 'percent', value: -10, account_id: null, category: 'all_expenses' } as Change,
      [23, 23],
      [0, 0],
      46,
      'Expenses -10%',
    ],
    [
      { type: 'expense_change', mode: 'amount', value: 100, account_id: 5, category: 'all_expenses' } as Change,
      [0, 0],
      [23, 23],
      -46,
      'Expenses +100.00/month',
    ],
    [
      {
        type: 'loan',
        amount: 1200,
        annual_rate: 12,
        monthly_repayment: 612,
        first_repayment_date: '2027-03-10',
      } as Change,
      [1200, 0],
      [0, 612],
      -12,
      'Loan of 1,200.00',
    ],
    [
      { type: 'delay_payment', weeks: 1, vendor_id: null, account_id: null } as Change,
      [0, 0],
      [-400, 300],
      0,
      'Pay bills 1 week later',
    ],
    [
      { type: 'delay_payment', weeks: 1, vendor_id: null, account_id: 5 } as Change,
      [0, 0],
      [-100, 100],
      0,
      'Pay bills 1 week later',
    ],
    [
      { type: 'one_off', amount: -50, affects_profit: true, start_date: '2027-03-14' } as Change,
      [0, 0],
      [0, 50],
      -50,
      'One-off cash out',
    ],
  ];
  for (const [change, inflow, outflow, profit, label] of cases) {
    const effect = apply(change);
    assert.deepEqual(
      [rounded(effect.inflow), rounded(effect.outflow), rounded([effect.profit])[0], effect.label],
      [inflow, outflow, profit, label],
      JSON.stringify(change),
    );
    // A warning here would mean that a change with a proper effect is reported as having none.
    assert.deepEqual(effect.warnings, [], JSON.stringify(change));
  }
});

test('what has no effect says why', () => {
  // The one-offs lie a day before the first week and well after the last. The loan costs 10 a
  // month in interest, so a repayment of 5 can't reduce it. Vendor 9 and account 99 aren't in the
  // context, so their numbers stand in for names.
  const cases: [Change, RegExp][] = [
    [{ type: 'one_off', amount: 5, affects_profit: false, start_date: '2027-02-28' } as Change, /already reflected/],
    [{ type: 'one_off', amount: 5, affects_profit: false, start_date: '2027-04-01' } as Change, /after the forecast/],
    [
      { type: 'loan', amount: 1000, annual_rate: 12, monthly_repayment: 5, first_repayment_date: null } as Change,
      /never reduces/,
    ],
    [
      { type: 'delay_payment', weeks: 1, vendor_id: 9, account_id: null } as Change,
      /^No open bills for Vendor #9 fall due/,
    ],
    [
      { type: 'expense_change', mode: 'percent', value: 5, account_id: 99, category: 'all_expenses' } as Change,
      /^No spending on Account #99/,
    ],
  ];
  for (const [change, warning] of cases) assert.match(apply(change).warnings.join(' '), warning);
  // Three weeks carry both bills, 400 and 100, past March 14. The first detail tells of the move,
  // the second of the 500 that left.
  const { details } = apply({ type: 'delay_payment', weeks: 3, vendor_id: null, account_id: null } as Change);
  assert.match(details[1]!, /^500\.00 now falls after the forecast ends/);
});
