// The accounts that have statements, and the lines of one that no statement has proved yet.
import { database, type Runner } from '../../frame/server/database.ts';
import { DEBIT_INCREASE_TYPES_SQL, isReconcilableSql } from '../../ledger/common/account-types.ts';
import type { JournalView } from '../../ledger/server/journal/journal-view.ts';
import type { OpenLine, StatementAccount } from '../common/sessions.ts';

/** The balance of the row `account` as debits less credits. */
export const bookBalanceSql = `CASE WHEN account.account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN account.balance ELSE -account.balance END`;

/**
 * A voided entry and the one that reverses it come to nothing, and no statement shows them: as long as neither is ticked,
 * they would wait for ever. The accounts of company $1 with the ids of such lines.
 */
const cancelledLinesSql = `
  SELECT line.account_id, array_agg(line.id) AS ids
  FROM transactions entry JOIN transaction_entries line ON line.transaction_id IN (entry.id, entry.void_transaction_id)
  WHERE entry.company_id = $1 AND entry.void_transaction_id IS NOT NULL
  GROUP BY entry.id, line.account_id
  HAVING max(line.is_reconciled) = 0 AND sum(line.debit - line.credit) = 0`;

/** What is reconciled is the balance less the open lines: of these there are few, however long the books are. */
export async function listStatementAccounts(companyId: number): Promise<StatementAccount[]> {
  const { rows } = await database.query<StatementAccount>(
    `WITH cancelled AS (
       SELECT account_id, sum(cardinality(ids)) AS count FROM (${cancelledLinesSql}) entry GROUP BY account_id
     )
     SELECT account.id, account_number, account_name, account_type, account_subtype, bank_name, bank_account_number,
       last_reconciled_date, ${bookBalanceSql} AS balance, ${bookBalanceSql} - open.amount AS reconciled_balance,
       (open.count - COALESCE(cancelled.count, 0))::integer AS unreconciled_count
     FROM accounts account
     CROSS JOIN LATERAL (
       SELECT COALESCE(sum(debit - credit), 0) AS amount, count(*) FILTER (WHERE is_reconciled = 0) AS count
       FROM transaction_entries WHERE account_id = account.id AND is_reconciled < 2
     ) open
     LEFT JOIN cancelled ON cancelled.account_id = account.id
     WHERE account.company_id = $1 AND account.is_active IS NOT FALSE AND ${isReconcilableSql}
     ORDER BY account.display_order, account.account_number, account.account_name, account.id`,
    [companyId],
  );
  return rows;
}

/** What people know a `line` of an `entry` by. */
export const lineColumnsSql = (journal: JournalView) => `
  line.id, line.transaction_id, line.debit, line.credit, line.debit - line.credit AS net_amount, line.is_reconciled,
  line.reconciled_date, line.reconciliation_batch_id, line.memo AS entry_memo, line.transaction_date,
  entry.transaction_type, entry.reference_number AS reference, entry.description,
  COALESCE(
    (SELECT customer_name FROM customers WHERE entry.entity_type = 'customer' AND id = entry.entity_id),
    (SELECT vendor_name FROM vendors WHERE entry.entity_type = 'vendor' AND id = entry.entity_id),
    (SELECT trim(other.entity_name) FROM ${journal.lines} other
     WHERE other.transaction_id = entry.id AND trim(other.entity_name) <> '' ORDER BY other.id LIMIT 1)
  ) AS payee_name`;

/** Newest first. An account of another company has none. */
export async function listOpenLines(
  companyId: number,
  journal: JournalView,
  accountId: number | null,
  includeReconciled: boolean,
): Promise<OpenLine[]> {
  const { rows } = await database.query<OpenLine>(
    `WITH cancelled AS (SELECT unnest(ids) AS id FROM (${cancelledLinesSql}) entry WHERE account_id = $2)
     SELECT ${lineColumnsSql(journal)}
     FROM ${journal.lines} line
     -- Looked up one by one: the planner takes the open lines for half of all, and would read every entry of the company.
     CROSS JOIN LATERAL (SELECT * FROM ${journal.entries} entry WHERE id = line.transaction_id OFFSET 0) entry
     WHERE line.account_id = $2 AND line.company_id = $1 AND ($3 OR line.is_reconciled < 2)
       AND line.id NOT IN (SELECT id FROM cancelled)
     ORDER BY line.transaction_date DESC, line.id DESC`,
    [companyId, accountId, includeReconciled],
  );
  return rows;
}

/** What the completion of a session has reconciled, oldest first. */
export async function listReconciledLines(
  companyId: number,
  journal: JournalView,
  sessionId: number,
): Promise<OpenLine[]> {
  const { rows } = await database.query<OpenLine>(
    `SELECT ${lineColumnsSql(journal)}
     FROM ${journal.lines} line JOIN ${journal.entries} entry ON entry.id = line.transaction_id
     WHERE line.company_id = $1 AND line.reconciliation_batch_id = $2
     ORDER BY line.transaction_date, line.id`,
    [companyId, String(sessionId)],
  );
  return rows;
}

/** Debits less credits of what is reconciled on an account, summed up from its lines. */
export async function sumReconciledLines(client: Runner, accountId: number): Promise<string> {
  const { rows } = await client.query<{ total: string }>(
    `SELECT COALESCE(sum(debit - credit), 0) AS total FROM transaction_entries
     WHERE account_id = $1 AND is_reconciled = 2`,
    [accountId],
  );
  return rows[0]!.total;
}
