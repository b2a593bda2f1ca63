// The company's matching rules as people keep them. The columns rule over `actions`, which repeats them.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { type Columns, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import type { SplitAllocation } from '../../common/bank-review.ts';
import {
  compileExpression,
  type ListedRule,
  type MatchingRule,
  type RuleActions,
  type RuleConditions,
  type RuleTest,
  type TestedLine,
} from '../../common/matching-rules.ts';
import { matchLines } from './match-lines.ts';

/**
 * The log is summed up per rule before it is joined, so that each rule stays one row. A rule
 * without log entries still appears, with zeros and a null `last_execution`. Equal priorities are
 * sorted by matches and name here, which need not be the order in which readActiveRules has them
 * tried.
 */
export async function listRules(companyId: number): Promise<ListedRule[]> {
  const { rows } = await database.query<ListedRule>(
    `SELECT rule.*, account_name, account_number, customer_name, vendor_name, json_build_object(
       'total_executions', COALESCE(log.total, 0), 'total_matched', COALESCE(log.matched, 0),
       'last_execution', log.latest, 'matches_last_30d', COALESCE(log.recent, 0)
     ) AS execution_stats
     FROM transaction_matching_rules rule
       LEFT JOIN accounts account ON account.id = rule.account_id
       LEFT JOIN customers customer ON customer.id = rule.customer_id
       LEFT JOIN vendors vendor ON vendor.id = rule.vendor_id
       LEFT JOIN (
         SELECT rule_id, count(*) AS total, count(*) FILTER (WHERE result = 'matched') AS matched,
           max(created_at) AS latest, count(*) FILTER (WHERE created_at >= now() - interval '30 days') AS recent
         FROM rule_execution_log WHERE company_id = $1 GROUP BY rule_id
       ) log ON log.rule_id = rule.id
     WHERE rule.company_id = $1 ORDER BY priority DESC, match_count DESC, name, rule.id`,
    [companyId],
  );
  return rows;
}

/** In the order in which they are tried. */
export async function readActiveRules(client: Runner, companyId: number): Promise<MatchingRule[]> {
  // The order matters: the first matching rule decides, later ones only fill gaps, and
  // `stop_on_match` ends the search. The id settles equal priorities, so that the same rules give
  // the same result on each run.
  const { rows } = await client.query<MatchingRule>(
    'SELECT * FROM transaction_matching_rules WHERE company_id = $1 AND is_active ORDER BY priority DESC, id',
    [companyId],
  );
  return rows;
}

/**
 * readRule leaves out a name or conditions that the body lacks, which for replaceRule means "keep
 * the old ones". A new rule has no old ones, so both are demanded here, before the insert.
 */
export function createRule(companyId: number, userId: number | null, body: unknown): Promise<MatchingRule> {
  return transaction(async (client) => {
    const columns = await readRule(client, companyId, body);
    if (!columns.name) throw badRequest('Please give the rule a name');
    if (!columns.conditions) throw badRequest('Please say which lines the rule is for');
    return insertRow<MatchingRule>(client, 'transaction_matching_rules', companyId, { ...columns, created_by: userId });
  });
}

/**
 * Rewrites the rule: the party, memo and filter that the body doesn't name are gone, everything else stays. Account and group
 * go when the form sends them empty.
 */
export async function replaceRule(companyId: number, id: number, body: unknown): Promise<MatchingRule> {
  const rule = await transaction(async (client) => {
    await requireRule(client, companyId, id);
    return updateRow<MatchingRule>(client, 'transaction_matching_rules', companyId, id, {
      ...(await readRule(client, companyId, body)),
      updated_at: new Date(),
    });
  });
  return rule!;
}

/**
 * Changes single fields and leaves the rest of the rule alone. A field counts as given unless it
 * is undefined, so `is_active: false` is a change, and so is `account_id: null`.
 */
