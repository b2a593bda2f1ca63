// The first year of a small firm, as its bookkeeper lives it. The figures that everything ends with were worked out by
// hand from the entries below.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookkeeperAt, type JournalLine, type RegisterEntry } from '../../../tools/testing/bookkeeper.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();
const ada = bookkeeperAt(page);

const chart: [name: string, type: string, number: string, parent?: string][] = [
  ['Checking', 'Bank', '1000'],
  ['Savings', 'Bank', '1010'],
  ['Petty Cash', 'Bank', '1020'],
  ['Equipment', 'Fixed Asset', '1500'],
  ['Accumulated Depreciation', 'Fixed Asset', '1590'],
  ['Bank Loan', 'Long-Term Liability', '2700'],
  ["Owner's Equity", 'Equity', '3000'],
  ['Retained Earnings', 'Equity', '3900'],
  ['Bicycle Sales', 'Income', '4000'],
  ['Repairs', 'Income', '4010'],
  ['Parts', 'Cost of Goods Sold', '5000'],
  ['Rent', 'Expense', '6100'],
  ['Utilities', 'Expense', '6150'],
  ['Van Costs', 'Expense', '6500'],
  ['Fuel', 'Expense', '6510', 'Van'],
  ['Bank Charges', 'Expense', '6850'],
  ['Depreciation', 'Expense', '6900'],
  ['Loan Interest', 'Expense', '7000'],
];

const openingBalances: JournalLine[] = [
  ['checking', '12000'],
  ['petty', '300'],
  ['equip', '22500'],
  ['bank loan', '', '10000'],
  ['owner'],
];

const checkingEntries: RegisterEntry[] = [
  ['01052024', 'Rent', '800', '', 'rent'],
  ['01122024', 'Service', '', '640', 'repairs'],
  ['01312024', 'Power', '95.50', '', 'util'],
  ['02052024', 'Rent', '800', '', 'rent'],
  ['02142024', 'Two bikes', '', '2*1175', 'bicy'],
  ['03052024', 'Rent', '800', '', 'rent'],
  ['03202024', 'Tyres', '515.25', '', 'parts'],
  ['04022024', 'Service', '', '1,210.00', 'repairs'],
  ['05172024', 'Card reader', '12.50', '', 'bank ch'],
  ['06302024', 'Summer sale', '', '4800', 'bicy'],
  ['07312024', 'Service', '420', '', 'van'],
  ['09102024', 'Diesel', '68.40', '', 'fuel'],
  ['10012024', 'Brake pads', '1034.75', '', 'parts'],
  ['12202024', 'Winter sale', '', '3100', 'bicy'],
];

const pettyCashEntries: RegisterEntry[] = [
  ['03022024', 'Puncture', '', '45', 'repairs'],
  ['03022024', 'Diesel', '30', '', 'fuel'],
  ['04132024', 'Wheel', '', '120', 'repairs'],
  ['05042024', 'Bell', '', '75.50', 'bicy'],
  ['07192024', 'Screws', '18.90', '', 'parts'],
  ['08082024', 'Puncture', '', '60', 'repairs'],
];

const transfers: [date: string, amount: string, from: string, to: string, memo: string][] = [
  ['01202024', '1000', 'check', 'sav', 'Reserve'],
  ['03312024', '150', 'petty', 'check', 'Takings'],
  ['06152024', '2000', 'check', 'sav', 'Reserve'],
  ['08312024', '100', 'petty', 'check', 'Summer'],
  ['10312024', '500', 'sav', 'check', 'For parts'],
  ['12302024', '50', 'check', 'petty', 'Change'],
];

const quickEntries: [template: string, date: string, amount: string, debited: string, credited: string][] = [
  ['Cash sale', '02102024', '49', 'petty', 'bicy'],
  ['Cash sale', '05252024', '180', 'petty', 'bicy'],
  ['Cash sale', '11232024', '210', 'petty', 'bicy'],
  ['Expense', '04302024', '88', 'util', 'check'],
  ['Expense', '08312024', '260', 'van', 'check'],
  ['Expense', '12052024', '12.50', 'bank ch', 'check'],
];

