/*
 * Checks the extraction rules as a plain function, and the filing, reviewing, linking, serving and
 * deleting of receipts through requests to a running test server. The tests share one server, one
 * owner and one company, so what one of them uploads and doesn't delete is there for the next.
 * Their order matters: the last test sends the language model's traffic to a local stub and gives
 * the owner a key, while those before it expect the results of the rules or an empty extraction.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { statementPdf } from '../../../../tools/testing/statement-pdf.ts';
import { extractReceiptDataRules } from './receipt-rules.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();

/**
 * The server looks at the bytes and not at the name, so the tests need content that it recognises
 * as a PNG.
 */
const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

async function upload(session: CompanySession, name: string, content: Uint8Array, fields: Record<string, string> = {}) {
  const form = new FormData();
  for (const [field, value] of Object.entries(fields)) form.set(field, value);
  // The field name must be the one that the upload route accepts. The declared type is wrong on
  // purpose: it must have no influence on the type that is stored.
  form.set('receiptFile', new Blob([new Uint8Array(content)], { type: 'text/html' }), name);
  return session.post('/api/receipts/upload', form);
}

test('rules read a receipt as it is printed', () => {
  // "Taxi Depot" is passed over as vendor because it contains "tax", and "42 Oak Road" because it
  // starts with a digit. "Subtotal" isn't taken for the total, so 10.80 wins over 10.00. Without a
  // dollar sign "Total 12.00" gives no amount. In "2024-01-15" the pattern first fits at
  // "24-01-15", read as month 24, day 01 and year 15, hence "2015-24-01".
  const cases: [text: string, expected: object][] = [
    ['Taxi Depot\nMain Street Diner', { vendor: 'Main Street Diner', description: 'Main Street Diner - $?' }],
    ['Invoice #123\n42 Oak Road\nOak Supply', { vendor: 'Oak Supply', invoice_number: '123' }],
    ['Subtotal: $10.00\nTotal: $10.80', { amount: 10.8 }],
    ['Sub-total 72.00\nTax 6.48\nTotal $78.48', { amount: 78.48 }],
    ['$5.00 and $1,007.25', { amount: 1007.25 }],
    ['Total 12.00', { amount: null }],
    ['Date: 3/7/24', { date: '2024-03-07' }],
    ['2024-01-15', { date: '2015-24-01' }],
    ['Invoice Date: 03/04/2024', { invoice_number: 'Date' }],
    ['INVOICE # INV-1001', { invoice_number: 'INV-1001' }],
    ['Paid by VISA, change from cash', { payment_method: 'Credit Card' }],
    ['Sales Tax: $0.80', { tax_amount: 0.8 }],
    ['Due: 4/15/2025', { due_date: '2025-04-15' }],
    ['Acme\nTotal $12.50', { description: 'Acme - $12.5', confidence: 0.4 }],
  ];
  // The comparison is partial, so each case checks just the fields that it names.
  for (const [text, expected] of cases)
    assert.partialDeepStrictEqual(extractReceiptDataRules(text, 'receipt'), expected);
});

test('a receipt is filed, read, reviewed, attached to a bill and deleted', async () => {
  const vendor = (await books.post('/api/vendors', { vendorName: 'Oak Supply' })).body;
  const vendorId = vendor.vendorId ?? vendor.id;
  // The rules take this for a day that no calendar has: the receipt is stored all the same.
  const pdf = await statementPdf([['Oak Supply'], ['2024-01-15'], ['Total: $1,010.80']]);
  // The extension is in capitals and the vendor's id is text, as a form sends it; both must be
  // accepted.
  const filed = await upload(books, 'SCAN.PDF', pdf, { receipt_type: 'vendor_invoice', vendor_id: String(vendorId) });
  // The answer carries the extraction as it was read, with month 24. The row read back below has
  // null for the date, and the amount as text with two decimals.
  assert.partialDeepStrictEqual(filed.body.extracted, { vendor: 'Oak Supply', amount: 1010.8, date: '2015-24-01' });
  const id = filed.body.receipt_id;
  const path = `/api/receipts/${id}`;
  assert.partialDeepStrictEqual((await books.get(path)).body, {
    file_type: 'application/pdf',
    extracted_amount: '1010.80',
    extracted_date: null,
    vendor_name: 'Oak Supply',
  });
  // Extraction alone doesn't review a receipt: it stays pending until someone corrects it.
  const { receipts } = (await books.get(`/api/vendors/${vendorId}/receipts`)).body;
  assert.deepEqual(
    receipts.map((each: any) => [each.id, each.receipt_type, each.status]),
    [[id, 'vendor_invoice', 'pending']],
  );

  const accounts = (await books.get('/api/accounts')).body;
  const expense = accounts.find((each: any) => each.account_type === 'Expense');
  const correction = { extracted_date: '2024-01-15', assigned_account_id: expense.id };
  assert.equal((await books.patch(path, correction)).body.status, 'reviewed');
  // A limit of 0 must fall back to the usual page size, since a query limited to 0 rows would find
  // no receipt here. The account's name comes from the join.
  assert.equal(
    (await books.get('/api/receipts?status=reviewed&limit=0')).body.receipts[0].account_name,
    expense.account_name,
  );

  const bill = await books.post('/api/bills', {
    vendor_id: vendorId,
    bill_date: '2024-01-15',
    items: [{ description: 'Oak', quantity: 1, unit_price: 1010.8, account_id: expense.id }],
  });
  // This and the next helper ask the server anew at each call, so the pairs below show the state
  // after each step.
  const unlinked = async () => (await books.get('/api/receipts/unlinked')).body.map((each: any) => each.id);
  const attached = async () => (await books.get(`/api/bills/${bill.body.id}`)).body.attached_receipts.length;
  assert.deepEqual([await unlinked(), await attached()], [[id], 0]);
  assert.equal((await books.patch(`${path}/link-bill`, {})).body.error, 'bill_id is required');
  // This id passes the route's own check and is refused by the ownership check in `linkReceipt`.
  assert.equal((await books.patch(`${path}/link-bill`, { bill_id: 999_999 })).body.error, 'Bill not found');
  assert.equal((await books.patch(`${path}/link-bill`, { bill_id: bill.body.id })).status, 200);
  assert.deepEqual([await unlinked(), await attached()], [[], 1]);
  await books.patch(`${path}/unlink-bill`, {});
  assert.deepEqual([await unlinked(), await attached()], [[id], 0]);

  // The second company has the same owner, so this shows that receipts are separated by company
  // and not just by user.
  const other = await owner.createCompany();
  for (const address of [path, `${path}/file`]) assert.equal((await other.get(address)).status, 404);
  assert.equal((await other.delete(path)).body.error, 'Receipt not found');
  assert.equal((await books.delete(path)).status, 200);
  assert.equal((await books.get(`${path}/file`)).status, 404);
});

