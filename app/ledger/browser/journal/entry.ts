// What the forms for journal entries offer to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';
import { evaluateAmountField } from './amount-evaluation.ts';

export const entry: AreaEntry = {
  modals: [
    { id: 'enhancedTransactionModal', load: () => import('./transaction-form.ts') },
    { id: 'generalJournalModal', load: () => import('./journal-form.ts') },
    { id: 'transferFundsModal', load: () => import('./transfer-form.ts') },
    { id: 'voidTransactionModal', load: () => import('./void-entry.ts') },
  ],
  published: [
    { names: ['loadIntercompanyPartners'], load: () => import('./intercompany-partner.ts') },
    {
      names: [
        'openEditTransactionModal',
        'openEnhancedTransactionModal',
        'openQuickAddAccountFromTransaction',
        'openQuickAddEntityFromTransaction',
        'saveAndNewTransaction',
      ],
      load: () => import('./transaction-form.ts'),
    },
    {
      names: ['deleteJournalEntryFromModal', 'loadJournalEntities', 'openGeneralJournalModal', 'saveJournalEntry'],
      load: () => import('./journal-form.ts'),
    },
    {
      names: ['openTransferFundsModal', 'saveTransfer', 'updateTransferAccountDropdowns'],
      load: () => import('./transfer-form.ts'),
    },
    {
      names: [
        'confirmVoidTransaction',
        'loadRecentTransactionsForVoid',
        'openVoidTransactionModal',
        'selectTransactionToVoid',
      ],
      load: () => import('./void-entry.ts'),
    },
  ],
  quickActions: [
    {
      label: 'Journal entry',
      group: 'Accounting',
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
