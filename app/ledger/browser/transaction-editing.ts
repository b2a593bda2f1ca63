// Opening stored transactions for change, and removing them, from whatever list shows them.
import { confirmDialog } from '../../frame/browser/dialogs.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { confirmReconciledEdit } from '../../reconciliation/browser/reconciled-guard.ts';
import { announceReopenedYears, confirmClosedYear, type ReopenedYear } from './closed-year.ts';
import { journalChanged } from './journal-changes.ts';
import type { StoredEntry } from './journal-lines.ts';

/** Opens an entry of two lines in its row of the register on screen, every other one in the form for transactions. */
export async function editTransaction(transactionId: number): Promise<void> {
  const entry = await readTransaction(transactionId);
  if (!entry || !(await confirmReconciledEdit(transactionId, 'edit'))) return;
  if (entry.entries.length === 2) {
    const { editTransactionInline } = await import('./register-entry.ts');
    if (editTransactionInline(transactionId, entry)) return;
  }
  const { openEditTransactionModal } = await import('./transaction-form.ts');
  await openEditTransactionModal(entry);
}

/** Resolves to true only when the transaction is gone. */
export async function deleteTransaction(transactionId: number): Promise<boolean> {
  const entry = await readTransaction(transactionId);
  if (!entry || !(await confirmReconciledEdit(transactionId, 'delete'))) return false;
  const agrees = await confirmDialog({
    title: 'Delete transaction',
    message: 'Are you sure you want to delete this transaction? This action cannot be undone.',
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees || !(await confirmClosedYear([entry.transaction_date], 'delete'))) return false;
  try {
    const answer = await request<{ reopenedYears: ReopenedYear[] }>('DELETE', `/api/transactions/${transactionId}`);
    journalChanged();
    showNotice('Transaction deleted successfully!', 'success');
    announceReopenedYears(answer);
    return true;
  } catch (error) {
    showFailure(error);
    return false;
  }
}

/** Null when it can't be changed here: the user has been told why. */
async function readTransaction(transactionId: number): Promise<StoredEntry | null> {
  try {
    const entry = await request<StoredEntry>('GET', `/api/transactions/${transactionId}`);
    if (!entry.owner_refusal) return entry;
    showNotice(entry.owner_refusal, 'info');
  } catch (error) {
    showFailure(error, 'Failed to load transaction for editing: ');
  }
  return null;
}
