/*
 * Exercises the lock date against a real test server and database, partly through the settings
 * routes and partly by calling the functions directly. The tests share one owner and company and
 * build on each other in order: the lock that the first sets is the one the third clears and finds
 * in the audit log. The last one changes the owner's role, so a test added after it would no
 * longer start with an administrator.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { canLockFromClose, openPostingDate, setLockDate } from './period-lock.ts';

const owner = await (await (await startTestServer()).register()).createCompany();
const { companyId } = owner;

test('money from outside is booked on the first open day', async () => {
  assert.equal((await openPostingDate(companyId, '2025-12-15')).date, '2025-12-15');
  // User -1 has no membership row, so without skipPermission this would be refused as "Access
  // denied".
  await transaction((client) => setLockDate(client, companyId, -1, '2025-12-31', { skipPermission: true }));
  assert.deepEqual(await openPostingDate(companyId, '2025-12-15'), {
    date: '2026-01-01',
    moved: true,
    originalDate: '2025-12-15',
    lockDate: '2025-12-31',
    note: 'Originally dated 2025-12-15; posted 2026-01-01, the first open day after the lock date (2025-12-31)',
  });
  // A day after the lock keeps its date, yet the answer still carries the lock date.
  assert.deepEqual(await openPostingDate(companyId, '2026-01-05'), {
    date: '2026-01-05',
    moved: false,
    originalDate: '2026-01-05',
    lockDate: '2025-12-31',
    note: '',
  });
});

// Only an empty string clears the lock, as the next test does; a missing, false or misspelled
// field must not count as one.
test('a request that names no lock date leaves the one that there is', async () => {
  const books = await owner.createCompany();
  await books.put('/api/settings/lock-date', { lock_date: '2025-12-31' });
  for (const body of [{}, { lock_date: false }, { lockDate: '2026-01-31' }])
    assert.equal((await books.put('/api/settings/lock-date', body)).status, 400);
  assert.equal((await books.get('/api/settings/lock-date')).body.lock_date, '2025-12-31');
});

test('administrators alone move the lock date in the settings, and every change is on record', async () => {
  const manager = await owner.addMember('manager');
  const refused = await manager.put('/api/settings/lock-date', { lock_date: '2026-01-31' });
  assert.deepEqual([refused.status, refused.body.error], [403, 'Only administrators can set the financial lock date']);
  assert.equal(
    (await owner.put('/api/settings/lock-date', { lock_date: '2026-02-30' })).body.error,
    'Invalid date format',
  );

  const cleared = await owner.put('/api/settings/lock-date', { lock_date: '' });
  assert.deepEqual(cleared.body, { success: true, message: 'Financial lock date removed', lock_date: null });
  // The throw rolls back the new date together with its audit row, so the log below holds two
  // rows, not three.
  const undone = transaction(async (client) => {
    await setLockDate(client, companyId, owner.userId, '2026-01-31');
    throw new Error('The month could not be closed');
  });
  await assert.rejects(undone, /could not be closed/);
  const { body } = await owner.get('/api/settings/lock-date');
  // Clearing also records who did it, so set_by is filled while the date is null.
  assert.deepEqual([body.lock_date, body.set_by], [null, owner.userId]);
  const { rows } = await query(
    "SELECT action, changes, user_id FROM accounting_audit_log WHERE company_id = $1 AND entity_type = 'lock_date' ORDER BY id",
    [companyId],
  );
  // The first row has no user because the lock was set under -1.
  assert.deepEqual(rows, [
    { action: 'lock_date_set', changes: { from: null, to: '2025-12-31', source: 'settings' }, user_id: null },
    {
      action: 'lock_date_cleared',
      changes: { from: '2025-12-31', to: null, source: 'settings' },
      user_id: owner.userId,
    },
  ]);
});

test('who may lock a month from the month-end close', async () => {
  const manager = await owner.addMember('manager');
  assert.equal(await canLockFromClose(companyId, manager.userId), null);
  await query('UPDATE company_users SET cfo_center_access = TRUE WHERE user_id = $1', [manager.userId]);
  assert.equal(await canLockFromClose(companyId, manager.userId), 'cfo_center_access');
  assert.equal(await canLockFromClose(companyId, owner.userId), 'admin');
  // The role is checked before company.created_by, so the creator counts as 'owner' only once
  // role_id is above 1.
  await query('UPDATE company_users SET role_id = 2 WHERE user_id = $1', [owner.userId]);
  assert.equal(await canLockFromClose(companyId, owner.userId), 'owner');
  // localUserId turns -1 into null, which matches no person; only the caller's own verdict,
  // answered before the query, lets it through.
  assert.equal(await canLockFromClose(companyId, -1), null);
  assert.equal(await canLockFromClose(companyId, -1, { cfoCenterAccess: true }), 'cfo_center_access');
});
