/*
 * Tests registration, sign-in and sign-out, partly over HTTP and partly by calling registerUser
 * and signIn directly on the same database. The direct calls let a test choose address, browser
 * and fingerprint, and so play a known laptop, a colleague or a stranger. Sessions, the audit log
 * and the attempt counters live on from test to test, so later tests use users and addresses of
 * their own. The first test needs an installation without users and has to stay first.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { untilSeenAtWork } from '../../../tools/testing/session.ts';
import { networkOf } from '../../frame/server/addresses.ts';
import { query } from '../../frame/server/database.ts';
import { signIn } from './sign-in.ts';
import { registerUser } from './users.ts';

const server = await startTestServer();
/**
 * Users from server.register have this password too; the tests below sign in as them with it.
 */
const password = 'correct horse';
const laptop = { ip: '192.0.2.1', userAgent: 'Mozilla/5.0 (Windows NT 10.0) Firefox/150.0', fingerprint: 'laptop' };

const liveSessions = async (userId: number) =>
  (await query('SELECT 1 FROM active_sessions WHERE user_id = $1 AND is_active', [userId])).rowCount;

test('of people who register at once on a new installation, one becomes the primary administrator', async () => {
  // Started together, so that the registrations overlap and several may find no administrator yet.
  const users = await Promise.all(
    ['ada', 'bert', 'cleo', 'dora'].map((name) => registerUser(name, `${name}@example.org`, password)),
  );
  const { rows } = await query('SELECT username FROM users WHERE is_primary_admin');
  assert.equal(users.length, 4);
  assert.equal(rows.length, 1);
  // The e-mail address is a new one, so the conflict can come from the name alone, which differs
  // from "ada" only in case.
  const taken = await fetch(`${server.url}/api/register`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ username: 'ADA', email: 'other@example.org', password }),
  });
  assert.equal(taken.status, 409);
});

test('signing in answers who it is and ends the session before', async () => {
  const books = await (await server.register('Erika')).createCompany('Erika & Sons');
  await books.get('/api/companies/current');
  // The company in the answer below is read from active_sessions, so the work in it must be on
  // record before the next sign-in.
  await untilSeenAtWork(books);
  const answer = await books.post('/api/login', { username: 'erika', password });
  assert.equal(answer.status, 200);
  // The database hands out the id, so it is set aside. The rest is compared as a whole, and a
  // field added to SignedInUser fails here until it is listed. The name comes back as "Erika", as
  // registered, though "erika" was typed.
  const { id, ...user } = answer.body.user;
  assert.deepEqual(user, {
    username: 'Erika',
    displayName: 'Erika',
    email: 'erika@example.com',
    isPrimaryAdmin: false,
    mayClaimPrimaryAdmin: false,
    passwordResetRequired: false,
    company_id: books.companyId,
    companyName: 'Erika & Sons',
  });
  assert.equal((await books.get('/api/validate-token')).status, 401);
  const { rows } = await query(
    'SELECT event_type, company_id FROM session_audit_log WHERE user_id = $1 ORDER BY id DESC LIMIT 2',
    [id],
  );
  // Newest first: openUserSession notes the end of the older session before it notes the login.
  // The event also shows that the two sign-ins were not taken for the same device.
  assert.deepEqual(rows, [
    { event_type: 'login', company_id: books.companyId },
    { event_type: 'session_taken_over', company_id: books.companyId },
  ]);
});

test('sign-ins that race leave one live session', async () => {
  const { userId, username } = await server.register();
  // openUserSession locks the user's row, so the twenty take turns and each ends the session of
  // the one before. All of them succeed, but a single token is still valid at the end.
  const sessions = await Promise.all(Array.from({ length: 20 }, () => signIn(username, password, laptop)));
  assert.equal(await liveSessions(userId), 1);
  const states = await Promise.all(
    sessions.map(({ token }) =>
      fetch(`${server.url}/api/validate-token`, { headers: { Authorization: `Bearer ${token}` } }),
    ),
  );
  assert.equal(states.filter((answer) => answer.ok).length, 1);
});

test('a refusal tells nobody whether the user exists', async () => {
  const known = await server.register();
  const wrong = await known.post('/api/login', { username: known.username, password: 'guess' });
  const unknown = await known.post('/api/login', { username: 'nobody-here', password: 'guess' });
  assert.deepEqual([wrong.status, wrong.body], [401, { error: 'The username or password is not correct.' }]);
  assert.deepEqual([unknown.status, unknown.body], [wrong.status, wrong.body]);
});

