// A run of a migration: one transaction that writes a whole phase or nothing. Only its batch is committed first, so that the
// history shows what is under way, and says "failed" of what nobody works on any more.
import { refusalOf } from '../../../frame/server/answers.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { Question, Refusal } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';

export interface BatchFields {
  name: string;
  platform: string | null;
  phase: number;
  migrationDate?: string | null;
}

/** What the history counts of a run; what is missing counts as none. */
export interface BatchCounts {
  accounts?: number;
  customers?: number;
  vendors?: number;
  transactions?: number;
  records: number;
}

export interface RunResult<Outcome> {
  counts: BatchCounts;
  outcome: Outcome;
}

export const missingBatch = 'This import is no longer there';

/** Held by whoever writes an import of the company, until their transaction ends. */
const importLock = 7_301_031;

/**
 * Does the work of a phase and answers its outcome, which stays with the batch for callers that couldn't wait. Like every
 * `journalTransaction` the work may run twice.
 */
export async function runPhase<Outcome extends object>(
  author: Author,
  batch: BatchFields,
  work: (client: Transaction, batchId: number) => Promise<RunResult<Outcome>>,
): Promise<Outcome & { batchId: number }> {
  const batchId = await transaction(async (client) => {
    await holdImports(client, author.companyId);
    return insertBatch(client, author, batch, 'processing');
  });
  try {
    return await journalTransaction(async (client) => {
      await holdImports(client, author.companyId);
      const { counts, outcome } = await work(client, batchId);
      const answer = { ...outcome, batchId };
      await completeBatch(client, batchId, counts);
      await keepOutcome(client, batchId, answer);
      return answer;
    });
  } catch (error) {
    await noteFailure(batchId, error).catch(() => {});
    throw error;
  }
}

/** Two imports at once would both bring what neither finds. */
export async function holdImports(client: Transaction, companyId: number): Promise<void> {
  const { rows } = await client.query<{ is_free: boolean }>('SELECT pg_try_advisory_xact_lock($1, $2) AS is_free', [
    importLock,
    companyId,
  ]);
  if (!rows[0]!.is_free)
    throw new Refusal(409, 'Another import of this company is under way. Please wait until it is done.');
}

export async function insertBatch(
  client: Runner,
  { companyId, userId }: Author,
  { name, platform, phase, migrationDate = null }: BatchFields,
  status: 'processing' | 'completed',
): Promise<number> {
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO qb_import_batches (company_id, batch_name, platform, import_phase, imported_by, migration_date, status)
     VALUES ($1, $2, $3, $4, $5, $6, $7) RETURNING id`,
    [companyId, name, platform, phase, userId, migrationDate, status],
  );
  await client.query('INSERT INTO import_runs (batch_id, company_id) VALUES ($1, $2)', [rows[0]!.id, companyId]);
  return rows[0]!.id;
}

export async function completeBatch(client: Runner, batchId: number, counts: BatchCounts): Promise<void> {
  const { accounts = 0, customers = 0, vendors = 0, transactions = 0, records } = counts;
  await client.query(
    `UPDATE qb_import_batches SET status = 'completed', accounts_count = $2, customers_count = $3, vendors_count = $4,
       transactions_count = $5, records_imported = $6
     WHERE id = $1`,
    [batchId, accounts, customers, vendors, transactions, records],
  );
}

async function keepOutcome(client: Runner, batchId: number, outcome: object): Promise<void> {
  await client.query('UPDATE import_runs SET outcome = $2, worked_on_at = now() WHERE batch_id = $1', [
    batchId,
    JSON.stringify(outcome),
  ]);
}

/** A run that only asks something first leaves no trace: it comes again with the answer. */
async function noteFailure(batchId: number, error: unknown): Promise<void> {
  if (error instanceof Question) {
    await database.query('DELETE FROM qb_import_batches WHERE id = $1', [batchId]);
    return;
  }
  await database.query("UPDATE qb_import_batches SET status = 'failed' WHERE id = $1 AND status = 'processing'", [
    batchId,
  ]);
  const message = refusalOf(error)?.message ?? unexpected;
  await keepOutcome(database, batchId, { success: false, message });
}

export const unexpected = 'The import stopped for an unexpected reason, and nothing of it was saved. Please try again.';

/**
 * The status of a row of `qb_import_batches`. Nobody works on a run any more that holds no lock; one that comes in parts may
 * pause between them.
 */
export const batchStatusSql = `CASE
  WHEN batch.status = 'processing' AND NOT EXISTS (
    SELECT FROM pg_locks lock
    WHERE locktype = 'advisory' AND classid = ${importLock} AND objid = batch.company_id
      AND database = (SELECT oid FROM pg_database WHERE datname = current_database())
  ) AND NOT EXISTS (
    SELECT FROM import_runs WHERE batch_id = batch.id AND worked_on_at > now() - interval '1 minute'
  ) THEN 'failed'
  ELSE batch.status END`;

/** Remembers what a batch has created beside entries and documents, which name it themselves. */
export async function keepRecords(
  client: Runner,
  companyId: number,
  batchId: number,
  type: string,
  ids: readonly number[],
): Promise<void> {
  await client.query(
    `INSERT INTO import_records (company_id, batch_id, record_type, record_id) SELECT $1, $2, $3, unnest($4::integer[])`,
    [companyId, batchId, type, ids],
  );
}
