// Looking back over an account's statements, and taking reconciliations back. The journal itself stays as it is.
import { type Actor, auditChange } from '../../frame/server/audit.ts';
import { database, type Transaction } from '../../frame/server/database.ts';
import { notFound } from '../../frame/server/refusal.ts';
import { isReconcilableSql } from '../../ledger/common/account-types.ts';
import type { HistoryRow, SessionRow } from '../common/sessions.ts';
import { untickAccount, untickSession } from './ticks.ts';

/** What the completion of a `session` has reconciled. */
const reconciledLinesSql = `
  SELECT count(*) AS transactions_reconciled,
    sum(CASE WHEN debit > 0 THEN debit ELSE -credit END) AS reconciled_amount
  FROM transaction_entries line
  WHERE line.company_id = session.company_id AND line.reconciliation_batch_id = session.id::text`;

/** The latest sessions of an account, for whoever starts the next one. */
export async function listSessions(companyId: number, accountId: number | null): Promise<Partial<SessionRow>[]> {
  // An account id of null equals nothing in SQL, so the answer is then an empty list. Sessions of
  // the same statement date are ordered by when they were created.
  const { rows } = await database.query<Partial<SessionRow>>(
    `SELECT id, statement_date, statement_balance, session_name, starting_balance, ending_balance, difference, status,
       reconciled_by, created_at, completed_at, account_id, company_id
     FROM reconciliation_sessions WHERE account_id = $1 AND company_id = $2
     ORDER BY statement_date DESC, created_at DESC, id DESC LIMIT 50`,
    [accountId, companyId],
  );
  return rows;
}

/** All sessions of an account, open ones too. */
export async function readAccountHistory(companyId: number, accountId: number | null): Promise<HistoryRow[]> {
  // The joined query is an aggregate without GROUP BY and gives one row even when nothing matches.
  // A session without reconciled lines therefore stays in the list, with a count of 0 and an
  // amount of null.
  const { rows } = await database.query<HistoryRow>(
    `SELECT session.*, account.account_name, account.account_type, reconciled.*
     FROM reconciliation_sessions session JOIN accounts account ON account.id = session.account_id
     CROSS JOIN LATERAL (${reconciledLinesSql}) reconciled
     WHERE session.account_id = $1 AND session.company_id = $2
     ORDER BY session.statement_date DESC, session.id DESC`,
    [accountId, companyId],
  );
  return rows;
}

/** Every completed session of the company. */
export async function readHistory(companyId: number): Promise<HistoryRow[]> {
  // Unlike the history of one account this leaves open sessions out, and also accounts whose type
  // isn't reconcilable.
  const { rows } = await database.query<HistoryRow>(
    `SELECT session.*, account.account_name, account.account_type, reconciled.*
     FROM reconciliation_sessions session JOIN accounts account ON account.id = session.account_id
     CROSS JOIN LATERAL (${reconciledLinesSql}) reconciled
     WHERE session.company_id = $1 AND session.completed_at IS NOT NULL AND ${isReconcilableSql}
     ORDER BY session.statement_date DESC, session.id DESC`,
    [companyId],
  );
  return rows;
}

/**
 * The session is the row as it was read before its deletion, so a caller can still tell which
 * statement and account it was.
 */
export interface RolledBackSession {
  session: SessionRow;
  /** Lines that are open again. */
  lineCount: number;
}

/** Deletes a session, open or completed, and opens its lines again. */
export async function rollBackSession(
  client: Transaction,
  companyId: number,
  actor: Actor,
  sessionId: number | null,
): Promise<RolledBackSession> {
  // The lock makes a second rollback or a change of the same session wait until this transaction
  // ends. NO KEY lets other transactions go on inserting rows that refer to the session.
  const { rows } = await client.query<SessionRow>(
    'SELECT * FROM reconciliation_sessions WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
    [sessionId, companyId],
  );
  const [session] = rows;
  // A missing id, an unknown one and one of another company all end here, without telling them
  // apart.
  if (!session) throw notFound('Reconciliation session not found');
  // Deleting the row alone would leave its lines marked with the number of a session that is gone.
  const lineCount = await untickSession(client, companyId, session.id);
  await client.query('DELETE FROM reconciliation_sessions WHERE id = $1', [session.id]);
  // Must follow the deletion, since it reads the sessions that are left. Run earlier, it would
  // date the account by the very statement that is being taken back.
  await dateAccount(client, session.account_id);
  const summary = `Reconciliation rolled back: statement of ${session.statement_date}`;
  auditChange(client, companyId, actor, 'reconciliation', session.id, 'rollback', summary, { lines: lineCount });
  return { session, lineCount };
}

