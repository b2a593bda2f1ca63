/*
 * Runs `callCloud` against a local HTTP server that records each request and replies from a
 * prepared list. The calls await one another, because the position in the list decides which reply
 * a call gets. At the end the recorded requests are compared in one go, which shows the method,
 * path, identity headers and body that reached the service.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { callCloud } from './cloud.ts';
import { query } from './database.ts';

await useTestDatabase();

test("another of the maker's services knows the installation by its headers and answers in any form", async () => {
  const sound = Buffer.from([0xff, 0xf3, 0x00, 0x80, 0x0a]);
  const answers: [status: number, content: string | Buffer][] = [
    [200, sound],
    [200, '\uFEFF{"url":"https://give.example/oak"}'],
    [502, '<h1>Bad gateway</h1>'],
    [204, ''],
  ];
  const asked: unknown[] = [];
  const service = createServer(async (request, response) => {
    const { headers, method, url } = request;
    const told = ['install-credential', 'install-id', 'app-key'].map((name) => headers[`x-corvanta-${name}`]);
    // The body is read before `push` runs, so `asked.length - 1` is already this request's own
    // index on the next line: 0 for the first.
    asked.push([method, url, headers['content-type'], ...told, await text(request)]);
    const [status, content] = answers[asked.length - 1]!;
    response.writeHead(status).end(content);
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => service.close());
  await once(service, 'listening');
  await query(`INSERT INTO installation_config (installation_id, installation_credential) VALUES ('inst-1', 'proof')`);
  // Nothing of this test listens here, so a call that ignored `baseUrl` would miss the service.
  process.env.ADMIN_PANEL_URL = 'http://127.0.0.1:1';
  process.env.ADMIN_PANEL_APP_KEY = 'app-key';
  // The trailing slash is cut off before the path is added: `/relay/` and `/tts` give
  // `/relay/tts`.
  const baseUrl = `http://127.0.0.1:${(service.address() as AddressInfo).port}/relay/`;

  const spoken = await callCloud('/tts', { method: 'POST', body: { text: 'Hi' }, baseUrl });
  assert.deepEqual([spoken.body, spoken.content], [{}, sound]);
  // Header names ignore case, so the lower-case `content-type` replaces the default, and `demo`
  // takes the place of `inst-1`.
  const headers = { 'content-type': 'application/vnd.page+json', 'X-Corvanta-Install-Id': 'demo' };
  const published = await callCloud('/page', { method: 'PUT', body: { title: 'Oak' }, headers, baseUrl });
  assert.deepEqual(published.body, { url: 'https://give.example/oak' });
  // A 502 counts as an answer and isn't repeated; a second attempt would use up the 204 meant for
  // the next call.
  const failed = await callCloud('/page', { baseUrl });
  assert.deepEqual(
    [failed.ok, failed.status, failed.body, failed.content.toString()],
    [false, 502, {}, answers[2]![1]],
  );
  const empty = await callCloud('/page', { method: 'DELETE', baseUrl });
  assert.deepEqual([empty.ok, empty.body, empty.content.length], [true, {}, 0]);

  assert.deepEqual(asked, [
    ['POST', '/relay/tts', 'application/json', 'proof', 'inst-1', 'app-key', '{"text":"Hi"}'],
    ['PUT', '/relay/page', 'application/vnd.page+json', 'proof', 'demo', 'app-key', '{"title":"Oak"}'],
    ['GET', '/relay/page', 'application/json', 'proof', 'inst-1', 'app-key', ''],
    ['DELETE', '/relay/page', 'application/json', 'proof', 'inst-1', 'app-key', ''],
  ]);
});
