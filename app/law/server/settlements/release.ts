import type { Transaction } from '../../../frame/server/database.ts';

/** A settlement whose distribution is taken back waits for the next one, and its costs are open again. */
export async function releaseRecovery(client: Transaction, postingId: number): Promise<void> {
  const { rows } = await client.query<{ id: number }>(
    `UPDATE contingency_recoveries SET status = 'pending', distribution_date = NULL, client_check_number = NULL,
       trust_posting_id = NULL
     WHERE trust_posting_id = $1 RETURNING id`,
    [postingId],
  );
  if (rows[0])
    await client.query('UPDATE bills SET reimbursed_by_recovery_id = NULL WHERE reimbursed_by_recovery_id = $1', [
      rows[0].id,
    ]);
}
