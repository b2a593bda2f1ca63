// The company's rules for punches, and what holds for one employee. A setting without a value stands for its default.
import { type BodyColumns, readColumns } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { decimalColumn } from '../../../frame/server/routes.ts';
import type { ClockSettings, PunchRules } from '../../common/time-clock.ts';
import { noteLinkChanges } from './cloud-state.ts';

export async function readSettings(companyId: number): Promise<ClockSettings> {
  await createSettings(database, companyId);
  const { rows } = await database.query<ClockSettings>('SELECT * FROM time_clock_settings WHERE company_id = $1', [
    companyId,
  ]);
  return rows[0]!;
}

async function createSettings(client: Runner, companyId: number): Promise<void> {
  await client.query('INSERT INTO time_clock_settings (company_id) VALUES ($1) ON CONFLICT DO NOTHING', [companyId]);
}

/** Changes what the body names. */
export function changeSettings(companyId: number, body: unknown): Promise<ClockSettings> {
  const columns = readColumns(fieldsOf(body), settingColumns);
  const names = Object.keys(columns);
  if (names.length === 0) throw badRequest('No fields to update');
  return transaction(async (client) => {
    await createSettings(client, companyId);
    const { rows } = await client.query<ClockSettings>(
      `UPDATE time_clock_settings SET ${names.map((name, index) => `${name} = $${index + 2}`).join(', ')},
         updated_at = now() WHERE company_id = $1 RETURNING *`,
      [companyId, ...Object.values(columns)],
    );
    await noteLinkChanges(client, companyId);
    return rows[0]!;
  });
}

const flag = (value: unknown) => (typeof value === 'boolean' ? value : null);

function wholeNumber(name: string, least: number, most: number) {
  return (value: unknown): number | null => {
    if (isEmptyField(value)) return null;
    const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;
    if (Number.isInteger(number) && number >= least && number <= most) return number;
    throw badRequest(`${name} must be a whole number from ${least} to ${most}`);
  };
}

function positive(name: string) {
  return (value: unknown): string | null => {
    const decimal = decimalColumn(name, { digits: 6, decimals: 2 })(value);
    if (decimal === null || Number(decimal) >= 0) return decimal;
    throw badRequest(`${name} cannot be below 0`);
  };
}

const settingColumns: BodyColumns = {
  require_photo: [flag],
  require_geo: [flag],
  require_project: [flag],
  require_notes_on_clockout: [flag],
  ot_threshold_weekly_hours: [positive('The weekly hours before overtime')],
  ot_multiplier: [positive('The overtime factor')],
  workweek_starts_on: [wholeNumber('The first day of the week', 0, 6)],
  auto_approve_under_minutes: [wholeNumber('The minutes for automatic approval', 0, 10_000)],
  pin_lockout_attempts: [wholeNumber('The attempts before a PIN is locked', 1, 1000)],
  pin_lockout_minutes: [wholeNumber('The minutes for which a PIN is locked', 1, 100_000)],
  max_shift_hours: [positive('The longest shift')],
};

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
