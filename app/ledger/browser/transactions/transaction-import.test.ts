import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot } = await openBrowser();

const dialog = page.locator('#importTransactionsModal');
const line = (text: string) => dialog.locator('tbody tr', { hasText: text }).innerText();
const choose = async (name: string, content: string | Buffer) => {
  await dialog.waitFor();
  const file = { name, mimeType: 'text/csv', buffer: Buffer.from(content as string) };
  await dialog.getByLabel('CSV file').setInputFiles(file);
};

test('the good lines of a file are posted once, the others are named with what is wrong', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  await query("UPDATE accounts SET account_name = 'Cash on Hand' WHERE id = $1", [accounts.Savings]);
  for (const [parent, accountName] of [
    [accounts.Rent, 'Fuel'],
    [accounts.Travel, 'Fuel'],
  ])
    await books.post('/api/accounts', { accountName, accountType: 'Expense', parentAccountId: parent });
  await books.put('/api/settings/lock-date', { lock_date: '2025-12-31' });
  await signIn(books, '/?view=transactions');
  await page.getByRole('button', { name: 'Import CSV' }).click();
  await choose(
    'march.csv',
    [
      'Date;Description;Account;Debit;Credit;Name;Reference',
      '31/03/2026;"Flight; Zürich";travel;1,250.50;;Acme;R-1',
      '1/4/2026;Refund;Rent;(20.00);',
      '2/4/2026;Deposit;cash on hand;;30;;',
      '',
      '3/4/2026;Petrol;Fuel;5;0',
      '3/4/2026;Petrol;Travel:Fuel;5;0',
      '4/4/2026;Nothing;Rent;0;',
      '4/4/2026;Both;Rent;1;2',
      '4/4/2026;Typo;Rent;12..5;',
      '4/4/2026;Unknown;Rents;1;',
      '30/2/2026;No day;Rent;1;',
      '4/4/2026;Too short',
      '5/6/2025;Last year;Rent;7;',
    ].join('\n'),
  );
  await dialog.getByText('Ready: 5').waitFor();
  await dialog.getByText('Not imported: 7').waitFor();
  await screenshot('import-preview');
  assert.equal(await line('Flight'), '2\t03/31/2026\tFlight; Zürich\tTravel\tCash on Hand\t$1,250.50');
  assert.equal(await line('Deposit'), '4\t04/02/2026\tDeposit\tChecking\tCash on Hand\t$30.00');
  const problems: [line: string, problem: string][] = [
    ['6', 'Several accounts are named "Fuel": write Rent:Fuel or Travel:Fuel'],
    ['8', 'The line has no amount'],
    ['9', 'A line carries either a debit or a credit, not both'],
    ['10', `"12..5" can't be read as an amount`],
    ['11', 'There is no account "Rents"'],
    ['12', '"30/2/2026" is no date of the form DD/MM/YYYY'],
    ['13', 'A date, a description and an account are needed'],
  ];
  for (const [number, problem] of problems) assert.equal(await line(problem), `${number}\t${problem}`);

  await dialog.getByRole('button', { name: 'Import' }).click();
  await dialog.getByText('Imported: 4').waitFor();
  await line('Cannot create transactions on or before the lock date (2025-12-31)');
  const balances = { Checking: 30, 'Cash on Hand': -1265.5, Rent: -20, Travel: 1250.5, Fuel: 5 };
  assert.deepEqual(await readBalances(books.companyId), balances);
  await screenshot('import-report');

  // Once the books are open, the same lines are tried again and no others.
  await books.put('/api/settings/lock-date', { lock_date: null });
  await dialog.getByRole('button', { name: 'Import' }).click();
  await dialog.getByText('Imported: 5').waitFor();
  assert.deepEqual(await readBalances(books.companyId), { ...balances, 'Cash on Hand': -1272.5, Rent: -13 });
  await dialog.getByLabel('The first line holds headings').uncheck();
  assert.equal(await dialog.getByText('Ready').count(), 0, 'What was imported stays out');
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await page.getByText('1–5 of 5').waitFor();
});

test('a file from Europe is read as it is meant there', async () => {
  const books = await owner.createCompany();
  await openBooks(books.companyId);
  await signIn(books, '/?view=transactions');
  await page.getByRole('button', { name: 'Import CSV' }).click();
  const text = 'Datum;Text;Konto;Soll;Haben\n05.01.2027;Fähre;Travel;1.850;\n06.01.2027;Miete;Rent;"2.100,50 €";\n';
  await choose('januar.csv', text);
  await dialog.getByText('Ready: 2').waitFor();
  assert.equal(await dialog.getByLabel('Amounts are written as').inputValue(), ',');
  assert.equal(await line('Fähre'), '2\t01/05/2027\tFähre\tTravel\tChecking\t$1,850.00');
  assert.match(await line('Miete'), /\t\$2,100\.50$/);
  await screenshot('import-europe');
  await dialog.getByLabel('Amounts are written as').selectOption('1,234.56');
  await dialog.getByText(`"2.100,50 €" can't be read as an amount`).waitFor();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
});

test('lines whose answers were lost are sent again and posted once', async () => {
  const books = await owner.createCompany();
  await openBooks(books.companyId);
  await signIn(books, '/?view=transactions');
  await page.getByRole('button', { name: 'Import CSV' }).click();
  const lines = Array.from({ length: 9 }, (_, index) => `2026-03-0${index + 1},Büro ${index + 1},Travel,10,`);
  // The letters of an older spreadsheet.
  await choose('trips.csv', Buffer.from(['Date,Description,Account,Debit,Credit', ...lines].join('\n'), 'latin1'));
  await dialog.getByText('Ready: 9').waitFor();
  assert.match(await line('Büro 1'), /Travel\tChecking/);

  // The transactions arrive, their answers don't.
  await page.route('/api/transactions', async (route) => {
    await route.fetch();
    await route.abort();
  });
  await dialog.getByRole('button', { name: 'Import' }).click();
  await dialog.getByText('No answer came. Saving again is safe.').waitFor();
  await dialog.getByText('Ready: 9').waitFor();
  await page.unroute('/api/transactions');
  await dialog.getByRole('button', { name: 'Import' }).click();
  await page.getByText('Imported 9 transactions').waitFor();
  assert.deepEqual(await readBalances(books.companyId), { Checking: -90, Travel: 90 });
});
