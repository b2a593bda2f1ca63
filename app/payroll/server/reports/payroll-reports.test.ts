/*
 * Drives the payroll reports, the liabilities and the tax repair through a test server, and
 * compares the answers with worked figures or with the tables themselves. The tests share the
 * server and its registered owner, but each opens companies of its own, so that runs and balances
 * do not mix. Paychecks and imported registers bring the pay in; reports, liabilities and account
 * balances are then read back. The last test lets many clients act at once and afterwards holds
 * reports, balances and journal entries against each other.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { letCrowdWork } from '../../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import type { Misposting, PayrollLiabilities } from '../../common/payroll-reports.ts';

const server = await startTestServer();
const owner = await server.register();

interface Staff {
  books: CompanySession;
  /**
   * In the order of creation: index 0 is "Worker 1", which the expected names and the imported
   * registers rely on.
   */
  employeeIds: number[];
  /**
   * Both paychecks and liability payments are paid from this account.
   */
  bank: number;
}

/**
 * A count of 0 gives a company without employees, for tests that need just its accounts.
 */
async function openStaff(count: number): Promise<Staff> {
  const books = await owner.createCompany();
  const employeeIds: number[] = [];
  for (let number = 1; number <= count; number++)
    employeeIds.push((await books.post('/api/employees', { first_name: 'Worker', last_name: String(number) })).body.id);
  const setup = (await books.get('/api/payroll/paycheck/setup')).body;
  return { books, employeeIds, bank: setup.bank_accounts[0].id };
}

/** Withholds a tenth for the federal and a twentieth for the state, and adds a tenth of taxes. */
const payOf = ({ employeeIds, bank }: Staff, index: number, pay_date: string, gross: number, more: object = {}) => ({
  employee_id: employeeIds[index],
  bank_account_id: bank,
  pay_date,
  gross,
  lines: [
    { kind: 'withholding', key: 'federal', label: '', amount: gross / 10, account_id: null },
    { kind: 'withholding', key: 'state', label: '', amount: gross / 20, account_id: null },
    { kind: 'employer', key: 'medicare_company', label: '', amount: gross / 10, account_id: null },
  ],
  ...more,
});

/**
 * The net pay is the gross less both taxes, since pay that is out of balance is refused: 200 gives
 * 20 federal, 10 state and 170 net. Employer taxes come on top and leave the net alone.
 */
const summaryOf = (name: string, gross: number) => ({
  name,
  grossWages: gross,
  federalTax: gross / 10,
  stateTax: gross / 20,
  netPay: gross - gross / 10 - gross / 20,
  employerTaxes: gross / 10,
});

const importRun = (books: CompanySession, paymentDate: string | null, employeeSummaries: object[], more: object = {}) =>
  books.post('/api/payroll/import/confirm', { employeeSummaries, paymentDate, allow_same_run: true, ...more });

test('reports place runs by their payment date, and name those without employees', async () => {
  const staff = await openStaff(2);
  const { books } = staff;
  // These two paychecks lie on either side of the year's end, so the 1000 belongs to 2025 and the
  // 400 to 2026.
  await books.post('/api/payroll/paycheck', payOf(staff, 0, '2025-12-31', 1000));
  await books.post('/api/payroll/paycheck', payOf(staff, 0, '2026-01-02', 400));
  // Neither name is written as on the record, yet both have to be matched to the staff. Worker 1
  // then has 400 + 200 = 600 in 2026, in one row.
  await importRun(books, '2026-01-02', [summaryOf('worker 1', 200), summaryOf('2, Worker', 900)]);
  // Without a payment date the run counts on the day the test runs, so what is expected of 2026
  // depends on the current year.
  await importRun(books, null, [summaryOf('Somebody Else', 100)]);
  const { id } = (await importRun(books, '2025-06-30', [summaryOf('Old Hand', 500)])).body;
  // Leaves a run that has its totals but no employee lines, which the coverage has to report.
  await query('DELETE FROM payroll_import_employees WHERE payroll_import_id = $1', [id]);

  const summary = (await books.get('/api/reports/payroll-summary?year=2026')).body;
  const thisYear = todayLocal().startsWith('2026') ? [['Somebody Else', null, '100.00']] : [];
  assert.deepEqual(
    summary.employees.map((each: any) => [each.employee_name, each.employee_id, each.gross_wages]),
    [['Worker 2', staff.employeeIds[1], '900.00'], ['Worker 1', staff.employeeIds[0], '600.00'], ...thisYear],
  );
  assert.equal(summary.totals.gross_wages, 1500 + 100 * thisYear.length);
  // Two runs fall in 2025, the paycheck of 1000 and the import of 500, and the second has lost its
  // lines.
  const before = (await books.get('/api/reports/payroll-summary?year=2025')).body;
  assert.deepEqual(before.coverage, { total: 2, without_detail: 1 });
  const register = (await books.get('/api/reports/payroll-register?dateFrom=2025-06-30&dateTo=2025-12-31')).body;
  // The latest run comes first. Net pay is 1000 - 100 - 50 = 850 and 500 - 50 - 25 = 425; the
  // second is still known because it is read from the run and not from its lines.
  assert.deepEqual(
    register.runs.map((run: any) => [run.payment_date, run.total_net_pay, run.employees.length]),
    [
      ['2025-12-31', '850.00', 1],
      ['2025-06-30', '425.00', 0],
    ],
  );
  await expectRefusal(books.get('/api/reports/payroll-register?dateFrom=soon'), 400, /days of the calendar/);
});

