/*
 * Takes bank statements through the import as a user would, in a browser against a test server,
 * and then checks what the books hold, by API or by query. Server, browser page and owner are
 * shared by all four tests, and the first three also share one company. Their order therefore
 * matters: the second compares the whole import history, which comes out right only because the
 * first takes its import back and the third runs later. Waiting for a text or notice holds each
 * step until the page has caught up.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { statementPdf } from '../../../../tools/testing/statement-pdf.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;
const books = await owner.createCompany('Lovelace Bakery');
/**
 * Waits until the dialog is visible and no longer marked busy, so that the next steps find its
 * fields ready.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

const months = ['Paper for the office of the old harbour, second floor', 'Coffee', 'Rent', 'Card sales', 'Phone'];
/**
 * Every fifth line, from index 3 on, is money in; the others are money out. Index 1 gives -4.5 -
 * 9.1 = -13.60 for Coffee on January 2, and index 3 gives 812.4 + 3 = 815.40; the first test
 * relies on both. The day runs from 1 to 28 and starts over, while the FITID differs for each
 * line.
 */
const transactions = Array.from({ length: 130 }, (_, index) => {
  const day = String((index % 28) + 1).padStart(2, '0');
  return `<STMTTRN><DTPOSTED>202701${day}<TRNAMT>${index % 5 === 3 ? 812.4 + index : -4.5 - index * 9.1}<FITID>f${index}<NAME>${months[index % 5]}</STMTTRN>`;
});

