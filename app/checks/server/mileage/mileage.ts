// The log of the trips that a business drives, each with what it takes off the taxable income. It stands beside the books: a
// trip posts nothing until its expense is recorded.
import { type BodyColumns, readColumns, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Actor, type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { paginationOf, readPaging } from '../../../frame/server/paging.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import {
  type MileageList,
  type MileageTotals,
  mileageRateOn,
  readDistance,
  type Trip,
  tripDeduction,
} from '../../common/mileage.ts';

export type TripRow = Omit<Trip, 'customer_name' | 'updated_at'> & {
  expense_transaction_id: number | null;
  updated_at: Date;
};

export const missingTrip = 'Mileage log not found';

/** The trips that match, newest first: all of them, or the page that the query names. */
export async function readMileage(companyId: number, query: Record<string, string | undefined>): Promise<MileageList> {
  const customer = readReference(query.customer_id);
  const filters = [companyId, readDate(query.start_date), readDate(query.end_date), query.category || null, customer];
  const {
    rows: [totals],
  } = await database.query<MileageTotals>(
    `SELECT count(*)::integer AS total_trips, COALESCE(sum(distance), 0)::float AS total_miles,
       COALESCE(sum(deductible_amount), 0)::float AS total_deductible,
       count(*) FILTER (WHERE category = 'business')::integer AS business_trips,
       COALESCE(sum(distance) FILTER (WHERE category = 'business'), 0)::float AS business_miles,
       COALESCE(sum(deductible_amount) FILTER (WHERE category = 'business'), 0)::float AS business_deductible
     FROM mileage_logs trip WHERE ${matches}`,
    filters,
  );
  const paging = query.page === undefined ? null : readPaging(query);
  const { rows } = await database.query<Trip>(
    `SELECT trip.*, customer_name, expense_created AND expense.is_voided IS NOT TRUE AS expense_created
     FROM mileage_logs trip
       LEFT JOIN customers customer ON customer.id = customer_id
       LEFT JOIN transactions expense ON expense.id = expense_transaction_id
     WHERE ${matches}
     ORDER BY trip_date DESC, trip.id DESC LIMIT $6 OFFSET $7`,
    [...filters, paging?.pageSize ?? null, paging ? (paging.page - 1) * paging.pageSize : 0],
  );
  const summary = { ...totals!, irs_rate: mileageRateOn(todayLocal()) };
  return { logs: rows, summary, ...(paging && { pagination: paginationOf(paging, summary.total_trips) }) };
}

const matches = `trip.company_id = $1
  AND ($2::date IS NULL OR trip_date >= $2) AND ($3::date IS NULL OR trip_date <= $3)
  AND ($4::text IS NULL OR category = $4) AND ($5::integer IS NULL OR customer_id = $5)`;

/** A calendar year for whoever files its taxes. */
export async function summarizeMileage(companyId: number, askedYear: string | undefined) {
  const year = Number(askedYear) || Number(todayLocal().slice(0, 4));
  if (!Number.isInteger(year) || year < 1900 || year > 9999) throw badRequest('The year must have four digits');
  const days = [companyId, `${year}-01-01`, `${year}-12-31`];
  const [categories, months] = await Promise.all([
    database.query(
      `SELECT category, count(*)::integer AS trip_count, sum(distance)::float AS total_miles,
         sum(deductible_amount)::float AS total_deductible, avg(distance)::float AS avg_distance,
         min(trip_date) AS first_trip, max(trip_date) AS last_trip
       FROM mileage_logs WHERE company_id = $1 AND trip_date BETWEEN $2 AND $3
       GROUP BY category ORDER BY sum(distance) DESC, category`,
      days,
    ),
    database.query(
      `SELECT extract(month FROM trip_date)::integer AS month, count(*)::integer AS trip_count,
         sum(distance)::float AS total_miles, sum(deductible_amount)::float AS total_deductible
       FROM mileage_logs WHERE company_id = $1 AND trip_date BETWEEN $2 AND $3 AND category = 'business'
       GROUP BY 1 ORDER BY 1`,
      days,
    ),
  ]);
  const irs_rate = mileageRateOn(`${year}-12-31`);
  return { year, irs_rate, by_category: categories.rows, monthly_business: months.rows };
}

