/*
 * Walks through the import wizard in a browser and takes pictures of its screens at desktop and
 * phone width. Requests below /api/qb-import/ are answered from a table of prepared replies, so
 * the screens show the same figures on each run without a real import; sign-in and the rest go to
 * the test server. There are no assertions: the test fails only when a step throws or an element
 * doesn't turn up in time. Steps have to keep their order, because each starts from the screen or
 * dialog that the one before has left open.
 */
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const { page, signIn, screenshot } = await openBrowser();
// Errors of the page's console are passed on to the test's output, but they don't fail the test.
page.on('console', (m) => m.type() === 'error' && console.log('console', m.text()));

/**
 * Customers and vendors both use these names, and the transactions below take them in turn with i
 * % 4. That 4 has to follow the length of this list: with fewer names some rows would get
 * undefined.
 */
const names = ['Harborview Commercial Kitchens and Restaurant Supply Co', 'Ann', 'Bright Bakery', 'Cafe Sol'];
/**
 * The key is the last part of the request's path. Replies are functions, so each request gets a
 * newly built object, and parse-master-data can choose its reply by the request's body.
 */
const answers: Record<string, (body: string) => unknown> = {
  'parse-master-data': (body) => {
    // In a multipart body a blank line separates a field's header from its value, so a dataType
    // field holding "accounts" yields accounts. A body without that field would throw here.
    const list = /name="dataType"\r\n\r\n(\w+)/.exec(body)![1]!;
    // All six lists are built, and the one asked for is picked at the end. Every fifth account is
    // income without a parent: i = 0 gives "Sales 0" with number 4000, while i = 1 gives
    // "Expenses:Utilities:Account 1" with 4001. The item Repair points to "Sales 0", which is in
    // the list, and Oven to "Income:Equipment", which isn't.
    const records: any = {
      accounts: Array.from({ length: 84 }, (_, i) => ({
        account_name: i % 5 ? `Expenses:Utilities:Account ${i}` : `Sales ${i}`,
        account_type: i % 5 ? 'Expense' : 'Income',
        account_number: String(4000 + i),
      })),
      customers: names.map((customer_name, i) => ({
        customer_name,
        email: `office${i}@example.com`,
        phone: '555-0100',
        address: '12 Oak Street, Springfield, IL 62701',
        isDuplicate: i === 1,
      })),
      vendors: names.map((vendor_name, i) => ({ vendor_name, email: '', phone: '555-0100' })),
      items: [
        { name: 'Oven', income_account_name: 'Income:Equipment' },
        { name: 'Repair', income_account_name: 'Sales 0' },
      ],
      classes: [
        { name: 'East', parent_full_name: null, is_active: true },
        { name: 'Boston', parent_full_name: 'East', is_active: false },
      ],
      employees: [
        { first_name: 'Ana', last_name: 'Rivera', email: 'ana@example.com', hire_date: '2024-05-01', is_active: true },
      ],
    }[list];
    return { success: true, records };
  },
  'execute-phase1': () => ({
    success: true,
    batchId: 1,
    created: { accounts: 84, customers: 3, vendors: 4, items: 2, classes: 2, employees: 1 },
    skipped: { customers: 1 },
  }),
  'parse-trial-balance': () => ({
    success: true,
    records: [
      { id: 1, accountNumber: '1010', accountName: 'Checking', debit: 1185828.89, credit: 0, balance: 1185828.89 },
      {
        accountNumber: '',
        accountName: 'Accumulated Depreciation - Equipment and Restaurant Machines',
        debit: 0,
        credit: 21840,
        balance: -21840,
      },
      {
        id: 3,
        accountNumber: '3000',
        accountName: "Owner's capital",
        debit: 0,
        credit: 1163988.89,
        balance: -1163988.89,
      },
    ],
    accountsToCreate: [{ name: 'Accumulated Depreciation - Equipment and Restaurant Machines' }],
  }),
  'execute-phase2': () => ({
    success: true,
    summary: 's',
    details: { balancesSet: 3, failedMatches: 0, migrationDate: '2026-12-31' },
  }),
  'migration-date': () => ({ success: true, migrationDate: '2026-12-31' }),
  'parse-transactions': () => ({
    success: true,
    fileId: 'x',
    count: 4213,
    alreadyImported: 12,
    beforeMigration: 3,
    failed: [
      {
        date: '2027-13-01',
        type: 'Invoice',
        reference: '1002',
        name: 'Ann',
        reason: 'The date "13/45/2027" cannot be read',
      },
    ],
    transactions: Array.from({ length: 30 }, (_, i) => ({
      date: '2027-01-05',
      type: i % 2 ? 'Invoice' : 'Bill Pmt -Check',
      num: String(1000 + i),
      name: names[i % 4],
      memo: 'Paid by card',
      lines: [
        { account: 'Accounts Receivable', debit: 1250.5 * (i + 1), credit: 0 },
        { account: 'Sales', debit: 0, credit: 1250.5 * (i + 1) },
      ],
    })),
  }),
  'execute-phase3': () => ({
    success: true,
    batchId: 9,
    imported: 4198,
    skipped: 2,
    alreadyImported: 12,
    reopenedYears: [],
    failedTransactions: [1, 2].map((i) => ({
      date: '2027-01-05',
      type: 'Invoice',
      reference: `100${i}`,
      name: 'Ann',
      reason: 'Debits and credits differ by $0.10',
      rawRecords: [
        {
          date: '01/05/2027',
          type: 'Invoice',
          num: '1001',
          name: 'Ann',
          account: 'Accounts Receivable',
          splitAccount: '-SPLIT-',
          amount: -100.1,
          memo: 'Oven',
        },
      ],
    })),
  }),
  'suspense-accounts': () => ({
    success: true,
    availableAccounts: [],
    suspenseAccounts: [
      {
        id: 5,
        original_name: 'Office Supplies:Paper and everything else for the printer',
        account_name: 'x',
        account_type: 'Expense',
        balance: 4512.25,
        transaction_count: 12,
        total_debits: 1,
        total_credits: 0,
        suggested_target: null,
      },
      {
        id: 6,
        original_name: 'Rent',
        account_name: 'x',
        account_type: 'Expense',
        balance: -0.5,
        transaction_count: 1,
        total_debits: 1,
        total_credits: 0,
        suggested_target: { id: 1, account_name: 'a', account_type: 'Bank' },
      },
    ],
  }),
  'synthesize-preview': () => ({
    orphan_bills: 12,
    orphan_bill_payments: 8,
    orphan_invoices: 1204,
    orphan_invoice_payments: 988,
  }),
  'synthesize-bills-invoices': () => ({
    success: true,
    stats: { billsCreated: 1234, invoicesCreated: 2, billPaymentsCreated: 1, invoicePaymentsCreated: 0 },
  }),
  // One batch is completed and the other failed, so a single picture shows both states.
  history: () => ({
    success: true,
    history: [
      {
        id: 9,
        batch_name: 'Transactions January to March 2027 of Harborview Commercial Kitchens.csv',
        platform: 'quickbooks-desktop',
        import_phase: 3,
        import_date: '2027-04-02T10:00:00Z',
        imported_by_name: 'ada',
        records_imported: 4198,
        status: 'completed',
      },
      {
        id: 8,
        batch_name: 'Lists',
        platform: 'quickbooks-desktop',
        import_phase: 1,
        import_date: '2027-04-01T10:00:00Z',
        imported_by_name: 'ada',
        records_imported: 12,
        status: 'failed',
      },
    ],
  }),
};
// Set before the test signs in, so that the first requests of the wizard are caught too.
await page.route('**/api/qb-import/**', (route) => {
  // The query string isn't part of pathname, so a request for history with parameters still finds
  // its reply.
  const name = new URL(route.request().url()).pathname.split('/').at(-1)!;
  // A request without a body passes an empty string, which suits the replies that ignore it. Names
  // missing from the table go on to the test server.
  const answer = answers[name]?.(route.request().postData() ?? '');
  return answer ? route.fulfill({ json: answer }) : route.continue();
});
/**
 * One file serves every upload, since the prepared replies don't look at its rows.
 */
