// What the ledger offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { buildHierarchicalAccountList, filterAccountsForPicker } from './account-candidates.ts';
import { formatAccountLabel, getAccountSortMode, getShowAccountNumbers } from './account-display.ts';
import { getAccountFullPath } from './account-path.ts';
import { evaluateAmountField } from './amount-evaluation.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'accounts',
      contentId: 'accountsContent',
      title: 'Chart of Accounts',
      group: 'Accounting',
      load: () => import('./chart-of-accounts.ts'),
    },
    { view: 'register', contentId: 'registerContent', title: 'Account Register', load: () => import('./register.ts') },
  ],
  modals: [
    { id: 'newAccountModal', load: () => import('./account-form.ts') },
    { id: 'editAccountModal', load: () => import('./account-edit.ts') },
    { id: 'enhancedTransactionModal', load: () => import('./transaction-form.ts') },
    { id: 'generalJournalModal', load: () => import('./journal-form.ts') },
    { id: 'quickCreateModal', load: () => import('./quick-create.ts') },
  ],
  published: [
    { names: ['openNewAccountModal'], load: () => import('./account-form.ts') },
    { names: ['deleteCurrentAccount', 'editAccount'], load: () => import('./account-edit.ts') },
    {
      names: ['addSubAccount', 'selectAccountItem', 'switchCoaView', 'toggleInactiveAccounts'],
      load: () => import('./chart-of-accounts.ts'),
    },
    { names: ['openAccountDisplaySettings'], load: () => import('./account-display-settings.ts') },
    {
      names: ['openEnhancedTransactionModal', 'openEditTransactionModal', 'saveAndNewTransaction'],
      load: () => import('./transaction-form.ts'),
    },
    {
      names: ['deleteJournalEntryFromModal', 'loadJournalEntities', 'openGeneralJournalModal', 'saveJournalEntry'],
      load: () => import('./journal-form.ts'),
    },
    { names: ['deleteTransaction', 'editTransaction'], load: () => import('./transaction-editing.ts') },
    { names: ['goBackToAccounts', 'openAccountRegister'], load: () => import('./register.ts') },
    { names: ['loadRegisterTransactions'], load: () => import('./register-loading.ts') },
    {
      names: ['printAccountRegisterReport', 'printAccountRegisterReportSimple'],
      load: () => import('./register-print.ts'),
    },
    { names: ['moveAccountInOrder'], load: () => import('./chart-multi-select.ts') },
  ],
  quickActions: [
    { label: 'Journal entry', run: async () => (await import('./journal-form.ts')).openGeneralJournalModal() },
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
    evaluateAmountField,
    filterAccountsForPicker,
    formatAccountLabel,
    getAccountFullPath,
    getAccountSortMode,
    getShowAccountNumbers,
    loadAccounts: () => accountList.reload(),
  },
};
