import { setImmediate } from 'node:timers/promises';
import { type MatchingRule, ruleTest, type TestedLine } from '../../common/matching-rules.ts';

export interface RuleMatch<Line> {
  line: Line;
  /** The first one decides; the others fill what it has left empty. */
  rules: MatchingRule[];
}

/** Other requests wait no longer than this, and one more test. */
const longestMs = 20;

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
      if (!holds(line)) continue;
      matching.push(rule);
      if (rule.stop_on_match) break;
    }
    if (matching.length > 0) matches.push({ line, rules: matching });
  }
  return matches;
}
