// The employees' PINs. Wrong ones are counted for kiosk and link together, and lock the PIN for a while.
import { randomInt } from 'node:crypto';
import bcrypt from 'bcrypt';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { EmployeeClockStatus, PinProof } from '../../common/time-clock.ts';
import { punchRulesOf, readRules } from './clock-settings.ts';
import { endLink, syncLinksSoon } from './cloud-links.ts';
import { TC_PIN_TOKEN_TTL_MS, tcSignPinToken } from './pin-tokens.ts';

const hashRounds = 10;

/** The PIN as text, or null when it can be none. */
export function readPin(value: unknown): string | null {
  // A number loses its leading zeros on the way to text: '0042' is accepted as a string, while the
  // number 42 becomes '42' and fails the length check below.
  const pin = typeof value === 'number' || typeof value === 'string' ? String(value) : '';
  return /^\d{4,8}$/.test(pin) ? pin : null;
}

/**
 * The pin_id finds the row whose attempts are counted, company and employee decide which rules
 * apply, and the names only travel into the answer.
 */
export interface PinHolder {
  pin_id: number;
  company_id: number;
  employee_id: number;
  first_name: string;
  last_name: string;
}

/**
 * What the counting UPDATE returns: failed_attempts already includes the attempt that is being
 * checked.
 */
interface Attempt {
  pin_hash: string;
  failed_attempts: number;
}

/**
 * Answers the proof of a right PIN. The attempt is counted before the PIN is compared, so that many at once can't pass the
 * lock; no row is held while the comparison takes its time.
 */
export async function checkPin(holder: PinHolder, deviceId: number, pin: string): Promise<PinProof> {
  const rules = await readRules(database, holder.company_id, holder.employee_id);
  // Counting and locking are one statement, so attempts at the same moment queue on the row and
  // each sees the count of the one before. With a limit of 5, the fifth attempt sets locked_until
  // but still gets its row and is compared; the sixth matches nothing. The count isn't reset when
  // a lock runs out, so the next wrong PIN makes it 6 and locks again at once.
  const { rows } = await database.query<Attempt>(
    `UPDATE time_clock_pins SET failed_attempts = failed_attempts + 1, updated_at = now(),
       locked_until = CASE WHEN failed_attempts + 1 >= $2 THEN now() + make_interval(mins => $3) END
     WHERE id = $1 AND (locked_until IS NULL OR locked_until <= now()) RETURNING pin_hash, failed_attempts`,
    [holder.pin_id, rules.pin_lockout_attempts, rules.pin_lockout_minutes],
  );
  const [attempt] = rows;
  // No row means that the lock is in force, or that the PIN was deleted since the holder was
  // looked up. Both get the same refusal.
  if (!attempt) throw await lockedPin(holder.pin_id);
  // The count was raised beforehand, so a first wrong PIN at a limit of 5 leaves 4. After an
  // expired lock the count exceeds the limit, and Math.max keeps the answer at 0 instead of below.
  if (!(await bcrypt.compare(pin, attempt.pin_hash)))
    throw new Refusal(401, 'Incorrect PIN', {
      attempts_remaining: Math.max(0, rules.pin_lockout_attempts - attempt.failed_attempts),
    });
  // A right PIN takes back its own counted attempt, and also the lock it set itself if it was the
  // last one allowed. The condition on pin_hash leaves the row alone when a new PIN was set during
  // the comparison.
  await database.query(
    'UPDATE time_clock_pins SET failed_attempts = 0, locked_until = NULL WHERE id = $1 AND pin_hash = $2',
    [holder.pin_id, attempt.pin_hash],
  );
  const { employee_id, first_name, last_name } = holder;
  // The token carries the device as well as the employee, and the punch guard compares both with
  // whoever sends it. A token from one kiosk therefore doesn't open another.
  return {
    pin_token: await tcSignPinToken({ employee_id, device_id: deviceId }),
    expires_in_seconds: TC_PIN_TOKEN_TTL_MS / 1000,
    employee: { id: employee_id, first_name, last_name },
    settings: punchRulesOf(rules),
  };
}

/**
 * Reads the end of the lock in a second query, because the UPDATE that found nothing has nothing
 * to return. It is null when the row has gone or the lock was lifted in between.
 */
async function lockedPin(pinId: number): Promise<Refusal> {
  const { rows } = await database.query<{ locked_until: Date | null }>(
    'SELECT locked_until FROM time_clock_pins WHERE id = $1',
    [pinId],
  );
  return new Refusal(423, 'PIN locked. Try again later.', { locked_until: rows[0]?.locked_until ?? null });
}

