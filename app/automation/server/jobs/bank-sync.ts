// Fetches what is new at all banks that the company has linked, for its review.
import { syncLinkedAccounts } from '../../../banking/server/sync-accounts.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { JobResult } from '../../common/jobs.ts';

const noAccounts = 'No connected bank accounts to sync (connect banks in Bank Import → Bank Feeds)';

/**
 * An account that fails doesn't throw: its failure comes back as text and ends up in the message.
 */
export async function executeBankSyncJob(companyId: number, userId: number | null): Promise<JobResult> {
  const { accountCount, newLineCount, failures } = await syncLinkedAccounts(companyId, userId);
  if (accountCount === 0) return { success: true, message: noAccounts, details: { accounts_synced: 0 } };
  // One failure stands for one account: 3 linked with 1 failure make 2 synced.
  const accounts_synced = accountCount - failures.length;
  const lines = countOf(newLineCount, 'new transaction');
  const synced = `Bank sync: ${countOf(accounts_synced, 'account')} synced, ${lines}`;
  // One failing account marks the whole run as failed, although the lines of the others are still
  // counted.
  return {
    success: failures.length === 0,
    message: [synced, ...failures].join('. '),
    details: { accounts_synced, new_transactions: newLineCount, errors: failures },
  };
}
