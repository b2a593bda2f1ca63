// Requests that come twice: when an answer is lost, nobody knows whether anything was saved, and forms send again. What
// they send carries a `request_key`, and the second request gets the first one's answer instead of a second record.
import { hash } from 'node:crypto';
import { fieldsOf, hasLength, isEmptyField } from '../common/field-rules.ts';
import { database, type Runner, type Transaction, transaction } from './database.ts';
import type { Job } from './jobs.ts';
import { badRequest, Refusal } from './refusal.ts';
import type { SchemaSection } from './schema.ts';

export interface KeyedRequest {
  companyId: number;
  /** As the body has it. Without one the work is done each time. */
  request_key: unknown;
  /** All that is asked for: the body, and the record's id where the path names one. */
  content: unknown;
}

/** A key as it is stored: the digest tells whether the form was changed before it was sent again. */
export interface RequestKey {
  request_key: string;
  content_digest: string;
}

export const requestKeySchema: SchemaSection = {
  name: 'Request keys',
  run: `
    CREATE TABLE IF NOT EXISTS request_keys (
      company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
      request_key TEXT NOT NULL,
      content_digest TEXT NOT NULL,
      answer JSONB NOT NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      PRIMARY KEY (company_id, request_key)
    );`,
  tables: { request_keys: 'not transferable' },
};

/** For a body that says all that is asked for. */
export function keyedRequest(companyId: number, body: unknown): KeyedRequest {
  return { companyId, request_key: fieldsOf(body).request_key, content: body };
}

/** Lets requests with the same key take turns. Whoever takes it first in a transaction waits while holding nothing. */
export const requestKeyLock = (companyId: string, key: string) => `hashtextextended(${key}, ${companyId})`;

/**
 * Does the work and keeps its answer, which commits with it; a repeated request gets the kept answer. Called first in
 * the transaction, before rows are locked. The answer names the saved record by its `id` and survives JSON.
 */
export async function answerOnce<Answer extends object>(
  client: Transaction,
  request: KeyedRequest,
  work: () => Promise<Answer>,
): Promise<Answer> {
  const key = readRequestKey(request);
  if (!key) return work();
  const place = [request.companyId, key.request_key];
  await client.query(`SELECT pg_advisory_xact_lock(${requestKeyLock('$1', '$2')})`, place);
  const { rows } = await client.query<{ content_digest: string; answer: Answer }>(
    'SELECT content_digest, answer FROM request_keys WHERE company_id = $1 AND request_key = $2',
    place,
  );
  if (rows[0]) {
    if (rows[0].content_digest === key.content_digest) return rows[0].answer;
    throw savedOtherwise(rows[0].answer);
  }
  const answer = await work();
  await keepRequestKey(client, request.companyId, key, answer);
  return answer;
}

/**
 * Does the work in a transaction of its own, once for each form that is sent. `asked` is all that the form asks for: its
 * body, and the record's id where the path names one. What posts to the journal is saved by `postOnce`.
 */
export function saveOnce<Answer extends object>(
  companyId: number,
  asked: unknown,
  work: (client: Transaction) => Promise<Answer>,
): Promise<Answer> {
  return transaction((client) => answerOnce(client, keyedRequest(companyId, asked), () => work(client)));
}

/** What the same request was answered before, so that long work isn't begun anew. `saveOnce` decides all the same. */
export async function findAnswer<Answer extends object>(companyId: number, asked: unknown): Promise<Answer | null> {
  const key = readRequestKey(keyedRequest(companyId, asked));
  if (!key) return null;
  const { rows } = await database.query<{ answer: Answer }>(
    'SELECT answer FROM request_keys WHERE company_id = $1 AND request_key = $2 AND content_digest = $3',
    [companyId, key.request_key, key.content_digest],
  );
  return rows[0]?.answer ?? null;
}

export async function keepRequestKey(
  client: Runner,
  companyId: number,
  key: RequestKey,
  answer: object,
): Promise<void> {
  await client.query(
    'INSERT INTO request_keys (company_id, request_key, content_digest, answer) VALUES ($1, $2, $3, $4)',
    [companyId, key.request_key, key.content_digest, JSON.stringify(answer)],
  );
}

export function readRequestKey({ request_key: key, content }: Omit<KeyedRequest, 'companyId'>): RequestKey | null {
  if (isEmptyField(key)) return null;
  if (!hasLength(key, 8, 100)) throw badRequest('request_key must be a text of 8 to 100 characters');
  const { request_key, ...asked } = fieldsOf(content);
  return { request_key: key as string, content_digest: hash('sha256', JSON.stringify(asked), 'base64url') };
}

const lastLooks = new Set<() => Promise<void>>();

/** For the `connect` of an area that learns from a key whether something was saved: it looks once more before old ones go. */
export function beforeKeysAreForgotten(look: () => Promise<void>): void {
  lastLooks.add(look);
}

export const requestKeyJob: Job = {
  name: 'Forget request keys after a week',
  schedule: '35 4 * * *',
  run: async () => {
    for (const look of lastLooks) await look();
    await database.query("DELETE FROM request_keys WHERE created_at < now() - interval '7 days'");
  },
};

function savedOtherwise(answer: { id?: unknown }): Refusal {
  const sentence = 'This was saved already, before your last changes. Open the saved record to change it.';
  return new Refusal(409, sentence, { savedRecord: { id: answer.id ?? null } });
}
