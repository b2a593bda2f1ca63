// Makes bookings of what was proposed, as one batch that can be taken back.
import { readDate } from '../../../frame/common/body-columns.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdImports, insertBatch } from '../../../imports/server/batches/runs.ts';
import type { SynthesisBatch } from '../../common/history.ts';
import { mostPercent } from './proposals.ts';

/** Of `qb_import_batches`: the phases of a migration have the numbers before. */
export const synthesisPhase = 99;

/**
 * `skipped` is every cluster sent that gave no booking, whatever the reason: the user skipped it,
 * `rowOf` couldn't read it, or `insertSql` refused it.
 */
export interface Synthesized {
  created: number;
  skipped: number;
  batch_id: number;
}

/** Writes the clusters that the user hasn't skipped. What names others' records, or entries that earn a booking by now, stays out. */
export function commitSynthesis(author: Author, body: unknown): Promise<Synthesized> {
  const { clusters } = fieldsOf(body);
  if (!Array.isArray(clusters) || clusters.length === 0) throw badRequest('clusters[] is required');
  // Only a literal `true` skips a cluster. One without the field is taken. Clusters that `rowOf`
  // can't use drop out silently here and show up only in the count of skipped ones.
  const chosen = clusters
    .map(fieldsOf)
    .filter(({ skip }) => skip !== true)
    .map(rowOf)
    .filter((row) => row !== null);
  if (chosen.length === 0) throw badRequest('Nothing to commit — all clusters are skipped');
  const { companyId, actor } = author;
  return transaction(async (client) => {
    await holdImports(client, companyId);
    const name = `Travel bookings of the history, ${formatDateOnPaper(todayLocal())}`;
    const batch = { name, platform: null, phase: synthesisPhase };
    // The batch comes first because each booking carries its id. It can be `completed` from the
    // start, since batch and bookings are written in one transaction.
    const batchId = await insertBatch(client, author, batch, 'completed');
    // The statement draws the ids of the bookings before it inserts them, so that their entries
    // can be linked and checked beforehand. One entry that is not of this company, belongs to a
    // travel booking or payout run, or already earns a booking refuses its whole cluster, while
    // the others go on. An unknown rep, supplier or customer has the same effect. It ends by
    // selecting the new bookings, so the row count is that of bookings and not of entries.
    const { rowCount: created } = await client.query(insertSql, [companyId, JSON.stringify(chosen), batchId]);
    // How many bookings there are is known only now, after refused clusters have dropped out.
    await client.query('UPDATE qb_import_batches SET records_imported = $2 WHERE id = $1', [batchId, created]);
    const summary = `Made ${created} travel booking(s) of imported commissions`;
    auditChange(client, companyId, actor, 'travel_booking_synthesis_batch', batchId, 'create', summary);
    return { created, skipped: clusters.length - created, batch_id: batchId };
  });
}

/**
 * What a cluster may ask for. Any other status, or none, becomes `booked` in `rowOf`.
 */
const statuses: readonly unknown[] = ['booked', 'commission_received', 'paid'];

/**
 * An id that can't be read becomes 0 instead of being dropped. No transaction is found for it, so
 * `insertSql` refuses the cluster, where dropping it would make a booking that lacks one of its
 * entries. Anything but a list counts as an empty one.
 */
const readIds = (value: unknown): number[] => (Array.isArray(value) ? value.map((id) => readId(id) ?? 0) : []);

/**
 * Reads one cluster that the client sent back, trusting none of its types. The keys of the result
 * have to be the column names that `insertSql` lists for `json_to_recordset`: a key that isn't
 * listed there is ignored, and a listed one that is missing here arrives as null.
 */
