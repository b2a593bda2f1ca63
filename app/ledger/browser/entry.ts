// What the ledger offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { type Account, accountList } from '../../frame/browser/lists.ts';
import { buildHierarchicalAccountList, filterAccountsForPicker } from './accounts/account-candidates.ts';
import { formatAccountLabel, getAccountSortMode, getShowAccountNumbers } from './accounts/account-display.ts';
import { getAccountFullPath } from './accounts/account-path.ts';
import { evaluateAmountField } from './journal/amount-evaluation.ts';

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
    {
      view: 'transactions',
      contentId: 'transactionsContent',
      title: 'Transactions',
      icon: 'journal',
      group: 'Accounting',
      load: () => import('./transactions/transactions-hub.ts'),
    },
    {
      view: 'register',
      contentId: 'registerContent',
      title: 'Account Register',
      icon: 'journal',
      load: () => import('./register/register.ts'),
    },
  ],
  modals: [
    { id: 'newAccountModal', load: () => import('./accounts/account-form.ts') },
    { id: 'editAccountModal', load: () => import('./accounts/account-edit.ts') },
    { id: 'enhancedTransactionModal', load: () => import('./journal/transaction-form.ts') },
    { id: 'generalJournalModal', load: () => import('./journal/journal-form.ts') },
    { id: 'importTransactionsModal', load: () => import('./transactions/transaction-import.ts') },
    { id: 'transferFundsModal', load: () => import('./journal/transfer-form.ts') },
    { id: 'voidTransactionModal', load: () => import('./journal/void-entry.ts') },
    { id: 'yearEndClosePromptModal', load: () => import('./year-end/year-end-prompt.ts') },
    { id: 'classLocationModal', load: () => import('./dimensions/classes-locations.ts') },
    { id: 'customDimensionModal', load: () => import('./dimensions/dimensions.ts') },
    { id: 'dimensionValueModal', load: () => import('./dimensions/dimension-values.ts') },
    { id: 'customFieldModal', load: () => import('./dimensions/custom-field-definitions.ts') },
  ],
  published: [
    { names: ['openNewAccountModal'], load: () => import('./accounts/account-form.ts') },
    {
      names: ['deleteCurrentAccount', 'editAccount', 'openEditAccountModal'],
      load: () => import('./accounts/account-edit.ts'),
    },
    {
      names: ['addSubAccount', 'selectAccountItem', 'switchCoaView', 'toggleInactiveAccounts'],
      load: () => import('./accounts/chart-of-accounts.ts'),
    },
    { names: ['fillAccountDetailTypeOptions'], load: () => import('./accounts/account-detail-types.ts') },
    { names: ['loadAccountsForReports'], load: () => import('./report-lists.ts') },
    {
      names: [
        'populateAccountDropdown',
        'populateAccountDropdownGrouped',
        'populateAccountDropdownGroupedForEdit',
        'populateEntityDropdown',
        'populateEntityDropdownGrouped',
        'setupGlobalAutocomplete',
      ],
      load: () => import('./published-pickers.ts'),
    },
    { names: ['openAccountDisplaySettings'], load: () => import('./accounts/account-display-settings.ts') },
    {
      names: [
        'openEditTransactionModal',
        'openEnhancedTransactionModal',
        'openQuickAddAccountFromTransaction',
        'openQuickAddEntityFromTransaction',
        'saveAndNewTransaction',
      ],
      load: () => import('./journal/transaction-form.ts'),
    },
    {
      names: ['deleteJournalEntryFromModal', 'loadJournalEntities', 'openGeneralJournalModal', 'saveJournalEntry'],
      load: () => import('./journal/journal-form.ts'),
    },
    {
      names: [
        'deleteTransaction',
        'editTransaction',
        'openAdvancedTransactionEditor',
        'openTransactionByType',
        'viewTransactionDetails',
      ],
      load: () => import('./transactions/transaction-editing.ts'),
    },
    {
      names: [
        'applyTransactionFilters',
        'clearTransactionFilters',
        'displayTransactions',
        'loadTransactions',
        'toggleAllTransactions',
        'toggleReconciliationStatus',
        'updateSelectedTransactions',
      ],
      load: () => import('./transactions/transactions-hub.ts'),
    },
    { names: ['populateEntityFilters'], load: () => import('./transactions/transaction-filters.ts') },
    { names: ['bulkOperations', 'executeBulkOperation'], load: () => import('./transactions/transaction-bulk.ts') },
    {
      names: ['exportSelectedTransactions', 'exportTransactions', 'exportTransactionsToCSV'],
      load: () => import('./transactions/transaction-export.ts'),
    },
    { names: ['importTransactions'], load: () => import('./transactions/transaction-import.ts') },
    { names: ['parseCSVDate', 'parseCSVTransaction'], load: () => import('./transactions/transaction-csv.ts') },
    { names: ['createQuickEntry'], load: () => import('./transactions/quick-entry.ts') },
    {
      names: ['openTransferFundsModal', 'saveTransfer', 'updateTransferAccountDropdowns'],
      load: () => import('./journal/transfer-form.ts'),
    },
    {
      names: [
        'confirmVoidTransaction',
        'loadRecentTransactionsForVoid',
        'openVoidTransactionModal',
        'selectTransactionToVoid',
      ],
      load: () => import('./journal/void-entry.ts'),
    },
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
      load: () => import('./year-end/year-end-prompt.ts'),
    },
    {
      names: ['executeYearEndClose', 'loadFiscalYearClosings', 'reopenAllFiscalYears', 'reopenFiscalYear'],
      load: () => import('./year-end/year-end.ts'),
    },
    { names: ['recalculateAccountBalances'], load: () => import('./year-end/balance-repair.ts') },
    {
      names: ['clearFinancialLockDate', 'loadFinancialLockDate', 'saveFinancialLockDate'],
      load: () => import('./year-end/lock-date-settings.ts'),
    },
    { names: ['goBackToAccounts', 'openAccountRegister'], load: () => import('./register/register.ts') },
    { names: ['loadRegisterTransactions'], load: () => import('./register/register-loading.ts') },
    {
      names: ['printAccountRegisterReport', 'printAccountRegisterReportSimple'],
      load: () => import('./register/register-print.ts'),
    },
    {
      names: ['clearMultiSelection', 'toggleBulkSelectAll', 'toggleItemSelection', 'updateBulkCount'],
      load: () => import('./bulk-selection.ts'),
    },
    { names: ['moveAccountInOrder'], load: () => import('./accounts/chart-multi-select.ts') },
    {
      names: [
        'loadTrackingSettings',
        'populateClassDropdowns',
        'populateLocationDropdowns',
        'updateJournalClassLocationVisibility',
      ],
      load: () => import('./dimensions/class-location-fields.ts'),
    },
    {
      names: [
        'deleteClass',
        'deleteTrackingLocation',
        'loadClassesList',
        'loadLocationsList',
        'openClassModal',
        'openLocationModal',
        'renderClassesList',
        'renderLocationsList',
        'saveClassLocation',
        'saveTrackingSettings',
        'toggleClassActive',
        'toggleLocationActive',
      ],
      load: () => import('./dimensions/classes-locations.ts'),
    },
    {
      names: [
        'deleteCustomDimension',
        'loadTrackingDimensions',
        'openCustomDimensionModal',
        'renameCustomDimension',
        'saveCustomDimension',
        'toggleDimensionEnabled',
        'toggleDimensionRequired',
        'toggleDimensionValuesPanel',
      ],
      load: () => import('./dimensions/dimensions.ts'),
    },
    {
      names: [
        'deleteDimensionValue',
        'editDimensionValue',
        'loadDimensionValues',
        'openDimensionValueModal',
        'saveDimensionValue',
        'toggleDimensionValueActive',
      ],
      load: () => import('./dimensions/dimension-values.ts'),
    },
    {
      names: ['dpInvalidateValuesCache', 'dpLoadDimensions', 'dpLoadValues', 'dpRenderHeaderPickers'],
      load: () => import('./dimensions/dimension-pickers.ts'),
    },
    {
      names: [
        'getCustomFieldValuesForEntity',
        'renderCustomFieldValuesReadOnly',
        'renderCustomFieldsForEntity',
        'saveCustomFieldValues',
      ],
      load: () => import('./dimensions/custom-fields.ts'),
    },
    {
      names: [
        'deleteCustomFieldDefinition',
        'editCustomFieldDefinition',
        'loadCustomFieldDefinitions',
        'openAddCustomFieldModal',
        'saveCustomFieldDefinition',
        'toggleCustomFieldOptions',
      ],
      load: () => import('./dimensions/custom-field-definitions.ts'),
    },
  ],
  quickActions: [
    { label: 'Journal entry', run: async () => (await import('./journal/journal-form.ts')).openGeneralJournalModal() },
    { label: 'Transfer', run: async () => (await import('./journal/transfer-form.ts')).openTransferFundsModal() },
    {
      label: 'Void a transaction',
      run: async () => (await import('./journal/void-entry.ts')).openVoidTransactionModal(),
    },
  ],
  settings: [
    {
      section: 'my-preferences',
      title: 'Accounts in lists',
      show: async (container) =>
        (await import('./accounts/account-display-settings.ts')).showAccountDisplaySettings(container),
    },
    {
      section: 'year-end',
      title: 'Fiscal years',
      show: async (container) => (await import('./year-end/year-end.ts')).showYearEndSettings(container),
    },
    {
      section: 'year-end',
      title: 'Account balances',
      onlyWrites: true,
      show: async (container) => (await import('./year-end/balance-repair.ts')).showBalanceRepair(container),
    },
    {
      section: 'lock-date',
      title: 'Closed periods',
      show: async (container) => (await import('./year-end/lock-date-settings.ts')).showLockDateSettings(container),
    },
    {
      section: 'tracking-dimensions',
      title: 'Classes and locations',
      show: async (container) => (await import('./dimensions/classes-locations.ts')).showClassesAndLocations(container),
    },
    {
      section: 'tracking-dimensions',
      title: 'All dimensions',
      show: async (container) => (await import('./dimensions/dimensions.ts')).showTrackingDimensions(container),
    },
    {
      section: 'custom-fields',
      title: 'Fields of your own',
      show: async (container) =>
        (await import('./dimensions/custom-field-definitions.ts')).showCustomFieldDefinitions(container),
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
    loadAccounts,
  },
};

/** Reads the accounts again, for callers who go on with those known before when that fails. */
async function loadAccounts(): Promise<Account[]> {
  try {
    return await accountList.reload();
  } catch (error) {
    console.error('The accounts could not be read:', error);
    return accountList.current();
  }
}

/** The accounts are on their way while the screen is, which then waits for the same answer and shows its failure. */
function loadChart(): Promise<unknown> {
  accountList.load(true).catch(() => {});
  return import('./accounts/chart-of-accounts.ts');
}
