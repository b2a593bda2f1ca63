// Applies the company's active rules to waiting lines, as a run and "Apply rules" do.
import { isDeepStrictEqual } from 'node:util';
import { type Author, actAs } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { Question, Refusal } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { SplitAllocation } from '../../common/bank-review.ts';
import type { MatchingRule, TestedLine } from '../../common/matching-rules.ts';
import { acceptEach } from '../accepting/accept-lines.ts';
import { matchLines, type RuleMatch } from './match-lines.ts';
import { readActiveRules } from './rules.ts';

export interface AppliedRules {
  /** The lines that a rule has matched. */
  matched: number[];
  /** Those of them that were accepted at once. */
  accepted: number[];
}

/**
 * Looks at these lines, or at all that wait, but for those that somebody has assigned. What a rule has matched before follows
 * when rules are changed.
 */
export async function applyRules(author: Author, lineIds?: readonly number[]): Promise<AppliedRules> {
  const { companyId } = author;
  const rules = await readActiveRules(database, companyId);
  if (rules.length === 0) return { matched: [], accepted: [] };
  const matches = await matchLines(rules, await readLines(companyId, lineIds));
  // A match that already stands on its line in the same form is not written again. It still counts
  // as matched, so a line that could not be accepted earlier is tried again.
  const [known, fresh] = [matches.filter(isStored), matches.filter((match) => !isStored(match))];
  const stored = await journalTransaction((client) => storeMatches(client, companyId, fresh));
  const matched = new Set([...known.map(({ line }) => line.id), ...stored]);
  // One rule with auto_confirm among those of a line is enough. Lines that changed after they were
  // read are missing from matched, and so are not accepted on outdated grounds.
  const certain = matches.filter(({ line, rules }) => matched.has(line.id) && rules.some((rule) => rule.auto_confirm));
  // Runs after the matches are stored, in a step of its own: a line that can't be accepted keeps
  // what the rule has assigned.
  const accepted = await acceptCertain(
    author,
    certain.map(({ line }) => line.id),
  );
  return { matched: [...matched], accepted };
}

interface WaitingLine extends TestedLine {
  id: number;
  /**
   * PostgreSQL's xmin, the transaction that wrote this version of the row. Any later update
   * changes it, by which storeMatches notices that a line is no longer as it was read.
   */
  version: string;
  matched_rule_id: number | null;
  assigned: Assigned;
}

/**
 * A line that has a rule is read again only while it is still in the stage 'rule_matched'. The
 * keys of the JSON object must stay those of Assigned, because isStored compares the two deeply.
 */
async function readLines(companyId: number, lineIds?: readonly number[]): Promise<WaitingLine[]> {
  const { rows } = await database.query<WaitingLine>(
    `SELECT id, xmin::text AS version, source_description, source_memo, source_amount, bank_account_id,
       matched_rule_id, json_build_object(
         'account_id', assigned_account_id, 'splits', assigned_split_allocations, 'vendor_id', assigned_vendor_id,
         'customer_id', assigned_customer_id, 'memo', assigned_memo
       ) AS assigned
     FROM pending_transactions
     WHERE company_id = $1 AND status = 'pending' AND NOT is_assigned_by_hand
       AND match_stage NOT IN ('matches_existing', 'duplicate') AND ($2::integer[] IS NULL OR id = ANY ($2))
       AND (matched_rule_id IS NULL OR match_stage = 'rule_matched')
     ORDER BY source_date, id`,
    [companyId, lineIds ?? null],
  );
  return rows;
}

/**
 * What is not assigned is null, never undefined: the strict comparison in isStored would tell the
 * two apart and have unchanged lines written again.
 */
interface Assigned {
  account_id: number | null;
  splits: SplitAllocation[] | null;
  vendor_id: number | null;
  customer_id: number | null;
  memo: string | null;
}

/** A line has a vendor or a customer, never both. */
function assignedBy(rules: readonly MatchingRule[]): Assigned {
  // Rules complete one another, the earlier one going first. If the first has only a memo and the
  // second an account, the line gets both. Account and splits come from the same rule, so one
  // rule's account is never mixed with another's splits.
  const paying = rules.find((rule) => rule.account_id || rule.actions.split_allocations);
  const named = rules.find((rule) => rule.vendor_id || rule.customer_id);
  // Where the naming rule has both a vendor and a customer, the vendor wins.
  return {
    account_id: paying?.account_id ?? null,
    splits: paying?.actions.split_allocations ?? null,
    vendor_id: named?.vendor_id ?? null,
    customer_id: named?.vendor_id ? null : (named?.customer_id ?? null),
    memo: rules.find((rule) => rule.memo_template)?.memo_template ?? null,
  };
}

