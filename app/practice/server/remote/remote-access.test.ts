/*
 * Drives two installations and a relay between them through their HTTP routes: `server` keeps the
 * books of the clients, and `firmServer` belongs to the accountants. The bakery gives out an
 * invitation code, the firm trades it for a connection, and the proxy route then uses that
 * connection to carry requests into the bakery's books. The tests share the relay, the bakery and
 * the firm, so connections and invitations carry over from one test to the next and the order of
 * the tests counts. A test that makes the relay lose messages or swaps a client's socket puts that
 * back before it ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { startConnectionRelay } from '../../../../tools/testing/connection-relay.ts';
import { startOtherInstallation } from '../../../../tools/testing/other-installation.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { callerWith } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';
import { statusOf } from './grants/network-routes.ts';
import { isLineHeld, startRelayAgent } from './relay/relay-agent.ts';

const relay = await startConnectionRelay();
const server = await startTestServer();
const owner = await server.register('baker');
const bakery = await owner.createCompany('Bakery');
/**
 * The firm's installation is told where the bakery's server listens.
 */
const firmServer = await startOtherInstallation({ CLIENT_SERVER_URL: server.url });
const partner = await firmServer.register('anna');
const firm = await partner.createCompany('Anna & Partners');

async function invite(books: CompanySession, accessLevel = 'full'): Promise<string> {
  const answer = await books.post('/api/accountant-access/invite', {
    accountantEmail: 'Anna@example.com',
    accessLevel,
  });
  assert.equal(answer.status, 200);
  return answer.body.invitation.invitationCode;
}

/**
 * The toggle answers before the line is up, so the status is polled until it says connected.
 * Nobody needs to be invited for this: the first test switches on before its first invitation, and
 * the last one after all access has ended.
 */
async function switchedOn(): Promise<string> {
  const { body } = await bakery.post('/api/relay/toggle', { enabled: true });
  assert.equal(body.message, 'Relay connection enabled. Your accountant can now connect without a VPN.');
  while (!(await bakery.get('/api/relay/status')).body.connected) await delay(20);
  return body.connectionId;
}

/**
 * Gives back the whole answer instead of asserting success, because several tests expect a refusal
 * here.
 */
const pairAt = (caller: CompanySession, relayConnectionId: string, invitationCode: string) =>
  caller.post('/api/accountant-access/accept-remote', { relayConnectionId, invitationCode });

/**
 * Binds a caller to a connection as the accept routes return it, hence the snake case names. The
 * result sends any method and endpoint to that client by way of the relay.
 */
const askThrough =
  (caller: CompanySession, { relay_connection_id, company_id }: any) =>
  (method: string, endpoint: string, body?: unknown) =>
    caller.post('/api/accountant-access/proxy', {
      clientIP: null,
      relayConnectionId: relay_connection_id,
      transport: 'relay',
      targetCompanyId: company_id,
      endpoint,
      method,
      body,
    });

