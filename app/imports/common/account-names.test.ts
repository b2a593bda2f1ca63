/*
 * Runs small made-up lists through the parser and both checks, with the parsed names feeding the
 * search for ambiguous endings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkForDuplicateIIFAccountNames, findHierarchyConflicts, parseIIFAccounts } from './account-names.ts';

test('Names that several accounts end in are conflicts, full paths are not', () => {
  // The heading starts with an exclamation mark and one account has no name, so three entries
  // remain.
  const list = '!ACCNT\tNAME\nACCNT\tOffice:Utilities\t1\t2\tEXP\r\nACCNT\tShop:Utilities\nACCNT\t\nACCNT\tRent\n';
  const accounts = parseIIFAccounts(list);
  assert.deepEqual(accounts[0], { name: 'Office:Utilities', refNum: '1', type: 'EXP' });
  const paths = accounts.map((account) => account.name);
  const conflict = [{ transactionAccountName: 'Utilities', possibleMatches: ['Office:Utilities', 'Shop:Utilities'] }];
  assert.deepEqual(findHierarchyConflicts(['Utilities', 'Rent'], paths), conflict);
  assert.deepEqual(findHierarchyConflicts(['Office:Utilities'], paths), []);
  // Without names every shared ending is looked for; Rent ends only one path and stays out.
  assert.deepEqual(findHierarchyConflicts(null, paths), conflict);
});

test('A list that has one path twice is refused, one that has a name under two parents is not', () => {
  const names = ['Expenses:Rent', 'Expenses:Rent', 'expenses:rent', 'Office:Rent'];
  const check = checkForDuplicateIIFAccountNames(names.map((account_name) => ({ account_name })));
  // Paths are counted by exact case, so expenses:rent is not a third Expenses:Rent.
  assert.deepEqual(check.conflicts, [{ leafName: 'Rent', fullPaths: ['Expenses:Rent'], count: 2 }]);
  assert.deepEqual(check.allAccounts, ['Rent', 'rent']);
});
