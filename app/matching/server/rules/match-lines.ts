import { setImmediate } from 'node:timers/promises';
import { type MatchingRule, ruleTest, type TestedLine } from '../../common/matching-rules.ts';

export interface RuleMatch<Line> {
  line: Line;
  /** The first one decides; the others fill what it has left empty. */
  rules: MatchingRule[];
}

/** Other requests wait no longer than this, and one more test. */
const longestMs = 20;

/** A rule for transfers to savings holds for the line of the savings account, too, which can't be posted to itself. */
const leadsBack = ({ account_id, actions }: MatchingRule, { bank_account_id }: TestedLine) =>
  bank_account_id !== null &&
  (account_id === bank_account_id ||
    actions.split_allocations?.some((split) => split.account_id === bank_account_id) === true);

/** The lines that rules match. Hundreds of rules on thousands of lines take a while: other requests are answered in between. */
export async function matchLines<Line extends TestedLine>(
  rules: readonly MatchingRule[],
  lines: readonly Line[],
): Promise<RuleMatch<Line>[]> {
  const tests = rules.map((rule) => ({ rule, holds: ruleTest(rule) }));
  const matches: RuleMatch<Line>[] = [];
  let startedAt = performance.now();
  for (const line of lines) {
    const matching: MatchingRule[] = [];
    for (const { rule, holds } of tests) {
      if (performance.now() - startedAt > longestMs) {
        await setImmediate();
        startedAt = performance.now();
      }
      if (!holds(line) || leadsBack(rule, line)) continue;
      matching.push(rule);
      if (rule.stop_on_match) break;
    }
    if (matching.length > 0) matches.push({ line, rules: matching });
  }
  return matches;
}
