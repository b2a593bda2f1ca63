/*
 * Checks the evaluation of rules and the texts derived from a bank's description, by tables of
 * cases that run without page or server. One sample line goes through evaluateRule with varying
 * conditions, and the same function then gets descriptions and expressions that are costly to
 * match. The last table compares merchantKey and ruleText side by side for the same description.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileExpression, evaluateRule, type RuleConditions } from './matching-rules.ts';
import { merchantKey, ruleText } from './merchants.ts';

const coffee = {
  source_description: 'POS DEBIT 1234 Harbour Cafe #17',
  source_memo: 'Card 99',
  source_amount: '-4.50',
  bank_account_id: 7,
};

test('a rule matches when all of its conditions hold', () => {
  // Each case holds conditions, account filter and expected answer. The last two belong together:
  // without conditions a rule matches nothing, but the account filter alone counts as one. '(cafe'
  // doesn't compile, which makes its condition false instead of throwing.
  const cases: [RuleConditions, number | null, boolean][] = [
    [{ description_contains: 'harbour cafe' }, null, true],
    [{ description_contains: 'harbour', memo_contains: 'CARD 98' }, null, false],
    [{ description_contains: 'harbour', line_type: 'withdrawal' }, 7, true],
    [{ description_contains: 'harbour', line_type: 'deposit' }, 7, false],
    [{ description_contains: 'harbour' }, 8, false],
    [{ description_matches: String.raw`cafe #\d+$` }, null, true],
    [{ description_matches: String.raw`cafe #\d+$`, description_contains: 'tea' }, null, false],
    [{ description_matches: '(cafe' }, null, false],
    [{}, null, false],
    [{}, 7, true],
  ];
  for (const [conditions, bank_account_filter_id, expected] of cases)
    assert.equal(evaluateRule({ conditions, bank_account_filter_id }, coffee), expected, JSON.stringify(conditions));
});

test('an expression that others would never finish is tried, and a wrong one says why', () => {
  // The first text has 201 characters and fails only at its '!', where a backtracking engine would
  // try endless ways to split the letters. In the second, CAFE comes after 800,000 characters, far
  // beyond the 500 that are tested.
  const cases = [
    [`${'ABCDEFGHIJ'.repeat(20)}!`, String.raw`^(\w+\s?)*$`],
    // More than a bank would write isn't looked at.
    [`${'AB 1'.repeat(200_000)}CAFE`, 'cafe'],
  ];
  for (const [source_description, description_matches] of cases) {
    const rule = { conditions: { description_matches }, bank_account_filter_id: null };
    assert.equal(evaluateRule(rule, { ...coffee, source_description: source_description! }), false);
  }
  assert.deepEqual(compileExpression('(cafe'), { error: 'missing closing ): `(cafe`' });
});

test('lines of a merchant share a key, whatever changes from one purchase to the next', () => {
  // Description, key, rule text. The tags part ACME from PAYROLL in the third description, so
  // 'ACME PAYROLL' doesn't occur in it as written, but 'PAYROLL' does.
  const cases: [string, string, string][] = [
    ['POS DEBIT 1234 HARBOUR CAFE #17 SEATTLE WA', 'HARBOUR CAFE', 'HARBOUR CAFE'],
    ['Harbour Cafe 0412', 'HARBOUR CAFE', 'HARBOUR CAFE'],
    ['ACH DEBIT 0001 ACME <b>PAYROLL</b>', 'ACME PAYROLL', 'PAYROLL'],
    ['CHECK 1042', '', ''],
  ];
  for (const [source_description, key, text] of cases)
    assert.deepEqual([merchantKey({ source_description }), ruleText(source_description)], [key, text]);
});
