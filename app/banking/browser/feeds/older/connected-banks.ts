// What can be done with a bank that is linked through the provider before.
import { askAndSend } from '../../../../frame/browser/asked-changes.ts';
import { appPrompt, confirmDialog } from '../../../../frame/browser/dialogs.ts';
import { showFailure, showNotice } from '../../../../frame/browser/notice.ts';
import { request } from '../../../../frame/browser/request.ts';
import type { BankConnection, RemoteAccount } from '../../../common/bank-links.ts';
import { loadBankSyncData } from './links-data.ts';

/** Has the cloud service read the accounts of a bank anew. */
export async function fetchBankAccounts(connectionId: number): Promise<void> {
  showNotice('Fetching accounts from bank...', 'info');
  try {
    const path = `/api/bank-sync/connections/${connectionId}/fetch-accounts`;
    const { accounts } = await request<{ accounts: RemoteAccount[] }>('POST', path);
    // Counts all accounts in the answer, not just those that are new to the company. Only their
    // number is used here; the page gets its data from the reading below.
    showNotice(`Found ${accounts.length} accounts!`, 'success');
  } catch (error) {
    showFailure(error, 'Failed to fetch accounts: ');
  }
  // Outside the try, so that it also follows a failed fetch.
  await loadBankSyncData();
}

/** Gives a bank the name that this company knows it by. */
export async function renameBank({ id, institution_name }: BankConnection, label: string | null): Promise<void> {
  // A bank without a label starts with an empty field. Cancelling or leaving the field empty sends
  // nothing, and the present label stays.
  const name = await appPrompt(`What do you call ${institution_name}?`, label ?? '');
  if (!name) return;
  const body = { remoteConnectionId: id, institutionName: institution_name, label: name };
  // The institution's own name is sent unchanged beside the new label. A failure isn't caught
  // here: it goes to the caller, and the list isn't read again.
  await request('POST', '/api/bank-sync/connections/create-label', body);
  await loadBankSyncData();
}

export async function disconnectBank(connectionId: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Remove the bank',
    message:
      'Remove this legacy bank connection? This deletes it permanently. Your imported transactions are unaffected — to keep syncing this bank, re-link it with "Link Bank with Stripe".',
    confirmText: 'Remove',
    danger: true,
    method: 'DELETE',
    path: `/api/bank-sync/connections/${connectionId}`,
    done: 'Bank disconnected',
    refused: 'Failed to disconnect: ',
  });
  // Nothing is read again if the user declined or the removal didn't go through.
  if (isDone) await loadBankSyncData();
}

/** Forgets all older links of the company. */
export async function resetAllBankSync(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Reset bank sync',
    message:
      'This will clear ALL bank sync data for this company (mappings, connections, history).\n\nYou will need to reconnect your bank from scratch.\n\nContinue?',
    confirmText: 'Reset',
    danger: true,
  });
  // Nothing has been sent or announced up to here, so declining leaves everything as it is.
  if (!agrees) return;
  showNotice('Resetting bank sync data...', 'info');
  try {
    // The closing notice needs the counts from this answer, so asking, sending and telling are
    // separate steps here, unlike in disconnectBank().
    const answer = await request<{ deletedMappings?: number; deletedConnections?: number }>(
      'DELETE',
      '/api/bank-sync/reset-all',
    );
    // A count that the answer lacks is told as 0: with only deletedMappings 3, the notice says
    // "Cleared 3 mappings, 0 connections."
    const { deletedMappings = 0, deletedConnections = 0 } = answer;
    showNotice(
      `Bank sync reset complete! Cleared ${deletedMappings} mappings, ${deletedConnections} connections.`,
      'success',
    );
  } catch (error) {
    showFailure(error, 'Reset failed: ');
  }
  // Follows a failure too, so that the page shows what the server still holds.
  await loadBankSyncData();
}
