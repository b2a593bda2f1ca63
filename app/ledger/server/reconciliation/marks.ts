// The reconciliation mark of a journal line: 0 open, 1 ticked, 2 reconciled. Registers and lists set it here, outside
// any reconciliation session.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { isReconcilableSql } from '../../common/account-types.ts';

export interface MarkedLines {
  updated: number;
  status: number;
}

/** Marks one line, whatever its account. Its batch stays, so that the session which marked it is still known. */
export async function markLine(companyId: number, lineId: number, status: unknown): Promise<MarkedLines> {
  const state = readStatus(status);
  const { rowCount } = await database.query(
    'UPDATE transaction_entries SET is_reconciled = $3, reconciled_date = $4 WHERE id = $1 AND company_id = $2',
    [lineId, companyId, state, dateOf(state)],
  );
  return { updated: rowCount, status: state };
}

/** Marks the lines of an entry that stand on accounts with statements: a transfer between two banks has two of them. */
export async function markTransaction(companyId: number, transactionId: number, status: unknown): Promise<MarkedLines> {
  const state = readStatus(status);
  const { rowCount } = await database.query(
    `UPDATE transaction_entries line SET is_reconciled = $3, reconciled_date = $4
     FROM accounts account
     WHERE line.transaction_id = $1 AND line.company_id = $2 AND account.id = line.account_id AND ${isReconcilableSql}`,
    [transactionId, companyId, state, dateOf(state)],
  );
  return { updated: rowCount, status: state };
}

function readStatus(status: unknown): number {
  if (typeof status === 'boolean') return status ? 2 : 0;
  if (typeof status !== 'number' || Number.isNaN(status))
    throw badRequest('Status must be boolean or number (0, 1, or 2)');
  return Math.min(Math.max(Math.round(status), 0), 2);
}

function dateOf(state: number): string | null {
  return state > 0 ? todayLocal() : null;
}
