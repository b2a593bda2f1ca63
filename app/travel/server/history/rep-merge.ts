// Says of imported entries who sold. The export that brought them named nobody: the same one with the column "Rep" does.
import { join } from 'node:path';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId, type UploadCall } from '../../../frame/server/routes.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import { readAccountFinder } from '../../../imports/server/finders/accounts.ts';
import { readPartyFinder } from '../../../imports/server/finders/parties.ts';
import { sideHints } from '../../../imports/server/history/transaction-files.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import type { SalesRep } from '../../../parties/common/sales-rep.ts';
import { readSalesReps } from '../../../parties/server/sales-reps.ts';
import type { Coverage, MergePlan, MergeRow } from '../../common/history.ts';
import { readCommissionAccounts } from './commission-accounts.ts';
import type { RepColumns, readRepFile } from './rep-file-worker.ts';

/**
 * The worker gets the path of the file and the name of the function as text. The import above is
 * of types only, so a rename of `readRepFile` or a move of its file has to be repeated here and in
 * the call by hand.
 */
const reader = join(import.meta.dirname, 'rep-file-worker.ts');
const limits = {
  timeoutMs: 120_000,
  tooMuch: 'This file is too large or damaged. Export a shorter period, and merge one after the other.',
};

/** How much of the commissions names its agent. */
export async function readCoverage(companyId: number): Promise<Coverage> {
  // These ids cover more than income, so a check that only touches the payable or expense account
  // counts as a commission entry as well.
  const { ids } = await transaction((client) => readCommissionAccounts(client, companyId));
  const { rows } = await database.query<Omit<Coverage, 'commission_income_account_count'>>(
    `SELECT count(*) FILTER (WHERE is_commission)::integer AS commission_total,
       count(*) FILTER (WHERE is_commission AND sales_rep_id IS NOT NULL)::integer AS commission_tagged,
       count(*)::integer AS total_transactions, count(sales_rep_id)::integer AS total_tagged
     FROM (
       SELECT sales_rep_id, id IN (
         SELECT transaction_id FROM transaction_entries WHERE account_id = ANY ($2)
       ) AS is_commission
       FROM transactions WHERE company_id = $1
     ) entry`,
    [companyId, ids],
  );
  // A count without grouping gives one row even for a company without transactions, so the first
  // row is there. The subtraction relies on `ids` holding exactly three accounts that aren't
  // income: five ids mean two income accounts. Whoever changes what `readCommissionAccounts`
  // collects has to adapt the 3.
  return { ...rows[0]!, commission_income_account_count: ids.length - 3 };
}

/** Compares the file with what it has brought before. Nothing is written. */
export async function previewMerge({ companyId, files }: UploadCall): Promise<MergePlan> {
  // Only the first file of an upload is read. Any others are ignored without a message.
  const [file] = files;
  if (!file) throw badRequest('No file uploaded');
  const { path, filename } = file;
  // The hints need the accounts in the database, so they are worked out here and handed to the
  // worker together with the path.
  const asked = { path, filename, hints: sideHints(await readAccountFinder(database, companyId)) };
  const columns = await runInWorker<typeof readRepFile>(reader, 'readRepFile', asked, limits);
  if (columns.reps.length === 0)
    throw badRequest('No row of this file names a rep. Add the column "Rep" to the report and export it again.');
  const reps = await readSalesReps(database, companyId);
  // Each spelling is resolved once, however many rows repeat it. A rep that nobody here matches
  // stays in the plan with a null id, and `commitMerge` skips an entry that comes back like that.
  const known = new Map<string, number | null>();
  for (const rep of new Set(columns.reps)) known.set(rep, resolveSalesRepName(reps, rep)?.id ?? null);
  const matches = await findRepMergeCandidates(database, companyId, columns);
  // The columns are parallel lists: the same place in each belongs to the same transaction.
  // `findRepMergeCandidates` answers in that order, which makes `matches[place]` the right one.
  const plan = columns.reps.map(
    (rep, place): MergeRow => ({
      ...{ rep, sales_rep_id: known.get(rep)!, ...matches[place]! },
      ...{ date: columns.dates[place]!, reference: columns.references[place]! },
      ...{ name: columns.names[place]!, total: columns.totals[place]! },
    }),
  );
  return { plan, without_rep: columns.withoutRep };
}

