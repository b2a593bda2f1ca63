/*
 * Plays one scenario over HTTP against a test server and reads the stored lines back from the
 * database after the changes. A transaction's lines are ticked, reconciled and reopened, then two
 * requests must change nothing. The steps build on each other's state, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../journal/journal.ts';

const server = await startTestServer();

test('marks follow the statements of a transaction, and reconciled lines lock it', async () => {
  const session = await (await server.register()).createCompany();
  const { companyId, accounts } = await openBooks(session.companyId);
  // One debit of 60 against credits of 40 and 20. Rent has no statements, so marking the
  // transaction must pass it by.
  const { id } = await createTransaction(companyId, null, { transaction_date: '2025-03-04' }, [
    { account_id: accounts.Rent, debit: 60 },
    { account_id: accounts.Checking, credit: 40 },
    { account_id: accounts.Card, credit: 20 },
  ]);
  const readMarks = async () => {
    const { rows } = await query(
      `SELECT id, is_reconciled AS state, reconciled_date AS day, reconciliation_batch_id AS batch
       FROM transaction_entries WHERE transaction_id = $1 ORDER BY id`,
      [id],
    );
    return rows;
  };
  const [rent, checking, card] = (await readMarks()).map((line) => line.id);
  const open = { state: 0, day: null, batch: null };

  const tick = { transactionEntryIds: [checking], isReconciled: true, reconciliationBatchId: 'batch_7_1' };
  assert.equal((await session.post('/api/reconciliation/mark-transactions', tick)).body.updated, 1);
  // A tick doesn't lock yet: the lock query takes only lines whose mark is 2.
  assert.equal((await session.get(`/api/transactions/${id}/reconciled-lock`)).body.locked, false);

  // Status 5 is clamped to 2, and two of the three lines are updated.
  const marked = await session.post(`/api/transactions/${id}/reconciliation-status`, { status: 5 });
  assert.deepEqual(marked.body, { updated: 2, status: 2 });
  // Checking keeps the batch of its tick, because marking a transaction leaves that column alone.
  assert.deepEqual(await readMarks(), [
    { id: rent, ...open },
    { id: checking, state: 2, day: todayLocal(), batch: 'batch_7_1' },
    { id: card, state: 2, day: todayLocal(), batch: null },
  ]);
  const { body: lock } = await session.get(`/api/transactions/${id}/reconciled-lock`);
  assert.deepEqual(
    lock.entries.map((line: any) => [line.accountName, line.netAmount]),
    [
      ['Checking', -40],
      ['Card', -20],
    ],
  );

  // False is read as 0, which also clears the date. Checking is reopened through the other
  // endpoint, which must empty its batch as well.
  await session.post(`/api/transaction-entries/${card}/reconciliation-status`, { status: false });
  await session.post('/api/reconciliation/mark-transactions', { ...tick, isReconciled: false });
  assert.deepEqual(await readMarks(), [
    { id: rent, ...open },
    { id: checking, ...open },
    { id: card, ...open },
  ]);
  // A numeric string is refused, not converted.
  assert.equal((await session.post(`/api/transactions/${id}/reconciliation-status`, { status: '2' })).status, 400);

  const stranger = await (await server.register()).createCompany();
  // Another company's line is simply not found: the answer counts 0 updates.
  assert.equal((await stranger.post('/api/reconciliation/mark-transactions', tick)).body.updated, 0);
});
