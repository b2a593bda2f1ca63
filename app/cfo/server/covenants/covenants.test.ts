/*
 * Checks covenants from the outside, through the HTTP interface of a test server with a real
 * database behind it. Each test opens its own company with the same small set of books, adds
 * covenants, and compares the status with figures that can be worked out by hand. The server, its
 * owner and the current day are shared, but the books aren't, so the tests don't disturb each
 * other's numbers. Bookings are dated back from today, which keeps them at the same distance from
 * the trailing 12 months whenever the tests run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Answer, startTestServer } from '../../../../tools/testing/server.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { CovenantOverview, CovenantStatus } from '../../common/covenants/covenants.ts';
import { periodEndContaining } from '../../common/covenants/judging.ts';

const server = await startTestServer();
const owner = await server.register();
/**
 * Read once, so that bookings, tests and expected dates in this file share one day.
 */
const today = todayLocal();
const monthsAgo = (months: number) => addMonths(today, -months);

/**
 * For calls that must succeed: it fails with the body of the answer, which shows the reason. Calls
 * that should be refused are awaited without it.
 */
const done = async (answer: Promise<Answer>) => {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
};

/** Books with a loan of 40,000, of which 8,000 were repaid this year, and 1,000 of interest. */
async function openBuilder() {
  // A new company for each call, still under the shared owner.
  const books = await owner.createCompany();
  const accounts: { id: number; account_type: string }[] = await done(books.get('/api/accounts'));
  // These two accounts come with a new company; the others are added below.
  const ids: Record<string, number> = {
    bank: accounts.find((each) => each.account_type === 'Bank')!.id,
    income: accounts.find((each) => each.account_type === 'Income')!.id,
  };
  // The type Loan lets the first account be detected as debt, and the word "Interest" in the next
  // name is what the second test removes to make detection fail.
  for (const [name, accountName, accountType] of [
    ['loan', 'Savings bank, excavator', 'Loan'],
    ['interest', 'Interest on the excavator', 'Expense'],
    ['wages', 'Masons', 'Expense'],
    ['draws', 'Owner’s draws of the year', 'Equity'],
  ])
    ids[name!] = (await done(books.post('/api/accounts', { accountName, accountType }))).id;
  // Books one balanced entry of two lines; the debited account is named first.
  const book = (date: string, debit: string, credit: string, amount: number) =>
    done(
      books.post('/api/transactions', {
        transaction_date: date,
        lines: [
          { account_id: ids[debit], debit: amount },
          { account_id: ids[credit], credit: amount },
        ],
      }),
    );
  // The loan arrives 14 months ago, outside the trailing 12 months. Within them are 60,000 of
  // income less 45,000 of wages, so 15,000 before interest, and 8,000 + 1,000 of debt service. The
  // bank ends at 40,000 + 60,000 - 45,000 - 8,000 - 1,000 = 46,000.
  await book(monthsAgo(14), 'bank', 'loan', 40_000);
  await book(monthsAgo(10), 'bank', 'income', 60_000);
  await book(monthsAgo(9), 'wages', 'bank', 45_000);
  await book(monthsAgo(4), 'loan', 'bank', 8000);
  await book(monthsAgo(4), 'interest', 'bank', 1000);
  const status = async (query = ''): Promise<CovenantOverview> => done(books.get(`/api/cfo/covenants/status${query}`));
  // The given fields come last and so replace the default lender and threshold.
  const add = (covenant: object): Promise<CovenantStatus> =>
    done(books.post('/api/cfo/covenants', { lender: 'Savings bank', threshold: 1.5, ...covenant }));
  return { books, ids, book, status, add };
}

test('a ratio near its limit is told early, and what was taken back counts no more', async () => {
  const { books, ids, book, status, add } = await openBuilder();
  // The ratio of 1.6667 lies 0.0667 above this limit, which is 4.17 percent of it: passed, but
  // near enough for a warning.
  await add({ metric: 'dscr', threshold: 1.6 });
  const [first] = (await status()).covenants;
  // 15,000 earned before interest, for 9,000 of debt service.
  assert.deepEqual([first!.value, first!.status, first!.headroom_pct], [1.6667, 'warning', 4.17]);
  const { ebitda, debtService } = first!.components;
  assert.deepEqual([ebitda, debtService], [15_000, 9000]);
  assert.deepEqual(first!.accounts.principal!.accounts[0]!.source, 'account_type');

  // Draws reduce what is available to 12,000, and the second repayment raises the debt service to
  // 17,000, which gives 0.7059.
  await book(monthsAgo(2), 'draws', 'bank', 3000);
  const twice = await book(monthsAgo(1), 'loan', 'bank', 8000);
  const breach = await status();
  assert.deepEqual([breach.covenants[0]!.value, breach.covenants[0]!.status, breach.alertCount], [0.7059, 'breach', 1]);
  // With the repayment voided, 12,000 over 9,000 gives 1.3333. The draws still count at this
  // point.
  await done(books.post(`/api/transactions/${twice.id}/void`, {}));
  assert.equal((await status()).covenants[0]!.value, 1.3333);

  // The agreement doesn't count draws, so that role is empty.
  const { id } = first!;
  // The empty list must be kept as a choice and not be replaced by detection. The ratio then
  // returns to 15,000 / 9,000.
  await done(books.put(`/api/cfo/covenants/${id}`, { account_map: { distributions: [], interest: [ids.interest] } }));
  const { value, accounts, computed_trend: trend } = (await status()).covenants[0]!;
  assert.deepEqual(
    [value, accounts.distributions!.mapped, accounts.interest!.accounts[0]!.source],
    [1.6667, true, 'mapped'],
  );
  // The last of the eight points is today. The first lies before the loan was taken, so there was
  // no debt service to cover and it has a state instead of a ratio.
  assert.deepEqual([trend.length, trend.at(-1)!.value, trend[0]!.state], [8, 1.6667, 'no_debt_service']);
});