export async function rollBackLatestSession(
  client: Transaction,
  companyId: number,
  actor: Actor,
  accountId: number | null,
): Promise<RolledBackSession> {
  // Open sessions count too: if a later statement has been started, that one goes and the
  // completed one before it stays.
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM reconciliation_sessions WHERE account_id = $1 AND company_id = $2
     ORDER BY statement_date DESC, id DESC LIMIT 1`,
    [accountId, companyId],
  );
  if (!rows[0]) throw notFound('No reconciliation sessions found to rollback');
  // The id was read without a lock. The session is looked up again there, this time locked, so one
  // that has vanished in between is answered as not found.
  return rollBackSession(client, companyId, actor, rows[0].id);
}

/** What the account says of its last reconciliation, from the sessions that are left. An open one has proved nothing. */
async function dateAccount(client: Transaction, accountId: number): Promise<void> {
  // The one empty row of "nothing" keeps the update alive when no completed session is left: the
  // left join then gives nulls, and the account gets no date and a balance of 0. Selecting from
  // the sessions directly would yield no row, and the old date and balance would stay.
  await client.query(
    `UPDATE accounts SET last_reconciled_date = latest.statement_date, reconciled_balance = COALESCE(latest.ending_balance, 0)
     FROM (SELECT) nothing LEFT JOIN LATERAL (
       SELECT statement_date, ending_balance FROM reconciliation_sessions
       WHERE account_id = $1 AND completed_at IS NOT NULL ORDER BY statement_date DESC, id DESC LIMIT 1
     ) latest ON TRUE
     WHERE id = $1`,
    [accountId],
  );
}

/** Opens every line of an account and leaves its sessions. Answers how many lines it has. */
export async function resetMarks(
  client: Transaction,
  companyId: number,
  actor: Actor,
  accountId: number | null,
): Promise<number> {
  // For a foreign or missing account nothing is changed and nothing is audited.
  if (accountId === null || !(await isOfCompany(client, companyId, accountId))) return 0;
  await untickAccount(client, companyId, accountId, 'all');
  auditChange(client, companyId, actor, 'account', accountId, 'reset', 'Reconciliation marks reset');
  // Counts all lines of the account, also those that were open before: with one of two lines
  // reconciled the answer is 2.
  const { rows } = await client.query<{ count: number }>(
    'SELECT count(*) FROM transaction_entries WHERE account_id = $1',
    [accountId],
  );
  return rows[0]!.count;
}

/** Leaves an account as if it had never been reconciled. */
export async function resetReconciliation(
  client: Transaction,
  companyId: number,
  actor: Actor,
  accountId: number | null,
): Promise<{ transactionsReset: number; sessionsDeleted: number }> {
  const { rowCount } = await client.query(
    'DELETE FROM reconciliation_sessions WHERE account_id = $1 AND company_id = $2',
    [accountId, companyId],
  );
  // This checks the company by itself, and the statements around it filter by company, so a
  // foreign account gets two zeros and no error.
  const transactionsReset = await resetMarks(client, companyId, actor, accountId);
  // Resetting the marks leaves these two columns alone. With all sessions deleted there is no
  // earlier statement to fall back on, so they are set outright.
  await client.query(
    'UPDATE accounts SET last_reconciled_date = NULL, reconciled_balance = 0 WHERE id = $1 AND company_id = $2',
    [accountId, companyId],
  );
  return { transactionsReset, sessionsDeleted: rowCount };
}

async function isOfCompany(client: Transaction, companyId: number, accountId: number): Promise<boolean> {
  // Selects no columns, since only the number of rows matters.
  const { rowCount } = await client.query('SELECT FROM accounts WHERE id = $1 AND company_id = $2', [
    accountId,
    companyId,
  ]);
  return rowCount > 0;
}
