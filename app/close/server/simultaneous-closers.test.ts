/*
 * Runs random closing steps of many workers against one test server and checks afterwards that the
 * books still hold together. Each step sends a request and passes the answers to settle, which
 * fails the test on a server error and notes which steps have worked. A database trigger notes
 * late entries meanwhile, and the relay that takes shared packs drops some of its answers. Once
 * the crowd is done, the test reads the tables directly, then lets the relay answer reliably,
 * retries what is pending and compares each share with its edition.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { type Answer, startTestServer } from '../../../tools/testing/server.ts';
import { startSharingRelay } from '../../../tools/testing/sharing-relay.ts';
import { query } from '../../frame/server/database.ts';
import type { CloseState } from '../common/month-end.ts';
import { inOrder, retryPending } from './sharing/publishing.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startSharingRelay();
/**
 * Just three months for all workers, so that they often meet on the same one.
 */
const months = ['2026-01', '2026-02', '2026-03'];

// Tells at each commit whether the day of a new entry was locked just then.
await query(`
  CREATE TABLE posted_too_late (id integer, day date, lock_date date);
  CREATE FUNCTION note_late_entry() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
    INSERT INTO posted_too_late SELECT NEW.id, NEW.transaction_date, lock_date FROM companies
      WHERE id = NEW.company_id AND NEW.transaction_date <= lock_date;
    RETURN NULL;
  END $$;
  CREATE CONSTRAINT TRIGGER late_entries AFTER INSERT ON transactions DEFERRABLE INITIALLY DEFERRED
    FOR EACH ROW EXECUTE FUNCTION note_late_entry();`);

