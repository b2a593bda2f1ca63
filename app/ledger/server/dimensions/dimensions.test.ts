/*
 * Exercises tracking from the outside and from within: dimensions, values, classes and settings
 * through requests to a test server, assignments and tags through direct calls inside
 * transactions. The tests share one registered user, but open or insert a company of their own, so
 * that caps, names and switches of one do not disturb another. A further company, elsewhere, plays
 * the stranger whose records must stay out of reach. Several tests compare two views of the same
 * data after each change, since the older lists and switches have to agree with the dimensions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { database, query, transaction } from '../../../frame/server/database.ts';
import { createTransaction } from '../journal/journal.ts';
import { completeBuiltInDimensions } from './built-in-dimensions.ts';
import { readTags, saveTags } from './tags.ts';
import {
  buildFullAssignmentList,
  copyTrackingAssignments,
  fetchTrackingAssignments,
  syncTrackingAssignments,
  validateRequiredDimensions,
} from './tracking-assignments.ts';

const user = await (await startTestServer()).register();
/**
 * Shared by the tests that check the border between companies. Its records are foreign to the
 * sessions that the tests open for themselves.
 */
const elsewhere = await user.createCompany();

// Follows the keys made from labels first, then the cap, which counts enabled dimensions and not
// existing ones.
test('a company defines up to five dimensions of its own', async () => {
  const session = await user.createCompany();
  const create = (label_singular: string) => session.post('/api/tracking-dimensions', { label_singular });
  const refused = async (label: string, error: string) => expectRefusal(create(label), 400, error);

  const project = await create(' Project ');
  const { dimension_key, label_singular, label_plural, is_enabled, is_built_in, display_order } = project.body;
  // The key, the plural and the position are derived. The position is one above the highest in the
  // company, which is 1 before this, so it becomes 2.
  assert.deepEqual(
    [project.status, dimension_key, label_singular, label_plural, is_enabled, is_built_in, display_order],
    [201, 'project', 'Project', 'Projects', true, false, 2],
  );
  // The same label is allowed twice. The key "project" is taken, so the second dimension gets the
  // first suffix, which is 2.
  assert.equal((await create('Project')).body.dimension_key, 'project_2');
  // The umlaut is reduced to its base letter, the hyphen and the blank become underscores, and the
  // one left by the exclamation mark is cut off the end.
  assert.equal((await create('Über-Region 7!')).body.dimension_key, 'uber_region_7');
  await refused('Class', "'class' is a reserved dimension key — pick a different label");
  // A label of signs alone passes as a label but leaves an empty key, so its message differs from
  // that for a blank label.
  await refused('?!', 'label_singular must contain at least one alphanumeric character');
  await refused('  ', 'label_singular is required');
  // With Project twice and the region, these two make five enabled dimensions, so the next one
  // meets the cap.
  await create('Four');
  await create('Five');

  const cap = 'Cap reached: 5 enabled custom dimensions max. Disable one before adding another.';
  await refused('Six', cap);
  const path = `/api/tracking-dimensions/${project.body.id}`;
  // Switching Project off frees a place although it still exists. Six takes that place, so Project
  // cannot be switched on again.
  await session.patch(path, { is_enabled: false });
  assert.equal((await create('Six')).status, 201);
  await expectRefusal(session.patch(path, { is_enabled: true }), 400, cap);
  const { body } = await session.get('/api/tracking-dimensions');
  // Eight dimensions are listed: class, location and six of the company's own, of which five are
  // enabled.
  assert.deepEqual([body.custom_enabled_count, body.at_cap, body.dimensions.length], [5, true, 8]);
  assert.deepEqual((await session.delete(path)).body, { message: 'Dimension deleted' });
  await expectRefusal(elsewhere.delete(path), 404, 'Dimension not found');
});

