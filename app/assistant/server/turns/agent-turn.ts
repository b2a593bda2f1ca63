// One step of a question: the page sends the whole conversation and gets the model's answer. Nothing is kept between steps.
import { PassThrough, type Readable } from 'node:stream';
import { limitRequests } from '../../../admin/server/attempts.ts';
import { askLanguageModel, getAgentConfig, usesOwnKey } from '../../../frame/server/language-model.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import { agentScopeBlock } from './scope.ts';

/** Longest answers, in tokens. */
const usualAnswer = 1500;
const fullChatAnswer = 4096;

/** Far more than people ask in five minutes. Anybody may register here, and the installation pays for each answer. */
const mostTurns = 200;

const pieceType = 'application/x-ndjson';

export const turnRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/ai/agent-turn',
    writes: 'viewersToo',
    failure: 'Agent turn failed',
    handle: (call) =>
      call.headers.accept?.includes(pieceType)
        ? answerInPieces(call, (onText) => takeTurn(call, onText))
        : takeTurn(call),
  },
];

async function takeTurn({ body, reply, user }: CompanyCall, onText?: (piece: string) => void) {
  const { messages, system, tools, is_new_turn } = body;
  if (!Array.isArray(messages) || messages.length === 0) throw badRequest('messages array is required');
  await limitRequests([{ key: `assistant of user ${user.id}`, most: mostTurns }]);
  const config = await getAgentConfig();
  const hasOwnKey = usesOwnKey(config);
  const isFullChat = hasOwnKey && config.general_chat;
  const stop = new AbortController();
  reply.raw.on('close', () => stop.abort());
  const answer = await askLanguageModel({
    messages,
    system: (typeof system === 'string' ? system : '') + agentScopeBlock(hasOwnKey, isFullChat),
    tools: Array.isArray(tools) ? tools : [],
    maxTokens: isFullChat ? fullChatAnswer : usualAnswer,
    isNewTurn: is_new_turn === true,
    config,
    signal: stop.signal,
    onText,
  });
  return { success: true, ...answer };
}

/**
 * Lines of JSON: `{ text }` for each piece, and last what the route answers otherwise. The status waits for the first of them, so
 * that a refusal is one; what goes wrong later is the last line.
 */
function answerInPieces(
  { reply }: CompanyCall,
  answer: (onText: (piece: string) => void) => Promise<object>,
): Promise<Readable> {
  reply.type(pieceType).header('Cache-Control', 'no-store');
  const lines = new PassThrough();
  const write = (line: object) => lines.write(`${JSON.stringify(line)}\n`);
  return new Promise((begin, refuse) => {
    const tell = (text: string) => {
      write({ text });
      begin(lines);
    };
    answer(tell).then(
      (whole) => {
        write(whole);
        begin(lines.end());
      },
      (failure) => {
        write({ error: failure.message, ...failure.flags });
        lines.end();
        refuse(failure);
      },
    );
  });
}
