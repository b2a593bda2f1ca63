/*
 * Pins down how bank texts are compared, shortened to labels, matched to vendors and searched for
 * check numbers. Most tests are tables of inputs with the exact result expected, so a change of a
 * weight, a threshold or the order of the prefixes shows up here. One test feeds in very long
 * texts to hold the expressions to linear time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  calculateStringSimilarity,
  checkNumberOf,
  cleanBankDescription,
  fuzzyVendorMatch,
} from './bank-descriptions.ts';

test('Similarity counts the words of the first text in the second one', () => {
  // The order of the texts matters: 'pay' is part of 'payroll' (0.7) and 'payroll' is found whole
  // (1), which makes 1.7 / 2 = 0.85. The other way round 'fees' finds nothing, and 1 / 2 remains.
  const cases: [string, string, number][] = [
    ['AMAZON MKTP', 'Amazon Marketplace', 0.5],
    ['Starbucks', 'STARBUCKS STORE 123', 1],
    ["Joe's Diner", 'JOES DINER', 1],
    ['pay payroll', 'payroll fees', 0.85],
    ['payroll fees', 'pay payroll', 0.5],
    ['ACME-CO', 'acme co', 0.35],
    ['***', 'ACME', 0],
  ];
  for (const [one, other, score] of cases)
    assert.equal(calculateStringSimilarity(one, other), score, `${one}, ${other}`);
});

test('Descriptions become labels', () => {
  // Prefixes are replaced one after another, so 'pos debit' has to go before 'amzn mktp us*'
  // stands at the start. 'POS DEBIT 1234' would be cleaned to nothing and therefore stays whole.
  const cases: [string, string][] = [
    ['POS DEBIT - 1234 STARBUCKS STORE 00123', 'STARBUCKS STORE'],
    ['ACH DEBIT 0001 ACME PAYROLL', 'ACH: ACME PAYROLL'],
    ['CHECK 1042 RENT', 'Check #1042 RENT'],
    ['CHECKCARD 0412 HARBOUR CAFE', 'HARBOUR CAFE'],
    ['pos debit amzn mktp us*2K4LM9', 'Amazon: 2K4LM9'],
    ['HARBOUR CAFE  ** A1B2C3', 'HARBOUR CAFE'],
    ['HARBOUR CAFE #12', 'HARBOUR CAFE'],
    ['UBEREATS', 'Uber: EATS'],
    ['POS DEBIT 1234', 'POS DEBIT 1234'],
  ];
  for (const [description, label] of cases) assert.equal(cleanBankDescription(description), label);
});

test('A vendor is found by name, by most of its words and by what banks call it', () => {
  // Three of four words are found in the second case: 0.75 * 0.9 = 0.675.
  const cases: [string, string, number][] = [
    ['POS DEBIT HARBOUR CAFE 12', 'Harbour Cafe', 1],
    ['HARBOUR COFFEE ROASTERS SEATTLE', 'Harbour Roasters Coffee Company', 0.675],
    ['WM SUPERCENTER 4411', 'Walmart', 0.85],
    ['SBUX 0012', 'Starbucks', 0.85],
    ['GRAVEL PIT', 'Harbour Cafe', 0],
    ['ANYTHING', '***', 0],
  ];
  for (const [description, name, score] of cases)
    assert.equal(fuzzyVendorMatch(description, name), score, `${description}, ${name}`);
});

test('Long texts of strangers are read in one go: looked at again from each place, they would take hours', () => {
  // The final '!' makes expressions anchored at the end fail after a long run, which is their
  // slowest case.
  for (const piece of [' ', '*', ' *', 'a', '1', '# '])
    assert.match(cleanBankDescription(`X${piece.repeat(1_000_000)}!`), /^X.*!$/);
});

test('Checks are known by their number, wherever the bank puts it', () => {
  // Leading zeros are dropped.
  assert.equal(checkNumberOf({ reference: '0001042', description: 'PAID' }), '1042');
  assert.equal(checkNumberOf({ description: 'Check #1042' }), '1042');
  assert.equal(checkNumberOf({ reference: 'TRX-1042', description: 'CHECKCARD 1042' }), null);
});