// Changes are made by turns through the older list and through the values, and after them both are
// read and compared.
test('classes are the values of their dimension, whichever screen changes them', async () => {
  const session = await user.createCompany();
  const { companyId, accounts } = await openBooks(session.companyId);
  const { dimensions } = (await session.get('/api/tracking-dimensions')).body;
  // Dimensions come sorted by position, and class is the first of them.
  const values = `/api/tracking-dimensions/${dimensions[0].id}/values`;
  /** Both lists as "Parent>Name", inactive ones in brackets; they must agree. */
  const state = async () => {
    const read = async (path: string) =>
      (await session.get(path)).body.map((row: any) => {
        const name = [row.parent_name, row.name].filter(Boolean).join('>');
        return row.is_active ? name : `(${name})`;
      });
    const classes = await read('/api/classes');
    // Compares names, parents and active flags in order, so the two lists must also sort alike.
    assert.deepEqual(classes, await read(values));
    return classes;
  };

  const shop = (await session.post('/api/classes', { name: ' Shop ' })).body;
  // The answer carries two ids: web.id names the value and web.legacy_id the class behind it. Each
  // path below needs its own kind.
  const web = (await session.post(values, { name: 'Web', parent_id: null })).body;
  await session.put(`/api/classes/${web.legacy_id}`, { parent_id: shop.id });
  assert.deepEqual(await state(), ['Shop', 'Shop>Web']);
  await session.patch(`${values}/${web.id}`, { is_active: false });
  await session.put(`/api/classes/${shop.id}`, { name: 'Store' });
  // Web is shown under the new name of its parent because it refers to it by id. The flag that was
  // set on the value shows in the class list too.
  assert.deepEqual(await state(), ['Store', '(Store>Web)']);

  await expectRefusal(session.post('/api/classes', { name: ' ' }), 400, 'Class name is required');
  await expectRefusal(session.post('/api/classes', { name: 'Web' }), 409, 'A class with this name already exists');
  await expectRefusal(elsewhere.put(`/api/classes/${shop.id}`, { name: 'Mine' }), 404, 'Class not found');
  // Web lies under this class, so the move would close a circle.
  assert.equal((await session.put(`/api/classes/${shop.id}`, { parent_id: web.legacy_id })).status, 400);

  // Only the class of Shop, now called Store, gets onto a journal line. This is why the list
  // refuses to delete it below, while Web can go.
  await createTransaction(companyId, null, { transaction_date: '2025-01-01' }, [
    { account_id: accounts.Rent, debit: 10, class_id: shop.id },
    { account_id: accounts.Checking, credit: 10 },
  ]);
  const inUse = 'Cannot delete class that is assigned to transactions. Deactivate it instead.';
  await expectRefusal(session.delete(`/api/classes/${shop.id}`), 400, inUse);
  assert.deepEqual(await state(), ['Store', '(Store>Web)']);
  assert.deepEqual((await session.delete(`${values}/${web.id}`)).body, { message: 'Value deleted' });
  assert.deepEqual(await state(), ['Store']);

  // The class stays on its journal line when its value goes.
  const [store] = (await session.get(values)).body;
  assert.equal((await session.delete(`${values}/${store.id}`)).status, 200);
  // Reads the class list alone. The two lists differ from here on, so the comparison in state
  // would fail.
  assert.deepEqual(
    (await session.get('/api/classes')).body.map((row: { name: string }) => row.name),
    ['Store'],
  );
});

test('the switches of class and location are those of their dimensions', async () => {
  const session = await user.createCompany();
  // Asserts on each call that the enabled flags of the dimensions equal the company's switches,
  // then returns them with the ids.
  const state = async () => {
    const { dimensions } = (await session.get('/api/tracking-dimensions')).body;
    const { track_classes, track_locations } = (await session.get('/api/tracking-settings')).body;
    assert.deepEqual(
      dimensions.map((dimension: { is_enabled: boolean }) => dimension.is_enabled),
      [track_classes, track_locations],
    );
    return { ids: dimensions.map((dimension: { id: number }) => dimension.id), track_classes, track_locations };
  };
  // A new company starts with both switched off.
  const { ids, ...settings } = await state();
  assert.deepEqual(settings, { track_classes: false, track_locations: false });
  // The second id is that of location. Here the change comes from the dimension and must reach the
  // settings.
  await session.patch(`/api/tracking-dimensions/${ids[1]}`, { is_enabled: true });
  assert.equal((await state()).track_locations, true);
  // The opposite direction. The body leaves out track_locations, which counts as off, so the
  // location that was just switched on is switched off again.
  const saved = await session.put('/api/tracking-settings', { track_classes: true });
  assert.deepEqual(saved.body, { track_classes: true, track_locations: false });
  await state();
  const builtIn = 'Built-in dimensions cannot be deleted. Disable instead.';
  await expectRefusal(session.delete(`/api/tracking-dimensions/${ids[0]}`), 400, builtIn);
});

