// The lines that the review shows, and how many there are in each of its views.
import { type Runner, readSnapshot } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { BankLineInReview, BankLineList, ReviewCounts, ReviewView } from '../../common/bank-review.ts';

/** All that waits is shown at once; of what has left review, the latest. */
const mostSettledLines = 2000;

/**
 * The counting query answers no row for a stage without waiting lines, so each view starts from
 * zero here. The keys also decide which stage names listBankLines takes: a new view has to be
 * added here to be asked for.
 */
const noCounts: ReviewCounts = {
  all: 0,
  needs_review: 0,
  auto_matched: 0,
  rule_matched: 0,
  suggested: 0,
  duplicate: 0,
  ai_suggested: 0,
  matches_existing: 0,
  accepted: 0,
  ignored: 0,
};

/** Without a stage: everything that waits. With a limit: the latest lines, for a screen that shows them before the rest. */
export function listBankLines(companyId: number, stage: string | undefined, limit?: string): Promise<BankLineList> {
  const isView = (view: string): view is ReviewView => Object.hasOwn(noCounts, view) && view !== 'all';
  // No stage and 'all' both become null, which readLines takes as no narrowing by stage.
  const view = !stage || stage === 'all' ? null : stage;
  if (view !== null && !isView(view)) throw badRequest('There is no such stage');
  return readSnapshot(async (client) => ({
    transactions: await readLines(client, companyId, view, readId(limit)),
    counts: await countLines(client, companyId),
  }));
}

/** Asked of accepted lines alone: the plan for thousands that wait would cost more with it. */
const isLost = 'NOT EXISTS (SELECT FROM transactions WHERE id = imported_transaction_id AND NOT is_voided)';

/**
 * A view is either a status or a stage. 'accepted' reads the status 'imported' and 'ignored' the
 * status of that name; any other view reads 'pending' lines and narrows them by match_stage.
 */
async function readLines(
  client: Runner,
  companyId: number,
  view: ReviewView | null,
  limit: number | null,
): Promise<BankLineInReview[]> {
  const status = view === 'accepted' ? 'imported' : view === 'ignored' ? 'ignored' : 'pending';
  const isPending = status === 'pending';
  // Allocations are summed per line before they are joined, so a line with three documents stays
  // one row. $3 is null for settled lines, whose view is their status and not their match_stage.
  // LIMIT NULL means no limit: that is how all waiting lines come back when the caller sets none.
  const { rows } = await client.query<BankLineInReview>(
    `SELECT line.id, status, match_stage, match_type, match_confidence, source_type, source_date, source_description,
       cleaned_description, source_memo, source_amount, source_reference, source_bank_account_name, bank_account_id,
       bank_account_id AS resolved_bank_account_id, account_name AS bank_account_name, assigned_account_id,
       assigned_vendor_id, assigned_customer_id, assigned_memo, assigned_split_allocations, is_assigned_by_hand,
       matched_rule_id, rule.name AS matched_rule_name, matched_existing_transaction, duplicate_of_line_id,
       -- The documents may have been deleted since: then the line needs an account again.
       CASE WHEN linked.amount IS NOT NULL THEN link_type END AS link_type, linked.documents AS linked_documents,
       linked.amount AS linked_amount, imported_transaction_id, owns_entry, withdrawn_at,
       ${status === 'imported' ? isLost : 'FALSE'} AS has_lost_entry
     FROM pending_transactions line
       LEFT JOIN accounts account ON account.id = bank_account_id
       LEFT JOIN transaction_matching_rules rule ON rule.id = matched_rule_id
       LEFT JOIN (
         SELECT pending_transaction_id, sum(amount) AS amount,
           string_agg(COALESCE(invoice_number, bill_number), ', ' ORDER BY part.id) AS documents
         FROM pending_transaction_allocations part LEFT JOIN invoices invoice ON invoice.id = invoice_id
           LEFT JOIN bills bill ON bill.id = bill_id
         WHERE part.company_id = $1 GROUP BY pending_transaction_id
       ) linked ON linked.pending_transaction_id = line.id
     WHERE line.company_id = $1 AND status = $2 AND ($3::text IS NULL OR match_stage = $3)
     ORDER BY source_date DESC, line.id DESC LIMIT $4`,
    [companyId, status, isPending ? view : null, limit ?? (isPending ? null : mostSettledLines)],
  );
  return rows;
}

/**
 * The stages come from waiting lines alone. The two other selects answer a row each even when they
 * count nothing.
 */
async function countLines(client: Runner, companyId: number): Promise<ReviewCounts> {
  const { rows } = await client.query<{ view: ReviewView; count: number }>(
    `SELECT match_stage AS view, count(*)::integer AS count FROM pending_transactions
     WHERE company_id = $1 AND status = 'pending' GROUP BY match_stage
     UNION ALL
     SELECT 'accepted', count(*)::integer FROM pending_transactions WHERE company_id = $1 AND status = 'imported'
     UNION ALL
     SELECT 'ignored', count(*)::integer FROM pending_transactions WHERE company_id = $1 AND status = 'ignored'`,
    [companyId],
  );
  const counts = { ...noCounts, ...Object.fromEntries(rows.map(({ view, count }) => [view, count])) };
  // The total is that of waiting lines, so accepted and ignored are taken out before adding, as is
  // the zero that stands under all. With 3 lines in needs_review, 2 in suggested and 10 accepted,
  // all is 5.
  const { accepted, ignored, all: _, ...stages } = counts;
  return { ...counts, all: Object.values(stages).reduce((sum, count) => sum + count, 0) };
}
