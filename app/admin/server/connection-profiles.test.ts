/*
 * Drives the connection profile routes over HTTP on a test server, from creating and sorting
 * profiles to trying out connections. The server and its two accounts are set up once and shared,
 * so profiles made in one test still exist in the next. The connection tests use the test database
 * itself and small local listeners in place of a remote one.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
/**
 * Registered before the other account. The second test counts on this one being told why a
 * connection failed, which testConnection reveals to the primary administrator only.
 */
const administrator = await server.register();
const user = await server.register();
const path = '/api/connection-profiles';
/**
 * Port, sslEnabled and isDefault are left out, so that the defaults of readProfile show in the
 * answers.
 */
const profile = {
  profileName: 'Office',
  host: '192.168.1.5',
  databaseName: 'books',
  username: 'reader',
  password: 'secret',
};

const names = async () => (await user.get(path)).body.profiles.map((row: { profile_name: string }) => row.profile_name);

test('profiles are listed by use and belong to their user', async () => {
  const office = await user.post(path, { ...profile, isDefault: true });
  assert.equal(office.status, 201);
  // The id and the creation time differ from run to run. Comparing all the rest exactly would also
  // expose a password hash among the returned columns.
  const { id, created_at, ...shown } = office.body.profile;
  assert.deepEqual(shown, {
    profile_name: 'Office',
    host: '192.168.1.5',
    port: 5432,
    database_name: 'books',
    username: 'reader',
    ssl_enabled: true,
    is_default: true,
  });
  assert.equal((await user.post(path, profile)).body.error, 'Profile name already exists');
  assert.equal((await user.post(path, { profileName: 'Half' })).status, 400);
  const home = (await user.post(path, { ...profile, profileName: 'Home' })).body.profile;
  await user.post(path, { ...profile, profileName: 'New' });
  await user.post(`${path}/${home.id}/use`);
  // Office leads as the default although it was never used. Home follows because it was used, and
  // New comes last despite being the youngest.
  assert.deepEqual(await names(), ['Office', 'Home', 'New']);

  const stranger = await server.register();
  assert.equal((await stranger.delete(`${path}/${id}`)).status, 404);
  assert.equal((await stranger.put(`${path}/${id}`, profile)).status, 404);
  // Making this one the default takes the mark from Office. Neither New nor Office has been used,
  // so the younger New now precedes Office.
  await user.put(`${path}/${home.id}`, { ...profile, profileName: 'Cabin', password: '', isDefault: true });
  assert.deepEqual(await names(), ['Cabin', 'New', 'Office']);
  await user.delete(`${path}/${id}`);
  assert.deepEqual(await names(), ['Cabin', 'New']);
});

test('a connection is tried with the given settings', async () => {
  const { DB_HOST: host, DB_PORT: port, DB_NAME: databaseName, DB_USER: username, DB_PASSWORD: password } = process.env;
  // The route refuses an empty password before it connects, hence the 'none'.
  const settings = { host, port, databaseName, username, password: password || 'none', sslEnabled: false };
  const works = await user.post(`${path}/test`, settings);
  assert.match(works.body.version, /^PostgreSQL/);
  const fails = await administrator.post(`${path}/test`, { ...settings, databaseName: 'nowhere' });
  assert.equal(fails.status, 400);
  assert.deepEqual([fails.body.success, fails.body.error], [false, 'Connection failed']);
  assert.match(fails.body.details, /nowhere/);
});

test('a failed connection tells strangers nothing about the ports of this network', async () => {
  const silent = createServer(() => {});
  const mail = createServer((socket) => socket.on('error', () => {}).write('220 mail.example.com ESMTP\r\n'));
  const closed = createServer();
  const servers = [silent, mail, closed].map((each) => each.listen(0, '127.0.0.1'));
  await Promise.all(servers.map((each) => once(each, 'listening')));
  const ports = servers.map((each) => (each.address() as AddressInfo).port);
  // Closed only once its port is known, so that nothing listens there and connections are refused.
  closed.close();
  const attempts = ports.flatMap((port) =>
    [true, false].map(async (sslEnabled) => {
      const startedAt = performance.now();
      const { status, body } = await user.post(`${path}/test`, { ...profile, host: '127.0.0.1', port, sslEnabled });
      // Slightly below the 5000 ms that testConnection waits, as timers are not exact.
      return { status, body, isPrompt: performance.now() - startedAt < 4900 };
    }),
  );
  // Three ports, each with and without TLS, make six attempts. Run together they take about five
  // seconds instead of thirty.
  const [first, ...others] = await Promise.all(attempts);
  silent.close();
  mail.close();
  for (const other of others) assert.deepEqual(other, first);
  assert.equal(first!.isPrompt, false);
  assert.match(first!.body.details, /could not be reached with these settings/);
});
