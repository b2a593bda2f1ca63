// Timers: entries whose hours the clock counts. Each user has one at a time in a company.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, notFound } from '../../../frame/server/refusal.ts';
import type { TimeEntry } from '../../common/time-entries.ts';
import { amountOf, readBillable, readRate, readReferences, refuseOthers, type Timekeeper } from './time-entries.ts';

/**
 * Shared by both ways of stopping. `now()` stands still within a transaction, so the hours agree
 * with the `timer_end` set in the same statement. 90 seconds give 0.0250.
 */
const elapsedHours = 'round(EXTRACT(EPOCH FROM now() - timer_start) / 3600, 4)';

export async function startTimer({ companyId, userId }: Timekeeper, body: unknown): Promise<TimeEntry> {
  // Nulls do not collide in a unique index by default, so the conflict clause below could not hold
  // callers without a user to one timer.
  if (userId === null) throw forbidden('Timers are for the users of this installation.');
  const fields = fieldsOf(body);
  const { customer_id, project_id } = await readReferences(database, companyId, fields);
  // The insert itself decides whether a timer is running. Looking first and inserting afterwards
  // would let two simultaneous starts both find none. Hours stay 0 until the timer is stopped.
  const { rows } = await database.query<TimeEntry>(
    `INSERT INTO time_entries (company_id, user_id, customer_id, project_id, entry_date, hours, description, hourly_rate,
       billable, timer_start)
     VALUES ($1, $2, $3, $4, $5, 0, $6, $7, $8, now())
     ON CONFLICT (company_id, user_id) WHERE timer_start IS NOT NULL AND timer_end IS NULL DO NOTHING RETURNING *`,
    [
      companyId,
      userId,
      customer_id,
      project_id,
      todayLocal(),
      readText(fields.description) ?? 'Timer entry',
      readTimerRate(fields),
      readBillable(fields.billable),
    ],
  );
  if (rows[0]) return rows[0];
  const { rows: running } = await database.query<{ id: number }>(
    `SELECT id FROM time_entries
     WHERE company_id = $1 AND user_id = $2 AND timer_start IS NOT NULL AND timer_end IS NULL`,
    [companyId, userId],
  );
  // The running timer may have been stopped between the two queries; its id is then null.
  throw badRequest('You already have an active timer running. Please stop it before starting a new one.', {
    activeTimerId: running[0]?.id ?? null,
  });
}

/** Without a rate in the body the timer keeps the one that it was started with. */
export function stopTimer(timekeeper: Timekeeper, id: number, body: unknown): Promise<TimeEntry> {
  const rate = readTimerRate(fieldsOf(body));
  return transaction(async (client) => {
    // The condition on `timer_end` lets only one of two simultaneous stops find the row; the other
    // gets the 404. A null rate keeps the stored one.
    const { rows } = await client.query<TimeEntry>(
      `UPDATE time_entries SET timer_end = now(), hours = ${elapsedHours}, hourly_rate = COALESCE($3, hourly_rate),
         updated_at = now()
       WHERE id = $1 AND company_id = $2 AND timer_start IS NOT NULL AND timer_end IS NULL RETURNING *`,
      [id, timekeeper.companyId, rate],
    );
    const [entry] = rows;
    if (!entry) throw notFound('Timer not found or already stopped');
    // Comes after the update because the owner is known only from the returned row. It must stay
    // inside the transaction, whose rollback undoes the stop.
    refuseOthers(timekeeper, entry);
    return price(client, entry);
  });
}

export function stopAllTimers({ companyId, userId }: Timekeeper): Promise<number> {
  return transaction(async (client) => {
    const { rows } = await client.query<TimeEntry>(
      `UPDATE time_entries SET timer_end = now(), hours = ${elapsedHours}, updated_at = now()
       WHERE company_id = $1 AND user_id = $2 AND timer_start IS NOT NULL AND timer_end IS NULL RETURNING *`,
      [companyId, userId],
    );
    // One after the other, since they share the transaction's connection.
    for (const entry of rows) await price(client, entry);
    return rows.length;
  });
}

/**
 * The amount is worked out here and not in SQL, so that counted hours are rounded just as typed
 * ones are. The row was returned before its amount was written, so the amount is added to the copy
 * handed back.
 */
async function price(client: Runner, entry: TimeEntry): Promise<TimeEntry> {
  const total_amount = amountOf(entry.hours, entry.hourly_rate);
  await client.query('UPDATE time_entries SET total_amount = $2 WHERE id = $1', [entry.id, total_amount]);
  return { ...entry, total_amount };
}

function readTimerRate({ hourly_rate }: Record<string, unknown>): string | null {
  const rate = readRate(hourly_rate);
  // A rate of 0 counts as none, so stopping with 0 keeps the rate from the start.
  return Number(rate) === 0 ? null : rate;
}