test('a statement is read, looked through, imported and taken back', async () => {
  const accounts = (await books.get('/api/accounts')).body;
  const checking = accounts.find((each: any) => each.account_name === 'Business Checking').id;
  const expense = accounts.find((each: any) => each.account_type === 'Expense');
  await books.post('/api/vendors', { vendorName: 'Harbour Paper' });
  // Entered by hand before.
  await books.post('/api/transactions', {
    transaction_date: '2027-01-02',
    description: 'Coffee',
    entries: [
      { account_id: expense.id, debit: 13.6 },
      { account_id: checking, credit: 13.6 },
    ],
  });
  await signIn(books, '/?view=bankimport');
  await page.getByText('No statements imported yet').waitFor();
  await screenshot('bank-import-empty');
  await page.getByRole('button', { name: 'Import statement' }).click();
  await opened('bankImportModal');
  const file = { name: 'january.qbo', mimeType: 'text/plain', buffer: Buffer.from(`<OFX>${transactions.join('')}`) };
  await page.locator('#bankImportFile').setInputFiles(file);
  await page.locator('#importBankAccount').selectOption(String(checking));
  await screenshot('bank-import-upload');
  await page.getByRole('button', { name: 'Read the file' }).click();
  await notice('Successfully parsed 130 transactions');
  await page.getByText('In your books: ').waitFor();

  // Whoever closes the page goes on later.
  await page.goto('/?view=bankimport');
  await page.getByRole('button', { name: 'Go on' }).click();
  await page.getByText('In your books: ').waitFor();
  // Money in that a vendor gives back.
  const refund = page.locator('tbody tr').nth(3);
  // nth counts from zero, so this is the line with index 3, Card sales of 815.40.
  await refund.getByLabel('Account').last().click();
  await keyboard.type(expense.account_name.slice(0, 6));
  await keyboard.press('Enter');
  await refund.getByLabel('Vendor or customer').last().click();
  await keyboard.type('Harb');
  await page.getByRole('option', { name: 'Harbour Paper' }).waitFor();
  await keyboard.press('Enter');
  // These are the 130 lines less the coffee of January 2, whose date and amount match the entry
  // made by hand.
  await page.getByText('129 lines').waitFor();
  await screenshot('statement-review');
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('statement-review-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  await screenshot('statement-review-dark');
  await page.getByRole('button', { name: 'Import 129 lines' }).click();
  // Only the refund was given an account and a vendor, and it is posted at once; the other 128 go
  // to matching.
  await notice('Lines of january.qbo: 1 posted, 128 to be matched.');
  // Asks the database directly. The join leaves out whatever has no vendor, so the refund must be
  // the one row, and its total is compared as text.
  const { rows } = await query(
    `SELECT vendor_name, total_amount FROM transactions
     JOIN vendors ON vendors.id = entity_id AND entity_type = 'vendor' WHERE transaction_type = 'Bank Import'`,
  );
  assert.deepEqual(rows, [{ vendor_name: 'Harbour Paper', total_amount: '815.40' }]);
  await page.getByRole('cell', { name: 'january.qbo', exact: true }).waitFor();
  await screenshot('bank-import-dark');

  await page.getByRole('button', { name: 'Rollback january.qbo' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Rollback' }).click();
  await page.getByText('- 129 transactions').waitFor();
  await page.getByRole('button', { name: 'OK' }).click();
  // The next test needs this empty state, since it compares the complete history.
  await page.getByText('No statements imported yet').waitFor();
});

test('statements in PDF are checked against their balances, and wait for matching', async () => {
  await signIn(books, '/?view=bankimport');
  await page.getByRole('button', { name: 'PDF statements' }).first().click();
  await opened('statementBucketModal');
  await page.getByText('Toss in your statements!').waitFor();
  // The lines don't add up to the ending balance: 1,000.00 - 56.00 + 500.00 is 1,444.00, while the
  // statement says 1,443.50. That gives the -$0.50 below, and an amount of -56.50 closes the gap.
  const pdf = await statementPdf([
    ['Wells Fargo Business Checking'],
    ['Statement period 02/01/2027 through 02/28/2027'],
    ['Beginning Balance $1,000.00'],
    ['Ending Balance $1,443.50'],
    ['Date', 60, 'Description', 300, 'Amount'],
    ['02/03', 60, 'Coffee and cake for the board of the rowing club', 300, '-56.00'],
    ['02/15', 60, 'Payroll', 300, '500.00'],
  ]);
  // The second file is plain text under a PDF name. Its failure must not keep the first from being
  // read.
  await page.locator('#pdfFileInput').setInputFiles([
    { name: 'february.pdf', mimeType: 'application/pdf', buffer: Buffer.from(pdf) },
    { name: 'letter.pdf', mimeType: 'application/pdf', buffer: Buffer.from('Dear bank') },
  ]);
  await page.getByText('Transactions collected!').waitFor();
  await page.getByText('2 lines, Wells Fargo, 02/28/2027').waitFor();
  await page.getByText('Could not read the PDF').waitFor();
  await page.locator('#pdfBalanceStatus', { hasText: '-$0.50' }).waitFor();
  await screenshot('statement-bucket');
  await page.getByLabel('Amount of Coffee').fill('-56.50');
  await keyboard.press('Tab');
  await page.getByText('✓ Balanced').waitFor();
  await page.getByRole('button', { name: 'Forge' }).click();
  await page.locator('#pdfBankAccount').selectOption({ index: 1 });
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('statement-bucket-phone');
  // Dropped in once more by mistake.
  const again = { name: 'february (1).pdf', mimeType: 'application/pdf', buffer: Buffer.from(pdf) };
  await page.locator('#pdfFileInput').setInputFiles([again]);
  // Two lines come from the corrected file and two are read anew, with the coffee at -56.00 again.
  // Only the second file is therefore named as being $0.50 apart.
  await page.getByRole('button', { name: 'Import 4 lines' }).click();
  await page.getByText('The lines of february (1).pdf and its balances are $0.50 apart.').waitFor();
  await screenshot('statement-bucket-doubts');
  await page.getByRole('button', { name: 'Import as shown' }).click();
  // Payroll is the same in both files and counts as already there. Coffee is -56.50 in one and
  // -56.00 in the other, so both are kept and three lines wait.
  await notice('3 lines wait for matching, 1 was there already.');
  const { history } = (await books.get('/api/bank-import/history')).body;
  assert.deepEqual(
    history.map((batch: any) => [batch.batch_name, batch.waiting_count]),
    [
      ['february (1).pdf', 1],
      ['february.pdf', 2],
    ],
  );
  assert.equal(await page.evaluate(() => localStorage.getItem('pdfParserTheme')), 'forge');
  await page.setViewportSize({ width: 1280, height: 900 });
  await screenshot('bank-import-history');
  await page.getByRole('button', { name: 'Review transactions' }).click();
  await page.getByRole('heading', { name: 'Bank Transactions' }).waitFor();
});

test('signs that a statement leaves open are asked about, and a card is read as one whenever it is chosen', async () => {
  const { body } = await books.post('/api/accounts', { accountName: 'Harbour Card', accountType: 'Credit Card' });
  await signIn(books, '/?view=bankimport');
  await page.getByRole('button', { name: 'Import statement' }).click();
  await opened('bankImportModal');
  await screenshot('bank-import-upload-empty');
  await page.getByRole('button', { name: 'Import PDF statements' }).click();
  await opened('statementBucketModal');
  // This statement has neither balances nor signs, so the amounts alone don't tell which way the
  // money went.
  const pdf = await statementPdf([
    ['Date', 60, 'Description', 300, 'Amount'],
    ['03/03/27', 60, 'Hotel', 300, '80.00'],
    ['03/05/27', 60, 'Payment - thank you', 300, '500.00'],
  ]);
  await page.locator('#pdfFileInput').setInputFiles([{ name: 'march.pdf', mimeType: '', buffer: Buffer.from(pdf) }]);
  const amounts = () =>
    page.locator('#pdfTransactionRows .amount-field').evaluateAll((all: any[]) => all.map((each) => each.value));
  await page.getByLabel('Amount of Hotel').waitFor();
  // Without a chosen account both lines are taken as money out. Choosing the card turns the
  // payment into money in and leaves the hotel as it is.
  assert.deepEqual(await amounts(), ['-80.00', '-500.00']);
  await page.locator('#pdfBankAccount').selectOption(String(body.id));
  // evaluateAll reads at once without waiting, so the changed value has to be awaited first.
  await page.locator('#pdfTransactionRows input[value="500.00"]').waitFor();
  assert.deepEqual(await amounts(), ['-80.00', '500.00']);
  await page.getByRole('button', { name: 'Import 2 lines' }).click();
  await page.getByText("The statement doesn't say of 1 line whether the money came in or went out.").waitFor();
  await screenshot('statement-bucket-signs');
  // Going back and discarding keeps march.pdf out of the books; the four lines compared at the end
  // come from the two CSV files alone.
  await page.getByRole('button', { name: 'Go back' }).click();
  await page.getByText('in or out?').waitFor();
  await keyboard.press('Escape');
  await page.locator('#unsavedChangesDiscard').click();

  // As a file, the card's purchases stand above zero.
  const importFile = async (name: string, text: string) => {
    // Takes a file as far as the review, with the card as its account. The file carries no type,
    // so only its name and content tell what it is.
    await page.getByRole('button', { name: 'Import statement' }).click();
    await opened('bankImportModal');
    await page.locator('#bankImportFile').setInputFiles([{ name, mimeType: '', buffer: Buffer.from(text) }]);
    await page.locator('#importBankAccount').selectOption(String(body.id));
    await page.getByRole('button', { name: 'Read the file' }).click();
  };
  // A purchase of 80.00 and a payment of -500.00 are the reverse of how the books sign them. The
  // test doesn't tick swapSigns but waits for it to be ticked; then the payment shows as 500.00
  // in.
  await importFile('card.csv', 'Date,Description,Amount\n3/3/27,Hotel,80.00\n3/5/27,Autopay payment,-500.00');
  await page.locator('#swapSigns:checked').waitFor();
  await page.getByText('Money in$500.00').waitFor();
  await screenshot('statement-review-card');
  await page.getByRole('button', { name: 'Import 2 lines' }).click();
  await notice('Lines of card.csv: 2 to be matched.');
  // Cards are for buying; only one of these was given back.
  await importFile('open.csv', 'Date,Description,Amount\n4/3/27,Hotel,80.00\n4/5/27,Taxi,20.00');
  await page.locator('#swapSigns:checked').waitFor();
  // Swapping makes both lines money out; this press turns the last one, Taxi, back to 20.00 in.
  // The question that follows still speaks of 2 lines.
  await page.getByRole('button', { name: 'In or out?' }).last().click();
  await page.getByRole('button', { name: 'Import 2 lines' }).click();
  await page.getByText("The file doesn't say of 2 lines whether the money came in or went out.").waitFor();
  await screenshot('statement-review-signs');
  await page.getByRole('button', { name: 'Import as shown' }).click();
  await notice('Lines of open.csv: 2 to be matched.');
  const { transactions: waiting } = (await books.get('/api/transaction-matching/pending')).body;
  // Lines of the second test wait in the same company under another account, so only the card's
  // are compared. Sorting makes the order of the answer irrelevant.
  const ofCard = waiting.filter((line: any) => line.bank_account_id === body.id);
  assert.deepEqual(ofCard.map((line: any) => `${line.source_description} ${line.source_amount}`).sort(), [
    'Autopay payment 500.00',
    'Hotel -80.00',
    'Hotel -80.00',
    'Taxi 20.00',
  ]);
});

test('of a statement that holds several accounts, only the chosen one is imported', async () => {
  // A company of its own is needed because the pending lines are compared as a whole below.
  const firm = await owner.createCompany();
  // The balances agree within each account, 1,000.00 - 300.00 = 700.00 and 50.00 + 300.00 =
  // 350.00, so the import goes through without a question. The accounts are told apart by their
  // last four digits.
  const pdf = await statementPdf([
    ['December 1, 2026 through December 31, 2026'],
    ['CHECKING', 200, 'Account Number: 000123451111'],
    ['Beginning Balance', 300, '$1,000.00'],
    ['12/20', 60, 'Transfer to savings', 300, '-300.00', 400, '700.00'],
    ['SAVINGS', 200, 'Account Number: 000123452222'],
    ['Beginning Balance', 300, '$50.00'],
    ['12/20', 60, 'Transfer from checking', 300, '300.00', 400, '350.00'],
  ]);
  await signIn(firm, '/?view=bankimport');
  await page.getByRole('button', { name: 'PDF statements' }).first().click();
  await opened('statementBucketModal');
  await page.locator('#pdfBankAccount').selectOption({ index: 1 });
  await page.locator('#pdfFileInput').setInputFiles([{ name: 'both.pdf', mimeType: '', buffer: pdf }]);
  await page.getByLabel('Amount of Transfer to savings').waitFor();
  await page.getByLabel('This statement holds several accounts.').selectOption('2222');
  await page.getByLabel('Amount of Transfer from checking').waitFor();
  await screenshot('statement-bucket-accounts');
  await page.getByRole('button', { name: 'Import 1 line' }).click();
  await notice('1 line waits for matching.');
  const { transactions } = (await firm.get('/api/transaction-matching/pending')).body;
  assert.deepEqual(
    transactions.map((line: any) => line.source_description),
    ['Transfer from checking'],
  );

  // A file's accounts go into ledger accounts of their own, one after the other. Only one of them is a card.
  const accounts = (await firm.get('/api/accounts')).body;
  const [checking, card] = ['Bank', 'Credit Card'].map((type) =>
    String(accounts.find((each: any) => each.account_type === type).id),
  );
  await page.goto('/?view=bankimport');
  await page.getByRole('button', { name: 'Import statement' }).first().click();
  await opened('bankImportModal');
  const lines = ['1111,1/4/27,Sales,900.00', '2222,1/5/27,Hotel,80.00', '2222,1/6/27,Payment thank you,-500.00'];
  const csv = ['Account Number,Date,Description,Amount', ...lines].join('\n');
  await page.locator('#bankImportFile').setInputFiles([{ name: 'all.csv', mimeType: '', buffer: Buffer.from(csv) }]);
  await page.locator('#importBankAccount').selectOption(card!);
  await page.getByRole('button', { name: 'Read the file' }).click();
  await page.getByLabel('Account in the file').waitFor();
  // The card was chosen for the upload, but the first account in the file is the checking one;
  // with that chosen, 900.00 stays money in.
  await page.locator('#bankAccountSelect').selectOption(checking!);
  await page.getByText('Money in$900.00').waitFor();
  await screenshot('statement-review-accounts');
  await page.getByRole('button', { name: 'Import 1 line' }).click();
  await notice('Lines of all.csv: 1 to be matched.');
  // After the first import the review moves on to the second account by itself. Its button is
  // disabled until a ledger account is chosen for it.
  await page.getByRole('cell', { name: 'Hotel', exact: true }).waitFor();
  assert.ok(await page.getByRole('button', { name: 'Import 2 lines' }).isDisabled());
  await page.locator('#bankAccountSelect').selectOption(card!);
  // Read as a card's lines, -500.00 becomes money in and 80.00 money out. The expected text has a
  // true minus sign, not a hyphen.
  await page.getByText('Money in$500.00').waitFor();
  await page.getByText('Money out−$80.00').waitFor();
});
