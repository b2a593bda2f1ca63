// An agency's history on screen: a second export names the agents, and the commissions become bookings with what the trips cost.
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany('Harbor Travel');
const browser = await openBrowser();

/**
 * One invoice in two versions of the same export. Without the rep the last cell is cut from the
 * head and from the lines alike, so the columns still match.
 */
const rows = (withRep: boolean) => {
  // The entry balances: 5000 receivable against 400 commission and 4600 for the trip. The later
  // steps look for the 400 as commission and the 5,000.00 as gross.
  const lines = [
    ['Invoice', '06/20/2026', '77', 'Park, Min', 'Sun Tours', 'Accounts Receivable', '5000', '', 'mo'],
    ['Invoice', '06/20/2026', '77', 'Park, Min', 'Sun Tours', 'Commission Income', '', '400', 'mo'],
    ['Invoice', '06/20/2026', '77', 'Park, Min', 'Sun Tours', 'Trips of Clients', '', '4600', 'mo'],
  ];
  const heads = ['Type', 'Date', 'Num', 'Name', 'Class', 'Account', 'Debit', 'Credit', 'Rep'];
  const cells = [heads, ...lines].map((line) => (withRep ? line : line.slice(0, -1)));
  // Each cell is quoted because "Park, Min" contains the comma that separates the cells.
  return cells.map((line) => line.map((cell) => `"${cell}"`).join(',')).join('\n');
};

test('a history becomes bookings from the menu of import utilities', async () => {
  await books.get('/api/qb-import/sales-rep-merge/status');
  // Account and customer exist before the import, under exactly the names the file uses.
  await books.post('/api/accounts', { accountName: 'Trips of Clients', accountType: 'Expense' });
  await books.post('/api/customers', { customerName: 'Park, Min' });
  const form = new FormData();
  form.append('file', new Blob([rows(false)]), 'history.csv');
  // No content type is given: fetch sets it for form data itself, together with the boundary.
  const headers = { Authorization: `Bearer ${books.token}`, 'X-Company-ID': String(books.companyId) };
  const upload = { method: 'POST', headers, body: form };
  // Parsing answers with the `fileId` that the next call needs to import the rows.
  const { fileId } = (await (await fetch(`${server.url}/api/qb-import/parse-transactions`, upload)).json()) as any;
  await books.post('/api/qb-import/execute-phase3', { fileId });
  await books.post('/api/qb-import/synthesize-bills-invoices', {});

  await browser.signIn(books, '/?view=quickbooks-import');
  const { page } = browser;
  await page
    .getByRole('button', { name: /utilities/i })
    .first()
    .click();
  await page.getByRole('button', { name: /Synthesize Bookings/ }).click();
  // The first file had no Rep column, so the one commission starts untagged.
  await page.getByText('0 of 1 commission-related').waitFor();
  const buffer = Buffer.from(rows(true));
  await page.locator('#travelSynthFile').setInputFiles({ name: 'reps.csv', mimeType: 'text/csv', buffer });
  await page.getByRole('button', { name: 'Preview Merge' }).click();
  // "mo" is unknown to these books, hence the choice; the value is that of `toBeCreated` in the
  // merge step.
  await page.getByLabel('mo (1 row)').selectOption('__CREATE__');
  await page.getByRole('button', { name: 'Apply sales reps' }).click();
  await browser.notice('Tagged 1 transactions');
  await page.getByRole('tab', { name: '2. Booking Synthesis' }).click();
  await page.getByRole('button', { name: 'Preview Bookings' }).click();
  await page.getByRole('row', { name: /Park, Min.*Sun Tours.*400\.00/ }).waitFor();
  await page.getByRole('button', { name: 'Create bookings' }).click();
  // The first click only opens the question. Without `exact` the name would also match "Create
  // bookings".
  await page.getByRole('button', { name: 'Create', exact: true }).click();
  await browser.notice('Created 1 bookings');
  // Shows that the list of batches was read again after the commit.
  await page.getByRole('button', { name: 'Revert & Re-sync' }).waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click();

  await page
    .getByRole('button', { name: /utilities/i })
    .first()
    .click();
  await page.getByRole('button', { name: /Backfill Gross/ }).click();
  // The gross is the full 5000 of invoice 77, not the commission.
  await page.getByRole('row', { name: /Park, Min.*77.*5,000\.00/ }).waitFor();
  await page.getByRole('button', { name: 'Fill in 1 booking' }).click();
  await page.getByRole('button', { name: 'Fill in', exact: true }).click();
  await browser.notice('Backfilled gross on 1 bookings');
});