test('an accountant pairs over the relay, works in the books and loses them at once', async () => {
  const connectionId = await switchedOn();
  const code = await invite(bakery);
  const stranger = await (await server.register('mallory')).createCompany('Mallory');
  // The switch serves the whole installation, not one company. Mallory has a company of her own on
  // the same server, but may not cut the line while the bakery's invitation is open.
  assert.equal((await stranger.post('/api/relay/toggle', { enabled: false })).status, 403, 'An accountant is expected');
  // Both codes are entered carelessly, in lower case and one with spaces around it, and pairing
  // has to find them all the same.
  const paired = await pairAt(firm, connectionId.toLowerCase(), ` ${code.toLowerCase()} `);
  assert.deepEqual([paired.status, paired.body.companyName], [200, 'Bakery']);
  const ask = askThrough(firm, paired.body.connection);

  const saved = await ask('POST', '/api/customers', { customer_name: 'Café' });
  assert.equal(saved.status, 201);
  // The bakery's own log has to name the accountant as the one who made the entry, not a user of
  // the bakery.
  const { entries } = (await bakery.get('/api/audit-log?action=create')).body;
  assert.equal(entries[0].changes.actor.label, 'anna@example.com');
  assert.equal((await ask('GET', '/api/users')).body.error, 'Endpoint not allowed for remote access');
  const missing = await ask('GET', '/api/customers/999999');
  assert.equal(missing.status, 404, "The client's own refusal arrives");
  // The firm has already worked through this connection, so its code is spent even for the firm
  // itself. The next test shows the one case in which a code may be repeated.
  const spent = await pairAt(firm, connectionId, code);
  assert.equal(spent.body.error, 'Invalid, expired, or already used invitation code');

  const listed = (await bakery.get('/api/relay/connections')).body.connections;
  assert.deepEqual(
    listed.map((each: any) => [each.accountantEmail, each.companyName, each.transport]),
    [['anna@example.com', 'Bakery', 'relay']],
  );
  // The list goes to a browser, which must not learn the credential that opens the client's books.
  assert.doesNotMatch(JSON.stringify((await firm.get('/api/accountant-access/clients')).body), /credential/);
  // This was the only accountant with access, so the removal closes the line to the relay too.
  const removal = await bakery.post(`/api/relay/connections/${listed[0].id}/revoke`);
  assert.equal(removal.body.relayClosed, true);
  // With the line down the request doesn't reach the bakery, so the firm hears 'disconnected' and
  // not yet that its access has ended.
  assert.equal((await ask('GET', '/api/customers')).body.errorType, 'disconnected');

  const next = await invite(bakery);
  // The new invitation brings the line up again without another toggle.
  while (!(await bakery.get('/api/relay/status')).body.connected) await delay(20);
  // An open line and an open invitation don't revive the old access: the firm has to enter the new
  // code first, and until then it is told that its access has ended.
  const ended = await ask('GET', '/api/customers');
  assert.deepEqual([ended.status, ended.body.accessEnded, ended.body.permissionDenied], [403, true, true]);
  const again = await pairAt(firm, connectionId, next);
  // Pairing again renews the existing connection instead of adding a second one, so whatever
  // refers to its id stays valid.
  assert.equal(again.body.connection.id, paired.body.connection.id, 'The same client comes back');
  assert.equal((await ask('GET', '/api/customers')).status, 200);
});

test('an accountant who never heard that the code was taken comes again with it, and nobody else does', async () => {
  const connectionId = await switchedOn();
  const code = await invite(bakery);
  // The bakery receives the request and takes the code, but its answer gets lost. The firm can't
  // know whether the pairing worked, which is what `unanswered` tells it.
  relay.loses = () => 'answer';
  assert.equal((await pairAt(firm, connectionId, code)).body.unanswered, true);
  relay.loses = () => undefined;
  // Same person and same installation, but another company: the code that was taken is bound to
  // the company that sent it first.
  const others = await partner.createCompany('Anna & Sons');
  assert.equal((await pairAt(others, connectionId, code)).status, 404);
  const { connection } = (await pairAt(firm, connectionId, code)).body;
  assert.equal((await askThrough(firm, connection)('GET', '/api/customers')).status, 200);
});

test('only administrators of a company decide who gets in, and each sees their own', async () => {
  const others = await (await server.register('butcher')).createCompany('Butcher');
  const viewer = await bakery.addMember('viewer');
  const bookkeeper = await bakery.addMember('bookkeeper');
  const invitation = { accountantEmail: 'eve@example.com', accessLevel: 'full' };
  for (const caller of [viewer, bookkeeper]) {
    assert.equal((await caller.post('/api/accountant-access/invite', invitation)).status, 403);
    assert.equal((await caller.get('/api/accountant-access/invitations')).status, 403);
  }
  // The session is the butcher's while the body names the bakery. The company in the body must not
  // win over the rights of the caller.
  const elsewhere = { ...invitation, companyId: bakery.companyId };
  assert.equal((await others.post('/api/accountant-access/invite', elsewhere)).status, 403);
  // This test creates no invitation itself, so it relies on those that the earlier tests left with
  // the bakery. To the butcher they look as if they didn't exist: 404, not 403.
  const { invitations } = (await bakery.get('/api/accountant-access/invitations')).body;
  assert.equal((await others.delete(`/api/accountant-access/invitations/${invitations[0].id}`)).status, 404);
  assert.deepEqual((await others.get('/api/relay/connections')).body.connections, []);
  assert.equal((await others.post('/api/relay/toggle', { enabled: false })).status, 403);
});