function rowOf(cluster: Record<string, unknown>) {
  const commission = toCents(cluster.commission_amount as string | number | null);
  const earned = readIds(cluster.earned_transaction_ids);
  const start = readDate(cluster.travel_start);
  const period = readDate(cluster.commission_period) ?? start;
  // `Number(null)` would be 0 and give the agent nothing. NaN fails both comparisons below and
  // ends as null, and for null `insertSql` takes the default percent of the rep.
  const percent = Number(cluster.agent_commission_percent ?? Number.NaN);
  // A booking can't do without an amount, an earning entry and a day. The check of the start also
  // makes sure of the period, which falls back to it.
  if (commission === null || earned.length === 0 || start === null) return null;
  // The period is kept as the first day of its month: 2024-03-17 becomes 2024-03-01. A percent
  // outside 0 to `mostPercent` becomes null instead of failing the whole batch.
  return {
    sales_rep_id: readId(cluster.sales_rep_id),
    supplier_value_id: readId(cluster.supplier_value_id),
    customer_id: readId(cluster.customer_id),
    ...{ travel_start: start, commission_period: period!.replace(/\d\d$/, '01') },
    commission_amount: centsToDecimal(commission),
    agent_commission_percent: percent >= 0 && percent <= mostPercent ? percent : null,
    status: statuses.includes(cluster.status) ? cluster.status : 'booked',
    commission_paid_date: readDate(cluster.commission_paid_date),
    ...{ earned, received: readIds(cluster.received_transaction_ids), paid: readIds(cluster.paid_transaction_ids) },
  };
}

/** An entry earns one booking, and a check may have paid many. Without a percent the agent's usual one counts. */
const insertSql = `
  WITH given AS MATERIALIZED (
    SELECT nextval('travel_bookings_id_seq')::integer AS id, given.* FROM json_to_recordset($2) AS given (
      sales_rep_id integer, supplier_value_id integer, customer_id integer, travel_start date, commission_period date,
      commission_amount numeric, agent_commission_percent numeric, status text, commission_paid_date date,
      earned integer[], received integer[], paid integer[]
    )
  ), named AS MATERIALIZED (
    SELECT id AS booking_id, entry_id, 'earned' AS role FROM given, unnest(earned) entry_id
    UNION SELECT id, entry_id, 'received' FROM given, unnest(received) entry_id
    UNION SELECT id, entry_id, 'paid' FROM given, unnest(paid) entry_id
  ), refused AS MATERIALIZED (
    SELECT DISTINCT booking_id FROM named LEFT JOIN transactions entry ON entry.id = entry_id AND company_id = $1
    WHERE entry.id IS NULL OR owner_type IN ('travel booking', 'commission payout run')
      OR role = 'earned' AND EXISTS (
        SELECT FROM travel_booking_entries made WHERE made.transaction_id = entry_id AND made.role = 'earned'
      )
  ), booking AS (
    INSERT INTO travel_bookings (
      id, company_id, customer_id, sales_rep_id, supplier_value_id, travel_start, commission_period, commission_amount,
      agent_commission_percent, status, commission_paid_date, transaction_id, commission_receipt_transaction_id,
      synthesized_from_import, synthesis_batch_id
    )
    SELECT given.id, $1, customer_id, rep.id, supplier_value_id, travel_start, commission_period, commission_amount,
      COALESCE(agent_commission_percent, default_commission_percent), given.status, commission_paid_date, earned[1], received[1],
      TRUE, $3
    FROM given JOIN sales_reps rep ON rep.id = sales_rep_id AND rep.company_id = $1
    WHERE given.id NOT IN (SELECT booking_id FROM refused)
      AND EXISTS (
        SELECT FROM tracking_dimension_values value JOIN tracking_dimensions dimension ON dimension.id = dimension_id
        WHERE value.id = supplier_value_id AND value.company_id = $1 AND dimension_key IN ('supplier', 'class')
      )
      AND (customer_id IS NULL OR EXISTS (SELECT FROM customers WHERE id = customer_id AND company_id = $1))
    RETURNING id
  ), entry AS (
    INSERT INTO travel_booking_entries (booking_id, transaction_id, role)
    SELECT booking_id, entry_id, role FROM named JOIN booking ON booking.id = booking_id
  )
  SELECT id FROM booking`;

export async function listBatches(companyId: number): Promise<SynthesisBatch[]> {
  // Counts the bookings that are still there, so the number falls when a batch is reverted, while
  // the batch itself remains on the list. The join to the users is a left one: a batch whose user
  // isn't found is listed without a name. At most the 50 newest are returned.
  const { rows } = await database.query<SynthesisBatch>(
    `SELECT batch.id, batch_name, batch.status, import_date AS created_at, username AS created_by_name, (
       SELECT count(*) FROM travel_bookings WHERE synthesis_batch_id = batch.id AND synthesized_from_import
     )::integer AS active_booking_count
     FROM qb_import_batches batch LEFT JOIN users ON users.id = imported_by
     WHERE batch.company_id = $1 AND import_phase = ${synthesisPhase}
     ORDER BY import_date DESC, batch.id DESC LIMIT 50`,
    [companyId],
  );
  return rows;
}

