// What writing and printing checks offers to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { fill } from '../../../frame/browser/places.ts';
import { companyIsKnown } from '../../../frame/browser/state.ts';
import type { StoredEntry } from '../../../ledger/browser/journal/journal-lines.ts';
import { showOtherPayees } from '../../../ledger/browser/places.ts';
import { numberToWords } from '../../common/amount-words.ts';
import { findBankLine } from '../../common/entry-shape.ts';
import { applyCheckAmountFill } from '../printing/check-settings.ts';

/**
 * The form's module is fetched at the first call, and later calls get the same module again. The
 * modal, the published functions, the quick action and the entry form share this loader, so they
 * work on one form with one state.
 */
const checkForm = () => import('./check-form.ts');
// Its papers name the company.
const printQueue = () => companyIsKnown().then(() => import('./print-queue.ts'));
const otherPayees = () => import('./other-payees.ts');
const printSettings = () => import('../printing/print-settings.ts');
const printRouting = () => import('../printing/print-routing.ts');

/**
 * Whatever goes through a loader costs nothing until it is used, but its callers have to wait for
 * a promise. The functions under publishedAtOnce are imported at the top instead, because they
 * have to be there without waiting.
 */
export const entry: AreaEntry = {
  modals: [
    { id: 'writeCheckModal', load: checkForm },
    { id: 'checksToPrintModal', load: printQueue },
    { id: 'otherPayeesModal', load: otherPayees },
  ],
  published: [
    offer(
      checkForm,
      'memorizeCheckFromForm',
      'openWriteCheckModal',
      'saveCheck',
      'saveCheckAndNew',
      'setCheckTemplateEditMode',
    ),
    offer(printQueue, 'openChecksToPrintQueue'),
    offer(otherPayees, 'openOtherPayeesModal', 'showTransactionsForPayee'),
    offer(() => import('../printing/check-print.ts'), 'buildCheckPrintWindow'),
    offer(printSettings, 'loadCheckPrintSettings', 'saveCheckPrintSettings'),
    offer(printRouting, 'loadPrintRoutingSettings', 'printViaRoute', 'savePrintRoutingSettings', 'testPrintRoute'),
  ],
  fills: [fill(showOtherPayees, async () => (await otherPayees()).openOtherPayeesModal())],
  publishedAtOnce: { applyCheckAmountFill, numberToWords, numberToWordsForCheck: numberToWords },
  quickActions: [
    { label: 'Check', group: 'Purchases', run: async () => (await checkForm()).openWriteCheckModal() },
    { label: 'Print checks', group: 'Purchases', run: async () => (await printQueue()).openChecksToPrintQueue() },
  ],
  settings: [
    {
      section: 'check-printing',
      title: 'Your check stock',
      // The module draws into the container it is given, so the section stays empty until the
      // import has resolved.
      show: async (container) => (await printSettings()).showCheckPrintSettings(container),
    },
    {
      section: 'check-printing',
      title: 'Printers',
      show: async (container) => (await printRouting()).showPrintRouting(container),
    },
  ],
  entryForms: [
    {
      // Both conditions must hold. An entry of type "Check" for which findBankLine finds no credit
      // line is not claimed by this form, since the form needs the bank account that the check is
      // drawn on.
      suits: ({ transaction_type, entries }: StoredEntry) =>
        transaction_type === 'Check' && findBankLine(entries, 'credit') !== null,
      open: async (check: StoredEntry) => (await checkForm()).openStoredCheck(check),
    },
  ],
};
