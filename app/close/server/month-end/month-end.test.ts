/*
 * Runs the month-end close through its routes on one test server, with one owner who creates a new
 * company for each test so that their books stay apart. The steps within a test build on each
 * other: tasks are signed off, the month is locked, then reopened, and each answer is compared
 * with the state expected at that point. Calls that should succeed go through a helper that fails
 * on any other status, while expected refusals are read directly. The rule for moving the lock
 * date back is also tested by itself, on a table of fixed dates.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { type Answer, type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { query } from '../../../frame/server/database.ts';
import { getLockDate } from '../../../ledger/server/year-end/period-lock.ts';
import { type CloseState, type DecoratedTask, type MonthBounds, monthLabel } from '../../common/month-end.ts';
import { findLockDate } from './lock.ts';
import { addBusinessDays, boundsOf, defaultMonth } from './months.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Taken from today's date, because a month that has not ended cannot be locked.
 */
const month = defaultMonth();
/**
 * Passing the first day of a month gives the one before it: from 2026-06-01 the day before is
 * 2026-05-31, hence May.
 */
const monthBefore = defaultMonth(month.start);

/**
 * Puts the answer's body into the failure message, so a refused step shows its reason.
 */
async function done(answer: Promise<Answer>) {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
}

const taskOf = ({ tasks }: CloseState, key: string): DecoratedTask => {
  return tasks.find(({ auto_check_key }) => auto_check_key === key)!;
};

/**
 * The body is spread last, so a caller can turn the tick into an untick with done: false.
 */
const tick = (books: CompanySession, { id }: { id: number }, body = {}) =>
  books.put(`/api/cfo/close/tasks/${id}`, { done: true, ...body });

/** Signs off whatever is open, with a note where a check fails. */
async function finish(books: CompanySession, { key }: MonthBounds): Promise<void> {
  const state: CloseState = await done(books.get(`/api/cfo/close?period=${key}`));
  // One after another, from a state read once at the start. The lock's own task is left out
  // because ticking it by hand is refused; locking the month completes it.
  for (const task of state.tasks)
    if (!task.complete && task.auto_check_key !== 'period_locked') await done(tick(books, task, { note: 'Looked at' }));
}

const lock = (books: CompanySession, { key }: MonthBounds) => books.post(`/api/cfo/close/${key}/lock`);
/**
 * The default reason is long enough to be accepted.
 */
const reopen = (books: CompanySession, { key }: MonthBounds, reason = 'A late bill') =>
  books.post(`/api/cfo/close/${key}/reopen`, { reason });

