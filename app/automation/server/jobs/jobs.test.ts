/*
 * Tests automated jobs from the schedule arithmetic to the files and bank lines that they leave
 * behind. A test server and an imitation of the bank services are shared by all tests, so each
 * test that needs books creates companies of its own. Most calls go through the HTTP routes as a
 * user's would, while direct SQL sets up what no button can, such as a job that is due now or a
 * run left unfinished. Scheduled runs are started by calling the scheduler's function instead of
 * waiting for its minute.
 */
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { openBooks } from '../../../../tools/testing/books.ts';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { localDateStr, todayLocal } from '../../../frame/common/local-dates.ts';
import { query, transaction, withOwnConnection } from '../../../frame/server/database.ts';
import type { AutomatedJob, JobFrequency } from '../../common/jobs.ts';
import { calculateNextRunTime } from './automated-jobs.ts';
import { checkAndRunDueJobs } from './run-jobs.ts';

/**
 * The company folders are expected in Documents below this folder, so that the jobs write nothing
 * into the real home.
 */
const home = makeTestFolder();
process.env.HOME = home;
const server = await startTestServer();
const cloud = await startBankCloud();
const owner = await server.register();
const path = '/api/automated-jobs';

async function jobsOf(books: CompanySession): Promise<Record<string, AutomatedJob>> {
  const { body } = await books.get(path);
  return Object.fromEntries(body.map((job: AutomatedJob) => [job.job_type, job]));
}

/** The server's own clock may have begun with one of them a moment before. */
async function runDueJobs(): Promise<void> {
  // This can return while a job still runs, because a job whose lock is held elsewhere is skipped.
  // Hence the wait until no run of any company is left as 'running'.
  await checkAndRunDueJobs();
  while ((await query("SELECT FROM automated_job_runs WHERE status = 'running'")).rowCount > 0) await delay(20);
}

test('the next run is the next time that the clock shows it', () => {
  // Times without a zone are read as local time. At 10:00 the hour of 03:00 has passed, so a
  // weekly job waits seven days; at 01:00 it still runs the same day. A run at 02:00 sharp moves
  // on to the next day. A month after 31 January would be 31 February, which Date carries over to
  // 3 March.
  const cases: [time: string, frequency: JobFrequency, now: string, next: string][] = [
    ['03:00', 'weekly', '2027-01-20T10:00', '2027-01-27T03:00'],
    ['03:00', 'weekly', '2027-01-20T01:00', '2027-01-20T03:00'],
    ['', 'daily', '2027-12-31T02:00', '2028-01-01T02:00'],
    ['06:00', 'monthly', '2027-01-31T10:00', '2027-03-03T06:00'],
  ];
  for (const [time, frequency, now, next] of cases)
    assert.deepEqual(calculateNextRunTime(time, frequency, new Date(now)), new Date(next), `${frequency} ${now}`);
});

test('three jobs wait to be enabled; only administrators decide about exports', async (t) => {
  // Only Date stands still, so next runs computed here equal those that the server computed a
  // moment earlier, even around the scheduled minute. Real timers go on.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const books = await owner.createCompany();
  const first = await books.get(path);
  assert.deepEqual(
    first.body.map((job: AutomatedJob) => [job.job_type, job.is_enabled, job.next_run_at]),
    ['bank_sync', 'company_backup', 'monthly_reports'].map((type) => [type, false, null]),
  );
  // Listing again must give the same jobs with the same ids, not a second set.
  assert.deepEqual((await books.get(path)).body, first.body);
  const { company_backup: backup, monthly_reports: reports } = await jobsOf(books);
  const accountant = await books.addMember('accountant');
  // An accountant may neither schedule nor start the backup, yet may enable the reports just
  // below.
  for (const answer of [
    await accountant.post(`${path}/${backup!.id}/toggle`),
    await accountant.post(`${path}/${backup!.id}/run`),
  ])
    assert.deepEqual([answer.status, answer.body.error], [403, 'Only admins can export company data']);
  const { job, message } = (await accountant.post(`${path}/${reports!.id}/toggle`)).body;
  const nextRun = (time: string, frequency: JobFrequency) => calculateNextRunTime(time, frequency).toISOString();
  assert.deepEqual([message, job.next_run_at], ['Job enabled', nextRun('06:00', 'monthly')]);

  const change = async (body: object) => (await books.put(`${path}/${job.id}`, body)).body;
  // A date far off serves as a marker: a change that leaves the schedule alone has to keep it, and
  // a new time has to replace it.
  await query("UPDATE automated_jobs SET next_run_at = '2099-01-01' WHERE id = $1", [job.id]);
  // 2098 is right too: midnight of 1 January 2099 east of Greenwich is still 31 December in UTC.
  assert.match((await change({ config: { any: 1 }, schedule_time: null })).next_run_at, /^2099|^2098/);
  assert.equal((await change({ schedule_time: '23:59' })).next_run_at, nextRun('23:59', 'monthly'));
  assert.ok((await change({ schedule_time: '25:00' })).error);
  assert.ok((await change({ schedule_days: 'hourly' })).error);
  const disabled = (await books.post(`${path}/${job.id}/toggle`)).body;
  assert.deepEqual([disabled.message, disabled.job.next_run_at], ['Job disabled', null]);
  // For another company the job doesn't exist, so the answer is the same as for an unknown id.
  const stranger = await (await server.register()).createCompany();
  assert.equal((await stranger.post(`${path}/${job.id}/run`)).body.error, 'Job not found');
});

