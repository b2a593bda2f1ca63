/*
 * Proves the reconciliation pages in a real browser against one test server and one company, from
 * the statement entry to the roll-back. The code at the top opens the server, the browser and the
 * books once, and the helpers below it find things on the page or wait for them. The first test
 * posts the entries, reconciles a bank account and a card and pays the card; the second takes the
 * bank account's reconciliation back and repeats it from a PDF. It needs the books as the first
 * one leaves them, so the two must run in this order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { statementPdf } from '../../../tools/testing/statement-pdf.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;

const text = (id: string) => page.locator(`#${id}`).innerText();
/**
 * A dialog counts as open once it is no longer marked as busy. Keys sent before that could miss
 * its fields.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Searched inside the question alone, since the dialog below it can have a button of the same
 * name, as with "Roll back".
 */
const agree = (answer: string) => page.locator('#confirmModal').getByRole('button', { name: answer }).click();
const account = (name: string) => page.locator('.bank-account-card', { hasText: name });
/**
 * Waits for the figure instead of reading it once. The dollar sign matters: "$10.00" contains
 * "0.00", but not "$0.00".
 */
const difference = (amount: string) => page.locator('#balanceDifference', { hasText: amount }).waitFor();

const books = await owner.createCompany();
const { accounts } = await openBooks(books.companyId);

/**
 * Posts an entry of two lines. A positive amount debits `from` and credits Sales, a negative one
 * debits `to` and credits `from`: -480 from Card puts 480 on Travel as a debit and on Card as a
 * credit. The name goes with the debited line.
 */
async function post(day: string, name: string, amount: number, from = accounts.Checking, to = accounts.Travel) {
  const [debited, credited] = amount > 0 ? [from, accounts.Sales] : [to, from];
  const entries = [
    { account_id: debited, debit: Math.abs(amount), credit: 0, entity_name: name },
    { account_id: credited, debit: 0, credit: Math.abs(amount) },
  ];
  const { status } = await books.post('/api/transactions', {
    transaction_date: day,
    description: name,
    lines: entries,
  });
  // Stops here if an entry is refused; otherwise the fault would first show as a wrong count of
  // lines much later.
  assert.equal(status, 201);
}

/** December at the bank, without the charge and the interest. */
function statement(): Promise<Buffer> {
  // The days 2 to 20, the same span for which the first test posts a supplier and a card sale.
  const days = Array.from({ length: 19 }, (_, index) => index + 2);
  return statementPdf([
    ['Statement period: 12/01/2026 - 12/31/2026'],
    ['Date', 60, 'Description', 260, 'Withdrawals', 340, 'Deposits', 430, 'Balance'],
    ['12/01', 60, 'BALANCE FORWARD', 430, '0.00'],
    ['12/01', 60, 'HARBOUR HOTEL', 340, '1,250,000.55'],
    ...days.flatMap((day) => {
      // Day 2 becomes 12/02 with 102.00 out and 302.00 in. No amount occurs twice on the
      // statement, and each has its counterpart in the books.
      const date = `12/${String(day).padStart(2, '0')}`;
      return [
        [date, 60, 'SUPPLIER', 260, `${100 + day}.00`],
        [date, 60, 'CARD SALES', 340, `${300 + day}.00`],
      ];
    }),
    ['Ending Balance', 430, '1,253,789.80'],
  ]);
}

