// What the ledger offers to the page: each group of screens says so in its own folder.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { entry as accounts } from './accounts/entry.ts';
import { entry as dimensions } from './dimensions/entry.ts';
import { entry as journal } from './journal/entry.ts';
import { entry as register } from './register/entry.ts';
import { entry as transactions } from './transactions/entry.ts';
import { entry as yearEnd } from './year-end/entry.ts';

/**
 * These two modules lie in the ledger's own folder and not in a group with an entry. The names are
 * given as strings next to a function that imports the module when it is called.
 */
const shared: AreaEntry = {
  published: [
    offer(() => import('./reconciliation/reconciled-guard.ts'), 'checkReconciledLock', 'confirmReconciledEdit'),
    offer(
      () => import('./published-pickers.ts'),
      'populateAccountDropdown',
      'populateAccountDropdownGrouped',
      'populateAccountDropdownGroupedForEdit',
      'populateEntityDropdown',
      'populateEntityDropdownGrouped',
      'setupGlobalAutocomplete',
    ),
  ],
};

/**
 * A new group of screens has to be added here as well; its own entry alone doesn't put it in this
 * list.
 */
export const entries: AreaEntry[] = [accounts, transactions, register, journal, dimensions, yearEnd, shared];
