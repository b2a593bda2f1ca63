// What closing years and locking periods offer to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  modals: [{ id: 'yearEndClosePromptModal', load: () => import('./year-end-prompt.ts') }],
  published: [
    {
      names: [
        'autoCloseYears',
        'clearYearEndReminder',
        'closeSelectedYearsFromPrompt',
        'dismissYearEndPrompt',
        'isYearEndReminderActive',
        'setYearEndReminder',
        'showUnclosedYearsModal',
        'showYearEndClosePrompt',
      ],
      load: () => import('./year-end-prompt.ts'),
    },
    {
      names: ['executeYearEndClose', 'loadFiscalYearClosings', 'reopenAllFiscalYears', 'reopenFiscalYear'],
      load: () => import('./year-end.ts'),
    },
    { names: ['recalculateAccountBalances'], load: () => import('./balance-repair.ts') },
    {
      names: ['clearFinancialLockDate', 'loadFinancialLockDate', 'saveFinancialLockDate'],
      load: () => import('./lock-date-settings.ts'),
    },
  ],
  settings: [
    {
      section: 'year-end',
      title: 'Fiscal years',
      show: async (container) => (await import('./year-end.ts')).showYearEndSettings(container),
    },
    {
      section: 'year-end',
      title: 'Account balances',
      onlyWrites: true,
      show: async (container) => (await import('./balance-repair.ts')).showBalanceRepair(container),
    },
    {
      section: 'lock-date',
      title: 'Closed periods',
      show: async (container) => (await import('./lock-date-settings.ts')).showLockDateSettings(container),
    },
  ],
};