/**
 * The line keeps the id of its first rule only, so the assigned values are compared too: a rule
 * that has been given another account keeps its id, but its lines must be stored anew.
 */
const isStored = ({ line, rules }: RuleMatch<WaitingLine>) =>
  line.matched_rule_id === rules[0]!.id && isDeepStrictEqual(line.assigned, assignedBy(rules));

/** Answers the lines that were still as they were read. What a run had found for them before gives way to the rule. */
async function storeMatches(
  client: Transaction,
  companyId: number,
  matches: readonly RuleMatch<WaitingLine>[],
): Promise<number[]> {
  if (matches.length === 0) return [];
  const assigned = matches.map(({ rules }) => assignedBy(rules));
  // The arrays run in parallel, and unnest makes one row of the values at the same position: each
  // must have an entry for every match, null included. The conditions on version and status pass
  // over lines that somebody has changed or settled since readLines, and RETURNING names those
  // that were really written.
  const { rows } = await client.query<{ id: number }>(
    `UPDATE pending_transactions line SET match_stage = 'rule_matched', match_type = 'rule', match_confidence = 1,
       rule_match_confidence = 1, matched_rule_id = rule_id, assigned_account_id = account_id,
       assigned_split_allocations = splits, assigned_vendor_id = vendor_id, assigned_customer_id = customer_id,
       assigned_memo = memo, linked_invoice_id = NULL, linked_bill_id = NULL, link_type = NULL, updated_at = now()
     FROM unnest(
       $2::integer[], $3::text[], $4::integer[], $5::integer[], $6::jsonb[], $7::integer[], $8::integer[], $9::text[]
     ) AS match (id, version, rule_id, account_id, splits, vendor_id, customer_id, memo)
     WHERE line.id = match.id AND line.company_id = $1 AND line.xmin::text = version AND status = 'pending'
     RETURNING line.id`,
    [
      companyId,
      matches.map(({ line }) => line.id),
      matches.map(({ line }) => line.version),
      matches.map(({ rules }) => rules[0]!.id),
      assigned.map((each) => each.account_id),
      assigned.map((each) => each.splits && JSON.stringify(each.splits)),
      assigned.map((each) => each.vendor_id),
      assigned.map((each) => each.customer_id),
      assigned.map((each) => each.memo),
    ],
  );
  // Lines that the UPDATE has passed over get no log entry and keep their allocations.
  const ids = new Set(rows.map((line) => line.id));
  // A rule counts each line once, however often it is changed.
  const uses = matches.flatMap(({ line, rules }) =>
    ids.has(line.id) && line.matched_rule_id !== rules[0]!.id
      ? rules.map((rule) => ({ lineId: line.id, ruleId: rule.id }))
      : [],
  );
  // The link columns were emptied above, and the allocations have to go in the same transaction.
  // Otherwise readUnlinkedDocuments would still hold back the invoices or bills of a line that no
  // longer pays them.
  await client.query('DELETE FROM pending_transaction_allocations WHERE pending_transaction_id = ANY ($1)', [[...ids]]);
  // The uses are grouped by rule before they are added: a rule with three new lines gains 3.
  // Joined row by row, UPDATE would change the rule only once and add 1.
  await client.query(
    `WITH used AS (
       INSERT INTO rule_execution_log (company_id, rule_id, pending_transaction_id, result)
       SELECT $1, rule_id, line_id, 'matched' FROM unnest($2::integer[], $3::integer[]) AS used (rule_id, line_id)
       RETURNING rule_id
     )
     UPDATE transaction_matching_rules rule SET match_count = match_count + uses
     FROM (SELECT rule_id, count(*)::integer AS uses FROM used GROUP BY rule_id) counted WHERE rule.id = rule_id`,
    [companyId, uses.map((use) => use.ruleId), uses.map((use) => use.lineId)],
  );
  return [...ids];
}

/** What can't be accepted waits for a person, and so does whatever would open a closed year again. */
async function acceptCertain(author: Author, lineIds: readonly number[]): Promise<number[]> {
  // The author's actor is kept, but without the agreements it may carry, so none of them holds for
  // lines that a rule accepts.
  const { accepted } = await actAs({ ...author.actor, agreed: [] }, () =>
    acceptEach(author, lineIds, { isOfRule: true }, (_, error) => {
      // Refusals and questions are expected outcomes here and stay out of the log; only other
      // errors are written to it.
      if (!(error instanceof Refusal || error instanceof Question))
        console.error('A bank line could not be accepted by its rule:', error);
    }),
  );
  return accepted.map((line) => line.id);
}
