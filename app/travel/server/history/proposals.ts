// Proposes bookings for the commissions in an imported history. Which entries belong together is up to `clusters.ts`.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { database, readSnapshot, transaction } from '../../../frame/server/database.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { BookingStatus } from '../../common/bookings.ts';
import type { BookingCluster } from '../../common/history.ts';
import { type Cluster, type CommissionEntry, findClusters, type KnownBooking } from './clusters.ts';
import { readCommissionAccounts } from './commission-accounts.ts';

/**
 * Stands in when `readId` makes nothing of the window that the request asks for, so a missing or
 * unreadable value doesn't fail the preview.
 */
const usualWindowDays = 60;

/**
 * Lookups by id, filled once for each preview by `readNames`, so that `describe` needs no query
 * per cluster. The percent of a rep is the agent's default one, which `findClusters` can ask for
 * through a callback.
 */
interface Names {
  reps: Map<number, { name: string; initials: string | null; percent: string | null }>;
  suppliers: Map<number, string>;
  customers: Map<number, string>;
}

/** What could become a booking. Nothing is written. */
export async function previewSynthesis(companyId: number, window: unknown): Promise<{ clusters: BookingCluster[] }> {
  const { accounts, incomeIds, ids } = await transaction((client) => readCommissionAccounts(client, companyId));
  // The order of these values is that of $1 to $6 in `entriesSql`: company, all commission
  // accounts, those of income, then receivable, expense and payable. The first list decides which
  // lines are read at all, the others into which sum a line goes.
  const { rows: read } = await database.query<EntryRow>(entriesSql, [
    ...[companyId, ids, incomeIds, accounts.receivable, accounts.expense, accounts.payable],
  ]);
  const [known, names] = await Promise.all([readKnownBookings(companyId), readNames(companyId)]);
  // Bookings that an earlier synthesis made go in beside the entries. The callback gives a rep's
  // default percent, or null where the rep has none.
  const clusters = findClusters(read.map(entryOf), known, readId(window) ?? usualWindowDays, (repId) => {
    return names.reps.get(repId)?.percent ?? null;
  });
  // The place in this list, from 0, becomes the `cluster_id`. It is no id of a stored record, and
  // another window can give the same number to another cluster.
  return { clusters: clusters.map((cluster, place) => describe(cluster, place, names)) };
}

/**
 * The four sums come from the database as text, and as null where a transaction has no line on the
 * account in question, because a sum over no rows is null in SQL.
 */
type EntryRow = Omit<CommissionEntry, 'income' | 'receivable' | 'expense' | 'payable'> &
  Record<'income' | 'receivable' | 'expense' | 'payable', string | null>;

/**
 * Turns the sums into whole cents, with 0 for an account that the transaction doesn't touch. The
 * query takes credit minus debit for income and payable, and debit minus credit for receivable and
 * expense, so an ordinary posting is positive in all four and a reversal negative.
 */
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

/**
 * Reads only bookings that were made of imported entries, not those entered by hand.
 * `isReceivedHere` and `isPaidHere` look at the same two columns by which `holdBookings` in
 * `synthesis.ts` calls a booking settled. The commission that was booked goes before the one that
 * was expected.
 */
async function readKnownBookings(companyId: number): Promise<KnownBooking[]> {
  const { rows } = await database.query<Omit<KnownBooking, 'commission'> & { commission: string | null }>(
    `SELECT id, COALESCE(booked_commission, commission_amount) AS commission, agent_commission_percent AS percent,
       booked_commission IS NOT NULL AS "isReceivedHere", commission_payout_run_id IS NOT NULL AS "isPaidHere"
     FROM travel_bookings WHERE company_id = $1 AND synthesized_from_import`,
    [companyId],
  );
  return rows.map((row) => ({ ...row, commission: toCents(row.commission) ?? 0 }));
}

/**
 * Loads the whole lists of the company instead of the ids in use. The suppliers are the values of
 * all dimensions, because `entriesSql` may also settle on a value of the dimension `class` as the
 * supplier.
 */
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

/**
 * Puts a cluster into the shape that the client gets. `rowOf` in `synthesis.ts` reads the same
 * field names when the client sends the clusters back, so a name that changes here has to change
 * there too.
 */
function describe(cluster: Cluster, cluster_id: number, { reps, suppliers, customers }: Names): BookingCluster {
  const { repId, supplierId, customerId, earnedIds, receivedIds, paidIds } = cluster;
  // Counts on the rep being among those that `readNames` loaded. Suppliers and customers may be
  // missing and then have a null name, but a cluster can't do without its rep.
  const rep = reps.get(repId)!;
  // One transaction can stand in several lists, and is counted once. With 7 earned, and 7 and 9
  // received, the ids are 7 and 9 and the count is 2.
  const transaction_ids = [...new Set([...earnedIds, ...receivedIds, ...paidIds])];
  // The first earned and the first received entry stand for their lists, as they do in the booking
  // that `insertSql` writes. A cluster without a supplier starts out as skipped, because
  // `insertSql` makes no booking without one.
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

/**
 * Shared with `rowOf` in `synthesis.ts`, so that a percent is held to the same limit when it is
 * proposed and when it comes back from the client.
 */
export const mostPercent = 999.99;

/** Null for what the column can't hold: a cluster may have caught an expense that has nothing to do with it. */
export function percentOf({ commission, share }: Pick<Cluster, 'commission' | 'share'>): string | null {
  // A commission of zero would divide by zero, and a negative one would turn the sign of the
  // result.
  if (commission <= 0 || share === null) return null;
  // Rounds to two decimals: a share of 10000 cents in a commission of 30000 gives 3333.33, rounded
  // 3333, and so 33.33.
  const percent = Math.round((share / commission) * 10_000) / 100;
  // A share of 5000 cents in a commission of 100 would be 5000 percent and gives null, as a
  // negative share does. Zero is a valid percent and stays.
  return percent >= 0 && percent <= mostPercent ? percent.toFixed(2) : null;
}

/**
 * What was received decides first: a cluster with payments to the agent but no receipt is still
 * `booked`. Only with both is it `paid`.
 */
function statusOf({ receivedIds, paidIds }: Cluster): BookingStatus {
  if (receivedIds.length === 0) return 'booked';
  return paidIds.length > 0 ? 'paid' : 'commission_received';
}
