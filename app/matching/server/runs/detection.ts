// Detection: which waiting lines are in the books already. It runs whenever somebody opens the review, before each run, and
// after each acceptance, then with the new entries alone.
import type { ExistingEntry, MatchStage } from '../../../banking/common/bank-lines.ts';
import { findExistingMatches, mostDaysApart, type SoughtLine } from '../../../banking/server/existing-entries.ts';
import { toCents } from '../../../frame/common/money.ts';
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { Detection } from '../../common/bank-review.ts';
import { takeReviewTurn } from '../accepting/lines-in-hand.ts';

/** What is less likely is left alone. */
const leastConfidence = 0.6;

/** Compares the company's waiting lines with its books, or only these of them. */
export function runExistingTransactionDetection(companyId: number, lineIds?: readonly number[]): Promise<Detection> {
  return journalTransaction(async (client) => {
    await takeReviewTurn(client, companyId);
    await releaseLostMatches(client, companyId);
    const waiting = await readWaiting(client, companyId, lineIds);
    const lines = waiting.filter(isComparable);
    const matches = await findExistingMatches(client, companyId, lines);
    const found = lines.flatMap((line, index) => {
      const existing = matches[index];
      return existing && existing.confidence >= leastConfidence ? [{ ...line, existing }] : [];
    });
    await flagExisting(client, found);
    return { checked: waiting.length, matchesFound: found.length };
  });
}

/** The same after these entries were posted: only lines that could be one of them are looked at. */
export async function detectEntries(companyId: number, entryIds: readonly number[]): Promise<Detection> {
  if (entryIds.length === 0) return { checked: 0, matchesFound: 0 };
  const { rows } = await database.query<{ id: number }>(
    `SELECT DISTINCT line.id FROM transaction_entries journal JOIN pending_transactions line
       ON line.bank_account_id = journal.account_id AND source_amount = debit - credit AND status = 'pending'
         AND source_date BETWEEN transaction_date - $3::integer AND transaction_date + $3::integer
     WHERE journal.transaction_id = ANY ($2) AND journal.company_id = $1`,
    [companyId, entryIds, mostDaysApart],
  );
  if (rows.length === 0) return { checked: 0, matchesFound: 0 };
  return runExistingTransactionDetection(
    companyId,
    rows.map((line) => line.id),
  );
}

/** Lines whose entry was deleted or voided since are in review again. */
export async function releaseLostMatches(client: Transaction, companyId: number): Promise<void> {
  await client.query(
    `UPDATE pending_transactions line SET match_stage = 'needs_review', match_type = NULL, match_confidence = NULL,
       is_duplicate = FALSE, matched_existing_transaction = NULL, matched_transaction_id = NULL, updated_at = now()
     WHERE company_id = $1 AND status = 'pending' AND match_stage = 'matches_existing' AND NOT EXISTS (
       SELECT FROM transactions WHERE id = matched_transaction_id AND NOT is_voided
     )`,
    [companyId],
  );
}

interface WaitingLine extends SoughtLine {
  id: number;
  version: string;
  match_stage: MatchStage;
}

/** Lines that another source has brought before are left out: the first one is the books' only match. */
const isComparable = (
  line: Omit<WaitingLine, 'ledgerAccountId'> & { ledgerAccountId: number | null },
): line is WaitingLine => line.ledgerAccountId !== null && line.match_stage !== 'duplicate';

async function readWaiting(client: Runner, companyId: number, lineIds?: readonly number[]) {
  const { rows } = await client.query<
    Omit<WaitingLine, 'cents' | 'ledgerAccountId'> & { amount: string; ledgerAccountId: number | null }
  >(
    `SELECT id, xmin::text AS version, match_stage, bank_account_id AS "ledgerAccountId", source_date AS date,
       source_amount AS amount, source_description AS description, source_reference AS reference,
       assigned_account_id AS "assignedAccountId", rejected_transaction_ids AS "rejectedIds", file_batch_id AS "fileBatchId", source_type AS "sourceType"
     FROM pending_transactions
     WHERE company_id = $1 AND status = 'pending' AND match_stage <> 'matches_existing'
       AND ($2::integer[] IS NULL OR id = ANY ($2))
     ORDER BY source_date, id`,
    [companyId, lineIds ?? null],
  );
  return rows.map(({ amount, ...line }) => ({ ...line, cents: toCents(amount)! }));
}

export interface FoundLine {
  id: number;
  version: string;
  existing: ExistingEntry;
}

/** Sends lines to the stage in which people say whether they are these entries. Those deleted meanwhile are passed over. */
export async function flagExisting(client: Transaction, lines: readonly FoundLine[]): Promise<void> {
  if (lines.length === 0) return;
  // Entries are locked before lines, as by whoever deletes one.
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM transactions WHERE id = ANY ($1) ORDER BY id FOR KEY SHARE',
    [lines.map(({ existing }) => existing.transaction_id)],
  );
  const present = new Set(rows.map((entry) => entry.id));
  const found = lines.filter(({ existing }) => present.has(existing.transaction_id));
  await client.query(
    `UPDATE pending_transactions line SET match_stage = 'matches_existing', match_type = 'existing', is_duplicate = TRUE,
       match_confidence = confidence, matched_existing_transaction = existing, matched_transaction_id = entry_id,
       updated_at = now()
     FROM unnest($1::integer[], $2::text[], $3::integer[], $4::numeric[], $5::jsonb[])
       AS found (id, version, entry_id, confidence, existing)
     WHERE line.id = found.id AND line.xmin::text = version AND status = 'pending'`,
    [
      found.map((line) => line.id),
      found.map((line) => line.version),
      found.map(({ existing }) => existing.transaction_id),
      found.map(({ existing }) => existing.confidence),
      found.map(({ existing }) => JSON.stringify(existing)),
    ],
  );
}