const loanPayment: JournalLine[] = [['bank loan', '500'], ['loan int', '75'], ['check']];
const journalEntries: [date: string, description: string, ...lines: JournalLine[]][] = [
  ['03312024', 'Loan Q1', ...loanPayment],
  ['06302024', 'Loan Q2', ...loanPayment],
  ['09302024', 'Loan Q3', ...loanPayment],
  ['12312024', 'Loan Q4', ...loanPayment],
  ['04012024', 'Drawings', ['owner', '600'], ['check']],
  ['10012024', 'Drawings', ['owner', '600'], ['check']],
  ['12312024', 'Wear', ['depr', '4100'], ['accum']],
  ['12312024', 'Parking', ['van', '21.30'], ['owner']],
];

const pettyCashSlips = `Date,Description,Account,Debit,Credit
2024-11-04,Glue and patches,Parts,12.40,
2024-11-11,Parking,Van Costs,8.60,
2024-11-18,Bell fitted at the counter,Repairs,,15.00
`;

const balanceSheet = {
  // 12,000.00 to begin with, 12,100.00 of takings, 260.00 from petty cash and 500.00 from the savings; less payments of
  // 4,510.40 and 360.50, 3,050.00 moved elsewhere, 2,295.00 for the loan and drawings of 1,200.00.
  Checking: '13,444.10',
  Savings: '2,500.00',
  // 300.00 and 50.00 of change, 529.50 of sales and 15.00 on a slip; less 48.90 and 21.00 spent, and 260.00 banked.
  'Petty Cash': '564.60',
  Equipment: '22,500.00',
  'Accumulated Depreciation': '−4,100.00',
  'Bank Loan': '8,000.00',
  // 24,800.00 and the parking of 21.30, less the drawings.
  "Owner's Equity": '23,621.30',
};
const incomeStatement = {
  'Bicycle Sales': '10,554.50',
  Repairs: '2,090.00',
  Parts: '1,581.30',
  Rent: '2,400.00',
  Utilities: '147.50',
  // With the fuel.
  'Van Costs': '808.30',
  Fuel: '98.40',
  'Bank Charges': '25.00',
  Depreciation: '4,100.00',
  'Loan Interest': '295.00',
};
const netIncome = '3,287.40';

const press = (name: string) => page.getByRole('button', { name, exact: true }).press('Enter');
const answer = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true }).press('Enter');
const registerLine = page.locator('.register-line');
const transaction = (text: string | RegExp) => page.locator('#transactionsTableBody > tr', { hasText: text });

/** The accounts with a balance, as the chart shows them; null as long as others than the wanted ones do. */
function readChart(wanted?: string[]): string[] | null {
  const rows = [...document.querySelectorAll<HTMLElement>('tr[data-account-name]')];
  const balances = rows
    .map((row) => `${row.dataset.accountName} ${row.querySelector('.amount')!.textContent.trim()}`)
    .filter((balance) => !balance.endsWith(' 0.00'))
    .sort();
  return wanted === undefined || wanted.join() === balances.join() ? balances : null;
}

async function checkBalances(expected: Record<string, string>): Promise<void> {
  await ada.open('Chart of Accounts');
  await page.getByRole('searchbox', { name: 'Search accounts' }).fill('');
  const wanted = Object.entries(expected)
    .map((balance) => balance.join(' '))
    .sort();
  // The chart shows what it has read before until the newest balances are there.
  await page.waitForFunction(readChart, wanted).catch(() => {});
  assert.deepEqual(await page.evaluate(readChart, undefined), wanted);
}

async function enterTheYear(): Promise<void> {
  await ada.openRegister('Checking');
  await ada.enterInRegister(checkingEntries);
  await registerLine.nth(checkingEntries.length).waitFor();
  await ada.open('Chart of Accounts');
  await ada.openRegister('Petty Cash');
  await ada.enterInRegister(pettyCashEntries);
  await registerLine.nth(pettyCashEntries.length).waitFor();
  await ada.open('Transactions');
  for (const transfer of transfers) await ada.transfer(...transfer);
  for (const entry of quickEntries) await ada.enterQuickly(...entry);
  for (const entry of journalEntries) await ada.postJournalEntry(...entry);
  await page.getByText('1–41 of 41').waitFor();
}

