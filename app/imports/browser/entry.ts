// What the import from other products offers to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { ImportProgress } from './import-progress.ts';

export const entry: AreaEntry = {
  published: [
    offer(
      () => import('./import-templates.ts'),
      'downloadAccountsTemplate',
      'downloadCustomersTemplate',
      'downloadTransactionsTemplate',
      'downloadTrialBalanceTemplate',
      'downloadVendorsTemplate',
    ),
  ],
  publishedAtOnce: { ImportProgress },
};