test('signing out ends the session, and succeeds again afterwards', async () => {
  const user = await server.register();
  // The second round sends the token of a session that has already ended, and must get the very
  // same answer.
  for (const _time of ['first', 'second']) {
    const answer = await user.post('/api/logout');
    assert.deepEqual([answer.status, answer.body], [200, { success: true, message: 'Logged out' }]);
  }
  assert.equal((await user.get('/api/companies')).status, 401);
});

test('addresses of one subscriber count as one', () => {
  const networks = [
    '::ffff:192.0.2.1',
    '192.0.2.1',
    '2001:db8:0:7::1',
    '2001:db8:0:7:a:b:c:d',
    '2001:db8::1',
    '::1',
  ].map(networkOf);
  // An IPv4 address in IPv6 form counts as the plain one. Of other IPv6 addresses the first four
  // groups remain, with "::" written out: 2001:db8:0:7:a:b:c:d gives 2001:db8:0:7::/64, and ::1
  // gives 0:0:0:0::/64.
  assert.deepEqual(networks, [
    '192.0.2.1',
    '192.0.2.1',
    '2001:db8:0:7::/64',
    '2001:db8:0:7::/64',
    '2001:db8:0:0::/64',
    '0:0:0:0::/64',
  ]);
});

test('colleagues behind one address who mistype their passwords lock out nobody on a known device', async () => {
  const office = { ...laptop, ip: '192.0.2.80' };
  const { username } = await server.register();
  // Leaves a login in the audit log, which is what makes this device known to the account.
  await signIn(username, password, { ...office, fingerprint: 'at the desk' });
  // Fifty different names with one wrong password each: no account comes near its 10, but the
  // shared address uses up its 50.
  const typos = Array.from({ length: 50 }, (_, name) => signIn(`typo${name}`, 'guess', office));
  assert.ok((await Promise.allSettled(typos)).every((typo) => typo.status === 'rejected'));
  // The account knows the address but not this phone, so the address's counter applies and refuses
  // even the right password. A known device, as in the next line, is measured by its own counter
  // alone.
  await assert.rejects(signIn(username, password, { ...office, fingerprint: 'new phone' }), { status: 429 });
  await signIn(username, password, { ...office, fingerprint: 'at the desk' });
});

test('strangers who guess are stopped, while the user signs in from known places', async () => {
  const { username } = await server.register();
  await signIn(username, password, laptop);
  const stranger = { ip: '198.51.100.7', userAgent: 'curl/8.0', fingerprint: 'made up' };
  // Thirty guesses pass the 10 for one account but stay below the 50 for one network, so it is the
  // account's counter that stops them.
  const guesses = await Promise.allSettled(Array.from({ length: 30 }, () => signIn(username, 'guess', stranger)));
  assert.ok(guesses.every((guess) => guess.status === 'rejected'));
  const tooMany = { status: 429, message: 'Too many attempts. Please wait 5 minutes and try again.' };
  await assert.rejects(signIn(username, password, stranger), tooMany);
  // The new address has no guesses of its own. It is refused because all unknown places share one
  // counter for the account.
  await assert.rejects(signIn(username, password, { ...stranger, ip: '203.0.113.9' }), tooMany);
  await signIn(username, password, laptop);
  // Without a fingerprint the address decides. It is known from the laptop's logins, so it has a
  // counter of its own that the stranger's guesses didn't touch.
  await signIn(username, password, { ...laptop, fingerprint: null });
  // Lets all counters run out at once instead of waiting five minutes. The stranger's place is
  // then free to sign in with the right password.
  await query("UPDATE attempt_counters SET window_ends_at = now() - interval '1 second'");
  await signIn(username, password, stranger);
});

test('names of any length are counted', async () => {
  // 8000 bytes make 16000 hex digits. The counters' key is a primary key, and PostgreSQL refuses
  // index entries longer than about a third of a page. Random digits keep compression from making
  // the name small enough to hide that.
  const name = randomBytes(8000).toString('hex');
  const stranger = { ip: '198.51.100.9', userAgent: 'curl/8.0', fingerprint: 'made up' };
  const guess = () => signIn(name, 'guess', stranger);
  await Promise.allSettled(Array.from({ length: 30 }, guess));
  // The status matters: a database error would reject as well, but not with 429.
  await assert.rejects(guess(), { status: 429 });
});
