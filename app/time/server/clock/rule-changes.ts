// Changing the company's rules for punches. Overtime follows, except where payroll has paid by the former ones.
import { type BodyColumns, readColumns } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { decimalColumn } from '../../../frame/server/routes.ts';
import type { ClockSettings } from '../../common/time-clock.ts';
import { holdEveryone, splitUnpaidWeeks } from './approved-hours.ts';
import { readRules, readSettings } from './clock-settings.ts';
import { noteLinkChanges } from './cloud-state.ts';

/** Changes what the body names. */
export function changeSettings(companyId: number, body: unknown): Promise<ClockSettings> {
  // Only names from settingColumns come through. That matters because the names are written into
  // the SQL text below, while the values go as parameters. A body with unknown names alone ends in
  // the refusal.
  const columns = readColumns(fieldsOf(body), settingColumns);
  const names = Object.keys(columns);
  if (names.length === 0) throw badRequest('No fields to update');
  return transaction(async (client) => {
    // Whoever approves hours meanwhile splits them by the new rules.
    await holdEveryone(client, companyId);
    await readSettings(client, companyId);
    // Read after everyone is held and before the UPDATE, so the comparison further down sees
    // exactly this change.
    const before = await readRules(client, companyId);
    // $1 is the company, so the first named column takes $2, the next $3. Object.keys and
    // Object.values go in the same order, which keeps each value with its column.
    await client.query(
      `UPDATE time_clock_settings SET ${names.map((name, index) => `${name} = $${index + 2}`).join(', ')},
         updated_at = now() WHERE company_id = $1`,
      [companyId, ...Object.values(columns)],
    );
    const after = await readRules(client, companyId);
    // Only these two decide which hours are overtime. A new factor changes what overtime costs,
    // not how the hours are split, so it needs no new split.
    const splitsOtherwise =
      after.ot_threshold_minutes !== before.ot_threshold_minutes ||
      after.workweek_starts_on !== before.workweek_starts_on;
    if (splitsOtherwise) await splitUnpaidWeeks(client, companyId, after.workweek_starts_on);
    await noteLinkChanges(client, companyId);
    return readSettings(client, companyId);
  });
}

/**
 * Null clears the setting, and so does anything that isn't a boolean; nothing is refused here.
 */
const flag = (value: unknown) => (typeof value === 'boolean' ? value : null);

/**
 * Makes a reader for one column, with both limits included. Empty values leave as null before the
 * conversion, because Number('') would give 0. Text such as '30' is accepted, '1.5' and 'abc' are
 * refused.
 */
function wholeNumber(name: string, least: number, most: number) {
  return (value: unknown): number | null => {
    if (isEmptyField(value)) return null;
    const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;
    if (Number.isInteger(number) && number >= least && number <= most) return number;
    throw badRequest(`${name} must be a whole number from ${least} to ${most}`);
  };
}

/**
 * Zero passes as well, only values below it are refused. The decimal stays text and is turned into
 * a number just for the comparison.
 */
function positive(name: string) {
  return (value: unknown): string | null => {
    const decimal = decimalColumn(name, { digits: 6, decimals: 2 })(value);
    if (decimal === null || Number(decimal) >= 0) return decimal;
    throw badRequest(`${name} cannot be below 0`);
  };
}

/**
 * The keys are the columns of time_clock_settings, each with the reader that checks its value. A
 * new setting is accepted as soon as it has an entry here.
 */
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
