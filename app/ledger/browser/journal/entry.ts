// What the forms for journal entries offer to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { evaluateAmountField } from './amount-evaluation.ts';

/**
 * The four forms stand here behind dynamic imports, so none of them loads until one of these
 * functions is called. Amount evaluation is imported statically instead: its blur listener is
 * registered as soon as this module runs, and the registers and the check form rely on it without
 * a journal form being open. The functions addJournalLine, removeJournalLine and
 * updateJournalTotals are not listed, as the journal form publishes them itself once it is loaded.
 */
export const entry: AreaEntry = {
  modals: [
    { id: 'enhancedTransactionModal', load: () => import('./transaction-form.ts') },
    { id: 'generalJournalModal', load: () => import('./journal-form.ts') },
    { id: 'transferFundsModal', load: () => import('./transfer-form.ts') },
    { id: 'voidTransactionModal', load: () => import('./void-entry.ts') },
  ],
  published: [
    offer(() => import('./intercompany-partner.ts'), 'loadIntercompanyPartners'),
    offer(
      () => import('./transaction-form.ts'),
      'openEditTransactionModal',
      'openEnhancedTransactionModal',
      'openQuickAddAccountFromTransaction',
      'openQuickAddEntityFromTransaction',
      'saveAndNewTransaction',
    ),
    offer(
      () => import('./journal-form.ts'),
      'deleteJournalEntryFromModal',
      'loadJournalEntities',
      'openGeneralJournalModal',
      'saveJournalEntry',
    ),
    offer(
      () => import('./transfer-form.ts'),
      'openTransferFundsModal',
      'saveTransfer',
      'updateTransferAccountDropdowns',
    ),
    offer(
      () => import('./void-entry.ts'),
      'confirmVoidTransaction',
      'loadRecentTransactionsForVoid',
      'openVoidTransactionModal',
      'selectTransactionToVoid',
    ),
  ],
  quickActions: [
    {
      label: 'Journal entry',
      group: 'Accounting',
      // A module is evaluated once, so a second pick reuses the modal that the first import
      // mounted.
      run: async () => (await import('./journal-form.ts')).openGeneralJournalModal(),
    },
    {
      label: 'Transfer',
      group: 'Banking',
      run: async () => (await import('./transfer-form.ts')).openTransferFundsModal(),
    },
    {
      label: 'Void a transaction',
      group: 'Accounting',
      run: async () => (await import('./void-entry.ts')).openVoidTransactionModal(),
    },
  ],
  publishedAtOnce: { evaluateAmountField },
};
