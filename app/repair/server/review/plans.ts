// The means of all repair plans: their day, the correcting entry, and journals that go.
import { addDays } from '../../../frame/common/dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { EntryHeader, EntryOwner } from '../../../ledger/server/journal/posting.ts';
import { isSettledSql, type Plan, type PlanScope, usd } from './kind.ts';
import { keepRows, type Watched, wholeEntries } from './snapshot.ts';

/**
 * The result of planDate, spread as it is into the plans, which may then override single fields.
 */
export interface PlannedDate {
  date: string;
  /**
   * True when the day had to move out of a locked period.
   */
  adjusted: boolean;
  note: string;
}

/** Nothing is ever posted into a locked period. */
export function planDate(day: string, lockDate: string | null): PlannedDate {
  // The lock date itself is still locked: with books locked through the 31st, an entry of the 31st
  // moves to the 1st. Comparing strings works because year, month and day stand in that order at
  // fixed width.
  if (lockDate === null || day > lockDate)
    return { date: day, adjusted: false, note: `Dated on the original date, ${day}.` };
  const date = addDays(lockDate, 1);
  return {
    date,
    adjusted: true,
    note: `The original date (${day}) is in a locked period (locked through ${lockDate}), so the correction is an adjusting entry dated ${date}, the first open day.`,
  };
}

/**
 * What a repair hands to correctingPlan. The lines must balance by themselves unless
 * completesCents states the difference.
 */
export interface Correction {
  /** The day of what is corrected. */
  day: string;
  description: string;
  /**
   * May be of any length; it is cut to 100 characters when the entry is posted.
   */
  reference: string;
  lines: EntryLine[];
  customerId?: number | null;
  /** See `Posting`. */
  completesCents?: number;
  /** Rows that change together with the entry. */
  watched?: Watched[];
  /**
   * Runs just before the entry is posted, inside the same keepRows call. The rows it changes
   * belong in "watched".
   */
  also?(): Promise<void>;
  /**
   * Added straight after the sentence about the date, so it has to begin with a space.
   */
  note?: string;
}

/** A plan that posts one entry beside those that stand. */
export function correctingPlan(client: Transaction, scope: PlanScope, correction: Correction): Plan {
  const { companyId, userId, lockDate } = scope;
  const { day, description, reference, lines, customerId, completesCents, watched = [], also } = correction;
  const planned = planDate(day, lockDate);
  // The sentence appears only for a difference other than zero. With completesCents at -1000 it
  // speaks of 10.00, without the sign.
  const balance = completesCents
    ? ` Its debits and credits differ by ${usd(Math.abs(completesCents) / 100)}, because those of the locked entry do: together they balance.`
    : '';
  // The spread sets date, adjusted and note; the longer note has to come after it to replace the
  // short one.
  return {
    action: 'post',
    ...planned,
    note: planned.note + (correction.note ?? '') + balance,
    description,
    lines,
    async carryOut() {
      // The date is the one fixed when the plan was made, so the entry lands on the day that was
      // shown. A missing customer adds no entity fields at all.
      const header: EntryHeader = {
        transaction_date: planned.date,
        description,
        reference_number: reference.slice(0, 100),
        transaction_type: 'Journal Entry',
        ...(customerId && { entity_type: 'customer', entity_id: customerId }),
      };
      const posting = { companyId, userId, header, lines, completesCents, takesInactiveAccounts: true };
      // The side work goes first, so if it fails nothing is posted.
      const { result, rows } = await keepRows(client, watched, async () => {
        await also?.();
        return postEntry(client, posting);
      });
      const { id, reopenedYears } = result;
      return { correctingId: id, reopenedYears, snapshot: { rows, posted: [{ id }] } };
    },
  };
}

/**
 * One journal with the day and the owner that its deletion needs. The owner may be undefined but
 * must be stated, so that no caller leaves it out by accident.
 */
export interface JournalToRemove {
  id: number;
  date: string;
  owner: EntryOwner | undefined;
}

/**
 * The label stands in for an empty memo in the preview of a deletion. The reference is used only
 * when the journals are reversed, because a deletion posts nothing.
 */