// Builds the chain Top, Middle, Low, which fills the three levels, and then tries to go beyond it
// by adding and by moving.
test('values nest three levels deep and never in a circle', async () => {
  const session = await user.createCompany();
  const dimension = (await session.post('/api/tracking-dimensions', { label_singular: 'Region' })).body;
  const path = `/api/tracking-dimensions/${dimension.id}/values`;
  const add = (name: string, parent_id: number | null = null) => session.post(path, { name, parent_id });
  const top = (await add('Top')).body;
  const middle = (await add('Middle', top.id)).body;
  const low = (await add('Low', middle.id)).body;
  const tooDeep = 'Values can be nested 3 levels deep at most.';
  // Low is on level 3, so a value under it would be on level 4.
  await expectRefusal(add('Lowest', low.id), 400, tooDeep);
  // This one would stand at the top level while the existing Low is under Middle. Names are unique
  // in the whole dimension and not just under one parent.
  await expectRefusal(add('Low'), 409, 'This dimension already has a value with this name');
  const other = (await add('Other')).body;
  // Nothing is deep about Other itself, but Top brings two levels along: it would stand on level 2
  // and Low on level 4.
  await expectRefusal(session.patch(`${path}/${top.id}`, { parent_id: other.id }), 400, tooDeep);
  const circle = 'A value cannot be placed under itself or under one of its own values.';
  await expectRefusal(session.patch(`${path}/${top.id}`, { parent_id: low.id }), 400, circle);
  // Middle and Low are two levels high, so under Other they end on level 3 and fit. Name and
  // parent change in one request.
  const moved = await session.patch(`${path}/${middle.id}`, { name: 'Centre', parent_id: other.id });
  assert.deepEqual([moved.body.name, moved.body.parent_id], ['Centre', other.id]);
});

// Follows a list of pairs from the form to the stored assignments, then to a copy on another
// record, and last through a save after a dimension was switched off.
test('a save turns class, location and pairs into the record’s whole state', async () => {
  const session = await user.createCompany();
  const { companyId } = session;
  const { dimensions } = (await session.get('/api/tracking-dimensions')).body;
  await session.put('/api/tracking-settings', { track_classes: true, track_locations: true });
  const region = (await session.post('/api/tracking-dimensions', { label_singular: 'Region', is_required: true })).body;
  const north = (await session.post(`/api/tracking-dimensions/${region.id}/values`, { name: 'North' })).body;
  const [shop, web] = [
    (await session.post('/api/classes', { name: 'Shop' })).body,
    (await session.post('/api/classes', { name: 'Web' })).body,
  ];
  const classValues = (await session.get(`/api/tracking-dimensions/${dimensions[0].id}/values`)).body;
  // Values with equal positions are sorted by name, so Shop comes before Web.
  const [shopValue, webValue] = classValues.map((value: { id: number }) => value.id);
  const pair = (dimension_id: number, value_id: unknown) => ({ dimension_id, value_id });

  // The class id says Web while the pair says Shop, and the id wins. North is no value of
  // location, so that pair is dropped. The text id for region is read as a number, and the pair
  // without a value does not undo it.
  const full = await buildFullAssignmentList(companyId, web.id, null, [
    pair(dimensions[0].id, shopValue),
    pair(dimensions[1].id, north.id),
    pair(region.id, String(north.id)),
    pair(region.id, null),
  ]);
  assert.deepEqual(full, [pair(dimensions[0].id, webValue), pair(region.id, north.id)]);
  // The same ids yield nothing for another company, whose dimensions and classes they are not.
  assert.deepEqual(await buildFullAssignmentList(elsewhere.companyId, shop.id, null, full), []);

  await validateRequiredDimensions(companyId, full);
  // A pair that names the required dimension without a value does not fulfil the requirement.
  await assert.rejects(validateRequiredDimensions(companyId, [pair(region.id, null) as never]), {
    status: 400,
    message: 'Required dimension(s) missing: Region',
  });

  // Reads assignments back as "key=value" for record 1 of the given type. The functions work by
  // type and number, so the test creates no estimate or invoice.
  const stored = async (type: 'estimate' | 'invoice') =>
    (await fetchTrackingAssignments(type, 1)).map((each) => `${each.dimension_key}=${each.value_name}`);
  const save = (list: typeof full) =>
    transaction((client) => syncTrackingAssignments(client, companyId, 'estimate', 1, list));
  await save(full);
  assert.deepEqual(await stored('estimate'), ['class=Web', 'region=North']);
  const refusal = 'Value is in use on transactions/invoices/bills/estimates. Deactivate it instead of deleting.';
  // The estimate carries North, which blocks the deletion of the value and, in the next line, that
  // of its dimension.
  await expectRefusal(session.delete(`/api/tracking-dimensions/${region.id}/values/${north.id}`), 400, refusal);
  assert.equal((await session.delete(`/api/tracking-dimensions/${region.id}`)).status, 400);

  await transaction(async (client) => {
    // The invoice already has a class of its own. Copying therefore adds just the region, which
    // gives the count of 1, and leaves Shop in place.
    await syncTrackingAssignments(client, companyId, 'invoice', 1, [pair(dimensions[0].id, shopValue) as never]);
    assert.equal(await copyTrackingAssignments(client, companyId, 'estimate', 1, 'invoice', 1), 1);
  });
  assert.deepEqual(await stored('invoice'), ['class=Shop', 'region=North']);

  // No form shows a dimension that is switched off, so none can send its value back.
  await session.patch(`/api/tracking-dimensions/${region.id}`, { is_enabled: false });
  // An empty list clears the class, whose dimension is enabled, but leaves the region.
  await save([]);
  assert.deepEqual(await stored('estimate'), ['region=North']);
});

