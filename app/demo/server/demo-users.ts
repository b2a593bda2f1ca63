import { createUser } from '../../admin/server/users.ts';
import type { Transaction } from '../../frame/server/database.ts';

/** A user who gets to see the books at once, without the questions for those who begin. The name is the address, too. */
export async function createDemoUser(client: Transaction, username: string, passwordHash: string): Promise<number> {
  const { id } = await createUser(client, username, username, passwordHash);
  await client.query('UPDATE users SET is_demo = true WHERE id = $1', [id]);
  await client.query('INSERT INTO user_app_settings (user_id, home_prompt_dismissed_at) VALUES ($1, now())', [id]);
  return id;
}
