/*
 * Starts the whole server on a test database with three small routes and a short patience, and
 * checks how it treats connections, addresses and proxies. Some tests write to raw sockets,
 * because `fetch` can neither stop in the middle of a request nor send a path such as `/%2e%2e/x`
 * unchanged. The database and the trusted proxies must be set before the server starts, which
 * reads both while starting.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import os from 'node:os';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import type { Route } from '../routes.ts';
import { startServer } from './server.ts';

/**
 * The other times derive from this one: the slow answer takes 4500 ms, and the pause between two
 * characters is 375 ms.
 */
const patienceMs = 3000;
const routes: Route[] = [
  { method: 'GET', path: '/test/ip', access: 'public', handle: ({ ip }) => [ip] },
  { method: 'POST', path: '/test/echo', access: 'public', handle: ({ body }) => body },
  {
    method: 'POST',
    path: '/test/slow',
    access: 'public',
    handle: ({ body }) => delay(1.5 * patienceMs, body),
  },
];

await useTestDatabase();
process.env.TRUSTED_PROXIES = '10.0.0.0/8, loopback';
const areas = [{ name: 'test', routes }];
/**
 * Without `pages` there would be no file route, and it is this route that refuses `/%00` with 400.
 */
const server = await startServer({ areas, port: 0, host: '127.0.0.1', pages: import.meta.dirname, patienceMs });
releaseAfterTests(() => server.close());

async function send(text: string): Promise<Socket> {
  // The server may reset a connection that it drops, and an `error` event without a listener would
  // end the test process.
  const socket = connect(server.port, '127.0.0.1').on('error', () => {});
  await once(socket, 'connect');
  socket.write(text);
  return socket;
}

/**
 * The length is exactly that of `content`, 12 bytes, so the request is whole only with its last
 * character.
 */
const rest = 'HTTP/1.1\r\nHost: a\r\nContent-Type: application/json\r\nContent-Length: 12\r\n\r\n';
const content = '{"a":123456}';

test('a request that has stopped on its way is dropped, one that moves and a slow answer are not', async () => {
  const [stalled, moving, patient] = await Promise.all([
    send(`POST /test/echo ${rest}{"a":`),
    send(`POST /test/echo ${rest}`),
    send(`POST /test/slow ${rest}${content}`),
  ]);
  // Listens before the loop, which takes 12 × 375 = 4500 ms: the stalled request, with 5 of its 12
  // bytes sent, should be dropped after about 3000 ms, and a later listener would miss that.
  const ended = once(stalled, 'close');
  const answers = [moving, patient].map((socket) => once(socket.setEncoding('utf8'), 'data'));
  // The body takes longer than the patience as a whole but is never silent that long, so a limit
  // on the total time would fail here.
  for (const character of content) {
    await delay(patienceMs / 8);
    moving.write(character);
  }
  for (const [answer] of await Promise.all(answers))
    assert.ok(answer.startsWith('HTTP/1.1 200') && answer.endsWith(content), answer);
  for (const socket of [moving, patient]) socket.destroy();
  await ended;
});

test('without IPv6 the server listens on what there is', async (t) => {
  t.mock.method(os, 'networkInterfaces', () => ({ lo: [{ family: 'IPv4' }] }));
  const { port, close } = await startServer({ areas, port: 0 });
  t.after(close);
  const [refused] = await once(connect(port, '::1'), 'error');
  // Which code comes depends on whether the computer that runs the test has IPv6 itself.
  assert.match(refused.code, /ECONNREFUSED|EADDRNOTAVAIL/);
  assert.equal((await fetch(`http://127.0.0.1:${port}/test/ip`)).status, 200);
});

test('an address that cannot be read is refused without ending the session', async () => {
  for (const path of ['/%2e%2e/x', '/%zz', '/%00']) {
    // `Connection: close` makes the server end the connection after its answer; `text` waits for
    // that end.
    const socket = await send(`GET ${path} HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n`);
    const answer = await text(socket);
    assert.match(answer, /^HTTP\/1.1 400/, path);
    assert.ok(answer.endsWith('{"error":"The request could not be read."}'), path);
  }
});

test('trusted proxies say whose request they pass on, and nobody else does', async () => {
  const addressOf = async (forwarded: string) =>
    (await (await fetch(`${server.url}/test/ip`, { headers: { 'X-Forwarded-For': forwarded } })).json())[0];
  assert.equal(await addressOf('203.0.113.7, 10.0.0.5'), '203.0.113.7');
  // Here the rightmost address is no trusted proxy, so it is the caller itself, and what stands to
  // its left is merely its claim.
  assert.equal(await addressOf('203.0.113.7, 198.51.100.1'), '198.51.100.1');
});