test('a crowd closes months, posts into them, and shares packs of them', async () => {
  const books = await owner.createCompany('Crowded');
  const { accounts } = await openBooks(books.companyId);
  const succeeded = new Set<string>();
  // A refusal such as 400 or 409 is a normal outcome in a crowd and gives null, and so does 503;
  // any other status from 500 up fails the test. Callers must therefore cope with null.
  const settle = (step: string, { status, body }: Answer) => {
    assert.ok(status < 500 || status === 503, `${step}: ${status} ${JSON.stringify(body)}`);
    if (status < 300) succeeded.add(step);
    return status < 300 ? body : null;
  };
  const report = { name: 'Pack', reports: ['profit_loss', 'balance_sheet'], ai_enabled: false };
  // Destructuring null would throw, so the test goes no further unless the pack was created.
  const { pack } = settle('create', await books.post('/api/boardroom/packs', report));
  // The name that a step passes to settle has to equal its key here. Otherwise the step would
  // count as never succeeded in the list handed to letCrowdWork. Names like "look" are no keys and
  // don't matter there.
  const steps: Record<string, (month: string, pick: (most: number) => number) => Promise<unknown>> = {
    async post(month, pick) {
      const lines = [
        { account_id: accounts.Checking, debit: pick(900) + 1 },
        { account_id: accounts.Sales, credit: 0 },
      ];
      // One amount for both sides keeps the entry balanced, whatever was picked.
      lines[1]!.credit = lines[0]!.debit!;
      // The picked digit gives days from the 10th to the 18th. With the 15th as lock date from
      // moveLock, some entries fall on locked days and others after them.
      settle('post', await books.post('/api/transactions', { transaction_date: `${month}-1${pick(9)}`, lines }));
    },
    async tick(month, pick) {
      const state: CloseState | null = settle('look', await books.get(`/api/cfo/close?period=${month}`));
      const task = state?.tasks[pick(state.tasks.length)];
      const change = { done: pick(4) > 0, note: 'Seen' };
      // No task is there if the look was refused, and then the step does nothing.
      if (task) settle('tick', await books.put(`/api/cfo/close/tasks/${task.id}`, change));
    },
    async lock(month) {
      const state: CloseState | null = settle('look', await books.get(`/api/cfo/close?period=${month}`));
      // Ticks what was open at the look. Another worker can untick a task or lock the month before
      // the call below, so settle has to accept a refused lock.
      for (const { id, complete, auto_check_key } of state?.tasks ?? [])
        if (!complete && auto_check_key !== 'period_locked')
          await books.put(`/api/cfo/close/tasks/${id}`, { done: true, note: 'Seen' });
      settle('lock', await books.post(`/api/cfo/close/${month}/lock`));
    },
    async reopen(month) {
      settle('reopen', await books.post(`/api/cfo/close/${month}/reopen`, { reason: 'One more bill' }));
    },
    async moveLock(month, pick) {
      const lock_date = pick(2) === 0 ? null : `${month}-15`;
      settle('moveLock', await books.put('/api/settings/lock-date', { lock_date }));
    },
    async generate(month) {
      // Each period starts in January, so packs for different months cover the same entries. The
      // 28th exists in every month and lies after all the days that post uses.
      const days = { periodStart: '2026-01-01', periodEnd: `${month}-28` };
      settle('generate', await books.post(`/api/boardroom/packs/${pack.id}/generate`, days));
    },
    async share(_month, pick) {
      const { rows } = await query('SELECT id FROM board_pack_revisions ORDER BY id DESC LIMIT 1');
      // Before the first pack is generated there is nothing to share, and the step ends without
      // counting as succeeded.
      if (!rows[0]) return;
      const link = { follow_latest: pick(3) > 0, scope: pick(2) === 0 ? 'pack' : 'edition' };
      settle('share', await books.post(`/api/boardroom/revisions/${rows[0].id}/share`, link));
    },
  };
  const names = Object.keys(steps);
  let answers = 0;
  // True for the 4th, 8th, 12th answer and so on, counted over all workers together.
  relay.losesAnswer = () => ++answers % 4 === 0;
  await letCrowdWork(
    6,
    async (seed) => {
      const pick = randomNumbers(seed);
      // Each run takes six steps, with step and month drawn from the generator of its own seed.
      for (let step = 0; step < 6; step += 1) await steps[names[pick(names.length)]!]!(months[pick(3)]!, pick);
    },
    () => names.filter((name) => !succeeded.has(name)),
  );

  assert.deepEqual((await query('SELECT * FROM posted_too_late')).rows, [], 'Nobody posted into locked days');
  await readBalances(books.companyId);
  // Groups by the end of the month and not by the period's id, so a month that was opened twice
  // would show as well. Five tasks from four templates would give 5 against 4 and fail.
  const { rows: tasks } = await query(
    `SELECT period_end, count(*)::integer AS tasks, count(DISTINCT template_id)::integer AS templates
     FROM cfo_close_periods period JOIN cfo_close_tasks ON close_period_id = period.id GROUP BY period_end`,
  );
  for (const month of tasks) assert.equal(month.tasks, month.templates, 'Each task stands there once');

  const { rows: revisions } = await query('SELECT figures, sections FROM board_pack_revisions');
  for (const { figures, sections } of revisions) {
    const sheet = sections.find(({ key }: { key: string }) => key === 'balance_sheet').model;
    // A balance sheet without a Net Income row counts as 0, which the headline figure then has to
    // be too.
    const earned = sheet.rows.find(({ label }: { label: string }) => label === 'Net Income')?.values[0] ?? 0;
    assert.equal(earned, figures['headline.net_income'].value, 'Both statements are of one state of the books');
  }

  // Losses have to stop before the retry, or a share could miss its last update again and the
  // comparison below would fail by chance.
  relay.losesAnswer = () => false;
  await inOrder(books.companyId, async () => {});
  await retryPending();
  const { shares } = (await books.get(`/api/boardroom/packs/${pack.id}/shares`)).body;
  const { editions } = (await books.get(`/api/boardroom/packs/${pack.id}/editions`)).body;
  // With no shares the loop below would pass without checking anything.
  assert.ok(shares.length > 0);
  for (const { url, follow_latest, scope, edition_id, created_revision_no } of shares) {
    // A link to the whole pack is compared with the first edition listed, a link to one edition
    // with that very edition.
    const edition = scope === 'pack' ? editions[0] : editions.find(({ id }: { id: number }) => id === edition_id);
    const { content } = relay.links.get(url.split('/').at(-1))!;
    // Shared at revision 2 with the edition now at 5, a following link has to show 5 and a fixed
    // one still 2.
    assert.equal(content.revision_no, follow_latest ? edition.latest_revision : created_revision_no);
    if (follow_latest) assert.equal(content.period_label, edition.period_label);
  }
});
