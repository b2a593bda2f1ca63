/*
 * Drives revenue contracts through a running server and compares the stored plan, the ledger
 * balances and the reports with figures worked out by hand. One server and one registered owner
 * serve the whole run, while each test opens a company of its own through openContracts, so
 * balances start from nothing. The usual path is to create a contract, change it through
 * milestones, progress, allocation or modifications, post what is due, and then read the contract
 * and its balances again. The order of requests inside a test matters, because each step builds on
 * the state that the one before has left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { checkReview } from '../../../../tools/testing/review.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { ContractDetail, ListedObligation } from '../../common/revenue/contracts.ts';
import { revenueJob } from './posting.ts';

/**
 * Awaited at the top level, so no test is registered before the server answers and the owner
 * exists.
 */
const server = await startTestServer();
const owner = await server.register();
const root = '/api/revenue-recognition';

/** Books with an account for deferred revenue, and a customer. */
async function openContracts() {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  // Both inserts run in one statement. Each part returns a single row, so joining them without a
  // condition still gives exactly one row that carries both new ids.
  const { rows } = await query<{ deferred: number; customer: number }>(
    `WITH account AS (
       INSERT INTO accounts (company_id, account_name, account_type) VALUES ($1, 'Deferred', 'Other Current Liability') RETURNING id
     ), customer AS (INSERT INTO customers (company_id, customer_name) VALUES ($1, 'Harbour Hotel') RETURNING id)
     SELECT account.id AS deferred, customer.id AS customer FROM account, customer`,
    [books.companyId],
  );
  const { deferred, customer } = rows[0]!;
  // These terms hold no dates on purpose. Every test adds its own, and whatever it passes to
  // create overrides the fields here, including the price of 1000.
  const terms = {
    contract_name: 'Support',
    customer_id: customer,
    contract_value: 1000,
    recognition_method: 'straight_line',
    deferred_revenue_account_id: deferred,
    revenue_account_id: accounts.Sales,
  };
  // Creates over HTTP, insists on status 201 and then fetches the contract again, so that a test
  // looks at the stored entries and milestones and not at the answer to the creation.
  const create = async (fields: object): Promise<ContractDetail> => {
    const answer = await books.post(`${root}/contracts`, { ...terms, ...fields });
    assert.equal(answer.status, 201, JSON.stringify(answer.body));
    return read(books, answer.body.id);
  };
  return { books, accounts, customer, terms, create };
}

async function read(books: CompanySession, id: number): Promise<ContractDetail> {
  return (await books.get(`${root}/contracts/${id}`)).body;
}

/**
 * Reduces each entry to due day, amount and status. Amounts arrive as decimal text such as
 * "333.33", hence the conversion before they are compared with numbers.
 */
const planOf = ({ entries }: ContractDetail) =>
  entries.map((entry) => [entry.period_end, Number(entry.recognition_amount), entry.status]);

/**
 * Unwraps an answer that has to succeed. On a refusal the body becomes the assertion message, so
 * the reason given by the server shows up in the test output. The loose default type lets callers
 * read fields without declaring them.
 */
async function success<T = any>(answer: Promise<{ status: number; body: T }>): Promise<T> {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
}

