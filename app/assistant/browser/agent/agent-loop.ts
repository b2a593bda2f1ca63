// One question of the user: the model answers or asks for tools, until it has nothing more to ask. The tools act on the page that
// the user sees.
import { request, requestLines } from '../../../frame/browser/request.ts';
import { DATA_TOOLS } from '../../common/data-tools.ts';
import { UIDriver } from '../driver/ui-driver.ts';
import { beginQuestion } from '../driver/write-gate.ts';
import { systemPrompt } from './system-text.ts';

export interface ConversationEntry {
  role: 'user' | 'assistant';
  content: string;
}

export interface Usage {
  chats_used: number;
  chats_limit: number;
}

/**
 * A piece of the model's turn. Those of type `text` carry `text`, those of type `tool_use` carry
 * the tool's `name`, its `input` and the `id` that its result must repeat.
 */
interface Block {
  type: string;
  text?: string;
  id?: string;
  name?: string;
  input?: Record<string, unknown>;
}

interface Turn {
  response: { content: Block[]; stop_reason: string };
  usage?: Usage;
}

export interface RunOptions {
  onTool?(name: string, input: Record<string, unknown>): void;
  /** The whole text of an answer, once it is there. */
  onText?(text: string): void;
  /** Each piece of it while it is written. */
  onPiece?(piece: string): void;
  /**
   * Ends the request that is under way, and is looked at again before each tool.
   */
  signal?: AbortSignal;
}

/**
 * `text` comes from the last turn that had any. What the model said between earlier tool calls
 * goes out through `onText` alone.
 */
export interface Reply {
  text: string;
  usage: Usage | null;
  /** The model wanted to go on, or was cut off. */
  isUnfinished: boolean;
}

/**
 * Turns of the model for one question. When the last of them still asks for tools, the loop runs
 * out and the reply stays marked as unfinished.
 */
const MAX_STEPS = 20;
const TOOL_RESULT_CAP = 40_000;
const historyLength = 10;
/**
 * The counts limit each list first, then the number of characters cuts the finished JSON, wherever
 * that falls.
 */
const snapshotLimits = { fields: 45, buttons: 20, clickables: 20, characters: 4500 };

/** Words by which the user asks for a save themselves. Those behind a "don't" ask for none. */
const finalWords = /\b(save|post|submit|approve|finali[sz]e)\b/i;
/**
 * Reaches from the negation to the verb over at most 40 characters and never across punctuation.
 * "Don't save it" disappears, while "don't wait, save it" keeps its "save" behind the comma.
 */
