/*
 * Drives the accrual schedules through the HTTP routes of a test server and judges them by the
 * answers, the account balances and the posting history. Tests share the server but no books,
 * because openAccruals registers a new owner and company on each call. Most tests create a
 * schedule, post periods, then take back, void or delete entries and look at which periods count
 * afterwards. One test calls the job directly instead of the posting route.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { checkReview } from '../../../../tools/testing/review.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { AccrualPosting, ListedAccrual } from '../../common/accruals.ts';
import { accrualJob } from './accrual-posting.ts';

const server = await startTestServer();

async function openAccruals() {
  const books = await (await server.register()).createCompany();
  const { accounts } = await openBooks(books.companyId);
  // The start on the 31st is deliberate: the following months are shorter or equal, so a wrong
  // date rule shows. 1000 over 3 periods doesn't divide evenly and leaves a cent.
  const bodyOf = (more = {}) => ({
    schedule_name: 'Insurance',
    schedule_type: 'prepaid_expense',
    source_account_id: accounts.Receivable,
    target_account_id: accounts.Rent,
    total_amount: 1000,
    periods: 3,
    start_date: '2026-01-31',
    ...more,
  });
  return {
    books,
    accounts,
    bodyOf,
    async create(more = {}): Promise<ListedAccrual> {
      // The server's error text is the assertion message, so a failed setup says why.
      const { status, body } = await books.post('/api/accrual-schedules', bodyOf(more));
      assert.equal(status, 201, body.error);
      return body.schedule;
    },
    schedules: async (): Promise<ListedAccrual[]> => (await books.get('/api/accrual-schedules')).body.schedules,
    post: (body = {}) => books.post('/api/accrual-schedules/post', body),
    history: async (id: number): Promise<AccrualPosting[]> =>
      (await books.get(`/api/accrual-schedules/${id}/history`)).body.history,
  };
}

test('an amount is spread period by period, and the latest one taken back', async () => {
  const { books, create, schedules, post, history } = await openAccruals();
  const { id, per_period_amount, frequency, auto_post } = await create();
  // 100000 cents over 3 periods give 33333 each. The body names neither frequency nor auto_post,
  // so these two are the defaults.
  assert.deepEqual([per_period_amount, frequency, auto_post], ['333.33', 'monthly', true]);
  const { body: preview } = await books.get('/api/accrual-schedules/preview?asOfDate=2026-12-31');
  // The preview adds up what would be posted, 3 times 333.33, and not the total of 1000.
  assert.deepEqual([preview.pendingCount, preview.totalAmount, preview.entries[1].period], [3, 999.99, '2 of 3']);

  // A call that names the schedule posts one period, here January; the call without ids takes the
  // two that are left.
  assert.equal((await post({ scheduleIds: [id] })).body.message, '1 entry posted');
  assert.equal((await post()).body.message, '2 entries posted');
  assert.equal((await post()).body.message, 'Nothing is due');
  // With nothing left, naming a schedule gives an error that explains why, while the general call
  // above just reports that nothing is due.
  assert.equal((await post({ scheduleIds: [id] })).body.error, 'All periods of "Insurance" are posted');
  // A prepaid expense credits the source and debits the target, so Receivable falls by what Rent
  // gains.
  assert.deepEqual(await readBalances(books.companyId), { Receivable: -999.99, Rent: 999.99 });
  // February is cut to the 28th, yet March is back on the 31st: the days are counted from the
  // start date and not from the period before.
  assert.deepEqual(
    (await history(id)).map((entry) => [entry.transaction_date, entry.reference_number, entry.description]),
    [
      ['2026-01-31', `ACCR-${id}-1`, 'Auto-accrual: Insurance (1/3)'],
      ['2026-02-28', `ACCR-${id}-2`, 'Auto-accrual: Insurance (2/3)'],
      ['2026-03-31', `ACCR-${id}-3`, 'Auto-accrual: Insurance (3/3)'],
    ],
  );
  assert.equal((await schedules())[0]!.remaining_amount, '0.01');

  const reverse = (more = {}) => books.post(`/api/accrual-schedules/${id}/reverse`, { date: '2026-04-01', ...more });
  // Naming the entry is what protects the period before. Without transaction_id, the second
  // request would take back February.
  const last = (await history(id)).at(-1)!.id;
  // Two people who mean the same posting take back one.
  const both = [1, 2].map(() => reverse({ transaction_id: last }));
  // Either request may win, so the statuses are sorted before they are compared.
  assert.deepEqual((await Promise.all(both)).map(({ status }) => status).sort(), [200, 400]);
  const [reversed] = await schedules();
  // The counter goes from 3 back to 2, and the next day is that of the third period again.
  assert.deepEqual([reversed!.periods_posted, reversed!.next_accrual_date], [2, '2026-03-31']);
  await checkReview(books.companyId);
  // The second click takes back the period before, never the same one again, nor one that was voided.
  await books.post(`/api/transactions/${(await history(id))[1]!.id}/void`);
  // March is taken back and February voided, so January is the latest posting that still counts,
  // and this call reverses it.
  assert.equal((await reverse()).status, 200);
  assert.deepEqual(await readBalances(books.companyId), {});
  assert.equal((await reverse()).body.error, 'No posted entries to reverse');
  // The voided February entry is missing from the history. January and March stay, both marked as
  // reversed.
  assert.deepEqual(
    (await history(id)).map((entry) => [entry.id === last, entry.is_reversed]),
    [
      [false, true],
      [true, true],
    ],
  );
  assert.equal((await books.delete(`/api/accrual-schedules/${id}`)).status, 200);
  assert.deepEqual(await history(id), []);
});

test('periods whose entries were voided fall due again with the one before them', async () => {
  const { books, create, schedules, post } = await openAccruals();
  const { id } = await create();
  await post();
  const path = `/api/accrual-schedules/${id}`;
  const { history } = (await books.get(`${path}/history`)).body;
  await books.post(`/api/transactions/${history.at(-1).id}/void`);
  // The third period is voided, so the reversal without an id goes to the second. The counter
  // falls from 3 to 1, and both periods are due again.
  assert.equal((await books.post(`${path}/reverse`, {})).status, 200);
  assert.equal((await schedules())[0]!.periods_posted, 1);
  assert.equal((await post()).body.message, '2 entries posted');
  assert.deepEqual(await readBalances(books.companyId), { Receivable: -999.99, Rent: 999.99 });
  // Only live postings reduce the remainder: 1000 less 3 times 333.33, although five entries were
  // posted in all.
  assert.equal((await schedules())[0]!.remaining_amount, '0.01');
});

test('a period counts again when the entry that took it back goes', async () => {
  const { books, create, schedules, post } = await openAccruals();
  const { id } = await create();
  // A call with an id posts a single period, hence the loop for two.
  for (let period = 1; period <= 2; period++) await post({ scheduleIds: [id] });
  const reversal = await books.post(`/api/accrual-schedules/${id}/reverse`, {});
  // Voiding the reversal makes the second posting count again. If the counter stayed at 1, the
  // next call would post that period twice and Rent would show 1333.32.
  await books.post(`/api/transactions/${reversal.body.transaction_id}/void`);
  assert.equal((await post()).status, 200);
  assert.deepEqual(await readBalances(books.companyId), { Receivable: -999.99, Rent: 999.99 });
  assert.equal((await schedules())[0]!.periods_posted, 3);
});

test('an entry that was taken back goes only with the one that did it', async () => {
  const { books, create, post, history } = await openAccruals();
  const { id } = await create({ periods: 1 });
  await post();
  const posted = (await history(id))[0]!.id;
  const { transaction_id: reversal } = (await books.post(`/api/accrual-schedules/${id}/reverse`, {})).body;
  // The refusal names the reversing entry by its reference, which ends in the number of the
  // period.
  const refusal = `This accrual is taken back by the entry ACCR-REV-${id}-1 already. Delete that one first.`;
  assert.equal((await books.delete(`/api/transactions/${posted}`)).body.error, refusal);
  assert.equal((await books.post(`/api/transactions/${posted}/void`, {})).body.error, refusal);
  // Deleted together, the posting and its reversal leave nothing half undone, so the bulk call
  // accepts what the single calls refuse.
  const both = { operation: 'Delete Selected', transactionIds: [posted, reversal] };
  assert.equal((await books.post('/api/transactions/bulk', both)).status, 200);
  assert.deepEqual(await readBalances(books.companyId), {});
});

test('each type debits its own side', async () => {
  const { books, accounts, create, post } = await openAccruals();
  const revenue = { source_account_id: accounts.Card, target_account_id: accounts.Sales, periods: 1 };
  await create({ schedule_type: 'deferred_revenue', total_amount: 10, ...revenue });
  // The spread has to come before source_account_id, or Card from the shared fields would replace
  // Receivable.
  await create({
    schedule_type: 'accrued_revenue',
    total_amount: 20,
    ...revenue,
    source_account_id: accounts.Receivable,
  });
  await create({ schedule_type: 'accrued_expense', total_amount: 40, periods: 1, source_account_id: accounts.Card });
  assert.equal((await post()).body.message, '3 entries posted');
  // Balances count on the account's normal side. Card is debited 10 by the deferred revenue and
  // credited 40 by the accrued expense, which leaves 30 owed; Sales is credited 10 and 20.
  assert.deepEqual(await readBalances(books.companyId), { Receivable: 20, Card: 30, Sales: 30, Rent: 40 });
});

test('paused, early and locked periods are not posted', async () => {
  const { books, create, schedules, post } = await openAccruals();
  const paused = await create({ schedule_name: 'Paused' });
  await books.put(`/api/accrual-schedules/${paused.id}`, { is_active: false, description: null });
  const early = await create({ schedule_name: 'Early', start_date: '2090-01-01' });
  // Schedules named in the call are refused with their reason, whereas the general calls below
  // pass over the paused and the early one.
  assert.equal((await post({ scheduleIds: [paused.id] })).body.error, '"Paused" is paused');
  assert.equal((await post({ scheduleIds: [early.id] })).body.error, '"Early" is not due before 2090-01-01');

  await create({ schedule_name: 'Locked' });
  // The first period of "Locked" falls on the lock date itself, which is still closed.
  await books.put('/api/settings/lock-date', { lock_date: '2026-01-31' });
  const refused = await post();
  // Nothing could be posted, so the lock is an error here. Once another schedule gets through, the
  // same lock is only reported in a successful answer.
  assert.equal(refused.status, 403);
  assert.match(refused.body.error, /lock date/);
  await create({ schedule_name: 'Open', start_date: '2026-02-01' });
  const { body } = await post();
  assert.equal(body.locked, true);
  assert.match(body.message, /^3 entries posted\. Not posted: Locked: Cannot create/);
  const posted = (await schedules()).map((schedule) => [schedule.schedule_name, schedule.periods_posted]);
  // "Locked" stays at 0 although its later periods, 2026-02-28 and 2026-03-31, lie after the lock
  // date: a refused period holds back those behind it.
  assert.deepEqual(Object.fromEntries(posted), { Locked: 0, Open: 3, Paused: 0, Early: 0 });
});

test('schedules go on by themselves, each period on its own day, until one is refused', async () => {
  const { books, create, schedules, history } = await openAccruals();
  const today = todayLocal();
  // The second monthly period comes 28 to 31 days after the first, so with a start 40 days ago
  // both are due.
  const own = await create({ start_date: addDays(today, -40), periods: 2 });
  await create({ schedule_name: 'By hand', auto_post: false });
  const locked = await create({ schedule_name: 'Locked', start_date: '2020-01-31', periods: 1 });
  // Closes 2020 only: the period of "Locked" falls inside, those of the other schedules after it.
  await books.put('/api/settings/lock-date', { lock_date: '2020-12-31' });
  await accrualJob.run();
  await accrualJob.run();
  const posted = (await schedules()).map((schedule) => [schedule.schedule_name, schedule.periods_posted]);
  assert.deepEqual(Object.fromEntries(posted), { Insurance: 2, 'By hand': 0, Locked: 0 });
  const days = (await history(own.id)).map((entry) => entry.transaction_date);
  assert.equal(days[0], addDays(today, -40));
  // The job has no user to answer, so the reason is kept on the schedule and also shows up among
  // the dashboard insights.
  assert.match((await schedules()).find(({ id }) => id === locked.id)!.last_failure!, /lock date/);
  const { insights } = (await books.get('/api/dashboard/ai-insights')).body;
  assert.ok(insights.some((insight: any) => insight.title === 'Locked was not created'));

  // What was taken back waits for somebody.
  await books.post(`/api/accrual-schedules/${own.id}/reverse`, {});
  await accrualJob.run();
  // The second period is due by its date, but the job leaves it alone after the reversal, so the
  // counter stays at 1.
  assert.equal((await schedules()).find(({ id }) => id === own.id)!.periods_posted, 1);
});

test('what makes no schedule is refused', async () => {
  const { books, bodyOf } = await openAccruals();
  const others = await openAccruals();
  // Zero and empty text count as missing, while -5 gets as far as the check of the amount. One
  // cent over 3 periods rounds to nothing for each and fails there too.
  for (const [more, sentence] of [
    [{ total_amount: 0 }, /^Missing required fields/],
    [{ periods: '' }, /^Missing required fields/],
    [{ total_amount: -5 }, /at least a cent/],
    [{ total_amount: 0.01 }, /at least a cent/],
    [{ schedule_type: 'other' }, /schedule_type must be/],
    [{ frequency: 'hourly' }, /frequency must be/],
  ] as [object, RegExp][]) {
    const { status, body } = await books.post('/api/accrual-schedules', bodyOf(more));
    assert.equal(status, 400);
    assert.match(body.error, sentence);
  }
  const foreign = bodyOf({ source_account_id: others.accounts.Card });
  // An account of another company is answered as not found, not as a bad request.
  assert.equal((await books.post('/api/accrual-schedules', foreign)).status, 404);
});
