import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from './database.ts';
import { getAnthropicClient } from './language-model.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const path = '/api/ai/agent-config';

test('the key of the language model is kept encrypted, and nobody gets to see it again', async () => {
  const save = async (body: object) => (await owner.post(path, body)).body;
  const none = { byo_enabled: false, model: null, general_chat: false, has_key: false, key_last4: null };
  assert.deepEqual((await books.get(path)).body, none);
  const saved = await save({ byo_enabled: true, api_key: ' sk-ant-1234 ', model: 'claude-opus-5' });
  assert.deepEqual(saved, { ...none, byo_enabled: true, model: 'claude-opus-5', has_key: true, key_last4: '1234' });
  const { rows } = await query<{ api_key: string }>('SELECT api_key FROM ai_agent_config');
  assert.doesNotMatch(rows[0]!.api_key, /sk-ant/);

  // What the page shows of the key comes back with the next save.
  assert.deepEqual(await save({ api_key: '••••1234', model: '' }), saved);
  assert.equal((await getAnthropicClient())!.apiKey, 'sk-ant-1234');
  assert.equal((await save({ model: 'parrot-1' })).error, 'Invalid model selection');
  await save({ byo_enabled: false });
  assert.equal(await getAnthropicClient(), null);
  assert.equal((await save({ clear_key: true, api_key: 'sk-new' })).has_key, false);

  const colleague = await books.addMember('admin');
  for (const address of [path, `${path}/test`])
    assert.equal((await colleague.post(address, { api_key: 'sk-mine' })).status, 403);
});

test('a key is tried out before it is saved', async () => {
  const asked: (string | undefined)[] = [];
  const model = createServer((request, response) => {
    asked.push(request.headers.authorization);
    const isKnown = request.headers.authorization === 'Bearer sk-good';
    const error = { type: 'error', error: { type: 'authentication_error', message: 'invalid key' } };
    response.writeHead(isKnown ? 200 : 401, { 'content-type': 'application/json' });
    response.end(JSON.stringify(isKnown ? { content: [] } : error));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => model.close());
  await once(model, 'listening');
  process.env.ANTHROPIC_BASE_URL = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;
  const tryOut = async (body: object) => (await owner.post(`${path}/test`, body)).body;
  assert.equal((await tryOut({})).mode, 'included');
  assert.deepEqual(asked, []);
  const { ok, message } = await tryOut({ api_key: 'sk-good', model: 'claude-opus-5' });
  assert.deepEqual([ok, message], [true, 'Connected — claude-opus-5 responded successfully.']);
  const refused = await tryOut({ api_key: 'sk-bad' });
  assert.equal(refused.ok, false);
  assert.match(refused.error, /invalid key/);
});