test('a month is ticked off, locked, and reopened for a late bill', async () => {
  const books = await owner.createCompany('Harbour Road');
  const { accounts } = await openBooks(books.companyId);
  const { id: suspense } = await done(
    books.post('/api/accounts', { accountName: 'Suspense', accountType: 'Other Current Asset' }),
  );
  const book = (date: string, debit: number, credit: number, amount: number) =>
    books.post('/api/transactions', {
      transaction_date: date,
      lines: [
        { account_id: debit, debit: amount },
        { account_id: credit, credit: amount },
      ],
    });
  // These two entries leave 290 owed on the card, the balance that the statement further down must
  // match. The second also leaves 40 in suspense, so that check fails for the rest of the test.
  await done(book(month.end, accounts.Rent, accounts.Card, 250));
  await done(book(month.end, suspense, accounts.Card, 40));
  // A voided entry is as good as none.
  const { id: voided } = await done(book(month.end, accounts.Rent, accounts.Savings, 5));
  await done(books.post(`/api/transactions/${voided}/void`));

  const opened: CloseState = await done(books.get('/api/cfo/close'));
  assert.deepEqual([opened.period.key, opened.period.status], [month.key, 'open']);
  const bank = taskOf(opened, 'bank_reconciled');
  assert.match(bank.check!.summary, /^1 of 1 account not reconciled through .*: Card \(never reconciled\)\.$/);
  // Tasks without an automatic check are left out of the comparison.
  assert.deepEqual(
    Object.fromEntries(
      opened.tasks.flatMap(({ check, auto_check_key }) => (check ? [[auto_check_key, check.status]] : [])),
    ),
    {
      ...{
        bank_reconciled: 'fail',
        undeposited_funds: 'na',
        suspense_clear: 'fail',
        ar_aging: 'pass',
        ap_aging: 'pass',
      },
      ...{ depreciation_posted: 'na', inventory_used: 'na', no_drafts: 'pass', payroll_liabilities: 'na' },
      ...{
        sales_tax_payable: 'na',
        unbalanced_entries: 'pass',
        balance_sheet_balances: 'pass',
        period_locked: 'pending',
      },
    },
  );
  // Nothing is ticked yet, so the refusal names the open tasks.
  assert.match((await lock(books, month)).body.error, /^Finish the checklist first\. Still open: .*Reconcile bank/);

  // 250 and 40, both charged to the card on the last day of the month.
  const statement = { accountId: accounts.Card, statementDate: month.end, statementBalance: 290 };
  const { sessionId } = await done(books.post('/api/reconciliation/start', statement));
  const lines = await done(books.get(`/api/bank-accounts/${accounts.Card}/unreconciled-transactions`));
  await done(
    books.post('/api/reconciliation/mark-transactions', {
      transactionEntryIds: lines.map(({ id }: { id: number }) => id),
      isReconciled: true,
      reconciliationBatchId: `session_${sessionId}_1`,
    }),
  );
  await done(books.post('/api/reconciliation/complete', { sessionId, accountId: accounts.Card }));

  // The card is reconciled now, so this tick needs no note and does not count as an override.
  const ticked: CloseState = await done(tick(books, bank));
  assert.deepEqual([taskOf(ticked, 'bank_reconciled').overridden, ticked.period.status], [false, 'in_progress']);
  // The suspense check still fails, and a single letter is too short to explain it.
  const unexplained = await tick(books, taskOf(ticked, 'suspense_clear'), { note: ' x ' });
  assert.deepEqual([unexplained.status, unexplained.body.needs_note], [409, true]);
  await finish(books, month);
  const overridden = `/api/cfo/close/tasks/${taskOf(ticked, 'suspense_clear').id}`;
  assert.equal((await books.put(overridden, { note: '' })).status, 409, 'An override keeps its explanation');
  // note_before says that the writer saw no note, while 'Looked at' is already there. The two are
  // joined instead of the newer one replacing the older.
  const noted: CloseState = await done(books.put(overridden, { note: 'Mine, too', note_before: null }));
  assert.equal(taskOf(noted, 'suspense_clear').note, 'Looked at\nMine, too');
  const lockTask = taskOf(ticked, 'period_locked');
  assert.equal((await tick(books, lockTask)).status, 409);

  // Both requests are sent together. One gets the month's row first, and the other then finds the
  // month closed.
  const both = await Promise.all([lock(books, month), lock(books, month)]);
  // Sorted because either of the two may win.
  assert.deepEqual(both.map(({ status }) => status).sort(), [200, 409]);
  const closed: CloseState = both.find(({ status }) => status === 200)!.body;
  assert.deepEqual([closed.period.status, closed.lock_date, closed.progress.percent], ['closed', month.end, 100]);
  assert.match(taskOf(closed, 'period_locked').auto_check_detail!, /^Locked through/);
  // The lock reaches ordinary bookkeeping: an entry dated on the last locked day is refused.
  const { status, body } = await book(month.end, accounts.Rent, accounts.Checking, 80);
  assert.deepEqual([status, /lock date/.test(body.error)], [403, true]);
  // The ticks of a closed month are frozen until it is reopened.
  assert.equal((await tick(books, bank, { done: false })).status, 409);

  // Four letters are not enough of a reason.
  assert.equal((await reopen(books, month, 'late')).status, 400);
  const reopened: CloseState = await done(reopen(books, month));
  // No date was locked before this month and no earlier month is closed, so the lock date goes
  // back to none.
  assert.deepEqual([reopened.period.status, reopened.lock_date], ['reopened', null]);
  assert.equal(taskOf(reopened, 'period_locked').done_at, null);
  await done(book(month.end, accounts.Rent, accounts.Checking, 80));
  // No task is ticked again first: reopening cleared the lock's own tick and kept the others.
  assert.equal((await done(lock(books, month))).period.status, 'closed');

  const { rows: log } = await query<{ action: string; changes: Record<string, any> }>(
    `SELECT action, changes FROM accounting_audit_log
     WHERE company_id = $1 AND (entity_type = 'cfo_close_period' OR action = 'close_task_overridden') ORDER BY id`,
    [books.companyId],
  );
  // One override, for suspense: the bank task passed its check. The lock that lost the race left
  // no entry, so each lock in the list is one that went through.
  assert.deepEqual(
    log.map(({ action }) => action),
    ['close_task_overridden', 'close_period_locked', 'close_period_reopened', 'close_period_locked'],
  );
  assert.deepEqual(log[1]!.changes.overrides, ['Clear suspense and uncategorized accounts']);
  const history = await done(books.get('/api/cfo/close/history'));
  // The month just locked is the last of the twelve, and as a closed month it adds nothing to the
  // alerts.
  assert.deepEqual([history.months.length, history.months.at(-1).status, history.alert_count], [12, 'closed', 0]);
});

