/*
 * Exercises the custom field routes with two companies of the same user; the second shows that
 * neither definitions nor values cross over. The tests share these companies but define fields for
 * different kinds of records, so their names don't collide.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const user = await (await startTestServer()).register();
const session = await user.createCompany();
const elsewhere = await user.createCompany();

const definitions = '/api/custom-fields/definitions';

/**
 * The server's error serves as the assertion's message, so a failed setup shows its cause.
 */
async function define(entityType: string, fieldName: string, further: object = {}) {
  const { status, body } = await session.post(definitions, { entityType, fieldName, ...further });
  assert.equal(status, 200, body.error);
  return body;
}

test('fields are defined once for each kind of record', async () => {
  const field = await define('invoice', ' Site ', { fieldType: 'dropdown', fieldOptions: ['North', 'South'] });
  assert.deepEqual([field.field_name, field.field_options, field.is_active], ['Site', ['North', 'South'], true]);
  // Shows two things at once: the name is free for another kind of record, and an unknown type
  // becomes text.
  assert.equal((await define('bill', 'Site', { fieldType: 'colour' })).field_type, 'text');

  const taken = 'A custom field with that name already exists for this entity type';
  await expectRefusal(session.post(definitions, { entityType: 'invoice', fieldName: 'Site' }), 409, taken);
  await expectRefusal(session.post(definitions, { fieldName: 'x' }), 400, 'entityType and fieldName are required');
  await expectRefusal(
    session.post(definitions, { entityType: 'employee', fieldName: 'x' }),
    400,
    'entityType must be one of: invoice, estimate, bill, customer, vendor, transaction',
  );

  const path = `${definitions}/${field.id}`;
  // The null counts as not sent, while the empty list is a value and replaces the options.
  const renamed = await session.put(path, { fieldName: 'Place', fieldOptions: [], isRequired: null });
  assert.deepEqual([renamed.body.field_name, renamed.body.field_options], ['Place', []]);
  await expectRefusal(elsewhere.put(path, { fieldName: 'Mine' }), 404, 'Custom field definition not found');
  const listed = (await session.get(`${definitions}?entityType=invoice`)).body;
  assert.deepEqual(
    listed.map((each: { field_name: string }) => each.field_name),
    ['Place'],
  );
});

test('a record shows what it holds in active fields', async () => {
  const colour = await define('customer', 'Colour');
  // Sorts before Colour, whose order is 0 by default; by name alone Colour would come first.
  const size = await define('customer', 'Size', { displayOrder: -1 });
  const vendorField = await define('vendor', 'Colour');
  const path = '/api/custom-fields/values/customer/7';
  const save = (...fields: [definitionId: number, value: unknown][]) =>
    session.post(path, { fields: fields.map(([definitionId, value]) => ({ definitionId, value })) });
  const shown = async (from = session) =>
    (await from.get(path)).body.map((each: any) => `${each.field_name}=${each.field_value}`);

  // Five entries give two rows: the vendor's field and the unknown id are skipped, and the later
  // Colour replaces the earlier. The 0 must survive as a value and not pass for empty.
  const saved = await save([colour.id, 'red'], [size.id, 0], [vendorField.id, 'x'], [999999, 'x'], [colour.id, 'blue']);
  assert.equal(saved.body.length, 2);
  assert.deepEqual(await shown(), ['Size=0', 'Colour=blue']);
  // An empty text clears Size, and Colour, which isn't sent, keeps its value.
  await save([size.id, '']);
  assert.deepEqual(await shown(), ['Colour=blue']);

  // Switching a field off only hides its values; they are back as soon as it is active again.
  await session.put(`${definitions}/${colour.id}`, { isActive: false });
  assert.deepEqual(await shown(), []);
  await session.put(`${definitions}/${colour.id}`, { isActive: true });
  // The other company asks for the same record number and gets nothing.
  assert.deepEqual([await shown(), await shown(elsewhere)], [['Colour=blue'], []]);
  await session.delete(`${definitions}/${colour.id}`);
  assert.deepEqual(await shown(), []);
  await expectRefusal(session.post(path, {}), 400, 'fields must be an array of {definitionId, value}');
});