/** Initials go before names, and parts of a name mean nobody: two reps would get each other's commissions. */
export function resolveSalesRepName<Rep extends Pick<SalesRep, 'name' | 'initials'>>(
  reps: readonly Rep[],
  written: string,
): Rep | undefined {
  const wanted = written.trim().toLowerCase();
  // Without this, a blank text would match the first rep whose initials are stored as an empty
  // text.
  if (wanted === '') return undefined;
  const isWanted = (text: string | null) => text?.trim().toLowerCase() === wanted;
  // All initials are tried before any name. If one rep has the initials `AL` and another is named
  // `Al`, then " al " means the first. Among equals the one that comes first in the list wins.
  return reps.find(({ initials }) => isWanted(initials)) ?? reps.find(({ name }) => isWanted(name));
}

/**
 * `exact` means the recorded source of an import, or the same day, number and customer. `strong`
 * is the same day and number with another party, `soft` a customer's entry of about the same
 * total, and `none` comes with an empty list.
 */
type Match = Pick<MergeRow, 'match' | 'candidate_transaction_ids'>;

/**
 * The entries that each transaction may be: the one that an import made of the very same transaction, then those of its day and
 * number, of its customer or anybody's, then up to five of its customer and total from the day before to the day after.
 */
export async function findRepMergeCandidates(
  client: Runner,
  companyId: number,
  given: Pick<RepColumns, 'dates' | 'references' | 'names' | 'totals' | 'identities' | 'lines'>,
): Promise<Match[]> {
  const parties = await readPartyFinder(client, companyId);
  // A name that is missing or unknown leaves the customer null. Such a transaction can still be
  // found by its recorded source or its number, but never as a `soft` match.
  const customers = given.names.map((name) => (name ? parties.find('customer', name) : null));
  // `nth` pairs transactions that are equal in identity and lines: the second of two twins in the
  // file gets the second recorded one, and a third falls through to the weaker matches. An empty
  // reference is kept out of `numbered`, since entries without a number would all seem alike. An
  // `array_agg` over no rows is null, and both the CASE and the COALESCE rest on that. A `soft`
  // match may differ by one cent: 100.00 finds 100.01, but not 100.02.
  const { rows } = await client.query<{ match: Match['match']; ids: number[] }>(
    `WITH given AS MATERIALIZED (
       SELECT *, row_number() OVER (PARTITION BY identity, lines ORDER BY place) AS nth
       FROM unnest($2::date[], $3::text[], $4::integer[], $5::numeric[], $6::text[], $7::text[]) WITH ORDINALITY
         AS given (day, reference, customer_id, total, identity, lines, place)
     ), source AS MATERIALIZED (
       SELECT transaction_id, identity, lines_digest AS lines,
         row_number() OVER (PARTITION BY identity, lines_digest ORDER BY id) AS nth
       FROM import_source_transactions WHERE company_id = $1
     ), numbered AS MATERIALIZED (
       SELECT place, array_agg(entry.id ORDER BY entry.id) AS of_number,
         array_agg(entry.id ORDER BY entry.id) FILTER (WHERE entity_type = 'customer' AND entity_id = customer_id) AS of_customer
       FROM given JOIN transactions entry
         ON entry.company_id = $1 AND transaction_date = day AND reference_number = reference
       WHERE reference <> '' GROUP BY place
     )
     SELECT CASE WHEN source.transaction_id IS NOT NULL OR of_customer IS NOT NULL THEN 'exact'
         WHEN of_number IS NOT NULL THEN 'strong' WHEN alike.ids IS NOT NULL THEN 'soft' ELSE 'none' END AS match,
       COALESCE(CASE WHEN source.transaction_id IS NOT NULL THEN ARRAY[source.transaction_id] END, of_customer, of_number,
         alike.ids, '{}') AS ids
     FROM given
       LEFT JOIN source USING (identity, lines, nth)
       LEFT JOIN numbered USING (place)
       LEFT JOIN LATERAL (
         SELECT array_agg(id ORDER BY difference, id) AS ids FROM (
           SELECT id, abs(COALESCE(total_amount, 0) - total) AS difference FROM transactions entry
           WHERE entry.company_id = $1 AND entity_type = 'customer' AND entity_id = customer_id
             AND transaction_date BETWEEN day - 1 AND day + 1 AND abs(COALESCE(total_amount, 0) - total) < 0.02
           ORDER BY difference, id LIMIT 5
         ) close
       ) alike ON source.transaction_id IS NULL AND of_number IS NULL AND customer_id IS NOT NULL AND total > 0
     ORDER BY place`,
    [companyId, given.dates, given.references, customers, given.totals, given.identities, given.lines],
  );
  // Every join above adds at most one row to a given transaction, and the rows are sorted by
  // place. The answer therefore has one element for each transaction of the file, in the same
  // order. A new join must keep it so.
  return rows.map(({ match, ids }) => ({ match, candidate_transaction_ids: ids }));
}

