/*
 * Checks how a loan is split into payments: the regular amount, the interest and principal of each
 * payment, and the days they fall on. Amounts are whole cents, with the underscore set before the
 * last two digits, so 860_66 is 860.66.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type LoanTerms, planPayments, regularPayment } from './loans.ts';
import { dayOfPeriod } from './periods.ts';

const loan = (more: Partial<LoanTerms> = {}): LoanTerms => ({
  original_amount: '10000.00',
  annual_interest_rate: '6.0000',
  term_months: 12,
  first_payment_date: '2026-01-31',
  payment_frequency: 'monthly',
  ...more,
});

test('equal payments pay a loan back to the cent', () => {
  const plan = planPayments(loan());
  assert.equal(regularPayment(loan()), 860_66);
  // A month's interest on 10,000 at 6 percent is 50.00, which leaves 810.66 of the payment as
  // principal.
  assert.deepEqual(plan[0], {
    number: 1,
    date: '2026-01-31',
    principalCents: 810_66,
    interestCents: 50_00,
    remainingCents: 9189_34,
  });
  assert.deepEqual([plan[1]!.date, plan[2]!.date], ['2026-02-28', '2026-03-31']);
  const last = plan.at(-1)!;
  // The equal payments are rounded: the last one makes up for it.
  assert.deepEqual([last.number, last.principalCents + last.interestCents, last.remainingCents], [12, 860_70, 0]);

  for (const [terms, payments, amount] of [
    [{ annual_interest_rate: '0' }, 12, 833_33],
    [{ original_amount: '250000.00', annual_interest_rate: '6.5', term_months: 360 }, 360, 1580_17],
    [{ payment_frequency: 'quarterly' }, 4, 2594_45],
    [{ payment_frequency: 'bi-weekly' }, 26, 396_71],
    [{ annual_interest_rate: '999.9999', term_months: 360 }, 360, 8333_33],
  ] as [Partial<LoanTerms>, number, number][]) {
    // At 999.9999 percent the rounded interest uses up the whole payment, so nothing is paid back
    // until number 360 takes the full principal; without that rule the plan would never end.
    const rows = planPayments(loan(terms));
    assert.deepEqual([rows.length, regularPayment(loan(terms))], [payments, amount], JSON.stringify(terms));
    const principal = rows.reduce((sum, row) => sum + row.principalCents, 0);
    assert.equal(principal, Number(loan(terms).original_amount) * 100);
  }
});

test('what is paid beyond the plan ends it earlier', () => {
  // Owing only 5000 before payment 2, the loan still pays 860.66 each time and ends with number 7
  // instead of 12.
  const rest = planPayments(loan(), 2, 5000_00);
  assert.deepEqual(
    [rest[0]!.number, rest[0]!.principalCents + rest[0]!.interestCents, rest.at(-1)!.number],
    [2, 860_66, 7],
  );
  assert.equal(rest.at(-1)!.remainingCents, 0);
  assert.deepEqual(planPayments(loan(), 2, 0), []);
});

test('periods are counted from the first day', () => {
  // Thirteen months are added to the 31st at once, and February cuts the day to 28.
  assert.equal(dayOfPeriod('2026-01-31', 'monthly', 13), '2027-02-28');
  assert.equal(dayOfPeriod('2026-01-31', 'weekly', 2), '2026-02-14');
});
