// From punches to hours that payroll pays. Whoever changes a punch locks its employee first, then the punch, and calls
// `bookPunchHours` at last: an approved punch has one time entry, any other has none, and overtime is right for each week.

import { localDateStr } from '../../../frame/common/local-dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import type { Approval, Punch } from '../../common/time-clock.ts';
import { readRules } from './clock-settings.ts';

export type PunchRow = Omit<
  Punch,
  'punch_in_at' | 'punch_out_at' | 'updated_at' | 'approved_at' | 'edited_at' | 'exported_at'
> & {
  punch_in_at: Date;
  punch_out_at: Date | null;
  updated_at: Date;
};

/** All but the photo. */
export const punchColumns = `punch.id, punch.employee_id, punch.project_id, punch_in_at, punch_out_at, duration_minutes,
  punch.approval_status, punch_in_source, punch_out_source, punch_in_latitude, punch_in_longitude,
  punch_in_accuracy_meters, punch_out_latitude, punch_out_longitude, punch_out_notes, manager_note, rejection_reason,
  approved_by, approved_at, edited_by, edited_at, exported_to_payroll, exported_at, punch.updated_at`;

/** Locks people by id, so that nobody else touches their weeks. */
export async function holdEmployees(client: Runner, companyId: number, ids: readonly number[]): Promise<void> {
  await client.query('SELECT FROM employees WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR NO KEY UPDATE', [
    companyId,
    ids,
  ]);
}

export async function holdEveryone(client: Runner, companyId: number): Promise<void> {
  await client.query('SELECT FROM employees WHERE company_id = $1 ORDER BY id FOR NO KEY UPDATE', [companyId]);
}

/** Locks punches with their employees and answers those that there are. */
export async function holdPunches(client: Runner, companyId: number, ids: readonly number[]): Promise<PunchRow[]> {
  const { rows: people } = await client.query<{ employee_id: number }>(
    'SELECT DISTINCT employee_id FROM time_clock_punches WHERE company_id = $1 AND id = ANY ($2)',
    [companyId, ids],
  );
  await holdEmployees(
    client,
    companyId,
    people.map((each) => each.employee_id),
  );
  const { rows } = await client.query<PunchRow>(
    `SELECT ${punchColumns} FROM time_clock_punches punch WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR UPDATE`,
    [companyId, ids],
  );
  return rows;
}

export const isApproved = ({ approval_status: status, duration_minutes }: PunchRow): boolean =>
  (status === 'approved' || status === 'auto_approved') && duration_minutes !== null;

/** Brings the time entries of these punches in line with them, in their order, and answers those of the approved ones. */
export async function bookPunchHours(
  client: Runner,
  companyId: number,
  punches: readonly PunchRow[],
): Promise<Approval[]> {
  const ids = punches.map(({ id }) => id);
  const approved = punches.filter(isApproved);
  const { rows: former } = await client.query<WorkedDay>(
    'SELECT employee_id, entry_date FROM time_entries WHERE punch_id = ANY ($1)',
    [ids],
  );
  await client.query('DELETE FROM time_entries WHERE punch_id = ANY ($1) AND punch_id <> ALL ($2)', [
    ids,
    approved.map(({ id }) => id),
  ]);
  const days = approved.map(({ employee_id, punch_in_at }) => ({ employee_id, entry_date: localDateStr(punch_in_at) }));
  await client.query(
    `INSERT INTO time_entries (company_id, employee_id, project_id, punch_id, entry_date, hours, regular_hours,
       overtime_hours, description, billable, approval_status)
     SELECT $1, employee_id, project_id, punch_id, entry_date, round(minutes / 60.0, 4), round(minutes / 60.0, 4), 0,
       'Time clock', FALSE, 'approved'
     FROM unnest($2::integer[], $3::integer[], $4::integer[], $5::date[], $6::integer[])
       WITH ORDINALITY AS punch (punch_id, employee_id, project_id, entry_date, minutes, place) ORDER BY place
     ON CONFLICT (punch_id) DO UPDATE SET project_id = excluded.project_id, entry_date = excluded.entry_date,
       hours = excluded.hours, regular_hours = excluded.hours, overtime_hours = 0, updated_at = now()`,
    [
      companyId,
      approved.map(({ id }) => id),
      approved.map((punch) => punch.employee_id),
      approved.map((punch) => punch.project_id),
      days.map((day) => day.entry_date),
      approved.map((punch) => punch.duration_minutes),
    ],
  );
  await tcComputeOT(client, companyId, [...former, ...days]);
  const { rows } = await client.query<Approval>(
    `SELECT punch_id, entry.id AS time_entry_id, hours, regular_hours, overtime_hours
     FROM unnest($1::integer[]) WITH ORDINALITY AS asked (id, place) JOIN time_entries entry ON punch_id = asked.id
     ORDER BY place`,
    [ids],
  );
  return rows;
}