test('what a client prints arrives as the file that it is, and what got no answer is told from a refusal', async () => {
  const code = await invite(bakery);
  const { connectionId } = (await bakery.get('/api/relay/status')).body;
  const { connection } = (await pairAt(firm, connectionId, code)).body;
  const ask = askThrough(firm, connection);
  // Each note repeats 32 characters ten times, so the notes alone make 500 × 320 = 160,000
  // characters, enough to show whether a long answer is cut on its way.
  await query(
    `INSERT INTO customers (company_id, customer_name, notes)
     SELECT $1, 'Customer ' || n, repeat(md5(n::text), 10) FROM generate_series(1, 500) n`,
    [bakery.companyId],
  );
  const list = await ask('GET', '/api/customers');
  assert.ok(JSON.stringify(list.body).includes('Customer 499'), 'A long list arrives whole');
  const template = '/api/customers/import-bulk/template';
  // The same file is fetched directly and through the relay. Body, type and disposition must
  // agree, or the browser would show or name the download differently.
  const [there, here] = [await bakery.get(template), await ask('GET', template)];
  assert.deepEqual([here.status, here.body], [200, there.body]);
  for (const header of ['content-type', 'content-disposition'])
    assert.equal(here.headers.get(header), there.headers.get(header));
  // Only answers to POST get lost. The customer may have been entered by then, so the page must
  // not take the 503 for a refusal.
  relay.loses = (_endpoint, method) => (method === 'POST' ? 'answer' : undefined);
  const lost = await ask('POST', '/api/customers', { customer_name: 'Lost' });
  relay.loses = () => undefined;
  assert.deepEqual([lost.status, lost.body.unanswered], [503, true]);
  // Now the line itself is cut. The status is 503 again, but the text says that the client can't
  // be reached. The pause lets the relay notice the cut, and is short because the line comes back
  // by itself.
  relay.dropClients();
  await delay(50);
  const off = await ask('GET', '/api/customers');
  assert.deepEqual([off.status, off.body.error], [503, "Client's computer appears to be off"]);
});

test('whoever knows the connection gets no further without a grant, whatever they send', async () => {
  const connectionId = await switchedOn();
  // Speaks to the relay itself, without a firm's server in between, and brings nothing but the
  // connection id and an invented credential.
  const stranger = callerWith(relay.url, { 'X-Accountant-Credential': 'eve' });
  // The fields of `relayed` replace the defaults, so `send({})` is a plain GET of the customers.
  const send = async (relayed: object) => {
    const answer = await stranger.post('/relay/request', { connectionId, endpoint: '/api/customers', ...relayed });
    return answer.status;
  };
  const signIn = { method: 'POST', payload: { username: 'baker', password: 'correct horse' } };
  // URL parsing drops tabs, so '/api/customers/.\t./login' would turn into
  // '/api/customers/../login' and end at '/api/login'. The allow list has to refuse the path as it
  // was written, before `fetch` tidies it.
  assert.equal(await send({ endpoint: '/api/customers/.\t./login', ...signIn }), 403);
  // Survives JSON, but `String()` throws on it because neither property is a function. In
  // `executeLocally` both conversions stand inside the `try`, so the result is a 502 instead of a
  // rejected promise.
  const noText = { toString: 1, valueOf: 1 };
  assert.equal(await send({ targetCompanyId: noText }), 502);
  assert.equal(await send({ method: noText }), 502);
  assert.equal(await send({}), 403);

  // Goes straight to the server with a made-up `Via`. It differs from the random mark in
  // `replay.ts`, so `cameOverRelay` is false and the guesses don't count as relayed.
  const guess = (number: number) =>
    callerWith(server.url, { Via: '1.1 connection-relay', 'X-Accountant-Credential': `guess ${number}` }).post(
      '/api/accountant-access/accept-from-accountant',
      { invitationCode: 'ABCDEFGHJKLM' },
    );
  // Eleven guesses, each with a new credential. The first is merely wrong (404), and the last is
  // turned away for their number (429), which shows that they were counted together.
  const guesses = [];
  for (let number = 0; number < 11; number += 1) guesses.push((await guess(number)).status);
  assert.deepEqual([guesses[0], guesses.at(-1)], [404, 429], 'Another credential makes nobody another caller');
  // The guesses would otherwise still count against the tests that follow.
  await query('DELETE FROM attempt_counters');
});

