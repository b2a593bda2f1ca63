// Statements that were imported, and taking one back as a whole.
import { type Actor, type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { deleteEntries } from '../../../ledger/server/journal/journal-delete.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import type { BankImport } from '../../common/files/statements.ts';
import { removeWaitingLines } from '../staging/remove-lines.ts';

/** Other imports than those of statements have a phase. */
const isStatement = 'batch.import_phase IS NULL AND batch.bank_account_id IS NOT NULL';

export async function listBankImports(companyId: number): Promise<BankImport[]> {
  const { rows } = await database.query<BankImport>(
    `SELECT batch.id, batch_name, platform, import_date, account_name, username AS imported_by_name,
       COALESCE(transactions_count, 0) AS transactions_count, (
         SELECT count(*)::integer FROM pending_transactions WHERE file_batch_id = batch.id AND status = 'pending'
       ) AS waiting_count
     FROM qb_import_batches batch
       LEFT JOIN accounts account ON account.id = bank_account_id
       LEFT JOIN users importer ON importer.id = imported_by
     WHERE batch.company_id = $1 AND ${isStatement}
     ORDER BY import_date DESC, batch.id DESC LIMIT 200`,
    [companyId],
  );
  return rows;
}

/** What the page of older imports reads of an import that was taken back. */
export interface RolledBackCounts {
  accounts: number;
  customers: number;
  vendors: number;
  transactions: number;
}

type Migrations = (author: Author, batchId: number) => Promise<RolledBackCounts>;
let rollBackMigration: Migrations | null = null;

/** For the `connect` of the area that moves companies in: its imports are batches too, and are taken back by the same request. */
export function rollBackMigrationsBy(rollBack: Migrations): void {
  rollBackMigration = rollBack;
}

/** Null when the batch is a bank statement. */
export async function rollBackOtherImport(author: Author, batchId: number): Promise<RolledBackCounts | null> {
  const { rowCount } = await database.query(
    'SELECT FROM qb_import_batches WHERE id = $1 AND company_id = $2 AND import_phase IS NOT NULL',
    [batchId, author.companyId],
  );
  return rowCount > 0 && rollBackMigration ? rollBackMigration(author, batchId) : null;
}

export interface RolledBackImport {
  deletedCount: number;
  /** Lines that somebody has accepted or ignored since. */
  keptCount: number;
  reopenedYears: ReopenedYear[];
}

/**
 * Deletes what a statement brought: its entries, and its lines that still wait. Lines that were accepted since stay, and so
 * does the import then; those of other sources that were tied to a deleted entry wait again.
 */
export function rollBackBankImport(companyId: number, actor: Actor, batchId: number): Promise<RolledBackImport> {
  return journalTransaction(async (client) => {
    const { rows: batches } = await client.query<{ batch_name: string }>(
      `SELECT batch_name FROM qb_import_batches batch WHERE id = $1 AND company_id = $2 AND ${isStatement} FOR UPDATE`,
      [batchId, companyId],
    );
    if (!batches[0]) throw notFound('This import is no longer there');
    // Whoever is just tying a line to one of the entries is waited for, and found below.
    const { rows: entries } = await client.query<{ id: number; is_reconciled: boolean }>(
      `SELECT id, EXISTS (
         SELECT FROM transaction_entries WHERE transaction_id = entry.id AND is_reconciled <> 0
       ) AS is_reconciled
       FROM transactions entry WHERE import_batch_id = $1 AND company_id = $2 ORDER BY id FOR UPDATE`,
      [batchId, companyId],
    );
    const reconciledCount = entries.filter((entry) => entry.is_reconciled).length;
    if (reconciledCount > 0)
      throw badRequest(
        `${reconciledCount} of its ${entries.length} transactions ${reconciledCount === 1 ? 'is' : 'are'} reconciled. Roll the reconciliation back first.`,
      );
    const ids = entries.map((entry) => entry.id);
    const change = { type: 'transaction', ids, action: 'delete', summary: 'Deleted with its bank import' };
    const tied = await client.query<{ id: number }>(
      "SELECT id FROM pending_transactions WHERE imported_transaction_id = ANY ($1) AND status = 'imported'",
      [ids],
    );
    const reopenedYears = await auditPostings(client, companyId, actor, change, () =>
      deleteEntries(client, companyId, ids),
    );
    await client.query(
      `UPDATE pending_transactions SET status = 'pending', match_stage = 'needs_review', imported_transaction_id = NULL,
         confirmed_at = NULL, confirmed_by = NULL, updated_at = now()
       WHERE id = ANY ($1) AND status = 'imported'`,
      [tied.rows.map((line) => line.id)],
    );
    const waitingCount = await removeWaitingLines(client, companyId, batchId);
    const keptCount = await closeRolledBack(client, batchId);
    const summary = `Bank import "${batches[0].batch_name}" rolled back: ${ids.length} transactions and ${waitingCount} waiting lines removed, ${keptCount} kept`;
    auditChange(client, companyId, actor, 'bank_import', batchId, 'delete', summary);
    return { deletedCount: ids.length + waitingCount, keptCount, reopenedYears };
  });
}

/** The import goes when nothing is left of it. Answers how many of its lines stay. */
async function closeRolledBack(client: Transaction, batchId: number): Promise<number> {
  const { rows } = await client.query<{ kept: number; accepted: number }>(
    `SELECT count(*)::integer AS kept, count(*) FILTER (WHERE status = 'imported')::integer AS accepted
     FROM pending_transactions WHERE file_batch_id = $1`,
    [batchId],
  );
  const { kept, accepted } = rows[0]!;
  if (kept === 0) await client.query('DELETE FROM qb_import_batches WHERE id = $1', [batchId]);
  else await client.query('UPDATE qb_import_batches SET transactions_count = $2 WHERE id = $1', [batchId, accepted]);
  return kept;
}

/** As the page of older imports reads it, too. */
export function rollbackAnswer({ deletedCount, keptCount, reopenedYears }: RolledBackImport) {
  const none = { deleted: 0 };
  const results = { accounts: none, customers: none, vendors: none, transactions: { deleted: deletedCount } };
  return { success: true, results, kept: keptCount, reopenedYears };
}

/** The page of older imports shows the sentence under another name. */
export function rollbackRefusal(error: unknown): unknown {
  if (!(error instanceof Refusal)) return error;
  return new Refusal(error.status, error.message, { ...error.flags, success: false, message: error.message });
}
