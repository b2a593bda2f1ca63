// Timers: entries whose hours the clock counts. Each user has one at a time in a company.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { todayLocal } from '../../../frame/server/today.ts';
import type { TimeEntry } from '../../common/time-entries.ts';
import { requireRecord } from '../projects/projects.ts';
import { amountOf, readRate, refuseOthers, type Timekeeper } from './time-entries.ts';

const elapsedHours = 'round(EXTRACT(EPOCH FROM now() - timer_start) / 3600, 4)';

export async function startTimer({ companyId, userId }: Timekeeper, body: unknown): Promise<TimeEntry> {
  if (userId === null) throw forbidden('Timers are for the users of this installation.');
  const fields = fieldsOf(body);
  const customerId = isEmptyField(fields.customer_id) ? null : (readId(fields.customer_id) ?? 0);
  if (customerId !== null) await requireRecord(database, 'customers', companyId, customerId, 'Customer not found');
  const { rows } = await database.query<TimeEntry>(
    `INSERT INTO time_entries (company_id, user_id, customer_id, entry_date, hours, description, timer_start)
     VALUES ($1, $2, $3, $4, 0, $5, now())
     ON CONFLICT (company_id, user_id) WHERE timer_start IS NOT NULL AND timer_end IS NULL DO NOTHING RETURNING *`,
    [companyId, userId, customerId, todayLocal(), readText(fields.description) ?? 'Timer entry'],
  );
  if (rows[0]) return rows[0];
  const { rows: running } = await database.query<{ id: number }>(
    `SELECT id FROM time_entries
     WHERE company_id = $1 AND user_id = $2 AND timer_start IS NOT NULL AND timer_end IS NULL`,
    [companyId, userId],
  );
  throw badRequest('You already have an active timer running. Please stop it before starting a new one.', {
    activeTimerId: running[0]?.id ?? null,
  });
}

export function stopTimer(timekeeper: Timekeeper, id: number, body: unknown): Promise<TimeEntry> {
  const typedRate = readRate(fieldsOf(body).hourly_rate);
  const rate = Number(typedRate) === 0 ? null : typedRate;
  return transaction(async (client) => {
    const { rows } = await client.query<TimeEntry>(
      `UPDATE time_entries SET timer_end = now(), hours = ${elapsedHours}, hourly_rate = $3, updated_at = now()
       WHERE id = $1 AND company_id = $2 AND timer_start IS NOT NULL AND timer_end IS NULL RETURNING *`,
      [id, timekeeper.companyId, rate],
    );
    const [entry] = rows;
    if (!entry) throw notFound('Timer not found or already stopped');
    refuseOthers(timekeeper, entry);
    const total_amount = amountOf(entry.hours, rate);
    await client.query('UPDATE time_entries SET total_amount = $2 WHERE id = $1', [id, total_amount]);
    return { ...entry, total_amount };
  });
}

export async function stopAllTimers({ companyId, userId }: Timekeeper): Promise<number> {
  const { rowCount } = await database.query(
    `UPDATE time_entries SET timer_end = now(), hours = ${elapsedHours}, updated_at = now()
     WHERE company_id = $1 AND user_id = $2 AND timer_start IS NOT NULL AND timer_end IS NULL`,
    [companyId, userId],
  );
  return rowCount;
}