const file = { name: 'file.csv', mimeType: 'text/csv', buffer: Buffer.from('a,b\n1,2') };
/**
 * Saves two pictures, for example w-phase1 and w-phase1-phone. The pauses give the page time to
 * settle, and the last line restores the desktop size because the next step expects it.
 */
const shots = async (name: string) => {
  await page.waitForTimeout(250);
  await page.setViewportSize({ width: 1280, height: 800 });
  await screenshot(`w-${name}`);
  await page.setViewportSize({ width: 390, height: 844 });
  await page.waitForTimeout(100);
  await screenshot(`w-${name}-phone`);
  await page.setViewportSize({ width: 1280, height: 800 });
};

test('look', async () => {
  await page.setViewportSize({ width: 1280, height: 800 });
  await signIn(books, '/?view=quickbooks-import');
  await page.locator('#platformQBD').click();
  await shots('landing');
  await page.locator('#startPhase1Btn').click();
  await shots('phase1-empty');
  // The capitalized name completes the ids, as in #p1AccountsInput and #p1AccountsStatus. Waiting
  // for "record" in the status makes sure that one upload has been answered before the next
  // begins.
  for (const list of ['Accounts', 'Customers', 'Vendors', 'Items', 'Classes', 'Employees']) {
    await page.locator(`#p1${list}Input`).setInputFiles(file);
    await page.locator(`#p1${list}Status`, { hasText: 'record' }).waitFor();
  }
  await shots('phase1');
  await page.locator('#reviewPhase1DataBtn').click();
  await page.locator('#previewTabAccounts').waitFor();
  await shots('review-accounts');
  await page.locator('#previewTabCustomers').click();
  await shots('review-customers');
  await page.locator('#previewTabItems').click();
  await shots('review-items');
  await page.locator('#previewTabClasses').click();
  await shots('review-classes');
  await page.locator('#phase1PreviewModal .btn-primary').click();
  await shots('phase1-question');
  await page.locator('#confirmModal .btn-primary').click();
  await page.locator('#importResultsModal').waitFor();
  // Taken directly, because shots would first wait a quarter of a second and could miss the
  // progress.
  await screenshot('w-progress');
  // A fixed pause lets the dialog go on from progress to results, which are pictured next.
  await page.waitForTimeout(1000);
  await shots('phase1-results');
  await page.locator('#importResultsModal .btn-primary').click();
  await shots('landing-2');
  await page.locator('#startPhase2Btn').click();
  await page.locator('#p2MigrationDate').fill('2026-12-31');
  // The date field is left before the file is chosen, so its entry is complete by then.
  await page.locator('#p2MigrationDate').blur();
  await page.locator('#p2TrialBalanceInput').setInputFiles(file);
  // The preview is waited for without its hidden class, so the picture isn't taken of an empty
  // form.
  await page.locator('#phase2Preview:not(.hidden)').waitFor();
  await shots('phase2');
  await page.locator('#executePhase2Btn').click();
  await shots('phase2-types');
  // The types have to be confirmed before the opening balances are carried out and phase 3 can be
  // started.
  await page.locator('#accountTypeReviewModal .btn-primary').click();
  await page.waitForTimeout(2500);
  await page.locator('#startPhase3Btn').click();
  await page.locator('#p3TransactionsInput').setInputFiles(file);
  await page.locator('#phase3Preview:not(.hidden)').waitFor();
  // Ticked before the picture so that the part belonging to this option is shown as well.
  await page.locator('#importFullBillsInvoices').check();
  await shots('phase3');
  await page.locator('#executePhase3Btn').click();
  await page.locator('#phase3ResultsModal').waitFor();
  await shots('phase3-results');
  await page.locator('#phase3Suspense button').click();
  // The dialog's rows come from a request of their own, so the first row is awaited and not just
  // the dialog.
  await page.locator('#resolveSuspenseTableBody tr').first().waitFor();
  await shots('suspense');
  // Escape closes only the suspense dialog. The results below it are still open, and the next line
  // closes them with their own button.
  await page.keyboard.press('Escape');
  await page.locator('#phase3ResultsModal .btn-primary').click();
  await page.locator('#startPhase4Btn').click();
  await shots('phase4');
  await page.locator('#qbPhase4 .btn-quiet').click();
  await page.getByRole('button', { name: 'Import history' }).click();
  await shots('history');
  // Changes the theme on the root element without leaving the screen, so both pictures of the
  // history show the same content.
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await shots('history-dark');
});
