/*
 * Exercises the accountant's endpoints over HTTP against one server that all tests here share, and
 * goes to the database directly where a state cannot be had through the endpoints used, such as
 * old activity or a finished reconciliation. A test usually begins with a fresh accountant and a
 * session for each of their companies, then posts through those sessions and compares what comes
 * back. Which session sends a request matters as much as its body: many checks send from one
 * company about another, or from a member with a lesser role. Rows of earlier tests stay in place,
 * so expectations are tied to the new accountant and their companies.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { ClientDashboard, MessageList, QueuedEntry, StatementReview } from '../../common/workspace.ts';

const server = await startTestServer();
/**
 * Taken once, so that all offsets in a test count from the same day.
 */
const today = todayLocal();

/** An accountant who works for companies of these names. */
async function openPractice<Name extends string>(...names: Name[]) {
  const accountant = await server.register();
  // Starts empty and is filled by the loop, hence the cast. Name keeps the literal names, so
  // clients.Aster compiles only if 'Aster' was passed. A name given twice would keep just the
  // later company.
  const clients = {} as Record<Name, Awaited<ReturnType<typeof accountant.createCompany>>>;
  for (const name of names) clients[name] = await accountant.createCompany(name);
  return { accountant, clients, path: (path: string) => `/api/accountant/${path}` };
}

/**
 * Follows whatever the test server returns for a new company. Members made by addMember are passed
 * as sessions too, so both must keep the same shape.
 */
type Session = Awaited<ReturnType<Awaited<ReturnType<typeof server.register>>['createCompany']>>;

async function accountIds(companyId: number): Promise<Record<string, number>> {
  const { rows } = await query('SELECT id, account_name FROM accounts WHERE company_id = $1', [companyId]);
  // Keyed by name: of two accounts with the same name the later row would win, and a name that is
  // absent yields undefined, which is why callers assert with an exclamation mark.
  return Object.fromEntries(rows.map((account) => [account.account_name, account.id]));
}

/**
 * The first two numbers are account ids, not amounts. One amount goes to both sides, so the entry
 * balances: Rent, Card, 400 debits Rent and credits Card with 400. The response comes back
 * unchecked.
 */
const bookEntry = (session: Session, debit: number, credit: number, amount: number, transactionDate = today) =>
  session.post('/api/transactions', {
    transactionDate,
    description: 'Delivery',
    entries: [
      { accountId: debit, debitAmount: amount },
      { accountId: credit, creditAmount: amount },
    ],
  });

test('the clients of last week stand on top, with what waits in them', async () => {
  const { accountant, clients, path } = await openPractice('Aster', 'Birch', 'Cedar', 'Dill');
  // This and the next statement have no WHERE and reset the whole table, so that activity recorded
  // while the companies were set up does not count below.
  await query('UPDATE company_users SET last_activity_at = NULL');
  await query('UPDATE active_sessions SET company_id = NULL');
  // One request in a company marks it as visited. Aster gets none and keeps an empty date, while
  // Cedar is then moved 31 days back: it has a date but is no longer active. That leaves Birch and
  // Dill as the two active clients.
  for (const session of [clients.Cedar, clients.Birch, clients.Dill]) await session.get('/api/accounts');
  await query(`UPDATE company_users SET last_activity_at = now() - interval '31 days' WHERE company_id = $1`, [
    clients.Cedar.companyId,
  ]);
  const ids = await accountIds(clients.Birch.companyId);
  // Adds one unreviewed entry to what waits in Birch, and its 90 of sales is the revenue of the
  // month checked below.
  await bookEntry(clients.Birch, ids['Business Checking']!, ids['Sales Revenue']!, 90);
  await clients.Birch.post(path('notes'), { note_text: 'Ask for the lease' });
  // Due in seven days counts as pending, in eight days it does not. With the entry and the open
  // note that makes 1 + 1 + 1 = 3.
  await clients.Birch.post(path('tasks'), { task_name: 'VAT', due_date: addDays(today, 7) });
  await clients.Birch.post(path('tasks'), { task_name: 'Close', due_date: addDays(today, 8) });
  const { body } = (await clients.Dill.get(path('dashboard'))) as { body: ClientDashboard };
  assert.deepEqual(body.summary, { totalClients: 4, activeClients: 2, totalPendingItems: 3 });
  // Compared as sets, because the order between the two active companies is left open. The two
  // below them are compared in order: a company with an old visit precedes one without any.
  assert.deepEqual(new Set(body.companies.slice(0, 2).map(({ name }) => name)), new Set(['Birch', 'Dill']));
  assert.deepEqual(
    body.companies.slice(2).map(({ name, last_accessed: last }) => [name, last !== null]),
    [
      ['Cedar', true],
      ['Aster', false],
    ],
  );
  const birch = body.companies.find(({ name }) => name === 'Birch')!;
  assert.deepEqual([birch.pending_items_count, birch.user_count, birch.metrics.current_month_revenue], [3, 1, 90]);

  // Who may only record hours in a company reads none of its figures.
  const helper = await clients.Aster.addMember('contractor');
  // The helper belongs to Aster as a contractor and owns a second company. The dashboard leaves
  // Aster out silently, whereas naming its id in a request is refused with 403.
  const own = await helper.createCompany('Own');
  const seen = (await own.get(path('dashboard'))).body as ClientDashboard;
  assert.deepEqual(
    seen.companies.map(({ name }) => name),
    ['Own'],
  );
  for (const section of ['trial-balance', 'fixed-assets', 'tax-planning', 'statement-review', 'audit-trail'])
    assert.equal((await own.get(`${path(section)}?companyId=${clients.Aster.companyId}`)).status, 403, section);
  // The session from registration, as opposed to one that createCompany returned, gets a 400.
  assert.equal((await accountant.get(path('dashboard'))).status, 400);
});