export function createTrip({ companyId, userId, actor }: Author, body: unknown): Promise<TripRow> {
  const fields = fieldsOf(body);
  if (isEmptyField(fields.trip_date) || readDistance(fields.distance) === null)
    throw badRequest('Trip date and distance are required');
  const columns = valueTrip(fields, readDay(fields.trip_date));
  return transaction((client) =>
    answerOnce(client, keyedRequest(companyId, body), async () => {
      await requireOwn(client, companyId, { customers: [columns.customer_id] });
      const trip = await insertRow<TripRow>(client, 'mileage_logs', companyId, { ...columns, created_by: userId });
      auditTrip(client, companyId, actor, trip, 'create');
      return trip;
    }),
  );
}

/** Replaces the trip by what the body says of it; only the day stays where the body has none. */
export function changeTrip({ companyId, actor }: Author, id: number, body: unknown): Promise<TripRow> {
  const fields = fieldsOf(body);
  return transaction(async (client) => {
    const stored = await holdRecord<TripRow>(client, 'mileage_logs', companyId, id, fields.updated_at, missingTrip);
    const day = isEmptyField(fields.trip_date) ? stored.trip_date : readDay(fields.trip_date);
    const columns = valueTrip(fields, day);
    await requireOwn(client, companyId, { customers: [columns.customer_id] });
    const changed = { ...columns, updated_at: new Date() };
    const trip = (await updateRow<TripRow>(client, 'mileage_logs', companyId, id, changed))!;
    auditTrip(client, companyId, actor, trip, 'update');
    return trip;
  });
}

export function deleteTrip({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    const trip = await holdRecord<TripRow>(client, 'mileage_logs', companyId, id, undefined, missingTrip);
    await client.query('DELETE FROM mileage_logs WHERE id = $1', [id]);
    auditTrip(client, companyId, actor, trip, 'delete');
  });
}

/** Records a change of one trip in the audit log. */
export function auditTrip(client: Transaction, companyId: number, actor: Actor, trip: TripRow, action: string): void {
  const { id, trip_date: date, distance, deductible_amount: amount } = trip;
  const done = { create: 'logged', update: 'changed', delete: 'deleted' }[action] ?? action;
  const summary = `Trip of ${date} over ${Number(distance)} miles ${done}, ${formatMoney(toCents(amount)!)} deductible`;
  auditChange(client, companyId, actor, 'mileage_log', id, action, summary);
}

const textColumns: BodyColumns = {
  start_location: [readText],
  end_location: [readText],
  purpose: [readText],
  vehicle_name: [readText],
  notes: [readText],
  distance_unit: [readText],
  category: [readText],
};

/** The columns of a trip that the body gives by its way in one direction. */
function valueTrip(fields: Record<string, unknown>, day: string): Columns {
  const isRoundTrip = fields.is_round_trip === true;
  const distance = (readDistance(fields.distance) ?? 0) * (isRoundTrip ? 2 : 1);
  const texts = Object.fromEntries(Object.keys(textColumns).map((name) => [name, null]));
  const { distance_unit, category, ...others } = { ...texts, ...readColumns(fields, textColumns) } as Columns;
  return {
    ...others,
    trip_date: day,
    distance,
    distance_unit: distance_unit ?? 'miles',
    category: category ?? 'business',
    irs_rate: mileageRateOn(day),
    deductible_amount: centsToDecimal(tripDeduction(distance, day)),
    customer_id: readReference(fields.customer_id),
    is_round_trip: isRoundTrip,
  };
}

function readDay(value: unknown): string {
  if (!validateDate(value, todayLocal())) throw badRequest('A valid trip date is required');
  return String(value).slice(0, 10);
}