test("answers that can't be read are no failures of the accountant's own server", async () => {
  const connectionId = await switchedOn();
  const { connection } = (await pairAt(firm, connectionId, await invite(bakery))).body;
  const ask = askThrough(firm, connection);
  // Kept so that the real socket can be put back after the loop.
  const client = relay.clients.get(connectionId)!;
  const gzip = gzipSync('{}').toString('base64');
  // A sound answer in which `fields` overrides single parts, so that each case below is broken in
  // just one place.
  const packed = (fields: object) => ({ status: 200, data: { packed: { type: 'text/plain', gzip, ...fields } } });
  // 250 million zero bytes shrink to roughly a quarter of a megabyte, so the packed size gives no
  // hint of what unpacking would take.
  const endless = gzipSync(Buffer.alloc(250_000_000)).toString('base64');
  // In order: no gzip data, far too much of it, a type that can't become text, a line break that
  // no header may contain, a status outside the range of HTTP, and lastly a proper 504 whose
  // status is passed on as it is.
  for (const [answer, status] of [
    [packed({ gzip: 'AAAA' }), 502],
    [packed({ gzip: endless }), 502],
    [packed({ type: { toString: 1, valueOf: 1 } }), 502],
    [packed({ disposition: 'inline\r\nSet-Cookie: a=b' }), 502],
    [{ status: 999, data: {} }, 502],
    [{ status: 504, data: 'late' }, 504],
  ] as const) {
    // Stands in for the bakery's socket with just the two calls needed to send a request and wait
    // for its answer.
    relay.clients.set(connectionId, { timeout: () => ({ emitWithAck: async () => answer }) } as any);
    const { status: shown, body } = await ask('POST', '/api/customers', {});
    // The request was a POST, so an unreadable answer leaves open whether it was carried out. The
    // case with status 999 is expected without that mark.
    assert.deepEqual([shown, body.unanswered], [status, answer.status === 999 ? undefined : true]);
  }
  relay.clients.set(connectionId, client);
  assert.equal((await ask('GET', '/api/customers')).status, 200);
});

test('a copy of the data elsewhere stays off until somebody switches it on there', async () => {
  await switchedOn();
  assert.equal(await isLineHeld(), true);
  // Makes the configuration look as if it had been copied from elsewhere. Starting the agent again
  // makes it read the row, and it must then stay off, or two servers would hold the same line.
  await query("UPDATE relay_config SET home = 'another database'");
  await startRelayAgent();
  const { enabled, connected, isCopy } = (await bakery.get('/api/relay/status')).body;
  assert.deepEqual([enabled, connected, isCopy], [false, false, true]);
  // Switching on by hand makes this database the home again, which the following tests need.
  await switchedOn();
});

