/*
 * Follows one invoice's payment schedule through its routes: storing draws, reading their status,
 * changing and marking one, saving again and clearing. The steps build on each other, as the third
 * draw stored at first is the one changed, marked and matched later.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const server = await startTestServer();

test('an invoice’s draws are stored whole and are paid as far as its payments reach', async () => {
  const books = await (await server.register()).createCompany();
  const { id: customer_id } = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  const items = [{ description: 'Fence', unit_price: 300 }];
  const { id } = (await books.post('/api/invoices', { customer_id, invoice_date: '2026-03-05', items })).body;
  const path = `/api/payment-schedule/invoice/${id}`;

  const draws = [
    { amount: 100, due_date: 'Invalid Date' },
    { amount: 'soon' },
    { amount: '200.00', due_date: '2026-05-01' },
  ];
  const stored = (await books.post(path, { items: draws })).body;
  assert.deepEqual(
    stored.map((draw: any) => [draw.label, draw.amount, draw.due_date, draw.status]),
    [
      ['Payment 1', '100.00', null, 'pending'],
      ['Payment 2', '0.00', null, 'pending'],
      ['Payment 3', '200.00', '2026-05-01', 'pending'],
    ],
  );

  // Draws are covered in order: 299.99 pays the 100.00 and the empty second draw, but misses the
  // 300.00 needed for the third by a cent.
  await query('UPDATE invoices SET amount_paid = 299.99 WHERE id = $1', [id]);
  const statuses = async () => (await books.get(path)).body.map((draw: any) => draw.status);
  assert.deepEqual(await statuses(), ['paid', 'paid', 'pending']);
  // Back to 0, so that a status of paid from here on comes from the draw itself and not from the
  // invoice's payments.
  await query('UPDATE invoices SET amount_paid = 0 WHERE id = $1', [id]);

  const draw = `/api/payment-schedule/items/${stored[2].id}`;
  assert.equal((await books.patch(`${draw}/mark-paid`, { payment_id: 7 })).body.status, 'paid');
  assert.equal((await books.patch(draw, { amount: 150 })).body.amount, '150.00');
  assert.deepEqual((await books.patch(draw, {})).body, { error: 'No fields to update' });
  // Sent without an id, the draw is found again by its label and amount and keeps its row, payment
  // and status. The other two are no longer named and go.
  const again = (await books.post(path, { items: [{ label: 'Payment 3', amount: 150 }] })).body;
  assert.deepEqual([again.length, again[0].id, again[0].payment_id, again[0].status], [1, stored[2].id, 7, 'paid']);

  const stranger = await (await server.register()).createCompany();
  assert.equal((await stranger.patch(draw, { amount: 1 })).status, 404);
  assert.equal((await stranger.post(path, { items: [] })).status, 404);
  assert.equal((await books.post(`/api/payment-schedule/bill/${id}`, { items: [] })).status, 400);
  assert.deepEqual((await books.post(path, { items: [] })).body, []);
});
