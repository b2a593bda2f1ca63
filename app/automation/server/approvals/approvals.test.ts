/*
 * Tests the review of journal entries through the HTTP routes, with an owner, a manager and a
 * bookkeeper as separate sessions. openReview builds a new company with approval switched on, and
 * the tests follow entries into the pending list and out of it again by decision, void or edit.
 * They pin down whose entries wait, what happens when decisions collide, and who may change the
 * rules.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { type Answer, type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { DecidedEntry, PendingEntry } from '../../common/approvals.ts';

const server = await startTestServer();

/** A company whose manager decides on what its bookkeeper types. */
async function openReview() {
  const owner = await (await server.register()).createCompany();
  const { accounts } = await openBooks(owner.companyId);
  const [manager, bookkeeper] = [await owner.addMember('manager'), await owner.addMember('bookkeeper')];
  // No role is given, so the minimum becomes manager: the bookkeeper's entries wait, the manager's
  // don't.
  await owner.put('/api/approval-settings', { require_je_approval: true });
  // Both lines are 50, so the entry balances whichever two accounts a test picks.
  const bodyOf = (debit: number, credit: number, description = 'Entry') => ({
    transactionDate: '2026-03-04',
    description,
    entries: [
      { accountId: debit, debitAmount: 50 },
      { accountId: credit, creditAmount: 50 },
    ],
  });
  const post = async (session: CompanySession, debit: number, credit: number, description?: string) => {
    const { status, body } = await session.post('/api/transactions', bodyOf(debit, credit, description));
    assert.equal(status, 201, body.error);
    return body.id as number;
  };
  // Read as the owner, so the list doesn't depend on who has typed the entry.
  const pending = async () => (await owner.get('/api/approvals/pending')).body as PendingEntry[];
  const pendingIds = async () => (await pending()).map(({ id }) => id);
  return { owner, manager, bookkeeper, accounts, bodyOf, post, pending, pendingIds };
}

/**
 * Refusals carry error and successes message, so one pair of status and sentence covers both.
 */
const answerOf = ({ status, body }: Answer) => [status, body.error ?? body.message];

test('a typed entry waits until a reviewer has decided, and the first decision stands', async () => {
  const { owner, manager, bookkeeper, accounts, post, pending } = await openReview();
  // Neither Rent nor Equity holds money, so this entry waits. Against Checking it wouldn't, as the
  // next test shows.
  const id = await post(bookkeeper, accounts.Rent, accounts.Equity, 'Rent of March');
  const [waiting] = await pending();
  assert.deepEqual(
    [
      waiting!.id,
      waiting!.created_by_name,
      waiting!.entries!.map((line) => [line.account_name, line.debit, line.credit]),
    ],
    [
      id,
      bookkeeper.username,
      [
        ['Rent', '50.00', '0.00'],
        ['Equity', '0.00', '50.00'],
      ],
    ],
  );

  // The author can't approve the entry, and the answer names the role that could.
  const refused = await bookkeeper.post(`/api/approvals/${id}/approve`);
  assert.equal(refused.status, 403);
  assert.deepEqual([refused.body.requiredRole, refused.body.permissionDenied], ['manager', true]);
  // A reason of one blank counts as none.
  assert.deepEqual(answerOf(await manager.post(`/api/approvals/${id}/reject`, { notes: ' ' })), [
    400,
    'Rejection reason is required',
  ]);
  // Two reviewers decide at the same moment and in opposite ways. One gets 200, the other 400, and
  // which one is left open.
  const answers = await Promise.all([
    manager.post(`/api/approvals/${id}/approve`),
    owner.post(`/api/approvals/${id}/reject`, { notes: 'No receipt' }),
  ]);
  assert.deepEqual(answers.map(({ status }) => status).sort(), [200, 400]);
  assert.deepEqual(answerOf(await manager.post(`/api/approvals/${id}/approve`)), [
    400,
    'Transaction is not pending approval',
  ]);

  assert.deepEqual(await pending(), []);
  // A limit of 0 doesn't empty the list; the decided entry is still expected in it.
  const history: DecidedEntry[] = (await owner.get('/api/approvals/history?limit=0')).body;
  // The history has to show the winner's decision, name and notes, so the expected row depends on
  // which request got through.
  const isApproved = answers[0]!.status === 200;
  assert.deepEqual(
    history.map((entry) => [entry.id, entry.approval_status, entry.approved_by_name, entry.approval_notes]),
    [[id, ...(isApproved ? ['approved', manager.username, null] : ['rejected', owner.username, 'No receipt'])]],
  );
  const stranger = await (await server.register()).createCompany();
  // The stranger owns a company and may review there, but the entry isn't part of it, so it is
  // answered as not found.
  assert.deepEqual(answerOf(await stranger.post(`/api/approvals/${id}/approve`)), [404, 'Transaction not found']);
});

