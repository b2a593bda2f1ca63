/*
 * Drives budgets through the HTTP routes of a test server and checks what comes back, from the
 * entry of amounts to the variance report, the comments and the budgetary ledger. One server and
 * one signed-in owner serve the whole run, while newBooks gives each test a company of its own, so
 * budgets of one test don't turn up in another. Within a test the order of calls matters, since
 * later checks build on what earlier ones stored. The choice between several budgets is tested on
 * findBudget directly, without a route.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks } from '../../../../tools/testing/books.ts';
import { readStatement } from '../../../../tools/testing/reports.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { database, query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { findBudget } from './budgets.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Opens a company with accounts and returns helpers bound to it. The fields given to create come
 * after the default fiscal year, so a test can override it.
 */
async function newBooks() {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  const book = (date: string, debit: AccountName, credit: AccountName, amount: number) =>
    createTransaction(books.companyId, null, { transaction_date: date }, [
      { account_id: accounts[debit], debit: amount },
      { account_id: accounts[credit], credit: amount },
    ]);
  const create = async (fields: object) => (await books.post('/api/budgets', { fiscal_year: 2025, ...fields })).body;
  // Every period ends on the 28th, a day that exists in any month. The amount is of unknown type
  // so that tests can send text and nonsense too.
  const line = (name: AccountName, month: string, amount: unknown) => {
    return { account_id: accounts[name], period_start: `${month}-01`, period_end: `${month}-28`, amount };
  };
  return { books, accounts, book, create, line };
}

test('a budget stands beside the income statement, and a comment says why it is off', async () => {
  const { books, accounts, book, create, line } = await newBooks();
  // With no budget on file, even an unreadable date is answered with an empty list and not with an
  // error.
  const empty = await books.get('/api/cfo/budget-vs-actual?periodStart=nonsense');
  assert.deepEqual([empty.status, empty.body.budgets], [200, []]);

  // Only a name and a year are sent, so the days, the kind of period and the status are the
  // defaults.
  const { id, start_date, end_date, period_type, status } = await create({ name: 'Plan' });
  assert.deepEqual([start_date, end_date, period_type, status], ['2025-01-01', '2025-12-31', 'monthly', 'draft']);
  const year = { account_id: accounts.Rent, period_start: '2025-01-01', period_end: '2025-12-31', amount: 12_000 };
  // Four lines go in and three are counted: the zero for March isn't. The rent line spans the
  // whole year, so February must get a twelfth of it, 1,000.
  const lines = [line('Sales', '2025-02', '500.10'), line('Sales', '2025-03', 0), line('Savings', '2025-02', 50), year];
  assert.equal((await books.post(`/api/budgets/${id}/lines`, { lines })).body.count, 3);
  await book('2025-02-03', 'Checking', 'Sales', 600);
  await book('2025-02-04', 'Rent', 'Checking', 1100);
  // Savings belongs to the balance sheet. It gets a row with its growth of 50 but must stay out of
  // the net result.
  await book('2025-02-05', 'Savings', 'Checking', 50);

  const february = 'periodStart=2025-02-01&periodEnd=2025-02-28';
  const { body } = await books.get(`/api/cfo/budget-vs-actual?${february}`);
  const rows = body.variance.map((row: any) =>
    [row.account_name, row.budgeted, row.actual, row.variance, row.status].join(' '),
  );
  assert.deepEqual(rows, [
    'Rent 1000 1100 100 Over budget',
    'Sales 500.1 600 99.9 Over budget',
    'Savings 50 50 0 On budget',
  ]);
  // Budgeted is 500.10 less 1,000, actual is 600 less 1,100. The difference of -0.1 has to come
  // out exact.
  assert.deepEqual(body.totals.net, { budgeted: -499.9, actual: -500, variance: -0.1 });
  const statement = await readStatement(books.companyId, 'income-statement', {
    dateFrom: '2025-02-01',
    dateTo: '2025-02-28',
  });
  // Every income and expense account used here has a budget, so the actual net must agree with the
  // income statement of the same days.
  assert.equal(body.totals.net.actual, statement.Total);

  const explain = (comment: string, accountId = accounts.Rent) =>
    books.put('/api/cfo/variance-comments', {
      ...{ periodStart: '2025-02-01', periodEnd: '2025-02-28', classId: null, locationId: null },
      ...{ accountId, comment },
    });
  const comments = async (period = february) =>
    (await books.get(`/api/cfo/budget-vs-actual?${period}`)).body.comments.map((each: any) => each.comment);
  // The second text replaces the first for the same account and period, and is stored without its
  // outer spaces.
  await explain('Heating');
  await explain(' Heating and water ');
  assert.deepEqual(await comments(), ['Heating and water']);
  // A period that differs by a single day has no comments: they belong to exact dates.
  assert.deepEqual(await comments('periodStart=2025-02-02&periodEnd=2025-02-28'), []);
  // An empty text removes the comment and answers null.
  assert.equal((await explain('', accounts.Rent)).body.comment, null);
  assert.deepEqual(await comments(), []);
  assert.equal((await explain('Foreign', 999_999)).status, 404);
});

