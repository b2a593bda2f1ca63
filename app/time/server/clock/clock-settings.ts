// The company's rules for punches, and what holds for one employee. A setting without a value stands for its default.
import type { Runner } from '../../../frame/server/database.ts';
import type { ClockSettings, PunchRules } from '../../common/time-clock.ts';

export async function readSettings(client: Runner, companyId: number): Promise<ClockSettings> {
  await client.query('INSERT INTO time_clock_settings (company_id) VALUES ($1) ON CONFLICT DO NOTHING', [companyId]);
  const { rows } = await client.query<Omit<ClockSettings, 'time_zone'>>(
    'SELECT * FROM time_clock_settings WHERE company_id = $1',
    [companyId],
  );
  return { ...rows[0]!, time_zone: new Intl.DateTimeFormat().resolvedOptions().timeZone };
}

/** All that the server itself goes by, with the defaults in their places. */
export interface EffectiveRules extends PunchRules {
  ot_threshold_minutes: number;
  workweek_starts_on: number;
  auto_approve_under_minutes: number;
  pin_lockout_attempts: number;
  pin_lockout_minutes: number;
}

/** Where an employee is named, their own rules go before the company's. */
export async function readRules(
  client: Runner,
  companyId: number,
  employeeId: number | null = null,
): Promise<EffectiveRules> {
  const { rows } = await client.query<EffectiveRules>(
    `SELECT COALESCE(pin.require_photo, rules.require_photo, TRUE) AS require_photo,
       COALESCE(pin.require_geo, rules.require_geo, TRUE) AS require_geo,
       COALESCE(require_project, FALSE) AS require_project,
       COALESCE(require_notes_on_clockout, FALSE) AS require_notes_on_clockout,
       round(COALESCE(ot_threshold_weekly_hours, 40) * 60)::integer AS ot_threshold_minutes,
       COALESCE(workweek_starts_on, 1) AS workweek_starts_on,
       COALESCE(auto_approve_under_minutes, 0) AS auto_approve_under_minutes,
       COALESCE(pin_lockout_attempts, 5) AS pin_lockout_attempts,
       COALESCE(pin_lockout_minutes, 15) AS pin_lockout_minutes
     FROM companies company
       LEFT JOIN time_clock_settings rules ON rules.company_id = company.id
       LEFT JOIN time_clock_pins pin ON pin.company_id = company.id AND pin.employee_id = $2
     WHERE company.id = $1`,
    [companyId, employeeId],
  );
  return rows[0]!;
}

/** What pages need of them. */
export function punchRulesOf(rules: PunchRules): PunchRules {
  const { require_photo, require_geo, require_project, require_notes_on_clockout } = rules;
  return { require_photo, require_geo, require_project, require_notes_on_clockout };
}
