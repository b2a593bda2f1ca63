// Numbers of checks that were written and voided, and whose entry is gone: no other check can have them.
import type { Runner } from '../../../frame/server/database.ts';

export async function keepCheckNumber(client: Runner, bankAccountId: number, number: string | null): Promise<void> {
  if (!number) return;
  await client.query(
    'INSERT INTO spent_check_numbers (bank_account_id, number) VALUES ($1, $2) ON CONFLICT DO NOTHING',
    [bankAccountId, number],
  );
}

/** For a check that was never written after all. */
export async function freeCheckNumber(client: Runner, bankAccountId: number, number: string | null): Promise<void> {
  await client.query('DELETE FROM spent_check_numbers WHERE bank_account_id = $1 AND number = $2', [
    bankAccountId,
    number,
  ]);
}
