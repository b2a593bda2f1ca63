// What the account register offers to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';
import { companyIsKnown } from '../../../frame/browser/state.ts';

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
    { names: ['goBackToAccounts', 'openAccountRegister'], load: () => import('./register.ts') },
    { names: ['loadRegisterTransactions'], load: () => import('./register-loading.ts') },
    {
      names: ['printAccountRegisterReport', 'printAccountRegisterReportSimple'],
      load: () => import('./register-print.ts'),
    },
  ],
};
