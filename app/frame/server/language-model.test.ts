import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startBankCloud } from '../../../tools/testing/bank-cloud.ts';
import { startLanguageModel } from '../../../tools/testing/language-model.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from './database.ts';
import { askLanguageModel, getAnthropicClient, textOfAnswer } from './language-model.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const path = '/api/ai/agent-config';

test('the key of the language model is kept encrypted, and nobody gets to see it again', async () => {
  const save = async (body: object) => (await owner.post(path, body)).body;
  const none = {
    ...{ byo_enabled: false, model: null, general_chat: false, learning_enabled: true, unasked_enabled: true },
    ...{ has_key: false, key_last4: null },
  };
  assert.deepEqual((await books.get(path)).body, none);
  const saved = await save({ byo_enabled: true, api_key: ' sk-ant-1234 ', model: 'claude-opus-5' });
  const own = { byo_enabled: true, has_key: true, key_last4: '1234', learning_enabled: false };
  assert.deepEqual(saved, { ...none, ...own, model: 'claude-opus-5' });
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
  const model = await startLanguageModel();
  model.answer = ({ key }) => (key === 'sk-good' ? {} : { status: 401, text: 'invalid key' });
  const tryOut = async (body: object) => (await owner.post(`${path}/test`, body)).body;
  assert.equal((await tryOut({})).mode, 'included');
  assert.deepEqual(model.asked, []);
  const { ok, message } = await tryOut({ api_key: 'sk-good', model: 'claude-opus-5' });
  assert.deepEqual([ok, message], [true, 'Connected — claude-opus-5 responded successfully.']);
  const refused = await tryOut({ api_key: 'sk-bad' });
  assert.equal(refused.ok, false);
  assert.match(refused.error, /invalid key/);
});

const question = { messages: [{ role: 'user' as const, content: 'Well?' }], system: 'Be brief.', maxTokens: 100 };

test('the own key answers piece by piece, and says what went wrong', async () => {
  const model = await startLanguageModel(owner);
  model.answer = () => ({ text: ['All ', 'is well.'], tools: [['look', { at: 1 }]] });
  const pieces: string[] = [];
  const answer = await askLanguageModel({ ...question, onText: (piece) => pieces.push(piece) });
  assert.deepEqual([pieces, textOfAnswer(answer), answer.source], [['All ', 'is well.'], 'All is well.', 'byo']);
  assert.partialDeepStrictEqual(answer.response, {
    content: [{}, { name: 'look', input: { at: 1 } }],
    stop_reason: 'tool_use',
  });
  assert.partialDeepStrictEqual(model.asked.at(-1), { key: 'sk-test', system: 'Be brief.', max_tokens: 100 });

  model.answer = () => ({ status: 400, text: 'This model does not exist.' });
  const flags = { errorType: 'service_unavailable' };
  await assert.rejects(askLanguageModel(question), { status: 500, message: 'This model does not exist.', flags });
  model.answer = () => ({
    text: (function* () {
      yield 'Half of ';
      throw new Error('gone');
    })(),
  });
  await assert.rejects(askLanguageModel(question), { status: 500, flags });
});

test('whoever stops asking ends the answer at the provider', async () => {
  const model = await startLanguageModel(owner);
  const stop = new AbortController();
  model.answer = () => ({
    text: (async function* () {
      yield 'Once ';
      await new Promise(() => {});
    })(),
  });
  await assert.rejects(askLanguageModel({ ...question, signal: stop.signal, onText: () => stop.abort() }));
  while (!model.dropped) await delay(5);
});

test('without an own key the included AI is asked, once', async () => {
  await owner.post(path, { clear_key: true });
  await assert.rejects(askLanguageModel(question), { status: 403, message: /not available on this installation/ });
  const cloud = await startBankCloud();
  const response = { content: [{ type: 'text', text: 'Fine.' }], stop_reason: 'end_turn' };
  const usage = { chats_used: 3, chats_limit: 5 };
  const replies = [
    { status: 200, body: { success: true, response, usage } },
    { status: 429, body: { error: 'No chats are left this month.', usage } },
    { status: 401, body: {} },
    { status: 200, body: { success: false } },
  ];
  cloud.services.set('ai', () => replies.shift()!);
  assert.deepEqual(await askLanguageModel(question), {
    response,
    usage,
    source: 'included',
    model: 'claude-haiku-4-5-20251001',
  });
  assert.deepEqual(cloud.calls, [
    {
      path: 'POST /api/ai/agent-relay',
      body: { messages: question.messages, system: 'Be brief.', tools: [], max_tokens: 100, is_new_turn: true },
    },
  ]);
  await assert.rejects(askLanguageModel(question), { status: 429, message: 'No chats are left this month.' });
  // A 401 of the service would sign the user out.
  for (const _ of [1, 2])
    await assert.rejects(askLanguageModel(question), { status: 502, message: 'AI service unavailable' });
  assert.equal(cloud.calls.length, 4);
});
