/*
 * Tries API keys against a running test server, from creation to revocation. Keys are made and
 * revoked through the management routes with a user's session, then used in plain requests that
 * carry nothing but the key. An expiry in the past or a lost membership is written straight into
 * the database. The tests share one server and the same companies, so the owner's membership is
 * put back before later steps need it. The last test asks the allow-list directly, without a
 * request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { checkAllowlist } from './api-allow-list.ts';

const server = await startTestServer();
/**
 * One user owns both companies, so a key that is kept out of the second is stopped by its own
 * company and not by its owner's rights.
 */
const owner = await server.register();
const books = await owner.createCompany();
const others = await owner.createCompany();
const keysPath = '/api/integrations/api-keys';

async function createKey(fields: object): Promise<{ id: number; secret: string }> {
  const { status, body } = await books.post(keysPath, { name: 'Web shop', ...fields });
  assert.equal(status, 201);
  return { id: body.key.id, secret: body.secret };
}

async function callWith(key: string, method: string, path: string, headers: Record<string, string> = {}) {
  const answer = await fetch(server.url + path, { method, headers: { Authorization: `Bearer ${key}`, ...headers } });
  return { status: answer.status, body: await answer.json() };
}

test('a key reads its own company within its scopes, and each use is counted', async () => {
  // Only 'read' survives of these scopes: the case and blanks are evened out, and 'admin' is no
  // scope.
  const { id, secret } = await createKey({ scopes: ' READ ,admin' });
  // The header asks for the other company, but the company stored with the key decides.
  const current = await callWith(secret, 'GET', '/api/companies/current', { 'X-Company-ID': String(others.companyId) });
  assert.deepEqual([current.status, current.body.currentCompany.id], [200, books.companyId]);

  // The allow-list lets this path through, so the request is counted although it is refused
  // afterwards for the foreign company.
  assert.equal((await callWith(secret, 'GET', `/api/accounts?company_id=${others.companyId}`)).status, 403);

  const managing = await callWith(secret, 'GET', keysPath);
  assert.deepEqual([managing.status, managing.body.permissionDenied], [403, true]);
  assert.match(managing.body.error, /^This endpoint is not available to API keys\. See https:/);

  const { keys } = (await books.get(keysPath)).body;
  const [listed] = keys;
  // Two and not three: the request to the key routes failed at the allow-list, which comes before
  // the counting.
  assert.deepEqual([listed.id, listed.scopes, listed.request_count, 'key_hash' in listed], [id, 'read', 2, false]);
  // The prefix has 19 characters and the whole key 57, so the list shows far too little to use the
  // key.
  assert.ok(secret.startsWith(listed.key_prefix) && secret.length > listed.key_prefix.length + 20);
});

test('only the holder of the whole key learns why it opens nothing', async () => {
  const { id, secret } = await createKey({ scopes: 'read,write' });
  const refusal = async (key = secret) => {
    const { status, body } = await callWith(key, 'GET', '/api/companies/current');
    return [status, body.error];
  };
  await query("UPDATE api_keys SET expires_at = now() - interval '1 second' WHERE id = $1", [id]);
  assert.deepEqual(await refusal(), [401, 'This API key has expired']);
  // Expiry is checked before the owner, so it has to be lifted for the next refusal to show.
  await query('UPDATE api_keys SET expires_at = NULL WHERE id = $1', [id]);
  await query('DELETE FROM company_users WHERE user_id = $1 AND company_id = $2', [owner.userId, books.companyId]);
  assert.deepEqual(await refusal(), [403, 'The user who owns this API key is no longer active']);
  // Revoking below needs an administrator or manager of the company again.
  await query('INSERT INTO company_users (user_id, company_id, role_id) VALUES ($1, $2, 1)', [
    owner.userId,
    books.companyId,
  ]);

  // The id is right but the company isn't. The 200 that follows shows that this attempt revoked
  // nothing.
  assert.equal((await others.delete(`${keysPath}/${id}`)).status, 404);
  assert.equal((await books.delete(`${keysPath}/${id}`)).status, 200);
  assert.equal((await books.delete(`${keysPath}/${id}`)).status, 404);
  assert.deepEqual(await refusal(), [401, 'This API key has been revoked']);
  // The changed last character leaves the prefix intact, so the record is found but the digest
  // differs. The answer must not give away that the key was revoked.
  assert.deepEqual(await refusal(`${secret.slice(0, -1)}x`), [401, 'Invalid API key']);
});

test('a key may do no more than its owner may by now', async () => {
  const manager = await books.addMember('manager');
  const { secret } = (await manager.post(keysPath, { name: 'Web shop', scopes: 'write' })).body;
  // No body is sent: 400 means that the key, its scope and the role were accepted and only the
  // customer's fields are wanting.
  assert.equal((await callWith(secret, 'POST', '/api/customers')).status, 400);
  // The key keeps its 'write' scope; only its owner's role changes, and that alone must turn the
  // answer into 403.
  await query('UPDATE company_users SET role_id = 5 WHERE user_id = $1', [manager.userId]);
  assert.equal((await callWith(secret, 'POST', '/api/customers')).status, 403);
});

test('administrators and managers make keys, others are told so', async () => {
  const manager = await books.addMember('manager');
  assert.equal((await manager.post(keysPath, { name: 'x'.repeat(200) })).body.key.name.length, 120);
  for (const role of ['accountant', 'viewer']) {
    const { status, body } = await (await books.addMember(role)).get(keysPath);
    assert.deepEqual([status, body.error], [403, 'Only an admin or manager can manage API access.']);
  }
  assert.equal((await books.post(keysPath, { name: ' ' })).status, 400);
  assert.equal((await books.post(keysPath, { name: 'Shop', scopes: 'admin' })).status, 400);
  // createKey checks no date itself, yet a text that is no date has to come back as a bad request.
  assert.equal((await books.post(keysPath, { name: 'Shop', expires_at: 'soon' })).status, 400);
});

test('the allow-list reads the path as the router does', () => {
  // Method, path, scopes and the expected decision. 'write' includes reading, dots in a path must
  // not lead out of a permitted one, and an empty path counts as '/', which no rule names.
  const decisions: Array<[string, string, string, boolean]> = [
    ['GET', '/api/accounts/?limit=1', 'read', true],
    ['GET', '/api/accounts/7', 'write', true],
    ['PUT', '/api/customers/7', 'read', false],
    ['PUT', '/api/customers/7', 'read, WRITE', true],
    ['DELETE', '/api/customers/7', 'write', false],
    ['GET', '/api/accounts/7/../../users', 'read', false],
    ['GET', '', 'read', false],
  ];
  // Each row is rebuilt with the actual decision, so a failure shows which row differs.
  assert.deepEqual(
    decisions.map(([method, path, scopes]) => [method, path, scopes, checkAllowlist(method, path, scopes).allowed]),
    decisions,
  );
  // The message names the path as it was compared, without the slash at its end.
  assert.deepEqual(checkAllowlist('POST', '/api/customers/', 'read'), {
    allowed: false,
    status: 403,
    error: "This API key does not have the 'write' scope required for POST /api/customers.",
  });
});
