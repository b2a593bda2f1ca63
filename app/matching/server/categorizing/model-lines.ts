// What the language model is asked about waiting lines, and how its answer is read. Bank texts are written by strangers, so
// whatever it proposes is checked against the books and waits for a person.
import type Anthropic from '@anthropic-ai/sdk';
import { batchesOf } from '../../../frame/common/batches.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { DEFAULT_AI_MODEL } from '../../../frame/server/language-model.ts';
import { badRequest, type Refusal } from '../../../frame/server/refusal.ts';

export interface ModelLine {
  id: number;
  /** An answer that comes late changes only lines that are still as they were sent. */
  version: string;
  date: string;
  cents: number;
  description: string;
  memo: string | null;
}

/** 4,096 tokens hold the answers for about 50 lines. */
const linesAtOnce = 40;
const requestsAtOnce = 4;
/** What one request of the page waits for: a minute at most. */
const mostLines = 400;

/** The pending lines for which the condition holds, of those that were asked for; the latest ones, if there are many. */
export async function readModelLines(
  companyId: number,
  condition: string,
  lineIds?: readonly number[],
): Promise<ModelLine[]> {
  const { rows } = await database.query<Omit<ModelLine, 'cents'> & { amount: string }>(
    `SELECT id, xmin::text AS version, source_date AS date, source_amount AS amount, source_description AS description,
       source_memo AS memo
     FROM pending_transactions
     WHERE company_id = $1 AND status = 'pending' AND ($2::integer[] IS NULL OR id = ANY ($2)) AND ${condition}
     ORDER BY source_date DESC, id DESC LIMIT $3`,
    [companyId, lineIds ?? null, mostLines],
  );
  return rows.map(({ amount, ...line }) => ({ ...line, cents: toCents(amount)! }));
}

/** Does the work for a few lines at a time, some of them at once. */
export async function inBatches<Result>(
  lines: readonly ModelLine[],
  work: (batch: readonly ModelLine[]) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  for (const together of batchesOf(batchesOf(lines, linesAtOnce), requestsAtOnce))
    results.push(...(await Promise.all(together.map(work))));
  return results;
}

/** One line of the prompt. */
export function describeLine({ id, date, cents, description, memo }: ModelLine): string {
  const type = cents < 0 ? 'withdrawal' : 'deposit';
  const amount = `$${centsToDecimal(Math.abs(cents))}`;
  return `id ${id}, ${date}, ${type}, ${amount}, ${JSON.stringify(description)}${memo ? `, memo ${JSON.stringify(memo)}` : ''}`;
}

/** The records of the array that the answer holds, whatever is written around it. Null when anything goes wrong. */
export async function askForRecords(client: Anthropic, prompt: string): Promise<Record<string, unknown>[] | null> {
  try {
    const answer = await client.messages.create({
      model: DEFAULT_AI_MODEL,
      max_tokens: 4096,
      messages: [{ role: 'user', content: prompt }],
    });
    const [block] = answer.content;
    const text = block?.type === 'text' ? block.text : '';
    const [first, last] = [text.indexOf('['), text.lastIndexOf(']')];
    const records: unknown = first >= 0 && last > first ? JSON.parse(text.slice(first, last + 1)) : null;
    return Array.isArray(records) ? records.map(fieldsOf) : null;
  } catch (error) {
    console.error('The language model could not be asked about bank lines:', (error as Error).message);
    return null;
  }
}

export const noModel = (): Refusal =>
  badRequest('No AI key is set up. An administrator can add one to the settings of the assistant.');

export const modelFailed = (): Refusal => badRequest('The AI service did not answer. Please try again later.');