test('what is due runs once: books and statements lie as files in the folder of the company', async () => {
  // The quotes and the slash must not reach the file name. Without the slash its two spaces stand
  // side by side, which the pattern below expects.
  const books = await owner.createCompany('Café "Nord" / 7');
  const { accounts } = await openBooks(books.companyId);
  // The first of this month less one day: in March 2027 this is 2027-02-28. The entry thus falls
  // into the month that the reports cover.
  const lastDay = addDays(`${todayLocal().slice(0, 7)}-01`, -1);
  const line = (account_id: number, debit: number, credit: number) => ({ account_id, debit, credit });
  const entry = await books.post('/api/transactions', {
    transaction_date: lastDay,
    description: 'Coffee',
    entries: [line(accounts.Checking, 1234.5, 0), line(accounts.Sales, 0, 1234.5)],
  });
  assert.equal(entry.status, 201, JSON.stringify(entry.body));

  const { company_backup: backup, monthly_reports: reports } = await jobsOf(books);
  for (const job of [backup!, reports!]) await books.post(`${path}/${job.id}/toggle`);
  // Enabling has set a time in the future, so both jobs are made due by hand.
  await query('UPDATE automated_jobs SET next_run_at = now() WHERE company_id = $1 AND is_enabled', [books.companyId]);
  const setActive = (isActive: boolean) =>
    query('UPDATE companies SET is_active = $2 WHERE id = $1', [books.companyId, isActive]);
  await setActive(false);
  await runDueJobs();
  await setActive(true);
  assert.equal((await jobsOf(books)).company_backup!.run_count, 0, 'nobody can open a deactivated company');
  // Two schedulers compete. The lock lets one of them run a job, and whoever gets the lock later
  // reads the job again and finds it no longer due. The third call shows that the next run has
  // moved on.
  await Promise.all([runDueJobs(), runDueJobs()]);
  await runDueJobs();
  const folder = join(home, 'Documents');
  const after = await jobsOf(books);
  for (const { id, job_name, last_run_status, run_count, error_count, next_run_at } of [
    after.company_backup!,
    after.monthly_reports!,
  ]) {
    assert.deepEqual([last_run_status, run_count, error_count], ['success', 1, 0], job_name);
    assert.ok(new Date(next_run_at!) > new Date());
    const { history } = (await books.get(`${path}/${id}`)).body;
    assert.equal(history.length, 1);
    assert.ok(JSON.stringify(history[0].details).includes(folder));
  }

  // Even a limit of 0 has to yield the latest run, which the next lines read.
  const [exported] = (await books.get(`${path}/${backup!.id}/history?limit=0`)).body;
  assert.match(exported.details.filename, /^Café Nord {2}7-backup-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d\.json$/);
  assert.ok((await readFile(exported.details.path, 'utf8')).includes('Coffee'));
  // By hand, and in the same month again: nothing is written over.
  const { details, message } = (await books.post(`${path}/${reports!.id}/run`)).body;
  assert.match(message, /^Income Statement and Balance Sheet of \d{4}-\d\d saved to /);
  // The scheduled run has taken the plain name already, so this one gets a number.
  assert.ok(details.paths[0].endsWith(`Income Statement ${lastDay.slice(0, 7)} (2).pdf`), details.paths[0]);
  for (const file of details.paths) assert.match((await readPdf(await readFile(file))).join('\n'), /1,234\.50/);
});

test('a job never runs twice at a time, and a run that its server has left ends as failed', async () => {
  const books = await owner.createCompany();
  const { bank_sync: job } = await jobsOf(books);
  // A row that says 'running' while nobody holds the job's lock is what a stopped server leaves
  // behind.
  await query('INSERT INTO automated_job_runs (job_id, company_id) VALUES ($1, $2)', [job!.id, books.companyId]);
  await withOwnConnection(async (client) => {
    // The same pair of numbers as in unlessRunning, held on another connection, makes the job look
    // busy. The button is refused, and the scheduler must not end the run.
    await client.query('SELECT pg_advisory_lock(7301006, $1)', [job!.id]);
    assert.equal((await books.post(`${path}/${job!.id}/run`)).status, 409);
    await checkAndRunDueJobs();
    assert.equal((await jobsOf(books)).bank_sync!.run_count, 0);
  });
  // The lock went with its connection, so the run now counts as abandoned.
  await runDueJobs();
  const left = (await jobsOf(books)).bank_sync!;
  // It counts as one run, and next_run_at keeps its value, here null because the job was never
  // enabled.
  assert.deepEqual(
    [left.last_run_status, left.last_run_message, left.run_count, left.next_run_at],
    ['failed', 'The server was stopped during this run.', 1, null],
  );
});

