// A shop moves in through the screens: lists, opening balances, a quarter of history with two broken rows, and then April.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import {
  journalExport,
  type OtherEntry,
  trialBalance,
  trialBalanceExport,
} from '../../../tools/testing/other-product.ts';
import { runReport } from '../../../tools/testing/reports.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser({ width: 1280 });

const file = (name: string, text: string) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(text) });
/**
 * A pattern may be given where the button's name goes on after the known words; exact has no
 * effect on patterns.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * Waits for a dialog that is shown and no longer marked as busy, so its content can be read or
 * clicked straight away.
 */
const isOpen = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

/**
 * Tab-separated rows of an IIF file, seven accounts in all. "Van repairs" is left out although an
 * entry below uses it, which gives phase 3 an account it doesn't know.
 */
const accounts = [
  ...['First Bank\tBANK', 'Accounts Receivable\tAR', 'Trade Payables\tAP', 'Sales Tax Payable\tOCLIAB'],
  ...["Owner's Equity\tEQUITY", 'Merchandise Sales\tINC', 'Shop Rent\tEXP'],
].map((row) => `ACCNT\t${row}`);

/**
 * Debits are positive and credits negative, and each entry adds up to zero: 108.25 - 100 - 8.25 =
 * 0. Three entries lie before the migration date, three in the first quarter of 2026 and one in
 * April. The counts and balances checked below depend on this split.
 */
const entries: OtherEntry[] = [
  { type: 'General Journal', date: '2025-01-01', lines: { 'First Bank': 5000, "Owner's Equity": -5000 } },
  {
    ...{ type: 'Invoice', date: '2025-11-20', num: '990', name: 'Harbor Tile' },
    lines: { 'Accounts Receivable': 300, 'Merchandise Sales': -300 },
  },
  { type: 'Check', date: '2025-12-30', num: '12', lines: { 'First Bank': -250, 'Shop Rent': 250 } },
  {
    ...{ type: 'Invoice', date: '2026-01-10', num: '1001', name: 'Harbor Tile' },
    lines: { 'Accounts Receivable': 108.25, 'Merchandise Sales': -100, 'Sales Tax Payable': -8.25 },
  },
  {
    ...{ type: 'Payment', date: '2026-02-05', name: 'Harbor Tile' },
    lines: { 'First Bank': 50, 'Accounts Receivable': -50 },
  },
  { type: 'Check', date: '2026-03-02', num: '13', lines: { 'First Bank': -70, 'Van repairs': 70 } },
  {
    ...{ type: 'Invoice', date: '2026-04-02', num: '1002', name: 'Harbor Tile' },
    lines: { 'Accounts Receivable': 80, 'Merchandise Sales': -80 },
  },
];
/**
 * Entries up to the migration date are left out because the opening balances already contain them.
 * ISO dates sort as text, so plain comparison works: the end of March gives three entries, the end
 * of April four.
 */
const upTo = (day: string) => entries.filter(({ date }) => date > '2025-12-31' && date <= day);
/** Each customer's name stands once, above the documents. */
const listByCustomer = [
  ',Type,Date,Num,Memo,Account,Split,Amount\nHarbor Tile,,,,,,,',
  ...entries
    .filter(({ name, date }) => name && date < '2026-04-01')
    .map(
      ({ type, date, num = '', lines }) =>
        `,${type},${date},${num},,Accounts Receivable,Merchandise Sales,${lines['Accounts Receivable']}`,
    ),
].join('\n');
/**
 * The first row has an impossible date and the second an amount in letters. Each makes one skipped
 * transaction.
 */
const broken = ['Check,99/99/2026,14,,,First Bank,,20.00', 'Check,03/28/2026,15,,,First Bank,,twenty'];

/**
 * Balances by account up to and including the day, with debits positive as in the entries above.
 * Year-end closings are left out because the entries have none, and accounts at zero are dropped.
 * The cast lets the sums be compared with plain numbers.
 */
