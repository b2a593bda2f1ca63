// Whether a completed reconciliation has cleared lines of an entry. Changing their amounts would put every later
// statement of the account off, so pages warn and documents refuse to take such an entry with them.
import { database, type Runner } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { ReconciledLock } from '../../common/reconciled-lock.ts';

export async function getReconciledLockInfo(
  transactionId: number,
  companyId: number,
  runner: Runner = database,
): Promise<ReconciledLock> {
  const { rows } = await runner.query<ReconciledLock['entries'][number]>(
    `SELECT account.id AS "accountId", concat_ws(' — ', NULLIF(account.account_number, ''), account.account_name) AS "accountName",
       line.reconciled_date AS "reconciledDate", line.reconciliation_batch_id AS "batchId",
       (line.debit - line.credit)::float8 AS "netAmount"
     FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
     WHERE line.transaction_id = $1 AND line.company_id = $2 AND line.is_reconciled = 2
     ORDER BY line.id`,
    [transactionId, companyId],
  );
  return { locked: rows.length > 0, entries: rows };
}

/** Refuses to take an entry back that a statement has confirmed. `refused` says what was asked for: 'Cannot delete this booking'. */
export async function refuseIfReconciled(
  runner: Runner,
  companyId: number,
  transactionId: number,
  refused: string,
): Promise<void> {
  const { locked, entries } = await getReconciledLockInfo(transactionId, companyId, runner);
  if (!locked) return;
  const accounts = [...new Set(entries.map((entry) => entry.accountName))].join(', ');
  throw new Refusal(
    409,
    `${refused} — its journal entry has already been reconciled on ${accounts}. Un-reconcile that statement period first.`,
    { reconciledEntries: entries },
  );
}
