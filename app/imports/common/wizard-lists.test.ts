// What the page of the migration works out by itself.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { splitIIFRows } from './iif-format.ts';
import { importTemplates } from './import-templates.ts';
import { readTableList } from './list-tables.ts';
import { describeIncluded, findUnmatchedItemIncomeAccounts } from './master-lists.ts';
import { readMemorizedListing } from './memorized-listing.ts';
import { parseCSVLine, readTrialBalance } from './page-files.ts';
import { writeSkippedTransactions } from './skipped-transactions.ts';
import { parseQBAccountString, readTransactionList } from './transaction-lists.ts';
import { readTransactions } from './transaction-rows.ts';

// Only the part after the last colon counts, so "Income:Sales" is matched by "Other:Sales", even
// though that account is excluded. Names that find no match are trimmed, and spellings that differ
// in case are both listed; an excluded item is not asked about.
test('income accounts of items are found by their last name, as the import finds them', () => {
  const items = ['Income:Sales', 'Consulting ', 'consulting', 'Rent'].map((income_account_name) => ({
    income_account_name,
  }));
  const accounts = [{ account_name: 'Other:Sales', excluded: true }, { name: 'Rent' }];
  assert.deepEqual(
    findUnmatchedItemIncomeAccounts([...items, { income_account_name: 'Left', excluded: true }], accounts),
    ['Consulting', 'consulting'],
  );
  // Excluded records don't count, so two accounts become "1 account", and empty lists are left out
  // of the sentence.
  const lists = { accounts, customers: [], vendors: [{}, {}], items: [], classes: [], employees: [{}] };
  assert.equal(describeIncluded(lists), '1 account, 2 vendors, 1 employee');
});

test('the template of a trial balance is read as it was written, below whatever stands above the accounts', () => {
  const { content } = importTemplates.trialBalance;
  // Split at its commas, the date line has 2026 in the place of a debit. The count of 8 shows that
  // neither it nor the TOTAL row is taken for an account.
  const lines = readTrialBalance(`Acme Corp\nDecember 31, 2026,,\n${content}\nTOTAL,120000.00,120000.00\n`);
  assert.equal(lines.length, 8);
  assert.deepEqual(lines[0], { accountName: 'Cash', debit: 50_000, credit: 0 });
  // No headings are needed, and amounts are in whole units rather than cents. A credit in
  // parentheses stays a credit below 0 and is not moved to the debits.
  assert.deepEqual(readTrialBalance('"Rent, office","1,250.00",\nLoan,,(3.50)'), [
    { accountName: 'Rent, office', debit: 1250, credit: 0 },
    { accountName: 'Loan', debit: 0, credit: -3.5 },
  ]);
  // Doubled quotes become one, blanks around a cell go, and a comma at the end still yields an
  // empty last cell.
  assert.deepEqual(parseCSVLine('"Miller ""Joe"", Inc", 5 ,'), ['Miller "Joe", Inc', '5', '']);
});

test('accounts of the template get the types that money and debts need here', () => {
  const rows = importTemplates.accounts.content.split('\n').map(parseCSVLine);
  const types = readTableList(rows, 'accounts')!.records.map((account) => account.account_type);
  // The types follow the order of the template's rows, so moving one of its first seven accounts
  // breaks this.
  assert.deepEqual(types.slice(0, 7), [
    ...['Bank', 'Accounts Receivable', 'Inventory', 'Fixed Asset', 'Accounts Payable', 'Credit Card', 'Equity'],
  ]);
});

test('a list by customer gives each row its customer, and the account on the other side', () => {
  // Since 13 can be no month, the days come first in this file. "Total Harbor Tile" closes a
  // customer, while "Total Care" closes nobody and is itself a customer.
  const rows = [
    ['', 'Type', 'Date', 'Num', 'Memo', 'Account', 'Split', 'Amount'],
    ['Harbor Tile', '', '', '', '', '', '', ''],
    ['', 'Invoice', '13/01/2027', '1001', 'Tiles', '1200 · Accounts Receivable', '4000 · Sales:Tiles', '1,250.00'],
    ['', 'Payment', '02/02/2027', '', '', 'Undeposited Funds', '-SPLIT-', '-250.00'],
    ['Total Harbor Tile', '', '', '', '', '', '', '1,000.00'],
    ['Total Care', '', '', '', '', '', '', ''],
    ['', 'Invoice', '14/01/2027', '1002', '', '', 'Sales', '5.00'],
    ['', 'Invoice', '99/01/2027', '1003', '', '', 'Sales', '6.00'],
    ['', 'Invoice', '15/01/2027', '1004', '', '', 'Sales', 'six'],
  ];
  const { transactions, unread } = readTransactionList(rows)!;
  const [invoice, payment, ...others] = transactions;
  // The split account wins over the row's own receivable account, and its leading number is kept
  // apart from its name.
  assert.deepEqual(invoice, {
    ...{ type: 'Invoice', date: '2027-01-13', num: '1001', name: 'Harbor Tile', item: '' },
    ...{ account: 'Sales:Tiles', accountNumber: '4000', amount: 1250, memo: 'Tiles' },
  });
  // "-SPLIT-" names no account, so the row's own account is used instead.
  assert.deepEqual([payment!.date, payment!.account, payment!.amount], ['2027-02-02', 'Undeposited Funds', -250]);
  assert.deepEqual(
    others.map(({ name, num }) => [name, num]),
    [['Total Care', '1002']],
  );
  // Rows that fail are reported under the customer of their section and keep the readable invoice
  // 1002 out of no list.
  assert.deepEqual(unread, [
    'The date "99/01/2027" of Total Care can\'t be read',
    'The amount "six" of Total Care can\'t be read',
  ]);
  // A table without the needed headings gives null here, where readTransactions would throw.
  assert.equal(readTransactionList([['Name', 'Email']]), null);
  assert.deepEqual(parseQBAccountString('  '), { number: null, name: '', full: '' });
});