test('both sides may share one database', async () => {
  // This practice is registered on the bakery's own server, so client and accountant share their
  // tables. It uses the `accept` route, which needs no connection id.
  const accountants = await (await server.register('ada')).createCompany('Ada');
  const accepted = await accountants.post('/api/accountant-access/accept', {
    invitationCode: await invite(bakery, 'read_only'),
  });
  assert.equal(accepted.body.message, 'Successfully connected to Bakery');
  const ask = askThrough(accountants, accepted.body.connection);
  assert.equal((await ask('GET', '/api/customers')).status, 200);
  // Reading worked a line above, so this refusal comes from the `read_only` level of the
  // invitation.
  assert.equal((await ask('POST', '/api/customers', { customer_name: 'No' })).status, 403);
});

test('whoever leaves the practice leaves the clients whom they have connected', async () => {
  const practice = await (await server.register('eva')).createCompany('Eva');
  const member = await practice.addMember('bookkeeper');
  const invitationCode = await invite(bakery);
  const { connection } = (await member.post('/api/accountant-access/accept', { invitationCode })).body;
  const readCustomers = async (caller: CompanySession) =>
    (await askThrough(caller, connection)('GET', '/api/customers')).status;
  // The member accepted the code, yet the connection belongs to the practice, so its owner can
  // read as well. That is why only the member loses access below.
  assert.deepEqual([await readCustomers(member), await readCustomers(practice)], [200, 200]);
  await query('DELETE FROM company_users WHERE user_id = $1', [member.userId]);
  assert.deepEqual([await readCustomers(member), await readCustomers(practice)], [404, 200]);
});

test('over a private network the way is direct, and leads to no other address', async () => {
  const test = (clientTailscaleIP: string) =>
    firm.post('/api/accountant-access/test-client-connection', { clientTailscaleIP });
  for (const address of ['10.0.0.7', '100.64.0', '100.64.0.7:3000', '100.128.0.1', '100.64.0.7/x'])
    assert.deepEqual([address, (await test(address)).body.error], [address, 'Invalid Tailscale IP format']);
  assert.deepEqual((await test('100.64.0.7')).body, {
    connected: true,
    companyName: 'Bakery',
    serverVersion: '1.1.63',
  });

  // The spaces around the address must be gone when it is stored, because the requests below find
  // the connection by the bare address.
  const body = { clientTailscaleIP: ' 100.64.0.7 ', invitationCode: await invite(bakery) };
  const { connection } = (await firm.post('/api/accountant-access/accept-remote', body)).body;
  assert.equal(connection.transport, 'tailscale');
  const direct = (clientIP: string, endpoint = '/api/customers') =>
    firm.post('/api/accountant-access/proxy', { clientIP, targetCompanyId: bakery.companyId, endpoint, method: 'GET' });
  assert.equal((await direct('100.64.0.7')).status, 200);
  // A valid address in the right range, but no connection of this firm leads there.
  assert.equal((await direct('100.64.0.8')).body.error, 'Connection not found');
  // The first would step from the customers to the users, and the other two name a host of their
  // own, which URL resolution would prefer to the client's address.
  for (const endpoint of [
    '/api/customers/../users',
    'http://elsewhere.example/api/customers',
    '//elsewhere/api/customers',
  ])
    assert.equal((await direct('100.64.0.7', endpoint)).body.error, 'Endpoint not allowed for remote access');

  const adapter = (address: string) => [{ address, family: 'IPv4', internal: false }] as any;
  // The address alone proves nothing on `eth0`, since the adapter's name has to fit too. `utun3`
  // fits by name but has no address in the range. In the last case the name is matched in spite of
  // its capitals, and the search goes on past `utun3`.
  assert.deepEqual(
    [
      statusOf({ eth0: adapter('100.64.0.7') }),
      statusOf({ utun3: adapter('10.0.0.7') }),
      statusOf({ utun3: adapter('10.0.0.7'), TAILSCALE0: adapter('100.64.0.7') }),
    ].map((status: any) => [status.ip_address, status.message]),
    [
      [null, 'Tailscale is not installed'],
      [null, 'Tailscale is installed but not connected'],
      ['100.64.0.7', 'Tailscale is running and connected'],
    ],
  );
});

