// The language model that reads and advises, for all areas. The installation may have a key of its own for it; without one
// everything else works. The key lies encrypted, and reaches neither log nor page.
import type Anthropic from '@anthropic-ai/sdk';
import { fieldsOf } from '../common/field-rules.ts';
import { networkOf } from './addresses.ts';
import { currentActor } from './audit.ts';
import { callCloud, isKnownToCloud, unreachable } from './cloud.ts';
import { database } from './database.ts';
import { askedInDemo } from './demo.ts';
import { decryptOrPlain, encrypt } from './encryption.ts';
import { badRequest, forbidden, Refusal } from './refusal.ts';
import type { Route } from './routes.ts';
import type { SchemaSection } from './schema.ts';

export const ALLOWED_AI_MODELS = [
  'claude-opus-5',
  'claude-sonnet-5',
  'claude-haiku-4-5-20251001',
  'claude-fable-5',
] as const;
export const DEFAULT_AI_MODEL = 'claude-sonnet-5';
/** What the maker's cloud service answers with. */
const includedModel = 'claude-haiku-4-5-20251001';

export interface AgentConfig {
  id: number;
  provider: string;
  byo_enabled: boolean;
  model: string | null;
  max_steps: number | null;
  api_key: string | null;
  general_chat: boolean;
  /** Null: nobody has decided. */
  learning_enabled: boolean | null;
  /** Whether screens may ask the model by themselves. */
  unasked_enabled: boolean;
}

/** The configuration as it may leave the server. */
export interface MaskedAgentConfig {
  byo_enabled: boolean;
  model: string | null;
  general_chat: boolean;
  /** Requests, and what users corrected in forms, teach the maker's assistant. */
  learning_enabled: boolean;
  unasked_enabled: boolean;
  has_key: boolean;
  key_last4: string | null;
}

export interface ModelQuestion {
  messages: Anthropic.MessageParam[];
  system: string;
  tools?: Anthropic.ToolUnion[];
  /** The longest answer, in tokens. */
  maxTokens: number;
  /** False for the further steps of a question that the included AI has counted already. */
  isNewTurn?: boolean;
  /** For callers who ask differently by who answers: the configuration that they have read. */
  config?: AgentConfig;
  /** Ends the answer, also at the provider. */
  signal?: AbortSignal;
  /** Gets the text while it is written. The included AI answers in one piece. */
  onText?(piece: string): void;
}

export interface ModelAnswer {
  response: Pick<Anthropic.Message, 'content' | 'stop_reason'>;
  model: string | null;
  source: 'byo' | 'included';
  /** How many chats of the month are used, where they are counted. */
  usage?: unknown;
}

/**
 * Asks the model whom the installation has: with its own key, else the one that is included. Whatever goes wrong is a refusal
 * with a sentence for the user.
 */
export async function askLanguageModel(question: ModelQuestion): Promise<ModelAnswer> {
  const config = question.config ?? (await getAgentConfig());
  const ask = () => (usesOwnKey(config) ? askWithOwnKey(config, question) : askIncludedModel(question));
  const { isNewTurn, signal } = question;
  return askedInDemo({ ip: networkOf(currentActor()?.ip ?? ''), isFurtherStep: isNewTurn === false, signal }, ask);
}

export const usesOwnKey = ({ byo_enabled, api_key }: AgentConfig): boolean => byo_enabled && Boolean(api_key);

/** Whether there is anybody to ask. It may still be out of reach. */
export async function hasLanguageModel(): Promise<boolean> {
  return usesOwnKey(await getAgentConfig()) || (await isKnownToCloud());
}

/** What the model said, without the tools that it asked for. */
export function textOfAnswer({ response }: ModelAnswer): string {
  return response.content.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n');
}

/** Of a model that has stopped in the middle of its answer, or never begins. */
const mostSilenceMs = 120_000;

