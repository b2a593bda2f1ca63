// New lines over the older links: the server hands them to the page, and the page sends them on to be staged. Until all of
// them are, the next sync brings them again.
import { showFailure, showNotice } from '../../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../../frame/browser/request.ts';
import { openBooks, state } from '../../../../frame/browser/state.ts';
import type { StagingCounts } from '../../../common/bank-lines.ts';
import type { CompanySync, SyncedLine, SyncedLines } from '../../../common/bank-links.ts';
import { buildBankSyncNotification } from '../../../common/sync-notice.ts';
import { reviewLines } from '../../review-notice.ts';
import { linksData, listOf, loadConnectedBanks, loadMappedAccounts } from './links-data.ts';

/** Syncs one mapping. */
export async function syncMappedAccount(mappingId: number): Promise<void> {
  if (await syncLines(`/api/bank-sync/sync/${mappingId}`)) void reviewLines();
}

/** Syncs one account by the bank's own id. */
export async function syncBankAccount(accountId: string): Promise<void> {
  if (await syncLines(pathOf(accountId))) void reviewLines();
}

/** Syncs every account of a bank, one after another. */
export async function syncAllAccounts(connectionId: number): Promise<void> {
  const bank = listOf(linksData().banks).find((each) => each.id === connectionId);
  let hasNew = false;
  for (const { id } of bank?.accounts ?? []) hasNew = (await syncLines(pathOf(id))) || hasNew;
  if (hasNew) void reviewLines();
}

/** Without a name the lines get that of the ledger account and the bank. */
export async function stageTellerTransactions(
  transactions: readonly SyncedLine[],
  accountId: string,
  accountName?: string | null,
): Promise<StagingCounts> {
  const mapping = listOf(linksData().mappings).find((each) => each.teller_account_id === accountId);
  const name = accountName ?? (mapping ? `${mapping.local_account_name} (${mapping.institution_name})` : null);
  const lines = transactions
    .filter((line) => line.date && line.amount !== null)
    .map((line) => ({
      import_date: line.date,
      description: line.description || 'Unknown transaction',
      amount: line.amount,
      external_id: line.id ?? null,
      category: line.category,
      counterparty: line.counterparty,
      source: 'teller',
      source_account_id: accountId,
      source_account_name: name,
      status: 'pending',
    }));
  if (lines.length === 0) return { stagedCount: 0, duplicateCount: 0 };
  return request('POST', '/api/bank-import/stage-teller', { companyId: state.companyId, transactions: lines });
}

/** Syncs all companies of the user; the server stages what it finds. */
export async function syncAllCompaniesBankFeeds(): Promise<void> {
  showNotice('Syncing bank feeds for all companies...', 'info');
  try {
    const { results } = await request<{ results: CompanySync[] }>('POST', '/api/bank-sync/sync-all-companies');
    showNotice(...noticeOf(results));
  } catch (error) {
    showFailure(error, 'Failed to sync all companies: ');
  }
  await loadMappedAccounts();
}

function noticeOf(results: readonly CompanySync[]): [string, 'success' | 'info' | 'warning'] {
  const found = results.reduce((sum, result) => sum + result.transactionsFound, 0);
  const errors = results.reduce((sum, result) => sum + result.errors, 0);
  const { length } = results;
  if (length === 0) return ['No companies have mapped bank accounts to sync.', 'info'];
  if (found > 0)
    return [
      `Synced ${found} transactions across ${length} companies${errors > 0 ? ` (${errors} errors)` : ''}`,
      'success',
    ];
  if (errors === 0) return [`All ${length} companies up to date - no new transactions.`, 'info'];
  return [`Sync completed with ${errors} errors across ${length} companies.`, 'warning'];
}

const pathOf = (accountId: string) => `/api/bank-sync/accounts/${encodeURIComponent(accountId)}/sync`;

/** True when there are new lines to review. */
async function syncLines(path: string): Promise<boolean> {
  showNotice('Syncing transactions...', 'info');
  const books = openBooks();
  try {
    const { transactions, tellerAccountId, ...names } = await request<SyncedLines>('POST', path);
    // These lines belong to the books that were open: the next sync there brings them again.
    if (books !== openBooks()) return false;
    const name = names.tellerAccountName ?? names.localAccountName ?? 'Bank Account';
    const notice = buildBankSyncNotification(await stageTellerTransactions(transactions, tellerAccountId, name));
    showNotice(notice.text, notice.kind);
    await loadMappedAccounts();
    return notice.opensMatching;
  } catch (error) {
    await explain(error);
    return false;
  }
}

async function explain(error: unknown): Promise<void> {
  const { needsReconnect, retryable } = (error instanceof RequestError && error.body) || {};
  if (needsReconnect) {
    showNotice((error as Error).message, 'warning');
    await loadConnectedBanks();
  } else if (retryable) showNotice(`${(error as Error).message} You can try again.`, 'warning');
  else showFailure(error, 'Sync failed: ');
}
