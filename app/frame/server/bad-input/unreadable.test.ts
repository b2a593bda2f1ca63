/*
 * Sends a running server bodies it can't use and checks both status and sentence of the refusal.
 * The first test signs in with a fresh company, so what is refused there is the request and not
 * the caller; the second sends no credentials at all.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();

test('what is no request is refused with a sentence', async () => {
  const books = await (await server.register()).createCompany();
  const post = async (body: string, type = 'application/json', path = '/api/customers') => {
    const headers = {
      Authorization: `Bearer ${books.token}`,
      'X-Company-ID': String(books.companyId),
      'Content-Type': type,
    };
    const answer = await fetch(server.url + path, { method: 'POST', headers, body });
    return [answer.status, (await answer.json()).error];
  };
  const unreadable = 'The request could not be read.';
  assert.deepEqual(await post('{"name": "Ada'), [400, unreadable]);
  // This is valid JSON by its syntax, yet the key `__proto__` must get the same answer as the
  // cut-off body above.
  assert.deepEqual(await post('{"name": "Ada", "__proto__": {"admin": true}}'), [400, unreadable]);
  const nested = (levels: number) => `{"name": ${'['.repeat(levels)}${']'.repeat(levels)}}`;
  // 500,000 levels make about 1 MB, which must end in 400 and not in the 413 of the 6 MB body
  // below.
  assert.deepEqual(await post(nested(500_000)), [400, unreadable]);
  const [status, sentence] = await post('<name>Ada</name>', 'text/xml');
  assert.equal(status, 415);
  assert.match(sentence, /as JSON/);
  assert.deepEqual(await post(`"${'x'.repeat(6_000_000)}"`), [413, 'This is too large to be sent at once.']);
  const username = randomBytes(5000).toString('hex');
  const signIn = await post(JSON.stringify({ username, password: 'x' }), undefined, '/api/login');
  assert.deepEqual(signIn, [401, 'The username or password is not correct.']);
  assert.deepEqual(await post('{}', undefined, '/api/nothing'), [404, 'There is nothing at this address.']);
});

test('a large body is read only of callers who may send it', async () => {
  const headers = { 'Content-Type': 'application/json' };
  // Whoever reads it finds that it is no JSON.
  const body = 'x'.repeat(6_000_000);
  // Without an Authorization header the answer must be 401; a 400 or 413 would show that the body
  // was looked at first.
  const answer = await fetch(`${server.url}/api/companies/1/backup/import-data`, { method: 'POST', headers, body });
  assert.deepEqual([answer.status, await answer.json()], [401, { error: 'Please sign in.' }]);
});
