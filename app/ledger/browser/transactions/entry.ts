// What the list of transactions offers to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * Each import stands inside a function, so evaluating this object loads none of these modules; a
 * module comes in when its loader is called. In transaction-editing.ts, viewTransactionDetails is
 * a second export name for openAdvancedTransactionEditor, so both names lead to the same function.
 * The function under owners takes the id of a transaction and hands it to editTransaction.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'transactions',
      contentId: 'transactionsContent',
      title: 'Transactions',
      icon: 'journal',
      group: 'Accounting',
      // The published list functions below name the same module, and import() gives both the same
      // instance, so they share its state.
      load: () => import('./transactions-hub.ts'),
    },
  ],
  modals: [{ id: 'importTransactionsModal', load: () => import('./transaction-import.ts') }],
  published: [
    offer(
      () => import('./transaction-editing.ts'),
      'deleteTransaction',
      'editTransaction',
      'openAdvancedTransactionEditor',
      'openTransactionByType',
      'viewTransactionDetails',
    ),
    offer(
      () => import('./transactions-hub.ts'),
      'applyTransactionFilters',
      'bulkOperations',
      'clearTransactionFilters',
      'displayTransactions',
      'executeBulkOperation',
      'exportSelectedTransactions',
      'exportTransactions',
      'loadTransactions',
      'toggleAllTransactions',
      'toggleReconciliationStatus',
      'updateSelectedTransactions',
    ),
    offer(() => import('./transaction-filters.ts'), 'populateEntityFilters'),
    offer(() => import('./transaction-export.ts'), 'exportTransactionsToCSV'),
    offer(() => import('./transaction-import.ts'), 'importTransactions'),
    offer(() => import('./transaction-csv.ts'), 'parseCSVDate', 'parseCSVTransaction'),
    offer(() => import('./quick-entry.ts'), 'createQuickEntry'),
  ],
  owners: { transaction: async (id) => (await import('./transaction-editing.ts')).editTransaction(id) },
};
