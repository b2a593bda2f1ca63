// Signing in. A user has one live session: whoever signs in elsewhere ends the older one and its window is told.

import { openSession } from '../../frame/server/access/sessions.ts';
import { networkOf } from '../../frame/server/addresses.ts';
import { query, type Runner, transaction } from '../../frame/server/database.ts';
import { notifySessionTakeover } from '../../frame/server/events.ts';
import { forbidden, Refusal } from '../../frame/server/refusal.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import { type Limit, limitGuesses } from './attempts.ts';
import { describeDevice } from './devices.ts';
import { isFirstUser } from './installation.ts';
import { isPasswordOf } from './passwords.ts';

/** What the page keeps about who is signed in. */
export interface SignedInUser {
  id: number;
  username: string;
  displayName: string;
  email: string;
  isPrimaryAdmin: boolean;
  /** Nobody administers the installation, and this user may take the role. */
  mayClaimPrimaryAdmin: boolean;
  passwordResetRequired: boolean;
  /** The company that the user worked in last and may still open. */
  company_id: number | null;
  companyName: string | null;
}

export interface Device {
  ip: string;
  userAgent: string;
  /** The random id that a browser keeps for itself. */
  fingerprint: string | null;
}

interface UserRow {
  id: number;
  username: string;
  password_hash: string;
  is_active: boolean;
}

const isNotCorrect = new Refusal(401, 'The username or password is not correct.');

export async function signIn(
  username: string,
  password: string,
  device: Device,
): Promise<{ token: string; user: SignedInUser }> {
  const { rows } = await query<UserRow>(
    'SELECT id, username, password_hash, is_active FROM users WHERE lower(username) = lower($1)',
    [username],
  );
  const limits = await signInLimits(username, rows[0], device);
  const user = await limitGuesses(limits, async () => ((await isPasswordOf(rows[0], password)) ? rows[0] : undefined));
  if (!user) throw isNotCorrect;
  if (!user.is_active) {
    throw forbidden('This account has been deactivated. Please ask an administrator to activate it again.');
  }
  return openUserSession(user, device);
}

/** Opens a session for somebody who has proved who they are, if with a password, then with the one that still holds. */
export async function openUserSession(
  user: { id: number; username: string; password_hash?: string },
  device: Device,
): Promise<{ token: string; user: SignedInUser }> {
  return transaction(async (client) => {
    const { rowCount } = await client.query(
      'SELECT FROM users WHERE id = $1 AND is_active AND password_hash = COALESCE($2, password_hash) FOR NO KEY UPDATE',
      [user.id, user.password_hash ?? null],
    );
    if (rowCount === 0) throw isNotCorrect;
    const { token, tookOver } = await openSession(client, user);
    await client.query('UPDATE users SET last_login = now() WHERE id = $1', [user.id]);
    const signedIn = await readSignedInUser(client, user.id);
    const sameDevice = await wasLastSignedInOn(client, user.id, device);
    const place = describeDevice(device.userAgent);
    const log = (event: string, description: string) =>
      client.query(
        `INSERT INTO session_audit_log
           (user_id, company_id, event_type, event_description, device_ip, device_fingerprint)
         VALUES ($1, $2, $3, $4, $5, $6)`,
        [user.id, signedIn.company_id, event, description, device.ip, device.fingerprint],
      );
    if (tookOver && sameDevice) {
      await log('session_replaced_same_device', `Signed in again on the same device (${place})`);
    } else if (tookOver) {
      await log('session_taken_over', `An older session was ended by a sign-in from ${place}`);
      client.afterCommit(() =>
        notifySessionTakeover(user.id, `You were signed out because your account signed in from ${place}.`, token),
      );
    }
    await log('login', `Signed in from ${place}`);
    return { token, user: signedIn };
  });
}

export async function readSignedInUser(client: Runner, userId: number): Promise<SignedInUser> {
  const { rows } = await client.query<SignedInUser>(
    `SELECT u.id, u.username, CASE WHEN $2 AND u.is_demo THEN 'Demo User' ELSE u.username END AS "displayName", u.email, u.is_primary_admin AS "isPrimaryAdmin",
       NOT $2 AND NOT EXISTS (SELECT FROM users WHERE is_primary_admin) AND ${isFirstUser} AS "mayClaimPrimaryAdmin",
       u.password_reset_required AS "passwordResetRequired", last.id AS company_id, last.name AS "companyName"
     FROM users u
     LEFT JOIN LATERAL (
       SELECT c.id, c.name
       FROM active_sessions s
       JOIN company_users m ON m.user_id = s.user_id AND m.company_id = s.company_id
       JOIN companies c ON c.id = m.company_id AND c.is_active
       WHERE s.user_id = u.id
       ORDER BY s.last_activity_at DESC
       LIMIT 1
     ) last ON true
     WHERE u.id = $1`,
    [userId, isDemoMode()],
  );
  return rows[0] as SignedInUser;
}

/**
 * An account's wrong passwords count by where they come from: each device and each address that it was signed in on
 * before counts for itself, all others together. Strangers' guesses thus lock nobody out of their own computer. Nor do
 * those of colleagues who share one address: it counts for devices only that the account doesn't know.
 */
async function signInLimits(username: string, user: UserRow | undefined, device: Device): Promise<Limit[]> {
  const { rows } = await query<{ device: boolean | null; address: boolean | null }>(
    `SELECT bool_or(device_fingerprint = $2) AS device, bool_or(device_ip = $3) AS address
     FROM session_audit_log WHERE user_id = $1 AND event_type = 'login'`,
    [user?.id ?? null, device.fingerprint, device.ip],
  );
  const network = networkOf(device.ip);
  const place = rows[0]?.device ? `device ${device.fingerprint}` : rows[0]?.address ? network : 'elsewhere';
  const ofAccount = { key: `sign-in of ${username.toLowerCase()} ${place}`, most: 10 };
  return rows[0]?.device ? [ofAccount] : [{ key: `sign-in from ${network}`, most: 50 }, ofAccount];
}

async function wasLastSignedInOn(client: Runner, userId: number, device: Device): Promise<boolean> {
  const { rows } = await client.query<{ device_fingerprint: string | null }>(
    `SELECT device_fingerprint FROM session_audit_log
     WHERE user_id = $1 AND event_type = 'login' ORDER BY created_at DESC, id DESC LIMIT 1`,
    [userId],
  );
  return device.fingerprint !== null && rows[0]?.device_fingerprint === device.fingerprint;
}