interface WorkedDay {
  employee_id: number;
  entry_date: string;
}

/** For new rules. A week of which payroll has a part keeps the overtime that was paid. */
export async function splitUnpaidWeeks(client: Runner, companyId: number, firstDay: number): Promise<void> {
  const { rows } = await client.query<WorkedDay>(
    `SELECT entry.employee_id, min(entry_date) AS entry_date
     FROM time_entries entry LEFT JOIN time_clock_punches punch ON punch.id = punch_id
     WHERE entry.company_id = $1 AND entry.employee_id IS NOT NULL AND entry.approval_status = 'approved'
     GROUP BY entry.employee_id, entry_date - (EXTRACT(DOW FROM entry_date)::integer - $2 + 7) % 7
     HAVING bool_or(exported_to_payroll) IS NOT TRUE`,
    [companyId, firstDay],
  );
  await tcComputeOT(client, companyId, rows);
}

/**
 * Splits the approved hours of the weeks around these days into regular ones and overtime. What was worked last is
 * overtime, in whichever order it was approved. Hours that payroll has keep their split, and the others make up for it. It
 * counts whole minutes, since hours with four decimals don't always add up.
 */
export async function tcComputeOT(client: Runner, companyId: number, days: readonly WorkedDay[]): Promise<void> {
  if (days.length === 0) return;
  const { workweek_starts_on, ot_threshold_minutes } = await readRules(client, companyId);
  await client.query(
    `WITH weeks AS (
       SELECT DISTINCT employee_id, day - (EXTRACT(DOW FROM day)::integer - $4 + 7) % 7 AS first_day
       FROM unnest($2::integer[], $3::date[]) AS worked (employee_id, day)
     ), worked AS (
       SELECT entry.id, weeks.employee_id, first_day, COALESCE(exported_to_payroll, FALSE) AS is_paid,
         round(hours * 60) AS minutes, round(regular_hours * 60) AS regular,
         row_number() OVER (PARTITION BY weeks.employee_id, first_day ORDER BY entry_date, punch_in_at, entry.id) AS place
       FROM weeks
         JOIN time_entries entry ON entry.employee_id = weeks.employee_id AND entry.company_id = $1
           AND entry.approval_status = 'approved' AND entry_date >= first_day AND entry_date < first_day + 7
         LEFT JOIN time_clock_punches punch ON punch.id = punch_id
     ), placed AS (
       SELECT id, is_paid, minutes,
         $5 - COALESCE(sum(regular) FILTER (WHERE is_paid) OVER (PARTITION BY employee_id, first_day), 0) AS room,
         COALESCE(sum(minutes) FILTER (WHERE NOT is_paid) OVER (PARTITION BY employee_id, first_day ORDER BY place), 0)
           - minutes AS before
       FROM worked
     ), split AS (
       SELECT id, round(LEAST(minutes, GREATEST(room - before, 0)) / 60, 4) AS regular_hours FROM placed WHERE NOT is_paid
     )
     UPDATE time_entries entry
     SET regular_hours = split.regular_hours, overtime_hours = hours - split.regular_hours, updated_at = now()
     FROM split WHERE entry.id = split.id
       AND (entry.regular_hours, entry.overtime_hours) IS DISTINCT FROM (split.regular_hours, hours - split.regular_hours)`,
    [
      companyId,
      days.map((day) => day.employee_id),
      days.map((day) => day.entry_date),
      workweek_starts_on,
      ot_threshold_minutes,
    ],
  );
}
