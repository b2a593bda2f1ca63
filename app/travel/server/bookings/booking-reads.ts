// Lists and summaries of bookings, and what stands behind them in the journal.
import { centsToDecimal, sumCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { journalFor } from '../../../ledger/server/journal/journal-view.ts';
import type { DiagnosedBooking, DiagnosedEntry, ListedBooking } from '../../common/bookings.ts';
import { agentShareSql, bookingNamesSql, expandMonthBound, houseKeepSql, reportDateSql } from '../booking-sql.ts';
import { synthesisPhase } from '../history/synthesis.ts';

type Query = Record<string, string | undefined>;

/**
 * PostgreSQL puts nulls first when sorting downwards, so NULLS LAST keeps bookings without a start
 * day from heading the list. Queries that use this must name the bookings `booking`.
 */
const newestFirst = 'booking.travel_start DESC NULLS LAST, booking.created_at DESC';

/**
 * A filter that is missing from the query is bound as null, and its `IS NULL` test then lets each
 * row pass, so one statement serves all combinations. Without a status filter, void bookings are
 * listed too.
 */
export async function listBookings(companyId: number, query: Query): Promise<ListedBooking[]> {
  // 'booked, void' becomes ['booked', 'void']. A missing value or ',,' leaves an empty list, which
  // is bound as null below, since `= ANY` of an empty array would match no booking at all.
  const statuses = (query.status ?? '')
    .split(',')
    .map((status) => status.trim())
    .filter(Boolean);
  // A backslash would otherwise take the next wildcard its meaning.
  const search = query.q?.trim().replaceAll('\\', '\\\\');
  // Ten values are bound either way, and PostgreSQL refuses a value that the statement doesn't
  // mention. So without a search $10 still appears, as a test that is true for null, with a cast
  // to give it a type.
  const searched = search
    ? 'AND (booking.booking_reference ILIKE $10 OR guest.customer_name ILIKE $10)'
    : 'AND $10::text IS NULL';
  // The inner query filters and cuts off at the limit, and only the rows that remain are joined to
  // their names. The order is given twice: inside it decides which rows survive the limit, outside
  // it is needed because a join promises no order. The guest is joined inside only for a search,
  // with LEFT JOIN, so that a booking without a customer can still be found by its reference. A
  // missing limit means 500, and 20000 is cut to 10,000.
  const { rows } = await database.query<ListedBooking>(
    `SELECT booking.*, ${bookingNamesSql.columns}, commission_received_date AS received_date,
       commission_paid_date AS paid_date
     FROM (
       SELECT booking.* FROM travel_bookings booking
         ${search ? 'LEFT JOIN customers guest ON guest.id = booking.customer_id' : ''}
       WHERE booking.company_id = $1 AND ($2::text[] IS NULL OR status = ANY ($2))
         AND ($3::integer IS NULL OR sales_rep_id = $3) AND ($4::integer IS NULL OR supplier_value_id = $4)
         AND ($5::date IS NULL OR commission_period >= $5) AND ($6::date IS NULL OR commission_period <= $6)
         AND ($7::date IS NULL OR travel_start >= $7) AND ($8::date IS NULL OR travel_start <= $8)
         ${searched}
       ORDER BY ${newestFirst} LIMIT $9
     ) booking ${bookingNamesSql.joins}
     ORDER BY ${newestFirst}`,
    [
      companyId,
      statuses.length > 0 ? statuses : null,
      readId(query.sales_rep_id),
      readId(query.supplier_value_id),
      ...[expandMonthBound(query.period_start, false), expandMonthBound(query.period_end, true)],
      ...[expandMonthBound(query.travel_from, false), expandMonthBound(query.travel_to, true)],
      Math.min(readId(query.limit) ?? 500, 10_000),
      search ? `%${search}%` : null,
    ],
  );
  return rows;
}

/**
 * Only the money columns that get totalled; the rows carry more. Naming just these lets `keyof`
 * keep other columns out of `total`.
 */
interface SummarizedBooking {
  gross_trip_cost: string | null;
  commissionable_amount: string | null;
  commission_amount: string | null;
  agent_share: string | null;
  meridale_keep: string | null;
}

/**
 * Void bookings count neither in the list nor in the totals. A customer of another company matches
 * nothing and gives an empty list, not a refusal.
 */
export async function summarizeCustomer(companyId: number, customerId: number | null) {
  if (customerId === null) throw badRequest('customerId required');
  const { rows: bookings } = await database.query<SummarizedBooking>(
    `SELECT booking.id, booking_reference, travel_start, commission_period, gross_trip_cost, commissionable_amount,
       commission_amount, agent_commission_percent, status, commission_received_date, commission_paid_date,
       supplier.name AS supplier_name, agent.name AS agent_name, agent.initials AS agent_initials,
       ${agentShareSql} AS agent_share, ${houseKeepSql} AS meridale_keep
     FROM travel_bookings booking ${bookingNamesSql.joins}
     WHERE booking.company_id = $1 AND booking.customer_id = $2 AND status <> 'void'
     ORDER BY ${newestFirst}`,
    [companyId, customerId],
  );
  // Adds up the very rows that are returned, in cents, so the totals agree with the list beside
  // them. That holds because the query has no limit.
  const total = (column: keyof SummarizedBooking) =>
    centsToDecimal(sumCents(bookings.map((booking) => booking[column])));
  return {
    booking_count: bookings.length,
    gross_total: total('gross_trip_cost'),
    commissionable_total: total('commissionable_amount'),
    commission_total: total('commission_amount'),
    agent_share_total: total('agent_share'),
    meridale_keep_total: total('meridale_keep'),
    bookings,
  };
}

/** The booking with its entries, as the caller may read them. */
export async function diagnoseBooking(companyId: number, role: string, id: number): Promise<DiagnosedBooking> {
  // The company stands in the condition next to the id, so another company's booking is answered
  // just like one that doesn't exist.
  const { rows } = await database.query<DiagnosedBooking['booking'] & Record<string, number | null>>(
    `SELECT booking.*, supplier.name AS supplier_name, agent.name AS sales_rep_name,
       agent.initials AS sales_rep_initials, guest.customer_name AS guest_name
     FROM travel_bookings booking ${bookingNamesSql.joins} WHERE booking.id = $1 AND booking.company_id = $2`,
    [id, companyId],
  );
  const [booking] = rows;
  if (!booking) throw notFound('Booking not found');
  // The caller's role decides which relations are read. Both queries below must take theirs from
  // this same object, or entries and lines could come from different views.
  const journal = journalFor(role);
  // Either link may be null. With neither, the array is empty, both queries find nothing and
  // `transactions` is an empty list. The order here is also the order of the answer, by
  // `array_position`.
  const linked = [booking.transaction_id, booking.commission_receipt_transaction_id].filter((each) => each !== null);
  const { rows: entries } = await database.query<DiagnosedEntry>(
    `SELECT entry.id, transaction_date, description, transaction_type, reference_number, total_amount, sales_rep_id
     FROM ${journal.entries} entry WHERE id = ANY ($1) AND company_id = $2 ORDER BY array_position($1, entry.id)`,
    [linked, companyId],
  );
  const { rows: lines } = await database.query<DiagnosedEntry['entries'][number] & { transaction_id: number }>(
    `SELECT line.id, transaction_id, account_id, account_number, account_name, account_type, debit, credit, memo
     FROM ${journal.lines} line JOIN accounts account ON account.id = account_id
     WHERE transaction_id = ANY ($1) AND line.company_id = $2 ORDER BY line.id`,
    [linked, companyId],
  );
  // The lines of both entries come in one query and are dealt out by entry here. An entry without
  // lines gets an empty list.
  const ofEntry = Map.groupBy(lines, (line) => line.transaction_id);
  // `transaction_id` was selected only for the grouping, so it is taken off each line before it
  // goes out.
  const transactions = entries.map((entry) => ({
    ...entry,
    entries: (ofEntry.get(entry.id) ?? []).map(({ transaction_id: _, ...line }) => line),
  }));
  return { booking, transactions };
}

export async function diagnoseBookings(companyId: number) {
  // The counts overlap: a booking without agent and supplier is in both of those. A null amount
  // counts as zero. Without GROUP BY there is one row even for a company without bookings, so
  // `summary[0]` exists, with null dates.
  const { rows: summary } = await database.query<Record<string, unknown>>(
    `SELECT count(*)::integer AS total_bookings,
       (count(*) FILTER (WHERE synthesized_from_import))::integer AS synthesized_count,
       (count(*) FILTER (WHERE NOT synthesized_from_import))::integer AS manual_count,
       (count(*) FILTER (WHERE sales_rep_id IS NULL))::integer AS missing_sales_rep,
       (count(*) FILTER (WHERE supplier_value_id IS NULL))::integer AS missing_supplier,
       (count(*) FILTER (WHERE COALESCE(commission_amount, 0) = 0))::integer AS zero_commission,
       (count(*) FILTER (WHERE COALESCE(gross_trip_cost, 0) = 0))::integer AS zero_gross,
       (count(*) FILTER (WHERE ${reportDateSql} IS NULL))::integer AS no_date_at_all,
       min(COALESCE(commission_period, travel_end, travel_start)) AS earliest_date,
       max(COALESCE(commission_period, travel_end, travel_start)) AS latest_date,
       COALESCE(sum(commission_amount), 0.00) AS total_commission_all_time,
       COALESCE(sum(gross_trip_cost), 0.00) AS total_gross_all_time
     FROM travel_bookings booking WHERE company_id = $1 AND status <> 'void'`,
    [companyId],
  );
  // LEFT JOIN keeps batches without bookings, and counting `booking.id` gives them 0 where
  // `count(*)` would give 1. Void bookings are counted here but not in the summary: a batch of
  // three with one void shows 3, while the summary counts 2 of them.
  const { rows: batches } = await database.query(
    `SELECT batch.id, batch_name, import_date AS created_at, batch.status, count(booking.id)::integer AS booking_count,
       COALESCE(sum(commission_amount), 0.00) AS total_commission
     FROM qb_import_batches batch LEFT JOIN travel_bookings booking ON synthesis_batch_id = batch.id
     WHERE batch.company_id = $1 AND import_phase = ${synthesisPhase}
     GROUP BY batch.id ORDER BY import_date DESC, batch.id DESC LIMIT 10`,
    [companyId],
  );
  return { summary: summary[0], batches };
}
