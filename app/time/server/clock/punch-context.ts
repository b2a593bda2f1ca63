// Whose punch it is: somebody at a kiosk, on a personal link, or signed in here.
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { forbidden, Refusal } from '../../../frame/server/refusal.ts';
import type { Call, CompanyCall, OpenGuard } from '../../../frame/server/routes.ts';
import type { PunchSource } from '../../common/time-clock.ts';
import { authenticateKiosk, kioskHeader, refuseClosed } from './kiosks.ts';
import { authenticateSelfPunch, linkDeviceId } from './links.ts';
import { findOwnEmployee } from './open-punches.ts';
import { tcVerifyPinToken } from './pin-tokens.ts';

/**
 * Who punches, for which company, and by which way. The punch functions take all of it from here
 * and not from the body. Only a kiosk fills device_id; links and logins leave it null.
 */
export interface PunchContext {
  company_id: number;
  employee_id: number;
  source: PunchSource;
  /** The kiosk. */
  device_id: number | null;
}

/**
 * The mere presence of the punch key tells these calls from those of members, see
 * tcResolvePunchContext.
 */
export interface PunchCall extends Call {
  punch: PunchContext;
}

/** Finds people without an account by what their device sends. All others are members, or nobody. */
export const punchGuard: OpenGuard<PunchCall> = {
  find(call) {
    // The kiosk header decides first, so a self_punch_token in the body is ignored when both are
    // sent. Null leaves the call to the login.
    if (call.headers[kioskHeader]) return atKiosk(call);
    return isEmptyField(fieldsOf(call.body).self_punch_token) ? null : onLink(call);
  },
};

async function atKiosk(call: Call): Promise<PunchCall> {
  const { kiosk } = await authenticateKiosk(call);
  const claims = await tcVerifyPinToken(fieldsOf(call.body).pin_token);
  // A missing or unreadable token gives undefined here, which equals no kiosk id, so this one
  // comparison refuses bad tokens and those of other devices.
  if (claims?.device_id !== kiosk.id) throw pinNeeded();
  // The token only proves that the PIN was right when it was issued. Whether the employee still
  // works here and may use the clock is read anew for each punch; if the PIN was removed
  // meanwhile, the join finds no row.
  const { rows } = await database.query<{ is_active: boolean; time_clock_enabled: boolean }>(
    `SELECT is_active, time_clock_enabled FROM employees employee JOIN time_clock_pins pin ON pin.employee_id = employee.id
     WHERE employee.id = $1 AND employee.company_id = $2`,
    [claims.employee_id, kiosk.company_id],
  );
  if (!rows[0]) throw pinNeeded();
  refuseClosed(rows[0]);
  const punch = { company_id: kiosk.company_id, employee_id: claims.employee_id, device_id: kiosk.id };
  return Object.assign(call, { punch: { ...punch, source: 'kiosk' as const } });
}

async function onLink(call: Call): Promise<PunchCall> {
  const { link } = await authenticateSelfPunch(call);
  const claims = await tcVerifyPinToken(fieldsOf(call.body).pin_token);
  // Both must match: the employee, so that nobody punches for another with their own token, and
  // the device id that stands for this link.
  if (claims?.employee_id !== link.employee_id || claims.device_id !== linkDeviceId(link)) throw pinNeeded();
  const punch = { company_id: link.company_id, employee_id: link.employee_id, device_id: null };
  return Object.assign(call, { punch: { ...punch, source: 'self_punch' as const } });
}

/**
 * The code lets the page tell this 401 from the others and ask for the PIN again.
 */
const pinNeeded = () => new Refusal(401, 'Please enter your PIN again.', { code: 'PIN_NEEDED' });

/**
 * Devices bring their context from the guard. For a member it is looked up by the login, and
 * without an active employee linked to it there is nobody to punch for.
 */
export async function tcResolvePunchContext(call: PunchCall | CompanyCall): Promise<PunchContext> {
  if ('punch' in call) return call.punch;
  const employee_id = await findOwnEmployee(call.companyId, call.user.id);
  if (employee_id === null)
    throw forbidden('Your login is not linked to an active employee of this company. Ask your manager to link it.');
  return { company_id: call.companyId, employee_id, source: 'app', device_id: null };
}
