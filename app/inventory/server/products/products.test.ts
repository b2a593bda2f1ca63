/*
 * Exercises the product and category routes over HTTP against a started test server, with a few
 * direct queries to find account ids. One registered user and one second company are shared by the
 * tests; each test then opens a fresh company of its own through shop, so that it can compare
 * whole lists without seeing what another test left behind. The second company serves as the
 * stranger whose ids and requests must be refused. Within a test the steps build on each other, so
 * moving one usually changes what later ones expect.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

/**
 * The server is started and the user registered once, while the module loads, before a test runs.
 */
const user = await (await startTestServer()).register();
/**
 * Belongs to the same user as the shops do, so a refusal here shows that the company separates
 * records, not the user. Tests leave products in it, so its lists should not be compared as a
 * whole.
 */
const elsewhere = await user.createCompany();

/**
 * Gives a test an empty catalogue in a new company, with short ways to add a product and to list
 * the names.
 */
async function shop() {
  const session = await user.createCompany();
  // The price of 10 is only a default, since the fields in `more` are spread after it and replace
  // it. The status is asserted with the server's error as the message, so a failed setup shows the
  // refusal itself instead of a bare number.
  const add = async (name: string, more: object = {}) => {
    const { status, body } = await session.post('/api/products', { name, unit_price: 10, ...more });
    assert.equal(status, 200, body.error);
    return body;
  };
  // Keeps the order in which the server answers, so a comparison with a list of names also tests
  // the sorting by name.
  const names = async (filter = '') =>
    (await session.get(`/api/products${filter}`)).body.map((product: { name: string }) => product.name);
  return { session, add, names };
}

test('a product is created with sound defaults, changed in part and deleted', async () => {
  const { session, add, names } = await shop();
  // Each odd value tests one rule: the spaces around the name are cut off, a cost of 0 and an
  // empty SKU are stored as null, a duration of 0 becomes 60, and the foreign company_id is
  // ignored.
  const mug = await add(' Mug ', { cost: 0, sku: '', default_duration_minutes: 0, company_id: elsewhere.companyId });
  const { name, product_type, unit_price, cost, sku, is_taxable, track_inventory, is_active } = mug;
  // Amounts are compared as text because decimals leave the server as strings with two places, so
  // 10 comes back as '10.00'.
  assert.deepEqual(
    { name, product_type, unit_price, cost, sku, is_taxable, track_inventory, is_active },
    {
      ...{ name: 'Mug', product_type: 'service', unit_price: '10.00', cost: null, sku: null },
      ...{ is_taxable: true, track_inventory: false, is_active: true },
    },
  );
  assert.deepEqual([mug.default_duration_minutes, mug.company_id], [60, session.companyId]);
  await add('Cup', { sku: 'C-1' });
  const taken = 'A product with this SKU already exists';
  // The two requests belong together: 'C-1' is refused for a second product of this company, yet
  // accepted in another one, because the unique index spans company and SKU.
  await expectRefusal(session.put(`/api/products/${mug.id}`, { sku: 'C-1' }), 400, taken);
  assert.equal((await elsewhere.post('/api/products', { name: 'Cup', unit_price: 1, sku: 'C-1' })).status, 200);

  // The list's whole record with one change, as the page sends it.
  const [, listed] = (await session.get('/api/products')).body;
  // The second entry is the mug, as Cup sorts before Mug. The price 12.345 is rounded to 12.35,
  // while current_cost, id and company_id come along in the body without being written. The
  // record's updated_at still matches here, so the change is accepted.
  const { body: changed } = await session.put(`/api/products/${mug.id}`, {
    ...{ ...listed, is_active: false, unit_price: '12.345', current_cost: 99, id: 1, company_id: elsewhere.companyId },
  });
  assert.deepEqual(
    [changed.id, changed.name, changed.is_active, changed.unit_price, changed.current_cost, changed.company_id],
    [mug.id, 'Mug', false, '12.35', null, session.companyId],
  );
  // The same listed record is sent again, but the change above has given the product a newer
  // updated_at, so the copy now counts as outdated and is answered with 409.
  await expectRefusal(session.put(`/api/products/${mug.id}`, listed), 409, /Somebody else has changed this/);
  // active_only=false does not mean inactive ones only; it lifts the filter, and both products
  // appear.
  assert.deepEqual(
    [await names('?active_only=true'), await names('?active_only=false'), await names('?status=inactive')],
    [['Cup'], ['Cup', 'Mug'], ['Mug']],
  );
  // Both parameters at once: status has the last word, so the inactive mug is listed although
  // active_only is set.
  assert.deepEqual(await names('?status=all&active_only=true'), ['Cup', 'Mug']);

  const required = 'Name and unit price are required';
  // Covers nothing at all, a name without a price, and a price with a name of spaces, which counts
  // as empty once trimmed.
  for (const body of [{}, { name: 'A' }, { name: ' ', unit_price: 1 }])
    await expectRefusal(session.post('/api/products', body), 400, required);
  // An update may leave the name out, but it may not carry an empty one.
  await expectRefusal(session.put(`/api/products/${mug.id}`, { name: '' }), 400, required);
  // A product of another company is answered like one that does not exist, so the reply does not
  // reveal that the id is in use.
  await expectRefusal(elsewhere.put(`/api/products/${mug.id}`, { name: 'Theirs' }), 404, 'Product not found');
  await expectRefusal(elsewhere.delete(`/api/products/${mug.id}`), 404, 'Product not found');
  assert.equal((await session.delete(`/api/products/${mug.id}`)).body.message, 'Product deleted successfully');
  assert.deepEqual(await names(), ['Cup']);
});

