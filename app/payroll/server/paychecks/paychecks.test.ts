/*
 * Sends paychecks to a running test server over HTTP and checks what they leave in the books, on
 * the paystub, in the print queue and in the next form. The tests share one server and one owner,
 * but each opens companies of its own, so balances start empty and no test leans on another. Most
 * figures come from the sample week: 1000 gross less 250 withheld pays 750, and the employer owes
 * 82.25 on top. Refusals are checked together with the books, because a refused paycheck must
 * leave no entry and no new account.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import type { PaycheckSetup } from '../../common/paychecks.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Opens a new company with one employee for each name. They are created one after another, so ids
 * stand in the order of the names. The setup is read last and shows the form before any paycheck
 * was written.
 */
async function openStaff(...names: string[]) {
  const books = await owner.createCompany();
  const ids: number[] = [];
  for (const first_name of names)
    ids.push((await books.post('/api/employees', { first_name, last_name: 'Berg' })).body.id);
  const setup = (await books.get('/api/payroll/paycheck/setup')).body as PaycheckSetup;
  return { books, ids, setup, bank: setup.bank_accounts[0]!.id };
}

/**
 * Amounts are in whole currency units, not cents. A null account_id leaves the choice of the
 * liability account to the server.
 */
const withheld = (key: string, amount: number, label = '', account_id: number | null = null) => ({
  kind: 'withholding',
  key,
  label,
  amount,
  account_id,
});

/** A thousand a week, of which 750 are paid out. */
const week = (employee_id: number, bank_account_id: number, pay_date: string, more: object = {}) => ({
  employee_id,
  bank_account_id,
  pay_date,
  gross: 1000,
  lines: [
    withheld('federal', 100),
    withheld('social_security', 62),
    withheld('medicare', 14.5),
    withheld('state', 40),
    withheld('other', 33.5, 'Health'),
    { kind: 'employer', key: 'social_security_company', label: '', amount: 62, account_id: null },
    { kind: 'employer', key: 'state_unemployment', label: '', amount: 20.25, account_id: null },
  ],
  ...more,
});

/**
 * Reduces a stub to label, signed amount and year to date, the three things that the tests
 * compare.
 */
const stubOf = (check: any) => check.splitLines.map((line: any) => [line.accountName, line.amount, line.memo]);
/**
 * Hands back the body without looking at the status, so it suits paychecks that should succeed.
 * Where the status matters, the tests post for themselves.
 */
const pay = async (books: CompanySession, paycheck: object) =>
  (await books.post('/api/payroll/paycheck', paycheck)).body;

test('a paycheck reaches the books whole, owes each office its part and prints as a paystub', async () => {
  const { books, ids, setup, bank } = await openStaff('Anna');
  // Before the first paycheck the liability account is known by name only. Saving the paycheck
  // creates it, and the end of this test relies on that.
  assert.deepEqual(
    [setup.lines[0]!.default_account_name, setup.lines[0]!.default_account_id, setup.last_paychecks],
    ['Federal Payroll Taxes Payable', null, {}],
  );
  const saved = await pay(books, week(ids[0]!, bank, '2026-01-09', { check_number: '2001' }));
  // The federal account collects 100 + 62 + 14.5 withheld and the employer's 62, which makes
  // 238.5. The employer's 62 + 20.25 are the 82.25 of expense. Both sides come to 1082.25: wages
  // and taxes against 750 paid and 332.25 owed.
  const expected = {
    'Business Checking': -750,
    'Salaries and Wages': 1000,
    'Payroll Taxes': 82.25,
    'Federal Payroll Taxes Payable': 238.5,
    'State Payroll Taxes Payable': 40,
    'Payroll Unemployment Taxes Payable': 20.25,
    'Payroll Deductions Payable': 33.5,
  };
  assert.deepEqual(await readBalances(books.companyId), expected);
  assert.deepEqual([saved.check.amount, saved.check.payee, saved.check.checkNumber], ['750.00', 'Anna Berg', '2001']);
  const entry = (await books.get(`/api/transactions/${saved.transaction_id}`)).body;
  assert.match(JSON.stringify(entry), /"entity_name":"Anna Berg"/);
  const next = (await books.get(`/api/checks/next-number?bankAccountId=${bank}`)).body;
  assert.equal(next.nextNumber, '2002');

  // Only the gross differs from the week before, so its year to date is 1000 + 1100, while each
  // withholding simply doubles. The employer's lines are missing from the stub because the
  // employee doesn't pay them.
  const second = await pay(books, week(ids[0]!, bank, '2026-01-16', { gross: 1100, check_number: '2002' }));
  assert.deepEqual(stubOf(second.check), [
    ['Gross pay', 1100, 'YTD $2,100.00'],
    ['Federal income tax', -100, 'YTD $200.00'],
    ['Social Security', -62, 'YTD $124.00'],
    ['Medicare', -14.5, 'YTD $29.00'],
    ['State income tax', -40, 'YTD $80.00'],
    ['Health', -33.5, 'YTD $67.00'],
  ]);
  const after = (await books.get('/api/payroll/paycheck/setup')).body as PaycheckSetup;
  // The stored detail begins with the gross, so the federal line is second there but first in the
  // setup's lines. Its account is the one that the first paycheck created.
  const { pay_date, detail } = after.last_paychecks[ids[0]!]!;
  assert.deepEqual([pay_date, detail.bank_account_id, detail.lines[0]!.amount], ['2026-01-16', bank, 1100]);
  assert.equal(detail.lines[1]!.account_id, after.lines[0]!.default_account_id);
});