async function askWithOwnKey(config: AgentConfig, question: ModelQuestion): Promise<ModelAnswer> {
  const { messages, system, tools, maxTokens, signal, onText } = question;
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(), mostSilenceMs);
  try {
    const client = await anthropicClient(config.api_key!);
    const stream = client.messages.stream(
      {
        model: config.model || DEFAULT_AI_MODEL,
        max_tokens: maxTokens,
        messages,
        system: system || undefined,
        tools: tools?.length ? tools : undefined,
        // Each step of a question sends everything before it again.
        cache_control: { type: 'ephemeral' },
      },
      { signal: signal ? AbortSignal.any([signal, silence.signal]) : silence.signal },
    );
    stream.on('streamEvent', () => timer.refresh());
    if (onText) stream.on('text', onText);
    return { response: await stream.finalMessage(), model: config.model, source: 'byo' };
  } catch (error) {
    if (silence.signal.aborted) throw modelFailure(504, 'The AI service has stopped answering. Please try again.');
    const { message } = error as Error;
    if (!signal?.aborted) console.error('The language model gave no answer:', message);
    throw modelFailure(500, refusedBecause(error) ?? 'The AI service gave no whole answer. Please try again.');
  } finally {
    clearTimeout(timer);
  }
}

async function askIncludedModel(question: ModelQuestion): Promise<ModelAnswer> {
  const { messages, system, tools = [], maxTokens, isNewTurn = true, signal } = question;
  if (!(await isKnownToCloud()))
    throw forbidden(
      'The included AI is not available on this installation. You can add your own Anthropic key in Settings → AI Assistant.',
    );
  const body = { messages, system, tools, max_tokens: maxTokens, is_new_turn: isNewTurn };
  // It counts each call, so nobody repeats one by himself.
  const call = { method: 'POST', body, retries: 0, timeoutMs: 120_000, signal, inDemo: true } as const;
  const answer = await callCloud('/api/ai/agent-relay', call).catch((failure) => {
    throw unreachable(failure);
  });
  const { success, response, usage, error } = fieldsOf(answer.body);
  if (!answer.ok || success !== true || !Array.isArray(fieldsOf(response).content)) {
    const sentence = typeof error === 'string' && error ? error : 'AI service unavailable';
    throw modelFailure(answer.status === 429 ? 429 : 502, sentence, { usage });
  }
  return { response: response as ModelAnswer['response'], model: includedModel, source: 'included', usage };
}

/** The service's trouble is no fault of this program, which the page would report. */
const modelFailure = (status: number, sentence: string, flags?: object) =>
  new Refusal(status, sentence, { errorType: 'service_unavailable', ...flags });

/** The provider's own sentence, without the rest of its answer. */
function refusedBecause(error: unknown): string | null {
  const { message } = fieldsOf(fieldsOf((error as { error?: unknown }).error).error);
  return typeof message === 'string' && message ? message : null;
}

/** A client with the installation's own key, or null when there is none or its use is switched off. */
export async function getAnthropicClient(): Promise<Anthropic | null> {
  const config = await getAgentConfig();
  return usesOwnKey(config) ? anthropicClient(config.api_key!) : null;
}

/** Only this key counts, whatever else the environment offers. */
async function anthropicClient(apiKey: string): Promise<Anthropic> {
  // A fifth of all that the server would load at its start, and few installations have a key.
  const { default: Anthropic } = await import('@anthropic-ai/sdk');
  return new Anthropic({ apiKey, authToken: null, timeout: 120_000, maxRetries: 1, logLevel: 'off' });
}

/** The one row of the installation, made when it is first asked for. */
export async function getAgentConfig(): Promise<AgentConfig> {
  const { rows } = await database.query<AgentConfig>(
    `WITH made AS (
       INSERT INTO ai_agent_config (id, provider) SELECT 1, 'anthropic' WHERE NOT EXISTS (SELECT FROM ai_agent_config)
       ON CONFLICT DO NOTHING RETURNING *
     )
     SELECT id, provider, byo_enabled, model, max_steps, api_key, general_chat, learning_enabled, unasked_enabled
     FROM (SELECT * FROM ai_agent_config UNION ALL SELECT * FROM made) config ORDER BY id LIMIT 1`,
  );
  // Two first readers at once: the other one has just made it.
  const config = rows[0] ?? (await getAgentConfig());
  return { ...config, api_key: decryptOrPlain(config.api_key) };
}

export function maskAgentConfig(config: AgentConfig): MaskedAgentConfig {
  const { byo_enabled, model, general_chat, unasked_enabled, api_key } = config;
  const key = { has_key: Boolean(api_key), key_last4: api_key?.slice(-4) ?? null };
  return { byo_enabled, model, general_chat, learning_enabled: sharesLearning(config), unasked_enabled, ...key };
}

