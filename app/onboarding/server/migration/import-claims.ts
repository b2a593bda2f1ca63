// Which imports of a migration's files run, and what became of the others: each part of a file is imported once, whoever asks.
import { setTimeout as delay } from 'node:timers/promises';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { alreadyDelivered, holdJob } from './jobs.ts';

export interface Outcome {
  status: number;
  body: Record<string, unknown>;
}

/** A server that works on an import notes it every 10 seconds. */
const silenceSql = "interval '1 minute'";

export const noteWork = (fileId: number, part: string) =>
  database.query('UPDATE white_glove_imports SET worked_on_at = now() WHERE file_id = $1 AND part = $2', [
    fileId,
    part,
  ]);

/**
 * True for whoever may begin. What is in the books isn't imported again, unless somebody has taken that back. A refusal is told
 * to those who ask the same within a minute, since their answer may have been lost; after that it is a new attempt, and with
 * other choices at once. So it is when the server has ended in the middle, of which nothing was written.
 */
export function claimImport(companyId: number, fileId: number, part: string, asked: string): Promise<boolean> {
  return transaction(async (client) => {
    if ((await holdJob(client, companyId))?.status === 'delivered') throw alreadyDelivered();
    const { rowCount } = await client.query(
      `INSERT INTO white_glove_imports AS known (file_id, part, asked) VALUES ($1, $2, $3)
       ON CONFLICT (file_id, part) DO UPDATE SET worked_on_at = now(), outcome = NULL, asked = excluded.asked
       WHERE CASE WHEN (known.outcome ->> 'status')::integer = 200
         THEN NOT EXISTS (SELECT FROM qb_import_batches WHERE id = (known.outcome -> 'body' ->> 'batchId')::integer)
         ELSE known.worked_on_at < now() - ${silenceSql}
           OR known.outcome IS NOT NULL AND known.asked IS DISTINCT FROM excluded.asked END`,
      [fileId, part, asked],
    );
    return rowCount > 0;
  });
}

export async function isImporting(client: Runner, jobId: number): Promise<boolean> {
  const { rowCount } = await client.query(
    `SELECT FROM white_glove_imports JOIN white_glove_files file ON file.id = file_id
     WHERE job_id = $1 AND outcome IS NULL AND worked_on_at >= now() - ${silenceSql} LIMIT 1`,
    [jobId],
  );
  return rowCount > 0;
}

/** For imports that another server does, or has done. Null when it takes longer. */
export async function awaitOutcome(fileId: number, part: string, patienceMs: number): Promise<Outcome | null> {
  const until = Date.now() + patienceMs;
  while (Date.now() < until) {
    const { rows } = await database.query<{ outcome: Outcome | null }>(
      'SELECT outcome FROM white_glove_imports WHERE file_id = $1 AND part = $2',
      [fileId, part],
    );
    if (rows[0]?.outcome) return rows[0].outcome;
    await delay(500);
  }
  return null;
}
