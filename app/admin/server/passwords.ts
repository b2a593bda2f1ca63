// How passwords are kept, compared and changed. bcrypt works on its own threads here, never on the event loop.
import bcrypt from 'bcrypt';
import { endSessionsOfUser } from '../../frame/server/access/sessions.ts';
import { query, type Transaction, transaction } from '../../frame/server/database.ts';
import { notifySessionTakeover } from '../../frame/server/events.ts';
import { forbidden, notFound, Refusal } from '../../frame/server/refusal.ts';
import { limitGuesses } from './attempts.ts';
import { refuseIfShared } from './shared-account.ts';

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

/** Who changes a password, and with which session. */
export interface PasswordChanger {
  id: number;
  sessionToken: string;
  administersUsers: boolean;
}

const isIncorrect = new Refusal(401, 'Current password is incorrect');

export async function changeOwnPassword(
  caller: PasswordChanger,
  currentPassword: string,
  newPassword: string,
): Promise<void> {
  const userId = caller.id;
  const { rows } = await query<{ username: string; password_hash: string }>(
    'SELECT username, password_hash FROM users WHERE id = $1',
    [userId],
  );
  const user = rows[0];
  if (!user) throw notFound('User not found');
  const limits = [{ key: `password change of user ${userId}`, most: 10 }];
  const isRight = await limitGuesses(limits, async () => (await isPasswordOf(user, currentPassword)) || undefined);
  if (!isRight) throw isIncorrect;
  const passwordHash = await hashPassword(newPassword);
  await transaction(async (client) => {
    // An administrator may have set another one meanwhile, to keep somebody out who knew this one.
    const { rowCount } = await client.query(
      'SELECT FROM users WHERE id = $1 AND password_hash = $2 FOR NO KEY UPDATE',
      [userId, user.password_hash],
    );
    if (rowCount === 0) throw isIncorrect;
    await storePassword(client, userId, passwordHash, { mustBeChanged: false, keptToken: caller.sessionToken });
  });
  console.log(`Password changed by ${user.username} (user ${userId})`);
}

/**
 * A password that somebody else has set must be changed by its user at the next sign-in. Answers whether the user was
 * signed out by it.
 */
export async function setPassword(
  caller: PasswordChanger,
  userId: number,
  newPassword: string,
): Promise<{ username: string; wasSignedOut: boolean }> {
  const { rows } = await query<{ username: string }>('SELECT username FROM users WHERE id = $1', [userId]);
  const user = rows[0];
  if (!user) throw notFound('User not found');
  const isOwn = caller.id === userId;
  if (!isOwn && !caller.administersUsers) throw forbidden('You can only change your own password');
  const passwordHash = await hashPassword(newPassword);
  const wasSignedOut = await transaction((client) =>
    storePassword(client, userId, passwordHash, {
      mustBeChanged: !isOwn,
      keptToken: isOwn ? caller.sessionToken : undefined,
    }),
  );
  console.log(`Password of ${user.username} (user ${userId}) set by user ${caller.id}`);
  return { username: user.username, wasSignedOut };
}

/**
 * Every new password is stored here. It ends the user's sessions, since somebody else may have opened them with the old
 * one, and tells their windows why. Only the session that changes the password goes on. Answers whether one was ended.
 */
export async function storePassword(
  client: Transaction,
  userId: number,
  passwordHash: string,
  { mustBeChanged, keptToken }: { mustBeChanged?: boolean; keptToken?: string } = {},
): Promise<boolean> {
  await refuseIfShared(client, userId);
  await client.query(
    `UPDATE users SET password_hash = $2, password_reset_required = COALESCE($3, password_reset_required)
     WHERE id = $1`,
    [userId, passwordHash, mustBeChanged ?? null],
  );
  const ended = await endSessionsOfUser(client, userId, keptToken);
  if (ended > 0) {
    const message = 'You were signed out because the password of your account was changed.';
    client.afterCommit(() => notifySessionTakeover(userId, message, keptToken, 'password_changed'));
  }
  return ended > 0;
}
