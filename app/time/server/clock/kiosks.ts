// Shared tablets at which everybody of one company clocks in. A manager pairs them; nobody signs in there.
import { hash, randomBytes } from 'node:crypto';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { type Call, readId } from '../../../frame/server/routes.ts';
import type { KioskDevice, KioskEmployee, PairedKiosk, PinProof } from '../../common/time-clock.ts';
import { checkPin, type PinHolder, readPin } from './pins.ts';

/**
 * Pairs shared devices with a company, recognises them on later calls and checks the PINs typed at
 * them. Pairing hands out a random token and stores only its digest. authenticateKiosk digests the
 * token from the header, finds the device by it and adds the kiosk and its company to the call.
 * checkKioskPin needs such a call: it takes the company from the kiosk, not from the body, and
 * passes the kiosk's id on with the PIN.
 */
export interface Kiosk {
  id: number;
  company_id: number;
  device_name: string;
  is_active: boolean;
}

/**
 * A call that has been through authenticateKiosk. It is the same object as before, with two fields
 * added.
 */
export interface KioskCall extends Call {
  kiosk: Kiosk;
  companyId: number;
}

/**
 * In lower case, because Node lists incoming header names that way and the lookup is by exact key.
 */
export const kioskHeader = 'x-kiosk-device-token';

/** Tells the kiosk that its pairing has ended. Other refusals may use the same words or statuses. */
const unpaired = { code: 'KIOSK_UNPAIRED' };

/**
 * Turns a device token into a kiosk or refuses. All three refusals carry the code KIOSK_UNPAIRED,
 * by which the kiosk can tell them from others.
 */
export async function authenticateKiosk(call: Call): Promise<KioskCall> {
  const token = call.headers[kioskHeader];
  if (!token) throw new Refusal(401, 'Missing kiosk device token', unpaired);
  // The join drops devices of inactive companies, so these get the same 401 as an unknown token.
  // The device's own is_active is selected rather than filtered on, which lets a disabled device
  // get its own 403.
  const { rows } = await database.query<Kiosk>(
    `SELECT device.id, company_id, device_name, device.is_active FROM time_clock_kiosk_devices device
       JOIN companies company ON company.id = company_id AND company.is_active WHERE device_token = $1`,
    [digestOf(token)],
  );
  const [kiosk] = rows;
  if (!kiosk) throw new Refusal(401, 'Invalid kiosk device token', unpaired);
  if (!kiosk.is_active) throw new Refusal(403, 'Kiosk device disabled', unpaired);
  // Behind the answer's back: nobody waits for it.
  database
    .query('UPDATE time_clock_kiosk_devices SET last_seen_at = now(), last_ip = $2 WHERE id = $1', [
      kiosk.id,
      call.ip || null,
    ])
    .catch(() => {});
  return Object.assign(call, { kiosk, companyId: kiosk.company_id });
}

/**
 * The same token gives the same digest each time, which is what allows the lookup by equality in
 * SQL. A salt would break that.
 */
const digestOf = (token: string) => hash('sha256', token);

/** The token is in this answer only. */
export function pairKiosk(
  { companyId, actor }: Author,
  userId: number | null,
  body: unknown,
): Promise<Omit<PairedKiosk, 'kiosk_url'>> {
  const fields = fieldsOf(body);
  const name = textOrNull(fields.device_name);
  if (!name) throw badRequest('Device name is required');
  // 32 random bytes make 64 hex digits. The plain value goes into the answer, its digest into the
  // table.
  const device_token = randomBytes(32).toString('hex');
  return transaction(async (client) => {
    const { rows } = await client.query<PairedKiosk['device']>(
      `INSERT INTO time_clock_kiosk_devices
         (company_id, device_name, device_token, device_fingerprint, location_label, paired_by)
       VALUES ($1, $2, $3, $4, $5, $6) RETURNING id, device_name, location_label, paired_at`,
      [
        companyId,
        name,
        digestOf(device_token),
        readText(fields.device_fingerprint),
        readText(fields.location_label),
        userId,
      ],
    );
    const device = rows[0]!;
    auditChange(client, companyId, actor, 'time_clock_kiosk_device', device.id, 'create', `Kiosk "${name}" paired`);
    return { device, device_token };
  });
}

