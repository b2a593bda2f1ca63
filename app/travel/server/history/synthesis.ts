// Makes bookings of the commissions in an imported history, as one batch that can be taken back.

import { readDate } from '../../../frame/common/body-columns.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, readSnapshot, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdImports, insertBatch } from '../../../imports/server/batches/runs.ts';
import type { BookingStatus } from '../../common/bookings.ts';
import type { BookingCluster, SynthesisBatch } from '../../common/history.ts';
import { type Cluster, type CommissionEntry, findClusters, type KnownBooking } from './clusters.ts';
import { readCommissionAccounts } from './commission-accounts.ts';

/** Of `qb_import_batches`: the phases of a migration have the numbers before. */
export const synthesisPhase = 99;

const usualWindowDays = 60;

interface Names {
  reps: Map<number, { name: string; initials: string | null; percent: string | null }>;
  suppliers: Map<number, string>;
  customers: Map<number, string>;
}

/** What could become a booking. Nothing is written. */
export async function previewSynthesis(companyId: number, window: unknown): Promise<{ clusters: BookingCluster[] }> {
  const { accounts, incomeIds, ids } = await transaction((client) => readCommissionAccounts(client, companyId));
  const { rows: read } = await database.query<EntryRow>(entriesSql, [
    ...[companyId, ids, incomeIds, accounts.receivable, accounts.expense, accounts.payable],
  ]);
  const [known, names] = await Promise.all([readKnownBookings(companyId), readNames(companyId)]);
  const clusters = findClusters(read.map(entryOf), known, readId(window) ?? usualWindowDays, (repId) => {
    return names.reps.get(repId)?.percent ?? null;
  });
  return { clusters: clusters.map((cluster, place) => describe(cluster, place, names)) };
}

type EntryRow = Omit<CommissionEntry, 'income' | 'receivable' | 'expense' | 'payable'> &
  Record<'income' | 'receivable' | 'expense' | 'payable', string | null>;

const entryOf = (row: EntryRow): CommissionEntry => ({
  ...row,
  income: toCents(row.income) ?? 0,
  receivable: toCents(row.receivable) ?? 0,
  expense: toCents(row.expense) ?? 0,
  payable: toCents(row.payable) ?? 0,
});

/**
 * Checks to agents name the vendor who stands for them, and payments of suppliers them as a customer or vendor. What bookings and
 * payout runs have posted here is left out.
 */
const entriesSql = `
  WITH moved AS MATERIALIZED (
    SELECT transaction_id, min(class_id) AS class_id,
      min(entity_id) FILTER (WHERE entity_type = 'customer') AS customer_id,
      sum(credit - debit) FILTER (WHERE account_id = ANY ($3)) AS income,
      sum(debit - credit) FILTER (WHERE account_id = $4) AS receivable,
      sum(debit - credit) FILTER (WHERE account_id = $5) AS expense,
      sum(credit - debit) FILTER (WHERE account_id = $6) AS payable
    FROM transaction_entries WHERE company_id = $1 AND account_id = ANY ($2) GROUP BY transaction_id
  ), supplier AS MATERIALIZED (
    SELECT DISTINCT ON (lower(name)) value.id, lower(name) AS name
    FROM tracking_dimension_values value JOIN tracking_dimensions dimension ON dimension.id = dimension_id
    WHERE value.company_id = $1 AND dimension_key IN ('supplier', 'class')
    ORDER BY lower(name), dimension_key = 'supplier' DESC, value.id
  ), tagged AS MATERIALIZED (
    SELECT entity_id AS transaction_id, value_id
    FROM tracking_assignments assignment JOIN tracking_dimensions dimension ON dimension.id = dimension_id
    WHERE assignment.company_id = $1 AND entity_type = 'transaction' AND dimension_key = 'supplier'
  ), agent AS MATERIALIZED (
    SELECT DISTINCT ON (vendor_id) vendor_id, id FROM sales_reps WHERE company_id = $1 AND vendor_id IS NOT NULL ORDER BY vendor_id, id
  ), arrived AS MATERIALIZED (
    SELECT DISTINCT transaction_id FROM transaction_entries line JOIN accounts account ON account.id = account_id
    WHERE line.company_id = $1 AND debit > 0 AND (account_type = 'Bank' OR account_name ILIKE '%undeposited%')
    UNION
    SELECT transaction_id FROM invoices WHERE company_id = $1 AND transaction_id IS NOT NULL AND amount_paid >= total_amount
  )
  SELECT entry.id, transaction_date AS day, COALESCE(entry.sales_rep_id, agent.id) AS "repId",
    COALESCE(tagged.value_id, class.id, party.id) AS "supplierId",
    CASE WHEN entry.entity_type = 'customer' THEN entry.entity_id ELSE moved.customer_id END AS "customerId",
    income, receivable, expense, payable, arrived.transaction_id IS NOT NULL AS "hasArrived", booking_id AS "bookingId"
  FROM moved JOIN transactions entry ON entry.id = moved.transaction_id
    LEFT JOIN agent ON entity_type = 'vendor' AND vendor_id = entity_id
    LEFT JOIN tagged ON tagged.transaction_id = entry.id
    LEFT JOIN tracking_dimension_values class ON class.legacy_kind = 'class' AND class.legacy_id = COALESCE(moved.class_id, entry.class_id)
    LEFT JOIN customers ON entity_type = 'customer' AND customers.id = entity_id
    LEFT JOIN vendors ON entity_type = 'vendor' AND vendors.id = entity_id
    LEFT JOIN supplier party ON party.name = lower(COALESCE(customer_name, vendor_name))
    LEFT JOIN arrived ON arrived.transaction_id = entry.id
    LEFT JOIN travel_booking_entries made ON made.transaction_id = entry.id AND role = 'earned'
  WHERE NOT is_voided AND COALESCE(owner_type, '') NOT IN ('travel booking', 'commission payout run', 'voided transaction')`;

