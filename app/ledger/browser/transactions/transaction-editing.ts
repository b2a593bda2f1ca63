// Opening stored transactions for change, and removing them, from whatever list shows them.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { findEntryForm, findOwner } from '../../../frame/browser/entries.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { currentView } from '../../../frame/browser/view.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { booksChanged, changeJournal } from '../journal/closed-year.ts';
import type { StoredEntry } from '../journal/journal-lines.ts';
import { openOlderPayment } from '../places.ts';
import { confirmReconciledEdit } from '../reconciliation/reconciled-guard.ts';

/**
 * Opens a transaction in the screen that suits it: an entry of two lines in its row of the register on screen, a check, a
 * transfer or the payment of an invoice in its own form, every other one in the form for transactions.
 */
export async function editTransaction(transactionId: number): Promise<void> {
  const noAnswer = 'Error loading transaction. Please try again.';
  const reading = readTransaction(transactionId, 'Failed to load transaction for editing: ', noAnswer);
  const entry = await latest(openEntry, reading);
  if (entry && !(await openDocument(entry)) && !isOwned(entry)) await openEntry(entry);
}

/** The same for lists of findings, which say themselves why a transaction can't be opened: it throws. */
export async function openTransactionByType(_type: string, transactionId: number): Promise<void> {
  const entry = await latest(openEntry, request<StoredEntry>('GET', `/api/transactions/${transactionId}`));
  if (!entry || (await openDocument(entry))) return;
  if (entry.owner_refusal) throw new Error(entry.owner_refusal);
  await openEntry(entry);
}

/** Opens a transaction with all of its lines, whatever their number. */
export async function openAdvancedTransactionEditor(transactionId: number): Promise<void> {
  const entry = await latest(openEntry, readTransaction(transactionId, 'Failed to open transaction editor: '));
  if (!entry || (await openDocument(entry)) || isOwned(entry)) return;
  if (await confirmReconciledEdit(transactionId, 'edit')) await openForm(entry);
}

/** The name by which lists of documents ask for one that has no screen of its own. */
export { openAdvancedTransactionEditor as viewTransactionDetails };

/** Resolves to true only when the transaction is gone. */
export async function deleteTransaction(transactionId: number): Promise<boolean> {
  const noAnswer = 'Failed to delete transaction. Please try again.';
  const entry = await readTransaction(transactionId, 'Error: ', noAnswer);
  if (!entry || isOwned(entry) || !(await confirmReconciledEdit(transactionId, 'delete'))) return false;
  const agrees = await confirmDialog({
    title: 'Delete transaction',
    message: `Are you sure you want to delete this transaction? This action cannot be undone.\n\n${describe(entry)}`,
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return false;
  try {
    const path = `/api/transactions/${transactionId}`;
    const answer = await changeJournal<{ reopenedYears: ReopenedYear[] }>('delete', 'DELETE', path);
    if (!answer) return false;
    showNotice('Transaction deleted successfully!', 'success');
    booksChanged(answer);
    return true;
  } catch (error) {
    showFailure(error, 'Error: ', noAnswer);
    return false;
  }
}

/** Null when it can't be read: the user has been told why. */
async function readTransaction(transactionId: number, failure: string, noAnswer?: string): Promise<StoredEntry | null> {
  try {
    return await request<StoredEntry>('GET', `/api/transactions/${transactionId}`);
  } catch (error) {
    showFailure(error, failure, noAnswer);
    return null;
  }
}

/** Tells the transaction apart from its neighbours in the list. */
function describe({ transaction_date: date, description, transaction_type: type, total_amount: amount }: StoredEntry) {
  return `${formatDateDisplay(date)}  ${description || type}  ${formatCurrency(amount)}`;
}

/** True, with the server's word on it, for an entry that only its document may change. */
function isOwned({ owner_refusal: refusal }: StoredEntry): boolean {
  if (refusal) showNotice(refusal, 'info');
  return refusal !== null;
}

/** Opens the document that the entry belongs to. False when it belongs to none, or nothing here can show it. */
async function openDocument(entry: StoredEntry): Promise<boolean> {
  const { owner_type: type, owner_id: id } = entry;
  const open = findOwner(type);
  // What belongs to no record of these books, such as the paychecks of another product, is a plain entry.
  if (!open || id === null) return (await openOlderPayment.content?.(entry)) ?? false;
  await open(id);
  return true;
}

async function openEntry(entry: StoredEntry): Promise<void> {
  if (!(await latest(openEntry, confirmReconciledEdit(entry.id, 'edit')))) return;
  const isSimple = entry.entries.length === 2 && !entry.is_voided;
  if (isSimple && currentView() === 'register') {
    const { editTransactionInline } = await import('../register/register-entry.ts');
    if (editTransactionInline(entry.id, entry)) return;
  }
  const ownForm = entry.is_voided ? undefined : findEntryForm(entry);
  if (ownForm) await ownForm.open(entry);
  else if (isSimple && entry.transaction_type === 'Transfer') {
    const { openTransferFundsModal } = await import('../journal/transfer-form.ts');
    await openTransferFundsModal(entry);
  } else await openForm(entry);
}

async function openForm(entry: StoredEntry): Promise<void> {
  const { openEditTransactionModal } = await import('../journal/transaction-form.ts');
  await openEditTransactionModal(entry);
}
