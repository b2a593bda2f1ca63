/*
 * Tests loans over HTTP against a running test server, from creating one to deleting it. Each test
 * opens a loan of its own in a new company, so the balances it reads hold nothing from the others.
 * The first follows payments and their undoing with exact figures, the second the change to paid
 * off and back, and the third the rules for changes, accounts, locked dates and bad input.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { checkReview } from '../../../../tools/testing/review.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { LoanDetail } from '../../common/loans.ts';

/**
 * One server for all tests of the file; they are kept apart by a new user and company each.
 */
const server = await startTestServer();

/**
 * By default 10,000 at 6 percent over 12 months, which makes a regular payment of 860.66. What is
 * passed in replaces single fields, and the body is given back so that a test can send it again
 * with one field spoiled.
 */
async function openLoan(more = {}) {
  const books = await (await server.register()).createCompany();
  const { accounts } = await openBooks(books.companyId);
  const body = {
    loan_name: 'Van',
    original_amount: 10_000,
    annual_interest_rate: 6,
    term_months: 12,
    start_date: '2026-01-01',
    first_payment_date: '2026-02-01',
    liability_account_id: accounts.Card,
    interest_expense_account_id: accounts.Rent,
    payment_account_id: accounts.Checking,
    ...more,
  };
  const answer = await books.post('/api/loans', body);
  assert.equal(answer.status, 201, answer.body.error);
  const path = `/api/loans/${answer.body.loan.id}`;
  // Gives the answer back unchecked, because many calls here are meant to be refused.
  const pay = (payment_number: number, extra_principal = 0, payment_date = '2026-02-01') =>
    books.post(`${path}/payment`, { payment_number, payment_date, extra_principal });
  const detail = async () => (await books.get(path)).body as LoanDetail;
  return { books, accounts, path, pay, detail, body };
}

/** Without what a schedule that is written anew gets anew. */
const figuresOf = ({ loan, schedule }: LoanDetail) => [
  loan.current_balance,
  loan.status,
  schedule.map(({ id, ...row }) => ({ ...row, created_at: null })),
];

test('payments are recorded in their order and taken back in the opposite one', async () => {
  const { books, path, pay, detail } = await openLoan();
  // Kept to prove later that taking everything back leads to the very same schedule.
  const atFirst = figuresOf(await detail());
  assert.equal((await pay(2)).body.error, 'Payment #1 comes first');
  const { body: first } = await pay(1);
  // A month's interest is 10,000 × 6 % / 12 = 50, and 860.66 - 50 = 810.66 goes to the principal.
  assert.deepEqual([first.principal, first.interest], [810.66, 50]);
  assert.equal((await pay(1)).body.error, 'Payment #1 is recorded already');
  const afterFirst = figuresOf(await detail());

  // After the first payment 9,189.34 is owed. The second takes 45.95 of interest and 814.71 of
  // principal, which leaves 8,374.63, less than the extra.
  assert.equal((await pay(2, 9000)).body.error, 'After this payment only $8,374.63 is still owed');
  assert.equal((await pay(2, 4000)).body.principal, 4814.71);
  // Both payments together: 860.66 + 4,860.66 paid, 810.66 + 4,814.71 off the debt and 50 + 45.95
  // of interest. The debt account falls below zero because creating the loan posts no entry.
  assert.deepEqual(await readBalances(books.companyId), { Checking: -5721.32, Card: -5625.37, Rent: 95.95 });
  await checkReview(books.companyId);
  const { loan, schedule } = await detail();
  // Two paid rows and six new ones: the extra shortens the schedule, while the regular payment
  // stays at 860.66.
  assert.deepEqual([loan.current_balance, schedule.length], ['4374.63', 8]);
  assert.deepEqual([schedule[2]!.payment_amount, schedule.at(-1)!.remaining_balance], ['860.66', '0.00']);

  const { transaction_id } = schedule[1]!;
  // The entry of a payment can be undone just through its loan, or the schedule would still call
  // it paid.
  assert.match((await books.post(`/api/transactions/${transaction_id}/void`)).body.error, /belongs to loan/);
  assert.equal((await books.delete(`${path}/payment/1`)).body.error, 'Only the last payment, #2, can be taken back');
  assert.equal((await books.delete(`${path}/payment/2`)).status, 200);
  assert.deepEqual(figuresOf(await detail()), afterFirst);
  assert.match((await books.delete(path)).body.error, /Cannot delete loan with recorded payments/);
  assert.equal((await books.delete(`${path}/payment/1`)).status, 200);
  assert.deepEqual(figuresOf(await detail()), atFirst);
  // With both entries gone, no account has a balance left.
  assert.deepEqual(await readBalances(books.companyId), {});
  assert.equal((await books.delete(path)).status, 200);
  assert.equal((await books.get(path)).status, 404);
});

test('a loan is paid off when nothing is owed, and active again without that payment', async () => {
  const { books, path, pay, detail } = await openLoan({ annual_interest_rate: 0, interest_expense_account_id: null });
  // Without interest the first payment is 10,000 / 12 = 833.33, and with 9,166.67 on top it clears
  // the debt, so the eleven later rows go.
  assert.equal((await pay(1, 9166.67)).status, 200);
  assert.deepEqual((await detail()).schedule.length, 1);
  assert.deepEqual([(await detail()).loan.status, (await detail()).loan.current_balance], ['paid_off', '0.00']);
  await books.delete(`${path}/payment/1`);
  assert.deepEqual([(await detail()).loan.status, (await detail()).schedule.length], ['active', 12]);
});

test('accounts, name and status can be changed, and a payment needs its accounts', async () => {
  const { books, accounts, path, pay, detail, body } = await openLoan({ payment_account_id: null });
  assert.match((await pay(1)).body.error, /^Choose the accounts/);
  // The original amount is sent along to show that it is ignored: the terms are fixed once the
  // loan exists.
  const changed = { payment_account_id: accounts.Savings, status: 'inactive', original_amount: 5 };
  assert.equal((await books.put(path, changed)).status, 200);
  const { loan } = await detail();
  assert.deepEqual([loan.loan_name, loan.status, loan.original_amount], ['Van', 'inactive', '10000.00']);
  assert.equal((await books.put(path, { status: 'gone' })).status, 400);
  // The lock date itself is still locked: a payment on that day is refused and one on the next day
  // goes through.
  await books.put('/api/settings/lock-date', { lock_date: '2026-02-01' });
  assert.equal((await pay(1)).status, 403);
  // The refused entry must leave no trace in the schedule.
  assert.equal((await detail()).schedule[0]!.is_paid, false);
  assert.equal((await pay(1, 0, '2026-02-02')).status, 200);

  // Each case spoils one field of a body that is otherwise valid, and the message shows which one
  // failed.
  for (const more of [
    { original_amount: 0 },
    { annual_interest_rate: '' },
    { annual_interest_rate: -1 },
    { term_months: 0 },
    { first_payment_date: '' },
    { loan_name: ' ' },
    { payment_frequency: 'hourly' },
  ])
    assert.equal((await books.post('/api/loans', { ...body, ...more })).status, 400, JSON.stringify(more));
});