async function readKnownBookings(companyId: number): Promise<KnownBooking[]> {
  const { rows } = await database.query<Omit<KnownBooking, 'commission'> & { commission: string | null }>(
    `SELECT id, COALESCE(booked_commission, commission_amount) AS commission, agent_commission_percent AS percent,
       booked_commission IS NOT NULL AS "isReceivedHere", commission_payout_run_id IS NOT NULL AS "isPaidHere"
     FROM travel_bookings WHERE company_id = $1 AND synthesized_from_import`,
    [companyId],
  );
  return rows.map((row) => ({ ...row, commission: toCents(row.commission) ?? 0 }));
}

async function readNames(companyId: number): Promise<Names> {
  return readSnapshot(async (client) => {
    const { rows: reps } = await client.query<{
      id: number;
      name: string;
      initials: string | null;
      percent: string | null;
    }>('SELECT id, name, initials, default_commission_percent AS percent FROM sales_reps WHERE company_id = $1', [
      companyId,
    ]);
    const { rows: suppliers } = await client.query<{ id: number; name: string }>(
      'SELECT id, name FROM tracking_dimension_values WHERE company_id = $1',
      [companyId],
    );
    const { rows: customers } = await client.query<{ id: number; name: string }>(
      'SELECT id, customer_name AS name FROM customers WHERE company_id = $1',
      [companyId],
    );
    return {
      reps: new Map(reps.map(({ id, ...rep }) => [id, rep])),
      suppliers: new Map(suppliers.map(({ id, name }) => [id, name])),
      customers: new Map(customers.map(({ id, name }) => [id, name])),
    };
  });
}

function describe(cluster: Cluster, cluster_id: number, { reps, suppliers, customers }: Names): BookingCluster {
  const { repId, supplierId, customerId, earnedIds, receivedIds, paidIds } = cluster;
  const rep = reps.get(repId)!;
  const transaction_ids = [...new Set([...earnedIds, ...receivedIds, ...paidIds])];
  return {
    ...{ cluster_id, sales_rep_id: repId, sales_rep_name: rep.name, sales_rep_initials: rep.initials },
    supplier_value_id: supplierId,
    supplier_name: supplierId === null ? null : (suppliers.get(supplierId) ?? null),
    customer_id: customerId,
    customer_name: customerId === null ? null : (customers.get(customerId) ?? null),
    ...{ travel_start: cluster.firstDay, commission_period: cluster.lastDay },
    commission_amount: centsToDecimal(cluster.commission),
    agent_commission_percent: percentOf(cluster),
    status: statusOf(cluster),
    ...{ transaction_count: transaction_ids.length, transaction_ids, primary_transaction_id: earnedIds[0]! },
    earned_transaction_ids: earnedIds,
    ...{ received_transaction_ids: receivedIds, paid_transaction_ids: paidIds },
    commission_receipt_transaction_id: receivedIds[0] ?? null,
    commission_paid_date: cluster.paidDay,
    gross_trip_cost: null,
    skip: supplierId === null,
  };
}

const mostPercent = 999.99;

/** Null for what the column can't hold: a cluster may have caught an expense that has nothing to do with it. */
export function percentOf({ commission, share }: Pick<Cluster, 'commission' | 'share'>): string | null {
  if (commission <= 0 || share === null) return null;
  const percent = Math.round((share / commission) * 10_000) / 100;
  return percent >= 0 && percent <= mostPercent ? percent.toFixed(2) : null;
}

