// What deposits of money from any sources offer to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import type { StoredEntry } from '../../../ledger/browser/journal/journal-lines.ts';
import { findBankLine } from '../../common/entry-shape.ts';

/**
 * Loading the module mounts the modal and builds its line table. That happens on the first call;
 * later calls get the same module, with the same form state.
 */
const depositForm = () => import('./deposit-form.ts');

export const entry: AreaEntry = {
  modals: [{ id: 'makeDepositModal', load: depositForm }],
  published: [
    offer(
      depositForm,
      'addDepositItem',
      'memorizeDepositFromForm',
      'openMakeDepositModal',
      'saveDeposit',
      'saveDepositAndNew',
      'toggleDepositAccountFilter',
      'updateDepositTotal',
    ),
    offer(() => import('./deposit-lines.ts'), 'toggleDepositCheckNumber'),
  ],
  quickActions: [
    { label: 'Deposit other money', group: 'Banking', run: async () => (await depositForm()).openMakeDepositModal() },
  ],
  entryForms: [
    {
      // The form fills its bank account from the debit line found here, so a deposit without one
      // is not claimed.
      suits: ({ transaction_type: type, entries }: StoredEntry) =>
        type === 'Deposit' && findBankLine(entries, 'debit') !== null,
      // The entry is passed on whole: with an id the form changes that deposit, without one it
      // begins a new deposit from it.
      open: async (deposit: StoredEntry) => (await depositForm()).openMakeDepositModal(deposit),
    },
  ],
};
