/*
 * Checks over HTTP what a remote accountant may do here, against one test server and two companies
 * of the same owner. A helper writes an accepted invitation and its connection straight into the
 * database, and the function it returns calls with the remote headers. The tests share the server
 * and the books of one company, so each pairing takes a credential of its own. Several rules
 * answer 403, which is why some checks also compare the error text. The last test asks the allow
 * list directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { digestOf } from './remote/identity.ts';
import { isRemoteEndpointAllowed, isRemoteEndpointEverAllowed, normalizeEndpoint } from './remote-allow-list.ts';

const server = await startTestServer();
const owner = await server.register('owner');
const books = await owner.createCompany();
/**
 * The same owner has this company too, so a refusal here shows that a grant is bound to the
 * company and not to its owner.
 */
const others = await owner.createCompany();

/** Pairs an accountant's installation with the company and answers how it calls. */
async function pair(credential: string, { kind = 'accountant', level = 'full', until = null as string | null } = {}) {
  // The digest goes into both rows because findGrant joins them on it, besides the invitation's id
  // and the company. The invitation's own expiry is already reached, which doesn't matter once it
  // is accepted: only access_expires_at ends the access.
  const { rows } = await query(
    `WITH invitation AS (
       INSERT INTO accountant_invitations (company_id, company_name, accountant_email, invitation_code,
         client_installation_id, status, expires_at, accepted_by_credential, grant_kind, access_expires_at)
       VALUES ($1, 'Books', 'anna@example.org', $2, 'here', 'accepted', now(), $2, $3, $5) RETURNING id
     )
     INSERT INTO accountant_connections (accountant_credential, accountant_email, client_installation_id, company_id,
       company_name, invitation_id, access_level, access_expires_at)
     SELECT $2, 'anna@example.org', 'here', $1, 'Books', id, $4, $5 FROM invitation RETURNING invitation_id`,
    [books.companyId, digestOf(credential), kind, level, until],
  );
  return { invitationId: rows[0].invitation_id, call: callWith(credential) };
}

function callWith(credential: string) {
  return async (method: string, path: string, companyId: number | null = books.companyId, sent?: object) => {
    const headers: Record<string, string> = { 'X-Remote-Access': 'true', 'X-Accountant-Credential': credential };
    // Leaving the company out takes an explicit null, since undefined would bring back the
    // default.
    if (companyId) headers['X-Remote-Company-Id'] = String(companyId);
    if (sent) headers['Content-Type'] = 'application/json';
    const answer = await fetch(server.url + path, { method, headers, body: JSON.stringify(sent) });
    return { status: answer.status, body: await answer.json() };
  };
}

test('an invited accountant reads and writes the books of one company and nothing else', async () => {
  const { call } = await pair('anna');
  assert.equal((await call('GET', '/api/tracking-dimensions')).status, 200);
  // Without a named company the grant is still found, because this credential has rows for exactly
  // one company.
  assert.equal((await call('GET', '/api/tracking-dimensions', null)).status, 200);
  const elsewhere = await call('GET', '/api/tracking-dimensions', others.companyId);
  assert.deepEqual([elsewhere.status, elsewhere.body.permissionDenied], [403, true]);
  // The grant fits the company here; it is the path that the accountant kind doesn't open.
  const closed = await call('GET', `/api/companies/${books.companyId}/users`);
  assert.deepEqual([closed.status, closed.body.error], [403, 'Endpoint not allowed for this access grant']);
  assert.equal((await callWith('somebody else')('GET', '/api/tracking-dimensions')).status, 403);

  const reader = await pair('rita', { level: 'read_only' });
  assert.equal((await reader.call('GET', '/api/tracking-dimensions')).status, 200);
  // The error differs from the one for closed paths: both paths pass the allow list, and the
  // refusal comes from the access level that remoteCaller hands on with the user.
  for (const path of ['/api/tracking-dimensions', '/api/exchange-rates/refresh']) {
    const writing = await reader.call('POST', path);
    assert.deepEqual([writing.status, writing.body.error], [403, 'Insufficient permissions for this action']);
  }
});

test('nobody clocks in for employees from elsewhere', async () => {
  const { id } = (await books.post('/api/employees', { first_name: 'Ada', last_name: 'Berg' })).body;
  await books.post(`/api/employees/${id}/time-clock-pin`, { pin: '1234' });
  const link = `/api/employees/${id}/time-clock-self-punch-link`;
  assert.equal((await books.post(link)).status, 200);
  const { call } = await pair('clara');
  // Reading the employee works, so the two refusals below are about the time clock and not about
  // the grant.
  assert.equal((await call('GET', `/api/employees/${id}`)).status, 200);
  assert.equal((await call('GET', link)).status, 403);
  assert.equal((await call('POST', `/api/employees/${id}/time-clock-pin`, books.companyId, {})).status, 403);
});

