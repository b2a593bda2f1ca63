// What templates offer to the page. The forms of documents show their button "Memorize" because of the names here.
import type { AreaEntry } from '../../../frame/browser/entries.ts';
import { memorizedManualDateUsesToday } from './date-preference.ts';

const memorizing = () => import('./memorizing.ts');
const dialog = () => import('./memorize-dialog.ts');
const recurring = () => import('./recurring-entry.ts');
const templates = () => import('./templates.ts');
const preference = () => import('./date-preference.ts');

export const entry: AreaEntry = {
  views: [
    {
      view: 'memorized-transactions',
      contentId: 'memorizedTransactionsContent',
      title: 'Memorized List',
      icon: 'repeat',
      group: 'Accounting',
      load: templates,
    },
  ],
  modals: [
    { id: 'memorizeTransactionModal', load: dialog },
    { id: 'recurringJournalEntryModal', load: recurring },
  ],
  published: [
    {
      names: [
        'deleteMemorizedTransaction',
        'formatFrequency',
        'loadMemorizedTransactions',
        'memDragOver',
        'processMemorizedTransactionsNow',
        'saveMemorizedOrder',
        'toggleRecurringTransaction',
      ],
      load: templates,
    },
    {
      names: [
        'memorizeBill',
        'memorizeGeneralTransaction',
        'memorizeInvoice',
        'memorizeInvoiceFromForm',
        'memorizeTransactionFromList',
      ],
      load: memorizing,
    },
    {
      names: ['onMemorizeFrequencyChange', 'promptDuplicateMemorizedTemplate', 'updateMemorizeDatePreview'],
      load: dialog,
    },
    {
      names: ['addRJELine', 'handleRJEDebitCredit', 'openRecurringJournalEntryModal', 'updateRJEBalance'],
      load: recurring,
    },
    { names: ['onMemorizedManualDateToggle', 'renderMemorizedDatePref'], load: preference },
  ],
  publishedAtOnce: { memorizedManualDateUsesToday },
  settings: [
    {
      section: 'my-preferences',
      title: 'Memorized transactions',
      show: async (container) => (await preference()).showDatePreference(container),
    },
  ],
  quickActions: [
    {
      label: 'Recurring journal entry',
      group: 'Accounting',
      run: async () => (await recurring()).openRecurringJournalEntryModal(),
    },
  ],
};