test('ids of other companies are refused', async () => {
  const { session } = await shop();
  const { body: foreign } = await elsewhere.post('/api/products', { name: 'Foreign', unit_price: 1 });
  // The smallest account id stands for an account of the other company; which one it is does not
  // matter, only whose it is. This relies on a new company having accounts from the start.
  const { rows } = await query('SELECT min(id) AS id FROM accounts WHERE company_id = $1', [elsewhere.companyId]);
  const product = { name: 'Mug', unit_price: 1 };
  await expectRefusal(session.post('/api/products', { ...product, parent_id: foreign.id }), 404, 'Product not found');
  // The accounts do exist, so a foreign key alone would accept them; the refusal has to come from
  // the comparison with the company.
  for (const column of ['income_account_id', 'expense_account_id', 'asset_account_id'])
    await expectRefusal(session.post('/api/products', { ...product, [column]: rows[0].id }), 404, 'Account not found');
});

test('sub-items go down to the third level and never in a circle', async () => {
  const { session, add } = await shop();
  const category = (await session.post('/api/product-categories', { name: 'Kitchen' })).body;
  const top = await add('Top', { category_id: category.id });
  // No category is given, so Middle takes over the one of Top.
  const middle = await add('Middle', { parent_id: top.id });
  // An explicit null is treated like a category left out: Bottom inherits through Middle what
  // Middle got from Top.
  const bottom = await add('Bottom', { parent_id: middle.id, category_id: null });
  assert.deepEqual([middle.category_id, bottom.category_id], [category.id, category.id]);
  const tooDeep = 'Sub-item hierarchy max depth is 3 levels';
  // Bottom stands on level 3, so an item beneath it would be on level 4.
  await expectRefusal(
    session.post('/api/products', { name: 'Lower', unit_price: 1, parent_id: bottom.id }),
    400,
    tooDeep,
  );
  const other = await add('Other');
  // Counts what hangs below the moved item, too: Other is level 1, Top would be level 2, and
  // Middle and Bottom would follow on 3 and 4.
  await expectRefusal(session.put(`/api/products/${top.id}`, { parent_id: other.id }), 400, tooDeep);
  // The circle is tried at each distance: the item itself, its sub-item and the sub-item of that.
  for (const parent of [top, middle, bottom])
    await expectRefusal(session.put(`/api/products/${top.id}`, { parent_id: parent.id }), 400, /under itself/);
  // The counterpart to the refused move: Middle takes only Bottom along, which ends on level 3 and
  // is still allowed.
  assert.equal((await session.put(`/api/products/${middle.id}`, { parent_id: other.id })).status, 200);
});

