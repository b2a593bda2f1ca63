// The imports of a company, newest first. Bank statements have a history of their own.
import { database } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { seesPay } from '../../../ledger/common/pay-readers.ts';
import type { ImportBatch } from '../../common/migration-answers.ts';
import { batchStatusSql, missingBatch } from './runs.ts';

/**
 * Limits both lists, as listBatches is built on listHistory.
 */
const shownAtMost = 50;

export async function listHistory(companyId: number): Promise<ImportBatch[]> {
  // Only batches with a phase belong to this history. The left join keeps imports for which no
  // user is found, and the id settles the order of imports with the same date.
  const { rows } = await database.query<ImportBatch>(
    `SELECT batch.id, batch.company_id, batch_name, platform, import_phase, import_date, imported_by, accounts_count,
       customers_count, vendors_count, transactions_count, records_imported, ${batchStatusSql} AS status, notes, migration_date,
       bank_account_id, username AS imported_by_name
     FROM qb_import_batches batch LEFT JOIN users person ON person.id = imported_by
     WHERE batch.company_id = $1 AND import_phase IS NOT NULL
     ORDER BY import_date DESC, batch.id DESC LIMIT ${shownAtMost}`,
    [companyId],
  );
  return rows;
}

/**
 * The same imports in another shape, with counts that were never written shown as 0.
 */
export async function listBatches(companyId: number) {
  return (await listHistory(companyId)).map((batch) => ({
    id: batch.id,
    batch_name: batch.batch_name,
    platform: batch.platform,
    phase: `Phase ${batch.import_phase}`,
    created_at: batch.import_date,
    status: batch.status,
    summary: {
      accounts: batch.accounts_count ?? 0,
      customers: batch.customers_count ?? 0,
      vendors: batch.vendors_count ?? 0,
      transactions: batch.transactions_count ?? 0,
    },
  }));
}

/** Tells of single transactions, and so of wages: only whoever ran the import and those who may know them read it. */
export async function readOutcome({ companyId, localUserId, userRole }: CompanyCall, batchId: number): Promise<object> {
  // The right to read is part of the query: either the role may see pay, or the caller ran the
  // import. The left join still finds a batch that has no stored outcome.
  const { rows } = await database.query<{ status: string; outcome: object | null }>(
    `SELECT ${batchStatusSql} AS status, outcome
     FROM qb_import_batches batch LEFT JOIN import_runs ON batch_id = batch.id
     WHERE batch.id = $1 AND batch.company_id = $2 AND import_phase IS NOT NULL
       AND ($3 OR imported_by IS NOT DISTINCT FROM $4)`,
    [batchId, companyId, seesPay(userRole), localUserId],
  );
  // A batch of another company and one the caller may not read get the same answer as one that
  // doesn't exist.
  if (!rows[0]) throw notFound(missingBatch);
  const { status, outcome } = rows[0];
  // Asked first, so that a run still under way is never told as done or stopped.
  if (status === 'processing') return { running: true };
  const stopped = { success: false, message: 'The import stopped before it was done. Nothing of it was saved.' };
  // A stored outcome goes before the status. Without one, a failed batch is told as stopped, and
  // any other as a plain success.
  return { running: false, ...(outcome ?? (status === 'failed' ? stopped : { success: true })) };
}
