/*
 * Drives the user, password, primary administrator and preference routes over HTTP against one
 * running server, and turns to SQL where a state is easier to set or read there. The accounts and
 * the company made at the top are shared by the tests, which run one after another in the order
 * written. The first test compares complete user lists, so it has to precede those that register
 * more people. The handover test gives the role back to root at its end, because the demo test
 * needs root as primary administrator again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Answer, startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const server = await startTestServer();
/**
 * Has to be registered before anybody else: the first account of an installation becomes its
 * primary administrator.
 */
const administrator = await server.register('root');
const owner = await server.register('owner');
const books = await owner.createCompany('Acme');

/**
 * The error text wins over a message, so refusals and successes can be compared in the same way.
 */
const sentence = ({ status, body }: Answer) => [status, body.error ?? body.message];
const names = ({ body }: Answer) => body.users.map((user: { username: string }) => user.username);

test('people see those they work with, the primary administrator everybody', async () => {
  const colleague = await books.addMember('viewer');
  const loner = await server.register('loner');
  // Without a company the list of company ids is empty, and only the caller's own row remains.
  assert.deepEqual(names(await loner.get('/api/users')), ['loner']);
  assert.deepEqual(names(await colleague.get('/api/users')), [colleague.username, 'owner']);
  // Newest first, hence root at the end. Any account registered earlier by another test would
  // break this list.
  assert.deepEqual(names(await administrator.get('/api/admin/users')), ['loner', colleague.username, 'owner', 'root']);
  const refused = await owner.get('/api/admin/users');
  assert.deepEqual(
    [refused.status, refused.body.permissionDenied, refused.body.error],
    [403, true, 'Only the primary administrator of this installation can view all users.'],
  );
  const { companies, totalCompanies } = (await administrator.get('/api/admin/companies')).body;
  assert.equal(totalCompanies, 1);
  assert.equal(companies[0].created_by_username, 'owner');
  // The owner and the added viewer; the loner belongs to no company.
  assert.equal(companies[0].user_count, 2);
});

/** Has the company create the account, and answers its first session. */
async function invite(username: string): Promise<{ userId: number; token: string }> {
  const password = 'chosen by others';
  // One object serves both as invitation and as sign-in. Being invited, rather than registered, is
  // what later lets the owner deactivate the account.
  const account = { username, email: `${username}@example.com`, password, roleId: 4 };
  assert.equal((await books.post(`/api/companies/${books.companyId}/users/invite`, account)).status, 200);
  const { token, user } = (await books.post('/api/login', account)).body;
  return { userId: user.id, token };
}

test('deactivating signs a user out and keeps them out until they are activated', async () => {
  const clerk = await invite('clerk');
  const colleague = await books.addMember('bookkeeper');
  const deactivate = (caller: typeof owner, userId: number) => caller.put(`/api/users/${userId}/deactivate`);
  assert.equal((await deactivate(owner, owner.userId)).body.error, 'Cannot deactivate your own account');
  // The colleague works in the same company, but not as its admin, so no company counts as the
  // colleague's own in isAccountOfOwnCompanies.
  assert.equal((await deactivate(colleague, owner.userId)).status, 403);

  assert.equal((await deactivate(owner, clerk.userId)).status, 200);
  assert.deepEqual(sentence(await deactivate(owner, clerk.userId)), [400, 'User is already inactive']);
  // The token dates from before the deactivation. A plain fetch is used so that the clerk's
  // session is tested and not that of one of the callers.
  const session = { headers: { Authorization: `Bearer ${clerk.token}` } };
  assert.equal((await fetch(`${server.url}/api/validate-token`, session)).status, 401);
  const signIn = () => owner.post('/api/login', { username: 'clerk', password: 'chosen by others' });
  assert.match((await signIn()).body.error, /has been deactivated/);
  // The company itself had deactivated the account, so deactivated_by_company is true and the
  // owner may undo it.
  assert.equal((await owner.patch(`/api/admin/users/${clerk.userId}/activate`)).status, 200);
  assert.equal((await signIn()).status, 200);
});