test('liabilities are paid off by one entry, each office its part', async () => {
  const staff = await openStaff(1);
  const { books, bank } = staff;
  await books.post('/api/payroll/paycheck', payOf(staff, 0, '2026-01-02', 1000));
  const read = async () => (await books.get('/api/payroll/liabilities')).body as PayrollLiabilities;
  const { liabilities, total_owed } = await read();
  // Accounts with nothing owed are listed too, so they are left out before comparing.
  const owed = liabilities.filter((account) => Number(account.balance) !== 0);
  // The federal account takes the 100 withheld and the employer's Medicare of 100; the state
  // account takes its 50.
  assert.deepEqual(
    [total_owed, owed.map((account) => [account.account_name, account.balance])],
    [
      250,
      [
        ['Federal Payroll Taxes Payable', '200.00'],
        ['State Payroll Taxes Payable', '50.00'],
      ],
    ],
  );
  // The body is spread last, so that a case can replace the bank account.
  const pay = (body: object) => books.post('/api/payroll/liabilities/pay', { pay_from_account_id: bank, ...body });
  // The first account owed is the federal one, as the comparison above has established.
  const federal = { account_id: owed[0]!.id, amount: 200 };
  const foreign = (await (await openStaff(0)).books.get('/api/payroll/liabilities')).body.liabilities[0].id;
  // Set after the paycheck of January 2, which the lock would otherwise have refused.
  await books.put('/api/settings/lock-date', { lock_date: '2026-01-31' });
  // Each body is wrong in one respect. In the fourth a good line stands beside a foreign one, and
  // the whole payment has to be refused. The last is dated on the lock date itself, which still
  // counts as locked.
  const refusals: [object, number, string | RegExp][] = [
    [{ pay_from_account_id: 'x', lines: [federal] }, 400, 'pay_from_account_id is required'],
    [{ lines: [] }, 400, 'At least one liability line is required'],
    [{ lines: [{ ...federal, amount: 0 }] }, 400, 'No valid liability lines to pay'],
    [
      { lines: [federal, { account_id: foreign, amount: 1 }] },
      400,
      `Account ${foreign} does not belong to this company`,
    ],
    [{ lines: [federal], pay_from_account_id: foreign }, 400, 'Pay-from account does not belong to this company'],
    [{ lines: [federal], payment_date: '2026-01-31' }, 403, /^Cannot create transactions on or before the lock date/],
  ];
  for (const [body, status, error] of refusals) await expectRefusal(pay(body), status, error);
  const late = payOf(staff, 0, '2026-01-31', 100);
  await expectRefusal(books.post('/api/payroll/paycheck', late), 403, /^Cannot create transactions/);
  const form = { lines: [federal], payee: 'IRS', payment_date: '2026-02-02', request_key: 'liabilities-1' };
  // The same request key is sent twice at once: both answers must carry the same body, and the
  // payment may be posted once.
  const [first, second] = await Promise.all([pay(form), pay(form)]);
  assert.deepEqual([first.status, first.body], [201, second.body]);
  assert.equal(first.body.message, 'Recorded $200.00 payroll liability payment across 1 account.');
  // 250 - 200 = 50 also shows that no refused payment was posted, and that the doubled request did
  // not pay 400.
  assert.equal((await read()).total_owed, 50);
  const overview = (await books.get('/api/payroll/overview?year=2026')).body;
  // One run with 850 net: the paycheck refused for the lock date has left nothing behind.
  assert.deepEqual([overview.totals.net_pay, overview.total_owed, overview.recent_runs.length], [850, 50, 1]);
});

