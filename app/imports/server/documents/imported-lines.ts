// The lines of the imported history on receivables and payables, for which no document stands yet.
import { batchesOf } from '../../../frame/common/batches.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { givingWay } from '../../../frame/server/giving-way.ts';
import { isLineOfNoDocumentSql } from '../../../parties/server/line-documents.ts';
import type { PartyType } from '../finders/parties.ts';
import { readPartyFinder } from '../finders/parties.ts';

/**
 * A line on receivables or payables together with what its entry says. The id is the line's and
 * transaction_id the entry's. The party is always known, since the query leaves out lines without
 * one.
 */
export interface ControlLine {
  id: number;
  transaction_id: number;
  batch_id: number;
  date: string;
  due: string | null;
  type: string | null;
  number: string | null;
  description: string | null;
  memo: string | null;
  account_id: number;
  party_type: PartyType;
  party_id: number;
  /** Debits above 0. */
  cents: number;
  /**
   * Comes from the import's record of the source, as the due date does. Both are null when the
   * entry has no such record.
   */
  cost_transaction_id: number | null;
}

/** A line and the document that a list has brought for it. */
export interface TiedLine {
  line: ControlLine;
  documentId: number;
}

/** Entries that a migration has brought; those of bank statements have other documents. */
export const isMigratedSql = (entry = 'entry'): string =>
  `${entry}.import_batch_id IN (SELECT id FROM qb_import_batches WHERE company_id = $1 AND import_phase IS NOT NULL)`;

/**
 * Entries for one query, in both readers below.
 */
const entriesAtOnce = 5000;

/**
 * Works in two steps: it first collects the migrated entries that no document owns and that aren't
 * voided, then reads their lines in batches. Customers count only on the customer accounts and
 * vendors only on the vendor accounts; a customer's line on payables is left out. Batches keep the
 * order of the first query and each is sorted the same way, so the whole answer runs by date,
 * entry and line.
 */
export async function readControlLines(
  client: Runner,
  companyId: number,
  accountIds: Readonly<Record<PartyType, readonly number[]>>,
): Promise<ControlLine[]> {
  // isMigratedSql refers to the company as $1, so each query that uses it must pass the company's
  // id first.
  const { rows: entries } = await client.query<{ id: number }>(
    `SELECT id FROM transactions entry
     WHERE company_id = $1 AND ${isMigratedSql()} AND owner_type IS NULL AND NOT is_voided ORDER BY transaction_date, id`,
    [companyId],
  );
  const lines: ControlLine[] = [];
  for (const batch of batchesOf(entries, entriesAtOnce)) {
    // Nothing is known yet of rows that this very transaction has written: unless each entry's lines are looked up by
    // themselves (OFFSET 0), the database may read those of all others for each piece.
    const { rows } = await client.query<Omit<ControlLine, 'cents'> & { amount: string }>(
      `SELECT line.id, entry.id AS transaction_id, import_batch_id AS batch_id, entry.transaction_date AS date,
         source.due_date AS due, transaction_type AS type, reference_number AS number, description, memo, account_id,
         line.entity_type AS party_type, line.entity_id AS party_id, debit - credit AS amount, cost_transaction_id
       FROM unnest($1::integer[]) AS asked (id)
       CROSS JOIN LATERAL (SELECT * FROM transactions WHERE transactions.id = asked.id OFFSET 0) entry
       CROSS JOIN LATERAL (SELECT * FROM transaction_entries WHERE transaction_id = entry.id OFFSET 0) line
       LEFT JOIN LATERAL (
         SELECT due_date, cost_transaction_id FROM import_source_transactions WHERE transaction_id = entry.id OFFSET 0
       ) source ON TRUE
       WHERE line.entity_id IS NOT NULL AND debit <> credit
         AND CASE line.entity_type WHEN 'customer' THEN account_id = ANY ($2) WHEN 'vendor' THEN account_id = ANY ($3) END
         AND ${isLineOfNoDocumentSql()}
       ORDER BY entry.transaction_date, entry.id, line.id`,
      [batch.map(({ id }) => id), accountIds.customer, accountIds.vendor],
    );
    // The amount is debit less credit: a debit of 75.00 becomes 7500, a credit of the same sum
    // -7500.
    for (const { amount, ...line } of rows) lines.push({ ...line, cents: toCents(amount)! });
  }
  return lines;
}

/** All lines of these entries, in their order. */
export interface EntryPart {
  transaction_id: number;
  account_id: number;
  account_type: string;
  memo: string | null;
  /** Credits above 0: most lines of an invoice are credits. */
  cents: number;
}

/**
 * Groups the lines by entry. The sign is the reverse of a ControlLine's: a receivable debit of
 * 75.00 is 7500 there and -7500 here. Entries without lines have no key in the map. The ids should
 * be distinct, since one that fell into two batches would have its lines added twice.
 */