test('one template serves several clients, each in its own accounts', async () => {
  const { clients, path } = await openPractice('Aster', 'Birch', 'Cedar');
  const { Aster, Birch, Cedar } = clients;
  // Birch keeps the account names but has other numbers, and Cedar below keeps the numbers but
  // renames one account. Applying works in the first and fails in the second, so a matching number
  // does not make up for a different name.
  await query(`UPDATE accounts SET account_number = 'X' || account_number WHERE company_id = $1`, [Birch.companyId]);
  await query(
    `UPDATE accounts SET account_name = 'Staff' WHERE company_id = $1 AND account_name = 'Salaries and Wages'`,
    [Cedar.companyId],
  );
  const ids = await accountIds(Aster.companyId);
  // Placeholders differ by case, and amounts may be small sums. With Wages 100 and wages 200 the
  // debits are 100 and 200/10 = 20, and the credit is 100 + 20 = 120.
  const entries = [
    { account_id: ids['Salaries and Wages'], debit: '{Wages}', credit: '' },
    { account_id: ids['Payroll Taxes'], debit: '{wages}/10', credit: '' },
    { account_id: ids['Payroll Liabilities'], debit: '', credit: '{Wages}+{wages}/10' },
  ];
  const { template } = (await Aster.post(path('templates'), { template_name: 'Wages', template_data: { entries } }))
    .body;
  const values = { Wages: '100.00', wages: '200.00' };
  // Always sent from Aster's session, so company_id alone decides whose books receive the entry.
  // Fields in more come last and replace the defaults.
  const apply = (company: Session, more = {}) =>
    Aster.post(path(`templates/${template.id}/apply`), {
      company_id: company.companyId,
      transaction_date: today,
      description: 'Accrued wages',
      values,
      ...more,
    });
  // The same key sent twice must give back the first transaction. The balances below would be
  // doubled if the second call had posted again.
  const once = { request_key: 'wages of May' };
  const first = await apply(Birch, once);
  assert.equal(first.status, 200, first.body.error);
  assert.equal((await apply(Birch, once)).body.transactionId, first.body.transactionId);
  assert.deepEqual(await readBalances(Birch.companyId), {
    'Payroll Liabilities': 120,
    'Payroll Taxes': 20,
    'Salaries and Wages': 100,
  });
  // Aster holds the template and sent the requests, yet nothing may have been booked there.
  assert.deepEqual(await readBalances(Aster.companyId), {});
  assert.equal((await apply(Cedar)).body.error, 'Cedar has no account "6000 Salaries and Wages". Add it there first.');
  // Leaves out the lower-case value, and the message must name exactly that one.
  assert.equal((await apply(Aster, { values: { Wages: 1 } })).body.error, 'Enter an amount for "wages"');
  // Zero in both values would leave an entry without any amount, which is refused.
  assert.equal((await apply(Aster, { values: { Wages: 0, wages: 0 } })).status, 400);
  assert.equal((await apply(Aster, { description: '' })).status, 400);

  // Edited in other books, it keeps the accounts of those in which it was written.
  const changed = { ...template, template_name: 'Pay' };
  assert.equal((await Birch.put(path(`templates/${template.id}`), changed)).status, 200);
  assert.equal((await apply(Aster)).status, 200);

  // A viewer in Aster, but the owner of a company of their own. The pair shows that rights are
  // judged in the company that is booked in.
  const colleague = await Aster.addMember('viewer');
  const own = await colleague.createCompany('Own');
  const { templates } = (await own.get(path('templates'))).body;
  // These are the five that the schema inserts for the system. The accountant's own template is
  // not among them, although both people belong to Aster.
  assert.equal(templates.length, 5);
  // Somebody else's template looks as if it did not exist (404), while a system template is
  // visible and therefore refused openly (403).
  assert.equal((await own.put(path(`templates/${template.id}`), changed)).status, 404);
  assert.equal((await own.delete(path(`templates/${templates[0].id}`))).status, 403);
  const depreciation = templates.find((each: typeof template) => each.template_name === 'Monthly Depreciation');
  // The key amount fills the placeholder {amount} in the system templates.
  const body = { transaction_date: today, description: 'A month', values: { amount: 5 } };
  const applied = (company: Session) =>
    own.post(path(`templates/${depreciation.id}/apply`), { ...body, company_id: company.companyId });
  assert.equal((await applied(own)).status, 200);
  assert.equal((await applied(Aster)).status, 403);
  // Who may only look here still works elsewhere, and keeps notes of what they see.
  const elsewhere = { ...body, company_id: own.companyId };
  assert.equal((await colleague.post(path(`templates/${depreciation.id}/apply`), elsewhere)).status, 200);
  assert.equal((await colleague.post(path('notes'), { note_text: 'Ask for the lease' })).status, 201);
});

