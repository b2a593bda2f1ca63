import { createUser } from '../../admin/server/users.ts';
import type { Transaction } from '../../frame/server/database.ts';

/** A user who gets to see the books at once, without the questions for those who begin. The name is the address, too. */
export async function createDemoUser(client: Transaction, username: string, passwordHash: string): Promise<number> {
  const { id } = await createUser(client, username, username, passwordHash);
  await client.query('UPDATE users SET is_demo = true WHERE id = $1', [id]);
  await useUsualSettings(client, id);
  return id;
}

async function useUsualSettings(client: Transaction, userId: number): Promise<void> {
  await client.query('DELETE FROM user_app_settings WHERE user_id = $1', [userId]);
  await client.query('INSERT INTO user_app_settings (user_id, home_prompt_dismissed_at) VALUES ($1, now())', [userId]);
}

/** Takes away what visitors have set up for the shared account itself. The funds of governments get their groups anew. */
export async function clearSharedAccount(client: Transaction, userId: number): Promise<void> {
  await useUsualSettings(client, userId);
  await client.query('DELETE FROM connection_profiles WHERE user_id = $1', [userId]);
  await client.query(
    "DELETE FROM consolidation_groups WHERE owner_user_id = $1 AND group_type IS DISTINCT FROM 'government_entity'",
    [userId],
  );
}
