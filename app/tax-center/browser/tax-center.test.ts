/*
 * Walks one browser session through the tax center, from connecting accounts to tax lines, over
 * the worksheet and the package, to the 1099 Center. The setup at module level runs in order:
 * server, owner, company, fiscal year end, account ids, then the journal entries that need those
 * ids. The test then goes step by step, and later steps rely on what earlier ones left behind: the
 * worksheet shows the lines chosen in the list, and the withdrawal needs the package that was just
 * sent. A step that is moved or dropped can therefore change what the following ones find.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { catchMail } from '../../../tools/testing/mail.ts';
import { startPackageRelay } from '../../../tools/testing/package-relay.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import { createTransaction } from '../../ledger/server/journal/journal.ts';

const relay = await startPackageRelay();
const server = await startTestServer();
const owner = await server.register();
const { page, signIn, screenshot, notice } = await openBrowser();
const books = await owner.createCompany('Lovelace Bakery');
const mails = await catchMail(books);
/**
 * Last year, so that the entries up to December 31 lie in the past on whatever day the test runs.
 */
const year = Number(todayLocal().slice(0, 4)) - 1;
// With books that end in June the dashboard has to explain its calendar year. For December 31
// describeYearEnd returns null, and the wait for "6/30" below would time out.
await query("UPDATE companies SET fiscal_year_end = '06-30' WHERE id = $1", [books.companyId]);
const { rows } = await query('SELECT id, account_name FROM accounts WHERE company_id = $1', [books.companyId]);
/**
 * Keyed by name, because the entries and tiles below speak of accounts by name. Of two accounts
 * with the same name only the later id would remain.
 */
const ids = Object.fromEntries(rows.map((account) => [account.account_name, account.id]));

/**
 * Cash ends at 1,250,000 + 318,420.50 - 28,800 - 96,150.25 = 1,443,470.25. Less 4,200 of
 * accumulated depreciation that makes 1,439,270.25, the total assets expected on the worksheet.
 * The first entry lies a year earlier, so it counts in the balance sheet but not in the year's
 * income.
 */
const entries: [date: string, debit: string, credit: string, amount: number][] = [
  [`${year - 1}-05-01`, 'Business Checking', 'Sales Revenue', 1_250_000],
  [`${year}-01-14`, 'Business Checking', 'Sales Revenue', 318_420.5],
  [`${year}-02-01`, 'Rent', 'Business Checking', 28_800],
  [`${year}-06-30`, 'Salaries and Wages', 'Business Checking', 96_150.25],
  [`${year}-12-31`, 'Depreciation', 'Accumulated Depreciation', 4200],
];
for (const [date, debit, credit, amount] of entries)
  await createTransaction(books.companyId, null, { transaction_date: date }, [
    { account_id: ids[debit], debit: amount },
    { account_id: ids[credit], credit: amount },
  ]);

const accountTile = (name: string) => page.locator(`.map-tile[data-account="${ids[name]}"]`);