test('an accountant approves what a bookkeeper has posted', async () => {
  const { clients, path } = await openPractice('Aster', 'Birch');
  const { Aster, Birch } = clients;
  const { accounts } = await openBooks(Aster.companyId);
  const bookkeeper = await Aster.addMember('bookkeeper');
  const posted = [];
  // The amount doubles as the age in days, so posted[0] is from yesterday and posted[2] is the
  // oldest.
  for (const amount of [1, 2, 3])
    posted.push(
      (await bookEntry(bookkeeper, accounts.Rent, accounts.Checking, amount, addDays(today, -amount))).body.id,
    );
  const mark = (session: Session, id: number, action: string) => session.patch(path(`je-review/${id}`), { action });
  // After this block one entry is flagged, one approved and posted[1] still pending, because both
  // attempts on it fail.
  assert.equal((await mark(Aster, posted[2], 'flag')).body.transaction.review_status, 'flagged');
  assert.equal((await mark(Aster, posted[0], 'approve')).status, 200);
  // Same accountant, but the session stands in Birch, and an entry of Aster cannot be marked from
  // there.
  assert.equal((await mark(Birch, posted[1], 'approve')).status, 404);
  assert.equal((await mark(Aster, posted[1], 'Approve')).body.error, 'Invalid action. Must be "approve" or "flag"');
  // Stands for an entry with an amount that is not open to everybody in the company. The
  // accountant still gets all three, while the bookkeeper gets two and cannot mark this one.
  await query(`UPDATE transactions SET public_amount = 0 WHERE id = $1`, [posted[1]]);
  const queue = async (session: Session) => (await session.get(path('je-review-queue'))).body;
  // Asked from Birch and yet answered with the entries of Aster, as the queue spans the
  // accountant's clients. The flagged entry comes first, then the pending one, then the approved
  // one.
  const { entries, summary } = await queue(Birch);
  assert.deepEqual(
    entries.map(({ id }: QueuedEntry) => id),
    [posted[2], posted[1], posted[0]],
  );
  assert.deepEqual(summary, { total: 3, pending: 1, flagged: 1, reviewed: 1 });
  // What colleagues earn is nobody's affair.
  assert.deepEqual((await queue(bookkeeper)).entries.length, 2);
  assert.equal((await mark(bookkeeper, posted[1], 'approve')).status, 404);
});

