// What agents are still to get, and the runs in which they were paid.
import { centsToDecimal, sumCents } from '../../../frame/common/money.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { EligibleBooking, ListedRun, PayoutPreview, PayoutRunDetail } from '../../common/payouts.ts';
import { agentShareSql, bookingNamesSql, expandMonthBound, reportDateSql } from '../booking-sql.ts';

/**
 * The raw texts of a query string. Any of them can be missing, so each is read or checked before
 * it is used.
 */
type Query = Record<string, string | undefined>;

/**
 * Shared by the bookings that are offered and those of a finished run, so both have the same
 * fields. It relies on the aliases `booking`, `supplier` and `guest`, which the statement around
 * it and `bookingNamesSql.joins` have to provide. A share that can't be worked out counts as 0.00,
 * so the sums never meet a null.
 */
const bookingColumns = `booking.id, booking_reference, travel_start, commission_period, gross_trip_cost, commission_amount,
  agent_commission_percent, supplier.name AS supplier_name, guest.customer_name AS guest_name,
  COALESCE(${agentShareSql}, 0.00) AS agent_owed`;

/** The agent's bookings whose commission is there and wasn't passed on, from one month of travel to another. */
export async function selectEligibleBookings(
  client: Runner,
  companyId: number,
  salesRepId: number,
  start: string | null,
  end: string | null,
): Promise<EligibleBooking[]> {
  // A null bound is no bound, and both bounds are inclusive. A booking without a report date is
  // found only when both are null, because a comparison with null is never true. The conditions on
  // status and run are repeated in `diagnoseEligibility` and have to change together with it.
  const { rows } = await client.query<EligibleBooking>(
    `SELECT ${bookingColumns} FROM travel_bookings booking ${bookingNamesSql.joins}
     WHERE booking.company_id = $1 AND booking.sales_rep_id = $2 AND status = 'commission_received'
       AND commission_payout_run_id IS NULL
       AND ($3::date IS NULL OR ${reportDateSql} >= $3) AND ($4::date IS NULL OR ${reportDateSql} <= $4)
     ORDER BY travel_start NULLS LAST, booking.id`,
    [companyId, salesRepId, start, end],
  );
  return rows;
}

export async function previewPayout(companyId: number, query: Query): Promise<PayoutPreview> {
  const repId = readId(query.sales_rep_id);
  if (repId === null) throw badRequest('sales_rep_id is required');
  // The flag tells the lower bound from the upper one.
  const [start, end] = [expandMonthBound(query.period_start, false), expandMonthBound(query.period_end, true)];
  // Asks for the company too, so a rep of another company is answered like one that doesn't exist.
  const { rows } = await database.query<PayoutPreview['sales_rep']>(
    'SELECT id, name, initials, vendor_id FROM sales_reps WHERE id = $1 AND company_id = $2',
    [repId, companyId],
  );
  if (!rows[0]) throw notFound('Sales rep not found');
  const bookings = await selectEligibleBookings(database, companyId, repId, start, end);
  const isBounded = start !== null || end !== null;
  // Without bounds the first list is already the full one, and a second query would only repeat
  // it. With bounds, the two counts show how many bookings the chosen months leave out, for
  // instance 2 of 5.
  const ofAllDates = isBounded ? await selectEligibleBookings(database, companyId, repId, null, null) : bookings;
  // The payout is added up in whole cents, which avoids the rounding errors of fractions. It
  // covers the bookings of the period only, whereas the last count covers all dates.
  return {
    sales_rep: rows[0],
    ...{ period_start: start, period_end: end, bookings, booking_count: bookings.length },
    base_payout: centsToDecimal(sumCents(bookings.map(({ agent_owed }) => agent_owed))),
    total_eligible_for_rep_all_dates: ofAllDates.length,
  };
}

/**
 * An unfinished SELECT: callers add a comma with one more column, then FROM with the alias `run`,
 * and `runJoins`, which brings `agent` and `bank`.
 */
const runSql = `SELECT run.*, agent.name AS sales_rep_name, agent.initials AS sales_rep_initials,
    bank.account_name AS bank_account_name, bank.account_number AS bank_account_number`;
/**
 * Left joins, so a run stays visible when its agent or bank account isn't found. The detail query
 * joins the payee through `agent`, so that join has to come after these.
 */
const runJoins = `LEFT JOIN sales_reps agent ON agent.id = run.sales_rep_id
  LEFT JOIN accounts bank ON bank.id = run.bank_account_id`;

export async function listPayouts(companyId: number, query: Query): Promise<ListedRun[]> {
  // A filter that is null lets everything through. An unreadable rep id therefore lists the runs
  // of all reps, and `||` instead of `??` makes a blank status mean any status.
  const { rows } = await database.query<ListedRun>(
    `${runSql}, (SELECT count(*) FROM travel_bookings WHERE commission_payout_run_id = run.id)::integer AS booking_count
     FROM commission_payout_runs run ${runJoins}
     WHERE run.company_id = $1 AND ($2::integer IS NULL OR sales_rep_id = $2) AND ($3::text IS NULL OR status = $3)
     ORDER BY payment_date DESC NULLS LAST, run.id DESC LIMIT 200`,
    [companyId, readId(query.sales_rep_id), query.status?.trim() || null],
  );
  return rows;
}