test('a company made by oneself gives no power over the accounts of others', async () => {
  const deactivate = (caller: typeof owner, userId: number) => caller.patch(`/api/admin/users/${userId}/deactivate`);
  const activate = (caller: typeof owner, userId: number) => caller.patch(`/api/admin/users/${userId}/activate`);
  const add = (company: typeof books, userId: number, name: string) =>
    company.post(`/api/companies/${company.companyId}/users/${userId}/add`, { roleId: 5, name });
  const stranger = await (await server.register('stranger')).createCompany('Trap');
  const bob = await server.register('bob');
  const invited = await invite('temp');

  // Added by name, both work for the stranger now. Neither account came from there.
  assert.equal((await add(stranger, bob.userId, 'bob')).status, 200);
  assert.equal((await add(stranger, invited.userId, 'temp')).status, 200);
  // Bob was not invited by anyone, temp was invited by Acme and not by Trap, and root has nothing
  // to do with Trap. Membership alone must not be enough.
  for (const { userId } of [bob, invited, administrator])
    assert.equal((await deactivate(stranger, userId)).status, 403);
  // The refusal comes before setUserActive, so bob's session has not been ended.
  assert.equal((await bob.get('/api/validate-token')).status, 200);
  // Who works elsewhere, too, is no longer the inviting company's alone.
  assert.equal((await deactivate(owner, invited.userId)).status, 403);
  await stranger.delete(`/api/companies/${stranger.companyId}/users/${invited.userId}`);

  // The owner's first call sets deactivated_by_company to true, and root's sets it to false, which
  // reserves the account. The owner's second call is accepted but leaves the flag false. Therefore
  // the owner's activation is refused, and only root's succeeds.
  assert.equal((await deactivate(owner, invited.userId)).status, 200);
  assert.equal((await deactivate(administrator, invited.userId)).status, 200);
  assert.equal((await deactivate(owner, invited.userId)).status, 200);
  assert.equal((await activate(owner, invited.userId)).status, 403);
  assert.equal((await activate(administrator, invited.userId)).status, 200);
});

test('passwords are changed by their users, or set by the primary administrator for the next sign-in', async () => {
  const user = await server.register();
  const change = (currentPassword: string, newPassword: string) =>
    user.post('/api/users/change-password', { currentPassword, newPassword });
  assert.deepEqual(sentence(await change('guess', 'new secret')), [401, 'Current password is incorrect']);
  assert.equal((await change('correct horse', 'short')).status, 400);
  // Of two who know the old one, the second has been overtaken.
  const answers = await Promise.all([change('correct horse', 'new secret'), change('correct horse', 'new secret')]);
  // Sorted, because either of the two simultaneous requests may win.
  assert.deepEqual(answers.map(({ status }) => status).toSorted(), [200, 401]);
  // Changing one's own password keeps the current session, unlike the reset by the administrator
  // further down.
  assert.equal((await user.get('/api/validate-token')).status, 200);

  const set = (caller: typeof user) =>
    caller.post(`/api/users/${user.userId}/reset-password`, { newPassword: 'set for you' });
  assert.deepEqual(sentence(await set(owner)), [403, 'You can only change your own password']);
  // Read from the table: true after the administrator's reset, false once the user has chosen a
  // password.
  const mustChange = async () =>
    (await query('SELECT password_reset_required AS it FROM users WHERE id = $1', [user.userId])).rows[0].it;
  assert.deepEqual(sentence(await set(administrator)), [
    200,
    `Password reset successfully. ${user.username} has been signed out.`,
  ]);
  assert.equal(await mustChange(), true);
  assert.equal((await user.get('/api/validate-token')).status, 401);

  const { token } = (await user.post('/api/login', { username: user.username, password: 'set for you' })).body;
  // The same route as the administrator's, now called by the user for themselves with the new
  // session's token, since the reset ended the former one. The answer has another shape and the
  // flag is cleared.
  const own = await fetch(`${server.url}/api/users/${user.userId}/reset-password`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ newPassword: 'my own again' }),
  });
  assert.deepEqual(await own.json(), {
    message: 'Password reset successfully',
    userId: user.userId,
    username: user.username,
  });
  assert.equal(await mustChange(), false);
});

test('a user is renamed, and deleted unless the books know them', async () => {
  const user = await server.register('typo');
  const path = `/api/users/${user.userId}`;
  assert.equal((await owner.patch(path, { username: 'x', email: 'x@example.com' })).status, 403);
  // Differs from 'owner' only in letter case and still counts as taken.
  assert.equal((await administrator.patch(path, { username: 'OWNER', email: 'x@example.com' })).status, 409);
  assert.equal((await administrator.patch(path, { username: 'right', email: 'right@example.com' })).status, 200);

  assert.match((await administrator.delete(`/api/users/${owner.userId}`)).body.error, /has created a company/);
  // A single row whose created_by points at the user is enough for standsInRecords. It is removed
  // again below, or the final deletion would be refused too.
  const { rows } = await query(
    `INSERT INTO transactions (company_id, transaction_date, created_by) VALUES ($1, '2026-01-31', $2) RETURNING id`,
    [books.companyId, user.userId],
  );
  assert.match((await administrator.delete(path)).body.error, /Accounting records refer to right/);
  await query('DELETE FROM transactions WHERE id = $1', [rows[0].id]);
  assert.equal((await administrator.delete(path)).status, 200);
  assert.equal((await user.get('/api/validate-token')).status, 401);
  // Registering the same name again shows that the deletion has freed it.
  await server.register('right');
});