test('statements, balances and reconciliations are reviewed', async () => {
  const { clients, path } = await openPractice('Aster', 'Birch');
  const { Aster, Birch } = clients;
  const { accounts } = await openBooks(Aster.companyId);
  // The first of January of the year before, so for a day in 2026 it is 2025-01-01. It puts one
  // sale into the prior period.
  const lastYear = `${Number(today.slice(0, 4)) - 1}-01-01`;
  await bookEntry(Aster, accounts.Checking, accounts.Sales, 1000);
  await bookEntry(Aster, accounts.Rent, accounts.Card, 400);
  await bookEntry(Aster, accounts.Checking, accounts.Sales, 250, lastYear);
  const review = (await Aster.get(path('statement-review'))).body as StatementReview;
  // An account with movement in just one of the two periods is listed in both, as Rent is with 0
  // for the prior one.
  assert.deepEqual(review.sections, [
    {
      title: 'Income',
      current: [{ account_name: 'Sales', balance: 1000 }],
      prior: [{ account_name: 'Sales', balance: 250 }],
    },
    {
      title: 'Expenses',
      current: [{ account_name: 'Rent', balance: 400 }],
      prior: [{ account_name: 'Rent', balance: 0 }],
    },
  ]);
  // Checking holds 1000 + 250 = 1250 and Card owes 400, so the current ratio is 1250 / 400 =
  // 3.125, rounded to 3.13. The net margin takes this year alone, (1000 - 400) / 1000 = 60 %,
  // whereas equity includes last year's sale: (1250 - 400) / 1250 = 68 %.
  assert.deepEqual(
    review.ratios.map(({ name, value }) => [name, value]),
    [
      ['Current ratio', 3.13],
      ['Quick ratio', 3.13],
      ['Gross margin %', 100],
      ['Net margin %', 60],
      ['Equity % of assets', 68],
    ],
  );
  // Debits are Checking 1250 and Rent 400, credits are Sales 1250 and Card 400.
  const { totals } = (await Birch.get(`${path('trial-balance')}?companyId=${Aster.companyId}`)).body;
  assert.deepEqual(totals, { totalDebits: 1650, totalCredits: 1650, difference: 0, inBalance: true });

  const insert = `INSERT INTO reconciliation_sessions (company_id, account_id, reconciliation_date, statement_date,
      statement_balance, beginning_balance, starting_balance, ending_balance, difference)
    VALUES ($1, $2, $3, $3, 0, 0, 0, 0, 0)`;
  // Asks anew on each call, so that the status can be compared before and after a reconciliation
  // is inserted.
  const status = async () => {
    const { clients: reviewed } = (await Birch.get(path('bank-rec-review'))).body;
    return reviewed[0];
  };
  // The card's debt is deducted from the money in the bank: 1250 - 400 = 850.
  assert.deepEqual(await status(), {
    company_id: Aster.companyId,
    company_name: 'Aster',
    bank_account_count: 3,
    last_reconciled: null,
    unreconciled_balance: 850,
    status: 'never',
  });
  // The limit lies between these two dates: 36 days ago is overdue, 35 days ago is current. The
  // older session stays in the table, so the latest one must decide.
  await query(insert, [Aster.companyId, accounts.Checking, addDays(today, -36)]);
  assert.equal((await status()).status, 'overdue');
  await query(insert, [Aster.companyId, accounts.Checking, addDays(today, -35)]);
  assert.equal((await status()).status, 'current');

  const plan = async (year: number) =>
    (await Birch.get(`${path('tax-planning')}?companyId=${Aster.companyId}&taxYear=${year}`)).body.taxEstimates;
  // Income of 1250, from both years, less 400 of expenses gives 850, and 21 % of that is 178.50.
  const first = { taxableIncome: 850, estimatedTax: 178.5, totalDeductions: 400, effectiveRate: 21 };
  // Two first requests for the same year run at once. The table allows one row per company and
  // year, so neither may fail on the other's row, and both must answer alike.
  assert.deepEqual(await Promise.all([plan(2030), plan(2030)]), [first, first]);
  // A later expense must leave the estimate for 2030 as it was first given. 2031 is worked out
  // afresh: 1250 - 1400 = -150, with a tax of -31.50 and a rate of 0 instead of a percentage of a
  // loss.
  await bookEntry(Aster, accounts.Rent, accounts.Card, 1000);
  assert.deepEqual(await plan(2030), first);
  assert.deepEqual(await plan(2031), {
    taxableIncome: -150,
    estimatedTax: -31.5,
    totalDeductions: 1400,
    effectiveRate: 0,
  });
});