/**
 * The id settles the order of devices that were paired at the same moment.
 */
export async function listKiosks(companyId: number): Promise<KioskDevice[]> {
  const { rows } = await database.query<KioskDevice>(
    `SELECT id, device_name, location_label, last_seen_at, last_ip, is_active, paired_at
     FROM time_clock_kiosk_devices WHERE company_id = $1 ORDER BY paired_at DESC, id DESC`,
    [companyId],
  );
  return rows;
}

/**
 * Deletes the row, so the device's token matches nothing from then on and its next call is refused
 * as unpaired. A device of another company gets the same answer as one that doesn't exist.
 */
export function unpairKiosk({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    const { rows } = await client.query<{ device_name: string }>(
      'DELETE FROM time_clock_kiosk_devices WHERE id = $1 AND company_id = $2 RETURNING device_name',
      [id, companyId],
    );
    if (!rows[0]) throw notFound('Device not found');
    const summary = `Kiosk "${rows[0].device_name}" unpaired`;
    auditChange(client, companyId, actor, 'time_clock_kiosk_device', id, 'delete', summary);
  });
}

export async function listKioskEmployees(companyId: number): Promise<KioskEmployee[]> {
  // Employees without a PIN stay in the list through the LEFT JOIN. Their time_clock_enabled would
  // be null, so COALESCE reports it as true, and has_pin is false.
  const { rows } = await database.query<KioskEmployee>(
    `SELECT employee.id, first_name, last_name, employee_number, pin.id IS NOT NULL AS has_pin,
       COALESCE(time_clock_enabled, TRUE) AS time_clock_enabled,
       EXISTS (SELECT FROM time_clock_punches WHERE employee_id = employee.id AND punch_out_at IS NULL) AS is_clocked_in
     FROM employees employee
       LEFT JOIN time_clock_pins pin ON pin.employee_id = employee.id AND pin.company_id = employee.company_id
     WHERE employee.company_id = $1 AND is_active ORDER BY first_name, last_name, employee.id`,
    [companyId],
  );
  return rows;
}

export async function checkKioskPin({ kiosk, body }: KioskCall): Promise<PinProof> {
  const fields = fieldsOf(body);
  const [employeeId, pin] = [readId(fields.employee_id), readPin(fields.pin)];
  if (employeeId === null || pin === null) throw badRequest('Employee and PIN required');
  // Both ids must match: an employee of another company yields no row and gets the same refusal as
  // one without a PIN.
  const { rows } = await database.query<PinHolder & { is_active: boolean; time_clock_enabled: boolean }>(
    `SELECT pin.id AS pin_id, pin.company_id, employee_id, first_name, last_name, is_active, time_clock_enabled
     FROM time_clock_pins pin JOIN employees employee ON employee.id = employee_id
     WHERE pin.company_id = $1 AND employee_id = $2`,
    [kiosk.company_id, employeeId],
  );
  const [holder] = rows;
  if (!holder) throw new Refusal(401, 'No PIN set for this employee');
  // Comes before checkPin, so for a closed employee the PIN isn't even compared.
  refuseClosed(holder);
  return checkPin(holder, kiosk.id, pin);
}

/** For people who may not punch without signing in, at a kiosk or by a link. */
export function refuseClosed(employee: { is_active: boolean; time_clock_enabled: boolean }): void {
  // The employee record goes first: somebody who is inactive and also has the time clock disabled
  // gets this message.
  if (!employee.is_active) throw new Refusal(403, 'Employee record disabled');
  if (!employee.time_clock_enabled) throw new Refusal(403, 'Time clock disabled for this employee');
}