async function readLedger(companyId: number, day: string): Promise<Record<string, number>> {
  const { rows } = await query<{ name: string; amount: number }>(
    `SELECT account_name AS name, sum(debit - credit)::float8 AS amount
     FROM transaction_entries line JOIN accounts ON accounts.id = account_id JOIN transactions entry ON entry.id = transaction_id
     WHERE line.company_id = $1 AND line.transaction_date <= $2 AND transaction_type <> 'Year-End Close'
     GROUP BY account_name HAVING sum(debit - credit) <> 0`,
    [companyId, day],
  );
  return Object.fromEntries(rows.map(({ name, amount }) => [name, amount]));
}

// One company goes through all four phases, and each step builds on what the earlier ones stored.
// The expected ledger is worked out from the same entries that made the files, so a lost, doubled
// or misplaced amount shows up as a difference.
test('a shop moves in, names what it means, brings the next month, and takes an import back', async () => {
  const books = await owner.createCompany();
  await signIn(books, '/?view=quickbooks-import');
  await button(/^QuickBooks Desktop/).click();
  await button('Start phase 1: Lists').click();
  await page
    .locator('#p1AccountsInput')
    .setInputFiles(file('accounts.IIF', ['!ACCNT\tNAME\tACCNTTYPE', ...accounts].join('\r\n')));
  await page
    .locator('#p1CustomersInput')
    .setInputFiles(file('customers.IIF', '!CUST\tNAME\r\nCUST\tHarbor Tile\r\nCUST\tOld Customer'));
  // Both lists have to be in before the review opens, in whichever order they finish.
  await notice('customers uploaded successfully');
  await notice('accounts uploaded successfully');
  await button('Review data').click();
  await isOpen('phase1PreviewModal');
  await page.getByRole('tab', { name: 'Customers 2' }).click();
  // Leaves one of two customers, which the question below has to repeat as "1 customer".
  await page.getByRole('checkbox', { name: 'Import Old Customer' }).uncheck();
  await page.locator('#phase1PreviewModal').getByRole('button', { name: 'Import' }).click();
  await page.getByText('Import 7 accounts, 1 customer?').waitFor();
  await page.locator('#confirmModal').getByRole('button', { name: 'Import' }).click();
  await isOpen('importResultsModal');
  await button('Continue').click();

  await button('Start phase 2: Opening balances').click();
  await page.getByLabel('Migration date').first().fill('2025-12-31');
  await page.keyboard.press('Tab');
  // By this day the bank stands at 5000 - 250 = 4750 and receivables at 300. With equity at -5000,
  // sales at -300 and rent at 250, the total is zero.
  const opening = trialBalance(entries, '2025-12-31');
  await page.locator('#p2TrialBalanceInput').setInputFiles(file('trial.csv', trialBalanceExport(opening)));
  await page.getByText('Debits and credits agree').waitFor();
  await button('Set opening balances').click();
  await isOpen('yearEndClosePromptModal');
  await button('Close Selected Years').click();
  await notice('Successfully closed 1 fiscal year');

  await button('Start phase 3: Transactions').click();
  // Three good entries and the two broken rows lead to "Posted 3" and "Skipped 2" further down.
  const history = file('history.csv', journalExport(upTo('2026-03-31'), broken));
  await page.locator('#p3TransactionsInput').setInputFiles(history);
  await page.getByText('The amount "twenty" can\'t be read').waitFor();
  await page.getByLabel('I also have the lists of transactions').check();
  await page.locator('#customerTransactionsInput').setInputFiles(file('by-customer.csv', listByCustomer));
  // The three rows are invoices 990 and 1001 and the payment; the April invoice is filtered out.
  // Only the two invoices count in the notice after the import.
  await page.locator('#customerTransactionsStatus', { hasText: '3 rows' }).waitFor();
  await button('Import transactions').click();
  await isOpen('phase3ResultsModal');
  assert.match(await page.locator('#phase3Results').innerText(), /Posted\s+3\s+Here already\s+0\s+Skipped\s+2/);
  assert.equal(await page.locator('.skipped-transaction').count(), 2);
  await notice('2 invoices and 0 bills imported');

  await button('Resolve…').click();
  // The check to "Van repairs" was posted to a suspense account. Creating the missing account and
  // moving the entry there is what makes the ledger agree below.
  const vanRepairs = page.getByRole('row', { name: /Van repairs/ });
  await vanRepairs.getByRole('combobox').first().fill('Create a new');
  await page.keyboard.press('Enter');
  await button('Create').click();
  // The choice has to be counted before the resolve button is clicked.
  await page.locator('#resolveSuspenseSelectedCount', { hasText: '1' }).waitFor();
  await button('Resolve Selected').click();
  await button('Reassign').click();
  await page.getByText('1 entries reassigned').waitFor();
  await button('OK').click();
  // The warning has to be gone from the page, not just hidden, before the dialog is closed.
  await page.locator('#phase3Suspense .message').waitFor({ state: 'detached' });
  await button('Done').click();
  const expected = trialBalance(entries, '2026-03-31');
  // After the quarter the bank stands at 4750 + 50 - 70 = 4730 and receivables at 300 + 108.25 -
  // 50 = 358.25.
  assert.deepEqual(await readLedger(books.companyId, '2026-03-31'), expected);
  const { agingBuckets } = await runReport(books.companyId, 'ar-aging', { asOfDate: '2026-03-31' });
  const owed = Object.values(agingBuckets)
    .flat()
    .map(({ invoiceNumber, amountDue }: any) => [invoiceNumber, amountDue]);
  // The payment of 50 went to the older invoice: 300 - 50 = 250 is left on 990, and 1001 is open
  // in full. The pairs sort as text, so "1001" comes before "990".
  assert.deepEqual(owed.sort(), [
    ['1001', 108.25],
    ['990', 250],
  ]);

  await button('Start phase 4: Bills and invoices').click();
  await button('Build Bills & Invoices').click();
  await button('Build').click();
  await notice('Built 0 bills and');
  await button('Phases').click();

  await button('Start phase 3: Transactions').click();
  // The file repeats the three entries of the first quarter, which have to be recognized, and adds
  // only the invoice of April.
  await page.locator('#p3TransactionsInput').setInputFiles(file('april.csv', journalExport(upTo('2026-04-30'))));
  await page.locator('#p3Figures').getByText('Here already').waitFor();
  await button('Import transactions').click();
  await isOpen('phase3ResultsModal');
  assert.match(await page.locator('#phase3Results').innerText(), /Posted\s+1\s+Here already\s+3\s+Skipped\s+0/);
  await button('Done').click();

  await button('Import history').click();
  await button('Delete Transactions - april.csv').click();
  await button('Delete').click();
  await notice('deleted successfully');
  // The ledger is read to the end of April but has to match that of March: the deletion takes away
  // the April invoice and leaves the repeated entries of the first import alone.
  assert.deepEqual(await readLedger(books.companyId, '2026-04-30'), expected);

  const others = await owner.createCompany();
  // The company is changed within the running page, without a reload. The checks below make sure
  // that no platform, unlocked phase or upload status of the first company stays on the screen.
  await page.evaluate((id) => (window as any).selectCompany(id, 'Others'), others.companyId);
  await page.evaluate(() => (window as any).showContent('quickbooks-import'));
  await page.getByText('Where do your books come from?').waitFor();
  assert.equal(await page.locator('.platform-card.selected, #qbPhaseSelection .btn-primary').count(), 0);
  assert.equal(await page.locator('#startPhase2Btn:disabled, #startPhase3Btn:disabled').count(), 2);
  assert.equal(await page.locator('#qbSteps ~ * [id$="Status"]:not(:empty)').count(), 0);
});
