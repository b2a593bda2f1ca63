// Forgotten passwords: a code by e-mail, and a new password for whoever types it in.

import { randomInt } from 'node:crypto';
import { networkOf } from '../../frame/server/addresses.ts';
import { query, transaction } from '../../frame/server/database.ts';
import { isConfigured, sendEmail } from '../../frame/server/mail.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { limitGuesses, limitRequests } from './attempts.ts';
import { hashPassword, storePassword } from './passwords.ts';

const codeMinutes = 15;
const codeLength = 8;
const tokenLength = 40;

/** Without letters and digits that are easily taken for each other. */
const codeCharacters = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

/** Sends a code to the active user of that address. The answer is the same for every address. */
export async function sendResetCode(email: string, ip: string): Promise<void> {
  if (!isConfigured) {
    throw badRequest(
      'This installation can not send e-mail, so it can not send a reset code. ' +
        'Please ask your administrator to set a new password for you.',
    );
  }
  await limitRequests([
    { key: `reset codes asked from ${networkOf(ip)}`, most: 20 },
    { key: `reset codes for ${email.toLowerCase()}`, most: 3 },
  ]);
  const token = Array.from({ length: tokenLength }, () => codeCharacters[randomInt(codeCharacters.length)]).join('');
  const { rows } = await query<{ username: string; email: string }>(
    `WITH receiver AS (SELECT id, username, email FROM users WHERE lower(email) = lower($1) AND is_active),
     issued AS (
       INSERT INTO password_reset_tokens (user_id, token, expires_at)
       SELECT id, $2, now() + make_interval(mins => $3) FROM receiver
     )
     SELECT username, email FROM receiver`,
    [email, token, codeMinutes],
  );
  // Nobody waits for the mail service: a later answer would tell that the address is known.
  if (rows[0]) void sendCode(rows[0].email, rows[0].username, token.slice(0, codeLength));
}

/** Sets a new password for the user whose code or whole token that is. Answers whether a session was ended by it. */
export async function resetPasswordByCode(code: string, newPassword: string, ip: string): Promise<boolean> {
  const limits = [{ key: `reset codes typed from ${networkOf(ip)}`, most: 10 }];
  const reset = await limitGuesses(limits, () => findUnusedCode(code));
  if (!reset) throw badRequest('Invalid or expired reset code. Please request a new one.');
  const passwordHash = await hashPassword(newPassword);
  const wasSignedOut = await transaction(async (client) => {
    const { rowCount } = await client.query('UPDATE password_reset_tokens SET used = true WHERE id = $1 AND NOT used', [
      reset.id,
    ]);
    if (rowCount === 0) throw badRequest('Invalid or expired reset code. Please request a new one.');
    return storePassword(client, reset.user_id, passwordHash);
  });
  console.log(`Password of user ${reset.user_id} was reset with a code`);
  return wasSignedOut;
}

export async function removeExpiredCodes(): Promise<void> {
  await query('DELETE FROM password_reset_tokens WHERE expires_at < now()');
}

async function findUnusedCode(code: string): Promise<{ id: number; user_id: number } | undefined> {
  const { rows } = await query<{ id: number; user_id: number }>(
    `SELECT id, user_id FROM password_reset_tokens
     WHERE NOT used AND expires_at > now() AND (token = $1 OR upper(left(token, $2)) = upper($1))
     ORDER BY created_at DESC, id DESC LIMIT 1`,
    [code, codeLength],
  );
  return rows[0];
}

async function sendCode(email: string, username: string, code: string): Promise<void> {
  const text = `Hello ${username},

your code to set a new password is: ${code}

It works for ${codeMinutes} minutes. If you didn't ask for it, you can ignore this message.`;
  const html = `<p>Hello ${username},</p>
<p>your code to set a new password is:</p>
<p style="font-size: 24px; letter-spacing: 4px"><strong>${code}</strong></p>
<p>It works for ${codeMinutes} minutes. If you didn't ask for it, you can ignore this message.</p>`;
  await sendEmail(email, 'Your code to set a new password', html, text);
}
