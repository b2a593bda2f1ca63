// How passwords are kept, compared and changed. bcrypt works on its own threads here, never on the event loop.
import bcrypt from 'bcrypt';
import { query } from '../../frame/server/database.ts';
import { forbidden, notFound, Refusal } from '../../frame/server/refusal.ts';
import { limitGuesses } from './attempts.ts';

export const shortestPassword = 6;

const cost = 10;

/** The hash of a password that nobody has. */
const nobodysHash = '$2b$10$AaoIhm6dzyR3aTyzgH.a7O7GvN1pUPxp1rfMHIsPgDb5yyeMSpZOe';

export function hashPassword(password: string): Promise<string> {
  return bcrypt.hash(password, cost);
}

/** Takes the same time when there is no such user, so that an answer's delay doesn't tell who exists. */
export async function isPasswordOf(user: { password_hash: string } | undefined, password: string): Promise<boolean> {
  const matches = await bcrypt.compare(password, user?.password_hash ?? nobodysHash);
  return matches && user !== undefined;
}

export async function changeOwnPassword(userId: number, currentPassword: string, newPassword: string): Promise<void> {
  const { rows } = await query<{ username: string; password_hash: string }>(
    'SELECT username, password_hash FROM users WHERE id = $1',
    [userId],
  );
  const user = rows[0];
  if (!user) throw notFound('User not found');
  const limits = [{ key: `password change of user ${userId}`, most: 10 }];
  const isRight = await limitGuesses(limits, async () => (await isPasswordOf(user, currentPassword)) || undefined);
  if (!isRight) throw new Refusal(401, 'Current password is incorrect');
  await storePassword(userId, newPassword, false);
  console.log(`Password changed by ${user.username} (user ${userId})`);
}

/** A password that somebody else has set must be changed by its user at the next sign-in. */
export async function setPassword(
  caller: { id: number; administersUsers: boolean },
  userId: number,
  newPassword: string,
): Promise<{ username: string }> {
  const { rows } = await query<{ username: string }>('SELECT username FROM users WHERE id = $1', [userId]);
  const user = rows[0];
  if (!user) throw notFound('User not found');
  const isOwn = caller.id === userId;
  if (!isOwn && !caller.administersUsers) throw forbidden('You can only change your own password');
  await storePassword(userId, newPassword, !isOwn);
  console.log(`Password of ${user.username} (user ${userId}) set by user ${caller.id}`);
  return user;
}

async function storePassword(userId: number, password: string, mustBeChanged: boolean): Promise<void> {
  await query('UPDATE users SET password_hash = $2, password_reset_required = $3 WHERE id = $1', [
    userId,
    await hashPassword(password),
    mustBeChanged,
  ]);
}