test('a bank account and a card are proved with a charge and interest, the card is paid, a statement done again', async () => {
  // The interest and the charges of the statements go to these two accounts, as the balances at
  // the end of this test show, so they have to exist first.
  for (const [name, type] of [
    ['Interest Income', 'Other Income'],
    ['Bank Charges', 'Expense'],
  ])
    await books.post('/api/accounts', { accountName: name, accountType: type });
  await post('2026-12-01', 'Harbour Hotel and Conference Centre, Portland Waterfront Holdings', 1_250_000.55);
  for (let day = 2; day <= 20; day++) {
    const date = `2026-12-${String(day).padStart(2, '0')}`;
    await post(date, `Supplier ${day}`, -100 - day);
    await post(date, `Card sales ${day}`, 300 + day);
  }
  // Dated after the statement, so it must stay unticked and the account must balance without it.
  await post('2027-01-01', 'Rent of January', -2450);
  await post('2026-12-10', 'Flights', -480, accounts.Card);
  await post('2026-12-11', 'Taxi', -20, accounts.Card);

  await signIn(books, '/?view=reconciliation');
  await account('Checking').waitFor();
  await screenshot('reconcile-accounts');
  await account('Checking').press('Enter');
  await opened('statementEntryModal');
  // 3,800.00 more came in than went out until the 20th, then interest and a charge.
  await page.locator('#statementDate').fill('2026-12-31');
  // 1,250,000.55 and 5,909.00 of sales less 2,109.00 to suppliers make 1,253,800.55; with 1.25
  // interest and less 12.00 charge that is 1,253,789.80.
  await page.locator('#statementBalanceInput').fill('1,253,789.80');
  await page.locator('#stmtInterestAmount').fill('1.25');
  await page.locator('#stmtServiceChargeAmount').fill('12.00');
  await screenshot('reconcile-statement');
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Checking Reconciliation' }).waitFor();
  // 40 entries were posted on Checking, and the interest and the charge make 42. Those two start
  // out ticked.
  await page.getByText('2 of 42 ticked').waitFor();
  assert.equal(await page.locator('#changedLines').isVisible(), false);
  await screenshot('reconcile-workspace-begun');

  // Finds and ticks a line by keyboard alone. "supplier 7" fits one line only, as "Supplier 17"
  // does not contain it.
  await keyboard.press('/');
  await keyboard.type('supplier 7');
  await keyboard.press('Enter');
  await keyboard.press('Space');
  await page.getByText('3 of 42 ticked').waitFor();
  // Only the rent of January drops out of the count: 42 becomes 41.
  await page.getByLabel('Hide lines after the statement date').check();
  await page.getByText('3 of 41 ticked').waitFor();
  // The click takes the focus off the checkbox, so that the shortcut is meant for the page.
  await page.locator('#reconciliationWorkspace .content-title').click();
  await keyboard.press('Control+a');
  await agree('OK');
  await difference('$0.00');
  await screenshot('reconcile-workspace-balanced');
  await keyboard.press('Enter');
  await notice('Checking is reconciled to 12/31/2026');

  await account('Card').press('Enter');
  await opened('statementEntryModal');
  await page.locator('#statementDate').fill('2026-12-31');
  await page.locator('#statementBalanceInput').fill('525');
  await keyboard.press('Enter');
  await page.getByText('0 of 2 ticked').waitFor();
  // Both ticks come to 500.00 against a statement of 525, which leaves the 25.00 that the
  // adjustment below then fills.
  for (const name of ['Flights', 'Taxi']) await page.getByLabel(name).check();
  await difference('$25.00');
  await button('Charge or interest').click();
  await opened('reconciliationAdjustmentModal');
  // Typed without choosing a field: the dialog has to open with the focus on the amount.
  await keyboard.type('25');
  await screenshot('reconcile-adjustment');
  await keyboard.press('Enter');
  await notice('Adjustment added and marked as pending.');
  await difference('$0.00');
  await keyboard.press('Enter');
  await opened('creditCardPayoffModal');
  assert.equal(await text('ccPayoffAmount'), '$525.00');
  await screenshot('reconcile-payoff');
  await button('Write a check').click();
  await opened('writeCheckModal');
  await page.getByRole('combobox', { name: 'Paid from' }).fill('Checking');
  await keyboard.press('Enter');
  await page.getByLabel('Pay to').fill('Coastal Card Bank');
  // The day after the statement, so the check stays out of December when Checking is reconciled
  // again.
  await page.locator('#checkDate').fill('2027-01-01');
  await screenshot('reconcile-payoff-check');
  await page.locator('#writeCheckModal').getByRole('button', { name: 'Save', exact: true }).click();
  await notice('Check saved');
  // Checking is the statement's 1,253,789.80 less 2,450 rent and the 525 check. Bank Charges hold
  // 12 from Checking and 25 from the card. The card itself is paid off and does not appear.
  assert.deepEqual(await readBalances(books.companyId), {
    Checking: 1_250_814.8,
    Sales: 1_255_909.55,
    Travel: 5059,
    'Interest Income': 1.25,
    'Bank Charges': 37,
  });
});

