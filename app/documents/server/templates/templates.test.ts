/*
 * Checks templates and custom fields through HTTP calls to one test server, which both tests share
 * along with its owner. Each test creates a company of its own, so the rows of one can't disturb
 * the other. Within a test the order matters, because later checks build on the names and defaults
 * that earlier calls left.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();
const owner = await server.register();

test('one template is the default of its kind, and a refused change leaves all as they were', async () => {
  const books = await owner.createCompany();
  // Each template asks to be the default, so each creation puts clearDefault to work.
  const create = (name: string, template_kind: string) =>
    books.post('/api/invoice-templates', { name, template_kind, is_default: true });
  const defaults = async () =>
    (await books.get('/api/invoice-templates')).body
      .filter((template: any) => template.is_default)
      .map((template: any) => template.name)
      .sort();
  const plain = (await create('Plain', 'invoice')).body;
  assert.equal('company_id' in plain, false);
  await create('Both', 'both');
  // A new default for 'both' displaces only another of kind 'both', so the invoice default stays.
  assert.deepEqual(await defaults(), ['Both', 'Plain']);
  // The old defaults are cleared before the insert fails on the name. That both are still there
  // afterwards shows that the transaction was rolled back.
  assert.equal((await create('Plain', 'invoice')).status, 409);
  assert.deepEqual(await defaults(), ['Both', 'Plain']);
  // A default for invoices displaces those of kind 'invoice' and of kind 'both', which leaves one.
  await create('Letter', 'invoice');
  assert.deepEqual(await defaults(), ['Letter']);
  await books.patch(`/api/invoice-templates/${plain.id}`, { is_default: true, description: null });
  assert.deepEqual(await defaults(), ['Plain']);

  const taken = await books.patch(`/api/invoice-templates/${plain.id}`, { name: 'Letter' });
  assert.deepEqual([taken.status, taken.body.error], [409, 'A template with this name already exists']);
  // Colours end up in the styles of pages, so a value that isn't written as a colour must be
  // refused.
  const unsafe = { style_config: { brand_color: 'red;}</style><script>' } };
  assert.equal((await books.patch(`/api/invoice-templates/${plain.id}`, unsafe)).status, 400);
  // Only 'Both' serves estimates; 'Plain' and 'Letter' are for invoices.
  assert.equal((await books.get('/api/invoice-templates?kind=estimate')).body.length, 1);
  assert.equal((await books.get('/api/invoice-templates/plain')).body.error, 'Template not found');
  // To another company the template doesn't exist, hence 404.
  const stranger = await (await server.register()).createCompany();
  assert.equal((await stranger.delete(`/api/invoice-templates/${plain.id}`)).status, 404);
});

test('fields keep the key of their first label, and two with one label get two keys', async () => {
  const books = await owner.createCompany();
  const create = (field_label: string, more = {}) =>
    books.post('/api/invoice-template-fields', { field_label, field_type: 'text', ...more });
  // Sent at the same moment to exercise the lock on the company's row. Either call may win, so the
  // results are sorted before they are compared.
  const [first, second] = await Promise.all([create('Booking #'), create('Booking #')]);
  assert.deepEqual([first.body.field_key, second.body.field_key].sort(), ['booking', 'booking_2']);
  assert.deepEqual([first.body.display_order, second.body.display_order].sort(), [0, 1]);
  const path = `/api/invoice-template-fields/${first.body.id}`;
  // The 'x' is no integer and is ignored, while the other two changes still take effect.
  const changed = (await books.patch(path, { field_label: 'Voucher', is_active: false, display_order: 'x' })).body;
  assert.deepEqual(
    [changed.field_label, changed.field_key, changed.is_active],
    ['Voucher', first.body.field_key, false],
  );
  assert.equal((await create('#!')).body.error, 'field_label must contain at least one alphanumeric character');
  assert.match((await create('Site', { field_type: 'colour' })).body.error, /^field_type must be one of: text, /);
  assert.equal((await books.patch(path, { field_scope: 'page' })).body.error, 'invalid field_scope');
});
