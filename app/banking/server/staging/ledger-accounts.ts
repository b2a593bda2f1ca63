// The ledger account of lines whose account at the bank was mapped after they came, or is mapped to another one now.
import { addDays } from '../../../frame/common/dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { takeStagingTurn } from './remove-lines.ts';
import { mostDaysApart, pairLines } from './stage-lines.ts';

/**
 * Lines that still wait follow the mapping; what was accepted stays where it was posted. Statements of the ledger account may
 * have brought the same lines before.
 */
export async function giveLedgerAccount(
  client: Transaction,
  companyId: number,
  sourceAccountId: string,
  ledgerAccountId: number,
): Promise<void> {
  await takeStagingTurn(client, companyId);
  const { rows } = await client.query<StoredLine>(
    `UPDATE pending_transactions SET bank_account_id = $3, updated_at = now()
     WHERE company_id = $1 AND source_bank_account_id = $2 AND status = 'pending'
       AND bank_account_id IS DISTINCT FROM $3
     RETURNING id, source_date AS date, source_amount AS amount`,
    [companyId, sourceAccountId, ledgerAccountId],
  );
  if (rows.length === 0) return;
  const moved = rows.map(toMovement);
  // Whatever seemed to be there twice was in the account that they leave.
  await client.query(
    `UPDATE pending_transactions SET match_stage = 'needs_review', match_type = NULL, match_confidence = NULL,
       is_duplicate = FALSE, duplicate_of_line_id = NULL, matched_transaction_id = NULL, matched_existing_transaction = NULL
     WHERE status = 'pending' AND match_stage IN ('duplicate', 'matches_existing')
       AND (id = ANY ($1) OR duplicate_of_line_id = ANY ($1))`,
    [moved.map((line) => line.id)],
  );
  const days = moved.map((line) => line.date).sort();
  const { rows: others } = await client.query<StoredLine>(
    `SELECT id, source_date AS date, source_amount AS amount FROM pending_transactions first
     WHERE bank_account_id = $1 AND source_bank_account_id IS DISTINCT FROM $2 AND duplicate_of_line_id IS NULL
       AND source_date BETWEEN $3 AND $4 AND NOT EXISTS (
         SELECT FROM pending_transactions WHERE duplicate_of_line_id = first.id AND source_bank_account_id = $2
       )`,
    [ledgerAccountId, sourceAccountId, addDays(days[0]!, -mostDaysApart), addDays(days.at(-1)!, mostDaysApart)],
  );
  const again = [...pairLines(moved, others.map(toMovement))];
  await client.query(
    `UPDATE pending_transactions line SET duplicate_of_line_id = first_id, is_duplicate = TRUE, match_stage = 'duplicate'
     FROM unnest($1::integer[], $2::integer[]) AS again (id, first_id) WHERE line.id = again.id`,
    [again.map(([line]) => line.id), again.map(([, firstId]) => firstId)],
  );
}

interface StoredLine {
  id: number;
  date: string;
  amount: string;
}

const toMovement = ({ id, date, amount }: StoredLine) => ({ id, date, cents: toCents(amount)! });
