/*
 * Checks how the relay's address is chosen and what relayFetch makes of answers, against a test
 * database and a small local HTTP server. The tests share the installation_config row and
 * process.env, so their order matters: the first inserts the installation 'one' whose id the
 * second expects in a header.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { query } from '../../../frame/server/database.ts';
import { DEFAULT_RELAY_HOSTS, getRelayBaseUrl, relayFetch } from './relay-fetch.ts';

await useTestDatabase();

test('the relay is where the settings say, else where the installation was told, else its brand’s', async () => {
  const { 'corvanta-pro': usual, velmora } = DEFAULT_RELAY_HOSTS;
  // There is no row yet, so the brand falls back to the default one.
  assert.equal(await getRelayBaseUrl(), usual);
  const tell = (columns: string) => query(`UPDATE installation_config SET ${columns}`);
  await query("INSERT INTO installation_config (installation_id, app_brand) VALUES ('one', 'velmora')");
  assert.equal(await getRelayBaseUrl(), velmora);
  await tell("app_brand = 'somebody'");
  assert.equal(await getRelayBaseUrl(), usual);
  await tell("integration_relay_url = 'https://relay.example'");
  assert.equal(await getRelayBaseUrl(), 'https://relay.example');
  process.env.INTEGRATION_RELAY_URL = 'https://own.example';
  assert.equal(await getRelayBaseUrl(), 'https://own.example');
  // A client that rejects shows that the environment's address is returned before the database is
  // asked; a failed read would have given the default host.
  assert.equal(await getRelayBaseUrl({ query: () => Promise.reject(new Error('gone')) }), 'https://own.example');
});

test('whatever the relay answers is an answer, and only silence is a failure', async () => {
  const seen: IncomingHttpHeaders[] = [];
  // '/silence' matches none of the branches, so its request stays open until the caller's 50 ms
  // are over.
  const relay = createServer((request, response) => {
    seen.push(request.headers);
    if (request.url === '/empty') response.writeHead(204).end();
    if (request.url === '/texts') response.end(String.raw`["\ud83d\ude00", "cut \ud83d", "a\u0000b", "\\u0000"]`);
    if (request.url === '/page') response.writeHead(502).end('<p>Bad gateway</p>');
  }).listen(0, '127.0.0.1');
  // The unanswered request may still hold its connection, which close() alone would wait for.
  releaseAfterTests(() => {
    relay.closeAllConnections();
    relay.close();
  });
  await once(relay, 'listening');
  // Port 0 lets the system pick a free one, so the address is known only once the server listens.
  process.env.INTEGRATION_RELAY_URL = `http://127.0.0.1:${(relay.address() as AddressInfo).port}`;
  assert.deepEqual(await relayFetch('/empty'), { ok: true, status: 204, json: null, text: '' });
  const page = { ok: false, status: 502, json: null, text: '<p>Bad gateway</p>' };
  assert.deepEqual(await relayFetch('/page', { headers: { 'Content-Type': 'text/plain' } }), page);
  assert.deepEqual([seen[0]!['x-corvanta-install-id'], seen[1]!['content-type']], ['one', 'text/plain']);
  await assert.rejects(relayFetch('/silence', { timeoutMs: 50 }));
  // What the database can't store would hold up all events behind it.
  assert.deepEqual((await relayFetch('/texts')).json, ['😀', 'cut \ufffd', 'ab', String.raw`\u0000`]);

  await query("UPDATE installation_config SET installation_id = ''");
  // getInstallId refuses before callCloud is reached, so no request goes out.
  await assert.rejects(relayFetch('/empty'), { status: 400 });
  // The demo's id is taken before the row is read, so the call works although the row has no id
  // now.
  Object.assign(process.env, { DEMO_MODE: 'true', DEMO_RELAY_INSTALL_ID: 'demo' });
  await relayFetch('/empty');
  assert.equal(seen.at(-1)!['x-corvanta-install-id'], 'demo');
});
