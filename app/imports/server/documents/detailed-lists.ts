// Lists of what customers and vendors were billed and have paid: they know the true days of documents, and their products.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { readHistoryStart } from '../batches/migration-date.ts';
import { holdImports, insertBatch, missingBatch } from '../batches/runs.ts';
import { type AccountFinder, readAccountFinder } from '../finders/accounts.ts';
import { isControlType } from '../finders/control-accounts.ts';
import { readPartyFinder } from '../finders/parties.ts';
import type { BalancesBefore } from './debts-before.ts';
import { type ListedRow, readListedRows, roleOf } from './listed-rows.ts';
import { writeListed } from './listed-writing.ts';
import { settleDocuments } from './settling.ts';

/**
 * Takes lists of customer and vendor transactions in parts that share one import batch. The first
 * part opens the batch, and later parts name it by the id that was answered. Each part writes its
 * documents and adds to the balances from before the history, which are kept in
 * `import_runs.outcome` between requests. The last part settles the documents with these balances
 * and completes the batch. A failure undoes the work of its own part only and marks the batch as
 * failed, after which it takes no more parts.
 */
export async function importDetailedLists(author: Author, body: unknown) {
  const fields = fieldsOf(body);
  const { batchId: given, isLast } = fieldsOf(fields.chunkInfo);
  // Declared outside the try, so that the catch knows the batch even when this request has opened
  // it.
  let begun = readId(given);
  try {
    const rows = [
      ...readListedRows(fields.customerTransactions, 'customer'),
      ...readListedRows(fields.vendorTransactions, 'vendor'),
    ];
    // Committed on its own before the work starts. Otherwise a failure in the first part would
    // roll the batch back too, and there would be nothing to mark as failed.
    const batchId = begun ?? (await beginBatch(author));
    begun = batchId;
    return await journalTransaction(async (client) => {
      await holdImports(client, author.companyId);
      await holdBatch(client, author.companyId, batchId);
      const brought = await writeListed(client, author.companyId, batchId, rows);
      // Only the last part knows all that belongs together.
      const before = await addBalances(client, author.companyId, batchId, rows);
      // Only a literal false keeps the batch open. A request that says nothing about parts is
      // treated as the last one and settled at once.
      const settled = isLast === false ? null : await settleDocuments(client, author, { payments: true, before });
      // Stores the running balances for the next part, or clears them once they have been used for
      // settling.
      await client.query('UPDATE import_runs SET worked_on_at = now(), outcome = $2 WHERE batch_id = $1', [
        batchId,
        settled ? null : JSON.stringify(before),
      ]);
      // Without settling, $3 is false and the status stays 'processing', which `holdBatch` demands
      // of the next part.
      await client.query(
        `UPDATE qb_import_batches SET records_imported = COALESCE(records_imported, 0) + $2,
           status = CASE WHEN $3 THEN 'completed' ELSE status END
         WHERE id = $1`,
        [batchId, brought.count, settled !== null],
      );
      const [onInvoices, onBills] = [settled?.onInvoices, settled?.onBills];
      const { count: _count, ...counts } = brought;
      return {
        ...{ success: true as const, batchId, ...counts },
        billPaymentsCreated: brought.billPaymentsCreated + (onBills?.payments ?? 0),
        journalCreditsAppliedToInvoices: onInvoices?.credits ?? 0,
        journalCreditsAppliedToBills: onBills?.credits ?? 0,
        journalCreditsAmountApplied: centsToNumber((onInvoices?.creditCents ?? 0) + (onBills?.creditCents ?? 0)),
        journalCreditsUnapplied: (onInvoices?.unusedCredits ?? 0) + (onBills?.unusedCredits ?? 0),
      };
    });
  } catch (error) {
    // What earlier parts have brought stays in the batch, which can be taken back.
    await database
      .query(
        "UPDATE qb_import_batches SET status = 'failed' WHERE id = $1 AND company_id = $2 AND status = 'processing'",
        [begun, author.companyId],
      )
      .catch((failure) => console.error('The batch could not be marked as failed:', failure));
    // The caller gets the original error, since a failure to mark the batch is only logged.
    throw error;
  }
}

function beginBatch(author: Author): Promise<number> {
  return transaction(async (client) => {
    await holdImports(client, author.companyId);
    return insertBatch(client, author, { name: 'Bills and invoices', platform: null, phase: 4 }, 'processing');
  });
}

/**
 * Locks the batch row until the part commits, so that its status cannot change meanwhile. A batch
 * of another company or another phase is answered as missing.
 */
async function holdBatch(client: Transaction, companyId: number, batchId: number): Promise<void> {
  const { rows } = await client.query<{ status: string }>(
    'SELECT status FROM qb_import_batches WHERE id = $1 AND company_id = $2 AND import_phase = 4 FOR NO KEY UPDATE',
    [batchId, companyId],
  );
  if (!rows[0]) throw notFound(missingBatch);
  if (rows[0].status !== 'processing') throw badRequest('This import has ended already. Please begin a new one.');
}

/** Adds up what everybody owed before the history begins, over all parts of the lists. */
async function addBalances(
  client: Transaction,
  companyId: number,
  batchId: number,
  rows: readonly ListedRow[],
): Promise<BalancesBefore | null> {
  const day = await readHistoryStart(client, companyId);
  if (day === null) return null;
  const { rows: runs } = await client.query<{ outcome: BalancesBefore | null }>(
    'SELECT outcome FROM import_runs WHERE batch_id = $1',
    [batchId],
  );
  // Continues from what the earlier parts have stored, or from empty balances in the first part.
  const before = runs[0]?.outcome ?? { batchId, customer: {}, vendor: {} };
  const parties = await readPartyFinder(client, companyId);
  const accounts = await readAccountFinder(client, companyId);
  for (const row of rows) {
    // The start day itself still counts as before. Later rows and names that match no party are
    // left out of the balances.
    const id = row.date <= day ? parties.find(row.kind, row.name) : null;
    if (id !== null) before[row.kind][id] = (before[row.kind][id] ?? 0) + owedBy(row, accounts);
  }
  return before;
}

/** The amount stands on the receivable or payable, or else on the account that it came from or went to. */
function owedBy(row: ListedRow, accounts: AccountFinder): number {
  // Above 0 means more is owed. An invoice or bill of 100.00 adds 10000 and a row with any other
  // known role takes off 10000, whatever sign the list gave it.
  const role = roleOf(row);
  if (role === 'invoice' || role === 'bill') return Math.abs(row.cents);
  if (role !== null) return -Math.abs(row.cents);
  const type = accounts.find(row.account, row.accountNumber)?.account_type;
  const isOther = type !== undefined && !isControlType(type);
  // Without a role the sign depends on the account. For a customer, 100.00 on a control or unknown
  // account adds 10000, and on another account it takes off 10000. For a vendor both are reversed.
  return (row.kind === 'customer') === isOther ? -row.cents : row.cents;
}