test('withholdings on a sales tax account are moved once, and real sales tax never', async () => {
  const { books, bank } = await openStaff(0);
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const idOf = (name: string) => accounts.find((account) => account.account_name === name)!.id;
  const salesTax = idOf('Sales Tax Payable');
  // Posts a balanced entry that debits the bank and credits the sales tax account, with the memo
  // on the credited line as well as in the description.
  const post = (transaction_type: string, memo: string, credit: number) =>
    books.post('/api/transactions', {
      transaction_date: '2026-01-09',
      transaction_type,
      description: memo,
      entries: [
        { account_id: bank, debit: credit, credit: 0 },
        { account_id: salesTax, debit: 0, credit, memo },
      ],
    });
  // The first two are payroll entries whose memo names a withholding, 120 + 14.50 = 134.50. The
  // third is of a payroll type but names a sales tax, and the fourth names a withholding but is no
  // payroll entry, so both have to stay.
  const posted = [
    await post('Paycheck', 'Federal Withholding', 120),
    await post('Payroll', 'Medicare', 14.5),
    await post('Payroll', 'Sales tax - CA 7%', 7),
    await post('General Journal', 'Federal Withholding', 3),
  ];
  for (const answer of posted) assert.ok(answer.status < 300, JSON.stringify(answer.body));
  const path = '/api/repair/payroll-tax-misposting';
  const check = async () => (await books.get(path)).body as Misposting;
  const found = await check();
  assert.deepEqual(
    [found.affected, found.total_misposted, found.needs_target_account, found.message],
    [2, 134.5, true, '2 payroll entries totalling $134.50 credited employee tax withholding to a sales tax account.'],
  );
  // Two repairs at once: one moves the amounts and the other has to be refused, or they would be
  // moved twice.
  const repairs = await Promise.all([books.post(path, {}), books.post(path, {})]);
  assert.deepEqual(repairs.map((answer) => answer.status).toSorted(), [200, 400]);
  const balances = await readBalances(books.companyId);
  // What stays on the sales tax account is 7 + 3 = 10.
  assert.deepEqual([balances['Sales Tax Payable'], balances['Federal Payroll Taxes Payable']], [10, 134.5]);
  assert.equal((await check()).affected, 0);
  // Whoever takes the correction back has the fault again.
  const { transaction_id } = repairs.find((answer) => answer.status === 200)!.body;
  await books.post(`/api/transactions/${transaction_id}/void`, {});
  assert.equal((await check()).affected, 2);
});

type Random = ReturnType<typeof randomNumbers>;
/**
 * From 0.01 to 2000.00 in whole cents and never zero, as random(n) gives whole numbers from 0 to n
 * - 1.
 */
const dollars = (random: Random) => (random(200_000) + 1) / 100;