test('amounts are replaced as a whole, or not at all', async () => {
  const { books, create, line } = await newBooks();
  // A second company of the same owner, so that the refusals below come from the company and not
  // from the user.
  const foreign = await newBooks();
  const { id } = await create({ name: 'Plan' });
  const save = (...lines: object[]) => books.post(`/api/budgets/${id}/lines`, { lines });
  const stored = async () => (await books.get(`/api/budgets/${id}`)).body.lines.map((each: any) => each.amount);
  // Keeps the time stamp of the first save, which is out of date once the amounts change again.
  const read = (await save(line('Rent', '2025-01', 100))).body.updated_at;
  // The first line is valid and the second isn't. Had the first been stored on its own, the check
  // of stored amounts below would find 200.00.
  const refused = await save(line('Rent', '2025-01', 200), line('Travel', '2025-01', '12,x'));
  assert.deepEqual(
    [refused.status, refused.body.error],
    [400, 'An amount for Travel is no number. Nothing was saved.'],
  );
  // Neither another company's account in this budget nor this budget under another company's
  // address is found.
  assert.equal((await save(foreign.line('Rent', '2025-01', 5))).status, 404);
  assert.equal((await foreign.books.post(`/api/budgets/${id}/lines`, { lines: [] })).status, 404);
  assert.deepEqual(await stored(), ['100.00']);
  // Negative amounts are accepted, and a save without a time stamp isn't checked for changes made
  // meanwhile.
  assert.equal((await save(line('Rent', '2025-01', -300))).status, 200);
  // The old time stamp makes this a conflict. Otherwise the empty list would have cleared the
  // budget, which the last comparison rules out.
  const late = await books.post(`/api/budgets/${id}/lines`, { lines: [], updated_at: read });
  assert.deepEqual([late.status, late.body.changedMeanwhile, await stored()], [409, true, ['-300.00']]);
});

test('what a governing body has adopted changes by amendments only', async () => {
  const { books, create, line } = await newBooks();
  const { id } = await create({ name: 'Adopted' });
  // With amend undefined the field vanishes from the JSON, as when a user saves without having
  // been asked yet.
  const save = (amend: boolean | undefined, ...lines: object[]) =>
    books.post(`/api/budgets/${id}/lines`, { lines, amend });
  await save(undefined, line('Sales', '2025-01', 900), line('Rent', '2025-01', 300), line('Rent', '2025-02', 300));
  const post = () => books.post(`/api/budgets/${id}/post-to-gl`, {});
  // Still a draft, so posting is refused until the status changes on the next line.
  assert.equal((await post()).status, 400);
  await books.put(`/api/budgets/${id}`, { status: 'approved' });
  const { success, ...amounts } = (await post()).body;
  assert.deepEqual(amounts, { estimated_revenues: 900, appropriations: 600 });
  // After posting, a second posting, deletion and the way back to draft are all refused as
  // conflicts.
  assert.equal((await post()).status, 409);
  assert.equal((await books.delete(`/api/budgets/${id}`)).status, 409);
  assert.equal((await books.put(`/api/budgets/${id}`, { status: 'draft' })).status, 409);

  // Sales stay the same and rent drops from 600 in two months to 550 in another month, so a single
  // amendment of -50 is due.
  const less = [line('Sales', '2025-01', 900), line('Rent', '2025-03', 550)];
  const asked = await save(undefined, ...less);
  assert.deepEqual([asked.status, asked.body.needs_amendment], [409, true]);
  assert.equal((await save(true, ...less)).status, 200);
  const { entries } = (await books.get(`/api/budgets/${id}/budgetary-journal`)).body;
  // Rent had two lines but has one adoption entry, since entries are made by account. The
  // reduction keeps its debit and credit sides and has a negative amount.
  assert.deepEqual(
    entries.map((entry: any) => [entry.kind, entry.debit_account, entry.credit_account, entry.amount].join(', ')),
    [
      'adoption, Estimated Revenues, Budgetary Fund Balance, 900.00',
      'adoption, Budgetary Fund Balance, Appropriations, 600.00',
      'amendment, Budgetary Fund Balance, Appropriations, -50.00',
    ],
  );
});

test('of several budgets the one that suits the days best is taken', async () => {
  const { books, create } = await newBooks();
  // Covers February as the others do and has a later fiscal year, so it would win there if
  // approval didn't count first.
  await create({ name: 'Half', start_date: '2025-01-01', end_date: '2025-06-30', fiscal_year: 2026 });
  await create({ name: 'Draft' });
  const { id } = await create({ name: 'Approved' });
  await books.put(`/api/budgets/${id}`, { status: 'approved' });
  // Newer than the approved budget, to show that age decides only after approval.
  await create({ name: 'Later draft' });
  const find = async (from: string, to: string, named?: number) =>
    (await findBudget(database, books.companyId, from, to, named))?.name;
  // May to July runs past the end of Half, which leaves the budgets for the full year. No budget
  // touches 2027, so nothing is found there.
  assert.deepEqual(
    [
      await find('2025-05-01', '2025-07-31'),
      await find('2025-02-01', '2025-02-28'),
      await find('2027-01-01', '2027-02-01'),
    ],
    ['Approved', 'Approved', undefined],
  );
  const { rows } = await query("SELECT id FROM budgets WHERE company_id = $1 AND name = 'Draft'", [books.companyId]);
  // A budget asked for by id comes before the approved one, draft or not.
  assert.equal(await find('2025-02-01', '2025-02-28', rows[0].id), 'Draft');
});