test('a statement is taken back and done again', async () => {
  await page.setViewportSize({ width: 390, height: 844 });
  await signIn(books, '/?view=reconciliation-history');
  await button('Checking').waitFor();
  await screenshot('reconcile-history-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  await screenshot('reconcile-history');
  await button('Checking').click();
  await page.locator('#reconciliationDetailsContent td').first().waitFor();
  await screenshot('reconcile-details');
  await button('Roll back').click();
  await agree('Roll back');
  await notice('rolled back successfully');
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));

  await page.getByRole('link', { name: 'Reconcile' }).first().click();
  await account('Checking').press('Enter');
  await opened('statementEntryModal');
  // The file comes without a media type and with its extension in capitals, and still has to be
  // read.
  await page
    .locator('#statementFileInput')
    .setInputFiles({ name: 'December.PDF', mimeType: '', buffer: await statement() });
  // The hotel and two lines for each of 19 days make 39; the balance forward and the ending
  // balance are not transactions.
  await page.getByText('Read 39 transactions, ending balance $1,253,789.80.').waitFor();
  await screenshot('reconcile-statement-dark');
  assert.equal(await page.locator('#statementDate').inputValue(), '2026-12-31');
  // Interest and charge are left empty this time: their entries survived the roll-back, and
  // entering them again would double them. With the check there are now 43 lines.
  await keyboard.press('Enter');
  await notice('Auto-selected 39 of 39 statement lines.');
  await page.getByText('39 of 43 ticked').waitFor();
  await page.getByLabel('Hide lines after the statement date').check();
  await screenshot('reconcile-workspace-dark');
  // Both the ticks and the choice to hide later lines must outlast a reload. Rent and check are
  // hidden, which leaves 41.
  await page.reload();
  await page.getByText('39 of 41 ticked').waitFor();
  // From a line to its entry, and back to the ticks.
  await page.locator('.transaction-item', { hasText: 'Supplier 7' }).dblclick();
  await page.locator('.excel-register-edit-row[data-transaction-id]').waitFor();
  await keyboard.press('Escape');
  await page.goBack();
  await page.getByText('39 of 41 ticked').waitFor();
  // Left for later, it is offered to whoever wants to begin another one.
  await keyboard.press('Escape');
  await notice('Reconciliation saved');
  await button('History').click();
  await button('Reconcile an account').click();
  await opened('resumeReconciliationModal');
  assert.equal(await page.locator('#editStatementBalance').inputValue(), '1253789.80');
  await screenshot('reconcile-resume');
  await keyboard.press('Enter');
  await page.getByText('39 of 41 ticked').waitFor();
  await page.setViewportSize({ width: 390, height: 844 });
  await screenshot('reconcile-workspace-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  // The two lines still open are the charge of 12.00 among the payments and the interest of 1.25
  // among the deposits, so each side has one to tick.
  for (const side of ['Payments', 'Deposits']) {
    // Not `check`: until all lines are ticked, the answer for the other side draws this box empty again.
    await page.getByRole('region', { name: side }).getByRole('checkbox').first().click();
    await agree('OK');
  }
  await difference('$0.00');
  await keyboard.press('Enter');
  await notice('Checking is reconciled to 12/31/2026');
  const { body } = await books.get('/api/reconciliation-history');
  // Checking was completed last and comes first; its rolled back session is not listed. The card's
  // three lines are the flights, the taxi and the charge.
  assert.deepEqual(
    body.map((row: any) => [row.account_name, row.difference, row.transactions_reconciled]),
    [
      ['Checking', '0.00', 41],
      ['Card', '0.00', 3],
    ],
  );
  // Whoever begins the next statement sees the last one, and may take it back there.
  await account('Checking').press('Enter');
  await opened('statementEntryModal');
  await page.getByText('Last reconciled: 12/31/2026').waitFor();
  await screenshot('reconcile-next-statement');
  await button('Roll back').click();
  await agree('Roll back');
  await notice('Last reconciliation rolled back successfully. 41 transactions unreconciled.');
  await page.locator('#lastReconciliationInfo').waitFor({ state: 'hidden' });
  // Both reconciliations of Checking are now taken back, so none is left to name a date.
  await account('Checking').getByText('Never').waitFor();

  // Starts a session past the page, which still believes that there is none. Its own start with
  // another balance must then lead to a question, not to a second session.
  const ofColleague = { accountId: accounts.Checking, statementDate: '2026-12-31', statementBalance: '5' };
  assert.ok((await books.post('/api/reconciliation/start', ofColleague)).body.sessionId);
  await page.locator('#statementBalanceInput').fill('6');
  await keyboard.press('Enter');
  await page.getByText('Somebody has begun to reconcile this account meanwhile.').waitFor();
  await agree('Cancel');
});
