// Rules for bank lines, and the one place where they are evaluated: a test in the page's dialog, a run and a feed's refresh
// all give the same answer.
import { RE2JS } from 're2js';
import type { SplitAllocation } from './bank-review.ts';

/** What a line must be like. All that is given must hold; texts and expressions ignore case. */
export interface RuleConditions {
  description_contains?: string;
  memo_contains?: string;
  /** Looked for in the description, in RE2's syntax: it takes linear time, whatever somebody writes. */
  description_matches?: string;
  /** Money out or in. */
  line_type?: 'withdrawal' | 'deposit';
  /** The ledger bank account whose lines alone are meant. */
  bank_account_filter_id?: number;
}

/** What the line gets. The columns of the same names rule over these. */
export interface RuleActions {
  account_id: number | null;
  customer_id: number | null;
  vendor_id: number | null;
  memo_template: string | null;
  split_allocations?: SplitAllocation[];
}

export interface MatchingRule {
  id: number;
  name: string;
  conditions: RuleConditions;
  actions: RuleActions;
  account_id: number | null;
  customer_id: number | null;
  vendor_id: number | null;
  memo_template: string | null;
  /** The line is accepted at once. */
  auto_confirm: boolean;
  /** Higher ones come first. */
  priority: number;
  is_active: boolean;
  /** A label. */
  rule_group: string | null;
  /** No later rule fills what this one has left empty. */
  stop_on_match: boolean;
  bank_account_filter_id: number | null;
  match_count: number;
  created_by: number | null;
  updated_at: string;
}

/** A row of `GET /api/matching-rules`. */
export interface ListedRule extends MatchingRule {
  account_name: string | null;
  account_number: string | null;
  customer_name: string | null;
  vendor_name: string | null;
  execution_stats: {
    total_executions: number;
    total_matched: number;
    last_execution: string | null;
    matches_last_30d: number;
  };
}

export interface RuleTest {
  rule_name: string;
  total_pending: number;
  matches_count: number;
  matches: { id: number; date: string; description: string; amount: string }[];
}

/** A row of `GET /api/suggested-rules`. */
export interface SuggestedRule {
  id: number;
  pattern_value: string;
  suggested_account_id: number | null;
  suggested_vendor_id: number | null;
  suggested_customer_id: number | null;
  account_name: string | null;
  vendor_name: string | null;
  customer_name: string | null;
  /** From 0 to 1. */
  confidence: string;
  occurrence_count: number;
}

export interface TestedLine {
  source_description: string;
  source_memo: string | null;
  source_amount: string;
  bank_account_id: number | null;
}

type TestedRule = Pick<MatchingRule, 'conditions' | 'bank_account_filter_id'>;

export const evaluateRule = (rule: TestedRule, line: TestedLine): boolean => ruleTest(rule)(line);

/** The rule's test, for whoever tries it on many lines. A rule without any condition is for no line. */
export function ruleTest({ conditions, bank_account_filter_id }: TestedRule): (line: TestedLine) => boolean {
  const { description_contains, memo_contains, description_matches, line_type } = conditions;
  const tests: ((line: TestedLine) => boolean)[] = [];
  // What costs least and fails most often comes first.
  if (bank_account_filter_id) tests.push((line) => line.bank_account_id === bank_account_filter_id);
  if (line_type) tests.push((line) => line.source_amount.startsWith('-') === (line_type === 'withdrawal'));
  if (description_contains) tests.push((line) => contains(line.source_description, description_contains));
  if (memo_contains) tests.push((line) => contains(line.source_memo ?? '', memo_contains));
  if (description_matches) {
    const expression = compileExpression(description_matches);
    tests.push((line) => 'test' in expression && expression.test(line.source_description));
  }
  return (line) => tests.length > 0 && tests.every((holds) => holds(line));
}

/** No bank writes that much. Linear time is long, too, where somebody stages a book. */
const mostTested = 500;

/** The expression ready for use, or what is wrong with it. */
export function compileExpression(pattern: string): { test(text: string): boolean } | { error: string } {
  if (pattern.length > mostTested) return { error: `it has more than ${mostTested} characters` };
  try {
    const expression = RE2JS.compile(pattern, RE2JS.CASE_INSENSITIVE);
    return { test: (text) => expression.test(text.slice(0, mostTested)) };
  } catch (error) {
    return { error: (error as Error).message.replace('error parsing regexp: ', '').replace('(?i)', '') };
  }
}

const contains = (text: string, part: string) => text.toLowerCase().includes(part.toLowerCase());