export async function changeRule(companyId: number, id: number, body: unknown): Promise<MatchingRule> {
  const fields = fieldsOf(body);
  const given = ['is_active', 'priority', 'name', 'conditions', 'account_id', 'auto_confirm'].filter(
    (name) => fields[name] !== undefined,
  );
  if (given.length === 0) throw badRequest('No fields to update');
  const rule = await transaction(async (client) => {
    const stored = await requireRule(client, companyId, id);
    // readKept would take the group and the stop flag as well. They are blanked because they are
    // not among the fields listed above, and a body that brings them along must not change them.
    const columns: Columns = readKept({ ...fields, rule_group: undefined, stop_on_match: undefined });
    // Conditions are replaced as a whole, and they repeat the bank account filter. The stored
    // filter is put back in, or the new conditions would lose it while its column still had it.
    if (fields.conditions !== undefined)
      columns.conditions = readConditions(fields.conditions, stored.bank_account_filter_id);
    // An empty string or null takes the account away; a missing field leaves the column out of the
    // update. `actions` is not rewritten here.
    if (fields.account_id !== undefined) columns.account_id = readReference(fields.account_id || null);
    await requireOwn(client, companyId, { accounts: [columns.account_id] });
    return updateRow<MatchingRule>(client, 'transaction_matching_rules', companyId, id, {
      ...columns,
      updated_at: new Date(),
    });
  });
  return rule!;
}

