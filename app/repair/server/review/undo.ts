// Repairs that are in force, and how they are taken back.

import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import { deleteDocument } from '../../../documents/server/document-writer.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { notFound, Refusal } from '../../../frame/server/refusal.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import {
  invalidateReportCache,
  journalTransaction,
  noteBalanceChange,
} from '../../../ledger/server/journal/balances.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import { openEntries } from '../../../ledger/server/year-end/closings.ts';
import { getLockDate } from '../../../ledger/server/year-end/period-lock.ts';
import { voidCustomerPayment } from '../../../receivables/server/payments/customer-payments.ts';
import { receiptKind } from '../../../receivables/server/receipts/receipt-kind.ts';
import type { AppliedRepair, RepairAction } from '../../common/review.ts';
import type { RepairCaller } from './apply.ts';
import { repairKinds } from './kinds.ts';
import { areUnchanged, restoreRows, type Snapshot, sealOfSnapshot } from './snapshot.ts';

/**
 * One row of logSql: columns of the log, together with what the query works out about the entries
 * as they are now. The computed flags are never null, because the query turns unknown into false.
 */
interface LogRow {
  id: number;
  category: string;
  item_key: string;
  action: RepairAction;
  document_type: string;
  document_id: number | null;
  document_label: string;
  problem: string;
  /**
   * Decimal text from the database, turned into a number only by way of cents.
   */
  amount: string;
  correcting_transaction_id: number | null;
  replaced_transaction_id: number | null;
  correcting_date: string | null;
  adjusted: boolean;
  applied_at: Date;
  /**
   * True only if the snapshot names this very row as its own. A log row that was copied under
   * another id fails this, and so does one without a snapshot.
   */
  has_snapshot: boolean;
  applied_by_name: string | null;
  /**
   * About the correcting entry or, if there is none, the replaced one. It is false when that entry
   * has been deleted.
   */
  is_changed: boolean;
  /**
   * About the wrong entry that a correction stands beside. Unlike is_changed, this is true also
   * when that entry has been deleted.
   */
  is_source_changed: boolean;
  is_reconciled: boolean;
}

/**
 * With null as $2 this reads all repairs of the company, otherwise the one with that id. The joins
 * are outer joins, because a repair has to stay listed after its entries or its user are gone. A
 * missing source counts as changed only while the correcting entry still exists, since only then
 * is there something that could correct twice.
 */
const logSql = `
  SELECT log.*, COALESCE((snapshot ->> 'logId')::integer = log.id, FALSE) AS has_snapshot, COALESCE(applied_by_name, username) AS applied_by_name,
    COALESCE(entry.updated_at > applied_at, FALSE) AS is_changed,
    correcting_transaction_id IS NOT NULL AND source_transaction_id IS NOT NULL AND category <> 'duplicate_invoice_journal'
      AND (source.id IS NULL OR source.updated_at > applied_at) AS is_source_changed,
    EXISTS (
      SELECT FROM transaction_entries line
      WHERE line.transaction_id = correcting_transaction_id AND (is_reconciled <> 0 OR reconciliation_batch_id IS NOT NULL)
    ) AS is_reconciled
  FROM (SELECT * FROM review_repair_log WHERE company_id = $1 AND ($2::integer IS NULL OR id = $2)) log
  LEFT JOIN transactions entry ON entry.id = COALESCE(correcting_transaction_id, replaced_transaction_id)
  LEFT JOIN transactions source ON source.id = source_transaction_id
  LEFT JOIN users ON users.id = applied_by
  ORDER BY applied_at DESC, log.id DESC`;

/** The latest first. */
export async function listRepairs(companyId: number): Promise<AppliedRepair[]> {
  const lockDate = await getLockDate(companyId);
  const { rows } = await database.query<LogRow>(logSql, [companyId, null]);
  return rows.map((row) => {
    // The log may name a category that repairKinds doesn't have. Then its key serves as the title,
    // and the notes on history and undoing are null.
    const kind = repairKinds.find((each) => each.key === row.category);
    // undoRepair asks the same function, so list and action agree on these reasons. It also checks
    // the seal and whether the rows have changed, so an undo that is offered here can still be
    // refused there.
    const reason = undoRefusal(row, lockDate);
    return {
      id: row.id,
      category: row.category,
      category_title: kind?.title ?? row.category,
      document: { type: row.document_type, id: row.document_id, label: row.document_label },
      problem: row.problem,
      amount: centsToNumber(toCents(row.amount)!),
      action: row.action,
      correcting_transaction_id: row.correcting_transaction_id,
      replaced_transaction_id: row.replaced_transaction_id,
      correcting_date: row.correcting_date,
      adjusted: row.adjusted,
      applied_at: row.applied_at.toISOString(),
      applied_by: row.applied_by_name,
      meta_history: kind?.told?.history ?? null,
      meta_undo: kind?.told?.undo ?? null,
      stale: staleness(row),
      is_doubled: row.is_source_changed,
      can_undo: reason === null,
      undo_reason: reason,
    };
  });
}