const negatedWords =
  /\b(?:do not|don['’]?t|dont|never|not|without|no need to|before (?:you|i))\b[^.,;!?]{0,40}?\b(?:sav(?:e|ing)|post(?:ing)?|submit(?:ting)?|approv(?:e|ing)|finali[sz](?:e|ing))\b/gi;

/**
 * Negated requests are taken out before the search, so "fill it in but don't post it" gives false
 * and "fill it in and post it" gives true.
 */
export const asksToSave = (message: string): boolean => finalWords.test(message.replace(negatedWords, ' '));

export const AIAgentRunner = { run };

async function run(
  userMessage: string,
  history: readonly ConversationEntry[],
  options: RunOptions = {},
): Promise<Reply> {
  // The leave to save comes from the user's own words alone and holds for this one question.
  // Neither the history nor the output of a tool is consulted.
  UIDriver.setFinalizeAllowed(asksToSave(userMessage));
  UIDriver.touchedForms.clear();
  beginQuestion();
  try {
    return await answer(userMessage, history, options);
  } finally {
    // Taken back however the question ends, by an answer, an error or an abort, so that no leave
    // carries over into the next one.
    UIDriver.setFinalizeAllowed(false);
  }
}

async function answer(userMessage: string, history: readonly ConversationEntry[], options: RunOptions): Promise<Reply> {
  // The picture of the screen hangs on the new message only. The entries of the history are sent
  // without one, as theirs would be out of date.
  const messages: { role: string; content: unknown }[] = [
    ...recentEntries(history),
    { role: 'user', content: userMessage + snapshot() },
  ];
  const reply: Reply = { text: '', usage: null, isUnfinished: true };
  for (let step = 0; step < MAX_STEPS; step += 1) {
    // Only the first step counts as a new turn. The steps that bring back results of tools belong
    // to the same question.
    const { response, usage } = await modelTurn(messages, step === 0, options);
    reply.usage = usage ?? reply.usage;
    // The model's turn has to stand in the conversation before the results, which refer to the ids
    // of its tool calls.
    messages.push({ role: 'assistant', content: response.content });
    const texts = response.content.flatMap(({ type, text }) => (type === 'text' && text ? text : []));
    if (texts.length > 0) {
      reply.text = texts.join('\n');
      options.onText?.(reply.text);
    }
    // Any other reason ends the question. `max_tokens` means that the answer was cut off, so the
    // reply stays unfinished.
    if (response.stop_reason !== 'tool_use') {
      reply.isUnfinished = response.stop_reason === 'max_tokens';
      break;
    }
    messages.push({ role: 'user', content: await useTools(response.content, options) });
  }
  return reply;
}

/** Providers refuse a conversation that begins with an answer. */
function recentEntries(history: readonly ConversationEntry[]): ConversationEntry[] {
  // Cuts to the last ten entries before it drops the empty ones, so fewer may be left.
  const recent = history
    .slice(-historyLength)
    .filter(({ role, content }) => role && typeof content === 'string' && content !== '')
    .map(({ role, content }) => ({ role, content }));
  // The cut can fall between a question and its answer. Whatever stands before the first question
  // goes, and without any question nothing is sent.
  const first = recent.findIndex(({ role }) => role === 'user');
  return first < 0 ? [] : recent.slice(first);
}

/** What the user has before them. */
function snapshot(): string {
  const form = UIDriver.readForm();
  // With no form to read the message goes out without a snapshot.
  if ('error' in form) return '';
  const { kind, title, modal_id } = form;
  const slim = {
    kind,
    screen: title || modal_id,
    fields: form.fields
      .slice(0, snapshotLimits.fields)
      .map(({ uid, label, cls, name, row, value }) => ({ uid, label, cls, name, row, value })),
    buttons: form.buttons.slice(0, snapshotLimits.buttons),
    clickables: form.clickables.slice(0, snapshotLimits.clickables),
  };
  return `\n\n[CURRENT SCREEN] You are currently on: "${title || modal_id || 'the app'}" (${kind || 'view'}). Trust THIS for where you are right now — NOT the earlier conversation (the user may have navigated away). If the user refers to "this", "it", or what's on screen, act on this. Snapshot:\n${JSON.stringify(slim).slice(0, snapshotLimits.characters)}`;
}

async function modelTurn(messages: object[], isNewTurn: boolean, { onPiece, signal }: RunOptions): Promise<Turn> {
  const body = {
    messages,
    system: systemPrompt(),
    tools: [...UIDriver.getUITools(), ...DATA_TOOLS],
    is_new_turn: isNewTurn,
  };
  let last: (Partial<Turn> & { text?: string; error?: string }) | null = null;
  // Lines with `text` are pieces to show at once. The last line has to carry the whole `response`;
  // if it has none, or no line came at all, the turn fails with the error it names or a general
  // one.
  for await (const line of requestLines('/api/ai/agent-turn', body, signal)) {
    last = line as Turn;
    if (last.text !== undefined) onPiece?.(last.text);
  }
  if (!last?.response) throw new Error(last?.error || 'AI service unavailable');
  return last as Turn;
}

/** One after the other, as the model has asked for them. A failure is a result, too: the model decides what comes of it. */
async function useTools(content: readonly Block[], { onTool, signal }: RunOptions): Promise<object[]> {
  const results: object[] = [];
  for (const { type, id, name = '', input = {} } of content) {
    if (type !== 'tool_use') continue;
    // Stands outside the `try` of `execTool`, so an abort ends the question and does not reach the
    // model as the failure of a tool.
    signal?.throwIfAborted();
    onTool?.(name, input);
    const result = await execTool(name, input);
    results.push({
      type: 'tool_result',
      tool_use_id: id,
      content: JSON.stringify(result).slice(0, TOOL_RESULT_CAP),
    });
  }
  return results;
}

/**
 * Decides where a tool runs: those named here act on the page, all others go to the server.
 */
const uiToolNames = new Set(UIDriver.getUITools().map(({ name }) => name));

async function execTool(name: string, input: Record<string, unknown>): Promise<unknown> {
  try {
    if (uiToolNames.has(name)) return await UIDriver.executeUITool(name, input);
    const answer = await request('POST', '/api/ai/agent-tool', { name, input });
    return answer?.result ?? answer;
  } catch (error) {
    // The message becomes the tool's result, and the loop goes on with it.
    return { error: (error as Error).message };
  }
}