test('an assistant opens the clients assigned to them and nothing else', async () => {
  await switchedOn();
  const { clients } = (await firm.get('/api/accountant-access/clients')).body;
  // Needs two active clients, which the earlier tests have left with the firm.
  const [assigned, other] = clients.filter((client: any) => client.is_active);
  const member = { username: 'sam', email: 'sam@example.com', password: 'correct horse' };
  const staff = '/api/accountant/client-staff';
  // The id 999999 belongs to no client. It is left out without failing the request, as Sam's own
  // list shows below.
  const { user } = (await firm.post(staff, { ...member, connectionIds: [assigned.id, 999_999] })).body;
  const { token } = (await callerWith(firmServer.url).post('/api/login', member)).body;
  const sam = callerWith(firmServer.url, { Authorization: `Bearer ${token}` });
  const own = (await sam.get('/api/accountant-access/clients')).body;
  assert.deepEqual([own.clients.map((client: any) => client.id), own.clientOnlyStaff], [[assigned.id], true]);
  const ask = (connection: any) =>
    sam.post('/api/accountant-access/proxy', {
      clientIP: connection.client_tailscale_ip,
      relayConnectionId: connection.relay_connection_id,
      transport: connection.client_tailscale_ip ? 'tailscale' : 'relay',
      targetCompanyId: connection.company_id,
      endpoint: '/api/customers',
    });
  assert.equal((await ask(assigned)).status, 200);
  assert.equal((await ask(other)).body.error, 'You are not assigned to this client');
  // A company of their own, or an ordinary membership in the firm as tried below, would make more
  // of Sam than an assistant with assigned clients.
  assert.equal((await sam.post('/api/companies/create', { companyName: 'Sam & Sons' })).status, 403);
  const roles = (await firm.get('/api/user-roles')).body;
  // Copes with both shapes of the answer, a bare list or one wrapped in `roles`.
  const viewer = (roles.roles ?? roles).find((role: any) => role.role_name === 'viewer').id;
  const joining = { name: 'sam', roleId: viewer };
  assert.equal((await firm.post(`/api/companies/${firm.companyId}/users/${user.id}/add`, joining)).status, 403);

  // Anybody may register and create a company, whose administrator has no power over the practice.
  const stranger = await (await firmServer.register('eve')).createCompany('Eve');
  assert.deepEqual((await stranger.get('/api/accountant-access/clients')).body.clients, []);
  assert.deepEqual((await stranger.get(staff)).body.staff, []);
  assert.equal((await stranger.delete(`${staff}/${user.id}`)).status, 404);
  // Access to all clients is a switch beside the single assignments. Turning it on and off again
  // must bring back the same assignments.
  const before = (await firm.get(staff)).body.staff[0].assignments;
  await firm.put(`${staff}/${user.id}/assignments`, { allClientAccess: true });
  assert.equal((await ask(other)).status, 200);
  await firm.put(`${staff}/${user.id}/assignments`, { allClientAccess: false });
  assert.deepEqual((await firm.get(staff)).body.staff[0].assignments, before);
  await firm.delete(`${staff}/${user.id}`);
  // The token was issued before the removal and must stop working with it: 401, not a refusal for
  // this one client.
  assert.equal((await ask(assigned)).status, 401);
});