test('nobody takes up the connections of the database with jobs of many companies', async () => {
  const pressed: ReturnType<CompanySession['post']>[] = [];
  const companies = await Promise.all(Array.from({ length: 4 }, () => owner.createCompany()));
  const jobs = await Promise.all(companies.map(jobsOf));
  await transaction(async (client) => {
    // Runs start by inserting a row into this table, which the lock holds up. Those admitted
    // therefore keep their places until the transaction ends.
    await client.query('LOCK TABLE automated_job_runs IN SHARE MODE');
    for (const [index, books] of companies.entries())
      pressed.push(books.post(`${path}/${jobs[index]!.bank_sync!.id}/run`));
    // Three presses hang on the lock, so the first answer can only be the refusal of the fourth.
    assert.equal((await Promise.race(pressed)).status, 429);
  });
  assert.deepEqual((await Promise.all(pressed)).map(({ status }) => status).sort(), [200, 200, 200, 429]);
});

test('bank lines arrive from all kinds of links, and an account that fails is named', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  const { bank_sync: job } = await jobsOf(books);
  const run = async () => {
    const { success, message, details } = (await books.post(`${path}/${job!.id}/run`)).body;
    return [success, message, details];
  };
  const none = 'No connected bank accounts to sync (connect banks in Bank Import → Bank Feeds)';
  assert.deepEqual(await run(), [true, none, { accounts_synced: 0 }]);

  await query(
    `INSERT INTO plaid_accounts (company_id, remote_connection_id, plaid_account_id, display_name, linked_account_id)
     VALUES ($1, 'item_1', 'plaid_1', 'Chequing', $2)`,
    [books.companyId, accounts.Checking],
  );
  // The inactive account must be left out: the sync below counts 3 accounts, not 4.
  await query(
    `INSERT INTO stripe_fc_accounts (company_id, stripe_account_id, display_name, linked_account_id, status)
     VALUES ($1, 'fca_1', 'Gold', $2, 'active'), ($1, 'fca_2', 'Ended', $2, 'inactive')`,
    [books.companyId, accounts.Card],
  );
  // One statement creates the connection and its account, which needs the new id.
  await query(
    `WITH link AS (INSERT INTO bank_sync_connections (company_id, remote_connection_id) VALUES ($1, 7) RETURNING id)
     INSERT INTO bank_sync_accounts (company_id, connection_id, teller_account_id, account_name, linked_account_id)
     SELECT $1, id, 'acc_1', 'Savings', $2 FROM link`,
    [books.companyId, accounts.Savings],
  );
  const date = localDateStr(new Date());
  cloud.plaidChanges.set('plaid_1', [{ added: { transaction_id: 'p', date, amount: 12.5, name: 'COFFEE' } }]);
  // Date.parse gives milliseconds, here of midnight UTC; the line carries seconds.
  const transacted_at = Date.parse(date) / 1000;
  const cardLine = { id: 's', amount: -900, description: 'BUS', status: 'posted', currency: 'usd', transacted_at };
  cloud.stripeRefreshes.set('fca_1', [[cardLine]]);
  cloud.tellerLines.set('acc_1', [{ id: 't', date, description: 'INTEREST', amount: '3.00' }]);
  const synced = { accounts_synced: 3, new_transactions: 3, errors: [] };
  assert.deepEqual(await run(), [true, 'Bank sync: 3 accounts synced, 3 new transactions', synced]);
  const { rows } = await query(
    'SELECT source_description AS text FROM pending_transactions WHERE company_id = $1 ORDER BY 1',
    [books.companyId],
  );
  assert.deepEqual(
    rows.map(({ text }) => text),
    ['BUS', 'COFFEE', 'INTEREST'],
  );

  // The next Plaid sync gets this answer. One failure among three accounts leaves 2 synced, and
  // the lines fetched before aren't counted again.
  cloud.planned.push({ path: '/transactions/sync', status: 400, body: { error: 'reauth_required' } });
  const failure = 'Chequing: the bank asks you to sign in again';
  assert.deepEqual(await run(), [
    false,
    `Bank sync: 2 accounts synced, 0 new transactions. ${failure}`,
    { accounts_synced: 2, new_transactions: 0, errors: [failure] },
  ]);
});
