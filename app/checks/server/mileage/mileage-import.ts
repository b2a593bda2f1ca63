// Trips that a company brings along from the program it used before. A preview says what the file holds; the trips that come
// back from it are stored, each once.
import { join } from 'node:path';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import type { UploadedFile } from '../../../frame/server/uploads.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import { type ImportedTrip, mileageRateOn, readDistance, tripCategories, tripDeduction } from '../../common/mileage.ts';
import type { readMileageFile } from './mileage-file-worker.ts';

export interface ImportResult {
  imported: number;
  duplicates: number;
  /** A sentence for each trip that could not be stored. */
  errors: string[];
}

const reader = join(import.meta.dirname, 'mileage-file-worker.ts');
const limits = { timeoutMs: 60_000, tooMuch: 'This file is too large. Export a shorter date range.' };

/** What the file holds; trips that the log has already are marked. */
export async function previewMileage(companyId: number, file: UploadedFile | undefined): Promise<ImportedTrip[]> {
  if (!file) throw badRequest('No file uploaded');
  const { filename, path } = file;
  const trips = await runInWorker<typeof readMileageFile>(reader, 'readMileageFile', { filename, path }, limits);
  const known = await readTripKeys(database, companyId);
  return trips.map((trip) => ({ ...trip, duplicate: known.has(mileageTripKey(trip)) }));
}

/** Stores the trips that are new. One import of a company waits for the other, so none is stored twice. */
export function importMileage({ companyId, userId, actor }: Author, body: unknown): Promise<ImportResult> {
  const { trips } = fieldsOf(body);
  if (!Array.isArray(trips) || trips.length === 0) throw badRequest('No trips to import');
  const read = trips.map((trip) => valueTrip(fieldsOf(trip)));
  const errors = read.filter((trip) => typeof trip === 'string');
  const valued = read.filter((trip) => typeof trip !== 'string');
  return transaction((client) =>
    answerOnce(client, keyedRequest(companyId, body), async () => {
      await client.query("SELECT pg_advisory_xact_lock(hashtext('mileage import'), $1)", [companyId]);
      const known = await readTripKeys(client, companyId);
      const fresh = [...Map.groupBy(valued, mileageTripKey)]
        .filter(([key]) => !known.has(key))
        .map(([, [trip]]) => trip);
      await insertTrips(client, companyId, userId, fresh);
      const summary = `${fresh.length} trips imported`;
      if (fresh.length > 0) auditChange(client, companyId, actor, 'mileage_log', companyId, 'import', summary);
      return { imported: fresh.length, duplicates: valued.length - fresh.length, errors };
    }),
  );
}

/** Two trips are the same when day, distance, purpose and vehicle agree. */
export function mileageTripKey({ trip_date, distance, purpose, vehicle_name }: TripIdentity): string {
  return JSON.stringify([trip_date, Number(distance), purpose ?? '', vehicle_name ?? '']);
}

interface TripIdentity {
  trip_date: string | null;
  distance: number | string | null;
  purpose: string | null;
  vehicle_name: string | null;
}

async function readTripKeys(client: Runner, companyId: number): Promise<Set<string>> {
  const { rows } = await client.query<TripIdentity>(
    'SELECT trip_date, distance, purpose, vehicle_name FROM mileage_logs WHERE company_id = $1',
    [companyId],
  );
  return new Set(rows.map(mileageTripKey));
}

/** The trip as the log keeps it, or the sentence on why it can't. */
function valueTrip(fields: Record<string, unknown>) {
  const { trip_date: day, category, file_deduction: given } = fields;
  const distance = readDistance(fields.distance);
  if (!validateDate(day, todayLocal()) || distance === null)
    return `${isEmptyField(day) ? '?' : day}: missing date or distance`;
  const date = String(day).slice(0, 10);
  const isKnown = typeof category === 'string' && Object.hasOwn(tripCategories, category);
  const fileCents = isEmptyField(given) ? null : toCents(given as string | number);
  const standardCents = tripDeduction(distance, date);
  const cents = category === 'personal' ? 0 : (fileCents ?? standardCents);
  return {
    trip_date: date,
    distance,
    start_location: readText(fields.start_location),
    end_location: readText(fields.end_location),
    purpose: readText(fields.purpose),
    vehicle_name: readText(fields.vehicle_name),
    notes: readText(fields.notes),
    category: isKnown ? category : 'business',
    deductible_amount: centsToDecimal(cents),
    // What the file deducts may follow another rate than the standard one.
    irs_rate: cents > 0 && cents !== standardCents ? (cents / 100 / distance).toFixed(4) : mileageRateOn(date),
  };
}

async function insertTrips(
  client: Runner,
  companyId: number,
  userId: number | null,
  trips: readonly object[],
): Promise<void> {
  await client.query(
    `INSERT INTO mileage_logs (company_id, created_by, trip_date, distance, start_location, end_location, purpose,
       vehicle_name, notes, category, deductible_amount, irs_rate)
     SELECT $1, $2, trip_date, distance, start_location, end_location, purpose, vehicle_name, notes, category,
       deductible_amount, irs_rate
     FROM jsonb_to_recordset($3) AS trip (trip_date DATE, distance NUMERIC, start_location TEXT, end_location TEXT,
       purpose TEXT, vehicle_name TEXT, notes TEXT, category TEXT, deductible_amount NUMERIC, irs_rate NUMERIC)`,
    [companyId, userId, JSON.stringify(trips)],
  );
}
