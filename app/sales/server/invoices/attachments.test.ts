/*
 * Checks attachments and invoice notes over HTTP against a running test server. The tests share
 * the server and one registered owner, but each creates its own companies, so that lists and audit
 * entries don't mix. `billed` prepares an invoice and answers its path, on which the later
 * requests build.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const owner = await server.register();

async function billed(books: CompanySession): Promise<string> {
  const { id: customer_id } = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  const items = [{ description: 'Rolls', quantity: 1, unit_price: 12 }];
  const saved = await books.post('/api/invoices', { customer_id, invoice_date: '2026-01-05', items, notes: 'Thanks' });
  return `/api/invoices/${saved.body.id}`;
}

/**
 * Content-Type is left out on purpose: `fetch` sets it for a form, together with the boundary that
 * separates the parts.
 */
const headersOf = (books: CompanySession) => ({
  Authorization: `Bearer ${books.token}`,
  'X-Company-ID': String(books.companyId),
});

/**
 * Without a name the form holds a text field only, which gives a valid multipart request that has
 * no file.
 */
async function upload(books: CompanySession, invoice: string, name?: string, content: BlobPart = 'signed') {
  const form = new FormData();
  if (name) form.append('file', new Blob([content], { type: 'application/pdf' }), name);
  else form.append('note', 'no file');
  const init = { method: 'POST', headers: headersOf(books), body: form };
  const answer = await fetch(`${server.url}${invoice}/attachments`, init);
  return { status: answer.status, body: (await answer.json()) as any };
}

test('files stay with their invoice, under their names, and out of reach for others', async () => {
  const books = await owner.createCompany();
  // The second invoice belongs to another company of the same owner. What is refused below is
  // therefore refused for the company in the header, not for the user.
  const [invoice, other] = [await billed(books), await billed(await owner.createCompany())];
  // Umlaut, sharp s, space and capital extension must all survive the upload. The size of 6
  // expected below is the byte length of `signed`.
  const name = 'Größe 12.PDF';
  const { status, body: file } = await upload(books, invoice, name);
  assert.deepEqual([status, file.file_name, file.file_size, file.file_type], [201, name, 6, 'application/pdf']);
  // One case for each reason to refuse. The last file has 15,728,641 bytes, a single byte over the
  // limit.
  const refusals = [
    [
      await upload(books, invoice, 'page.webp'),
      400,
      'Invalid file type. Supported: PDF, images, Word, Excel, CSV, Text',
    ],
    [await upload(books, invoice), 400, 'No file uploaded'],
    [await upload(books, other, 'a.txt'), 404, 'Invoice not found'],
    [
      await upload(books, invoice, 'a.txt', new Uint8Array(15 * 1024 * 1024 + 1)),
      413,
      'File too large. Maximum 15MB allowed.',
    ],
  ] as const;
  for (const [answer, expected, error] of refusals) assert.deepEqual(answer, { status: expected, body: { error } });
  // The refused uploads have left nothing behind.
  assert.deepEqual((await books.get(`${invoice}/attachments`)).body, [file]);
  assert.deepEqual((await books.get(`${other}/attachments`)).body, []);

  const path = `${invoice}/attachments/${file.id}`;
  const download = await fetch(server.url + path, { headers: headersOf(books) });
  assert.equal(await download.text(), 'signed');
  // The name comes back percent-encoded as UTF-8: `%C3%B6` is ö, `%C3%9F` is ß and `%20` the
  // space.
  assert.match(
    download.headers.get('Content-Disposition')!,
    /^attachment; .*filename\*=UTF-8''Gr%C3%B6%C3%9Fe%2012\.PDF$/,
  );
  const missing = { error: 'Attachment not found' };
  assert.deepEqual((await books.get(`${other}/attachments/${file.id}`)).body, missing);
  assert.equal((await books.delete(path)).body.message, 'Attachment deleted successfully');
  // Deleting a second time finds nothing.
  assert.deepEqual((await books.delete(path)).body, missing);
  const { rows } = await query<{ summary: string }>(
    `SELECT changes::jsonb->>'summary' AS summary FROM accounting_audit_log
     WHERE company_id = $1 AND entity_type = 'invoice' AND action = 'update' ORDER BY id`,
    [books.companyId],
  );
  // Exactly two entries in the order of writing: neither the refused uploads nor the failed
  // deletion are logged.
  assert.deepEqual(
    rows.map((row) => row.summary),
    [`Attachment added: ${name}`, `Attachment removed: ${name}`],
  );
});

test('either note is edited without the other', async () => {
  const books = await owner.createCompany();
  const invoice = await billed(books);
  const save = async (body: object) => (await books.patch(`${invoice}/notes`, body)).body;
  const id = Number(invoice.split('/').at(-1));
  // `Thanks` was set by `billed` and must outlast a request that names only the other field.
  assert.deepEqual(await save({ internal_notes: 'Pays late' }), { id, notes: 'Thanks', internal_notes: 'Pays late' });
  // An empty text clears a note, while a field left out keeps its value. With neither field there
  // is nothing to save, which is an error.
  assert.deepEqual(await save({ notes: '' }), { id, notes: '', internal_notes: 'Pays late' });
  assert.deepEqual(await save({}), { error: 'No fields to update' });
});