/** Saving an invoice writes its entry anew, without the fault that the correction beside it still makes up for. */
function staleness({ is_changed, is_source_changed }: LogRow): string | null {
  // Checked first, because a possible double correction matters more than a mere change when both
  // are true.
  if (is_source_changed)
    return 'The entry that this corrects was changed or deleted since, so it may be corrected twice. Undo this repair, then scan again.';
  return is_changed ? 'The entry was changed after this repair.' : null;
}

const strangeSnapshot =
  'This repair was made by an earlier version, or before the company was copied here, so it cannot be undone.';

/**
 * Answers why a repair can't be undone, or null if nothing here stands against it. Only the first
 * reason that applies is told.
 */
function undoRefusal(row: LogRow, lockDate: string | null): string | null {
  if (!row.has_snapshot) return strangeSnapshot;
  // The lock includes its own day: a lock through 2024-12-31 refuses a correction of that date and
  // lets one of 2025-01-01 pass. A repair without a correcting date isn't held up here.
  if (lockDate !== null && row.correcting_date !== null && row.correcting_date <= lockDate)
    return `Its period is locked (through ${lockDate}).`;
  return row.is_reconciled ? 'Lines of the correcting entry are reconciled. Undo the reconciliation first.' : null;
}

/**
 * Everything happens in one transaction, from holding the log row to the audit note. If any step
 * throws, the books and the log stay as they were. Answers the closed years that had to be opened
 * again.
 */
export function undoRepair(caller: RepairCaller, logId: number | null): Promise<ReopenedYear[]> {
  const { companyId, actor } = caller;
  return journalTransaction(async (client) => {
    // The lock makes a second undo of the same repair wait; once the first has deleted the row,
    // the second finds nothing and is told so. The snapshot is read as text because the seal was
    // made over the text as the database writes it, and parsed JSON wouldn't give that back
    // exactly.
    const { rows: held } = await client.query<{ snapshot: string | null; snapshot_seal: string | null }>(
      'SELECT snapshot::text, snapshot_seal FROM review_repair_log WHERE id = $1 AND company_id = $2 FOR UPDATE',
      [logId, companyId],
    );
    if (!held[0]) throw notFound('This repair does not exist, or it was undone already.');
    const row = (await client.query<LogRow>(logSql, [companyId, logId])).rows[0]!;
    // Read through this transaction's client and checked again, since the list that offered the
    // undo may be out of date.
    const reason = undoRefusal(row, await getLockDate(companyId, client));
    if (reason) throw new Refusal(422, reason);
    const { snapshot: text, snapshot_seal: seal } = held[0];
    // This must come before the snapshot is used, because restoreRows takes table and column names
    // from it straight into SQL. The text can't be null here, as undoRefusal has already turned
    // away rows without a snapshot. A row without a seal doesn't match either.
    if (seal !== sealOfSnapshot(companyId, text!)) throw new Refusal(422, strangeSnapshot);
    const snapshot: Snapshot = JSON.parse(text!);
    // Both must hold: the entry is gone, and the kept rows are no longer as the repair left them.
    // Then there is nothing to put back, and only the log row goes. If the rows are still
    // unchanged, they are restored as usual.
    const isOver = isEntryGone(row) && !(await areUnchanged(client, snapshot.rows));
    const years = isOver ? [] : await takeBack(client, caller, snapshot).catch(refuseUndoing);
    // This also frees the item's key in the log, so the same fault can be repaired again.
    await client.query('DELETE FROM review_repair_log WHERE id = $1', [logId]);
    await invalidateReportCache(companyId, client);
    const summary = `Repair of ${row.document_label} undone: ${row.problem}`;
    auditChange(client, companyId, actor, 'review_repair', row.id, 'undo', summary, {
      category: row.category,
      key: row.item_key,
      document: row.document_label,
      ...(row.correcting_transaction_id && { correcting_transaction_id: row.correcting_transaction_id }),
      ...(row.replaced_transaction_id && { replaced_transaction_id: row.replaced_transaction_id }),
      actor: caller.who,
    });
    return years;
  });
}