// Leaving a field out of an edit means something other than sending null: the first keeps the
// stored tag, the second removes it.
test('a document keeps the tags that its form says nothing of', async () => {
  const session = await user.createCompany();
  const { companyId } = session;
  await session.put('/api/tracking-settings', { track_classes: true, track_locations: true });
  const north = (await session.post('/api/classes', { name: 'North' })).body;
  const shop = (await session.post('/api/tracking-locations', { name: 'Shop' })).body;
  const region = (await session.post('/api/tracking-dimensions', { label_singular: 'Region', is_required: true })).body;
  const coast = (await session.post(`/api/tracking-dimensions/${region.id}/values`, { name: 'Coast' })).body;
  const save = (body: object, change: 'create' | 'edit') =>
    transaction((client) => saveTags(client, companyId, 'bill', 7, body, change));

  // On creation there are no stored tags to fall back on, so the required region has to be sent.
  await assert.rejects(save({ class_id: north.id }, 'create'), { message: 'Required dimension(s) missing: Region' });
  const tracking_assignments = [{ dimension_id: region.id, value_id: coast.id }];
  const both = { class_id: north.id, location_id: null };
  // The class is sent as text and comes back as a number.
  assert.deepEqual(await save({ class_id: String(north.id), tracking_assignments }, 'create'), both);
  assert.deepEqual(await save({}, 'edit'), both);
  // One edit clears the class and sets the location. The region is not mentioned and must neither
  // be lost nor be reported as missing.
  assert.deepEqual(await save({ class_id: null, location_id: shop.id }, 'edit'), {
    class_id: null,
    location_id: shop.id,
  });
  const { tracking_assignments: stored } = await readTags(database, companyId, 'bill', 7);
  assert.deepEqual(
    stored.map((each) => each.value_name),
    ['Shop', 'Coast'],
  );
  // A class of another company is answered as if it did not exist.
  const foreign = (await elsewhere.post('/api/classes', { name: 'Theirs' })).body;
  await assert.rejects(save({ class_id: foreign.id }, 'edit'), { status: 404, message: 'Class not found' });
});

// Writes companies and classes straight into their tables, as data looks that did not come through
// the routes.
test('lists that were filled without the dimensions are completed at the next start', async () => {
  const company = (await query("INSERT INTO companies (name, track_classes) VALUES ('Imported', true) RETURNING id"))
    .rows[0];
  const parent = await query("INSERT INTO classes (company_id, name) VALUES ($1, 'Parent') RETURNING id", [company.id]);
  await query("INSERT INTO classes (company_id, name, parent_id) VALUES ($1, 'Child', $2)", [
    company.id,
    parent.rows[0].id,
  ]);
  // Runs twice because each start repeats the completion: the second run must find everything in
  // place and add no duplicates.
  for (let start = 1; start <= 2; start++) await transaction(completeBuiltInDimensions);
  // The outer joins keep location in the result although it has no values, as a row with null for
  // name and parent.
  const { rows } = await query(
    `SELECT d.dimension_key, d.is_enabled, v.name, p.name AS parent
     FROM tracking_dimensions d
     LEFT JOIN tracking_dimension_values v ON v.dimension_id = d.id
     LEFT JOIN tracking_dimension_values p ON p.id = v.parent_id
     WHERE d.company_id = $1 ORDER BY d.id, v.name`,
    [company.id],
  );
  // The enabled flags follow the company's own switches: track_classes was set on insert, and
  // locations were left off. Child keeps its parent across the two tables.
  assert.deepEqual(rows, [
    { dimension_key: 'class', is_enabled: true, name: 'Child', parent: 'Parent' },
    { dimension_key: 'class', is_enabled: true, name: 'Parent', parent: null },
    { dimension_key: 'location', is_enabled: false, name: null, parent: null },
  ]);
});