test('who may only look sees the month and changes nothing, and others see nothing', async () => {
  const books = await owner.createCompany('Quarry Road');
  const viewer = await books.addMember('viewer');
  const path = '/api/cfo/close';
  // Being a member is not enough to look; the answer names the access that is lacking.
  assert.equal((await viewer.get(path)).body.permission, 'cfo_center');
  // Grants the right to look and nothing more, so the 403 answers below come from the viewer's
  // role.
  await query('UPDATE company_users SET cfo_center_access = TRUE WHERE user_id = $1', [viewer.userId]);
  const { tasks } = await done(viewer.get(path));
  assert.equal((await tick(viewer, tasks[0])).status, 403);
  assert.equal((await lock(viewer, month)).status, 403);
  const stranger = await (await server.register()).createCompany();
  // Somebody from another company gets 404, not 403, so the answer doesn't tell that the task
  // exists.
  assert.equal((await tick(stranger, tasks[0])).status, 404);
  // Seventy days past the end of last month is always beyond the current month: from 2026-06-30 it
  // is 2026-09-08, hence September.
  const future = boundsOf(addDays(month.end, 70));
  assert.equal((await books.get(`${path}?period=${future.key}`)).status, 400);
});

test('a changed checklist reaches months that are open, once', async () => {
  const books = await owner.createCompany('Mill Lane');
  // Several first visits at once must set up the checklist once. The comparison with the number of
  // templates below would show tasks that were written twice.
  await Promise.all([1, 2, 3].map(() => done(books.get('/api/cfo/close'))));
  const { tasks }: CloseState = await done(books.get('/api/cfo/close'));
  const task = { title: 'Ask the owner', day_offset: 0, default_owner_user_id: owner.userId };
  const { id, templates } = await done(books.post('/api/cfo/close/templates', task));
  // The new template comes last and is not yet a task of the open month, hence the difference of
  // one.
  assert.deepEqual([tasks.length + 1, templates.at(-1).id], [templates.length, id]);
  const apply = () => done(books.post(`/api/cfo/close/${month.key}/apply-templates`));
  const added = await Promise.all([apply(), apply()]);
  // Two requests at the same time may add the task once between them; which of them does so is
  // left open.
  assert.deepEqual(added.map((each) => each.added).sort(), [0, 1]);
  const { due_date, owner_name } = (await apply()).tasks.at(-1);
  // An offset of 0 means the last day of the month, or the Monday after it when that day falls on
  // a weekend.
  assert.deepEqual([due_date, owner_name], [addBusinessDays(month.end, 0), owner.username]);
  const stranger = await server.register();
  // Each body is refused for one reason. 'toString' is a name that every plain object inherits, so
  // a careless lookup among the known checks would accept it. A sort order that is not a number is
  // ignored, which leaves nothing to update.
  const refusals = [
    [{ title: ' ' }, 'A task needs a title.'],
    [{ day_offset: 61 }, 'Due day must be between 0 and 60 business days after month end.'],
    [{ default_owner_user_id: stranger.userId }, 'The owner must be a user of this company.'],
    [{ auto_check_key: 'toString' }, 'Unknown automatic check.'],
    [{ sort_order: 'first' }, 'Nothing to update'],
  ] as const;
  for (const [body, sentence] of refusals)
    assert.equal((await books.put(`/api/cfo/close/templates/${id}`, body)).body.error, sentence);
});

