// All transactions of the open company, newest first: finding them, and everything that is done with them.

import { addStyles } from '../../../frame/browser/draw.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import { onJournalChanged } from '../journal/journal-changes.ts';
import { memorizeEntry, showOtherPayees } from '../places.ts';
import { advanceMark } from '../reconciliation/reconciliation-marks.ts';
import { deleteTransaction, editTransaction, openAdvancedTransactionEditor } from './transaction-editing.ts';
import {
  filterFields,
  populateEntityFilters,
  type TransactionFilters,
  wireFilterFields,
} from './transaction-filters.ts';
import { type ListedTransaction, nameOf, transactionColumns } from './transaction-table.ts';
import styles from './transactions-hub.css' with { type: 'text' };

// The styles are added while this module is evaluated, before the list below is mounted.
addStyles(styles);

/** It reads itself anew after every change of the journal, so its actions don't ask for that. */
const transactionList = mountRecordList<ListedTransaction>('transactions', {
  records: 'transactions',
  follows: [onJournalChanged],
  columns: transactionColumns(toggleReconciliationStatus),
  twoLines: true,
  nameOf,
  rowClass: (entry) => (entry.is_voided ? 'voided' : ''),
  search: { id: 'transactionSearch' },
  filters: filterFields,
  onShow: populateEntityFilters,
  read: readTransactions,
  open: ({ id }) => editTransaction(id),
  rowActions: [
    { text: 'Edit', icon: 'edit', reads: true, run: ({ id }) => editTransaction(id) },
    { text: 'Void', icon: 'void', isOffered: (entry) => !entry.is_voided, run: ({ id }) => voidTransaction(id) },
    { text: 'Open with all lines', icon: 'journal', reads: true, run: ({ id }) => openAdvancedTransactionEditor(id) },
    {
      text: 'Memorize',
      icon: 'repeat',
      // The place is looked at when the action is considered, and not once at the start: without
      // content in memorizeEntry there is nothing that could run, and a voided transaction doesn't
      // get the action either.
      isOffered: (entry) => !entry.is_voided && memorizeEntry.content !== undefined,
      // The optional call covers a place without content, and void drops the result, so the list
      // gets nothing to wait for.
      run: ({ id }) => void memorizeEntry.content?.(id),
    },
    { text: 'Delete', icon: 'delete', run: async ({ id }) => void (await deleteTransaction(id)) },
  ],
  bulkActions: [
    { text: 'Mark reviewed', icon: 'complete', run: () => executeBulkOperation('Mark as Reviewed') },
    { text: 'Duplicate', icon: 'copy', run: () => executeBulkOperation('Duplicate Selected') },
    { text: 'Export', icon: 'download', reads: true, run: () => executeBulkOperation('Export Selected') },
    { text: 'Delete', icon: 'delete', run: () => executeBulkOperation('Delete Selected') },
  ],
  create: { text: 'New Transaction', icon: 'add', run: newTransaction },
  buttons: [
    { text: 'Cash sale', icon: 'cash', fillsList: true, run: () => newQuickEntry('cash-sale') },
    { text: 'Expense', icon: 'payment', fillsList: true, run: () => newQuickEntry('expense') },
    { text: 'Other payees', icon: 'people', reads: true, run: () => showOtherPayees.content?.() },
    { text: 'Import CSV', icon: 'upload', fillsList: true, run: openImport },
    { text: 'Export CSV', icon: 'download', reads: true, run: exportTransactions },
  ],
  empty: { icon: 'journal', title: 'No transactions found.', text: 'Click "New Transaction" to get started!' },
  ids: { body: 'transactionsTableBody', tickAll: 'selectAllTransactions' },
  tickClass: 'transaction-checkbox',
});
wireFilterFields();
// A function and not an array: the ids come from the ticks as they stand at the moment it is
// called.
publishValue('selectedTransactions', () => transactionList.ticked().map(({ id }) => id));

/** Lists the transactions that match, all of them without filters. It never fails: the user is told by a notice. */
export async function loadTransactions(filters: TransactionFilters = {}): Promise<[] | undefined> {
  // Without an open company nothing is requested and the answer is an empty array.
  if (state.companyId === null) return [];
  try {
    await transactionList.filter(filters);
  } catch (error) {
    // The error ends here, so a caller can't tell a failed reading from a good one: both answer
    // undefined.
    showFailure(error);
  }
  return undefined;
}

/** Draws an answer of the list's route: a page of it, or the bare transactions. */
export function displayTransactions(answer: unknown): void {
  // Brings three shapes together. A bare array becomes { transactions } without pagination, an
  // object is taken as it is, and null or undefined becomes an empty object, which then has no
  // transactions and leads to the error notice.
  const { transactions, pagination } = (Array.isArray(answer) ? { transactions: answer } : (answer ?? {})) as {
    transactions?: ListedTransaction[];
    pagination?: Pagination;
  };
  // An empty array is a valid answer and is drawn as an empty page; only something that is no
  // array counts as an error.
  if (Array.isArray(transactions)) transactionList.show({ rows: transactions, pagination });
  else showNotice('Error loading transactions. Please try again.', 'error');
}

