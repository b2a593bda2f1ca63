/*
 * Drives the receipt screens in a real browser against a test server, from a dropped PDF to a
 * bill. Server, browser and company are set up once, before the test. Its steps build on each
 * other: the bill made from the receipt is later used to detach, attach and preview the same
 * document, and finally to find it under the vendor. Results are checked by waiting for texts and
 * notices, and once by reading the bill from the server.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { statementPdf } from '../../../../tools/testing/statement-pdf.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const books = await owner.createCompany('Lovelace Bakery');
/**
 * Waits until the element is there without `aria-busy`, so a dialog that is still loading doesn't
 * count as open.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

test('a receipt is dropped in, reviewed, and becomes a bill or an expense', async () => {
  // Any expense account will do; its name is typed into the picker later.
  const expense = (await books.get('/api/accounts')).body.find((each: any) => each.account_type === 'Expense');
  await signIn(books, '/?view=receipts');
  await page.getByText('No receipts yet').waitFor();
  await screenshot('receipts-empty');

  // The lines hold what the test expects back later: vendor, number, date and an amount with a
  // thousands comma.
  const pdf = await statementPdf([['Oak Supply'], ['Invoice #: INV-1001'], ['01/15/2027'], ['Total: $1,010.80']]);
  // The drop is built inside the page, because files can't be passed into it. The bytes go over as
  // a plain array, and two files are dropped to bring up the message about one at a time.
  await page.evaluate(
    (bytes) => {
      const dropped = new DataTransfer();
      for (const name of ['oak.pdf', 'other.pdf'])
        dropped.items.add(new File([new Uint8Array(bytes)], name, { type: 'application/pdf' }));
      document
        .getElementById('receiptDropZone')!
        .dispatchEvent(new DragEvent('drop', { dataTransfer: dropped, bubbles: true, cancelable: true }));
    },
    [...pdf],
  );
  await page.getByText('only oak.pdf will be uploaded').waitFor();
  await screenshot('receipt-upload');
  await page.getByRole('button', { name: 'Upload & Extract with AI' }).click();
  // It is seen for a moment only.
  await page.getByText('Extracted: Oak Supply — $1010.8 (40% confidence)').waitFor({ state: 'attached' });
  await opened('receiptReviewModal');
  await page.locator('#reviewDocument iframe').waitFor();

  // The vendor isn't on file yet: the name is proposed as the document has it.
  await page.getByLabel('Vendor').last().click();
  await page.locator('.cs-list').getByText('+ Add New Vendor...').click();
  // Enter alone accepts the proposed name, so the notice that follows proves the name was taken
  // from the document.
  await page.locator('#appPromptInput').press('Enter');
  await notice('Vendor "Oak Supply" created');
  await page.getByLabel('Account').last().click();
  await page.keyboard.type(expense.account_name);
  await page.keyboard.press('Enter');
  await screenshot('receipt-review');
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('receipt-review-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  await page.getByRole('button', { name: 'Enter a bill' }).click();
  await opened('newBillModal');
  // The number is a property of the field and not text on the page, so it has to be polled for.
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('#billNumber')!.value === 'INV-1001');
  await screenshot('receipt-bill');
  await page.locator('#newBillModal').getByRole('button', { name: 'Save', exact: true }).click();
  await notice('Bill INV-1001 saved');
  await page.getByText('On a bill').waitFor();
  const [bill] = (await books.get('/api/bills')).body;
  // "$1,010.80" and "01/15/2027" on the paper have become a plain decimal and an ISO date, and the
  // bill carries the vendor created during the review.
  assert.deepEqual([bill.total_amount, bill.bill_date, bill.vendor_name], ['1010.80', '2027-01-15', 'Oak Supply']);

  await page.evaluate((id) => (window as any).viewBillDetail(id), bill.id);
  await page.getByRole('button', { name: 'Remove attachment' }).click();
  // Exact, because the name "Remove attachment" contains this one.
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await notice('Attachment removed from bill');
  await page.getByRole('button', { name: 'Attach a document' }).click();
  // The row is found by its label, which holds the file name. That the document is offered at all
  // shows it was really detached.
  await page.getByRole('button', { name: 'Attach oak.pdf' }).click();
  await notice('Document attached to bill');
  await page.getByRole('button', { name: 'View document', exact: true }).click();
  await page.locator('#receiptPreviewContent iframe').waitFor();
  await screenshot('receipt-preview');
  // Loads the page afresh, so the status comes from the server and not from what was on screen.
  await page.goto('/?view=receipts');
  await page.getByText('On a bill').waitFor();
  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  await screenshot('receipts-dark');

  // The vendor was given during the review and not at the upload, yet the document must be listed
  // there.
  await page.evaluate((id) => (window as any).viewVendorDetail(id), bill.vendor_id);
  await page.getByRole('tab', { name: 'Documents' }).click();
  await page.getByRole('button', { name: 'oak.pdf' }).waitFor();
  await screenshot('vendor-documents');
});