export async function loadPayoutRunDetail(companyId: number, runId: number): Promise<PayoutRunDetail | null> {
  // `concat_ws` leaves out nulls but not empty texts, which is why each part goes through NULLIF.
  // The city Reno and the state NV without street and zip give "Reno, NV", with no blank line or
  // trailing space. If all parts are empty, the address is null. The doubled backslash reaches SQL
  // as `\n`, a line break.
  const { rows } = await database.query<PayoutRunDetail>(
    `${runSql}, NULLIF(concat_ws(E'\\n', NULLIF(payee.address, ''), NULLIF(concat_ws(' ',
         NULLIF(concat_ws(', ', NULLIF(payee.city, ''), NULLIF(payee.state, '')), ''), NULLIF(payee.zip, '')), '')), '') AS payee_address
     FROM commission_payout_runs run ${runJoins} LEFT JOIN vendors payee ON payee.id = agent.vendor_id
     WHERE run.id = $1 AND run.company_id = $2`,
    [runId, companyId],
  );
  // Has to come before the next query, which looks for adjustments by the run alone. Only here is
  // it settled that the run belongs to the company.
  if (!rows[0]) return null;
  const { rows: adjustments } = await database.query<PayoutRunDetail['adjustments'][number]>(
    `SELECT adjustment.*, account_name AS expense_account_name
     FROM commission_payout_run_adjustments adjustment LEFT JOIN accounts account ON account.id = expense_account_id
     WHERE run_id = $1 ORDER BY adjustment.id`,
    [runId],
  );
  // Goes by the run and not by the status, so it shows the bookings of a run in any state.
  const { rows: bookings } = await database.query<EligibleBooking>(
    `SELECT ${bookingColumns} FROM travel_bookings booking ${bookingNamesSql.joins}
     WHERE booking.company_id = $1 AND commission_payout_run_id = $2
     ORDER BY commission_period NULLS LAST, travel_start NULLS LAST, booking.id`,
    [companyId, runId],
  );
  return { ...rows[0], adjustments, bookings };
}

/**
 * For callers that can't go on without the run: the null of `loadPayoutRunDetail` becomes an
 * error. A run of another company ends the same way.
 */
export async function requirePayoutRun(companyId: number, runId: number): Promise<PayoutRunDetail> {
  const run = await loadPayoutRunDetail(companyId, runId);
  if (!run) throw notFound('Payout run not found');
  return run;
}

/** Why bookings of an agent are offered for payment, or not. */
export async function diagnoseEligibility(companyId: number, query: Query) {
  const repId = readId(query.sales_rep_id);
  if (repId === null) throw badRequest('sales_rep_id required');
  // The last count uses the conditions of `selectEligibleBookings` without its dates. If it is
  // above zero while a period shows nothing, the dates are the reason. Bookings in
  // `missing_all_dates` drop out as soon as either bound is set. A received commission that is
  // already in a run counts in `status_received`, but not as eligible.
  const { rows: summary } = await database.query<Record<string, number>>(
    `SELECT count(*)::integer AS total_for_rep,
       (count(*) FILTER (WHERE status = 'booked'))::integer AS status_booked,
       (count(*) FILTER (WHERE status = 'commission_received'))::integer AS status_received,
       (count(*) FILTER (WHERE status = 'paid'))::integer AS status_paid,
       (count(*) FILTER (WHERE status = 'void'))::integer AS status_void,
       (count(*) FILTER (WHERE status NOT IN ('booked', 'commission_received', 'paid', 'void')))::integer AS status_other,
       count(commission_payout_run_id)::integer AS already_in_a_payout_run,
       (count(*) FILTER (WHERE synthesized_from_import))::integer AS synthesized_count,
       (count(*) FILTER (WHERE NOT synthesized_from_import))::integer AS manual_count,
       (count(*) FILTER (WHERE ${reportDateSql} IS NULL))::integer AS missing_all_dates,
       (count(*) FILTER (WHERE status = 'commission_received' AND commission_payout_run_id IS NULL))::integer
         AS eligible_no_date_filter
     FROM travel_bookings booking WHERE company_id = $1 AND sales_rep_id = $2`,
    [companyId, repId],
  );
  // At most 30 bookings, sorted by status, so a frequent status that sorts first can fill the
  // whole sample. The counts above are the complete picture.
  const { rows: sample } = await database.query(
    `SELECT id, status, synthesized_from_import, travel_start, travel_end, commission_period, commission_amount,
       agent_commission_percent, commission_payout_run_id, commission_received_date
     FROM travel_bookings WHERE company_id = $1 AND sales_rep_id = $2 ORDER BY status, id LIMIT 30`,
    [companyId, repId],
  );
  // The rep isn't looked up here: an id that this company doesn't have gives counts of 0 and an
  // empty sample, not an error.
  return { summary: summary[0], sample };
}