export async function readEntryParts(
  client: Runner,
  transactionIds: readonly number[],
): Promise<Map<number, EntryPart[]>> {
  const parts = new Map<number, EntryPart[]>();
  const giveWay = givingWay();
  for (const ids of batchesOf(transactionIds, entriesAtOnce)) {
    const { rows } = await client.query<Omit<EntryPart, 'cents'> & { amount: string }>(
      `SELECT transaction_id, account_id, account_type, memo, credit - debit AS amount
       FROM transaction_entries line JOIN accounts ON accounts.id = account_id
       WHERE transaction_id = ANY ($1) ORDER BY line.id`,
      [ids],
    );
    // Lines of several entries may be mixed in the rows, but they come by line id, so each entry's
    // own list keeps its order.
    for (const { amount, ...part } of rows) {
      const ofEntry = parts.get(part.transaction_id);
      if (ofEntry) ofEntry.push({ ...part, cents: toCents(amount)! });
      else parts.set(part.transaction_id, [{ ...part, cents: toCents(amount)! }]);
    }
    await giveWay();
  }
  return parts;
}

/**
 * Parties are often created after the history that names them. Sums go by their ids, so the lines get these as soon as there
 * are any.
 */
export async function nameParties(
  client: Transaction,
  companyId: number,
  accountIds: Readonly<Record<PartyType, readonly number[]>>,
): Promise<void> {
  // Each combination of name, type and side is looked up only once, however many lines share it.
  // sideSql reads the accounts from $2 and $3, so the customer accounts must come before the
  // vendor accounts in this query and the next.
  const { rows } = await client.query<{ name: string; side: PartyType | null; type: string | null }>(
    `SELECT DISTINCT line.entity_name AS name, lower(transaction_type) AS type, ${sideSql} AS side
     FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
     WHERE entry.company_id = $1 AND ${isMigratedSql()} AND line.entity_id IS NULL AND line.entity_name IS NOT NULL`,
    [companyId, accountIds.customer, accountIds.vendor],
  );
  if (rows.length === 0) return;
  const parties = await readPartyFinder(client, companyId);
  // Names that still fit no party are dropped here. Their lines keep the bare name and are tried
  // again on the next call.
  const found = rows.flatMap(({ name, side, type }) => {
    const party = parties.findNamed(name, type ?? '', side);
    return party ? [{ name, side, type, ...party }] : [];
  });
  if (found.length === 0) return;
  // Lines are matched by the same three values that were looked up, so a line meets at most one
  // row of the list. Type and side may be null, which "=" would never match; hence IS NOT DISTINCT
  // FROM.
  await client.query(
    `UPDATE transaction_entries line SET entity_type = given.kind, entity_id = given.id
     FROM transactions entry, unnest($4::text[], $5::text[], $6::text[], $7::text[], $8::integer[])
       AS given (name, type, side, kind, id)
     WHERE line.transaction_id = entry.id AND entry.company_id = $1 AND ${isMigratedSql()} AND line.entity_id IS NULL
       AND line.entity_name = given.name AND lower(transaction_type) IS NOT DISTINCT FROM given.type
       AND ${sideSql} IS NOT DISTINCT FROM given.side`,
    [
      companyId,
      accountIds.customer,
      accountIds.vendor,
      found.map((each) => each.name),
      found.map((each) => each.type),
      found.map((each) => each.side),
      found.map((each) => each.kind),
      found.map((each) => each.id),
    ],
  );
  // Runs after the lines have their ids, because it copies the party from there to the entry. It
  // does so only when all lines carry the same name: with Ann on receivables and on sales the
  // entry becomes Ann's, but a sales line with another name or none leaves it as it was.
  await client.query(
    `UPDATE transactions entry SET entity_type = line.entity_type, entity_id = line.entity_id
     FROM transaction_entries line
     WHERE entry.company_id = $1 AND ${isMigratedSql()} AND entry.entity_id IS NULL AND line.transaction_id = entry.id
       AND CASE WHEN line.entity_id IS NOT NULL THEN account_id = ANY ($2) END
       AND NOT EXISTS (
         SELECT FROM transaction_entries other
         WHERE other.transaction_id = entry.id AND other.entity_name IS DISTINCT FROM line.entity_name
       )`,
    [companyId, [...accountIds.customer, ...accountIds.vendor]],
  );
}

/**
 * Expects the line under the alias "line". An account in both lists counts as the customer's,
 * since that case comes first, and one in neither gives null.
 */
const sideSql = `CASE WHEN line.account_id = ANY ($2) THEN 'customer' WHEN line.account_id = ANY ($3) THEN 'vendor' END`;