test('a file is served as what it holds, whatever its name and sender say', async () => {
  // The PNG is recognised in spite of its name, and the script has no known signature, so it
  // becomes a plain download type. The last one has the signature of HEIC but can't be converted,
  // so it keeps its own type. Confidence is 0 for all three: no model answers yet, and the rules
  // read nothing but PDFs.
  const cases: [name: string, content: Buffer, type: string][] = [
    ['scan.pdf', png, 'image/png'],
    ['photo.HEIC', Buffer.from('<script>alert(1)</script>'), 'application/octet-stream'],
    // A damaged picture of a phone.
    ['photo.heic', Buffer.from('\0\0\0\x18ftypheic\0\0\0\0mif1heic', 'latin1'), 'image/heic'],
  ];
  for (const [name, content, type] of cases) {
    const { body } = await upload(books, name, content);
    const { headers, status } = await books.get(`/api/receipts/${body.receipt_id}/file`);
    assert.deepEqual(
      [status, headers.get('content-type'), headers.get('x-content-type-options'), body.extracted.confidence],
      [200, type, 'nosniff', 0],
    );
  }
  // The content is a good picture both times: an extension that isn't allowed, or none at all, is
  // enough for a refusal.
  for (const name of ['receipt.tiff', 'receipt']) {
    const refused = await upload(books, name, png);
    assert.equal(refused.body.error, 'Invalid file type. Supported: JPG, PNG, GIF, WebP, HEIC, PDF');
  }
});

test('the language model reads pictures, and its answer is checked', async () => {
  const asked: any[] = [];
  // The stub reads this variable at each request, so a new value takes effect with the next
  // upload.
  let answer = '';
  const model = createServer(async (request, response) => {
    asked.push(await json(request));
    response.writeHead(200, { 'content-type': 'application/json' });
    // Only the two fields that `askModel` looks at are imitated.
    response.end(JSON.stringify({ stop_reason: 'end_turn', content: [{ type: 'text', text: answer }] }));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => model.close());
  // Port 0 lets the system choose a free port, which is known only once the server listens. The
  // address below must not be read earlier.
  await once(model, 'listening');
  process.env.ANTHROPIC_BASE_URL = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;
  await owner.post('/api/ai/agent-config', { byo_enabled: true, api_key: 'sk-test' });

  // One answer with several faults: prose before the object, a 30th of February, a confidence
  // above 1, and text where a list belongs. Each bad field falls back by itself, and the vendor
  // survives.
  answer = 'Here: {"vendor":"Café Ö","amount":"1,234.50","date":"2027-02-30","confidence":7,"line_items":"none"}';
  const { extracted } = (await upload(books, 'a.png', png)).body;
  assert.partialDeepStrictEqual(extracted, { vendor: 'Café Ö', date: null, confidence: 0, line_items: [] });
  assert.equal(asked[0].messages[0].content[0].source.media_type, 'image/png');

  // Without braces there is no object to parse, so the PDF goes on to the rules, whose mark is the
  // confidence of 0.4.
  answer = 'I can read nothing here.';
  const pdf = await statementPdf([['Oak Supply'], ['Total: $10.80']]);
  assert.partialDeepStrictEqual((await upload(books, 'a.pdf', pdf)).body.extracted, { amount: 10.8, confidence: 0.4 });
});