test('a damaged ledger fails the checks', async () => {
  const books = await owner.createCompany('Damaged');
  const { accounts } = await openBooks(books.companyId);
  const lines = [
    { account_id: accounts.Rent, debit: 10 },
    { account_id: accounts.Card, credit: 10 },
  ];
  await done(books.post('/api/transactions', { transaction_date: month.start, lines }));
  const elsewhere = await openBooks((await owner.createCompany()).companyId);
  // Written straight to the table, past the rules of the routes. The debit moves to another
  // company's account and becomes 10.01 against a credit of 10.00, which gives both the cent and
  // the stray line that the second message reports.
  await query('UPDATE transaction_entries SET account_id = $2, debit = 10.01 WHERE account_id = $1', [
    ...[accounts.Rent, elsewhere.accounts.Rent],
  ]);
  const state: CloseState = await done(books.get('/api/cfo/close'));
  assert.equal(
    taskOf(state, 'unbalanced_entries').check!.summary,
    '1 transaction dated in the month does not balance.',
  );
  assert.match(
    taskOf(state, 'balance_sheet_balances').check!.summary,
    /^The ledger is out of balance by \$0\.01 .*; 1 entry posts to an account that is not in this company's chart/,
  );
});

test('reopening goes back to what was locked before', async () => {
  // Builds a row as readLockedMonths returns it; before is the lock date that the company had when
  // that month was locked.
  const locked = (end: string, before: string | null, status: 'closed' | 'reopened' = 'closed') => {
    return { ...boundsOf(end), end, before, status };
  };
  const [august, september, october] = ['2026-08-31', '2026-09-30', '2026-10-31'].map(boundsOf);
  // Each case holds its name, the months on record, the current lock date and the date expected
  // after September is reopened. The rows run from the earliest month to the latest, as the
  // function needs.
  const cases: [string, ReturnType<typeof locked>[], string | null, string | null][] = [
    ['nothing was locked', [locked('2026-09-30', null)], '2026-09-30', null],
    ['the settings had locked a year', [locked('2026-09-30', '2025-12-31')], '2026-09-30', '2025-12-31'],
    [
      'the month before is closed',
      [locked('2026-08-31', null), locked('2026-09-30', '2026-08-31')],
      '2026-09-30',
      '2026-08-31',
    ],
    [
      ...(['the month before was reopened since'] as const),
      [locked('2026-08-31', '2026-05-31', 'reopened'), locked('2026-09-30', '2026-08-31')],
      ...(['2026-09-30', '2026-05-31'] as const),
    ],
    ['it was locked beyond its end', [locked('2026-09-30', '2026-12-31')], '2026-09-30', '2026-08-31'],
    ['the settings lock more', [locked('2026-09-30', null)], '2026-12-31', '2026-12-31'],
    [
      'the settings went back',
      [locked('2026-08-31', null), locked('2026-09-30', '2026-08-31')],
      '2026-03-31',
      '2026-03-31',
    ],
    [
      'a later month is closed',
      [locked('2026-09-30', null), locked('2026-10-31', '2026-09-30')],
      '2026-10-31',
      '2026-10-31',
    ],
  ];
  for (const [name, months, current, expected] of cases)
    assert.equal(findLockDate(months, september!, current).lockDate, expected, name);
  assert.deepEqual([august!.key, monthLabel(october!.key)], ['2026-08', 'October 2026']);

  const books = await owner.createCompany('Two months');
  // The earlier month goes first, so the later one records the earlier one's end as the date
  // before it.
  for (const each of [monthBefore, month]) {
    await finish(books, each);
    await done(lock(books, each));
  }
  // The later month is still closed and the date covers it, so the earlier month reopens without
  // moving the date.
  assert.match((await done(reopen(books, monthBefore))).lock_note, /is still locked, so the lock date stays/);
  await done(reopen(books, month));
  // The later month had the earlier one's end before it. That month is reopened and had nothing
  // before it, so the search ends at null.
  assert.equal(await getLockDate(books.companyId), null);
  await done(lock(books, month));
  // The settings pull the date back while the month stays closed. Locking it again is then
  // accepted, and puts the date back at the month's end.
  await done(books.put('/api/settings/lock-date', { lock_date: monthBefore.start }));
  assert.equal((await done(lock(books, month))).lock_date, month.end);
});
