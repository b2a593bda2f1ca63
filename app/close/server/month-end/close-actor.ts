// Who closes, as the months and their tasks name them.
import type { Author } from '../../../frame/server/audit.ts';
import { query } from '../../../frame/server/database.ts';

/** Remote accountants have no row among the users, and the name of a user goes when they do. */
export async function actorLabel({ userId, actor }: Author): Promise<string> {
  if (userId === null) return remoteLabel(actor.label).slice(0, 200);
  const { rows } = await query<{ username: string }>('SELECT username FROM users WHERE id = $1', [userId]);
  return (rows[0]?.username ?? `User #${userId}`).slice(0, 200);
}

function remoteLabel(email: string | undefined): string {
  if (!email) return 'Unknown user';
  return email.includes('@') ? `Remote accountant (${email})` : email;
}