test("an accountant's installation reads basic lists by its credential alone", async () => {
  const credential = 'installation of Ida';
  // No sign-in takes place. The header is all that identifies the caller in this test.
  const ida = callerWith(server.url, { 'X-Accountant-Credential': credential });
  const body = { invitationCode: await invite(bakery, 'read_only'), accountantEmail: 'ida@example.com' };
  assert.equal((await ida.post('/api/accountant-access/accept-from-accountant', body)).status, 200);
  await bakery.post('/api/vendors', { vendor_name: 'Mill', tax_id: '12-3456789' });
  const read = (type: string, companyId = bakery.companyId) =>
    ida.get(`/api/accountant-access/remote-data/${type}?companyId=${companyId}`);
  const vendors = (await read('vendors')).body;
  // Of '12-3456789' only the last four digits get out.
  assert.deepEqual([vendors.readOnly, vendors.data[0].tax_id], [true, '***-**-6789']);
  assert.equal((await read('dashboard')).body.data.vendorCount, 1);
  assert.equal((await read('42')).body.error, 'Unknown data type');
  assert.equal((await read('vendors', bakery.companyId + 1)).body.error, 'No access to this company');
  const verify = () =>
    ida.post('/api/accountant-access/verify-remote', { accountantCredential: credential, companyId: bakery.companyId });
  assert.equal((await verify()).body.verified, true);
  // The first invitation in the list is taken to be Ida's, the latest one. Deleting it has to end
  // her access although she has already accepted it.
  const { invitations } = (await bakery.get('/api/accountant-access/invitations')).body;
  await bakery.delete(`/api/accountant-access/invitations/${invitations[0].id}`);
  assert.deepEqual([(await read('vendors')).status, (await verify()).body.verified], [403, false]);
});

test('a request that names no company stays with the client that was assigned', async () => {
  const connectionId = await switchedOn();
  // Both companies live on one server and so share one connection id. Only the company tells them
  // apart, and Kim's request leaves it out.
  const cafe = await owner.createCompany('Café');
  const { connection } = (await pairAt(firm, connectionId, await invite(bakery))).body;
  await pairAt(firm, connectionId, await invite(cafe));
  const member = { username: 'kim', email: 'kim@example.com', password: 'correct horse' };
  await firm.post('/api/accountant/client-staff', { ...member, connectionIds: [connection.id] });
  const { token } = (await callerWith(firmServer.url).post('/api/login', member)).body;
  const kim = callerWith(firmServer.url, { Authorization: `Bearer ${token}` });
  const ask = () =>
    kim.post('/api/accountant-access/proxy', {
      relayConnectionId: connectionId,
      transport: 'relay',
      endpoint: '/api/companies/current',
    });
  // The café was paired last, but Kim is assigned to the bakery alone, so the bakery must answer.
  assert.equal((await ask()).body.currentCompany?.name, 'Bakery');
  // The firm's access to the café still holds. Kim's request must not slip over to it when the
  // bakery's has ended.
  for (const { id } of (await bakery.get('/api/accountant-access/invitations')).body.accepted)
    await bakery.delete(`/api/accountant-access/invitations/${id}`);
  const { status, body } = await ask();
  assert.deepEqual([status, body.accessEnded], [403, true]);
});

test('the line to the relay is closed once nobody is left who may use it, however the access has ended', async () => {
  const connectionId = await switchedOn();
  const isOpen = () => relay.clients.has(connectionId);
  // Clears the other companies' invitations first, so that the bakery's deletions below take away
  // the last access.
  await query("UPDATE accountant_invitations SET status = 'revoked' WHERE company_id <> $1", [bakery.companyId]);
  const { invitations } = (await bakery.get('/api/accountant-access/invitations')).body;
  for (const { id } of invitations) await bakery.delete(`/api/accountant-access/invitations/${id}`);
  // The switch stays on and only the line goes down, so that a later invitation can open it again.
  assert.partialDeepStrictEqual((await bakery.get('/api/relay/status')).body, { enabled: true, connected: false });
  while (isOpen()) await delay(5);

  const code = await invite(bakery);
  while (!isOpen()) await delay(5);
  await pairAt(firm, connectionId, code);
  await invite(bakery);
  // Access runs out in the database without any route being called, so the agent has to be started
  // again to look who is left. The second invitation is still pending and keeps the line open.
  await query('UPDATE accountant_connections SET access_expires_at = now() WHERE is_active');
  await startRelayAgent();
  assert.equal(isOpen(), true, 'Somebody else is invited');
  await query("UPDATE accountant_invitations SET expires_at = now() WHERE status = 'pending'");
  await startRelayAgent();
  while (isOpen()) await delay(5);
  // Switching on opens the line even now that nobody is left.
  await switchedOn();
});