/**
 * The three counts add up to the number of entries sent. `unchanged` is what remains after the
 * other two, so it also holds repeated ids and ids of which this company has no transaction.
 */
export interface Merged {
  success: true;
  updated: number;
  unchanged: number;
  skipped: number;
}

/** Entries without both ids, or whose rep is nobody's here, are skipped. */
export async function commitMerge({ companyId, actor }: Author, body: unknown): Promise<Merged> {
  const { entries: given } = fieldsOf(body);
  if (!Array.isArray(given) || given.length === 0) throw badRequest('entries[] is required');
  const entries = given
    .map(fieldsOf)
    .map((entry) => [readId(entry.transaction_id), readId(entry.sales_rep_id)] as const);
  return transaction(async (client) => {
    // The ids of reps come from the request, so they are checked against the reps read for this
    // company within the same transaction.
    const own = new Set((await readSalesReps(client, companyId)).map(({ id }) => id));
    // The map leaves one rep per transaction, the last one given: 7 to rep 1 and then 7 to rep 2
    // tags 7 with rep 2. The UPDATE needs that, because with two rows for one target PostgreSQL
    // doesn't say which one it uses.
    const tags = new Map(
      entries.filter(([id, rep]) => id !== null && rep !== null && own.has(rep)) as [number, number][],
    );
    const skipped = entries.filter(([id, rep]) => id === null || rep === null || !own.has(rep)).length;
    // Only rows whose rep really changes are held and updated, so the row count is the number of
    // changes. `IS DISTINCT FROM` also catches entries without a rep, which `<>` would miss.
    // Locking in the order of ids keeps two merges at once from waiting for each other in a
    // circle. The join on the company leaves transactions of others alone.
    const { rowCount: updated } = await client.query(
      `WITH held AS MATERIALIZED (
         SELECT entry.id, given.rep_id FROM unnest($2::integer[], $3::integer[]) AS given (id, rep_id)
           JOIN transactions entry ON entry.id = given.id AND company_id = $1
         WHERE sales_rep_id IS DISTINCT FROM given.rep_id ORDER BY entry.id FOR NO KEY UPDATE OF entry
       )
       UPDATE transactions SET sales_rep_id = rep_id, updated_at = now() FROM held WHERE transactions.id = held.id`,
      [companyId, [...tags.keys()], [...tags.values()]],
    );
    // Of 10 entries with 2 skipped and 5 updated, 3 are unchanged.
    const unchanged = entries.length - skipped - updated;
    const summary = `Tagged ${updated} transactions with sales rep (${unchanged} unchanged, ${skipped} skipped)`;
    auditChange(client, companyId, actor, 'qb_sales_rep_merge', 0, 'merge_applied', summary);
    // Takes the client of this transaction and is awaited before the callback ends, so it goes
    // together with the new tags.
    await invalidateReportCache(companyId, client);
    return { success: true, updated, unchanged, skipped };
  });
}
