// Taking an import back: everything that its batch brought goes, and what users did since stays where it can. Payments that
// they received wait as unapplied, and records that others use are kept.
import { batchesOf } from '../../../frame/common/batches.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { createMandatorySystemAccounts } from '../../../ledger/server/accounts/posting-accounts.ts';
import { invalidateReportCache, journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { deleteEntries } from '../../../ledger/server/journal/journal-delete.ts';
import { removeDocumentsOf, undoCrossImportPaymentApplications } from '../documents/removal.ts';
import { settleUndeposited } from '../documents/undeposited.ts';
import { closeOpenedShelves } from '../lists/opening-stock.ts';
import { removeRecords } from './created-records.ts';
import { holdImports, missingBatch } from './runs.ts';

export interface RemovedBatch {
  accounts: number;
  customers: number;
  vendors: number;
  transactions: number;
}

type Listener = (client: Transaction, author: Author, batch: { id: number; phase: number }) => Promise<void>;

const listeners = new Set<Listener>();

/** For the `connect` of an area that makes records of its own out of imported ones: it takes them back first, or refuses. */
export function beforeBatchGoes(listener: Listener): void {
  listeners.add(listener);
}

export async function removeBatch(author: Author, batchId: number): Promise<RemovedBatch> {
  const { companyId, actor } = author;
  return journalTransaction(async (client) => {
    await holdImports(client, companyId);
    await preferIndexes(client);
    const { rows: batches } = await client.query<{ batch_name: string; phase: number }>(
      `SELECT batch_name, import_phase AS phase FROM qb_import_batches
       WHERE id = $1 AND company_id = $2 AND import_phase IS NOT NULL FOR UPDATE`,
      [batchId, companyId],
    );
    if (!batches[0]) throw notFound(missingBatch);
    await refuseClosedYears(client, companyId, batchId);
    await refuseReconciled(client, companyId, batchId);
    for (const listener of listeners) await listener(client, author, { id: batchId, phase: batches[0].phase });
    await undoCrossImportPaymentApplications(client, companyId, batchId);
    await removeDocumentsOf(client, companyId, batchId);
    await closeOpenedShelves(client, author, batchId);
    const transactions = await removeEntriesOf(client, companyId, batchId);
    const removed = await removeRecords(client, companyId, batchId);
    await client.query('DELETE FROM qb_import_batches WHERE id = $1', [batchId]);
    // An account that the import brought may have carried the receivables.
    await createMandatorySystemAccounts(client, companyId);
    await settleUndeposited(client, companyId);
    await invalidateReportCache(companyId, client);
    const summary = `Import "${batches[0].batch_name}" taken back: ${transactions} transactions removed`;
    auditChange(client, companyId, actor, 'import', batchId, 'delete', summary);
    return { ...removed, transactions };
  });
}

/**
 * PostgreSQL looks for each entry that goes in some sixty tables that may refer to it. Most of them are empty, and those it
 * would rather scan than look into their index, though a scan takes longer to begin. Earlier deletions on this connection may
 * have left such plans.
 */
async function preferIndexes(client: Transaction): Promise<void> {
  await client.query('SET LOCAL enable_seqscan = off; DISCARD PLANS');
}

export interface BatchYears {
  min: string;
  max: string;
  count: number;
}

async function readDays(client: Runner, companyId: number, batchId: number): Promise<BatchYears | null> {
  const { rows } = await client.query<BatchYears>(
    `SELECT min(transaction_date) AS min, max(transaction_date) AS max, count(*)::integer AS count
     FROM transactions WHERE company_id = $1 AND import_batch_id = $2`,
    [companyId, batchId],
  );
  return rows[0]!.count > 0 ? rows[0]! : null;
}

/** Which closings taking the batch back would cut into. */
export async function checkFiscalYears(companyId: number, batchId: number) {
  const days = await readDays(database, companyId, batchId);
  if (!days)
    return {
      ...{ success: true, hasAffectedYears: false, affectedYears: [] },
      message: 'No transactions in this batch',
    };
  const { rows } = await database.query(
    `SELECT id, fiscal_year_end AS "fiscalYearEnd", net_income::float8 AS "netIncome",
       EXTRACT(year FROM fiscal_year_end)::integer AS year,
       EXISTS (SELECT FROM transactions WHERE id = closing_transaction_id) AS "hasJournalEntry"
     FROM fiscal_year_closings
     WHERE company_id = $1 AND EXTRACT(year FROM fiscal_year_end) BETWEEN $2 AND $3
     ORDER BY fiscal_year_end, id`,
    [companyId, Number(days.min.slice(0, 4)), Number(days.max.slice(0, 4)) + 1],
  );
  return { success: true, hasAffectedYears: rows.length > 0, affectedYears: rows, transactionDateRange: days };
}

/** Later closings carry what the earlier ones did, so all of them are named from the first on. */
async function refuseClosedYears(client: Transaction, companyId: number, batchId: number): Promise<void> {
  const days = await readDays(client, companyId, batchId);
  if (!days) return;
  const { rows } = await client.query<{ year: number }>(
    `SELECT DISTINCT EXTRACT(year FROM fiscal_year_end)::integer AS year FROM fiscal_year_closings
     WHERE company_id = $1 AND fiscal_year_end >= $2 ORDER BY year`,
    [companyId, days.min],
  );
  if (rows.length === 0) return;
  const closedYears = rows.map((row) => row.year);
  const message = `Reopen the closed fiscal years first: ${closedYears.join(', ')}`;
  throw new Refusal(409, 'year_end_closing_exists', { closedYears, message });
}

async function refuseReconciled(client: Transaction, companyId: number, batchId: number): Promise<void> {
  const { rows } = await client.query<{ name: string; count: number }>(
    `SELECT account_name AS name, count(DISTINCT entry.id)::integer AS count
     FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
     JOIN accounts ON accounts.id = account_id
     WHERE entry.company_id = $1 AND import_batch_id = $2 AND is_reconciled = 2
     GROUP BY account_name ORDER BY account_name`,
    [companyId, batchId],
  );
  if (rows.length === 0) return;
  const told = rows.map(({ name, count }) => `${count} on ${name}`).join(', ');
  throw badRequest(`Transactions of this import are reconciled: ${told}. Roll the reconciliation back first.`);
}

const atOnce = 5000;

async function removeEntriesOf(client: Transaction, companyId: number, batchId: number): Promise<number> {
  // Their documents are gone, and nobody else changes them now.
  await client.query(
    `UPDATE transactions SET owner_type = NULL, owner_id = NULL
     WHERE company_id = $1 AND import_batch_id = $2 AND owner_type IS NOT NULL`,
    [companyId, batchId],
  );
  const { rows: entries } = await client.query<{ id: number }>(
    'SELECT id FROM transactions WHERE company_id = $1 AND import_batch_id = $2 ORDER BY id',
    [companyId, batchId],
  );
  const ids = entries.map((entry) => entry.id);
  // Else each row would be changed once before it goes.
  await client.query('DELETE FROM import_source_transactions WHERE batch_id = $1', [batchId]);
  for (const batch of batchesOf(ids, atOnce)) await deleteEntries(client, companyId, batch);
  return ids.length;
}
