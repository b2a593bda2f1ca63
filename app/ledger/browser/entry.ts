// What the ledger offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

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
  published: [{ names: ['loadAccounts'], load: () => import('./chart-of-accounts.ts') }],
};