/** Sets a new PIN, or draws one. The answer is the only place where it can be read. */
export async function setPin({ companyId, actor }: Author, employeeId: number, body: unknown) {
  const fields = fieldsOf(body);
  // The upper bound of randomInt is exclusive, so a drawn PIN runs from 1000 to 9999 and has four
  // digits without a leading zero. An empty field draws one; a filled but unreadable field is
  // refused.
  const pin = isEmptyField(fields.pin) ? String(randomInt(1000, 10_000)) : readPin(fields.pin);
  if (!pin) throw badRequest('PIN must be 4-8 digits');
  await requireOwn(database, companyId, { employees: [employeeId] });
  // Hashing is slow on purpose, so it happens before the transaction opens and holds no row
  // meanwhile.
  const hash = await bcrypt.hash(pin, hashRounds);
  // Three states are kept apart: true and false are the employee's own rule, null means there is
  // none. Any value that isn't a boolean counts as null.
  const ownRule = (value: unknown) => (typeof value === 'boolean' ? value : null);
  await transaction(async (client) => {
    // One statement serves a first PIN and a replacement. Replacing also clears the count and the
    // lock, which is how a manager unlocks somebody early. The three rules are overwritten too, so
    // a body that leaves out require_photo sets it back to null. The cloud_state becomes
    // 'outdated' only where there was one; otherwise the CASE yields null.
    await client.query(
      `INSERT INTO time_clock_pins (company_id, employee_id, pin_hash, require_photo, require_geo, time_clock_enabled)
       VALUES ($1, $2, $3, $4, $5, $6)
       ON CONFLICT (company_id, employee_id) DO UPDATE SET pin_hash = excluded.pin_hash,
         require_photo = excluded.require_photo, require_geo = excluded.require_geo,
         time_clock_enabled = excluded.time_clock_enabled, failed_attempts = 0, locked_until = NULL,
         pin_last_reset_at = now(), updated_at = now(),
         cloud_state = CASE WHEN time_clock_pins.cloud_state IS NOT NULL THEN 'outdated' END`,
      [
        companyId,
        employeeId,
        hash,
        ownRule(fields.require_photo),
        ownRule(fields.require_geo),
        fields.time_clock_enabled !== false,
      ],
    );
    auditChange(client, companyId, actor, 'employee', employeeId, 'pin_set', 'Time clock PIN set');
  });
  // Reached only once the transaction has gone through, so a change that was rolled back starts no
  // sync.
  syncLinksSoon();
  return { employee_id: employeeId, pin, pin_set: true };
}

/** The employee's link goes with it. */
export async function removePin({ companyId, actor }: Author, employeeId: number) {
  await transaction(async (client) => {
    // Must come before the DELETE: the link's token is stored in the same row as the PIN, and is
    // gone with it.
    await endLink(client, companyId, employeeId, 'pin_removed');
    const { rowCount } = await client.query('DELETE FROM time_clock_pins WHERE company_id = $1 AND employee_id = $2', [
      companyId,
      employeeId,
    ]);
    // Without a PIN there is nothing to delete and nothing to record, yet the caller gets the same
    // answer. Removing twice does no harm.
    if (rowCount > 0)
      auditChange(client, companyId, actor, 'employee', employeeId, 'pin_removed', 'Time clock PIN removed');
  });
  syncLinksSoon();
  return { employee_id: employeeId, pin_set: false };
}

/**
 * The left join keeps employees who have no PIN row: has_pin and has_link are false for them, and
 * the clock counts as enabled. Inactive employees are listed too, marked by is_active. A
 * locked_until may lie in the past, so whoever shows it has to compare it with the present time.
 * The id as last sort key keeps people of the same name in a fixed order.
 */
export async function listEmployeeStatus(companyId: number): Promise<EmployeeClockStatus[]> {
  const { rows } = await database.query<EmployeeClockStatus>(
    `SELECT employee.id, first_name, last_name, employee_number, employment_type, is_active, pin.id IS NOT NULL AS has_pin,
       COALESCE(time_clock_enabled, TRUE) AS time_clock_enabled, require_photo, require_geo, pin_last_reset_at,
       locked_until, self_punch_digest IS NOT NULL AS has_link
     FROM employees employee
       LEFT JOIN time_clock_pins pin ON pin.employee_id = employee.id AND pin.company_id = employee.company_id
     WHERE employee.company_id = $1 ORDER BY first_name, last_name, employee.id`,
    [companyId],
  );
  return rows;
}