test('the same paycheck is paid twice only to whoever says so', async () => {
  const { books, ids, bank } = await openStaff('Anna', 'Bo');
  const first = await pay(books, week(ids[0]!, bank, '2026-01-09'));
  // The second try has the same employee and date and no request key, so it is refused as a
  // repeat, and the answer names the run that it repeats.
  const again = await books.post('/api/payroll/paycheck', week(ids[0]!, bank, '2026-01-09'));
  assert.deepEqual([again.status, again.body.sameRun.id], [409, first.id]);
  // Another employee on the same date is no repeat, and the flag lets a real repeat through. With
  // the first one that makes three paychecks of 750, or 2250.
  for (const paycheck of [
    week(ids[1]!, bank, '2026-01-09'),
    week(ids[0]!, bank, '2026-01-09', { allow_same_run: true }),
  ])
    assert.equal((await books.post('/api/payroll/paycheck', paycheck)).status, 201);
  assert.equal((await readBalances(books.companyId))['Business Checking'], -2250);
});

test('a paycheck that is taken back is gone from the books, the year and the next form', async () => {
  const { books, ids, bank } = await openStaff('Anna');
  const saved = await pay(books, week(ids[0]!, bank, '2026-01-09'));
  // The entry can't be voided by itself, because the payroll run would stay behind; it has to be
  // voided through the run.
  await expectRefusal(books.post(`/api/transactions/${saved.transaction_id}/void`, {}), 400, /belongs to payroll run/);
  const path = `/api/payroll/import/${saved.id}/void`;
  // Both requests leave at once and either may win, so the statuses are sorted before they are
  // compared. Exactly one may succeed.
  const answers = await Promise.all([books.post(path), books.post(path)]);
  assert.deepEqual(answers.map((answer) => answer.status).toSorted(), [200, 400]);
  assert.deepEqual(await readBalances(books.companyId), {});
  assert.deepEqual((await books.get('/api/payroll/paycheck/setup')).body.last_paychecks, {});
  // The same week is accepted without the flag, since a voided run is no longer a repeat. The year
  // to date starts again at 1000, so the voided paycheck doesn't count there either.
  const again = await pay(books, week(ids[0]!, bank, '2026-01-09'));
  assert.equal(stubOf(again.check)[0][2], 'YTD $1,000.00');
  const stranger = await owner.createCompany();
  await expectRefusal(stranger.post(`/api/payroll/import/${again.id}/void`), 404, 'Payroll run not found');
  await expectRefusal(books.delete(`/api/employees/${ids[0]}?permanent=true`), 400, /has payroll or time records/);
});