test('an accountant from elsewhere reviews the books of the grant, and keeps notes at home', async () => {
  const { call } = await pair('paula');
  for (const section of [
    'je-review-queue',
    'bank-rec-review',
    'audit-trail',
    'statement-review',
    'tax-planning',
    'fixed-assets',
  ])
    assert.equal((await call('GET', `/api/accountant/${section}`)).status, 200, section);
  // The owner has two companies, but the list holds just the one that was paired.
  const { body } = await call('GET', '/api/accountant/bank-rec-review');
  assert.deepEqual(
    body.clients.map((client: { company_id: number }) => client.company_id),
    [books.companyId],
  );
  // The header still names the paired company, so the grant is found and the refusal concerns the
  // company in the query.
  assert.equal((await call('GET', `/api/accountant/trial-balance?companyId=${others.companyId}`)).status, 403);
  assert.equal((await call('GET', '/api/accountant/notes')).status, 403);
});

test('the audit log names whoever works from outside, also in the name of the owner', async () => {
  const accountant = await pair('ada');
  const operator = await pair('oscar', { kind: 'white-glove' });
  for (const [{ call }, customer_name] of [
    [accountant, 'Bakery'],
    [operator, 'Butcher'],
  ] as const)
    assert.equal((await call('POST', '/api/customers', books.companyId, { customer_name })).status, 201);
  assert.equal((await accountant.call('POST', '/api/tax-codes/seed-canadian')).status, 200);
  const { entries } = (await books.get('/api/audit-log?action=create')).body;
  // Newest first: the seeding, then the operator's Butcher, then the accountant's Bakery. The
  // operator acts under the owner's id, while the accountant has the id -1, which the log shows as
  // null. The label is the accountant's email in both cases.
  const latest: any[] = entries.slice(0, 3);
  assert.deepEqual(
    latest.map((entry) => [entry.entity_type, entry.user_id, entry.changes.actor]),
    [
      ['tax_code', null, { label: 'anna@example.org' }],
      ['customer', owner.userId, { label: 'anna@example.org' }],
      ['customer', null, { label: 'anna@example.org' }],
    ],
  );
});

test('access ends when its window has passed, for good', async () => {
  // One second ago is enough, as has_lapsed compares with <= now(). The milliseconds survive the
  // way through the database, so expiredAt can be compared as text.
  const until = new Date(Date.now() - 1000).toISOString();
  const { call, invitationId } = await pair('late', { kind: 'white-glove', until });
  const refusal = await call('GET', '/api/companies/current');
  assert.deepEqual(refusal, {
    status: 403,
    body: { error: 'This access grant has expired', permissionDenied: true, expiredAt: until, accessEnded: true },
  });
  // The rows can be read at once, because remoteCaller waits for closeLapsedGrant before it
  // refuses.
  const { rows } = await query(
    `SELECT invitation.status, connection.is_active, connection.disconnected_at IS NOT NULL AS has_ended
     FROM accountant_invitations invitation JOIN accountant_connections connection ON invitation_id = invitation.id
     WHERE invitation.id = $1`,
    [invitationId],
  );
  assert.deepEqual(rows, [{ status: 'expired', is_active: false, has_ended: true }]);
  // The connection is inactive by now, so findGrant finds nothing and the message is a different
  // one.
  assert.match((await call('GET', '/api/companies/current')).body.error, /no active access/);
});

test("an accountant's address book opens none of the accountant's own companies", async () => {
  // Credential and company both match, but the row has no invitation, and the join in findGrant
  // drops it.
  await query(
    `INSERT INTO accountant_connections (accountant_credential, client_installation_id, company_id, company_name)
     VALUES ($2, 'a client', $1, 'The client with the same number')`,
    [books.companyId, digestOf('our own')],
  );
  assert.equal((await callWith('our own')('GET', '/api/tracking-dimensions')).status, 403);
});

test('each kind of grant has its own paths', () => {
  // The second path merely begins with the same letters as the first, so matching has to respect
  // whole segments; the query of the first must not get in the way.
  const paths = ['/api/invoices?status=open', '/api/invoices-export', '/api/qb-import/execute-phase1', '/api/users'];
  // Plain objects inherit a property named 'constructor', so a careless lookup by kind could find
  // something there.
  const kinds = ['accountant', 'white-glove', 'constructor'];
  assert.deepEqual(
    kinds.map((kind) => paths.map((path) => isRemoteEndpointAllowed(path, kind))),
    [
      [true, false, false, false],
      [false, false, true, false],
      [false, false, false, false],
    ],
  );
  // True for a path that some kind opens, and for the pairing call, which comes before there is a
  // grant.
  assert.deepEqual(
    [...paths, '/api/white-glove/pair'].map((path) => isRemoteEndpointEverAllowed(path)),
    [true, false, true, false, true],
  );
  assert.equal(normalizeEndpoint('/api/x?y=1..2'), null);
});