test('notes and tasks are filed under the company that they name, and found again', async () => {
  const { clients, path } = await openPractice('Aster', 'Birch');
  const { Aster, Birch } = clients;
  // Sent from Aster but naming Birch, so the note must turn up under Birch.
  const { note } = (
    await Aster.post(path('notes'), { note_text: 'Lease ends', tags: ['rent', '2027'], company_id: Birch.companyId })
  ).body;
  await Aster.post(path('notes'), { note_text: 'Ask for rental receipts' });
  const found = async (filter: string) =>
    (await Aster.get(`${path('notes')}?${filter}`)).body.notes.map((each: typeof note) => each.note_text);
  assert.deepEqual(await found(`company_id=${Birch.companyId}`), ['Lease ends']);
  // The search reaches tags as well as text: one note matches by its tag, the other by the word
  // "rental". The newer one comes first.
  assert.deepEqual(await found('search=rent'), ['Ask for rental receipts', 'Lease ends']);
  await Aster.patch(path(`notes/${note.id}`), { is_resolved: true });
  assert.deepEqual(await found('is_resolved=false'), ['Ask for rental receipts']);
  // A PUT replaces the whole note. Tags and the resolved mark are missing from the body, so they
  // fall back to empty and false, unlike the PATCH above, which changes one field.
  const edited = (await Aster.put(path(`notes/${note.id}`), { note_text: 'Lease ended', company_id: Aster.companyId }))
    .body;
  assert.deepEqual([edited.note.is_resolved, edited.note.tags], [false, []]);

  const stranger = await (await server.register()).createCompany();
  assert.equal((await stranger.post(path('notes'), { note_text: 'Spy', company_id: Birch.companyId })).status, 403);
  assert.equal((await stranger.put(path(`notes/${note.id}`), { note_text: 'Mine' })).status, 404);
  // Deleting another user's note reports success but removes nothing, as the count on the next
  // line proves.
  assert.deepEqual((await stranger.delete(path(`notes/${note.id}`))).body, { success: true });
  assert.equal((await found('')).length, 2);

  // Sends a status on purpose, to show below that a new task starts as pending whatever the
  // request says.
  const addTask = async (task_name: string, days: number) =>
    (await Aster.post(path('tasks'), { task_name, due_date: addDays(today, days), status: 'completed' })).body.task;
  const late = await addTask('Late', 0);
  await addTask('Later', 8);
  assert.equal(late.status, 'pending');
  await Aster.put(path(`tasks/${late.id}`), { ...late, status: 'in_progress' });
  // Late is due first and still comes second, because the pending task goes before the one in
  // progress. It also counts as overdue although it is due today.
  const { tasks, summary } = (await Aster.get(path('tasks'))).body;
  assert.deepEqual(
    tasks.map((task: typeof late) => task.task_name),
    ['Later', 'Late'],
  );
  assert.deepEqual(summary, { total: 2, pending: 1, in_progress: 1, overdue: 1 });
  // Finds the task due today and leaves out the one that is eight days away.
  assert.equal((await Aster.get(`${path('tasks')}?due_soon=true`)).body.tasks.length, 1);
  assert.equal((await Aster.post(path('tasks'), { task_name: 'When?' })).status, 400);
});

test('messages reach the people of their company, and sign-ins those who look after it', async () => {
  const { clients, path } = await openPractice('Aster', 'Birch');
  const { Aster, Birch } = clients;
  const bookkeeper = await Aster.addMember('bookkeeper');
  const stranger = await (await server.register()).createCompany();
  const write = (more: object) => Birch.post(path('messages'), { message_text: 'x'.repeat(120), ...more });
  // Without a recipient the message goes to everybody in Aster.
  assert.equal((await write({ company_id: Aster.companyId })).status, 201);
  const personal = { company_id: Aster.companyId, to_user_id: bookkeeper.userId };
  const { message } = (await write(personal)).body;
  // No company is named here, and the bookkeeper is no member of Birch, from where it is sent.
  assert.equal((await write({ to_user_id: bookkeeper.userId })).status, 404);
  const inbox = async (session: Session, filter = '') =>
    (await session.get(`${path('messages')}?filter=${filter}`)).body as MessageList;
  const received = await inbox(bookkeeper);
  // Both the general and the personal message count as unread, and the preview cuts the 120
  // characters to 100.
  assert.deepEqual([received.unreadCount, received.messages[0]!.preview.length], [2, 100]);
  assert.deepEqual((await inbox(stranger)).messages, []);
  // Here the sender marks the message, which must not change what is unread for its recipient. The
  // bookkeeper's own call then brings the number from 2 to 1.
  await Birch.patch(path(`messages/${message.id}/read`));
  assert.equal((await inbox(bookkeeper, 'unread')).messages.length, 2);
  await bookkeeper.patch(path(`messages/${message.id}/read`));
  assert.equal((await inbox(bookkeeper, 'unread')).messages.length, 1);
  // Written from Birch and found from Aster: what was sent follows the user, not the company of
  // the session. The refused message is not counted.
  assert.equal((await inbox(Aster, 'sent')).messages.length, 2);

  // Put straight into the log, so that the trail has a known event of the bookkeeper in Aster.
  await query(`INSERT INTO session_audit_log (user_id, company_id, event_type) VALUES ($1, $2, 'login')`, [
    bookkeeper.userId,
    Aster.companyId,
  ]);
  const trail = (await Birch.get(path('audit-trail'))).body;
  assert.deepEqual(
    trail.events.map((event: { username: string }) => event.username),
    [bookkeeper.username],
  );
  assert.equal(trail.filters.users.length, 2);
  // Without a company the bookkeeper gets an empty trail, but naming Aster is refused.
  assert.deepEqual((await bookkeeper.get(path('audit-trail'))).body.events, []);
  assert.equal((await bookkeeper.get(`${path('audit-trail')}?companyId=${Aster.companyId}`)).status, 403);
});