test('first paychecks at the same moment create each account once, and a lost answer pays nobody twice', async () => {
  const { books, ids, bank } = await openStaff('Anna', 'Bo', 'Cy');
  // Every paycheck is sent twice under one request_key, as a client would that never got its
  // answer. That makes six requests for three paychecks.
  const sent = ids.flatMap((id) => {
    const paycheck = week(id, bank, '2026-02-06', { request_key: `paycheck-${id}` });
    return [paycheck, paycheck];
  });
  const saved = await Promise.all(sent.map((paycheck) => pay(books, paycheck)));
  // Both requests of a pair must answer with the same run, so six answers hold three ids. The
  // books agree: 3 × 750 paid and 3 × 40 of state tax owed.
  assert.equal(new Set(saved.map((each) => each.id)).size, 3);
  const balances = await readBalances(books.companyId);
  assert.deepEqual([balances['Business Checking'], balances['State Payroll Taxes Payable']], [-2250, 120]);
  // Each of the paychecks needs liability accounts that don't exist yet. A name found twice would
  // mean that two of them had created the same account.
  const accounts = (await books.get('/api/accounts')).body.filter((each: any) => /Payable$/.test(each.account_name));
  assert.equal(new Set(accounts.map((each: any) => each.account_name)).size, accounts.length);
});

test('paychecks wait for the printer with their paystub, out of sight for everybody else', async () => {
  const { books, ids, bank } = await openStaff('Anna');
  // The number sent along is dropped, because a paycheck that waits for the printer is saved
  // without one.
  const waiting = await pay(books, week(ids[0]!, bank, '2026-01-09', { print_later: true, check_number: '7' }));
  await pay(books, week(ids[0]!, bank, '2026-01-16'));
  const { checks } = (await books.get('/api/checks/print-queue')).body;
  // Only the paycheck marked for later is in the queue. Its year to date stays at 1000 although a
  // later paycheck is already saved by the time the stub is read.
  assert.deepEqual(
    checks.map((check: any) => [check.id, check.payee_name, check.total_debit, check.lines[0].memo]),
    [[waiting.transaction_id, 'Anna Berg', '750.00', 'YTD $1,000.00']],
  );
  assert.doesNotMatch(JSON.stringify(checks), /Employer|unemployment/i);
  // A bookkeeper may open the queue but finds no paychecks in it, while the setup is refused
  // outright.
  const clerk = await books.addMember('bookkeeper');
  assert.deepEqual((await clerk.get('/api/checks/print-queue')).body.checks, []);
  assert.equal((await clerk.get('/api/payroll/paycheck/setup')).status, 403);
});

test('what cannot be a paycheck leaves nothing behind', async () => {
  const { books, ids, setup, bank } = await openStaff('Anna');
  const id = ids[0]!;
  const foreign = (await openStaff('Eve')).ids[0]!;
  const expense = setup.expense_accounts[0]!.id;
  const paycheck = (more: object) => week(id, bank, '2026-01-09', more);
  // Each row holds a body, the status and the error expected. The tax account is tried once more
  // without any lines, to show that it is checked even when there is no tax to post.
  const refused: [object, number, string | RegExp][] = [
    [paycheck({ gross: 100 }), 400, 'More is withheld than the gross pay'],
    [paycheck({ employee_id: foreign }), 404, 'Employee not found'],
    [paycheck({ pay_date: '2026-02-30' }), 400, 'A valid pay date is required'],
    [paycheck({ bank_account_id: null }), 400, /Choose the bank account/],
    [paycheck({ bank_account_id: expense }), 400, /must be drawn on a bank account/],
    [paycheck({ tax_expense_account_id: bank }), 400, 'Payroll Taxes must be an expense account'],
    [paycheck({ tax_expense_account_id: bank, lines: [] }), 400, 'Payroll Taxes must be an expense account'],
    [paycheck({ lines: [withheld('federal', 10, '', expense)] }), 400, /must go to a liability account/],
    [paycheck({ lines: [withheld('federal', -10)] }), 400, /must be an amount of 0 or more/],
  ];
  for (const [body, status, error] of refused)
    await expectRefusal(books.post('/api/payroll/paycheck', body), status, error);
  assert.deepEqual(await readBalances(books.companyId), {});
  // Liability accounts are created along with a paycheck, so a refused one must not leave such an
  // account behind.
  const names = (await books.get('/api/accounts')).body.map((each: any) => each.account_name);
  assert.ok(!names.includes('Federal Payroll Taxes Payable'));
  // All 50 are withheld, so the net is zero. The entry is still posted, but there is no check to
  // hand out and nothing to print, whatever print_later says.
  const nothing = await pay(
    books,
    paycheck({ gross: 50, lines: [withheld('other', 50, 'Advance')], print_later: true }),
  );
  assert.equal(nothing.check, null);
  assert.deepEqual((await books.get('/api/checks/print-queue')).body.checks, []);
  assert.deepEqual(await readBalances(books.companyId), { 'Salaries and Wages': 50, 'Payroll Deductions Payable': 50 });
});