test('a contract becomes revenue month by month, whatever is closed by then', async () => {
  // The contract runs across the end of a year that gets closed and into a month that gets partly
  // locked, which puts two of its three entries on days that no longer accept postings.
  const { books, create } = await openContracts();
  const contract = await create({ start_date: '2025-11-01', end_date: '2026-01-31' });
  // 1000 over three months is 333.33 each, which adds up to 999.99. The last month takes the
  // missing cent, so the plan always comes to the price.
  assert.deepEqual(planOf(contract), [
    ['2025-11-30', 333.33, 'pending'],
    ['2025-12-31', 333.33, 'pending'],
    ['2026-01-31', 333.34, 'pending'],
  ]);
  // The year is closed and the lock date set after planning but before posting. In the other order
  // the test would not show that an existing plan copes with days that were closed later.
  await success(books.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' }));
  await success(books.put('/api/settings/lock-date', { lock_date: '2026-01-15' }));
  // November and December lie before the lock date of 2026-01-15, so both are moved to the first
  // open day, 2026-01-16. January ends after it and keeps its own date, which makes three posted
  // and two moved.
  const posted = await success(books.post(`${root}/post`, { post_all: true }));
  assert.deepEqual([posted.posted, posted.moved, posted.failed], [3, 2, []]);
  const done = await read(books, contract.id);
  assert.deepEqual(
    done.entries.map((entry) => entry.recognized_date),
    ['2026-01-16', '2026-01-16', '2026-01-31'],
  );
  assert.deepEqual([done.status, done.recognized_amount, done.periods_recognized], ['completed', '1000.00', 3]);
  assert.deepEqual(await readBalances(books.companyId), { Sales: 1000, Deferred: -1000 });
  // The late revenue must not get in by reopening 2025, so the closing record has to be there
  // still.
  const { rows } = await query('SELECT 1 FROM fiscal_year_closings WHERE company_id = $1', [books.companyId]);
  assert.equal(rows.length, 1, 'The closed year stays closed');
  // Once posted, the journal entry belongs to the contract: it can't be voided on its own, and the
  // contract can't be deleted from under it.
  const entryId = done.entries[0]!.transaction_id;
  await expectRefusal(books.post(`/api/transactions/${entryId}/void`), 400, /belongs to revenue contract/);
  await expectRefusal(books.delete(`${root}/contracts/${contract.id}`), 400, /Cannot delete contract with recognized/);
  // Posting the same contract a second time finds nothing left and says so, and it books nothing
  // twice.
  const again = await success(books.post(`${root}/post`, { contract_ids: [contract.id] }));
  assert.equal(again.message, 'No revenue is due');
  await checkReview(books.companyId);
});

test('milestones and reported progress are due when they are reached', async () => {
  const { books, create, terms } = await openContracts();
  // The amounts add up to the contract value of 1000, which creation insists on. Only one has a
  // target date, to show below that a target makes nothing due.
  const milestones = [
    { name: 'Design', amount: 400, target_date: null },
    { name: 'Build', amount: 600, target_date: '2026-03-01' },
  ];
  const site = await create({ recognition_method: 'milestone', start_date: '2026-01-01', milestones });
  // Both entries wait without a day, even the one with a target date. Only completion gives an
  // entry its date.
  assert.deepEqual(planOf(site), [
    [null, 400, 'pending'],
    [null, 600, 'pending'],
  ]);
  // Completing the second milestone first moves its entry to the front, because dated entries are
  // numbered ahead of undated ones.
  await success(books.post(`${root}/milestones/${site.milestones[1]!.id}/complete`, { completed_date: '2026-02-20' }));
  assert.deepEqual(planOf(await read(books, site.id)), [
    ['2026-02-20', 600, 'pending'],
    [null, 400, 'pending'],
  ]);
  const dates = { start_date: '2026-01-01', end_date: '2026-12-31' };
  const hall = await create({ recognition_method: 'percentage_of_completion', ...dates });
  const [own] = await success<ListedObligation[]>(books.get(`${root}/contracts/${hall.id}/obligations`));
  // Progress is reported as a percentage or as an amount. Both state the total reached so far, not
  // the increase since the last report.
  const report = (body: object) =>
    books.post(`${root}/contracts/${hall.id}/progress`, { obligation_id: own!.id, ...body });
  await success(report({ date: '2026-02-28', percent: 30 }));
  // Reports have to move forward in time. A day before the latest report is refused, and the
  // message names that latest day.
  await expectRefusal(report({ date: '2026-02-27', percent: 40 }), 400, /up to 2026-02-28/);
  // An amount of 250 after 30 percent of 1000 lowers the total from 300 to 250, so the March entry
  // is a correction of -50.
  await success(report({ date: '2026-03-31', amount: 250 }));
  // As of the end of February two entries are due: 600 for the milestone and 300 for the progress.
  // The March correction is not in yet.
  const pending = await success(books.get(`${root}/pending?asOfDate=2026-02-28`));
  assert.deepEqual([pending.pendingCount, pending.totalAmount], [2, 900]);
  await success(books.post(`${root}/post`, { post_all: true }));
  // 600 from the milestone and 300 - 50 = 250 from the progress make 850.
  assert.deepEqual(await readBalances(books.companyId), { Sales: 850, Deferred: -850 });
  // A mistyped year is made good by the next report, and so is work that was not finished after all.
  await success(report({ date: '2062-04-30', percent: 100 }));
  // The report for 2062 is still pending, so an earlier day is accepted here and takes its place.
  // Had it counted as the latest report, this one would be refused like the one of 2026-02-27
  // above.
  await success(report({ date: '2026-04-30', percent: 100 }));
  await success(books.post(`${root}/post`, { post_all: true }));
  assert.equal((await read(books, hall.id)).status, 'completed');
  // Going back to 90 percent after completion takes 100 of the 1000 back. Together with the
  // milestone that leaves 600 + 900 = 1500.
  await success(report({ date: '2026-05-31', percent: 90 }));
  await success(books.post(`${root}/post`, { post_all: true }));
  assert.deepEqual(await readBalances(books.companyId), { Sales: 1500, Deferred: -1500 });
  for (const [body, sentence] of [
    [
      { ...terms, recognition_method: 'milestone', start_date: '2026-01-01', milestones: [milestones[0]] },
      /come to \$400/,
    ],
    [
      {
        ...terms,
        recognition_method: 'milestone',
        start_date: '2026-01-01',
        milestones: [milestones[0], milestones[0]],
      },
      /Two/,
    ],
    [{ ...terms, start_date: '2026-02-01', end_date: '2026-01-01' }, /before the start/],
    [{ ...terms, ...dates, contract_value: 0 }, /above zero/],
  ] as const)
    await expectRefusal(books.post(`${root}/contracts`, body), 400, sentence);
  // An unknown customer is answered with 404 and not 400, because the field is well formed and
  // only the record is absent.
  const forNobody = { ...terms, ...dates, customer_id: 999_999 };
  await expectRefusal(books.post(`${root}/contracts`, forNobody), 404, 'Customer not found');
});

test('a milestone that was completed by mistake gives its revenue back and can be completed again', async () => {
  const { books, create } = await openContracts();
  // Milestones without a target date, 500 each, so that either one can be taken back without
  // touching the amount of the other.
  const milestones = ['Design', 'Build'].map((name) => ({ name, amount: 500 }));
  const { id, milestones: stored } = await create({
    recognition_method: 'milestone',
    start_date: '2026-01-01',
    milestones,
  });
  // One address serves both directions: a POST completes the milestone and a DELETE opens it
  // again.
  const [design, build] = stored.map((milestone) => `${root}/milestones/${milestone.id}/complete`);
  const post = () => success(books.post(`${root}/post`, { post_all: true }));
  // Gives status and recognized amount first, then one element for each pending entry. With
  // nothing pending only the first two remain, and slice(2) leaves just the pending ones.
  const state = async () => {
    const { status, recognized_amount, entries } = await read(books, id);
    const pending = entries.filter((entry) => entry.status === 'pending');
    return [
      status,
      recognized_amount,
      ...pending.map((entry) => [entry.notes, entry.period_end, entry.recognition_amount]),
    ];
  };
  await expectRefusal(books.delete(design!), 400, /is not completed/);
  await success(books.post(design!, { completed_date: '2026-02-10' }));
  // Opened again before anything was posted, the milestone only loses its day. No correction is
  // needed, and the plan looks as it did at the start.
  await success(books.delete(design!));
  assert.deepEqual((await state()).slice(2), [
    ['Design', null, '500.00'],
    ['Build', null, '500.00'],
  ]);
  await success(books.post(design!, { completed_date: '2026-02-10' }));
  await success(books.post(build!, { completed_date: '2026-03-10' }));
  await post();
  assert.deepEqual(await state(), ['completed', '1000.00']);

  // This time the revenue has been posted. A completed contract becomes active again, 500 is taken
  // back, and the same 500 waits without a date for the next completion.
  await success(books.delete(build!));
  assert.deepEqual(await state(), ['active', '500.00', ['Build', null, '500.00']]);
  assert.deepEqual(await readBalances(books.companyId), { Sales: 500, Deferred: -500 });
  // The correction carries the day of the original revenue, 2026-03-10, so March comes to zero and
  // no later month shows a negative figure.
  const march = await success(books.get('/api/reports/income-statement?dateFrom=2026-03-01&dateTo=2026-03-31'));
  assert.equal(march.totals.totalIncome, 0);
  // The price is shared out as if it had never been completed.
  const price = { transaction_price: 1200, allocation_method: 'relative_ssp' };
  await success(books.post(`${root}/contracts/${id}/allocate`, price));
  // Design keeps the 500 it has earned. The other 700 of the new price of 1200 goes to Build, as
  // the only entry that is still open.
  assert.deepEqual((await state()).slice(2), [['Build', null, '700.00']]);
  await success(books.post(build!, { completed_date: '2026-04-10' }));
  await post();
  assert.deepEqual(await state(), ['completed', '1200.00']);
});

test('three obligations share the price, and the contract keeps what they leave', async () => {
  const { books, create } = await openContracts();
  // The day is read once and all other dates derive from it. The contract starts tomorrow, so of
  // all its obligations only Setup, delivered today, can be posted in this test.
  const today = todayLocal();
  const [start, end] = [addDays(today, 1), addMonths(today, 4)];
  const contract = await create({ contract_value: 12_000, start_date: start, end_date: end });
  const path = `${root}/contracts/${contract.id}`;
  const add = (fields: object) => success<ListedObligation>(books.post(`${path}/obligations`, fields));
  const setup = await add({
    name: 'Setup',
    recognition_method: 'point_in_time',
    allocated_amount: 2000,
    ssp_amount: 3000,
    delivery_date: today,
  });
  const training = await add({ name: 'Training', recognition_method: 'ratable', ssp_amount: 1000 });
  const allocated = async () => {
    const rows = await success<ListedObligation[]>(books.get(`${path}/obligations`));
    return Object.fromEntries(rows.map((row) => [row.name, Number(row.allocated_amount)]));
  };
  // The contract's own obligation holds what the others leave: 12,000 - 2000 - 0 = 10,000.
  // Training was added without an amount and starts at zero.
  assert.deepEqual(await allocated(), { Support: 10_000, Setup: 2000, Training: 0 });
  const [own] = await success<ListedObligation[]>(books.get(`${path}/obligations`));
  // The share of the contract's own obligation can't be set directly, since it follows from the
  // others. Repeating its present amount, as the successful change further down does, is accepted.
  await expectRefusal(books.put(`${path}/obligations/${own!.id}`, { allocated_amount: 5 }), 400, /what the other/);
  // Setup with 2000 and Training with 11,000 would come to 13,000, which is 1000 above the price
  // of 12,000. The message names that excess.
  await expectRefusal(
    books.put(`${path}/obligations/${training.id}`, { allocated_amount: 11_000 }),
    400,
    /\$1,000.00 more/,
  );
  await success(books.put(`${path}/obligations/${own!.id}`, { ssp_amount: 8000, allocated_amount: 10_000 }));
  // The standalone prices are 8000, 3000 and 1000, together 12,000. Shares of 11,000 are therefore
  // 7333.33, 2750 and 916.67, which add up to the price to the cent.
  await success(books.post(`${path}/allocate`, { transaction_price: 11_000, allocation_method: 'relative_ssp' }));
  assert.deepEqual(await allocated(), { Support: 7333.33, Setup: 2750, Training: 916.67 });
  // With the residual method the others get their standalone prices, 8000 and 3000, and the named
  // obligation gets what is left of 11,000, here nothing.
  const residual = { transaction_price: 11_000, allocation_method: 'residual', residual_obligation_id: training.id };
  await success(books.post(`${path}/allocate`, residual));
  assert.deepEqual(await allocated(), { Support: 8000, Setup: 3000, Training: 0 });
  await success(books.post(`${root}/post`, { post_all: true }));
  await expectRefusal(books.delete(`${path}/obligations/${setup.id}`), 400, /has 1 already-recognized/);
  // Cancelling the unearned obligation lowers the price to what remains, the 3000 that Setup has
  // already brought. Nothing may stay pending after that.
  await success(books.put(`${path}/obligations/${own!.id}`, { status: 'cancelled' }));
  const after = await read(books, contract.id);
  assert.deepEqual([after.transaction_price, after.recognized_amount], ['3000.00', '3000.00']);
  assert.ok(after.entries.every((entry) => entry.status !== 'pending'));
});

test('the discount of an invoice follows the lines whose revenue a contract brings', async () => {
  const { books, accounts, customer, terms, create } = await openContracts();
  // The contract starts today, so none of its own revenue is posted here and the balances below
  // come from the invoice alone.
  const { id } = await create({ start_date: todayLocal(), end_date: addMonths(todayLocal(), 12) });
  const items = (
    [
      ['Support', 1000],
      ['Cables', 500],
    ] as const
  ).map(([description, unit_price]) => ({
    description,
    unit_price,
    account_id: accounts.Sales,
  }));
  // Lines of 1000 and 500 less a discount of 100 give a receivable of 1400. Only the first line
  // belongs to the contract.
  const invoice = { customer_id: customer, invoice_date: todayLocal(), status: 'sent', items, discount_amount: 100 };
  const { id: invoice_id } = await success(books.post('/api/invoices', invoice));
  const path = `${root}/contracts/${id}`;
  // Linking alone moves no money. The answer lists the invoice lines that still go to income, and
  // the first of them is the line for Support.
  const bound = await success(books.post(`${path}/link-invoice`, { invoice_id, amount: 1000 }));
  const line = `/api/invoice-items/${bound.income_lines[0].id}/account`;
  const [counted] = await success(books.get(`${path}/links`));
  // The link counts 1000 as deferred while the line still goes to Sales, so the deferred account
  // is short by that amount.
  assert.equal(counted.deferred_surplus, '-1000.00');
  // Moving the line to the deferred account takes its part of the discount along: 100 × 1000 /
  // 1500 = 66.67. Deferred gets 933.33, and 33.33 stays with the cables under Sales Discounts.
  await success(books.patch(line, { account_id: terms.deferred_revenue_account_id }));
  assert.deepEqual(await readBalances(books.companyId), {
    Receivable: 1400,
    Sales: 500,
    'Sales Discounts': -33.33,
    Deferred: 933.33,
  });
  const [link] = await success(books.get(`${path}/links`));
  assert.equal(link.income_discount, '33.33');
  // The cables are income of their own.
  assert.deepEqual([link.deferred_surplus, link.income_lines.length], ['0.00', 1]);
  await checkReview(books.companyId);
});

test('no schedule keeps the server busy for everybody', async () => {
  const { books, terms, create } = await openContracts();
  // One more than the limit, at 1 each, with a contract value of 1001 to match. The sum is right,
  // so the number of milestones is the only thing to refuse.
  const milestones = Array.from({ length: 1001 }, (_, index) => ({ name: `Step ${index}`, amount: 1 }));
  const long = {
    ...terms,
    contract_value: 1001,
    recognition_method: 'milestone',
    start_date: '2026-01-01',
    milestones,
  };
  await expectRefusal(books.post(`${root}/contracts`, long), 400, /at most 1000 milestones/);
  // A weekly plan for one year is accepted. The limits below concern the length and the order of
  // the dates, not the frequency.
  const { id } = await create({ start_date: '2026-01-01', end_date: '2026-12-31', frequency: 'weekly' });
  const obligation = { name: 'Training', recognition_method: 'ratable', allocated_amount: 5 };
  const add = (dates: object) => books.post(`${root}/contracts/${id}/obligations`, { ...obligation, ...dates });
  // The obligation names no end, so its term runs to the end of the contract, 2026-12-31. A start
  // in year 1 makes that far too long, and a start in 2027 falls after it.
  await expectRefusal(add({ start_date: '0001-01-01' }), 400, /50 years at most/);
  await expectRefusal(add({ start_date: '2027-01-01' }), 400, /end date lies before the start date/);
});

test('obligations that are entered after the first revenue replace it, and a contract that has ended can be renewed', async () => {
  const { books, create } = await openContracts();
  const contract = await create({ contract_value: 1200, start_date: '2026-01-01', end_date: '2026-12-31' });
  const path = `${root}/contracts/${contract.id}`;
  // Posting takes the entries that are due by today. The contract is completed here only if all of
  // 2026 is past on the server's clock.
  await success(books.post(`${root}/post`, { post_all: true }));
  assert.equal((await read(books, contract.id)).status, 'completed');
  for (const name of ['Care', 'Training'])
    await success(books.post(`${path}/obligations`, { name, recognition_method: 'ratable', ssp_amount: 500 }));
  // The new obligations take over a price that has already been recognized in full, so the first
  // revenue has to be reversed and booked anew for them.
  await success(books.post(`${path}/allocate`, { transaction_price: 1200, allocation_method: 'relative_ssp' }));
  await success(books.post(`${root}/post`, { post_all: true }));
  // However the price is shared now, the total must stay at 1200. Reversal and new revenue cancel
  // out except for that.
  assert.deepEqual(await readBalances(books.companyId), { Sales: 1200, Deferred: -1200 });
  // The months must be right too. At 100 a month the first half of the year has to show 600, so
  // the replacement can't have landed on a single day.
  const first = await success(books.get('/api/reports/income-statement?dateFrom=2026-01-01&dateTo=2026-06-30'));
  assert.equal(first.totals.totalIncome, 600);

  const renewal = { name: 'Second year', recognition_method: 'point_in_time', delivery_date: '2026-12-31' };
  const params = { ...renewal, allocated_amount: 300 };
  // The contract is completed at this point. Adding an obligation of 300 must wake it up, and
  // posting that must complete it again, at 1200 + 300 = 1500.
  const renewed = { modification_type: 'add_obligation', treatment: 'prospective', modification_date: '2026-12-31' };
  const { id } = await success(books.post(`${path}/modifications`, { ...renewed, params }));
  await success(books.patch(`${path}/modifications/${id}`, { is_approved: true }));
  await success(books.post(`${path}/modifications/${id}/apply`));
  await success(books.post(`${root}/post`, { post_all: true }));
  const done = await read(books, contract.id);
  assert.deepEqual([done.status, done.recognized_amount], ['completed', '1500.00']);
});

test('modifications catch up, look ahead, or end a contract', async () => {
  const { books, create } = await openContracts();
  const contract = await create({ contract_value: 1200, start_date: '2026-01-01', end_date: '2026-12-31' });
  const path = `${root}/contracts/${contract.id}`;
  const [own] = await success<ListedObligation[]>(books.get(`${path}/obligations`));
  // Takes a modification through its whole life and checks the order on the way: it can't be
  // applied before approval, and can't be deleted once applied. Returns the description of what
  // changed as one text.
  const modify = async (
    modification_type: string,
    treatment: string,
    modification_date: string,
    params: object = {},
  ) => {
    const body = { modification_type, treatment, modification_date, params };
    const { id } = await success(books.post(`${path}/modifications`, body));
    await expectRefusal(books.post(`${path}/modifications/${id}/apply`), 400, /approved/);
    await success(books.patch(`${path}/modifications/${id}`, { is_approved: true }));
    const { changed } = await success(books.post(`${path}/modifications/${id}/apply`));
    await expectRefusal(books.delete(`${path}/modifications/${id}`), 400, /Cannot delete an applied/);
    return changed.join();
  };
  const price = (new_allocated_amount: number) => ({ obligation_id: own!.id, new_allocated_amount });
  // The price falls from 1200 to 600, so a month is worth 50 and not 100. Three months have
  // brought 300 where 150 is right, hence -150 on the day of the change and 50 a month from April
  // on.
  await modify('price_change', 'cumulative_catchup', '2026-04-10', price(600));
  let now = await read(books, contract.id);
  assert.deepEqual(planOf(now).slice(0, 5), [
    ['2026-01-31', 100, 'recognized'],
    ['2026-02-28', 100, 'recognized'],
    ['2026-03-31', 100, 'recognized'],
    ['2026-04-10', -150, 'recognized'],
    ['2026-04-30', 50, 'pending'],
  ]);
  // A prospective change leaves the past alone. By the end of June 300 - 150 + 3 × 50 = 300 is
  // recognized, so the other 900 of the new 1200 is spread over six months at 150.
  await modify('price_change', 'prospective', '2026-07-01', price(1200));
  now = await read(books, contract.id);
  assert.deepEqual(planOf(now).slice(6), [
    ['2026-06-30', 50, 'recognized'],
    ...['07-31', '08-31', '09-30', '10-31', '11-30', '12-31'].map((day) => [`2026-${day}`, 150, 'pending']),
  ]);
  const added = {
    name: 'Audit',
    recognition_method: 'point_in_time',
    delivery_date: '2026-08-01',
    allocated_amount: 500,
  };
  // As a separate contract the addition gets a contract of its own, named after both, and the
  // price of the first stays at 1200. The list shows the newest first.
  await modify('add_obligation', 'separate_contract', '2026-07-01', added);
  const contracts = await success(books.get(`${root}/contracts?status=active`));
  assert.deepEqual(
    contracts.map((each: ContractDetail) => [each.contract_name, each.contract_value]),
    [
      ['Support: Audit', '500.00'],
      ['Support', '1200.00'],
    ],
  );
  // The open 900 now has 18 months to run, July 2026 to December 2027, which makes 50 a month.
  await modify('extend_term', 'prospective', '2026-07-01', { obligation_id: own!.id, new_end_date: '2027-12-31' });
  now = await read(books, contract.id);
  assert.deepEqual(planOf(now).slice(7, 9), [
    ['2026-07-31', 50, 'pending'],
    ['2026-08-31', 50, 'pending'],
  ]);
  // Of 1200 only 300 is recognized when the contract ends, so 900 is dropped. The contract value
  // follows down to 300, and the ledger keeps what was earned.
  assert.match(await modify('cancel', 'prospective', '2026-07-01'), /\$900.00 are dropped/);
  now = await read(books, contract.id);
  assert.deepEqual([now.status, now.recognized_amount, now.contract_value], ['cancelled', '300.00', '300.00']);
  assert.deepEqual(await readBalances(books.companyId), { Sales: 300, Deferred: -300 });
});

test('a contract ends with what was earned by then, also when that is known later', async () => {
  const { books, create } = await openContracts();
  // Cancels a contract and gives back the treatment, the status of the application and the
  // contract's state. The application isn't required to succeed, because one caller expects a
  // refusal. No treatment is sent, so the one in the result was chosen by the server.
  const end = async (id: number, fields: object) => {
    const path = `${root}/contracts/${id}/modifications`;
    const { id: modification, treatment } = await success(books.post(path, { modification_type: 'cancel', ...fields }));
    await success(books.patch(`${path}/${modification}`, { is_approved: true }));
    const answer = await books.post(`${path}/${modification}/apply`);
    const { status, contract_value, recognized_amount } = await read(books, id);
    return [treatment, answer.status, status, contract_value, recognized_amount];
  };
  const year = { contract_value: 1200, start_date: '2026-01-01', end_date: '2026-12-31' };
  const { id } = await create(year);
  await success(books.post(`${root}/post`, { post_all: true }));
  // The whole year had been posted when the contract turns out to have ended in September. Nine
  // months at 100 leave 900, and the 300 of the last quarter is given back.
  assert.deepEqual(await end(id, { modification_date: '2026-09-30' }), [
    'cumulative_catchup',
    200,
    'cancelled',
    '900.00',
    '900.00',
  ]);
  assert.deepEqual(await readBalances(books.companyId), { Sales: 900, Deferred: -900 });
  // The correction has to fall into the months that had the revenue, so the last quarter comes to
  // zero.
  const autumn = await success(books.get('/api/reports/income-statement?dateFrom=2026-10-01&dateTo=2026-12-31'));
  assert.equal(autumn.totals.totalIncome, 0);
  // In the summer nobody knew.
  for (const [day, remaining] of [
    ['2026-06-30', 600],
    ['2026-09-30', 0],
  ] as const) {
    // A report looks back with the knowledge of its day. At the end of June 1200 - 600 = 600 was
    // outstanding, although the contract later ended at 900. On the day it ended nothing is left.
    const left = await success(books.get(`/api/reports/remaining-performance-obligations?asOf=${day}`));
    assert.deepEqual([left.total_remaining, left.within_12_months, left.unscheduled], [remaining, remaining, 0], day);
  }
  const next = await create(year);
  // A cancellation dated tomorrow can be recorded and approved but not applied yet, and the
  // contract stays as it was.
  const later = { modification_date: addDays(todayLocal(), 1) };
  assert.deepEqual(await end(next.id, later), ['prospective', 400, 'active', '1200.00', '0.00']);
  // Nothing gets lost when the contract's own obligation has ended.
  const path = `${root}/contracts/${next.id}/obligations`;
  // Care takes 400 of the 1200. When the contract's own obligation is cancelled, with nothing
  // posted, the price drops to those 400.
  const { id: other } = await success(
    books.post(path, { name: 'Care', recognition_method: 'ratable', allocated_amount: 400 }),
  );
  const [own] = await success<ListedObligation[]>(books.get(path));
  await success(books.put(`${path}/${own!.id}`, { status: 'cancelled' }));
  await expectRefusal(books.put(`${path}/${own!.id}`, { allocated_amount: 5 }), 400, /keeps what it has earned/);
  // With no live obligation left to take the rest, lowering Care to 300 would leave 100 of the
  // price with nobody, so it is refused.
  await expectRefusal(books.put(`${path}/${other}`, { allocated_amount: 300 }), 400, /price of \$400.00/);
});

test('what can not be posted says why, and the job posts the rest', async () => {
  const { books, accounts, create } = await openContracts();
  const dates = { start_date: '2026-01-01', end_date: '2026-01-31' };
  // With null for the revenue account, the plan can be stored but not posted. The refusal names
  // the contract and the reason.
  const bare = await create({ contract_name: 'Bare', revenue_account_id: null, ...dates });
  await expectRefusal(
    books.post(`${root}/post`, { contract_ids: [bare.id] }),
    400,
    /Bare: There is no revenue account/,
  );
  // An account on the obligation is enough, and the contract itself still has none. The balances
  // below show the revenue in Travel.
  const [own] = await success<ListedObligation[]>(books.get(`${root}/contracts/${bare.id}/obligations`));
  await success(
    books.put(`${root}/contracts/${bare.id}/obligations/${own!.id}`, { revenue_account_id: accounts.Travel }),
  );
  const resting = await create({ contract_name: 'Resting', ...dates });
  // The status is changed but the contract_value of 5 is ignored, because agreed terms change
  // through modifications only. The dashboard total of 2000 below confirms it.
  await success(books.put(`${root}/contracts/${resting.id}`, { status: 'paused', contract_value: 5 }));
  // Runs the job directly, without a request. It posts the contract that has become complete and
  // leaves the paused one alone.
  await revenueJob.run();
  assert.deepEqual(await readBalances(books.companyId), { Travel: -1000, Deferred: -1000 });
  // The paused contract still counts: two contracts of 1000 make 2000, one is recognized, which is
  // 50 percent, and the other's entry of 1000 stays pending.
  const figures = await success(books.get(`${root}/dashboard`));
  const { totalContractValue, totalRecognized, recognitionRate, pendingEntries, pendingAmount } = figures;
  assert.deepEqual(
    [totalContractValue, totalRecognized, recognitionRate, pendingEntries, pendingAmount],
    [2000, 1000, 50, 1, 1000],
  );
});