/** Lists what matches the fields above the list. */
export const applyTransactionFilters = () => loadTransactions(Object.fromEntries(transactionList.readFilters()));
/**
 * Passes no filters, so loadTransactions falls back to its empty object, while
 * applyTransactionFilters passes what readFilters finds.
 */
export const clearTransactionFilters = () => loadTransactions();

/** Ticks or unticks all transactions of the page. */
export function toggleAllTransactions(
  box = document.getElementById('selectAllTransactions') as HTMLInputElement | null,
): void {
  // Ticking hands over the rows the list holds now, unticking an empty array, so the new choice
  // replaces the old one as a whole. Without the box on the page nothing changes.
  if (box) transactionList.tick(box.checked ? transactionList.rows : []);
}

export const updateSelectedTransactions = () => transactionList.takeTicks();

/** Goes on to the next status of the transaction's bank lines: not reconciled, pending, reconciled, and around. */
export async function toggleReconciliationStatus(transactionId: number, currentStatus: number): Promise<void> {
  // The result decides what follows: 0 tells the user that there was no bank line to change and
  // skips the reading, a positive number reads the list again, and an undefined result does
  // neither.
  const updated = await advanceMark(`/api/transactions/${transactionId}/reconciliation-status`, currentStatus);
  if (updated === 0) showNotice('This transaction has no line on an account with statements', 'info');
  if (updated) await transactionList.load();
}

/**
 * Has to stay a function declaration: mountRecordList receives it further up while the module is
 * still being evaluated, and a const defined here would not be initialized by then. It may change
 * the query it is given, as the address is put together only afterwards. With amountExact=50 and
 * amountFrom=10, only the 50 reaches the server.
 */
async function readTransactions(query: URLSearchParams) {
  // An exact amount stands above a range.
  if (query.has('amountExact')) for (const name of ['amountFrom', 'amountTo']) query.delete(name);
  type Answer = { transactions: ListedTransaction[]; pagination: Pagination };
  // A failed request throws from here, so the class below is left as it was and the caller gets
  // the error.
  const { transactions, pagination } = await request<Answer>('GET', `/api/transactions?${query}`);
  // Most firms review nothing, and descriptions need the room.
  const hasReviews = transactions.some(({ review_status: status }) => status !== 'pending');
  // Judged anew from the rows of each answer, so the class can change between pages. An empty page
  // has no reviewed row either and therefore also gets the class.
  document.getElementById('transactionsContent')!.classList.toggle('without-reviews', !hasReviews);
  return { rows: transactions, pagination };
}

/**
 * The module for bulk work is loaded on the first call, and later calls get the same instance. The
 * list is passed as an argument, so that module can work on this very list.
 */
export async function bulkOperations(): Promise<void> {
  await (await import('./transaction-bulk.ts')).bulkOperations(transactionList);
}

/**
 * The operation is chosen by its text, which differs from the label on the button: "Mark reviewed"
 * sends "Mark as Reviewed". A label can be reworded alone, but the operation has to stay as the
 * bulk module knows it.
 */
export async function executeBulkOperation(operation: string): Promise<void> {
  await (await import('./transaction-bulk.ts')).executeBulkOperation(transactionList, operation);
}

/**
 * Exports by the filters and not by the ticks, with the same readFilters that
 * applyTransactionFilters uses. The ticks are what exportSelectedTransactions goes by.
 */
export async function exportTransactions(): Promise<void> {
  await (await import('./transaction-export.ts')).exportTransactions(transactionList.readFilters());
}

export async function exportSelectedTransactions(): Promise<void> {
  // Without ticks this is an empty array, which is passed on as it is.
  const ids = transactionList.ticked().map(({ id }) => id);
  await (await import('./transaction-export.ts')).exportSelectedTransactions(ids);
}

/**
 * Asks for no new reading of the list, since that follows the journal's changes by itself.
 */
async function voidTransaction(id: number): Promise<void> {
  const { selectTransactionToVoid } = await import('../journal/void-entry.ts');
  await selectTransactionToVoid(id);
}

async function newTransaction(): Promise<void> {
  const { openEnhancedTransactionModal } = await import('../journal/transaction-form.ts');
  await openEnhancedTransactionModal();
}

/**
 * The buttons above pass "cash-sale" or "expense"; the kind goes on unchecked, as its type is a
 * plain string.
 */
async function newQuickEntry(kind: string): Promise<void> {
  const { createQuickEntry } = await import('./quick-entry.ts');
  await createQuickEntry(kind);
}

async function openImport(): Promise<void> {
  const { importTransactions } = await import('./transaction-import.ts');
  await importTransactions();
}
