// Rules that the system proposes, from what people keep doing with the same merchant.
import { database, transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { SuggestedRule } from '../../common/matching-rules.ts';
import { type Habit, readHabits } from './habits.ts';
import { matchLines } from './match-lines.ts';
import { readActiveRules } from './rules.ts';

/** A habit takes so many lines, and so large a share of the merchant's lines. */
const leastCount = 3;
/**
 * Together with the least count: 3 of 3 and 4 of 5 (0.8) are enough, 3 of 4 (0.75) are not.
 */
const leastShare = 0.8;

/**
 * Approved and dismissed suggestions stay in the table but are not listed.
 */
export async function listSuggestedRules(companyId: number): Promise<SuggestedRule[]> {
  const { rows } = await database.query<SuggestedRule>(
    `SELECT suggestion.*, account_name, vendor_name, customer_name
     FROM suggested_matching_rules suggestion
       LEFT JOIN accounts account ON account.id = suggested_account_id
       LEFT JOIN vendors vendor ON vendor.id = suggested_vendor_id
       LEFT JOIN customers customer ON customer.id = suggested_customer_id
     WHERE suggestion.company_id = $1 AND status = 'pending'
     ORDER BY confidence DESC, occurrence_count DESC, suggestion.id`,
    [companyId],
  );
  return rows;
}

/** Answers how many new ones there are. What a rule covers, or somebody has decided about, is not proposed again. */
export async function findNewRules(companyId: number): Promise<number> {
  const frequent = [...(await readHabits(database, companyId)).values()].filter(
    (habit) => habit.pattern && habit.count >= leastCount && habit.share >= leastShare,
  );
  // Tries each habit on two made-up lines, one of money in and one of money out, as a rule may
  // hold for one direction only. A match on either counts as covered. Without a bank account,
  // matchLines never skips a line for leading back to its own account.
  const lines = frequent.flatMap((habit) =>
    ['1.00', '-1.00'].map((source_amount) => {
      return { habit, source_description: habit.pattern, source_memo: null, source_amount, bank_account_id: null };
    }),
  );
  const covered = await matchLines(await readActiveRules(database, companyId), lines);
  // Works by identity: matchLines hands back the very objects it was given, so their habits are
  // the same ones as in `frequent`.
  const known = new Set(covered.map(({ line }) => line.habit));
  // Money in and money out of one merchant are separate habits but may share a pattern, of which
  // the table takes one per company. The larger goes first, so that of 9 payments and 3 refunds
  // the payments are proposed.
  const habits = frequent.filter((habit) => !known.has(habit)).sort((one, other) => other.count - one.count);
  // The arrays are read side by side and must all come from `habits` in the same order. A pattern
  // that is already there, whatever its status, is skipped and not counted in `rowCount`.
  const { rowCount } = await database.query(
    `INSERT INTO suggested_matching_rules (
       company_id, pattern_value, suggested_account_id, suggested_vendor_id, suggested_customer_id, confidence,
       occurrence_count
     )
     SELECT $1, pattern, account_id, vendor_id, customer_id, confidence, uses
     FROM unnest($2::text[], $3::integer[], $4::integer[], $5::integer[], $6::numeric[], $7::integer[])
       AS habit (pattern, account_id, vendor_id, customer_id, confidence, uses)
     ON CONFLICT (company_id, pattern_value) DO NOTHING`,
    [
      companyId,
      habits.map((habit) => habit.pattern),
      habits.map((habit) => habit.account_id),
      habits.map((habit) => habit.vendor_id),
      habits.map((habit) => habit.customer_id),
      habits.map(habitConfidence),
      habits.map((habit) => habit.count),
    ],
  );
  return rowCount;
}

/** Grows with the number of lines and their share: 3 of 3 are 0.75, 9 of 9 are 0.9. */
export const habitConfidence = ({ count, share }: Habit): number =>
  Math.round(share * (count / (count + 1)) * 100) / 100;

/** Makes the suggestion a rule. The suggestion is claimed first, so that a second click finds the rule of the first one. */
export function approveSuggestion(companyId: number, userId: number | null, id: number): Promise<number> {
  return transaction(async (client) => {
    // The lock makes a second approval wait until the first is committed; it then sees
    // `approved_rule_id` and returns below instead of adding another rule.
    const { rows } = await client.query(
      'SELECT * FROM suggested_matching_rules WHERE id = $1 AND company_id = $2 FOR UPDATE',
      [id, companyId],
    );
    const [suggestion] = rows;
    if (!suggestion) throw notFound('Suggestion not found');
    if (suggestion.approved_rule_id) return suggestion.approved_rule_id;
    const { pattern_value, suggested_account_id, suggested_vendor_id, suggested_customer_id } = suggestion;
    const parts = {
      account_id: suggested_account_id,
      vendor_id: suggested_vendor_id,
      customer_id: suggested_customer_id,
    };
    // Account and party go into the columns and into `actions`, as in readRule. The merchant's
    // text is the only condition, so the rule holds for both directions.
    const rule = await insertRow<{ id: number }>(client, 'transaction_matching_rules', companyId, {
      name: `Auto: ${pattern_value}`,
      conditions: { description_contains: pattern_value },
      actions: { ...parts, memo_template: null },
      ...parts,
      created_by: userId,
    });
    // In the same transaction as the insert, so there is never a rule without its link or the
    // reverse. The id alone is enough here, as the company was checked when the row was locked.
    await client.query(
      `UPDATE suggested_matching_rules SET status = 'approved', approved_rule_id = $2, updated_at = now() WHERE id = $1`,
      [id, rule.id],
    );
    return rule.id;
  });
}

/**
 * The row is kept, not deleted, because its pattern is what stops findNewRules from proposing it
 * again. A null id equals no row, so nothing changes and no error is raised.
 */
export async function dismissSuggestion(companyId: number, id: number | null): Promise<void> {
  await database.query(
    `UPDATE suggested_matching_rules SET status = 'dismissed', updated_at = now() WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
}
