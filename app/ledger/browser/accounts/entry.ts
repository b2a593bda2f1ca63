// What the chart of accounts and its forms offer to the page.

import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { readStored } from '../../../frame/browser/storage.ts';
import { buildHierarchicalAccountList, filterAccountsForPicker } from './account-candidates.ts';
import { formatAccountLabel, getAccountSortMode, getShowAccountNumbers, KEY_BANNER } from './account-display.ts';
import { getAccountFullPath } from './account-path.ts';

/**
 * The forms, the chart and the display settings are imported only when they are asked for. The
 * functions under publishedAtOnce come from the static imports above or from this module, so they
 * are there without waiting for another import.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'accounts',
      contentId: 'accountsContent',
      title: 'Chart of Accounts',
      icon: 'accounts',
      group: 'Accounting',
      load: loadChart,
    },
  ],
  modals: [
    { id: 'newAccountModal', load: () => import('./account-form.ts') },
    { id: 'editAccountModal', load: () => import('./account-edit.ts') },
  ],
  published: [
    offer(() => import('./account-form.ts'), 'openNewAccountModal'),
    offer(() => import('./account-edit.ts'), 'deleteCurrentAccount', 'editAccount', 'openEditAccountModal'),
    offer(
      () => import('./chart-of-accounts.ts'),
      'addSubAccount',
      'selectAccountItem',
      'switchCoaView',
      'toggleInactiveAccounts',
    ),
    offer(() => import('./account-detail-types.ts'), 'fillAccountDetailTypeOptions'),
    offer(() => import('./account-display-settings.ts'), 'openAccountDisplaySettings'),
    offer(() => import('./chart-multi-select.ts'), 'moveAccountInOrder'),
  ],
  settings: [
    {
      section: 'my-preferences',
      title: 'Accounts in lists',
      show: async (container) => (await import('./account-display-settings.ts')).showAccountDisplaySettings(container),
    },
  ],
  publishedAtOnce: {
    buildHierarchicalAccountList,
    filterAccountsForPicker,
    formatAccountLabel,
    getAccountFullPath,
    getAccountSortMode,
    getShowAccountNumbers,
    loadAccounts,
  },
};

// Runs on each change of the list. An empty list is passed over, so the choice is not brought up
// before there are accounts, and once anything is stored under the key the settings module is no
// longer loaded from here.
accountList.onChange((accounts) => {
  if (accounts.length > 0 && readStored(KEY_BANNER) === null) void tellOfDisplayChoice();
});

async function tellOfDisplayChoice(): Promise<void> {
  (await import('./account-display-settings.ts')).maybeShowAccountDisplayBanner();
}

/** Reads the accounts again, for callers who go on with those known before when that fails. */
async function loadAccounts(): Promise<Account[]> {
  // The await has to stand inside the try, or a failed reading would reach the caller instead of
  // the catch.
  try {
    return await accountList.reload();
  } catch (error) {
    console.error('The accounts could not be read:', error);
    return accountList.current();
  }
}

/** The accounts are on their way while the screen is, which then waits for the same answer and shows its failure. */
function loadChart(): Promise<unknown> {
  // Not awaited, so reading and import run side by side. If the answer came 300 ms before the
  // chart is shown, it is under the chart's limit of 1,000 ms and is not forced again. The empty
  // catch only keeps this promise from counting as an unhandled rejection.
  accountList.load(true).catch(() => {});
  return import('./chart-of-accounts.ts');
}
