// Sign-in sessions: one live row a user. A token without a live row opens nothing, whatever its signature says.
import { createHash } from 'node:crypto';
import type { Runner } from '../database.ts';
import { isSharedAccount } from '../demo.ts';
import { signToken } from './token-secret.ts';

const sessionSeconds = 30 * 24 * 60 * 60;

export function sessionDigest(token: string): string {
  return createHash('sha256').update(token).digest('hex');
}

/**
 * Opens a session for the user and ends the one that was live. Answers the token to hand out and whether an older
 * session was taken over. The caller's transaction holds the user's row, so that sign-ins of one user take turns.
 */
export async function openSession(
  client: Runner,
  user: { id: number; username: string },
): Promise<{ token: string; tookOver: boolean }> {
  const isShared = isSharedAccount(user.username);
  const ended = isShared ? 0 : await endSessionsOfUser(client, user.id);
  const token = await signToken({ userId: user.id, username: user.username }, sessionSeconds);
  await client.query(
    `INSERT INTO active_sessions (user_id, session_token, expires_at, is_shared)
     VALUES ($1, $2, now() + make_interval(secs => $3), $4)`,
    [user.id, sessionDigest(token), sessionSeconds, isShared],
  );
  return { token, tookOver: ended > 0 };
}

/** Ends the session of that token. An unknown or ended one changes nothing. */
export async function endSession(client: Runner, token: string): Promise<void> {
  await client.query(
    'UPDATE active_sessions SET is_active = false, expires_at = now() WHERE session_token = $1 AND is_active',
    [sessionDigest(token)],
  );
}

/** Ends the user's live session, unless it is that of the given token. Answers how many had still been valid. */
export async function endSessionsOfUser(client: Runner, userId: number, keptToken = ''): Promise<number> {
  const { rows } = await client.query<{ was_valid: boolean }>(
    `UPDATE active_sessions s SET is_active = false, expires_at = LEAST(s.expires_at, now())
     FROM active_sessions before
     WHERE s.user_id = $1 AND s.is_active AND s.session_token <> $2 AND before.id = s.id
     RETURNING before.expires_at > now() AS was_valid`,
    [userId, sessionDigest(keptToken)],
  );
  return rows.filter((row) => row.was_valid).length;
}
