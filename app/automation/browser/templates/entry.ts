// What templates offer to the page. The forms of documents show their button "Memorize" because of the places that are filled here.

import { memorizeDraft } from '../../../checks/browser/memorizing.ts';
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { fill } from '../../../frame/browser/places.ts';
import { memorizeEntry } from '../../../ledger/browser/places.ts';
import { memorizeBill } from '../../../purchases/browser/places.ts';
import { memorizeInvoice, memorizeWrittenInvoice } from '../../../sales/browser/places.ts';
import { memorizedManualDateUsesToday } from './date-preference.ts';

/**
 * Describes to the frame what the templates area provides: a view, modals, published functions,
 * fillings for the places of other areas, a setting and quick actions. Nearly all of it is given
 * as functions that import a module when called, so describing the area does not load the code
 * behind it. A module that several entries share is evaluated once and reused afterwards.
 */
const memorizing = () => import('./memorizing.ts');
const dialog = () => import('./memorize-dialog.ts');
/**
 * Serves the modal for recurring journal entries. The two loaders named recurringList and
 * recurringForm belong to the separate modals for recurring transactions.
 */
const recurring = () => import('./recurring-entry.ts');
const templates = () => import('./templates.ts');
const editor = () => import('./template-editor.ts');
const recurringList = () => import('./recurring-list.ts');
const recurringForm = () => import('./recurring-form.ts');
/**
 * This module is also imported statically above, so the dynamic import resolves to the same
 * instance, without a second copy.
 */
const preference = () => import('./date-preference.ts');

/**
 * The functions are named as plain strings in `published`, so renaming an export in one of the
 * modules means changing it here as well. The fillings wait for the memorizing module and then
 * pass on their argument, except the one for a written invoice, which passes nothing. The function
 * in publishedAtOnce is handed over directly, because it answers with a boolean and its callers
 * could not use a promise in its place.
 */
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
    { id: 'editMemorizedModal', load: editor },
    { id: 'recurringTransactionModal', load: recurringList },
    { id: 'recurringTransactionFormModal', load: recurringForm },
  ],
  published: [
    offer(
      templates,
      'deleteMemorizedTransaction',
      'formatFrequency',
      'loadMemorizedTransactions',
      'memDragOver',
      'processMemorizedTransactionsNow',
      'saveMemorizedOrder',
    ),
    offer(() => import('./create-now.ts'), 'createNowFromTemplate'),
    offer(
      editor,
      'addEditRJELine',
      'collectEditRJEEntries',
      'editMemorizedTransaction',
      'handleEditRJEDebitCredit',
      'onEditFrequencyChange',
      'populateEditMemorizedEntity',
      'removeEditRJELine',
      'resetEditRJEEntries',
      'updateEditDatePreview',
      'updateEditRJEBalance',
    ),
    offer(
      () => import('./template-actions.ts'),
      'createRecurringNow',
      'deleteRecurringTransaction',
      'toggleRecurringTransaction',
    ),
    offer(recurringList, 'openRecurringTransactionModal'),
    offer(
      recurringForm,
      'addRecurringLineItem',
      'editRecurringTransaction',
      'loadRecurringEntities',
      'onRecurringFrequencyChange',
      'onRecurringTypeChange',
      'showRecurringTransactionForm',
      'updateRecurringLineTotal',
    ),
    offer(
      memorizing,
      'memorizeBill',
      'memorizeGeneralTransaction',
      'memorizeInvoice',
      'memorizeInvoiceFromForm',
      'memorizeTransactionFromList',
    ),
    offer(dialog, 'onMemorizeFrequencyChange', 'promptDuplicateMemorizedTemplate', 'updateMemorizeDatePreview'),
    offer(recurring, 'addRJELine', 'handleRJEDebitCredit', 'openRecurringJournalEntryModal', 'updateRJEBalance'),
    offer(preference, 'onMemorizedManualDateToggle', 'renderMemorizedDatePref'),
  ],
  fills: [
    fill(memorizeEntry, async (id) => (await memorizing()).memorizeTransactionFromList(id)),
    fill(memorizeDraft, async (entry) => (await memorizing()).memorizeEntry(entry)),
    fill(memorizeInvoice, async (invoice) => (await memorizing()).memorizeInvoice(invoice)),
    fill(memorizeWrittenInvoice, async () => (await memorizing()).memorizeInvoiceFromForm()),
    fill(memorizeBill, async (bill) => (await memorizing()).memorizeBill(bill)),
  ],
  publishedAtOnce: { memorizedManualDateUsesToday },
  settings: [
    {
      section: 'my-preferences',
      title: 'Memorized transactions',
      // The module is awaited before it draws into the container, so the section stays as it was
      // until then.
      show: async (container) => (await preference()).showDatePreference(container),
    },
  ],
  quickActions: [
    {
      label: 'Recurring invoices and bills',
      group: 'Accounting',
      // Calls the module's function directly, the same one that is published by name above.
      run: async () => (await recurringList()).openRecurringTransactionModal(),
    },
    {
      label: 'Recurring journal entry',
      group: 'Accounting',
      // Leads to the journal entry modal, not to the list that the action before it opens.
      run: async () => (await recurring()).openRecurringJournalEntryModal(),
    },
  ],
};