test('hours, folders and connections are kept, and secrets stay secret', async () => {
  const { clients, path } = await openPractice('Aster');
  const { Aster } = clients;
  // Defaults to an hour and a half at 90 in Aster today, and each call overrides what it needs.
  const work = (more: object) =>
    Aster.post(path('time-entries'), {
      company_id: Aster.companyId,
      entry_date: today,
      hours: 1.5,
      hourly_rate: 90,
      ...more,
    });
  const { timeEntry } = (await work({})).body;
  await work({ entry_date: addDays(today, -8), hours: 2, hourly_rate: null });
  await work({ company_id: null, entry_date: addDays(today, -7) });
  const sheet = async (filter = '') => (await Aster.get(`${path('time-entries')}?${filter}`)).body;
  const { timeEntries, summary } = await sheet();
  assert.equal(timeEntries.length, 2);
  // This week takes in today and the seventh day back, 1.5 + 1.5 = 3, but not the eighth. Unbilled
  // hours have no such limit: 1.5 + 2 + 1.5 = 5. The entry without a rate adds nothing to the
  // amount, 3 × 90 = 270, and does not lower the average.
  assert.deepEqual(summary, { hoursThisWeek: 3, unbilledHours: 5, unbilledAmount: 270, avgRate: 90 });
  await Aster.put(path(`time-entries/${timeEntry.id}`), { ...timeEntry, is_billed: true });
  assert.equal((await sheet('is_billed=true')).timeEntries.length, 1);
  // Billing the first entry takes its hours away: 5 - 1.5 = 3.5.
  assert.equal((await sheet()).summary.unbilledHours, 3.5);

  const { folder } = (await Aster.post(path('working-paper-folders'), { folder_name: '2026' })).body;
  const inner = { folder_name: 'Bank', parent_folder_id: folder.id, company_id: Aster.companyId };
  assert.equal((await Aster.post(path('working-paper-folders'), inner)).status, 201);
  const stranger = await (await server.register()).createCompany();
  assert.equal((await stranger.post(path('working-paper-folders'), { parent_folder_id: folder.id })).status, 404);
  // Both folders are listed for Aster, including the outer one, which named no company.
  assert.equal((await Aster.get(`${path('working-papers')}?companyId=${Aster.companyId}`)).body.folders.length, 2);

  const line = {
    connection_name: 'Office',
    vpn_server: 'vpn.example.org',
    vpn_password: 'pa55',
    vpn_config: 'PRIVATE KEY',
  };
  const { connection } = (await Aster.post(path('vpn-connections'), line)).body;
  // Type and port were not sent, so these are the defaults.
  assert.deepEqual([connection.vpn_type, connection.vpn_port], ['OpenVPN', 1194]);
  // Turns whole rows into text, so a column added later is covered by the check as well. Together
  // with both answers it must contain neither secret in plain form.
  const { rows } = await query('SELECT row_to_json(c)::text AS stored FROM vpn_connections c');
  const answers = JSON.stringify([connection, (await Aster.get(path('vpn-connections'))).body, rows]);
  assert.doesNotMatch(answers, /pa55|PRIVATE KEY/);
});
