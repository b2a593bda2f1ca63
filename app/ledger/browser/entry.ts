// What the ledger offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { type Account, accountList } from '../../frame/browser/lists.ts';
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
      load: loadChart,
    },
    {
      view: 'transactions',
      contentId: 'transactionsContent',
      title: 'Transactions',
      group: 'Accounting',
      load: () => import('./transactions-hub.ts'),
    },
    { view: 'register', contentId: 'registerContent', title: 'Account Register', load: () => import('./register.ts') },
  ],
  modals: [
    { id: 'newAccountModal', load: () => import('./account-form.ts') },
    { id: 'editAccountModal', load: () => import('./account-edit.ts') },
    { id: 'enhancedTransactionModal', load: () => import('./transaction-form.ts') },
    { id: 'generalJournalModal', load: () => import('./journal-form.ts') },
    { id: 'entityTypeSelectionModal', load: () => import('./entity-type-choice.ts') },
    { id: 'importTransactionsModal', load: () => import('./transaction-import.ts') },
    { id: 'quickCreateModal', load: () => import('./quick-create.ts') },
    { id: 'transferFundsModal', load: () => import('./transfer-form.ts') },
    { id: 'voidTransactionModal', load: () => import('./void-entry.ts') },
    { id: 'yearEndClosePromptModal', load: () => import('./year-end-prompt.ts') },
    { id: 'classLocationModal', load: () => import('./classes-locations.ts') },
    { id: 'customDimensionModal', load: () => import('./dimensions.ts') },
    { id: 'dimensionValueModal', load: () => import('./dimension-values.ts') },
    { id: 'salesRepModal', load: () => import('./sales-reps.ts') },
    { id: 'customFieldModal', load: () => import('./custom-field-definitions.ts') },
  ],
  published: [
    { names: ['openNewAccountModal'], load: () => import('./account-form.ts') },
    { names: ['deleteCurrentAccount', 'editAccount', 'openEditAccountModal'], load: () => import('./account-edit.ts') },
    {
      names: ['addSubAccount', 'selectAccountItem', 'switchCoaView', 'toggleInactiveAccounts'],
      load: () => import('./chart-of-accounts.ts'),
    },
    { names: ['fillAccountDetailTypeOptions'], load: () => import('./account-detail-types.ts') },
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
    { names: ['openAccountDisplaySettings'], load: () => import('./account-display-settings.ts') },
    {
      names: [
        'openEditTransactionModal',
        'openEnhancedTransactionModal',
        'openQuickAddAccountFromTransaction',
        'openQuickAddEntityFromTransaction',
        'saveAndNewTransaction',
      ],
      load: () => import('./transaction-form.ts'),
    },
    {
      names: ['deleteJournalEntryFromModal', 'loadJournalEntities', 'openGeneralJournalModal', 'saveJournalEntry'],
      load: () => import('./journal-form.ts'),
    },
    {
      names: [
        'deleteTransaction',
        'editTransaction',
        'openAdvancedTransactionEditor',
        'openTransactionByType',
        'viewTransactionDetails',
      ],
      load: () => import('./transaction-editing.ts'),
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
      load: () => import('./transactions-hub.ts'),
    },
    { names: ['populateEntityFilters'], load: () => import('./transaction-filters.ts') },
    { names: ['bulkOperations', 'executeBulkOperation'], load: () => import('./transaction-bulk.ts') },
    {
      names: ['exportSelectedTransactions', 'exportTransactions', 'exportTransactionsToCSV'],
      load: () => import('./transaction-export.ts'),
    },
    { names: ['importTransactions'], load: () => import('./transaction-import.ts') },
    { names: ['parseCSVDate', 'parseCSVTransaction'], load: () => import('./transaction-csv.ts') },
    { names: ['cancelEntityTypeSelection', 'selectEntityType'], load: () => import('./entity-type-choice.ts') },
    { names: ['createQuickEntry'], load: () => import('./quick-entry.ts') },
    {
      names: ['openNewCustomerModal', 'openNewVendorModal', 'saveQuickCreate'],
      load: () => import('./quick-create.ts'),
    },
    {
      names: ['openTransferFundsModal', 'saveTransfer', 'updateTransferAccountDropdowns'],
      load: () => import('./transfer-form.ts'),
    },
    {
      names: [
        'confirmVoidTransaction',
        'loadRecentTransactionsForVoid',
        'openVoidTransactionModal',
        'selectTransactionToVoid',
      ],
      load: () => import('./void-entry.ts'),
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
    { names: ['goBackToAccounts', 'openAccountRegister'], load: () => import('./register.ts') },
    { names: ['loadRegisterTransactions'], load: () => import('./register-loading.ts') },
    {
      names: ['printAccountRegisterReport', 'printAccountRegisterReportSimple'],
      load: () => import('./register-print.ts'),
    },
    {
      names: [
        'handleMultiSelectCb',
        'renderCustomerMultiSelectView',
        'renderVendorMultiSelectView',
        'toggleMultiSelect',
        'toggleMultiSelectAllItems',
      ],
      load: () => import('./party-multi-select.ts'),
    },
    {
      names: ['clearMultiSelection', 'toggleBulkSelectAll', 'toggleItemSelection', 'updateBulkCount'],
      load: () => import('./bulk-selection.ts'),
    },
    { names: ['moveAccountInOrder'], load: () => import('./chart-multi-select.ts') },
    {
      names: [
        'loadTrackingSettings',
        'populateClassDropdowns',
        'populateLocationDropdowns',
        'updateJournalClassLocationVisibility',
      ],
      load: () => import('./class-location-fields.ts'),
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
      load: () => import('./classes-locations.ts'),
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
      load: () => import('./dimensions.ts'),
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
      load: () => import('./dimension-values.ts'),
    },
    {
      names: ['dpInvalidateValuesCache', 'dpLoadDimensions', 'dpLoadValues', 'dpRenderHeaderPickers'],
      load: () => import('./dimension-pickers.ts'),
    },
    { names: ['dpLoadSalesReps', 'dpPopulateSalesRepDropdown'], load: () => import('./sales-rep-picker.ts') },
    {
      names: [
        'deleteSalesRep',
        'editSalesRep',
        'loadSalesReps',
        'openSalesRepModal',
        'salesRepCreateMatchingVendor',
        'saveSalesRep',
      ],
      load: () => import('./sales-reps.ts'),
    },
    {
      names: [
        'getCustomFieldValuesForEntity',
        'renderCustomFieldValuesReadOnly',
        'renderCustomFieldsForEntity',
        'saveCustomFieldValues',
      ],
      load: () => import('./custom-fields.ts'),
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
      load: () => import('./custom-field-definitions.ts'),
    },
  ],
  quickActions: [
    { label: 'Journal entry', run: async () => (await import('./journal-form.ts')).openGeneralJournalModal() },
    { label: 'Transfer', run: async () => (await import('./transfer-form.ts')).openTransferFundsModal() },
    { label: 'Void a transaction', run: async () => (await import('./void-entry.ts')).openVoidTransactionModal() },
  ],
  settings: [
    {
      section: 'my-preferences',
      title: 'Accounts in lists',
      show: async (container) => (await import('./account-display-settings.ts')).showAccountDisplaySettings(container),
    },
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
    {
      section: 'tracking-dimensions',
      title: 'Classes and locations',
      show: async (container) => (await import('./classes-locations.ts')).showClassesAndLocations(container),
    },
    {
      section: 'tracking-dimensions',
      title: 'All dimensions',
      show: async (container) => (await import('./dimensions.ts')).showTrackingDimensions(container),
    },
    {
      section: 'tracking-dimensions',
      title: 'Sales reps',
      show: async (container) => (await import('./sales-reps.ts')).showSalesReps(container),
    },
    {
      section: 'custom-fields',
      title: 'Fields of your own',
      show: async (container) => (await import('./custom-field-definitions.ts')).showCustomFieldDefinitions(container),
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
  return import('./chart-of-accounts.ts');
}