/** The included AI reads all requests anyway. With an own key none of them reaches the maker, unless the user says so. */
export const sharesLearning = (config: AgentConfig): boolean => config.learning_enabled ?? !usesOwnKey(config);

/** Changes what the body names. A key that was sent back as the page shows it is none. */
export async function saveAgentConfig(body: unknown): Promise<MaskedAgentConfig> {
  const { byo_enabled, general_chat, learning_enabled, unasked_enabled, clear_key, api_key, model } = fieldsOf(body);
  if (model && !isAllowedModel(model)) throw badRequest('Invalid model selection');
  const { id } = await getAgentConfig();
  const newKey = typedKey(api_key);
  await database.query(
    `UPDATE ai_agent_config SET byo_enabled = COALESCE($2, byo_enabled), general_chat = COALESCE($3, general_chat),
       model = COALESCE($4, model), api_key = CASE WHEN $5 THEN NULL ELSE COALESCE($6, api_key) END,
       learning_enabled = COALESCE($7, learning_enabled), unasked_enabled = COALESCE($8, unasked_enabled), updated_at = now()
     WHERE id = $1`,
    [
      id,
      readSwitch(byo_enabled),
      readSwitch(general_chat),
      model || null,
      clear_key === true,
      encrypt(newKey),
      readSwitch(learning_enabled),
      readSwitch(unasked_enabled),
    ],
  );
  return maskAgentConfig(await getAgentConfig());
}

/** Asks the model for a word, with the key that is being typed or else the stored one. */
export async function testAgentConfig(body: unknown): Promise<Record<string, unknown>> {
  const { api_key, model: chosen } = fieldsOf(body);
  try {
    const config = await getAgentConfig();
    const key = typedKey(api_key) ?? config.api_key;
    const model = isAllowedModel(chosen) ? chosen : config.model || DEFAULT_AI_MODEL;
    if (!key)
      return { ok: true, mode: 'included', message: 'No key of your own is needed: the included AI (Haiku) answers.' };
    const client = await anthropicClient(key);
    await client.messages.create({ model, max_tokens: 8, messages: [{ role: 'user', content: 'ping' }] });
    return { ok: true, mode: 'byo', model, message: `Connected — ${model} responded successfully.` };
  } catch (error) {
    const { message } = error as Error;
    console.error('The language model could not be reached:', message);
    const sentence = refusedBecause(error) ?? message;
    return { ok: false, error: sentence || 'Connection failed. Check your API key and selected model.' };
  }
}

const isAllowedModel = (model: unknown): model is string => ALLOWED_AI_MODELS.some((allowed) => allowed === model);
const readSwitch = (value: unknown) => (typeof value === 'boolean' ? value : null);

function typedKey(value: unknown): string | null {
  const key = typeof value === 'string' ? value.trim() : '';
  return key.includes('•') ? null : key || null;
}

/** The key is the installation's, so its primary administrator alone changes it and tries it out. */
export const languageModelRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/ai/agent-config',
    handle: async () => maskAgentConfig(await getAgentConfig()),
  },
  {
    method: 'POST',
    path: '/api/ai/agent-config',
    access: 'installationAdmin',
    failure: 'Failed to save AI agent config',
    handle: ({ body }) => saveAgentConfig(body),
  },
  {
    method: 'POST',
    path: '/api/ai/agent-config/test',
    access: 'installationAdmin',
    handle: ({ body }) => testAgentConfig(body),
  },
];

export const languageModelSchema: SchemaSection = {
  name: 'language model',
  run: `
    CREATE TABLE IF NOT EXISTS ai_agent_config (
      id SERIAL PRIMARY KEY,
      provider TEXT NOT NULL DEFAULT 'anthropic',
      byo_enabled BOOLEAN NOT NULL DEFAULT FALSE, -- the installation uses a key of its own
      model TEXT,
      max_steps INTEGER,
      api_key TEXT, -- encrypted
      general_chat BOOLEAN NOT NULL DEFAULT FALSE,
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    ALTER TABLE ai_agent_config ADD COLUMN IF NOT EXISTS learning_enabled BOOLEAN;
    ALTER TABLE ai_agent_config ADD COLUMN IF NOT EXISTS unasked_enabled BOOLEAN NOT NULL DEFAULT TRUE;`,
  tables: { ai_agent_config: { kind: 'installation', encrypted: ['api_key'] } },
};