function statusOf({ receivedIds, paidIds }: Cluster): BookingStatus {
  if (receivedIds.length === 0) return 'booked';
  return paidIds.length > 0 ? 'paid' : 'commission_received';
}

export interface Synthesized {
  created: number;
  skipped: number;
  batch_id: number;
}

/** Writes the clusters that the user hasn't skipped. What names others' records, or entries that earn a booking by now, stays out. */
export function commitSynthesis(author: Author, body: unknown): Promise<Synthesized> {
  const { clusters } = fieldsOf(body);
  if (!Array.isArray(clusters) || clusters.length === 0) throw badRequest('clusters[] is required');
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
    const batchId = await insertBatch(client, author, batch, 'completed');
    const { rowCount: created } = await client.query(insertSql, [companyId, JSON.stringify(chosen), batchId]);
    await client.query('UPDATE qb_import_batches SET records_imported = $2 WHERE id = $1', [batchId, created]);
    const summary = `Made ${created} travel booking(s) of imported commissions`;
    auditChange(client, companyId, actor, 'travel_booking_synthesis_batch', batchId, 'create', summary);
    return { created, skipped: clusters.length - created, batch_id: batchId };
  });
}

const statuses: readonly unknown[] = ['booked', 'commission_received', 'paid'];

const readIds = (value: unknown): number[] => (Array.isArray(value) ? value.map((id) => readId(id) ?? 0) : []);

function rowOf(cluster: Record<string, unknown>) {
  const commission = toCents(cluster.commission_amount as string | number | null);
  const earned = readIds(cluster.earned_transaction_ids);
  const start = readDate(cluster.travel_start);
  const period = readDate(cluster.commission_period) ?? start;
  const percent = Number(cluster.agent_commission_percent ?? Number.NaN);
  if (commission === null || earned.length === 0 || start === null) return null;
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

/** Deletes the bookings of the batch. Entries and their reps stay, so that the bookings can be made again. */
export async function revertSynthesis(client: Transaction, author: Author, batchId: number): Promise<Reverted> {
  const { companyId, actor } = author;
  const { rows } = await client.query<{ id: number; is_settled: boolean }>(
    `SELECT id, booked_commission IS NOT NULL OR commission_payout_run_id IS NOT NULL AS is_settled
     FROM travel_bookings WHERE company_id = $1 AND synthesis_batch_id = $2 AND synthesized_from_import
     ORDER BY id FOR UPDATE`,
    [companyId, batchId],
  );
  const ids = rows.filter((row) => !row.is_settled).map(({ id }) => id);
  await client.query('DELETE FROM travel_bookings WHERE id = ANY ($1)', [ids]);
  const { rowCount } = await client.query(
    `UPDATE qb_import_batches SET status = 'rolled_back' WHERE id = $1 AND company_id = $2 AND import_phase = ${synthesisPhase}`,
    [batchId, companyId],
  );
  if (rowCount === 0) throw notFound('This batch is no longer there');
  const summary = `Reverted ${ids.length} synthesized booking(s)`;
  auditChange(client, companyId, actor, 'travel_booking_synthesis_batch', batchId, 'synthesis_reverted', summary);
  return { reverted: ids.length, kept: rows.length - ids.length };
}

/** Before an import is taken back: bookings that were made of its entries go with it, and a batch of bookings by its revert. */
export async function releaseBatch(
  client: Transaction,
  author: Author,
  { id: batchId, phase }: { id: number; phase: number },
): Promise<void> {
  if (phase === synthesisPhase) {
    await revertSynthesis(client, author, batchId);
    return;
  }
  const { rows } = await client.query<{ id: number; is_settled: boolean }>(
    `SELECT id, booked_commission IS NOT NULL OR commission_payout_run_id IS NOT NULL AS is_settled
     FROM travel_bookings
     WHERE company_id = $1 AND synthesized_from_import AND id IN (
       SELECT booking_id FROM travel_booking_entries made JOIN transactions entry ON entry.id = made.transaction_id
       WHERE role = 'earned' AND import_batch_id = $2
     ) ORDER BY id FOR UPDATE`,
    [author.companyId, batchId],
  );
  const settled = rows.filter((row) => row.is_settled).length;
  if (settled > 0)
    throw new Refusal(
      409,
      `Commissions of ${countOf(settled, 'booking')} made of this import were received or paid here. Take these payments back first.`,
    );
  await client.query('DELETE FROM travel_bookings WHERE id = ANY ($1)', [rows.map(({ id }) => id)]);
}
