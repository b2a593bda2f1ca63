import type { Runner } from '../../frame/server/database.ts';
import { isSharedAccount } from '../../frame/server/demo.ts';
import { forbidden } from '../../frame/server/refusal.ts';
import { isDemoMode } from '../../frame/server/settings.ts';

/** One visitor of the demo would lock all others out by a new password or a membership that ends. */
export async function refuseIfShared(client: Runner, userId: number): Promise<void> {
  if (!isDemoMode()) return;
  const { rows } = await client.query<{ username: string }>('SELECT username FROM users WHERE id = $1', [userId]);
  if (rows[0] && isSharedAccount(rows[0].username))
    throw forbidden('All visitors of the demo use this account, so it stays as it is.');
}
