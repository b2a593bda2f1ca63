/*
 * Calls the membership routes on a test server and checks the status, the sentence and what is
 * stored afterwards. The server, the primary administrator and the company Acme are made once and
 * shared, so members added by one test are still there in the next. Tests in which administrators
 * step down or remove each other use firms of their own, which keeps Acme's owner in place for the
 * others.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Answer, startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const server = await startTestServer();
const administrator = await server.register('root');
const books = await (await server.register('owner')).createCompany('Acme');
const users = `/api/companies/${books.companyId}/users`;
const roles = { admin: 1, manager: 2, viewer: 5 };

/**
 * Refusals carry their text in `error`, successes in `message`; this makes both comparable as a
 * pair with the status.
 */
const sentence = ({ status, body }: Answer) => [status, body.error ?? body.message];

test('each membership operation is open to its roles', async () => {
  // Already has role 4, so the repeated role changes below leave the member as they are.
  const target = await books.addMember('bookkeeper');
  const people = {
    viewer: await books.addMember('viewer'),
    manager: await books.addMember('manager'),
    admin: await books.addMember('admin'),
    primary: administrator,
  };
  // The id 999999 belongs to nobody, so whoever may remove members gets 404 and the target stays
  // for the next caller.
  const operations = {
    'available users': (caller: typeof administrator) =>
      caller.get(`/api/companies/${books.companyId}/available-users`),
    'change role by PUT': (caller: typeof administrator) => caller.put(`${users}/${target.userId}/role`, { roleId: 4 }),
    'change role by PATCH': (caller: typeof administrator) =>
      caller.patch(`${users}/${target.userId}/role`, { roleId: 4 }),
    'remove nobody': (caller: typeof administrator) => caller.delete(`${users}/999999`),
  };
  const outcome: Record<string, string> = {};
  for (const [name, operation] of Object.entries(operations)) {
    const statuses = [];
    for (const caller of Object.values(people)) statuses.push((await operation(caller)).status);
    outcome[name] = statuses.join(' ');
  }
  // The statuses stand in the order of `people`: viewer, manager, admin, primary. The manager's
  // 200 by PUT and 403 by PATCH come from the two role lists given to `roleChange`.
  assert.deepEqual(outcome, {
    'available users': '403 200 200 200',
    'change role by PUT': '403 200 200 200',
    'change role by PATCH': '403 403 200 200',
    'remove nobody': '403 403 404 404',
  });
});

test("a manager gives every role but the administrator's, and takes it from nobody", async () => {
  const manager = await books.addMember('manager');
  const [own, owners] = [manager.userId, books.userId].map((id) => `${users}/${id}/role`);
  const statuses = [];
  // In the first case the role given is the administrator's, in the second the member being
  // changed is one. The permitted change comes last, because it turns the manager into a
  // bookkeeper who could change no roles afterwards.
  for (const [path, roleId] of [
    [own, 1],
    [owners, 5],
    [own, 4],
  ] as const)
    statuses.push((await manager.put(path!, { roleId })).status);
  assert.deepEqual(statuses, [403, 403, 200]);
});

test('a company keeps an administrator, even when the last two step down at once', async () => {
  const firm = await (await server.register()).createCompany('Two partners');
  const path = (userId: number) => `/api/companies/${firm.companyId}/users/${userId}/role`;
  const stepDown = (caller: typeof firm) => caller.put(path(caller.userId), { roleId: roles.viewer });
  assert.match((await stepDown(firm)).body.error, /^This is the only administrator/);
  const partner = await firm.addMember('admin');
  // Each request counts the administrators only after locking the company's row, so the second
  // waits, finds its caller the only one left and gets 400. Which one wins is open, hence the
  // sorting.
  const answers = await Promise.all([stepDown(firm), stepDown(partner)]);
  assert.deepEqual(answers.map(({ status }) => status).toSorted(), [200, 400]);
});

test('a company keeps an administrator when two remove each other at once', async () => {
  const firm = await (await server.register()).createCompany('Two rivals');
  const rival = await firm.addMember('admin');
  const remove = (caller: typeof firm, { userId }: typeof firm) =>
    caller.delete(`/api/companies/${firm.companyId}/users/${userId}`);
  const answers = await Promise.all([remove(firm, rival), remove(rival, firm)]);
  // The loser's status depends on timing: 400 if the request was waiting for the lock, but
  // possibly a refusal of access if the membership was gone before the caller was checked. So only
  // the single success is asserted.
  assert.equal(answers.filter(({ status }) => status === 200).length, 1);
});