test('of a file that holds lists and transactions only these become transactions', () => {
  const text =
    '!ACCNT\tNAME\tACCNTTYPE\nACCNT\tRent\tEXP\n!TRNS\tTRNSTYPE\tDATE\tACCNT\tAMOUNT\n!SPL\tTRNSTYPE\tDATE\tACCNT\tAMOUNT\n' +
    'TRNS\tCHECK\t1/5/2026\tBank\t-50.00\nSPL\tCHECK\t1/5/2026\tRent\t50.00\nENDTRNS\n';
  // The hints may be empty because a TRNS row within the first 200 sends the file to the IIF
  // reader, which doesn't take them.
  const { transactions, unread } = readTransactions(splitIIFRows(text), {
    receivable: [],
    payable: [],
    bank: [],
    growsWithCredits: [],
    costs: [],
  });
  // Amounts are compared in cents, so -50.00 is -5000.
  assert.deepEqual(
    transactions.map(({ date, lines }) => [date, ...lines.map(({ account, cents }) => [account, cents])]),
    [['2026-01-05', ['Bank', -5000], ['Rent', 5000]]],
  );
  // The ACCNT rows must not turn up as failed transactions either.
  assert.deepEqual(unread, []);
});

test('memorized transactions keep how often they come, where that is known here', () => {
  // "Monthly group" has a name and nothing else, which makes it a heading and no transaction.
  const text =
    'Transaction Name,Type,Source Account,Amount,Frequency,Auto,Next Date\nMonthly group,,,,,,\n' +
    '"Rent, office",Check,Checking,"1,250.00",Every two weeks,No,01/25/2027\nLease,Bill,Accounts Payable,450.00,Twice a month,No,\n';
  const [rent, lease, ...others] = readMemorizedListing(text);
  assert.deepEqual(rent, {
    ...{ name: 'Rent, office', type: 'Check', sourceAccount: 'Checking', amount: 1250 },
    ...{ frequency: 'bi-weekly', nextDate: '2027-01-25' },
  });
  // "Twice a month" has no counterpart here and falls back to "manual"; an empty next date becomes
  // null.
  assert.deepEqual([lease!.frequency, lease!.nextDate, others], ['manual', null, []]);
  assert.deepEqual(readMemorizedListing('Name;Email'), []);
});

test('skipped transactions are written with the rows of their file, which no spreadsheet runs', () => {
  // The account begins like a formula and holds quotes, so it needs both an apostrophe in front
  // and doubled quotes.
  const raw = {
    date: '01/05/2027',
    type: 'Invoice',
    num: '1001',
    name: 'Joe "J" Miller',
    account: '=HYPERLINK("x")',
    amount: -5,
    memo: '',
  };
  // Used once with two raw rows and once with none, in which case its own date, type, reference
  // and name fill the row.
  const common = { date: '2027-01-05', type: 'Check', reference: '7', name: 'Ann', reason: 'Out of balance' };
  const lines = writeSkippedTransactions([
    { ...common, rawRecords: [raw, { ...raw, account: 'Rent', amount: 0 }] },
    common,
  ]).split('\n');
  // The number and the reason stand only in the first row of a transaction. An amount of 0 is left
  // blank, -5 stays a plain number without an apostrophe, and the last empty string comes from the
  // closing line break.
  assert.deepEqual(lines.slice(1), [
    `1,01/05/2027,Invoice,1001,"Joe ""J"" Miller","Out of balance","'=HYPERLINK(""x"")","",-5,""`,
    ',01/05/2027,Invoice,1001,"Joe ""J"" Miller","","Rent","",,""',
    '2,2027-01-05,Check,7,"Ann","Out of balance","","",,""',
    '',
  ]);
});