export interface Removal {
  journals: JournalToRemove[];
  label: string;
  memo: string;
  reference: string;
  watched?: Watched[];
  also?(): Promise<void>;
  note?: string;
}

/** Deletes journals, or reverses them where one stands in a locked period. */
export async function removalPlan(client: Transaction, scope: PlanScope, removal: Removal): Promise<Plan> {
  const { journals, label, memo, reference, watched = [], also } = removal;
  const ids = journals.map((journal) => journal.id);
  const names = nameJournals(ids);
  const lines = await readLines(client, ids);
  const days = journals.map((journal) => journal.date).sort();
  // The earliest day decides for all: if one journal of several is locked, all of them are
  // reversed together in one entry. That day is also passed on, so the reversal is dated on the
  // first open day.
  if (scope.lockDate !== null && days[0]! <= scope.lockDate)
    return correctingPlan(client, scope, {
      day: days[0]!,
      description: `${memo} (reverses journal ${names})`,
      reference,
      lines: lines.map((line) => ({ ...line, debit: line.credit, credit: line.debit, memo })),
      completesCents: -netOf(lines),
      watched,
      also,
      note: ` Journal ${names} is kept and reversed, because deleting it would change a locked period.${removal.note ?? ''}`,
    });
  // The list of journals must not be empty, since the date shown is that of its first one.
  return {
    action: 'delete',
    date: journals[0]!.date,
    adjusted: false,
    note: `Deletes journal ${names} (an open period). Undo restores it exactly.${removal.note ?? ''}`,
    description: memo,
    lines: lines.map((line) => ({ ...line, memo: `Removed: ${line.memo || label}` })),
    // The entries with their lines are named to keepRows next to the caller's own rows, because
    // the snapshot is all that is left to restore them from after the deletion.
    async carryOut() {
      const { result, rows } = await keepRows(client, [...wholeEntries(ids), ...watched], async () => {
        await also?.();
        const years: ReopenedYear[] = [];
        // The journals go one after another on the one client, and the years that each deletion
        // reopened are gathered into a single list.
        for (const { id, owner } of journals)
          years.push(...(await deleteTransaction(id, scope.companyId, { owner, client })));
        return years;
      });
      return { deletedIds: ids, reopenedYears: result, snapshot: { rows } };
    },
  };
}

/**
 * Ids 12 and 15 become "#12, #15" for notes and descriptions.
 */
export const nameJournals = (ids: readonly number[]): string => ids.map((id) => `#${id}`).join(', ');

/**
 * Lines come grouped by journal and in the order they were saved, so the preview and the reversal
 * list them alike. An empty list of ids gives no lines.
 */
export async function readLines(client: Runner, transactionIds: readonly number[]): Promise<EntryLine[]> {
  const { rows } = await client.query<EntryLine>(
    `SELECT account_id, debit, credit, memo, entity_type, entity_id, entity_name, class_id, location_id
     FROM transaction_entries WHERE transaction_id = ANY ($1) ORDER BY transaction_id, id`,
    [transactionIds],
  );
  return rows;
}

/** Debits less credits. */
export const netOf = (lines: readonly EntryLine[]): number =>
  lines.reduce((sum, line) => sum + (toCents(line.debit) ?? 0) - (toCents(line.credit) ?? 0), 0);

/** An entry that stands twice must lose its copy first: the correction could be that copy's. */
export async function refuseDuplicated(
  client: Runner,
  companyId: number,
  type: string | null,
  reference: string | null,
): Promise<void> {
  // Only invoice journals with a number can be matched this way; any other entry passes unchecked.
  if (type?.toLowerCase() !== 'invoice' || !reference) return;
  const { rows } = await client.query<{ count: number }>(
    `SELECT count(*)::integer AS count FROM transactions entry
     WHERE company_id = $1 AND reference_number = $2 AND lower(transaction_type) = 'invoice' AND NOT is_voided
       AND owner_type IS DISTINCT FROM 'voided transaction' AND NOT ${isSettledSql('entry')}`,
    [companyId, reference],
  );
  // The entry under repair is itself among those counted, so a single one is the normal case.
  if (rows[0]!.count > 1)
    throw badRequest('This invoice was posted more than once. Remove the duplicate journal first, then scan again.');
}

