/*
 * Checks the origin rules at two levels: `isAllowedOrigin` called directly with made-up Host
 * headers, and real requests to a running server, which show that the refusal comes before the
 * login handler. The settings live in `process.env`, which all tests here share, so each test sets
 * what it needs and the hook after it clears both.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { isAllowedOrigin } from './origins.ts';

const server = await startTestServer();

afterEach(() => {
  delete process.env.CORS_ALLOWED_ORIGINS;
  delete process.env.PAYMENT_PORTAL_URL;
});

test('pages of the own network are served, others are not', () => {
  process.env.CORS_ALLOWED_ORIGINS = ' https://demo.example , ,https://www.example/';
  const origins: Array<[string | undefined, boolean]> = [
    [undefined, true],
    ['null', false],
    ['https://books.example:8443', true],
    ['https://books.example', false],
    ['https://demo.example', true],
    ['https://www.example', false],
    ['not an address', false],
    ['http://localhost:5173', true],
    ['http://office-pc:3000', true],
    ['http://office.lan', true],
    ['https://lan.example', false],
    ['http://192.168.1.20:3000', true],
    ['http://172.31.255.1', true],
    ['http://172.32.0.5', false],
    ['http://100.100.1.1', true],
    ['http://100.128.0.1', false],
    ['http://8.8.8.8', false],
    ['http://[fd12:3456::1]:3000', true],
    ['http://[fe80::1]', true],
    ['http://[2001:db8::1]', false],
  ];
  const request = { headers: { host: 'books.example:8443' } };
  assert.deepEqual(
    origins.map(([origin]) => [origin, isAllowedOrigin(origin, request)]),
    origins,
  );
});

test('a foreign web site reaches no handler, and a page of the network may read the answer', async () => {
  const ask = (method: string, origin: string) =>
    fetch(`${server.url}/api/login`, {
      method,
      headers: { origin, 'Access-Control-Request-Method': 'POST', 'Content-Type': 'application/json' },
      body: method === 'POST' ? '{}' : undefined,
    });
  const foreign = await ask('POST', 'https://evil.example');
  assert.deepEqual([foreign.status, foreign.headers.get('access-control-allow-origin')], [403, null]);
  assert.equal((await foreign.json()).permissionDenied, true);
  const own = await ask('POST', 'http://office-pc:3000');
  // A 400 instead of 403 shows that the empty login got past the origin check.
  assert.deepEqual([own.status, own.headers.get('access-control-allow-origin')], [400, 'http://office-pc:3000']);
  const preflight = await ask('OPTIONS', 'http://office-pc:3000');
  assert.equal(preflight.status, 204);
  assert.match(preflight.headers.get('access-control-allow-methods') ?? '', /DELETE/);
});

test('the address at which customers reach the server is its own, also behind a proxy that names another host', () => {
  process.env.PAYMENT_PORTAL_URL = 'https://pay.example/shop';
  // This Host matches none of the origins, so only the configured address can admit one; its path
  // `/shop` plays no part, but scheme and full host do.
  const request = { headers: { host: '10.0.0.5:3000' } };
  const origins = ['https://pay.example', 'https://pay.example.org', 'http://pay.example'];
  assert.deepEqual(
    origins.map((origin) => isAllowedOrigin(origin, request)),
    [true, false, false],
  );
});
