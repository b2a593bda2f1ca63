// Whether what statements have proved still stands in the books: reconciled entries may be changed, after a question.
import { database } from '../../frame/server/database.ts';
import type { JournalView } from '../../ledger/server/journal/journal-view.ts';
import type { ChangedLines } from '../common/sessions.ts';
import { bookBalanceSql, lineColumnsSql } from './open-lines.ts';

const mostNamed = 5;

/** Null while the reconciled lines of the account come to what they did when its latest session was completed. */
export async function findChangedLines(
  companyId: number,
  journal: JournalView,
  accountId: number | null,
): Promise<ChangedLines | null> {
  const { rows } = await database.query<Omit<ChangedLines, 'lines'>>(
    `SELECT latest.statement_date, ${bookBalanceSql} - open.amount - latest.ending_balance AS amount
     FROM accounts account
     CROSS JOIN LATERAL (
       SELECT statement_date, ending_balance FROM reconciliation_sessions
       WHERE account_id = account.id AND completed_at IS NOT NULL ORDER BY statement_date DESC, id DESC LIMIT 1
     ) latest
     CROSS JOIN LATERAL (
       SELECT COALESCE(sum(debit - credit), 0) AS amount FROM transaction_entries
       WHERE account_id = account.id AND is_reconciled < 2
     ) open
     WHERE account.id = $1 AND account.company_id = $2`,
    [accountId, companyId],
  );
  const [changed] = rows;
  if (!changed || Number(changed.amount) === 0) return null;
  const { rows: lines } = await database.query<ChangedLines['lines'][number]>(
    `SELECT ${lineColumnsSql(journal)}
     FROM ${journal.lines} line JOIN ${journal.entries} entry ON entry.id = line.transaction_id
       JOIN reconciliation_sessions session ON session.id::text = line.reconciliation_batch_id
     WHERE line.account_id = $1 AND line.company_id = $2 AND line.is_reconciled = 2
       AND entry.updated_at > session.completed_at
     ORDER BY entry.updated_at DESC, line.id LIMIT ${mostNamed}`,
    [accountId, companyId],
  );
  return { ...changed, lines };
}
