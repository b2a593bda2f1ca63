// A run looks for each waiting line's place in the books, in this order: an entry that is there already, a rule, an open
// invoice, an open bill, what the company usually does with the merchant, and the other half of a transfer. Lines that
// somebody has assigned by hand are left alone; whatever changes meanwhile stays as it is.
import { matchNewLinesWith } from '../../../banking/server/staging/new-lines.ts';
import { type Author, currentActor } from '../../../frame/server/audit.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { MatchingStats, RematchAnswer } from '../../common/bank-review.ts';
import { applyRules } from '../rules/apply-rules.ts';
import { runExistingTransactionDetection } from './detection.ts';
import { guessLines } from './guesses.ts';

/**
 * Matches these lines, or all that wait. The answer counts every line given that has a match now; without ids, those that got
 * theirs in this run.
 */
export async function runMatchingPipeline(author: Author, lineIds?: readonly number[]): Promise<MatchingStats> {
  const { companyId } = author;
  const open = lineIds ?? (await readUnmatched(companyId));
  await runExistingTransactionDetection(companyId, lineIds);
  await applyRules(author, lineIds);
  await guessLines(companyId, lineIds);
  return countMatches(companyId, open);
}

async function readUnmatched(companyId: number): Promise<number[]> {
  const { rows } = await database.query<{ id: number }>(
    `SELECT id FROM pending_transactions WHERE company_id = $1 AND status = 'pending' AND matched_rule_id IS NULL
       AND match_stage <> 'matches_existing'`,
    [companyId],
  );
  return rows.map((line) => line.id);
}

async function countMatches(companyId: number, lineIds: readonly number[]): Promise<MatchingStats> {
  const { rows } = await database.query<MatchingStats>(
    `SELECT count(*) FILTER (WHERE match_stage IN ('matches_existing', 'duplicate'))::integer AS duplicates,
       count(*) FILTER (WHERE match_stage = 'rule_matched')::integer AS rule_matches,
       count(*) FILTER (WHERE is_linked AND link_type = 'invoice')::integer AS invoice_matches,
       count(*) FILTER (WHERE is_linked AND link_type = 'bill')::integer AS bill_matches,
       count(*) FILTER (
         WHERE match_stage = 'ai_suggested' OR match_stage = 'suggested' AND NOT is_linked
       )::integer AS suggestions
     FROM pending_transactions
       CROSS JOIN LATERAL (SELECT link_type IS NOT NULL AND match_stage IN ('auto_matched', 'suggested') AS is_linked) link
     WHERE company_id = $1 AND id = ANY ($2)`,
    [companyId, lineIds],
  );
  return rows[0]!;
}

/** Forgets what these lines were matched to and assigned, by hand too, and looks again. */
export async function rematchLines(author: Author, lineIds: readonly number[]): Promise<MatchingStats> {
  await journalTransaction((client) => clearMatches(client, author.companyId, lineIds));
  return runMatchingPipeline(author, lineIds);
}

async function clearMatches(client: Runner, companyId: number, lineIds: readonly number[]): Promise<void> {
  await client.query(
    `WITH cleared AS (
       UPDATE pending_transactions SET match_stage = CASE WHEN duplicate_of_line_id IS NULL THEN 'needs_review' ELSE 'duplicate' END,
         is_duplicate = duplicate_of_line_id IS NOT NULL, match_confidence = NULL, match_type = NULL, match_details = NULL,
         matched_rule_id = NULL, rule_match_confidence = NULL, matched_transaction_id = NULL,
         matched_existing_transaction = NULL, suggestions = NULL, assigned_account_id = NULL, assigned_vendor_id = NULL,
         assigned_customer_id = NULL, assigned_memo = NULL, assigned_split_allocations = NULL,
         is_assigned_by_hand = FALSE, linked_invoice_id = NULL, linked_bill_id = NULL, link_type = NULL, updated_at = now()
       WHERE company_id = $1 AND id = ANY ($2) AND status = 'pending' RETURNING id
     )
     DELETE FROM pending_transaction_allocations WHERE pending_transaction_id IN (SELECT id FROM cleared)`,
    [companyId, lineIds],
  );
}

export async function rematchLine(author: Author, lineId: number): Promise<RematchAnswer> {
  await rematchLines(author, [lineId]);
  const { rows } = await database.query<Pick<RematchAnswer, 'stage' | 'account_name' | 'confidence'>>(
    `SELECT match_stage AS stage, account_name, match_confidence AS confidence
     FROM pending_transactions line LEFT JOIN accounts account ON account.id = assigned_account_id
     WHERE line.id = $1 AND line.company_id = $2`,
    [lineId, author.companyId],
  );
  if (!rows[0]) throw notFound('Transaction not found');
  return { success: true, matched: rows[0].stage !== 'needs_review', ...rows[0] };
}

/** Lines of feeds and statements are matched as they come. */
export function matchFeeds(): void {
  matchNewLinesWith((companyId, userId, lineIds) => {
    const actor = currentActor() ?? { id: userId ?? 0, ip: '' };
    return runMatchingPipeline({ companyId, userId, actor }, lineIds);
  });
}
