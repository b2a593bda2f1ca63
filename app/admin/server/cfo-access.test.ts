/*
 * Plays one scenario through a started test server: access to the CFO center is granted and
 * withdrawn over HTTP, and after each step three views of it are compared. The company's creator
 * sees the center without a grant, the accountant only while granted, and the same accountant in a
 * second company not at all. The steps build on one another, so their order counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const server = await startTestServer();
const primary = await server.register('root');
const books = await (await server.register('owner')).createCompany('Acme');

const grantTo = (userId: number) => `/api/companies/${books.companyId}/users/${userId}/cfo-access`;

test('whose the CFO center is, and who opens it to others', async () => {
  const controller = await books.addMember('accountant');
  const manager = await books.addMember('manager');
  const elsewhere = await primary.createCompany('Elsewhere');
  // A real membership is needed here. Without it `currentCompany` would be null and `sight` would
  // fail, instead of showing that a grant holds for one membership only.
  await query('INSERT INTO company_users (company_id, user_id, role_id) VALUES ($1, $2, 5)', [
    elsewhere.companyId,
    controller.userId,
  ]);
  const statuses = async (...calls: Promise<{ status: number }>[]) =>
    (await Promise.all(calls)).map((each) => each.status);
  const seesCenter = async (session: typeof controller) =>
    (await session.get('/api/companies/current')).body.currentCompany.cfo_center_access;
  const sight = async () => [
    await seesCenter(books),
    await seesCenter(controller),
    await seesCenter(controller.inCompany(elsewhere.companyId) as typeof controller),
  ];

  assert.deepEqual(await sight(), [true, false, false]);
  // Only the last call may change anything, so the four can run at once. The text 'true' is not
  // taken for a boolean, and an unknown user has no membership row to update.
  assert.deepEqual(
    await statuses(
      manager.put(grantTo(manager.userId), { enabled: true }),
      books.put(grantTo(controller.userId), { enabled: 'true' }),
      books.put(grantTo(999_999), { enabled: true }),
      books.put(grantTo(controller.userId), { enabled: true }),
    ),
    [403, 400, 404, 200],
  );
  assert.deepEqual(await sight(), [true, true, false]);
  // The primary administrator manages the members of every company.
  assert.equal((await primary.put(grantTo(controller.userId), { enabled: false })).status, 200);
  assert.deepEqual(await sight(), [true, false, false]);
  // The refused calls must leave no entry: `setCfoCenterAccess` writes to the log only after its
  // update has found a member.
  const { rows } = await query("SELECT action FROM accounting_audit_log WHERE action LIKE 'cfo_center%' ORDER BY id");
  assert.deepEqual(
    rows.map((row) => row.action),
    ['cfo_center_access_granted', 'cfo_center_access_removed'],
  );
});
