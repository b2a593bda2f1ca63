// Lines that leave review again, because the bank takes them back or their statement is rolled back. What another source
// had brought a second time takes their place.
import type { Transaction } from '../../../frame/server/database.ts';

/** Holds for lines on which nobody has worked yet: only these follow the bank. */
const isUntouched = `status = 'pending' AND NOT is_assigned_by_hand`;

/** Whoever adds or removes lines of the company takes turns, from the first look to the commit. */
export async function takeStagingTurn(client: Transaction, companyId: number): Promise<void> {
  await client.query("SELECT pg_advisory_xact_lock(hashtextextended('bank lines', $1))", [companyId]);
}

/**
 * Takes back what the bank withdraws, by its own ids. Lines on which somebody has worked stay and are marked: often the bank
 * sends the same again under another id.
 */
export async function withdrawLines(
  client: Transaction,
  companyId: number,
  accountId: string,
  lineIds: readonly string[],
): Promise<void> {
  if (lineIds.length === 0) return;
  await removeUntouched(client, companyId, accountId, lineIds);
  await client.query(
    `UPDATE pending_transactions SET withdrawn_at = now()
     WHERE company_id = $1 AND source_bank_account_id = $2 AND source_line_id = ANY($3) AND withdrawn_at IS NULL`,
    [companyId, accountId, lineIds],
  );
}

export async function removeUntouched(
  client: Transaction,
  companyId: number,
  accountId: string,
  lineIds: readonly string[],
): Promise<void> {
  await takeStagingTurn(client, companyId);
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM pending_transactions
     WHERE company_id = $1 AND source_bank_account_id = $2 AND source_line_id = ANY($3) AND ${isUntouched}
     ORDER BY id FOR UPDATE`,
    [companyId, accountId, lineIds],
  );
  await remove(client, rows);
}

/** Removes the lines of a statement that still wait, and answers how many. Accepted and ignored ones stay. */
export async function removeWaitingLines(client: Transaction, companyId: number, fileBatchId: number): Promise<number> {
  await takeStagingTurn(client, companyId);
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM pending_transactions WHERE company_id = $1 AND file_batch_id = $2 AND status = 'pending'
     ORDER BY id FOR UPDATE`,
    [companyId, fileBatchId],
  );
  await remove(client, rows);
  return rows.length;
}

async function remove(client: Transaction, lines: readonly { id: number }[]): Promise<void> {
  if (lines.length === 0) return;
  const ids = lines.map((line) => line.id);
  await client.query(
    `WITH heir AS (
       SELECT duplicate_of_line_id AS removed_id, min(id) AS id FROM pending_transactions
       WHERE duplicate_of_line_id = ANY($1) AND id <> ALL($1) GROUP BY duplicate_of_line_id
     )
     UPDATE pending_transactions line SET duplicate_of_line_id = NULLIF(heir.id, line.id),
       match_stage = CASE WHEN line.id = heir.id AND match_stage = 'duplicate' THEN 'needs_review' ELSE match_stage END,
       is_duplicate = is_duplicate AND line.id <> heir.id, updated_at = now()
     FROM heir WHERE line.duplicate_of_line_id = heir.removed_id`,
    [ids],
  );
  await client.query('DELETE FROM pending_transactions WHERE id = ANY($1)', [ids]);
}