test('money that has moved and entries of reviewers wait for nobody; copies and edits of all others do', async () => {
  const { owner, manager, bookkeeper, accounts, bodyOf, post, pendingIds } = await openReview();
  // Both entries touch Checking, where the money has already moved, so they skip the review
  // although a bookkeeper typed them.
  await post(bookkeeper, accounts.Rent, accounts.Checking);
  await post(bookkeeper, accounts.Card, accounts.Checking);
  const byManager = await post(manager, accounts.Rent, accounts.Equity);
  assert.deepEqual(await pendingIds(), []);

  // The original is the manager's and never waited. The copy is the bookkeeper's work and does.
  await bookkeeper.post('/api/transactions/bulk', { operation: 'Duplicate Selected', transactionIds: [byManager] });
  const [copy] = await pendingIds();
  // An edit by the bookkeeper sends the manager's entry to review as well.
  await bookkeeper.put(`/api/transactions/${byManager}`, bodyOf(accounts.Travel, accounts.Equity));
  // Both sides are sorted because only membership matters here, not the order.
  assert.deepEqual((await pendingIds()).sort(), [byManager, copy].sort());

  // Keeps the entry as the manager sees it now, with its updated_at, before the next edit makes
  // that view stale.
  const [shown] = ((await manager.get('/api/approvals/pending')).body as PendingEntry[]).filter(
    ({ id }) => id === byManager,
  );
  await bookkeeper.put(`/api/transactions/${byManager}`, bodyOf(accounts.Sales, accounts.Equity));
  const late = await manager.post(`/api/approvals/${byManager}/approve`, { updated_at: shown!.updated_at });
  assert.deepEqual([late.status, late.body.changedMeanwhile], [409, true], 'the reviewer has seen other lines');
  // Without updated_at there is nothing to compare, so the same approval goes through.
  assert.equal((await manager.post(`/api/approvals/${byManager}/approve`)).status, 200);
  await manager.put(`/api/transactions/${byManager}`, bodyOf(accounts.Travel, accounts.Equity));
  assert.deepEqual(await pendingIds(), [copy], 'an edit by a reviewer leaves the decision');

  await bookkeeper.post(`/api/transactions/${copy}/void`);
  assert.deepEqual(await pendingIds(), []);
  // The body leaves require_je_approval out, which turns the review off, so the next entry doesn't
  // wait.
  await owner.put('/api/approval-settings', { je_approval_min_role: '' });
  await post(bookkeeper, accounts.Rent, accounts.Equity);
  assert.deepEqual(await pendingIds(), []);
});

test('what a template or an accrual creates counts as typed by its author, whoever has it created', async () => {
  const { manager, bookkeeper, accounts, pending, pendingIds } = await openReview();
  const template = {
    transaction_type: 'transaction',
    template_name: 'Rent',
    entity_type: 'none',
    frequency: 'monthly',
    start_date: todayLocal(),
    template_data: {
      entries: [
        { account_id: accounts.Rent, debit: 900 },
        { account_id: accounts.Equity, credit: 900 },
      ],
    },
  };
  // The manager triggers the creation both times, so the only difference is who wrote the
  // template.
  for (const author of [manager, bookkeeper]) {
    const { status, body } = await author.post('/api/memorized-transactions', template);
    assert.equal(status, 201, body.error);
    assert.equal((await manager.post(`/api/memorized-transactions/${body.id}/create-now`)).status, 200);
  }
  // Just the entry from the bookkeeper's template waits.
  assert.equal((await pending()).length, 1);

  const template_data = { entries: [{ account_id: accounts.Rent, debit: 9000 }, template.template_data.entries[1]] };
  // Replaces the line in the new array, so the first template object keeps its 900. Debit and
  // credit are both 9000 now and balance.
  template_data.entries[1] = { account_id: accounts.Equity, credit: 9000 };
  const [{ id }] = (await manager.get('/api/memorized-transactions')).body;
  assert.equal((await bookkeeper.put(`/api/memorized-transactions/${id}`, { template_data })).status, 200);
  const made = await manager.post(`/api/memorized-transactions/${id}/create-now`);
  // The manager triggers this one too, but the bookkeeper changed the template last, so the entry
  // waits. It is expected first in the list.
  assert.deepEqual((await pendingIds())[0], made.body.id, 'the content of a template is that of its last author');

  const schedule = {
    schedule_name: 'Insurance',
    schedule_type: 'prepaid_expense',
    source_account_id: accounts.Equity,
    target_account_id: accounts.Rent,
    total_amount: 120,
    periods: 12,
    start_date: todayLocal(),
  };
  for (const author of [manager, bookkeeper])
    assert.equal((await author.post('/api/accrual-schedules', schedule)).status, 201);
  // The reverse case: the bookkeeper triggers the posting of both schedules. They start today, so
  // one period of each is due.
  assert.equal((await bookkeeper.post('/api/accrual-schedules/post', {})).body.message, '2 entries posted');
  // Two entries from templates and one from the bookkeeper's own schedule. The entry of the
  // manager's schedule doesn't wait, although the bookkeeper had it posted.
  assert.deepEqual(
    (await pending()).map((entry) => entry.created_by_name),
    Array(3).fill(bookkeeper.username),
  );
});

test('only reviewers change who reviews', async () => {
  const { owner, manager, bookkeeper } = await openReview();
  assert.equal((await bookkeeper.put('/api/approval-settings', { require_je_approval: false })).status, 403);
  // The manager may change the rules, but this role doesn't exist, so the value is refused and not
  // the user.
  assert.equal((await manager.put('/api/approval-settings', { je_approval_min_role: 'anybody' })).status, 400);
  const rules = { require_je_approval: true, je_approval_min_role: 'admin' };
  assert.equal((await manager.put('/api/approval-settings', rules)).status, 200);
  // The manager has just raised the minimum to admin and is now below it himself.
  assert.equal((await manager.put('/api/approval-settings', {})).status, 403);
  // Still the rules from before, so the refused requests have saved nothing.
  assert.deepEqual((await owner.get('/api/approval-settings')).body, rules);
  // Selects no columns, since only the number of rows counts. The change in openReview and the
  // manager's accepted one make at least two.
  const { rows } = await query("SELECT FROM accounting_audit_log WHERE company_id = $1 AND entity_type = 'company'", [
    owner.companyId,
  ]);
  assert.ok(rows.length >= 2);
});
