import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const path = '/api/ai/tts';
const voice = 'en-US-AvaNeural';

test('signed-in people hear the voices of the characters, and nobody else does', async () => {
  const refused = async (body: object) => {
    const { status, body: answer } = await books.post(path, body);
    return [status, answer.error];
  };
  assert.deepEqual(await refused({ text: '  ', voice }), [400, 'text is required']);
  assert.deepEqual(await refused({ text: 'Hi', voice: 'other' }), [400, 'Unsupported voice']);
  // Text and voice are fine here, but there is neither an own key nor, so far, a cloud that knows
  // this installation.
  assert.equal((await refused({ text: 'Hi', voice }))[0], 403);
  const stranger = await fetch(server.url + path, { method: 'POST', body: '{}' });
  assert.equal(stranger.status, 401);

  const cloud = await startBankCloud();
  // The handler below reads this variable at each call, so the loop can change what the cloud
  // answers.
  let status = 200;
  cloud.services.set('ai', ({ body }) => ({ status, body }));
  const viewer = await books.addMember('viewer');
  assert.equal((await viewer.post(path, { text: ' Hi ', voice, rate: 3 })).status, 200);
  // The text arrives trimmed, but the rate of 3 goes to the relay as it came; only the way with an
  // own key limits it.
  assert.deepEqual(cloud.calls.at(-1), { path: 'POST /api/ai/tts-relay', body: { text: 'Hi', voice, rate: 3 } });
  // The cloud's 401 must not reach the page as such, while 429 is passed on.
  for (const [upstream, answered] of [
    [401, 502],
    [429, 429],
  ] as const) {
    status = upstream;
    assert.deepEqual(await refused({ text: 'Hi', voice }), [answered, 'Voice service unavailable']);
  }
});

test('an own key speaks, text stays text, and the key stays on the server', async () => {
  const asked: { key: unknown; body: string }[] = [];
  // These bytes are not valid UTF-8, so any detour through a string would change them.
  const sound = Buffer.from([0xff, 0xfb, 0, 0x80]);
  const service = createServer(async (request, response) => {
    asked.push({ key: request.headers['ocp-apim-subscription-key'], body: await text(request) });
    response.end(sound);
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => service.close());
  await once(service, 'listening');
  // The route reads both variables at each request, so they take effect though the server is
  // already running.
  process.env.AZURE_SPEECH_KEY = 'speech-key';
  process.env.AZURE_SPEECH_URL = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  const speak = (fields: object) =>
    fetch(server.url + path, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        Authorization: `Bearer ${books.token}`,
        'X-Company-ID': String(books.companyId),
      },
      body: JSON.stringify({ voice, ...fields }),
    });

  const answer = await speak({ text: `</prosody> "A" & 'B'`, rate: 1.234 });
  assert.deepEqual(
    [answer.headers.get('content-type'), answer.headers.get('cache-control')],
    ['audio/mpeg', 'no-store'],
  );
  assert.deepEqual(Buffer.from(await answer.arrayBuffer()), sound);
  assert.equal(asked[0]!.key, 'speech-key');
  // The quoted text would close the prosody element if it were not escaped; 1.234 rounds to +23%.
  assert.match(asked[0]!.body, /<prosody rate="\+23%">&lt;\/prosody&gt; &quot;A&quot; &amp; &apos;B&apos;<\/prosody>/);
  // A rate of 0.1 is raised to 0.5, hence -50%, and the 1200 letters are cut to 1000.
  await speak({ text: 'x'.repeat(1200), rate: 0.1 });
  assert.match(asked[1]!.body, /rate="-50%">x{1000}</);
});