/** Lines that it has matched keep what they were assigned. */
export async function deleteRule(companyId: number, id: number): Promise<void> {
  const { rowCount } = await database.query(
    'DELETE FROM transaction_matching_rules WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  // No row means that the id is unknown or belongs to another company; the answer doesn't tell
  // which.
  if (rowCount === 0) throw notFound('Rule not found');
}

/**
 * Also the ceiling of `total_pending`: with 250 lines waiting, it says 100.
 */
const testedLines = 100;

/** Which of the latest waiting lines the rule would match. Nothing changes. */
export async function testRule(companyId: number, id: number): Promise<RuleTest> {
  const rule = await requireRule(database, companyId, id);
  const { rows } = await database.query<TestedLine & { id: number; source_date: string }>(
    `SELECT id, source_date, source_description, source_memo, source_amount, bank_account_id FROM pending_transactions
     WHERE company_id = $1 AND status = 'pending' ORDER BY source_date DESC, id DESC LIMIT $2`,
    [companyId, testedLines],
  );
  // The rule runs alone and through the same matchLines as elsewhere, so lines of the account that
  // it posts to are left out here, too. Rules that come before it and would stop the search play
  // no part, nor does `is_active`: a rule that is switched off can be tested.
  const matches = (await matchLines([rule], rows)).map(({ line }) => line);
  return {
    rule_name: rule.name,
    total_pending: rows.length,
    matches_count: matches.length,
    matches: matches.map((line) => ({
      id: line.id,
      date: line.source_date,
      description: line.source_description,
      amount: line.source_amount,
    })),
  };
}

/**
 * Takes a transaction or the plain database. The company is part of the condition, so another
 * company's rule is "not found" as well.
 */
async function requireRule(client: Runner, companyId: number, id: number): Promise<MatchingRule> {
  const { rows } = await client.query<MatchingRule>(
    'SELECT * FROM transaction_matching_rules WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Rule not found');
  return rows[0];
}

/** The columns that the body of the rule's form stands for. */
async function readRule(client: Transaction, companyId: number, body: unknown): Promise<Columns> {
  const fields = fieldsOf(body);
  const splits = readSplits(fields.split_allocations);
  const filterId = readReference(fields.bank_account_filter_id || null);
  // A rule with a split but no account of its own gets the account of the first row: splits on 12
  // and 15 give `account_id` 12. The `|| null` turns the empty string of a blank form field into
  // null before it is read as an id.
  const actions: RuleActions = {
    account_id: readReference(fields.account_id || null) ?? splits[0]?.account_id ?? null,
    customer_id: readReference(fields.customer_id || null),
    vendor_id: readReference(fields.vendor_id || null),
    memo_template: readText(fields.memo_template),
    ...(splits.length > 0 && { split_allocations: splits }),
  };
  // The ids come from the body, so all of them, the filter and each split account included, are
  // checked against the company before anything is stored.
  await requireOwn(client, companyId, {
    accounts: [actions.account_id, filterId, ...splits.map((split) => split.account_id)],
    customers: [actions.customer_id],
    vendors: [actions.vendor_id],
  });
  // matchLines skips lines whose bank account is among the splits. A rule bound to that same
  // account would have no lines left to match.
  if (filterId && splits.some((split) => split.account_id === filterId))
    throw badRequest('A split cannot go to the bank account itself');
  // Splits are kept in `actions` alone and must not reach the row as a column. What remains in
  // `replaced` is written even when null, which is how replaceRule clears party and memo.
  const { split_allocations: _, account_id, ...replaced } = actions;
  // A key that is absent leaves its column as it is, while null empties it. So `account_id` 12 is
  // stored, an empty string stores null, and a missing one changes nothing unless a split supplies
  // the account.
  return {
    ...readKept(fields),
    ...replaced,
    ...((account_id || fields.account_id === '') && { account_id }),
    ...(!isEmptyField(fields.conditions) && { conditions: readConditions(fields.conditions, filterId) }),
    bank_account_filter_id: filterId,
    actions,
  };
}

/** Columns that keep their value where the body has none. */
function readKept(fields: Record<string, unknown>): Columns {
  const columns: Columns = {};
  const name = readText(fields.name);
  if (name) columns.name = name;
  if (!isEmptyField(fields.priority)) columns.priority = readPriority(fields.priority);
  // The empty string is let through here, unlike for name and priority, because it is how the form
  // takes a rule out of its group.
  if (fields.rule_group === '' || !isEmptyField(fields.rule_group)) columns.rule_group = readText(fields.rule_group);
  // Only real booleans count; the text "false" or a 0 is passed over without an error.
  for (const flag of ['auto_confirm', 'is_active', 'stop_on_match'])
    if (typeof fields[flag] === 'boolean') columns[flag] = fields[flag];
  return columns;
}

/**
 * Accepts numbers as text, so "10" becomes 10, and negative ones. 1.5, 1000001 and "high", which
 * becomes NaN, are refused. Callers must sort out empty values first, since `Number('')` is 0.
 */
function readPriority(value: unknown): number {
  const priority = Number(value);
  if (!Number.isInteger(priority) || Math.abs(priority) > 1_000_000) throw badRequest('The priority is a whole number');
  return priority;
}

/**
 * Builds a new object from the known names, so anything else in the body is dropped. The filter
 * comes from the parameter, never from the body's conditions.
 */
function readConditions(value: unknown, filterId: number | null): RuleConditions {
  const fields = fieldsOf(value);
  const conditions: RuleConditions = {};
  for (const name of ['description_contains', 'memo_contains', 'description_matches'] as const) {
    const text = readText(fields[name]);
    if (text) conditions[name] = text;
  }
  // Compiled only to refuse a broken expression while somebody can still correct it; what is
  // stored is the text.
  const expression = conditions.description_matches && compileExpression(conditions.description_matches);
  if (expression && 'error' in expression) throw badRequest(`Invalid regex: ${expression.error}`);
  if (fields.line_type === 'withdrawal' || fields.line_type === 'deposit') conditions.line_type = fields.line_type;
  if (filterId) conditions.bank_account_filter_id = filterId;
  return conditions;
}

/** Fewer than two are no split. */
function readSplits(value: unknown): SplitAllocation[] {
  if (!Array.isArray(value) || value.length < 2) return [];
  const splits = value.map(fieldsOf).map(({ account_id, percentage, memo }) => {
    const [id, share] = [readId(account_id), Number(percentage)];
    // Written as a negation so that NaN fails, too: every comparison with it is false.
    if (id === null || !(share > 0 && share <= 100))
      throw badRequest('Each row of a split needs an account and a percentage');
    return { account_id: id, percentage: share, memo: readText(memo) ?? '' };
  });
  // In hundredths: summed in binary, three times 33.33 is not quite 99.99.
  const total = splits.reduce((sum, split) => sum + Math.round(split.percentage * 100), 0);
  // One hundredth may be missing or over: three times 33.33 makes 9999 and passes, three times
  // 33.3 makes 9990 and is refused.
  if (Math.abs(total - 10_000) > 1) throw badRequest('The percentages of a split must come to 100');
  return splits;
}