test('adding, changing and removing a member, with every refusal on the way', async () => {
  const newcomer = await server.register('newcomer');
  // The two share no company, so the owner must name the newcomer. The capitals show that letter
  // case doesn't matter.
  const add = (roleId?: unknown) =>
    books.post(`${users}/${newcomer.userId}/add`, { roleId, name: 'NEWCOMER@example.com' });
  assert.deepEqual(sentence(await add()), [400, 'Role ID is required']);
  assert.deepEqual(sentence(await add(77)), [400, 'This role does not exist']);
  assert.deepEqual(sentence(await add(roles.viewer)), [200, 'User added to company successfully']);
  assert.deepEqual(sentence(await add(roles.viewer)), [400, 'User is already in this company']);
  assert.deepEqual(sentence(await books.post(`${users}/999999/add`, { roleId: 1 })), [404, 'User not found']);

  await books.patch(`${users}/${newcomer.userId}/role`, { roleId: roles.admin });
  const [latest] = (await books.get(users)).body;
  assert.deepEqual(
    [latest.id, latest.username, latest.role_name, latest.added_by_username, latest.cfo_center_access],
    [newcomer.userId, 'newcomer', 'admin', 'owner', false],
  );

  const remove = (userId: number) => books.delete(`${users}/${userId}`);
  assert.deepEqual(sentence(await remove(books.userId)), [400, 'Cannot remove yourself from the company']);
  assert.deepEqual(sentence(await remove(newcomer.userId)), [200, 'User removed from company successfully']);
  assert.deepEqual(sentence(await remove(newcomer.userId)), [404, 'This user is not a member of this company.']);
  // With a company of their own, `belongs_elsewhere` turns true, and the same removal is refused
  // with another sentence.
  await newcomer.createCompany('Elsewhere');
  assert.match((await remove(newcomer.userId)).body.error, /They may belong to a different company/);
  assert.equal((await newcomer.inCompany(books.companyId).get(users)).status, 403);
});

test('names and addresses are shown to people who work together, or who know them already', async () => {
  const stranger = await (await server.register('stranger')).createCompany('Phone book');
  const colleague = await books.addMember('viewer');
  const branch = await books.createCompany('Branch');
  const available = async (company: typeof books, name = '') => {
    const { body } = await company.get(`/api/companies/${company.companyId}/available-users?name=${name}`);
    return body.users.map((user: { username: string }) => user.username);
  };
  // The stranger's only company has no other member, and those who are already members are left
  // out of the list.
  assert.deepEqual(await available(stranger), []);
  // Part of a name finds nobody; only a whole username or address does.
  assert.deepEqual(await available(stranger, 'own'), []);
  assert.deepEqual(await available(stranger, 'Owner@Example.com'), ['owner']);
  // The owner belongs to Acme too, which puts its viewer within reach from Branch.
  assert.ok((await available(branch)).includes(colleague.username));
  const { body } = await administrator.get(`/api/companies/${stranger.companyId}/available-users`);
  assert.ok(body.users.length > 5);

  const add = (company: typeof books, caller: typeof administrator, name?: string) =>
    caller.post(`/api/companies/${company.companyId}/users/${colleague.userId}/add`, { roleId: roles.viewer, name });
  assert.deepEqual(sentence(await add(stranger, stranger)), [404, 'User not found']);
  // Naming somebody else opens nothing: the name must be that of the user being added.
  assert.deepEqual(sentence(await add(stranger, stranger, 'owner')), [404, 'User not found']);
  assert.equal((await add(branch, branch)).status, 200);
  assert.equal((await add(stranger, administrator)).status, 200);
});

test('an invited user signs in, works in the company and is asked for a password of their own', async () => {
  const invitation = { username: 'invited', email: 'invited@example.com', password: 'chosen by others', roleId: 4 };
  // The user is created before the unknown role is noticed. That the same invitation then succeeds
  // shows that the transaction took the user back; otherwise it would meet the 409 of a repeated
  // one.
  assert.equal((await books.post(`${users}/invite`, { ...invitation, roleId: 9 })).status, 400);
  assert.equal((await books.post(`${users}/invite`, invitation)).status, 200);
  assert.equal((await books.post(`${users}/invite`, invitation)).status, 409);
  const { user } = (await books.post('/api/login', invitation)).body;
  assert.equal(user.passwordResetRequired, true);
  const member = (await books.get(users)).body.find((row: { id: number }) => row.id === user.id);
  assert.equal(member.role_name, 'bookkeeper');

  // Memberships of older versions may have no role. They open all of the books, so nobody may overlook them.
  await query('UPDATE company_users SET role_id = NULL WHERE user_id = $1', [user.id]);
  const { body } = await books.get(users);
  assert.equal(body.find((row: { id: number }) => row.id === user.id).role_name, null);
  const manager = await books.addMember('manager');
  // A missing role is read as the administrator's, so the manager is refused, although the
  // viewer's role is one they may give.
  assert.equal((await manager.put(`${users}/${user.id}/role`, { roleId: roles.viewer })).status, 403);
});
