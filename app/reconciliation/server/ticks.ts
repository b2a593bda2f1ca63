// Ticking journal lines that a statement shows. The mark names who made it: `session_12_1767000000000` for a tick in
// session 12, a plain number for one in a register, and `12` once the session is completed.

import { todayLocal } from '../../frame/common/local-dates.ts';
import type { Runner, Transaction } from '../../frame/server/database.ts';
import { Refusal } from '../../frame/server/refusal.ts';
import type { TickedLines } from '../common/sessions.ts';

/**
 * Ticks or unticks lines. A mark that names a session reaches only the open lines of its account, and none once the
 * session is closed: its window may have stood open meanwhile. Whoever names no batch gets one of its own.
 */
export async function tickLines(
  client: Transaction,
  companyId: number,
  lineIds: readonly number[],
  isTicked: boolean,
  batchId: string | null,
): Promise<TickedLines> {
  const accountId = await holdNamedSession(client, companyId, batchId);
  const reconciliationBatchId = isTicked ? batchId || String(Date.now()) : null;
  const { rowCount } = await client.query(
    `WITH line AS (
       SELECT id FROM transaction_entries
       WHERE id = ANY ($1) AND company_id = $2 AND ($6::integer IS NULL OR account_id = $6 AND is_reconciled < 2)
       ORDER BY id FOR NO KEY UPDATE
     )
     UPDATE transaction_entries SET is_reconciled = $3, reconciled_date = $4, reconciliation_batch_id = $5
     FROM line WHERE transaction_entries.id = line.id`,
    [lineIds, companyId, isTicked ? 1 : 0, isTicked ? todayLocal() : null, reconciliationBatchId, accountId],
  );
  return { updated: rowCount, reconciliationBatchId };
}

/** The account of the session that the batch names; null for a batch of its own. It stays open until this ends. */
async function holdNamedSession(
  client: Transaction,
  companyId: number,
  batchId: string | null,
): Promise<number | null> {
  const [, id] = /^session_(\d{1,10})_/.exec(batchId ?? '') ?? [];
  if (id === undefined) return null;
  const { rows } = await client.query<{ account_id: number }>(
    `SELECT account_id FROM reconciliation_sessions WHERE id = $1::bigint AND company_id = $2 AND completed_at IS NULL
     FOR SHARE`,
    [id, companyId],
  );
  if (rows[0]) return rows[0].account_id;
  throw new Refusal(409, 'This reconciliation was finished or deleted meanwhile. Open the account again.');
}

/** Opens all lines that a session has marked, and answers how many there were. */
export async function untickSession(client: Runner, companyId: number, sessionId: number): Promise<number> {
  const { rowCount } = await client.query(
    `WITH line AS (
       SELECT id FROM transaction_entries
       WHERE company_id = $1 AND reconciliation_batch_id IS NOT NULL AND (
         reconciliation_batch_id = $2 OR starts_with(reconciliation_batch_id, 'session_' || $2 || '_')
         OR strpos(reconciliation_batch_id, 'batch_' || $2 || '_') > 0)
       ORDER BY id FOR NO KEY UPDATE
     )
     UPDATE transaction_entries SET is_reconciled = 0, reconciled_date = NULL, reconciliation_batch_id = NULL
     FROM line WHERE transaction_entries.id = line.id`,
    [companyId, String(sessionId)],
  );
  return rowCount;
}

/** Opens the lines of an account: those that are ticked, or the reconciled ones too. */
export async function untickAccount(
  client: Runner,
  companyId: number,
  accountId: number,
  which: 'ticked' | 'all',
): Promise<void> {
  await client.query(
    `WITH line AS (
       SELECT id FROM transaction_entries
       WHERE account_id = $2 AND company_id = $1
         AND (is_reconciled = 1 OR $3 = 'all' AND (is_reconciled > 0 OR reconciliation_batch_id IS NOT NULL))
       ORDER BY id FOR NO KEY UPDATE
     )
     UPDATE transaction_entries SET is_reconciled = 0, reconciled_date = NULL, reconciliation_batch_id = NULL
     FROM line WHERE transaction_entries.id = line.id`,
    [companyId, accountId, which],
  );
}
