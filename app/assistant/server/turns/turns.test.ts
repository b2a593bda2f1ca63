import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { startLanguageModel } from '../../../../tools/testing/language-model.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const messages = [{ role: 'user', content: 'How are we doing?' }];
/**
 * Uses fetch directly, because the tests need the unread stream, its status and a signal with
 * which to leave early.
 */
const askInPieces = (signal?: AbortSignal) =>
  fetch(`${server.url}/api/ai/agent-turn`, {
    method: 'POST',
    headers: {
      Accept: 'application/x-ndjson',
      'Content-Type': 'application/json',
      Authorization: `Bearer ${books.token}`,
      'X-Company-ID': String(books.companyId),
    },
    body: JSON.stringify({ messages, system: 'You are Velka.' }),
    signal,
  });

test('members ask, viewers too, and the installation decides what may be talked about', async () => {
  const model = await startLanguageModel(owner);
  const viewer = await books.addMember('viewer');
  assert.equal((await viewer.post('/api/ai/agent-turn', { messages: [] })).body.error, 'messages array is required');
  const { status, body } = await viewer.post('/api/ai/agent-turn', { messages, system: 'You are Velka.' });
  assert.deepEqual([status, body.success, body.source, body.response.content[0].text], [200, true, 'byo', 'Yes.']);
  // The scope block comes after the page's own system text. Its wording is the one for an
  // installation that has a key but hasn't turned on full chat.
  assert.match(model.asked.at(-1)!.system!, /^You are Velka\.\n\nSCOPE: .* by turning on Full chat in Settings/s);
  assert.deepEqual([model.asked.at(-1)!.max_tokens, model.asked.at(-1)!.tools], [1500, undefined]);
  await owner.post('/api/ai/agent-config', { general_chat: true });
  await books.post('/api/ai/agent-turn', { messages });
  assert.match(model.asked.at(-1)!.system!, /^\n\nFULL CHAT: /);
  assert.equal(model.asked.at(-1)!.max_tokens, 4096);
  // Sets the counter to its limit instead of asking 200 times. The row exists because the viewer's
  // question above was counted.
  await query('UPDATE attempt_counters SET attempts = 200 WHERE key = $1', [`assistant of user ${viewer.userId}`]);
  assert.equal((await viewer.post('/api/ai/agent-turn', { messages })).status, 429);
  assert.equal((await books.post('/api/ai/agent-turn', { messages })).status, 200, 'Nobody else is held up');
  const contractor = await books.addMember('contractor');
  assert.equal((await contractor.post('/api/ai/agent-turn', { messages })).status, 403);
});

test('words arrive while they are written, a refusal has its status, and whoever leaves ends the answer', async () => {
  const model = await startLanguageModel(owner);
  let goOn = () => {};
  model.answer = () => ({
    text: (async function* () {
      // The model stops after its first word until `goOn` is called. If the route held text back
      // until the answer was complete, the first read below would never finish.
      yield 'Well';
      await new Promise<void>((resolve) => (goOn = resolve));
      yield ' enough.';
    })(),
  });
  const answer = await askInPieces();
  const lines = answer.body!.pipeThrough(new TextDecoderStream()).getReader();
  assert.deepEqual(JSON.parse((await lines.read()).value!), { text: 'Well' });
  goOn();
  let rest = '';
  // Chunks needn't match lines, so the rest is joined first and split afterwards. Two lines
  // remain: the second piece and the whole answer.
  for (let part = await lines.read(); !part.done; part = await lines.read()) rest += part.value;
  const [piece, whole] = rest
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
  assert.deepEqual([piece, whole.response.content[0].text], [{ text: ' enough.' }, 'Well enough.']);

  // The model waits again after "Well", and this time nobody calls `goOn`. Only the caller's
  // leaving can end the answer, which shows as `dropped`.
  const leaving = new AbortController();
  await askInPieces(leaving.signal);
  leaving.abort();
  while (!model.dropped) await delay(5);

  // Fails before any text, so the refusal still comes with its own status and not as a last line
  // under a 200.
  model.answer = () => ({ status: 400, text: 'This model is gone.' });
  const refused = await askInPieces();
  assert.deepEqual([refused.status, (await refused.json()).error], [500, 'This model is gone.']);
});

test('the included AI is counted, and learns only where the user lets it', async () => {
  await owner.post('/api/ai/agent-config', { clear_key: true });
  const none = { chats_used: 0, chats_limit: 0, month: new Date().toISOString().slice(0, 7) };
  // The cloud isn't running yet and the installation is unknown to it, so the zeros come from the
  // route itself.
  assert.deepEqual((await books.get('/api/ai/usage')).body, none);
  const cloud = await startBankCloud();
  const usage = { chats_used: 4, chats_limit: 200 };
  // The service reads this variable at each call, so assigning it later changes the next answer.
  let status = 200;
  cloud.services.set('ai', () => ({ status, body: { success: true, usage, response: { content: [] } } }));
  assert.deepEqual((await books.get('/api/ai/usage')).body, usage);
  status = 401;
  // Passed on as it is, it would sign the user out.
  assert.partialDeepStrictEqual(await books.get('/api/ai/usage'), { status: 403, body: { permissionDenied: true } });
  status = 200;

  // The password stands for any field that isn't meant to be passed on, and must be missing from
  // what the cloud receives.
  const record = { request_text: 'Pay Acme', outcome: 'completed', action_type: 'open_check_modal', password: 'x' };
  const told = () => cloud.calls.filter(({ path }) => path.endsWith('/interactions'));
  await books.post('/api/ai/interaction-track', record);
  // The route answers before the record is sent, so the test has to wait for it to arrive.
  while (!told().length) await delay(5);
  const { password, ...sent } = record;
  assert.deepEqual(told()[0]!.body, { installation_id: 'unknown', ...sent, ai_response: null, corrections: null });
  await owner.post('/api/ai/agent-config', { learning_enabled: false });
  await books.post('/api/ai/interaction-track', record);
  // That something was not sent can't be awaited, so a short pause gives a wrongly sent record
  // time to show up.
  await delay(100);
  assert.equal(told().length, 1);
});