test('whatever people post, take back and pay at once, figures and books agree to the cent', async () => {
  const staff = await openStaff(4);
  const { books, bank } = staff;
  // Shared by all clients, so one may void a run that another has posted or is voiding at the same
  // moment.
  const runs: number[] = [];
  // By account id, in whole cents, to be subtracted from what the runs say is owed.
  const paidCents: Record<number, number> = {};
  // The kinds of step that have succeeded at least once.
  const done = new Set<string>();
  const steps = {
    async paycheck(random: Random, request_key: string) {
      const gross = dollars(random);
      // Each withholding is at most 29 percent of the gross, rounded down to the cent: 1000 with a
      // draw of 12 gives 120.00. Three of them take at most 87 percent, so the net pay stays above
      // zero.
      const lines = [
        ...['federal', 'state', 'other'].map((key) => ({
          kind: 'withholding',
          key,
          label: 'Dues',
          amount: Math.floor(gross * random(30)) / 100,
        })),
        { kind: 'employer', key: 'state_unemployment', amount: dollars(random) },
      ];
      // The months run from January to September 2026, so the summary of that year covers every
      // paycheck.
      const paycheck = payOf(staff, random(4), `2026-0${random(9) + 1}-15`, gross, { lines });
      const sent = { ...paycheck, request_key };
      // The key is the same in both requests, and the one that comes second must still be answered
      // with 201.
      const answers = await Promise.all([
        books.post('/api/payroll/paycheck', sent),
        books.post('/api/payroll/paycheck', sent),
      ]);
      for (const answer of answers) assert.equal(answer.status, 201, JSON.stringify(answer.body));
      runs.push(answers[0]!.body.id);
      done.add('paycheck');
    },
    async register(random: Random) {
      // One to five people, while the staff has four: "Worker 5" has no employee record and is
      // known by name alone.
      const people = Array.from({ length: random(5) + 1 }, (_, index) => {
        // The gross is at least 2000.01 and the tax at most 2000.00, so the net pay is at least a
        // cent.
        const [grossWages, federalTax] = [dollars(random) + 2000, dollars(random)];
        // Rounded to cents, since a difference of two decimals may be off by a tiny fraction and
        // would not match them.
        const netPay = Math.round((grossWages - federalTax) * 100) / 100;
        return { name: `Worker ${index + 1}`, grossWages, federalTax, netPay, employerTaxes: dollars(random) };
      });
      const answer = await importRun(books, '2026-05-05', people);
      assert.equal(answer.status, 200, JSON.stringify(answer.body));
      runs.push(answer.body.id);
      done.add('register');
    },
    async void(random: Random) {
      // Ids stay in the list after a void, so a run may be picked again and is then refused; that
      // is no failure here. With no run posted yet there is no id, and the step does nothing.
      const id = runs[random(runs.length)];
      if (id && (await books.post(`/api/payroll/import/${id}/void`)).status === 200) done.add('void');
    },
    async payment(random: Random) {
      const { liabilities } = (await books.get('/api/payroll/liabilities')).body as PayrollLiabilities;
      const account = liabilities[random(liabilities.length)]!;
      // Drawn without regard to what is owed, so an account may be overpaid and its balance fall
      // below zero.
      const amount = dollars(random);
      const payment = { pay_from_account_id: bank, lines: [{ account_id: account.id, amount }] };
      const answer = await books.post('/api/payroll/liabilities/pay', payment);
      assert.equal(answer.status, 201, JSON.stringify(answer.body));
      // Counted after the payment has been accepted, and without an await in between, so that
      // clients working at once lose no addition. Rounding is needed because 1.15 * 100 is
      // slightly less than 115.
      paidCents[account.id] = (paidCents[account.id] ?? 0) + Math.round(amount * 100);
      done.add('payment');
    },
  };
  const names = Object.keys(steps) as (keyof typeof steps)[];
  const work = async (seed: number) => {
    const random = randomNumbers(seed);
    // A client takes its steps one after the other; its seed and the step number make up the
    // request key.
    for (let step = 0; step < 12; step++)
      await steps[names[random(names.length)]!](random, `client ${seed}, step ${step}`);
  };
  // The last function names the kinds of step that have not succeeded yet.
  await letCrowdWork(8, work, () => names.filter((name) => !done.has(name)));

  const balances = await readBalances(books.companyId);
  const { totals } = (await books.get('/api/reports/payroll-summary?year=2026')).body;
  // A voided run has to be gone from both sides, from the account by its reversal and from the
  // report by its status.
  assert.equal(balances['Salaries and Wages'] ?? 0, totals.gross_wages);
  // What the completed runs credited to each liability account, less what they debited, beside the
  // balance the account has now.
  const { rows } = await query<{ account_id: number; owed: string; balance: string }>(
    `SELECT account_id, sum(line.credit - line.debit) AS owed, account.balance FROM payroll_imports run
       JOIN transaction_entries line ON line.transaction_id = run.transaction_id
       JOIN accounts account ON account.id = account_id
     WHERE run.company_id = $1 AND status = 'completed' AND account_type = 'Other Current Liability'
     GROUP BY account_id, account.balance`,
    [books.companyId],
  );
  // With 300.00 owed and 120.50 paid, the balance has to be 30000 - 12050 = 17950 cents.
  for (const { account_id, owed, balance } of rows)
    assert.equal(toCents(balance), toCents(owed)! - (paidCents[account_id] ?? 0));
  // Selects the runs that disagree with their lines or their entry, so an empty result is the
  // pass. An entry's total is gross plus employer taxes: 1000 and 100 are debited, and the same
  // 1100 is credited to the payables and the account that pays. Voided runs are checked too, as
  // their entry must be voided with them.
  const { rows: differing } = await query(
    `SELECT run.id FROM payroll_imports run
       JOIN transactions entry ON entry.id = run.transaction_id
       JOIN payroll_import_employees line ON payroll_import_id = run.id
     WHERE run.company_id = $1
     GROUP BY run.id, entry.id
     HAVING sum(gross_wages + employer_taxes) <> entry.total_amount OR sum(gross_wages) <> total_gross_wages
       OR sum(net_pay) <> total_net_pay OR entry.is_voided <> (status = 'voided')`,
    [books.companyId],
  );
  assert.deepEqual(differing, []);
});
