/*
 * Tests sales reps over HTTP against a started server, with direct SQL for rows of other areas.
 * One user has two companies: `session` does the work, and `elsewhere` shows that names, vendors
 * and reps stay within a company. The tests share both, so each uses a rep name of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const user = await (await startTestServer()).register();
const session = await user.createCompany();
const elsewhere = await user.createCompany();

test('a rep is kept by name and paid through a vendor', async () => {
  // Spaces around the name and type are cut off, and an empty email is stored as null.
  const { status, body: rep } = await session.post('/api/sales-reps', {
    name: ' Ann ',
    email: '',
    rep_type: ' inside ',
  });
  assert.deepEqual(
    [status, rep.name, rep.email, rep.rep_type, rep.default_commission_percent, rep.is_active],
    [201, 'Ann', null, 'inside', null, true],
  );
  // A blank name is read as null and refused like a missing one.
  await expectRefusal(session.post('/api/sales-reps', { name: ' ' }), 400, 'name is required');
  const taken = 'A sales rep with this name already exists';
  await expectRefusal(session.post('/api/sales-reps', { name: 'Ann' }), 409, taken);
  // Names are unique within a company only, so the other one may have an Ann too.
  assert.equal((await elsewhere.post('/api/sales-reps', { name: 'Ann' })).status, 201);
  const foreign = (await elsewhere.post('/api/vendors', { vendorName: 'Foreign' })).body.vendorId;
  await expectRefusal(session.post('/api/sales-reps', { name: 'Bob', vendor_id: foreign }), 404, 'Vendor not found');

  const path = `/api/sales-reps/${rep.id}`;
  // A vendor with the rep's name blocks the new one. The refusal must leave the rep unlinked, or
  // the second try below would fail.
  const namesake = (await session.post('/api/vendors', { vendorName: 'Ann' })).body.vendorId;
  const pick = 'A vendor with this name already exists — link manually using the picker';
  await expectRefusal(session.post(`${path}/create-vendor`, {}), 409, pick);
  await session.delete(`/api/vendors/${namesake}`);
  const linked = await session.post(`${path}/create-vendor`, {});
  assert.deepEqual([linked.status, linked.body.vendor.vendor_1099_type], [201, 'NEC']);
  // A vendor named Ann exists by now as well, but the link is checked before the insert, so this
  // message comes and not the one about the name.
  await expectRefusal(session.post(`${path}/create-vendor`, {}), 409, 'This rep is already linked to a vendor');
  const [listed] = (await session.get('/api/sales-reps')).body;
  assert.deepEqual([listed.linked_vendor_name, listed.linked_vendor_is_1099], ['Ann', true]);
});

test('a new commission reaches the bookings that are not settled', async () => {
  const rep = (await session.post('/api/sales-reps', { name: 'Cid', notes: 'Keep' })).body;
  // One booking for each status, all at 80, so that any change of percent shows.
  await query(
    `INSERT INTO travel_bookings (company_id, sales_rep_id, status, agent_commission_percent)
     SELECT $1, $2, status, 80 FROM unnest('{booked,commission_received,paid,void}'::text[]) AS status`,
    [session.companyId, rep.id],
  );
  const save = async (body: object) => (await session.patch(`/api/sales-reps/${rep.id}`, body)).body;
  const applied = await save({ default_commission_percent: 12.5, apply_pct_to_unpaid_bookings: true });
  // Two of the four bookings count as unsettled. The percent comes back as text with two decimals,
  // and notes that weren't sent are kept.
  assert.deepEqual([applied.bookings_updated, applied.default_commission_percent, applied.notes], [2, '12.50', 'Keep']);
  // Clearing the default applies nothing, so the answer has no count and the bookings keep 12.50,
  // as the last check shows.
  const emptied = await save({ default_commission_percent: null, apply_pct_to_unpaid_bookings: true });
  assert.equal('bookings_updated' in emptied, false);
  assert.equal((await save({ is_active: false })).is_active, false);
  const { rows } = await query(
    'SELECT status, agent_commission_percent AS percent FROM travel_bookings WHERE sales_rep_id = $1 ORDER BY id',
    [rep.id],
  );
  assert.deepEqual(
    rows.map((row) => `${row.status} ${row.percent}`),
    ['booked 12.50', 'commission_received 12.50', 'paid 80.00', 'void 80.00'],
  );
});

test('a rep who is named on an estimate stays', async () => {
  const rep = (await session.post('/api/sales-reps', { name: 'Dan' })).body;
  // The estimate's reference to the rep is what makes the deletion fail.
  await query(
    `INSERT INTO estimates (company_id, estimate_number, estimate_date, sales_rep_id) VALUES ($1, 'E1', '2025-01-01', $2)`,
    [session.companyId, rep.id],
  );
  const path = `/api/sales-reps/${rep.id}`;
  const inUse = 'Sales rep is referenced by invoices or estimates. Deactivate instead of deleting.';
  await expectRefusal(session.delete(path), 400, inUse);
  await query('DELETE FROM estimates');
  // The rep is free to go now, so only the company check can cause this 404; the deletion after it
  // proves that the rep was still there.
  await expectRefusal(elsewhere.delete(path), 404, 'Sales rep not found');
  assert.deepEqual((await session.delete(path)).body, { message: 'Sales rep deleted' });
});
