// What closing years and locking periods offer to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * Holds only names and loading functions, so the modules behind it are imported when one of these
 * functions is called. The strings have to agree with the modules: the offered names with their
 * exports, and the modal's id with the modalId in the prompt's module, otherwise a rename there
 * goes unnoticed here.
 */
export const entry: AreaEntry = {
  modals: [{ id: 'yearEndClosePromptModal', load: () => import('./year-end-prompt.ts') }],
  published: [
    offer(
      () => import('./year-end-prompt.ts'),
      'autoCloseYears',
      'clearYearEndReminder',
      'closeSelectedYearsFromPrompt',
      'dismissYearEndPrompt',
      'isYearEndReminderActive',
      'setYearEndReminder',
      'showUnclosedYearsModal',
      'showYearEndClosePrompt',
    ),
    offer(
      () => import('./year-end.ts'),
      'executeYearEndClose',
      'loadFiscalYearClosings',
      'reopenAllFiscalYears',
      'reopenFiscalYear',
    ),
    offer(() => import('./balance-repair.ts'), 'recalculateAccountBalances'),
    offer(
      () => import('./lock-date-settings.ts'),
      'clearFinancialLockDate',
      'loadFinancialLockDate',
      'saveFinancialLockDate',
    ),
  ],
  // A closing is known by its year there, and taken back.
  owners: {
    'year closing': async () => (await import('../../../frame/browser/view.ts')).showContent('settings', 'year-end'),
  },
  settings: [
    {
      section: 'year-end',
      title: 'Fiscal years',
      // This block and the next one share the section "year-end", the same one the owner of a year
      // closing opens above.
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
      // The promise is passed back, so a caller that waits for it also waits for the stored date,
      // which is read before the block is drawn.
      show: async (container) => (await import('./lock-date-settings.ts')).showLockDateSettings(container),
    },
  ],
};
