// What the account register offers to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { companyIsKnown } from '../../../frame/browser/state.ts';

/**
 * Each module stands behind a dynamic import, so this entry pulls in none of them by itself. The
 * view waits for companyIsKnown() before its module is imported; the published functions are
 * offered here without that wait.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'register',
      contentId: 'registerContent',
      title: 'Account Register',
      icon: 'journal',
      // Its dates follow the fiscal year.
      load: () => companyIsKnown().then(() => import('./register.ts')),
    },
  ],
  published: [
    offer(() => import('./register.ts'), 'goBackToAccounts', 'openAccountRegister'),
    offer(() => import('./register-loading.ts'), 'loadRegisterTransactions'),
    offer(() => import('./register-print.ts'), 'printAccountRegisterReport', 'printAccountRegisterReportSimple'),
  ],
};
