/*
 * Starts one real server with the program's areas and an extra one named test, whose small routes
 * mostly echo what reached them, and sends it requests over HTTP. The answers show which company
 * and role a request gets, who may write, how an upload is admitted and when a session counts.
 * Server, database, `owner` and `books` are shared by the tests, which run one after the other, so
 * a test that needs a logout or a changed role takes a user or company of its own.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, rmSync, watch } from 'node:fs';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { type Answer, type CompanySession, register, untilSeenAtWork } from '../../../../tools/testing/session.ts';
import { areas } from '../../../areas.ts';
import { query } from '../database.ts';
import { startServer } from '../internal/server.ts';
import { Refusal } from '../refusal.ts';
import type { CallerRules } from '../routes.ts';
import { behind, type Route } from '../routes.ts';
import { signToken } from './token-secret.ts';

/** Where uploads lie while they are handled. */
const uploads = makeTestFolder();
releaseAfterTests(() => rmSync(uploads, { recursive: true }));
// The operating system's temporary folder is taken from this variable, so uploads land where the
// tests can watch and count them. It is set before the server starts.
process.env.TMPDIR = uploads;

const routes: Route[] = [
  { method: 'GET', path: '/test/where/:companyId', handle: (call) => [call.companyId, call.userRole] },
  { method: 'POST', path: '/test/books', handle: () => 'written' },
  { method: 'POST', path: '/test/report', writes: 'viewersToo', handle: () => 'read' },
  { method: 'POST', path: '/test/close', roles: ['manager'], handle: () => 'closed' },
  {
    method: 'POST',
    path: '/test/files',
    access: 'upload',
    handle: ({ files, body }) => [body.note, ...files.map(({ path }) => readFileSync(path, 'utf8'))],
  },
  {
    method: 'GET',
    path: '/test/service',
    access: 'public',
    failure: 'The service did not answer',
    handle: () => {
      throw Object.assign(new Error('Unauthorized'), { statusCode: 401 });
    },
  },
];

/** Paired devices, which nobody signs in on. */
const deviceRoutes = behind(
  async (call) => {
    if (call.headers['x-device'] !== 'tablet') throw new Refusal(401, 'This device is not paired.');
    return { ...call, device: 'tablet' };
  },
  [
    {
      method: 'POST',
      path: '/test/punch',
      takesFiles: true,
      handle: ({ device, files }) => [device, readFileSync(files[0]!.path, 'utf8')],
    },
  ],
);
const callers: CallerRules = {
  // null leaves the call to the usual sign-in; a rejection answers it.
  caller: (call) => (call.headers['x-badge'] ? Promise.reject(new Refusal(401, 'No badge')) : null),
  reach: { courier: { reads: ['/test/report'], writes: ['/test/books'] } },
};

await useTestDatabase();
const server = await startServer({
  areas: [...areas, { name: 'test', routes: [...routes, ...deviceRoutes], callers }],
  port: 0,
  host: '127.0.0.1',
});
releaseAfterTests(() => server.close());
await register(server.url, 'root');
const owner = await register(server.url, 'owner');
const books = await owner.createCompany('Books');

const outcome = ({ status, body }: Answer) => [status, body.code ?? body.error ?? body];

test('a request works in the company that it names, among those of its caller', async () => {
  const others = await owner.createCompany('Others');
  const archived = await owner.createCompany('Archived');
  await archived.put(`/api/companies/${archived.companyId}/archive`);
  const foreign = await (await register(server.url)).createCompany('Foreign');
  // The owner gets another role in this one company, so the answer tells in which company the role
  // was looked up.
  await query('UPDATE company_users SET role_id = 3 WHERE company_id = $1', [others.companyId]);
  const where = async (header: { companyId: number } | null, path: number | string) =>
    outcome(await (header ? owner.inCompany(header.companyId) : owner).get(`/test/where/${path}`));

  assert.deepEqual(await where(books, `0${books.companyId}`), [200, [books.companyId, 'admin']]);
  // The company in the path wins over the one sent along, and brings its own role.
  assert.deepEqual(await where(books, others.companyId), [200, [others.companyId, 'accountant']]);
  assert.deepEqual(await where(null, books.companyId), [400, 'NO_COMPANY_SELECTED']);
  // Neither an archived company nor a stranger's opens, but the code differs by whether it was
  // sent along or stood in the path.
  for (const closed of [archived, foreign]) {
    assert.deepEqual(await where(closed, books.companyId), [403, 'COMPANY_UNAVAILABLE']);
    assert.deepEqual(await where(books, closed.companyId), [403, 'ACCESS_DENIED']);
  }
  // The digits alone would name a company of the owner; with the x behind them they must not be
  // cut out and used.
  assert.deepEqual(await where(books, `${others.companyId}x`), [403, 'ACCESS_DENIED']);
});

test('viewers read and never write, and roles open what they are meant for', async () => {
  const paths = ['/test/books', '/test/report', '/test/close', '/test/files'];
  // Statuses come in the order of `paths`. A viewer's POST to the report passes because that route
  // is marked `viewersToo`.
  const statuses = async (caller: CompanySession) =>
    Promise.all(paths.map(async (path) => (await caller.post(path)).status));
  assert.deepEqual(
    {
      viewer: await statuses(await books.addMember('viewer')),
      bookkeeper: await statuses(await books.addMember('bookkeeper')),
      manager: await statuses(await books.addMember('manager')),
      admin: await statuses(books),
    },
    {
      viewer: [403, 200, 403, 403],
      bookkeeper: [200, 200, 403, 200],
      manager: [200, 200, 200, 200],
      admin: [200, 200, 200, 200],
    },
  );
  const { body } = await (await books.addMember('bookkeeper')).post('/test/close');
  assert.deepEqual(body, {
    error: 'Insufficient permissions for this action',
    permissionDenied: true,
    requiredRole: 'manager',
  });
});

