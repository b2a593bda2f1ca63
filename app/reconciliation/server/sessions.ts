// A session proves one account against one statement: it is started, its lines are ticked, and its completion makes them
// reconciled. Everything here locks in one order: the session, lines by their ids, the account last.
import { readCents, readDate, readText } from '../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../frame/common/field-rules.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, formatMoney, toCents } from '../../frame/common/money.ts';
import { type Author, auditChange } from '../../frame/server/audit.ts';
import { database, type Transaction } from '../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../frame/server/refusal.ts';
import { readId } from '../../frame/server/routes.ts';
import type { CompletedSession, SessionDetails, SessionRow, StartedSession } from '../common/sessions.ts';
import { bookBalanceSql, sumReconciledLines } from './open-lines.ts';
import { untickAccount, untickSession } from './ticks.ts';

/** Begins anew with nothing ticked, whatever an earlier session has left. */
export async function startSession(
  client: Transaction,
  { companyId, userId }: Author,
  body: unknown,
): Promise<StartedSession> {
  const fields = fieldsOf(body);
  // Runs before any query, so a body without a readable date or balance costs no database work.
  const { statementDate, statementCents } = readStatement(
    fields,
    'Account ID, statement date, and statement balance are required',
  );
  if (isEmptyField(fields.accountId))
    throw badRequest('Account ID, statement date, and statement balance are required');
  // The company is part of the condition, so an account of another company looks the same as one
  // that doesn't exist. An id that reads as null matches no row either.
  const { rows: accounts } = await client.query<{ id: number; balance: string }>(
    `SELECT id, ${bookBalanceSql} AS balance FROM accounts account WHERE id = $1 AND company_id = $2`,
    [readId(fields.accountId), companyId],
  );
  if (!accounts[0]) throw notFound('Account not found');
  const { id: accountId, balance } = accounts[0];
  // Lines ticked earlier would otherwise be swept into this session, because completion takes all
  // ticked lines of the account. It comes before the insert, whose foreign key check locks the
  // account row, and accounts are locked last.
  await untickAccount(client, companyId, accountId, 'ticked');
  // Whole cents keep the subtraction exact. A statement of 1,250.00 against books of 1,100.00
  // gives 125000 - 110000 = 15000, so 150.00; a positive difference means that the statement
  // stands higher than the books.
  const differenceCents = statementCents - toCents(balance)!;
  // Three values fill two columns each: $3 both dates, $4 the statement and ending balances, $5
  // the beginning and starting balances. Status and completed_at are left to their defaults, which
  // makes the session open.
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO reconciliation_sessions (company_id, account_id, reconciliation_date, statement_date, statement_balance,
       ending_balance, beginning_balance, starting_balance, difference, reconciled_by, session_date, notes)
     VALUES ($1, $2, $3, $3, $4, $4, $5, $5, $6, $7, $8, $9) RETURNING id`,
    [
      companyId,
      accountId,
      statementDate,
      centsToDecimal(statementCents),
      balance,
      centsToDecimal(differenceCents),
      userId,
      todayLocal(),
      readText(fields.notes),
    ],
  );
  const { id } = rows[0]!;
  return {
    id,
    sessionId: id,
    accountId,
    statementDate,
    statementBalance: centsToNumber(statementCents),
    startingBalance: centsToNumber(toCents(balance)!),
    difference: centsToNumber(differenceCents),
    isBalanced: differenceCents === 0,
  };
}

/** The open session of an account. Of several it is the one started last. */
export async function findOpenSession(companyId: number, accountId: number | null): Promise<SessionRow | null> {
  // startSession doesn't close earlier sessions, so there can be several open ones. The id decides
  // between equal created_at values, and a null account matches nothing and gives null.
  const { rows } = await database.query<SessionRow>(
    `SELECT * FROM reconciliation_sessions
     WHERE account_id = $1 AND company_id = $2 AND completed_at IS NULL
     ORDER BY created_at DESC, id DESC LIMIT 1`,
    [accountId, companyId],
  );
  return rows[0] ?? null;
}

export async function readSession(companyId: number, sessionId: number): Promise<SessionDetails> {
  // Finds open and completed sessions alike. The join loses none, because account_id is required
  // and refers to an existing account.
  const { rows } = await database.query<SessionDetails>(
    `SELECT session.*, account_name, account_number, account_type
     FROM reconciliation_sessions session JOIN accounts account ON account.id = session.account_id
     WHERE session.id = $1 AND session.company_id = $2`,
    [sessionId, companyId],
  );
  if (!rows[0]) throw notFound('Reconciliation session not found');
  return rows[0];
}

/** Corrects what was typed from the statement. */
export async function changeStatement(companyId: number, sessionId: number, body: unknown): Promise<void> {
  const { statementDate, statementCents } = readStatement(fieldsOf(body), 'Statement date and balance are required');
  // Changes only these two columns. The ending balance and the difference keep their values from
  // the start until completeSession works them out again from the new statement balance.
  const { rowCount } = await database.query(
    `UPDATE reconciliation_sessions SET statement_date = $3, statement_balance = $4
     WHERE id = $1 AND company_id = $2 AND completed_at IS NULL`,
    [sessionId, companyId, statementDate, centsToDecimal(statementCents)],
  );
  // No row changed means an unknown id, another company's session or one completed in the
  // meantime; the answer is the same for all three.
  if (rowCount === 0) throw notFound('Incomplete reconciliation session not found');
}

export async function deleteSession(client: Transaction, companyId: number, sessionId: number): Promise<void> {
  // Holding the row first keeps a completion from running alongside, and refuses sessions that are
  // already completed.
  const session = await holdOpenSession(client, companyId, sessionId);
  if (!session) throw notFound('Incomplete reconciliation session not found');
  await untickSession(client, companyId, sessionId);
  // The id alone is enough here, since holdOpenSession has already matched it with the company.
  await client.query('DELETE FROM reconciliation_sessions WHERE id = $1', [sessionId]);
}

/**
 * Makes every ticked line of the account reconciled, and records on the account what they come to. With `mustBalance`
 * nothing is done unless that is what the statement says: other windows may have ticked and posted since the user looked.
 */
export async function completeSession(
  client: Transaction,
  { companyId, actor }: Author,
  body: unknown,
): Promise<CompletedSession> {
  const { sessionId, accountId, notes, mustBalance } = fieldsOf(body);
  if (isEmptyField(sessionId)) throw badRequest('Session ID is required');
  if (isEmptyField(accountId)) throw badRequest('Account ID is required');
  const session = await holdOpenSession(client, companyId, readId(sessionId));
  // The account must be the session's own, so a window showing another account can't complete this
  // session by its number.
  if (!session || session.account_id !== readId(accountId))
    throw notFound('This account has no open reconciliation session with that number.');
  // Must come before the sum, which is to include the lines just reconciled. With 900.00
  // reconciled earlier and 350.00 ticked now, the cleared balance is 1,250.00, and a statement of
  // 1,250.00 leaves a difference of 0.
  const reconciled = await reconcileTickedLines(client, session);
  const clearedBalance = await sumReconciledLines(client, session.account_id);
  const differenceCents = toCents(session.statement_balance)! - toCents(clearedBalance)!;
  // Thrown after the lines were updated, so it relies on the caller's transaction rolling back.
  // Without mustBalance the session completes all the same, with its difference stored and
  // is_balanced false.
  if (mustBalance === true && differenceCents !== 0) throw outOfBalance(differenceCents);
  // From here ending_balance holds the cleared sum and no longer the statement's figure. Notes
  // from the start survive when none are sent now.
  await client.query(
    `UPDATE reconciliation_sessions SET status = 'completed', completed_at = now(), ending_balance = $2, difference = $3,
       is_balanced = $4, notes = COALESCE($5, notes)
     WHERE id = $1`,
    [session.id, clearedBalance, centsToDecimal(differenceCents), differenceCents === 0, readText(notes)],
  );
  // The account row is updated after the session and the lines, in keeping with the lock order.
  // The row must exist, as the session refers to it.
  const { rows } = await client.query<{ account_name: string }>(
    'UPDATE accounts SET last_reconciled_date = $2, reconciled_balance = $3 WHERE id = $1 RETURNING account_name',
    [session.account_id, session.statement_date, clearedBalance],
  );
  const summary = `Reconciled ${rows[0]!.account_name} to the statement of ${session.statement_date}`;
  auditChange(client, companyId, actor, 'reconciliation', session.id, 'complete', summary, {
    lines: reconciled,
    cleared_balance: clearedBalance,
    difference: centsToDecimal(differenceCents),
  });
  return {
    sessionId: session.id,
    accountId: session.account_id,
    statementDate: session.statement_date,
    transactionsReconciled: reconciled,
    clearedBalance: centsToNumber(toCents(clearedBalance)!),
    difference: centsToNumber(differenceCents),
    isBalanced: differenceCents === 0,
  };
}

/**
 * Answers 409 with a field of its own, so that a caller can recognise this refusal without reading
 * the sentence. 15000 cents go out as the number 150.
 */
function outOfBalance(differenceCents: number): Refusal {
  const difference = formatMoney(differenceCents);
  const sentence = `The ticked lines no longer meet the statement: ${difference} is left. Somebody has changed them meanwhile. Nothing was reconciled.`;
  return new Refusal(409, sentence, { outOfBalance: true, difference: centsToNumber(differenceCents) });
}

/**
 * Takes lines by account and not by session: whatever batch id a ticked line had is replaced by
 * this session's. Returns how many lines changed, and 0 is no error.
 */
async function reconcileTickedLines(client: Transaction, { id, account_id }: SessionRow): Promise<number> {
  // A plain UPDATE locks rows in no fixed order. The inner SELECT locks them by id first, so two
  // transactions that keep this order can't deadlock on the lines. A reconciled_date that is
  // already set is kept.
  const { rowCount } = await client.query(
    `WITH line AS (
       SELECT id FROM transaction_entries WHERE account_id = $1 AND is_reconciled = 1 ORDER BY id FOR NO KEY UPDATE
     )
     UPDATE transaction_entries
     SET is_reconciled = 2, reconciliation_batch_id = $2, reconciled_date = COALESCE(reconciled_date, $3)
     FROM line WHERE transaction_entries.id = line.id`,
    [account_id, String(id), todayLocal()],
  );
  return rowCount;
}

/** The open session, which nobody ticks in or closes until the transaction ends; null when there is none. */
export async function holdOpenSession(
  client: Transaction,
  companyId: number,
  sessionId: number | null,
): Promise<SessionRow | null> {
  // A second caller waits here for the first. Under Postgres's default isolation the condition is
  // then checked again, so a session completed or deleted meanwhile gives no row.
  const { rows } = await client.query<SessionRow>(
    `SELECT * FROM reconciliation_sessions WHERE id = $1 AND company_id = $2 AND completed_at IS NULL
     FOR NO KEY UPDATE`,
    [sessionId, companyId],
  );
  return rows[0] ?? null;
}

function readStatement(fields: Record<string, unknown>, missing: string) {
  const statementDate = readDate(fields.statementDate);
  const statementCents = readCents(fields.statementBalance);
  // Compares with null and not for truth, so a statement balance of 0.00 is accepted.
  if (statementDate === null || statementCents === null) throw badRequest(missing);
  return { statementDate, statementCents };
}
