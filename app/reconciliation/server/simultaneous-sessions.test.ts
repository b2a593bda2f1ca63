/*
 * Six workers send random steps to one test server at once, all on two bank accounts of the same
 * company. Several steps first read a session, a line or the history and then write to what they
 * read, so another worker may have changed it in between. Answers with status 500 or more are
 * collected as failures, while refusals below that pass as normal. When all workers have ended,
 * the test wants no failures, no marked line without a fitting session, and reconciled balances
 * equal to the sums of the lines in state 2.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const server = await startTestServer();
/**
 * One round is 40 steps for each of the six workers, 240 in all; SURVIVAL_ROUNDS=3 makes 120 each
 * and 720 in all.
 */
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 40;

test('whatever several windows reconcile, take back and correct at once, marks and sessions agree', async () => {
  const session = await (await server.register()).createCompany();
  const { companyId, accounts } = await openBooks(session.companyId);
  const bankAccounts = [accounts.Checking, accounts.Card];
  const failures: unknown[] = [];
  // The workers share this one sequence, so which of them gets which number depends on the order
  // in which answers come in.
  const below = randomNumbers(19);
  const pick = <T>(list: readonly T[]): T | undefined => list[below(list.length)];
  const send = async (method: 'get' | 'post' | 'put' | 'delete', path: string, body?: unknown) => {
    const answer = await session[method](path, body);
    // A refusal is a fair outcome here, such as the 409 for a mark whose session was completed
    // after it was read.
    if (answer.status >= 500) failures.push([method, path, answer.body]);
    return answer.body;
  };
  const lines = (amount: number, account: number) => [
    { account_id: account, debit: amount, credit: 0 },
    { account_id: accounts.Sales, debit: 0, credit: amount },
  ];
  // One amount goes to both lines, so that the entry balances.
  const entry = (account: number) => ({ transaction_date: '2027-01-05', lines: lines(1 + below(500), account) });
  const openLines = (account: number) => send('get', `/api/bank-accounts/${account}/unreconciled-transactions`);
  const openSession = (account: number) => send('get', `/api/reconciliation/incomplete/${account}`);

  // Posting stands here twice among seven steps, so that there are lines left to tick while others
  // are deleted or voided.
  const steps: ((account: number) => Promise<unknown>)[] = [
    (account) => send('post', '/api/transactions', entry(account)),
    (account) => send('post', '/api/transactions', entry(account)),
    (accountId) =>
      send('post', '/api/reconciliation/start', { accountId, statementDate: '2027-01-31', statementBalance: 100 }),
    async (accountId) => {
      // The two reads run side by side, so session and lines may stem from different moments.
      const [open, all] = await Promise.all([openSession(accountId), openLines(accountId)]);
      const transactionEntryIds = all.filter(() => below(2)).map((line: any) => line.id);
      // Of the five values, 0 unticks and the other four tick. A batch such as session_12_1 names
      // session 12, which tickLines reads from it.
      const mark = {
        transactionEntryIds,
        isReconciled: below(5) > 0,
        reconciliationBatchId: `session_${open?.id}_1`,
      };
      if (open && transactionEntryIds.length > 0) await send('post', '/api/reconciliation/mark-transactions', mark);
    },
    async (accountId) => {
      const open = await openSession(accountId);
      if (open) await send('post', '/api/reconciliation/complete', { sessionId: open.id, accountId });
    },
    async () => {
      // The history covers the company, so the account drawn for this step plays no part.
      const done = pick<any>(await send('get', '/api/reconciliation-history'));
      if (done) await send('post', '/api/reconciliation/rollback', { sessionId: done.id });
    },
    async (accountId) => {
      const line = pick<any>(
        await send('get', `/api/bank-accounts/${accountId}/unreconciled-transactions?includeReconciled=true`),
      );
      if (!line) return;
      const path = `/api/transactions/${line.transaction_id}`;
      // 0 rewrites the entry, 1 voids it and 2 deletes it, whatever mark its line carries at that
      // moment.
      const change = below(3);
      if (change === 0) await send('put', path, entry(accountId));
      else if (change === 1) await send('post', `${path}/void`);
      else await send('delete', path);
    },
  ];
  const work = async () => {
    // A worker waits for each step before it draws the next, so at most six steps run at a time.
    for (let step = 0; step < stepsEach; step++) await pick(steps)!(pick(bankAccounts)!);
  };
  await Promise.all([1, 2, 3, 4, 5, 6].map(work));

  assert.deepEqual(failures, []);
  await readBalances(companyId);
  // A line in state 2 needs a completed session whose id is the whole batch, such as 12. Any other
  // mark needs an open session and a batch that begins with session_12_; the closing underscore
  // keeps session 1 from matching session 12. The account must agree in both cases.
  const { rows: strays } = await query(
    `SELECT line.id, line.is_reconciled, line.reconciliation_batch_id FROM transaction_entries line
     WHERE company_id = $1 AND is_reconciled > 0 AND NOT EXISTS (
       SELECT FROM reconciliation_sessions session
       WHERE session.account_id = line.account_id AND CASE line.is_reconciled
         WHEN 2 THEN line.reconciliation_batch_id = session.id::text AND session.completed_at IS NOT NULL
         ELSE starts_with(line.reconciliation_batch_id, 'session_' || session.id || '_') AND session.completed_at IS NULL END)`,
    [companyId],
  );
  assert.deepEqual(strays, [], 'Every mark belongs to a session that stands');
  const { rows: summed } = await query(
    `SELECT account_id AS id, sum(debit - credit) FILTER (WHERE is_reconciled = 2) AS reconciled
     FROM transaction_entries WHERE account_id = ANY ($1) GROUP BY account_id`,
    [bankAccounts],
  );
  // An account without lines has no row, and one without reconciled lines has a null sum; both
  // count as 0.
  for (const account of await send('get', '/api/bank-accounts')) {
    const lines = summed.find(({ id }) => id === account.id);
    assert.equal(Number(account.reconciled_balance), Number(lines?.reconciled ?? 0), account.account_name);
  }
});