test('balances agree with the key figures, and a debt without its interest is no good news', async () => {
  const { books, status, add } = await openBuilder();
  await add({ metric: 'min_cash', threshold: 50_000 });
  // The balance was 55,000 after the wages and 46,000 after the repayment, so an average over
  // twelve months must lie above today's 46,000.
  await add({ metric: 'min_cash', threshold: 20_000, measurement: 'trailing_12m', name: 'Average' });
  await add({ metric: 'debt_to_equity', threshold: 3 });
  const { covenants } = await status();
  const tiles = (await done(books.get('/api/cfo/overview'))).tiles as { key: string; value: number }[];
  const tile = (key: string) => tiles.find((each) => each.key === key)!.value;
  // The list doesn't come back in the order in which the covenants were added.
  const [average, debt, cash] = covenants;
  // Cash of 46,000 misses the 50,000 that was asked for, and must equal the tile of the overview.
  assert.deepEqual([cash!.value, cash!.status], [tile('cash'), 'breach']);
  // The tile has more decimals, so it is rounded to the four that a ratio keeps.
  assert.equal(debt!.value, Number(tile('debt_to_equity').toFixed(4)));
  assert.ok(average!.value! > 46_000 && (average!.components.averageOf as string[]).length === 12);

  await add({ metric: 'dscr' });
  // Takes the word out of the account names directly in the database; the id keeps the new names
  // distinct.
  await query(
    "UPDATE accounts SET account_name = 'Cost of money ' || id WHERE account_name ~* 'interest' AND company_id = $1",
    [books.companyId],
  );
  // Counting the missing interest as zero would give 15,000 / 8,000 = 1.875, better than the true
  // 1.6667. So no value is expected, and the missing role is named.
  const unclear = (await status()).covenants.find((each) => each.metric === 'dscr')!;
  assert.deepEqual([unclear.status, unclear.missing_roles, unclear.value], ['needs_mapping', ['interest'], null]);
});

test('tests keep what was measured, and move the next one on', async () => {
  const { books, status, add } = await openBuilder();
  // A custom covenant can't be measured from the books. With "<=" the threshold is a ceiling, so
  // 12 breaks it and 7 keeps it.
  const custom = await add({ metric: 'custom', name: 'Leases', threshold: 10, custom_unit: 'number', operator: '<=' });
  assert.deepEqual((await status()).counts, { good: 0, warning: 0, breach: 0, other: 1 });
  // Gives the bare answer, so that the refusals below can be checked by their status.
  const record = (id: number, test_date: string, rest: object = {}) =>
    books.post(`/api/cfo/covenants/${id}/tests`, { test_date, ...rest });
  assert.equal((await record(custom.id, today)).status, 400, 'It needs a value');
  assert.equal((await record(custom.id, addDays(today, 1), { value: 1 })).status, 400);
  await done(record(custom.id, addDays(today, -1), { value: 12 }));
  await done(record(custom.id, today, { value: 4 }));
  // The second test of today replaces the 4, which is why two tests and not three are listed
  // further down.
  const { test: second, covenant } = await done(record(custom.id, today, { value: 7, notes: 'Two were sold' }));
  assert.deepEqual([second.value, second.status, second.threshold], [7, 'good', 10]);
  assert.equal(covenant.next_test_date, periodEndContaining(addDays(today, 1), 'quarterly', 12));
  // Lowered after the tests were recorded. The 7 would exceed the new limit of 5, yet its row must
  // still say 10 and good.
  await done(books.put(`/api/cfo/covenants/${custom.id}`, { threshold: 5 }));
  const { tests } = await done(books.get(`/api/cfo/covenants/${custom.id}/tests`));
  assert.deepEqual(
    tests.map((each: any) => [each.value, each.threshold, each.status]),
    [
      [12, 10, 'breach'],
      [7, 10, 'good'],
    ],
  );
  // Seen from yesterday, today's test doesn't exist yet, so the 12 is both the current value and
  // the whole trend.
  const yesterday = (await status(`?asOf=${addDays(today, -1)}`)).covenants[0]!;
  assert.deepEqual([yesterday.value, yesterday.last_test!.value, yesterday.trend.length], [12, 12, 1]);

  // Another user with a company of their own, for whom the covenant must look as if it didn't
  // exist.
  const stranger = await (await server.register()).createCompany();
  // Awaited one after another, in the order of the expected messages below. The blank lender tests
  // that spaces don't count as a name.
  const refusals = [
    await stranger.get(`/api/cfo/covenants/${custom.id}/tests`),
    await stranger.delete(`/api/cfo/covenants/${custom.id}`),
    await books.delete(`/api/cfo/covenants/${custom.id}/tests/999999`),
    await books.post('/api/cfo/covenants', { lender: ' ', metric: 'dscr', threshold: 1 }),
    await books.post('/api/cfo/covenants', { lender: 'Bank', metric: 'dscr', threshold: 'much' }),
    await books.post('/api/cfo/covenants', {
      lender: 'Bank',
      metric: 'dscr',
      threshold: 1,
      account_map: { rent: [1] },
    }),
  ];
  assert.deepEqual(
    refusals.map(({ status, body }) => `${status} ${body.error}`),
    [
      '404 Covenant not found',
      '404 Covenant not found',
      '404 Test not found',
      '400 Name the lender.',
      '400 Enter the threshold from the loan agreement.',
      '400 Account 1 was not found in this company',
    ],
  );
});
