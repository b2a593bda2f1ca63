import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startConnectionRelay } from '../../../../tools/testing/connection-relay.ts';
import { startOtherInstallation } from '../../../../tools/testing/other-installation.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const relay = await startConnectionRelay();
const server = await startTestServer();
const owner = await server.register('baker');
const bakery = await owner.createCompany('Bakery');
const firmServer = await startOtherInstallation();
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

async function switchedOn(): Promise<string> {
  const { body } = await bakery.post('/api/relay/toggle', { enabled: true });
  assert.equal(body.message, 'Relay connection enabled. Your accountant can now connect without a VPN.');
  while (!(await bakery.get('/api/relay/status')).body.connected) await delay(20);
  return body.connectionId;
}

const pairAt = (caller: CompanySession, relayConnectionId: string, invitationCode: string) =>
  caller.post('/api/accountant-access/accept-remote', { relayConnectionId, invitationCode });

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
  const paired = await pairAt(firm, connectionId.toLowerCase(), ` ${code.toLowerCase()} `);
  assert.deepEqual([paired.status, paired.body.companyName], [200, 'Bakery']);
  assert.equal(
    (await pairAt(firm, connectionId, code)).body.error,
    'Invalid, expired, or already used invitation code',
  );
  const ask = askThrough(firm, paired.body.connection);

  const saved = await ask('POST', '/api/customers', { customer_name: 'Café' });
  assert.equal(saved.status, 201);
  const { entries } = (await bakery.get('/api/audit-log?action=create')).body;
  assert.equal(entries[0].changes.actor.label, 'anna@example.com');
  assert.equal((await ask('GET', '/api/users')).body.error, 'Endpoint not allowed for remote access');
  const missing = await ask('GET', '/api/customers/999999');
  assert.equal(missing.status, 404, "The client's own refusal arrives");

  const listed = (await bakery.get('/api/relay/connections')).body.connections;
  assert.deepEqual(
    listed.map((each: any) => [each.accountantEmail, each.companyName, each.transport]),
    [['anna@example.com', 'Bakery', 'relay']],
  );
  assert.doesNotMatch(JSON.stringify((await firm.get('/api/accountant-access/clients')).body), /credential/);
  const removal = await bakery.post(`/api/relay/connections/${listed[0].id}/revoke`);
  assert.equal(removal.body.relayClosed, true);
  assert.equal((await ask('GET', '/api/customers')).body.errorType, 'disconnected');

  const next = await invite(bakery);
  while (!(await bakery.get('/api/relay/status')).body.connected) await delay(20);
  const ended = await ask('GET', '/api/customers');
  assert.deepEqual([ended.status, ended.body.accessEnded, ended.body.permissionDenied], [403, true, true]);
  const again = await pairAt(firm, connectionId, next);
  assert.equal(again.body.connection.id, paired.body.connection.id, 'The same client comes back');
  assert.equal((await ask('GET', '/api/customers')).status, 200);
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
  const elsewhere = { ...invitation, companyId: bakery.companyId };
  assert.equal((await others.post('/api/accountant-access/invite', elsewhere)).status, 403);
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
  await query(
    `INSERT INTO customers (company_id, customer_name, notes)
     SELECT $1, 'Customer ' || n, repeat(md5(n::text), 10) FROM generate_series(1, 500) n`,
    [bakery.companyId],
  );
  const list = await ask('GET', '/api/customers');
  assert.ok(JSON.stringify(list.body).includes('Customer 499'), 'A long list arrives whole');
  relay.loses = (_endpoint, method) => (method === 'POST' ? 'answer' : undefined);
  const lost = await ask('POST', '/api/customers', { customer_name: 'Lost' });
  relay.loses = () => undefined;
  assert.deepEqual([lost.status, lost.body.unanswered], [503, true]);
  relay.dropClients();
  await delay(50);
  const off = await ask('GET', '/api/customers');
  assert.deepEqual([off.status, off.body.error], [503, "Client's computer appears to be off"]);
});

test('both sides may share one database', async () => {
  const accountants = await (await server.register('ada')).createCompany('Ada');
  const accepted = await accountants.post('/api/accountant-access/accept', {
    invitationCode: await invite(bakery, 'read_only'),
  });
  assert.equal(accepted.body.message, 'Successfully connected to Bakery');
  const ask = askThrough(accountants, accepted.body.connection);
  assert.equal((await ask('GET', '/api/customers')).status, 200);
  assert.equal((await ask('POST', '/api/customers', { customer_name: 'No' })).status, 403);
});