test('there is one primary administrator, who hands the role on', async () => {
  const heir = await server.register('heir');
  const transfer = (caller: typeof heir, newPrimaryAdminId: number) =>
    caller.post('/api/admin/transfer-primary-admin', { newPrimaryAdminId });
  const claim = (caller: typeof heir) => caller.post('/api/admin/bootstrap-primary-admin', { userId: caller.userId });
  assert.equal((await claim(administrator)).body.currentPrimaryAdmin, 'root');
  assert.equal((await transfer(heir, heir.userId)).status, 403);
  assert.equal((await transfer(administrator, administrator.userId)).status, 400);
  assert.equal((await transfer(administrator, heir.userId)).body.newPrimaryAdmin.username, 'heir');
  assert.equal((await administrator.get('/api/admin/users')).status, 403);
  assert.equal((await heir.get('/api/admin/users')).status, 200);

  // Leaves the installation without a primary administrator, the state in which the role can be
  // claimed. Heir, who held it a moment ago, is not offered it.
  await query('UPDATE users SET is_primary_admin = false');
  const isOffered = async (caller: typeof heir) =>
    (await caller.get('/api/validate-token')).body.user.mayClaimPrimaryAdmin;
  assert.deepEqual([await isOffered(heir), await isOffered(administrator)], [false, true]);
  assert.equal((await claim(heir)).status, 403);
  // Puts root back in the role for the tests that follow.
  assert.equal((await claim(administrator)).body.primaryAdmin.username, 'root');
  assert.equal(await isOffered(administrator), false);
});

test('preferences start as usual and change one by one', async () => {
  const user = await server.register();
  const path = '/api/user-app-settings';
  assert.equal((await user.get(path)).body.changelog_notifications_enabled, true);
  // Run in order against one user, so the last case has to clear the home screen that the second
  // one set. The handler does not check 'many' itself; the value gets as far as the query in
  // changeSettings.
  const cases: [unknown, number][] = [
    [{ home_screen: 'ez-home' }, 200],
    [{ home_screen: 'reports:profit-loss' }, 200],
    [{ home_screen: 'Dashboard' }, 400],
    [{ home_screen: 'a:b:c' }, 400],
    [{ user_id: 1 }, 400],
    [{ changelog_last_seen_id: 'many' }, 400],
    [{ hide_ez_switch: true, home_screen: null }, 200],
  ];
  for (const [body, status] of cases) assert.equal((await user.patch(path, body)).status, status, JSON.stringify(body));
  const settings = (await user.get(path)).body;
  assert.deepEqual([settings.home_screen, settings.hide_ez_switch], [null, true]);
});

test('in the online demo nobody reaches beyond their own companies, not even the primary administrator', async (t) => {
  const visitor = await server.register('visitor');
  const sandbox = await visitor.createCompany('Sandbox');
  process.env.DEMO_MODE = 'true';
  // Runs even when an assertion fails. Deleting matters, because assigning undefined would leave
  // the string 'undefined' in the environment.
  t.after(() => delete process.env.DEMO_MODE);
  const { companies } = (await visitor.get('/api/admin/companies')).body;
  assert.deepEqual([companies.length, companies[0].name], [1, 'Sandbox']);
  // Outside the demo an ordinary user gets 403 here, as the first test shows; in the demo the list
  // is open but holds only the visitor.
  assert.deepEqual(names(await visitor.get('/api/admin/users')), ['visitor']);
  const available = await sandbox.get(`/api/companies/${sandbox.companyId}/available-users?name=root`);
  // Asking for root by its exact name does not reveal that the account exists.
  assert.deepEqual(available.body.users, []);
  assert.equal(
    (await administrator.inCompany(sandbox.companyId).get(`/api/companies/${sandbox.companyId}/users`)).status,
    403,
  );
  // The passwords test has the primary administrator do just this with success; demo mode
  // withdraws it.
  assert.equal(
    (await administrator.post(`/api/users/${visitor.userId}/reset-password`, { newPassword: 'taken over' })).status,
    403,
  );
  assert.equal((await visitor.post('/api/connection-profiles/test', { host: '10.0.0.1' })).status, 403);
});