test('an upload proves its session before its files are read, and leaves none behind', async () => {
  const upload = async (body: FormData | string, headers: Record<string, string> = {}) => {
    const allHeaders = { 'X-Company-ID': String(books.companyId), ...headers };
    const answer = await fetch(`${server.url}/test/files`, { method: 'POST', headers: allHeaders, body });
    return [answer.status, await answer.json()];
  };
  const send = (token: string, headers?: Record<string, string>) => {
    // The fields go out in this order, so the token arrives before the file.
    const form = new FormData();
    form.append('token', token);
    form.append('file', new Blob(['a receipt']), '../../receipt.txt');
    form.append('note', 'lunch');
    return upload(form, headers);
  };
  const received = [200, ['lunch', 'a receipt']];
  // The header is enough with an empty token field, and the field is enough without a header.
  assert.deepEqual(await send('', { Authorization: `Bearer ${owner.token}` }), received);
  assert.deepEqual(await send(owner.token), received);
  const visitor = await register(server.url);
  await visitor.post('/api/logout');
  assert.equal((await send(visitor.token))[0], 401);
  assert.equal((await send(''))[0], 401);
  const filesAreGone = async () => {
    while (readdirSync(uploads).length > 0) await delay(5);
  };
  // Deletions still under way would be noted by the watcher below.
  await filesAreGone();
  const written: string[] = [];
  // Notes changes in the folder as they happen, so a file written and deleted again would still
  // show.
  const watcher = watch(uploads, (_, name) => written.push(String(name)));
  const late = new FormData();
  // So large a file is still arriving when the server must decide, and the token comes only after
  // it.
  late.append('file', new Blob([Buffer.alloc(30_000_000)]), 'large.pdf');
  late.append('token', owner.token);
  assert.equal((await upload(late))[0], 401, 'a token behind the files counts for nothing');
  watcher.close();
  assert.deepEqual(written, []);
  // Written by hand, since a FormData would close its last part. The header proves the session, so
  // the refusal is about the body that breaks off, not about the caller.
  const brokenOff = '--end\r\nContent-Disposition: form-data; name="file"; filename="a"\r\n\r\nhalf a rec';
  const headers = { 'Content-Type': 'multipart/form-data; boundary=end', Authorization: `Bearer ${owner.token}` };
  assert.equal((await upload(brokenOff, headers))[0], 400);
  // The files go behind the answer's back.
  await filesAreGone();
});

test('a signature opens nothing without a live session', async () => {
  const { userId, username } = owner;
  // The token is signed properly, but no sign-in made it, so no session belongs to it.
  const headers = {
    Authorization: `Bearer ${await signToken({ userId, username }, 60)}`,
    'X-Company-ID': String(books.companyId),
  };
  assert.equal((await fetch(`${server.url}/test/where/${books.companyId}`, { headers })).status, 401);
});

test('requests write their time once a minute, whether or not they name a company', async () => {
  const visitor = await (await register(server.url)).createCompany();
  // PostgreSQL gives a row a new xmin whenever it is updated, so an equal version means that
  // nothing was written.
  const session = async () =>
    (await query('SELECT xmin::text AS version, company_id FROM active_sessions WHERE user_id = $1', [visitor.userId]))
      .rows[0];
  await visitor.get('/api/companies');
  // The first write must be done before the row is read, or it would pass for a second one.
  await untilSeenAtWork(visitor);
  const before = await session();
  await visitor.get('/api/companies');
  await visitor.inCompany(0).get('/api/companies');
  await delay(50);
  assert.deepEqual(await session(), before);
});

test('people work on while a newer server adds columns to the tables that every request reads', async () => {
  // Queries have to run before the change: PostgreSQL refuses a prepared statement whose result
  // columns are no longer the same.
  assert.equal((await books.get('/api/accounts')).status, 200);
  await query('ALTER TABLE companies ADD COLUMN added_by_a_newer_server TEXT');
  const answers = await Promise.all(Array.from({ length: 20 }, () => books.get('/api/accounts')));
  assert.deepEqual([...new Set(answers.map((answer) => answer.status))], [200]);
});

test('an area lets in whom it knows, and says what a role reaches', async () => {
  // Sends no session, so only the area's own rules can let a call in.
  const call = async (path: string, init?: RequestInit) => {
    const answer = await fetch(server.url + path, init);
    return [answer.status, await answer.json()];
  };
  const photo = new FormData();
  photo.append('photo', new Blob(['a face']), 'face.jpg');
  const sendPhoto = (device: string) =>
    call('/test/punch', { method: 'POST', headers: { 'X-Device': device }, body: photo });
  assert.deepEqual(await sendPhoto('tablet'), [200, ['tablet', 'a face']]);
  assert.deepEqual(await sendPhoto('stranger'), [401, { error: 'This device is not paired.' }]);
  assert.deepEqual(await call('/test/where/1', { headers: { 'X-Badge': 'expired' } }), [401, { error: 'No badge' }]);

  await query("INSERT INTO user_roles (id, role_name) VALUES (90, 'courier')");
  const courier = await books.addMember('courier');
  // For a courier the report is listed under reads only, so a POST there is refused although
  // viewers may send one.
  assert.deepEqual(
    [(await courier.post('/test/books')).status, (await courier.post('/test/report')).status],
    [200, 403],
  );
});

test("another service's refusal is not taken for the end of the session", async () => {
  // A 401 would tell the client that its own session has ended; the route's `failure` sentence
  // goes out with 500 instead.
  assert.deepEqual(outcome(await owner.get('/test/service')), [500, 'The service did not answer']);
});
