/*
 * Checks how rows of an exported journal are folded into transactions, and how ambiguous or
 * repeated account names are found. The tests call the functions directly with data written in
 * place and share nothing but the row helper. Amounts below 0 are debits throughout.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  checkForDuplicateIIFAccountNames,
  consolidateQBDoubleEntries,
  findHierarchyConflicts,
  parseIIFAccounts,
} from './journal-groups.ts';

/**
 * The number is the same for all rows, so that only type and date can part two entries.
 */
const row = (transactionType: string, amount: number, account: string, date = '2026-01-05') => ({
  ...{ date, transactionType, transactionNum: '7', amount, account },
  rawData: account,
});

// The three journal rows join into one, the first two checks make a pair, and the third check
// stays alone because the fourth has another date.
test('Rows of one entry become one transaction, pairs for all types but journal entries', () => {
  const read = consolidateQBDoubleEntries([
    row('General Journal', -50, 'Rent'),
    row('General Journal', -50, 'Fuel'),
    row('General Journal', 100, 'Checking'),
    row('Check', 80, 'Checking'),
    row('Check', -80, 'Food'),
    row('Check', -20, 'Tips'),
    row('Check', -20, 'Tips', '2026-01-06'),
  ]);
  assert.deepEqual(
    read.map((transaction) => [
      transaction.account,
      'split' in transaction ? transaction.split : null,
      transaction.amount,
    ]),
    [
      ['Multi-line Journal Entry', '3 accounts', 100],
      ['Checking', 'Food', 80],
      ['Tips', null, -20],
      ['Tips', null, -20],
    ],
  );
  const [journal] = read;
  const lines = 'journalEntries' in journal! ? journal.journalEntries! : [];
  assert.deepEqual(
    lines.map((line) => [line.account, line.debitAmount, line.creditAmount]),
    [
      ['Rent', 50, 0],
      ['Fuel', 50, 0],
      ['Checking', 0, 100],
    ],
  );
});

test('Names that several accounts end in are conflicts, full paths are not', () => {
  // Mixed line ends, a heading row, an account without a name and one without further columns, all
  // in one list.
  const list = '!ACCNT\tNAME\nACCNT\tOffice:Utilities\t1\t2\tEXP\r\nACCNT\tShop:Utilities\nACCNT\t\nACCNT\tRent\n';
  const accounts = parseIIFAccounts(list);
  assert.deepEqual(accounts[0], { name: 'Office:Utilities', refNum: '1', type: 'EXP' });
  const paths = accounts.map((account) => account.name);
  const conflict = [{ transactionAccountName: 'Utilities', possibleMatches: ['Office:Utilities', 'Shop:Utilities'] }];
  assert.deepEqual(findHierarchyConflicts(['Utilities', 'Rent'], paths), conflict);
  assert.deepEqual(findHierarchyConflicts(['Office:Utilities'], paths), []);
  // Without names every shared ending is reported. 'Rent' has one path and is left out.
  assert.deepEqual(findHierarchyConflicts(null, paths), conflict);
});

test('A list that has one path twice is refused, one that has a name under two parents is not', () => {
  // Paths are compared with their case, so 'expenses:rent' does not count towards the two.
  const names = ['Expenses:Rent', 'Expenses:Rent', 'expenses:rent', 'Office:Rent'];
  const check = checkForDuplicateIIFAccountNames(names.map((account_name) => ({ account_name })));
  assert.deepEqual(check.conflicts, [{ leafName: 'Rent', fullPaths: ['Expenses:Rent'], count: 2 }]);
  assert.deepEqual(check.allAccounts, ['Rent', 'rent']);
});