/** A repair of the whole entry would correct once more what a correction of one of its accounts has set right. */
export async function refuseCorrected(client: Runner, companyId: number, entryId: number): Promise<void> {
  // Only a logged repair with a correcting entry counts; a log row without one has posted nothing
  // that could be doubled.
  const { rowCount } = await client.query(
    `SELECT FROM review_repair_log
     WHERE company_id = $1 AND source_transaction_id = $2 AND correcting_transaction_id IS NOT NULL
       AND category IN ('sales_tax_income', 'ar_allowance')`,
    [companyId, entryId],
  );
  if (rowCount > 0)
    throw badRequest(
      `A correction from this tool was applied to journal #${entryId}. Undo that correction under "Repairs applied" first, then scan again.`,
    );
}

/**
 * The promise is kept, not its result, so calls that come in together share one query. It lives as
 * long as the process, so a foreign key added meanwhile is not seen until a restart.
 */
let referring: Promise<{ table: string; column: string }[]> | undefined;

/** Every column of the database that refers to journal entries; their own lines and this area's log don't count. */
function readReferring(client: Runner): Promise<{ table: string; column: string }[]> {
  referring ??= client
    .query<{ table: string; column: string }>(
      `SELECT conrelid::regclass::text AS table, quote_ident(attname) AS column
       FROM pg_constraint JOIN pg_attribute ON attrelid = conrelid AND attnum = conkey[1]
       WHERE contype = 'f' AND confrelid = 'transactions'::regclass
         AND conrelid NOT IN ('transaction_entries'::regclass, 'transactions'::regclass, 'review_repair_log'::regclass)
       ORDER BY 1, 2`,
    )
    .then((result) => result.rows)
    .catch((error) => {
      // A failed query must not stay in the cache, or each later call would get the same error. It
      // is thrown on, so that those waiting now learn of it.
      referring = undefined;
      throw error;
    });
  return referring;
}

/** What else names the entry, as people call it. The invoice whose entry it is may do so. */
export async function referencesTo(client: Runner, transactionId: number, invoiceId = 0): Promise<string[]> {
  // One EXISTS for each referring column. The names come from the database catalog, already quoted
  // where needed, so they can stand in the SQL as they are; customer_payments is shown as
  // "customer payments".
  const probes = (await readReferring(client)).map(({ table, column }) => {
    // With the default of 0 this excludes nothing, so any invoice that points to the entry counts
    // as a reference.
    const others = table === 'invoices' ? 'AND id <> $2' : '';
    return `SELECT '${table.replaceAll('_', ' ')}' AS name, EXISTS (SELECT FROM ${table} WHERE ${column} = $1 ${others}) AS refers`;
  });
  // The place sorts the names: tables first, then reconciliation, void entry and owner. DISTINCT
  // names a table once even if two of its columns refer. An owner counts if it is no invoice, or
  // if an invoice id was given and the owner is a different one; a null owner drops out in the
  // WHERE.
  const { rows } = await client.query<{ name: string }>(
    `SELECT DISTINCT name, place FROM (
       SELECT *, 0 AS place FROM (${probes.join(' UNION ALL ')}) probe
       UNION ALL
       SELECT 'a bank reconciliation', EXISTS (
         SELECT FROM transaction_entries WHERE transaction_id = $1
           AND (is_reconciled <> 0 OR reconciliation_batch_id IS NOT NULL OR reconciled_date IS NOT NULL)
       ) OR (SELECT reconciled FROM transactions WHERE id = $1), 1
       UNION ALL
       SELECT 'a void entry', EXISTS (SELECT FROM transactions WHERE void_transaction_id = $1), 2
       UNION ALL
       SELECT owner_type, owner_type <> 'invoice' OR ($2 > 0 AND owner_id <> $2), 3 FROM transactions WHERE id = $1
     ) reference WHERE refers AND $2::integer IS NOT NULL ORDER BY place, name`,
    [transactionId, invoiceId],
  );
  return rows.map((row) => row.name);
}
