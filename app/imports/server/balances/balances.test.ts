/*
 * Checks how opening balances get from the text of a report into the books. The first test goes
 * the whole way: it uploads a balance sheet to a running server, executes the import with the
 * records and parents that the parse answered, and reads the accounts back. The others call the
 * report readers and the date parser directly, on rows split at semicolons so that amounts can
 * hold commas.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { importer } from '../../../../tools/testing/other-product.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { readBalanceSheet, readTrialBalance } from '../../common/balance-rows.ts';
import { parseDateLocal } from './opening-balances.ts';

const owner = await (await startTestServer()).register();

test('a balance sheet brings its accounts below their parents, and what it earned goes to retained earnings', async () => {
  const books = await owner.createCompany();
  const { send, run } = importer(books);
  const sheet = `Harbor Tile,
"Balance Sheet as of December 31, 2025",
ASSETS,
Current Assets,
Checking/Savings,
Shore Bank,"1,500.00"
Total Checking/Savings,"1,500.00"
Total Current Assets,"1,500.00"
Fixed Assets,
Trucks,
Red Truck,900.00
Trucks - Other,100.00
Total Trucks,"1,000.00"
Total Fixed Assets,"1,000.00"
TOTAL ASSETS,"2,500.00"
LIABILITIES & EQUITY,
Liabilities,
Long Term Liabilities,
Truck Loan,700.00
Total Long Term Liabilities,700.00
Total Liabilities,700.00
Equity,
Capital Stock,"2,000.00"
Net Income,-200.00
Total Equity,"1,800.00"
TOTAL LIABILITIES & EQUITY,"2,500.00"`;
  const migrationDate = '2025-12-31';
  const { records, parentAccounts } = await send('parse-balance-sheet', 'sheet.csv', sheet, { migrationDate });
  const { details } = await run('execute-balance-sheet', { migrationDate, records, parentAccounts });
  // Six balances: Shore Bank 1,500, Red Truck 900, Trucks 100, Truck Loan 700, Capital Stock 2,000
  // and the loss of 200. Debits and credits both come to 2,700, so nothing is left over for
  // Opening Balance Equity.
  assert.deepEqual([details.balancesSet, details.failedMatches], [6, 0]);
  const accounts = (await books.get('/api/accounts')).body as any[];
  const find = (name: string) => accounts.find((account) => account.account_name === name);
  // "Trucks - Other" is what the parent holds itself, so Trucks shows 100 and not its total of
  // 1,000.
  assert.deepEqual(
    ['Red Truck', 'Trucks', 'Truck Loan', 'Shore Bank'].map((name) => [
      find(name).account_type,
      Number(find(name).balance),
    ]),
    [
      ['Fixed Asset', 900],
      ['Fixed Asset', 100],
      ['Long-Term Liability', 700],
      ['Bank', 1500],
    ],
  );
  assert.equal(find('Red Truck').parent_account_id, find('Trucks').id);
  assert.equal((await readBalances(books.companyId))['Retained Earnings'], -200);
});

test('trial balances differ in where they name accounts', () => {
  const told = (text: string) =>
    readTrialBalance(text.split('\n').map((row) => row.split(';'))).map((row) => [
      row.accountNumber,
      row.accountName,
      row.balance,
    ]);
  // Balances are debit less credit, so what Sales has in the credit column comes back negative.
  const expected = [
    [null, 'Bank', 1250.5],
    [null, 'Sales', -1250.5],
  ];
  // The headings are spread over two rows here, and the names stand in the second column under no
  // heading at all.
  assert.deepEqual(
    told(';;Dec 31, 25;\n;;Debit;Credit\n;Bank;1,250.50;\n;Sales;;1,250.50\nTOTAL;;1,250.50;1,250.50'),
    expected,
  );
  // A decimal comma is understood as well: 1.250,50 is 1250.5. An account with zeros on both sides
  // is kept.
  assert.deepEqual(told('Account No.;Account;Debit;Credit\n10;Bank;1.250,50;0\n;Rent;0;0'), [
    ['10', 'Bank', 1250.5],
    [null, 'Rent', 0],
  ]);
  // What a month has moved stands before what the accounts hold.
  const wholeYear =
    'Account;Debit;Credit;YTD Debit;YTD Credit\nBank;7;;1250.50;\nSales;;7;;1250.50\nTotal;7;7;1250.50;1250.50';
  assert.deepEqual(told(wholeYear), expected);
  // A number in brackets behind the name is taken off it and stays text, so 090 keeps its leading
  // zero.
  assert.deepEqual(told('Account;Debit;Credit\nBank (090);5;\nSales (200);;4\nRounding;;1'), [
    ['090', 'Bank', 5],
    ['200', 'Sales', -4],
    [null, 'Rounding', -1],
  ]);
  // A name that merely begins with Total is still an account. A dash is no amount, and a bracketed
  // 5 in the credit column is a credit of 5.
  assert.deepEqual(told('Account;Debit;Credit\nTotal Care;5;-\nSales;-;(5)\nTotal;5;(5)'), [
    [null, 'Total Care', 5],
    [null, 'Sales', -5],
  ]);
  // An amount that can't be read stops the whole report instead of counting as zero.
  assert.throws(() => told('Account;Debit;Credit\nBank;much;'), /The amount "much" of Bank can't be read/);
});

test('a balance sheet tells one day', () => {
  const read = (amounts: string) =>
    readBalanceSheet(
      `Assets\nBank\nFirst Bank;${amounts}\nTotal Bank;${amounts}\nTotal Assets;${amounts}\nNet Assets;${amounts}\nEquity\nCurrent Year Earnings;${amounts}`
        .split('\n')
        .map((row) => row.split(';')),
    ).records.map(({ accountName, accountType, balance }) => [accountName, accountType, balance]);
  // Totals and net assets bring no records. Earnings of 6,500 are a credit, hence the minus.
  assert.deepEqual(read('6,500.00'), [
    ['First Bank', 'Bank', 6500],
    ['Retained Earnings', 'Equity', -6500],
  ]);
  assert.throws(() => read('6,500.00;20.00'), /compares several days/);
});

test('days of files are days here', () => {
  const cases = {
    '2011-12-31': '2011-12-31',
    '12/31/11': '2011-12-31',
    ' 1/2/2026 ': '2026-01-02',
    'Jan 5, 2026': '2026-01-05',
  };
  // Months come first in the slashed form, spaces around a day don't matter, and the year 11 is
  // 2011.
  for (const [text, day] of Object.entries(cases)) assert.equal(localDateStr(parseDateLocal(text)!), day);
  assert.equal(parseDateLocal('soon'), null);
  assert.equal(parseDateLocal(''), null);
});