async function correctWhatWasMistyped(): Promise<void> {
  await ada.edit(transaction('Loan Q3'), '#enhancedTransactionDate');
  await page.getByRole('textbox', { name: 'Debit' }).nth(1).fill('70');
  await page.getByRole('textbox', { name: 'Credit' }).nth(2).fill('570');
  await ada.save();
  await ada.edit(transaction('Takings'), '#transferDate');
  await page.getByRole('textbox', { name: 'Amount', exact: true }).fill('160');
  await ada.save();
  await transaction(/(?<![\d,])210\.00/)
    .getByTitle('Void')
    .press('Enter');
  await answer('Void Transaction');
  await notice('Transaction voided successfully!');

  await ada.open('Chart of Accounts');
  await ada.openRegister('Checking');
  await ada.edit(registerLine.filter({ hasText: 'Power' }), '.excel-edit-payee');
  await ada.typeFields('', '', '', '', '59.50');
  await ada.press('Enter');
  await registerLine.filter({ hasText: '59.50' }).waitFor();
}

async function findTheRent(): Promise<void> {
  await page.getByRole('searchbox', { name: 'Search this register' }).fill('rent');
  await registerLine.nth(3).waitFor({ state: 'detached' });
  const balances = await registerLine.locator('.cell-balance').allInnerTexts();
  assert.deepEqual(balances, ['11,200.00', '9,980.50', '11,530.50']);
}

async function importSlips(): Promise<void> {
  await ada.open('Transactions');
  await press('Import CSV');
  const file = { name: 'slips.csv', mimeType: 'text/csv', buffer: Buffer.from(pettyCashSlips) };
  await page.getByLabel('CSV file').setInputFiles(file);
  await page.getByText('Ready: 3').waitFor();
  await answer('Import');
  // The void has brought a second transaction.
  await page.getByText('1–45 of 45').waitFor();
}

async function closeTheYear(): Promise<void> {
  await page.getByLabel('Fiscal year ending').focus();
  await ada.typeFields('12312024');
  await page.getByText(`net income $${netIncome}`).waitFor();
  await ada.press('Enter');
  await answer('Close the Books');
  await page.getByText(`Net Income: $${netIncome} | Closed by`).waitFor();
}

async function tryToReopenTheYear(): Promise<void> {
  await press('Reopen');
  await answer('Reopen');
}

async function lockTheYear(): Promise<void> {
  await page.getByLabel('Jump to').selectOption('Lock Date');
  await page.getByLabel('Lock all transactions on or before').fill('2024-12-31');
  await press('Set Lock Date');
  await notice('Financial lock date set to 12/31/2024');
}

test('a firm keeps its first year by keyboard, corrects it, and closes it to the cent', async () => {
  await signIn(await owner.createCompany('Ada Bicycles', { createDefaultAccounts: false }), '/?view=accounts');
  for (const account of chart) await ada.addAccount(...account);
  await ada.postJournalEntry('01012024', 'Opening balances', ...openingBalances);
  await enterTheYear();
  await correctWhatWasMistyped();
  await findTheRent();
  await importSlips();
  await checkBalances({ ...balanceSheet, ...incomeStatement });

  await ada.open('Settings');
  await page.getByLabel('Jump to').selectOption('Year End');
  await closeTheYear();
  await tryToReopenTheYear();
  await page.getByText('No fiscal years have been closed yet.').waitFor();
  await closeTheYear();
  await lockTheYear();

  await ada.fillTransfer('12302024', '5', 'check', 'petty', 'Forgotten');
  await ada.press('Enter');
  await notice('Cannot create transactions on or before the lock date (2024-12-31).');
  await ada.press('Escape');
  await answer("Don't save");
  await page.getByLabel('Jump to').selectOption('Year End');
  await tryToReopenTheYear();
  await notice('Cannot reopen the fiscal year ending 2024-12-31');
  await checkBalances({ ...balanceSheet, 'Retained Earnings': netIncome });
});
