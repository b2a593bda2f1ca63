// What a kind of fault is: how it is found, told and repaired. A kind's SQL names the records; counting, leaving out what is
// repaired already and cutting to the latest ones is the same for all.
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Runner, readSnapshot, type Transaction } from '../../../frame/server/database.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { Fix, ReviewedDocument } from '../../common/review.ts';
import type { Carried } from './snapshot.ts';

/** What every kind's SQL answers. */
export interface FoundRow {
  id: number;
  /** A second part of the key, where one entry can be wrong in several accounts. */
  account_id?: number | null;
  /** A further part, for faults that may come back with other figures. */
  mark?: string | null;
  date: string | null;
  amount: string;
  party: string | null;
  source_transaction_id?: number | null;
  /** An entry of payroll, which not everybody may see. */
  is_pay?: boolean;
}

export interface RepairKind<Row extends FoundRow = FoundRow> {
  key: string;
  title: string;
  what: string;
  why: string;
  /** What the key names: its prefix, and the record's type as the tables know it. */
  prefix: string;
  itemType: string;
  /**
   * Selects the columns of the row. $1 is the company, $2 the ids to look at, or null for all of them. Findings come by
   * date unless `order` says otherwise.
   */
  find: string;
  /** Tells quickly which ids are worth looking at, where `find` is slow: then it never gets null. */
  candidates?: string;
  order?: string;
  /** `find` compares all records of a company with each other, as `candidates` always does. */
  comparesAll?: true;
  describe(row: Row): { document: ReviewedDocument; problem: string };
  /** Missing for faults that only people can judge. What can't be repaired is refused with the reason. */
  plan?(client: Transaction, scope: PlanScope, row: Row): Promise<Plan>;
  /** For repairs that post nothing: what the list of repairs and the question before undoing say. */
  told?: { history: string; undo: string };
}

export interface PlanScope extends Author {
  lockDate: string | null;
}

export interface Plan extends Fix<EntryLine> {
  /** Does what the plan shows, on the client that it was made on. */
  carryOut(): Promise<Carried>;
}

export type FoundItem = FoundRow & { item_key: string };

export interface Found {
  count: number;
  totalCents: number;
  rows: FoundItem[];
}

/** Everything of a kind that isn't repaired, the latest first. */
export async function findAllFaults(kind: RepairKind<never>, companyId: number, limit: number): Promise<Found> {
  const { candidates } = kind;
  if (!candidates) return inWholeBooks(kind.comparesAll, (client) => readFaults(client, kind, companyId, limit, null));
  const { rows } = await inWholeBooks(true, (client) => client.query<{ id: number }>(candidates, [companyId]));
  const ids = rows.map((row) => row.id);
  return readFaults(database, kind, companyId, limit, ids);
}

/**
 * Books that were imported a moment ago look empty to the database: it would compare each of their records with all others,
 * for minutes.
 */
const inWholeBooks = <Answer>(comparesAll: boolean | undefined, read: (client: Runner) => Promise<Answer>) =>
  readSnapshot(async (client) => {
    await client.query("SET LOCAL work_mem = '64MB'");
    if (comparesAll) await client.query('SET LOCAL enable_nestloop = off');
    return read(client);
  });

/** What isn't repaired of these ids, the latest first. */
export const findFaults = (
  client: Runner,
  kind: RepairKind<never>,
  companyId: number,
  limit: number,
  ids: readonly number[],
): Promise<Found> => readFaults(client, kind, companyId, limit, ids);

async function readFaults(
  client: Runner,
  kind: RepairKind<never>,
  companyId: number,
  limit: number,
  ids: readonly number[] | null,
): Promise<Found> {
  const { rows } = await client.query<FoundItem & { found_count: number; found_total: string }>(
    `WITH found AS (${kind.find}), keyed AS (
       SELECT found.*, concat($3::text, ':', found.id, ':a' || (to_jsonb(found) ->> 'account_id'), ':' || (to_jsonb(found) ->> 'mark')) AS item_key
       FROM found
     )
     SELECT *, (count(*) OVER ())::integer AS found_count, sum(abs(amount)) OVER () AS found_total FROM keyed
     WHERE NOT EXISTS (
       SELECT FROM review_repair_log WHERE company_id = $1 AND category = $4 AND review_repair_log.item_key = keyed.item_key
     )
     ORDER BY ${kind.order ?? 'date DESC, id DESC'} LIMIT $5`,
    [companyId, ids, kind.prefix, kind.key, limit],
  );
  return { count: rows[0]?.found_count ?? 0, totalCents: toCents(rows[0]?.found_total) ?? 0, rows };
}

/** The id in a key, or null when the key is another kind's. */
export function idOfKey(kind: RepairKind<never>, key: string): number | null {
  const id = key.startsWith(`${kind.prefix}:`) ? Number.parseInt(key.slice(kind.prefix.length + 1), 10) : Number.NaN;
  return id > 0 && id < 2 ** 31 ? id : null;
}

export const usd = (amount: string | number | null): string => {
  const text = formatMoney(toCents(amount) ?? 0);
  return text.startsWith('-') ? `$-${text.slice(2)}` : text;
};

/** 'Invoice INV-7', or what else the entry is called. */
export function documentLabel(type: string | null, reference: string | null): string {
  const name = { invoice: 'Invoice', 'sales receipt': 'Sales Receipt', bill: 'Bill' }[type?.toLowerCase() ?? ''];
  return `${name ?? (type || 'Entry')} ${reference ?? ''}`.trim();
}

export const invoiceDocument = (id: number, number: string): ReviewedDocument => ({
  type: 'invoice',
  id,
  label: `Invoice ${number}`,
});

/**
 * Whether a repair has posted an entry beside this one that sets it right as a whole, because it stands in a locked period.
 * What is wrong in it is still there to be found, and must not be corrected again. $1 is the company.
 */
export const isSettledSql = (entry: string) => `(
  EXISTS (
    SELECT FROM review_repair_log log
    WHERE log.company_id = $1 AND log.source_transaction_id = ${entry}.id AND log.correcting_transaction_id IS NOT NULL
      AND log.category IN ('invoice_journal_mismatch', 'orphan_invoice_journal')
  ) OR lower(${entry}.transaction_type) = 'invoice' AND EXISTS (
    SELECT FROM invoices own JOIN review_repair_log log ON log.item_key = 'inv:' || own.id
    WHERE own.company_id = $1 AND own.invoice_number = ${entry}.reference_number
      AND own.transaction_id IS DISTINCT FROM ${entry}.id
      AND log.company_id = $1 AND log.category = 'duplicate_invoice_journal' AND log.correcting_transaction_id IS NOT NULL
  )
)`;

/** The name of `customer`, a row of customers. */
export const customerNameSql = "COALESCE(NULLIF(customer.customer_name, ''), customer.company_name)";
