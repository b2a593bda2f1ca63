import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startLanguageModel } from '../../../../tools/testing/language-model.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { PdfPaper } from '../../../frame/server/pdf.ts';

const server = await startTestServer();
const owner = await server.register();
const model = await startLanguageModel(owner);
const books = await owner.createCompany();

/**
 * Content-Type is left out of the headers because fetch has to write it itself, with the boundary
 * that separates the parts of the form.
 */
const scan = async (content: Buffer, name: string) => {
  const form = new FormData();
  form.append('confirmationFile', new Blob([new Uint8Array(content)]), name);
  const headers = { Authorization: `Bearer ${books.token}`, 'X-Company-ID': String(books.companyId) };
  const answer = await fetch(`${server.url}/api/travel/scan-confirmation`, { method: 'POST', headers, body: form });
  return { status: answer.status, body: (await answer.json()) as any };
};
/**
 * A real PDF with one line of text, so that the test can look for that line in what the model was
 * asked.
 */
const paper = new PdfPaper({ title: 'Confirmation' });
paper.line('Blue Cruises Inc. booking XK-77', 60, 60);
const confirmation = await paper.finish();

test('a confirmation fills a booking, and nobody takes it for an expense', async () => {
  const supplier = (await books.post('/api/travel/suppliers', { name: 'Blue Cruises' })).body.supplier_value_id;
  const rep = (await books.post('/api/sales-reps', { name: 'Ann Lee' })).body.id;
  const read = {
    supplier: 'Blue Cruises Inc.',
    guests: ['Smith, Eve', 7],
    booking_reference: 'XK-77',
    agent_name: 'Lee, Ann',
  };
  // The JSON sits in a sentence and a code fence, and has to be found there. February 31 doesn't
  // exist and 1e999 is too large for a number, so both are expected as null, while the valid end
  // date is kept.
  model.answer = () => ({
    text: `Here it is: \`\`\`${JSON.stringify({ ...read, travel_start: '2027-02-31', travel_end: '2027-03-02', gross_trip_cost: '1e999', confidence: 0.9 })}\`\`\``,
  });
  const { status, body } = await scan(confirmation, 'trip.pdf');
  assert.equal(status, 200, JSON.stringify(body));
  assert.match(
    model.asked.at(-1)!.messages[0]!.content[0].text,
    /agent invoice text:\n\nBlue Cruises Inc. booking XK-77/,
  );
  // The names match although they are written differently: "Blue Cruises Inc." finds "Blue
  // Cruises", and "Lee, Ann" finds "Ann Lee".
  assert.deepEqual([body.matched_supplier_value_id, body.matched_sales_rep_id], [supplier, rep]);
  const { travel_start, travel_end, gross_trip_cost, commission_amount } = body.extracted;
  assert.deepEqual([travel_start, travel_end, gross_trip_cost, commission_amount], [null, '2027-03-02', null, null]);
  // The receipt exists, as the booking below refers to it, but neither list of receipts may show
  // it.
  assert.deepEqual((await books.get('/api/receipts/unlinked')).body, []);
  assert.deepEqual((await books.get('/api/receipts')).body.receipts, []);
  const booking = { sales_rep_id: rep, supplier_value_id: supplier, source_receipt_id: body.receipt_id };
  assert.equal((await books.post('/api/travel/bookings', booking)).body.booking.source_receipt_id, body.receipt_id);

  // Two objects leave open which one is meant. The scan still succeeds, with no guests and a
  // confidence of 0.2.
  model.answer = () => ({ text: '{"a": 1} or {"b": 2}' });
  const unread = await scan(confirmation, 'trip.pdf');
  assert.deepEqual([unread.status, unread.body.extracted.confidence, unread.body.extracted.guests], [200, 0.2, []]);
  // A refusal by the model is answered with 502, whereas a file of the wrong kind is the caller's
  // mistake and gets 400.
  model.answer = () => ({ status: 400, text: 'no' });
  assert.equal((await scan(confirmation, 'trip.pdf')).status, 502);
  assert.equal((await scan(Buffer.from('plain'), 'trip.txt')).status, 400);
});
