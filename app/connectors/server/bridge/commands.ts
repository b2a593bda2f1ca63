// Runs what automation tools have asked for at the relay. Each command is a call of this server's own API for the API key behind it,
// and is done once: if its result gets lost and it comes again, it gets the first answer.
import { hash } from 'node:crypto';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { checkAllowlist } from '../api-allow-list.ts';
import { relayFetch } from '../relay/relay-fetch.ts';
import { findAction, type LocalRequest, requestOf } from './actions.ts';
import { bridgeHeader, withProof } from './proofs.ts';

/**
 * This is both the size asked for and the sign of more to come: a shorter batch ends the pass in
 * runCommands.
 */
const mostAtOnce = 25;
const timeoutMs = 30_000;

/**
 * A failure has a null status when no HTTP answer stands behind it, as with an unknown action or a
 * timeout. A status can also come from the checks in runOne, before anything was sent.
 */
export type Outcome = { ok: true; status: number; body: unknown } | { ok: false; status: number | null; error: string };

/**
 * Only the id has been checked when a command gets here. The other fields are as the relay gave
 * them, and are read with care where they are used.
 */
interface Command {
  id: string;
  action: unknown;
  key_prefix: unknown;
  payload: unknown;
}

/** Answers how many were done, and how many were not. `address` is this server's own. */
export async function runCommands(address: string): Promise<{ ran: number; failed: number }> {
  const counts = { ran: 0, failed: 0 };
  const met = new Set<string>();
  while (true) {
    const commands = await pullCommands();
    // A relay that repeats itself is left until the next pass.
    const fresh = commands.filter((command) => !met.has(command.id));
    for (const command of fresh) {
      // Noted before the run, so that a command which fails isn't tried again in this pass either.
      met.add(command.id);
      const outcome = await runOne(command, address);
      counts[outcome.ok ? 'ran' : 'failed'] += 1;
      await report(command.id, outcome);
    }
    // With 25 commands of which some are new, it asks again; with 7, it is done. A full batch with
    // nothing new ends the pass too, or a relay that repeats itself would keep the loop going for
    // ever.
    if (commands.length < mostAtOnce || fresh.length === 0) return counts;
  }
}

async function pullCommands(): Promise<Command[]> {
  const answer = await relayFetch('/api/integration-relay/bridge/commands', {
    method: 'POST',
    body: { max: mostAtOnce },
  });
  const { commands } = fieldsOf(answer.json);
  // A refusal counts as an empty batch and so ends the pass, while a rejected call goes up to the
  // caller of runCommands.
  if (!answer.ok || !Array.isArray(commands)) return [];
  return commands.map(fieldsOf).flatMap(({ id, action, key_prefix, payload }) => {
    const text = readText(id);
    return text ? [{ id: text, action, key_prefix, payload }] : [];
  });
}

async function report(id: string, outcome: Outcome): Promise<void> {
  const body = outcome.ok
    ? { status: 'done', http_status: outcome.status, result: outcome.body }
    : { status: 'failed', http_status: outcome.status, error: outcome.error };
  const path = `/api/integration-relay/bridge/commands/${encodeURIComponent(id)}/result`;
  // A lost report must not stop the commands that come after it.
  await relayFetch(path, { method: 'POST', body }).catch((error: Error) =>
    console.warn('[Bridge] could not report command result:', error.message),
  );
}

const failed = (status: number | null, error: string): Outcome => ({ ok: false, status, error });

export async function runOne(command: Command, address: string): Promise<Outcome> {
  const action = findAction(command.action);
  if (!action) return failed(null, `Unknown action "${command.action}".`);
  try {
    // Looked up for each command, so that a key revoked since the last one is refused here.
    const key = await findLiveKey(command.key_prefix);
    if (!key) return failed(401, 'The API key behind this command is no longer valid.');
    const request = requestOf(action, fieldsOf(command.payload));
    const decision = checkAllowlist(request.method, request.path ?? '', key.scopes);
    if (!decision.allowed) return failed(decision.status, decision.error);
    // The await matters: without it, a rejection in send would get past the catch below, and
    // runCommands would stop without a report.
    return await withProof(key.id, (proof) => send(address, request, requestKeyOf(command.id), proof));
  } catch (error) {
    const { name, message } = error as Error;
    return failed(null, name === 'TimeoutError' ? 'The command timed out.' : message);
  }
}

async function findLiveKey(prefix: unknown): Promise<{ id: number; scopes: string } | null> {
  const { rows } = await database.query<{ id: number; scopes: string }>(
    `SELECT id, scopes FROM api_keys
     WHERE key_prefix = $1 AND revoked_at IS NULL AND (expires_at IS NULL OR expires_at > now())`,
    [String(prefix ?? '')],
  );
  return rows[0] ?? null;
}

const longestKey = 100;

/**
 * The same id has to give the same key each time, as repeats are recognised by it. The prefix has
 * 7 characters, so ids of up to 93 are used as they are; a longer one becomes its digest, 71
 * characters in all.
 */
function requestKeyOf(commandId: string): string {
  const key = `bridge-${commandId}`;
  return key.length <= longestKey ? key : `bridge-${hash('sha256', commandId)}`;
}

async function send(
  address: string,
  { method, path, search, body }: LocalRequest,
  request_key: string,
  proof: string,
): Promise<Outcome> {
  // The request key comes last in the body, so that a payload can't replace it; a GET has no body
  // and carries none. A redirect is an error, which keeps the proof from going on to another
  // address.
  const answer = await fetch(`${address}${path}${search}`, {
    method,
    headers: { 'Content-Type': 'application/json', [bridgeHeader]: proof },
    body: method === 'GET' ? undefined : JSON.stringify({ ...fieldsOf(body), request_key }),
    redirect: 'error',
    signal: AbortSignal.timeout(timeoutMs),
  });
  const result = readAnswer(await answer.text());
  if (answer.ok) return { ok: true, status: answer.status, body: result };
  return failed(answer.status, readText(fieldsOf(result).error) ?? `HTTP ${answer.status}`);
}

const keptCharacters = 2000;

/**
 * Text that isn't JSON is kept, cut short, under `raw`. It has no `error` field then, so a failure
 * in send is told by its status, such as "HTTP 502".
 */
function readAnswer(text: string): unknown {
  if (text === '') return null;
  try {
    return JSON.parse(text);
  } catch {
    return { raw: text.slice(0, keptCharacters) };
  }
}
