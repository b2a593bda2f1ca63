// Stands in for the language model, for tests and benches: a test says what it answers. Pieces of text may come with pauses,
// and an iterable that throws breaks the answer off.
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { releaseAfterTests } from './release.ts';
import type { Session } from './session.ts';

/**
 * Runs a local HTTP server that answers as the model's API would, and points ANTHROPIC_BASE_URL at
 * it. Each parsed request goes into the shared `asked` list before `answer` is called, so a test
 * may replace `answer` between requests and look afterwards at what was sent. The reply leaves
 * through `send`, as one JSON object or as server-sent events, depending on the request's
 * `stream`. An error while answering cuts the connection instead of giving an error status.
 */
export interface AskedModel {
  key: string | undefined;
  model: string;
  system?: string;
  messages: { role: string; content: any }[];
  tools?: { name: string }[];
  max_tokens: number;
  stream?: boolean;
}

export interface ModelReply {
  text?: string | Iterable<string> | AsyncIterable<string>;
  /** What it wants to have done. */
  tools?: [name: string, input?: object][];
  stopReason?: string;
  /** Refuses with this status, and the text as its reason. */
  status?: number;
}

export interface StandInModel {
  asked: AskedModel[];
  answer: (asked: AskedModel) => ModelReply | Promise<ModelReply>;
  /** Answers that nobody waited for to the end. */
  dropped: number;
}

/** Starts it for the test file. With a session of the primary administrator, the installation asks it with a key of its own. */
export async function startLanguageModel(owner?: Session): Promise<StandInModel> {
  const model: StandInModel = { asked: [], answer: () => ({ text: 'Yes.' }), dropped: 0 };
  const server = createServer(async (request, response) => {
    const body = (await json(request)) as Omit<AskedModel, 'key'>;
    const asked = { ...body, key: request.headers.authorization?.replace('Bearer ', '') };
    model.asked.push(asked);
    response.on('close', () => {
      // 'close' also follows answers that were completed, and only the missing `end` tells the
      // others apart. An answer that `destroy` breaks off below counts too.
      if (!response.writableEnded) model.dropped += 1;
    });
    try {
      await send(response, await model.answer(asked), asked);
    } catch {
      // Part of a stream may be out already, so the status can't change any more; the client sees
      // the connection break.
      response.destroy();
    }
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => {
    // An answer still under way would otherwise keep the server from closing.
    server.closeAllConnections();
    server.close();
  });
  await once(server, 'listening');
  process.env.ANTHROPIC_BASE_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await owner?.post('/api/ai/agent-config', { byo_enabled: true, api_key: 'sk-test' });
  return model;
}

async function send(response: ServerResponse, reply: ModelReply, { model, stream }: AskedModel): Promise<void> {
  const { text = [], tools = [], status = 200 } = reply;
  // A string is itself iterable, by characters: unwrapped, 'Yes.' would go out as four deltas
  // instead of one.
  const pieces = typeof text === 'string' ? [text] : text;
  // A refusal is plain JSON even if a stream was asked for.
  response.writeHead(status, { 'content-type': stream && status === 200 ? 'text/event-stream' : 'application/json' });
  if (status !== 200) {
    response.end(JSON.stringify({ type: 'error', error: { type: 'api_error', message: await joined(pieces) } }));
    return;
  }
  const calls = tools.map(([name, input = {}], index) => ({ type: 'tool_use', id: `tool_${index}`, name, input }));
  const message = {
    id: 'msg_1',
    type: 'message',
    role: 'assistant',
    model,
    usage: { input_tokens: 1, output_tokens: 1 },
  };
  // A reply with tools stops for 'tool_use' and one without for 'end_turn', unless the test names
  // a reason.
  const stop_reason = reply.stopReason ?? (calls.length ? 'tool_use' : 'end_turn');
  if (!stream) {
    const said = await joined(pieces);
    const content = [...(said ? [{ type: 'text', text: said }] : []), ...calls];
    response.end(JSON.stringify({ ...message, content, stop_reason }));
    return;
  }
  const tell = (type: string, fields: object) =>
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`);
  tell('message_start', { message: { ...message, content: [], stop_reason: null } });
  // Text and tool calls share one count: after a text, the first call is block 1; without a text,
  // it is block 0.
  let index = 0;
  const tellBlock = async (content_block: object, deltas: Iterable<object> | AsyncIterable<object>) => {
    tell('content_block_start', { index, content_block });
    // Each piece is written as it comes, so pauses reach the client. If the iterable throws,
    // neither the end of the block nor 'message_stop' is sent.
    for await (const delta of deltas) tell('content_block_delta', { index, delta });
    tell('content_block_stop', { index });
    index += 1;
  };
  // A missing or empty string gives no block, but an iterable that yields nothing still gives an
  // empty one.
  if (reply.text) await tellBlock({ type: 'text', text: '' }, textDeltas(pieces));
  // The block opens with an empty input, and the real one follows whole, as JSON in a single
  // delta.
  for (const call of calls)
    await tellBlock({ ...call, input: {} }, [{ type: 'input_json_delta', partial_json: JSON.stringify(call.input) }]);
  tell('message_delta', { delta: { stop_reason, stop_sequence: null }, usage: { output_tokens: 1 } });
  tell('message_stop', {});
  response.end();
}

async function* textDeltas(pieces: Iterable<string> | AsyncIterable<string>): AsyncGenerator<object> {
  for await (const text of pieces) yield { type: 'text_delta', text };
}

async function joined(pieces: Iterable<string> | AsyncIterable<string>): Promise<string> {
  let text = '';
  for await (const piece of pieces) text += piece;
  return text;
}
