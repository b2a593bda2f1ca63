// Who is on the clock.
import { database } from '../../../frame/server/database.ts';
import type { ActivePunch, MyClock, OpenPunch } from '../../common/time-clock.ts';
import { punchRulesOf, readRules } from './clock-settings.ts';

/**
 * Reads the punches that have no end yet: for one employee, for a whole company, or for the
 * employee behind a user. Both queries on punches share these columns and must therefore call
 * their tables punch and project. The elapsed time is counted by the database's clock in whole
 * seconds, rounded down, so the clock of the page doesn't matter.
 */
const openPunch = `punch.id, punch_in_at, project_id, project.name AS project_name,
  floor(EXTRACT(EPOCH FROM clock_timestamp() - punch_in_at))::integer AS elapsed_seconds`;

export async function findOpenPunch(companyId: number, employeeId: number): Promise<OpenPunch | null> {
  // The LEFT JOIN keeps a punch without a project, whose project_name is then null.
  const { rows } = await database.query<OpenPunch>(
    `SELECT ${openPunch} FROM time_clock_punches punch LEFT JOIN projects project ON project.id = project_id
     WHERE punch.company_id = $1 AND employee_id = $2 AND punch_out_at IS NULL`,
    [companyId, employeeId],
  );
  return rows[0] ?? null;
}

/** Where colleagues are is for those who run the time clock. */
export async function listOpenPunches(companyId: number, withPositions: boolean): Promise<ActivePunch[]> {
  // CASE without ELSE gives null, so without permission the positions never leave the database,
  // while the rows keep their shape.
  const { rows } = await database.query<ActivePunch>(
    `SELECT ${openPunch}, employee_id, first_name, last_name, employee_number,
       CASE WHEN $2 THEN punch_in_latitude END AS punch_in_latitude,
       CASE WHEN $2 THEN punch_in_longitude END AS punch_in_longitude
     FROM time_clock_punches punch
       JOIN employees employee ON employee.id = employee_id
       LEFT JOIN projects project ON project.id = project_id
     WHERE punch.company_id = $1 AND punch_out_at IS NULL ORDER BY punch_in_at, punch.id`,
    [companyId, withPositions],
  );
  return rows;
}

/** The active employee who this user is. */
export async function findOwnEmployee(companyId: number, userId: number): Promise<number | null> {
  // If several active employees belong to one user, the lowest id wins, the same one each time.
  const { rows } = await database.query<{ id: number }>(
    'SELECT id FROM employees WHERE company_id = $1 AND user_id = $2 AND is_active ORDER BY id LIMIT 1',
    [companyId, userId],
  );
  return rows[0]?.id ?? null;
}

export async function readMyClock(companyId: number, userId: number): Promise<MyClock> {
  const id = await findOwnEmployee(companyId, userId);
  // A user who is no employee is normal here, so the answer is empty rather than an error.
  if (id === null) return { punch: null, employee: null, settings: null };
  const [punch, rules] = await Promise.all([findOpenPunch(companyId, id), readRules(database, companyId, id)]);
  return { punch, employee: { id }, settings: punchRulesOf(rules) };
}