test('categories file products and keep what a request leaves out', async () => {
  const { session, add, names } = await shop();
  // This time the account belongs to the session's own company, so the category may name it.
  const { rows } = await query('SELECT min(id) AS id FROM accounts WHERE company_id = $1', [session.companyId]);
  const { status, body: category } = await session.post('/api/product-categories', {
    name: ' Kitchen ',
    description: 'For cooks',
    default_income_account_id: rows[0].id,
  });
  assert.deepEqual([status, category.name, category.default_income_account_id], [201, 'Kitchen', rows[0].id]);
  const path = `/api/product-categories/${category.id}`;
  const taken = 'A category with that name already exists';
  await expectRefusal(session.post('/api/product-categories', { name: 'Kitchen' }), 400, taken);
  await expectRefusal(session.post('/api/product-categories', { name: ' ' }), 400, 'Category name is required');
  await add('Mug', { category_id: category.id });
  await add('Pen');
  // Three meanings of one parameter: an id selects that category, 'none' selects products without
  // one, and an empty value does not filter at all.
  assert.deepEqual(
    [await names(`?category_id=${category.id}`), await names('?category_id=none'), await names('?category_id=')],
    [['Mug'], ['Pen'], ['Mug', 'Pen']],
  );

  // The blank name leaves 'Kitchen' in place and is_active stays true, but the description and the
  // income account, which this request does not mention, are expected to be null afterwards.
  const { body: changed } = await session.patch(path, { name: ' ', sort_order: 3 });
  assert.deepEqual(
    [changed.name, changed.sort_order, changed.is_active, changed.description, changed.default_income_account_id],
    ['Kitchen', 3, true, null, null],
  );
  const [listed] = (await session.get('/api/product-categories')).body;
  // item_count is 1 for the mug alone, as the pen has no category.
  assert.deepEqual([listed.id, listed.item_count, listed.default_class_name], [category.id, 1, null]);
  await expectRefusal(elsewhere.delete(path), 404, 'Category not found');
  // Deleting a category keeps its products. The one that was filed there is counted in the answer
  // and then shows up under 'none' beside the pen.
  assert.deepEqual((await session.delete(path)).body, { success: true, items_uncategorized: 1 });
  assert.deepEqual(await names('?category_id=none'), ['Mug', 'Pen']);
});

test('a group has members in their order, but neither itself nor a subtotal', async () => {
  const { session, add } = await shop();
  // Created one after the other, so the ids rise from set to mug to gift. The members are later
  // sent as gift, mug, which makes their order differ from that of the ids.
  const [set, mug, gift] = [
    await add('Set', { product_type: 'group' }),
    await add('Mug'),
    await add('Gift', { product_type: 'group' }),
  ];
  const path = `/api/products/${set.id}/group-components`;
  // Replaces the whole member list with the given ids in that order, each with a quantity of 1.5;
  // `more` adds fields of the group itself beside the components.
  const replace = (ids: number[], more: object = {}) =>
    session.put(path, { components: ids.map((id) => ({ member_product_id: id, default_quantity: '1.5' })), ...more });
  assert.equal((await replace([gift.id, mug.id], { print_group_components: false })).status, 200);
  const { body } = await session.get(path);
  assert.deepEqual([body.name, body.print_group_components], ['Set', false]);
  // The quantity comes back as '1.5000', with the four decimals of its column, and the members
  // stand in the order in which they were sent.
  assert.deepEqual(
    body.components.map((member: any) => [member.name, member.default_quantity, member.unit_price]),
    [
      ['Gift', '1.5000', '10.00'],
      ['Mug', '1.5000', '10.00'],
    ],
  );
  // By name the list runs Gift, Mug, Set, so the third entry is the group.
  const [, , listed] = (await session.get('/api/products')).body;
  // In the product list members arrive inside JSON, where the quantity is the number 1.5 and not
  // the text '1.5000' of the request above.
  assert.deepEqual(listed.group_members[1], { member_product_id: mug.id, quantity: 1.5 });

  const within = `/api/products/${gift.id}/group-components`;
  const member = (id: number) => ({ components: [{ member_product_id: id, default_quantity: 1 }] });
  // Set already holds Gift, so putting Set into Gift would close a loop over two groups. The next
  // line tries the direct case, a group within itself.
  await expectRefusal(session.put(within, member(set.id)), 400, /cannot contain itself/);
  await expectRefusal(replace([set.id]), 400, /cannot contain itself/);
  await expectRefusal(replace([(await add('Total', { product_type: 'subtotal' })).id]), 400, /cannot be a member/);
  await expectRefusal(elsewhere.get(path), 404, 'Group product not found');
  // The mug is still a member of Set, and that reference blocks its deletion. The step therefore
  // also depends on the refused replacements above having left the earlier member list alone.
  await expectRefusal(session.delete(`/api/products/${mug.id}`), 400, /Mark it as inactive/);
});
