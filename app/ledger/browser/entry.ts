// What the ledger offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { buildHierarchicalAccountList, filterAccountsForPicker } from './account-candidates.ts';
import { formatAccountLabel, getAccountSortMode, getShowAccountNumbers } from './account-display.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'accounts',
      contentId: 'accountsContent',
      title: 'Chart of Accounts',
      group: 'Accounting',
      load: () => import('./chart-of-accounts.ts'),
    },
  ],
  publishedAtOnce: {
    buildHierarchicalAccountList,
    filterAccountsForPicker,
    formatAccountLabel,
    getAccountSortMode,
    getShowAccountNumbers,
    loadAccounts: () => accountList.reload(),
  },
};