export interface Reverted {
  reverted: number;
  /** Their commission was received or paid here since. */
  kept: number;
}

/**
 * Deletes the bookings of the batch. Entries and their reps stay, so that the bookings can be made again. As long as some are kept,
 * the batch stays on the list: they can go once their payments were taken back.
 */
export async function revertSynthesis(client: Transaction, author: Author, batchId: number): Promise<Reverted> {
  const { companyId, actor } = author;
  // The condition is a piece of SQL in which $2 is the id of the batch. The bookings are locked
  // before any is deleted.
  const { settled, free } = await holdBookings(client, companyId, batchId, 'synthesis_batch_id = $2');
  await client.query('DELETE FROM travel_bookings WHERE id = ANY ($1)', [free]);
  // The status changes only when nothing was kept. Otherwise it is set to itself, so that the row
  // still counts as updated and a count of 0 can only mean that this company has no such batch.
  const { rowCount } = await client.query(
    `UPDATE qb_import_batches SET status = CASE WHEN $3 THEN 'rolled_back' ELSE status END
     WHERE id = $1 AND company_id = $2 AND import_phase = ${synthesisPhase}`,
    [batchId, companyId, settled.length === 0],
  );
  // Comes after the DELETE, and counts on the caller's transaction being rolled back by the error.
  if (rowCount === 0) throw notFound('This batch is no longer there');
  const summary = `Reverted ${countOf(free.length, 'synthesized booking')}`;
  auditChange(client, companyId, actor, 'travel_booking_synthesis_batch', batchId, 'synthesis_reverted', summary);
  return { reverted: free.length, kept: settled.length };
}

/** Before an import is taken back: bookings that were made of its entries go with it, and a batch of bookings by its revert. */
export async function releaseBatch(
  client: Transaction,
  author: Author,
  { id: batchId, phase }: { id: number; phase: number },
): Promise<void> {
  // A batch of bookings has no imported entries to look for. Its bookings are found by
  // `synthesis_batch_id`, and settled ones are kept as in any revert.
  if (phase === synthesisPhase) {
    await revertSynthesis(client, author, batchId);
    return;
  }
  // Goes by the entries that earn a booking. One that merely has a receipt or a payment from this
  // import, but was earned by an entry of another, isn't touched.
  const { settled, free } = await holdBookings(
    client,
    author.companyId,
    batchId,
    `id IN (
       SELECT booking_id FROM travel_booking_entries made JOIN transactions entry ON entry.id = made.transaction_id
       WHERE role = 'earned' AND import_batch_id = $2
     )`,
  );
  // All or nothing, unlike `revertSynthesis`: with one settled booking among ten, none is deleted
  // and the import stays.
  if (settled.length > 0)
    throw new Refusal(
      409,
      `Commissions of ${countOf(settled.length, 'booking')} made of this import were received or paid here. Take these payments back first.`,
    );
  await client.query('DELETE FROM travel_bookings WHERE id = ANY ($1)', [free]);
}

/** Locks the bookings that belong to a batch, and tells which ones have money of their own. */
async function holdBookings(client: Transaction, companyId: number, batchId: number, isOfBatch: string) {
  // The locks last until the transaction ends, so no payment can be recorded on a booking between
  // this check and its deletion. They are taken in the order of ids, so that two calls at once
  // don't block each other. `isOfBatch` becomes part of the statement and must be fixed text from
  // the code, never input. Bookings entered by hand are left out whatever the condition says.
  const { rows } = await client.query<{ id: number; is_settled: boolean }>(
    `SELECT id, booked_commission IS NOT NULL OR commission_payout_run_id IS NOT NULL AS is_settled
     FROM travel_bookings WHERE company_id = $1 AND synthesized_from_import AND ${isOfBatch} ORDER BY id FOR UPDATE`,
    [companyId, batchId],
  );
  const idsOf = (isSettled: boolean) => rows.filter((row) => row.is_settled === isSettled).map(({ id }) => id);
  return { settled: idsOf(true), free: idsOf(false) };
}