test('an accountant connects the accounts, reads a worksheet that balances, and sends the package', async () => {
  await signIn(books, `/?view=tax-center&tab=categories&year=${year}`);
  await page.selectOption('#taxFormSelect', 'f1120s');
  await page.locator('.map-tile[data-line="f1120s:line20"]').waitFor();
  await page.getByRole('button', { name: 'Suggest lines' }).click();
  // The count depends on the accounts a new company starts with and on the name patterns of the
  // suggestions. When either changes, the 36 here and in the next two steps may have to follow.
  await page.getByText('36 suggested connections').waitFor();
  await screenshot('tax-suggestions');
  await page.getByRole('button', { name: 'Connect all 36' }).click();
  await notice('36 accounts connected');
  await accountTile('Rent').dragTo(page.locator('.map-tile[data-line="f1120s:line20"]'));
  await notice('Rent → Line 20: Other deductions');
  await accountTile('Rent').press('Enter');
  // Enter on a connected account moves the focus to its line. Enter on another line then connects
  // the account to that one and brings the focus back, so the whole change works by keyboard.
  assert.equal(await page.locator(':focus').getAttribute('data-line'), 'f1120s:line20');
  await page.locator('.map-tile[data-line="f1120s:line11"]').press('Enter');
  assert.equal(await page.locator(':focus').getAttribute('data-account'), String(ids.Rent));
  await notice('Rent → Line 11: Rents');
  await page.locator(`.connection[data-account="${ids.Rent}"]`).waitFor({ state: 'attached' });
  await screenshot('tax-mapper');

  // In the list, an account that is connected goes and leaves the next ones where they are.
  for (const name of ['Rent', 'Utilities']) await books.patch(`/api/accounts/${ids[name]}`, { tax_line: null });
  const line = (name: string) => page.getByLabel(`Tax line of ${name}`);
  await page.getByRole('button', { name: 'List', exact: true }).click();
  // The list comes with filters of its own.
  await line('Rent').waitFor();
  await page.selectOption('#taxMapFilter', 'unmapped');
  await line('Rent').focus();
  // Answers only the next request with an error. The first choice for Rent fails on it, and the
  // second one reaches the server.
  await page.route('**/api/accounts/*', (route) => route.fulfill({ status: 400, json: { error: 'No' } }), {
    times: 1,
  });
  await line('Rent').selectOption('f1120s:line20');
  await notice('Error saving tax line mapping');
  assert.equal(await line('Rent').inputValue(), '', 'What was not saved is not shown');
  await line('Rent').selectOption('f1120s:line11');
  await notice('Tax line mapping saved');
  // The focus has to leave Rent before the test can wait for its row to go.
  await line('Utilities').focus();
  await line('Rent').waitFor({ state: 'detached' });
  await line('Utilities').selectOption('f1120s:line20');
  await page.selectOption('#taxMapFilter', 'all');
  assert.deepEqual(
    [await line('Rent').inputValue(), await line('Utilities').inputValue()],
    ['f1120s:line11', 'f1120s:line20'],
  );

  await page.getByRole('tab', { name: 'Dashboard' }).click();
  await page.getByText('Every account that belongs on this return is connected to a tax line.').waitFor();
  await page.getByText('Your books end on 6/30.').waitFor();
  await screenshot('tax-dashboard');
  // The wait for the popup starts together with the click. Started after it, it could miss a
  // window that opens at once.
  const [worksheet] = await Promise.all([page.waitForEvent('popup'), page.click('#returnWsBtn')]);
  await worksheet.getByText('Check figures').waitFor();
  // Table cells come with tabs and line breaks between them. Single spaces let one pattern span a
  // whole row.
  const text = (await worksheet.locator('body').innerText()).replace(/\s+/g, ' ');
  assert.match(text, /11 Rents 28,800.00/);
  assert.match(text, /End of year: total assets 1,439,270.25, total liabilities and equity 1,439,270.25 balanced/);
  await worksheet.screenshot({ path: 'dist/screenshots/tax-worksheet.png', fullPage: true });
  await worksheet.close();

  await page.getByRole('tab', { name: 'Readiness Check' }).click();
  await page.getByText('1 of 5 checks need attention').waitFor();
  await screenshot('tax-readiness');

  await page.getByRole('tab', { name: 'Generate Package' }).click();
  const [file] = await Promise.all([page.waitForEvent('download'), page.click('#generateTaxPkgBtn')]);
  assert.equal(file.suggestedFilename(), `Lovelace-Bakery-tax-package-${year}.pdf`);
  await page.getByText('Complete! Download should start automatically.').waitFor();
  await page.click('#sendTaxPkgBtn');
  // The fields are filled only once the dialog is no longer busy.
  await page.locator('#taxPackageSendModal:not([aria-busy])').waitFor();
  await page.getByLabel("Accountant's name").fill('Erika');
  await page.getByLabel("Accountant's e-mail").fill('erika@books.example');
  await page.getByRole('button', { name: 'Preview the email' }).click();
  await page.frameLocator('.package-mail').getByText('Included: Income Statement').waitFor();
  await screenshot('tax-send');
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByRole('button', { name: 'Withdraw' }).waitFor();
  // The same object is looked at again after the withdrawal, so it has to be the relay's own
  // record and not a copy.
  const [link] = [...relay.links.values()];
  assert.deepEqual(
    [mails.length, link!.content.files.map((each: { label: string }) => each.label)],
    [1, ['Tax Package', 'Return Worksheet', 'Tax Trial Balance']],
  );
  await screenshot('tax-package');
  await page.getByRole('button', { name: 'Withdraw' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Withdraw' }).click();
  await page.getByText('Withdrawn', { exact: true }).waitFor();
  assert.ok(link!.isWithdrawn);

  await page.getByRole('tab', { name: 'Dashboard' }).click();
  await page.getByRole('button', { name: 'Open 1099 Center' }).click();
  await page.getByText(`No contractors in ${year}`).waitFor();
});
