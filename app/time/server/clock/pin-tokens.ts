// The proof that somebody has just typed the right PIN at one device. Pages pass it back with the punch that follows.
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { query } from '../../../frame/server/database.ts';
import { establishSecret } from '../../../frame/server/installation-secrets.ts';

/** Long enough for a photo, a position, the choice of a project and another try. */
export const TC_PIN_TOKEN_TTL_MS = 5 * 60_000;

/** Whose PIN it was, and where it was typed: a kiosk's id, or for a link the employee's own id below 0. */
export interface PinClaims {
  employee_id: number;
  device_id: number;
}

export async function tcSignPinToken({ employee_id, device_id }: PinClaims): Promise<string> {
  const text = `${employee_id}.${device_id}.${Date.now() + TC_PIN_TOKEN_TTL_MS}`;
  return Buffer.from(`${text}.${await tcPinTokenHmac(text)}`).toString('base64');
}

/** Null for whatever isn't a token of this installation, or no longer one. */
export async function tcVerifyPinToken(token: unknown): Promise<PinClaims | null> {
  if (typeof token !== 'string' || token.length > 500) return null;
  const fields = Buffer.from(token, 'base64').toString('utf8').split('.');
  if (fields.length !== 4) return null;
  const [employeeId, deviceId, expiresAt, mac] = fields as [string, string, string, string];
  const expected = Buffer.from(await tcPinTokenHmac(`${employeeId}.${deviceId}.${expiresAt}`));
  const given = Buffer.from(mac);
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null;
  return Date.now() > Number(expiresAt) ? null : { employee_id: Number(employeeId), device_id: Number(deviceId) };
}

async function tcPinTokenHmac(text: string): Promise<string> {
  return createHmac('sha256', await findSecret())
    .update(text)
    .digest('hex');
}

let secret: string | undefined;

async function findSecret(): Promise<string> {
  secret ??= await establishSecret(query, 'time_clock_pin_secret', randomBytes(32).toString('hex'));
  if (!secret) throw new Error('Could not establish a secret for PINs (app_secrets unavailable)');
  return secret;
}