/**
 * Refusals with status 400 or 403 from the steps below, such as that of restoreRows about changed
 * rows, reach the caller as 422 with the same message. Other errors pass as they are. It never
 * returns, so the catch adds nothing to the type of the result.
 */
function refuseUndoing(error: unknown): never {
  throw error instanceof Refusal && [400, 403].includes(error.status) ? new Refusal(422, error.message) : error;
}

/** The invoice may have been deleted with the entry that the repair had written: then only the record of it is left. */
function isEntryGone({ action, correcting_transaction_id, replaced_transaction_id }: LogRow): boolean {
  // Only these two actions are expected to have an entry. Its id is set to null by the foreign key
  // when the entry is deleted, so two nulls mean that it is gone.
  return (action === 'post' || action === 'replace') && !correcting_transaction_id && !replaced_transaction_id;
}

/**
 * Takes back booked money first, then restores rows, deletes posted entries and finally reverses a
 * moved balance. A refusal midway undoes the earlier steps too, as they share the transaction.
 */
async function takeBack(client: Transaction, caller: RepairCaller, snapshot: Snapshot): Promise<ReopenedYear[]> {
  const { companyId } = caller;
  const { rows, posted = [], booked, moved } = snapshot;
  const years = booked ? [...(await unbook(client, caller, booked))] : [];
  // The ids kept with these rows are used as ids of transactions, as wholeEntries keeps them.
  const lines = rows.find((kept) => kept.table === 'transaction_entries');
  // Both what the entries say now and what they said before belongs to closed years.
  if (lines) years.push(...(await openStored(client, companyId, lines.ids)));
  await restoreRows(client, rows);
  // Restoring may have given an entry another date. If the repair moved it from 2022 to 2024, the
  // first call sees 2024 and this one 2022.
  if (lines) years.push(...(await openStored(client, companyId, lines.ids)));
  for (const { id, owner } of posted) {
    // An entry that the repair posted may have been deleted since. Then there is nothing left to
    // take away, and the undo goes on.
    const { rowCount } = await client.query('SELECT FROM transactions WHERE id = $1 AND company_id = $2', [
      id,
      companyId,
    ]);
    if (rowCount > 0) years.push(...(await deleteTransaction(id, companyId, { owner, client })));
  }
  // The opposite of what the repair did: a balance moved by 500 cents to the debit side is moved
  // by -500.
  if (moved) noteBalanceChange(client, moved.accountId, -moved.cents);
  // The same year can come up in several steps. Keyed by its end, it is answered once, with what
  // the last step said about it.
  return [...new Map(years.map((year) => [year.fiscalYearEnd, year])).values()];
}

async function openStored(client: Transaction, companyId: number, ids: readonly number[]): Promise<ReopenedYear[]> {
  // Reads the dates as they are stored at this moment, which is why the result depends on whether
  // the rows have been restored yet.
  const { rows } = await client.query<{ id: number; transaction_date: string }>(
    'SELECT id, transaction_date FROM transactions WHERE id = ANY ($1)',
    [ids],
  );
  return rows.length > 0 ? openEntries(client, companyId, rows, 'edit') : [];
}

/** Takes money out of the books again, so that its charge can be booked anew. */
async function unbook(
  client: Transaction,
  caller: RepairCaller,
  { type, id }: NonNullable<Snapshot['booked']>,
): Promise<ReopenedYear[]> {
  // A receipt is deleted as the document it is, while a payment is voided after its link to the
  // gateway has been cut.
  if (type === 'receipt') {
    const receipt = await holdRecord<DocumentRow>(client, 'sales_receipts', caller.companyId, id);
    return deleteDocument(client, receiptKind, caller, receipt);
  }
  // What a gateway took is refunded, never deleted. This charge isn't: it goes back to the list of those that wait.
  await client.query(
    'UPDATE customer_payments SET gateway_transaction_id = NULL, gateway_provider = NULL WHERE id = $1 AND company_id = $2',
    [id, caller.companyId],
  );
  const { reopenedYears } = await voidCustomerPayment(client, caller, id);
  return reopenedYears;
}
