// What the reports offer to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { companyIsKnown } from '../../frame/browser/state.ts';
import { showStockReports } from '../../inventory/browser/places.ts';
import { reports } from './kinds/entry.ts';

/**
 * Used both for the place in the inventory workspace and for the published function, so either way
 * the company is known before the module is loaded. The view needs that, because it reads the
 * company's name from the state when it draws a report. Calling it again is cheap, as a module
 * that was imported once is not evaluated a second time.
 */
const stockReports = () => companyIsKnown().then(() => import('./inventory-reports.ts'));

/**
 * Every module is named inside a function, so it is fetched only when something calls that
 * function; a static import of one of them here would load it with the page. The strings after an
 * import name exports of that module, so whoever renames an export has to change the string too. A
 * modal's id must equal the one that its module mounts: `dataExportModal` is also the `modalId` in
 * `data-export.ts`, which mounts it as soon as it is imported. The view keys are used outside as
 * well, as in `/?view=reports`.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'dashboard',
      contentId: 'dashboardContent',
      title: 'Dashboard',
      icon: 'home',
      group: '',
      // Starts at once, without waiting for the company as the reports below do. Code in the
      // dashboard can't take from this line that the company is known.
      load: () => import('./dashboard.ts'),
    },
    {
      view: 'reports',
      contentId: 'reportsContent',
      title: 'Reports',
      icon: 'report',
      group: 'Accounting',
      // Its periods follow the fiscal year.
      load: () => companyIsKnown().then(() => import('./report-view.ts')),
    },
  ],
  reports,
  fills: [fill(showStockReports, async (container) => (await stockReports()).loadInventoryReportsView(container))],
  modals: [
    { id: 'dataExportModal', load: () => import('./data-export.ts') },
    { id: 'memorizeReportModal', load: () => import('./memorize-form.ts') },
  ],
  published: [
    offer(stockReports, 'loadInventoryReportsView'),
    offer(
      () => import('./memorize-form.ts'),
      'closeMemorizeReportModal',
      'openMemorizeReportModal',
      'promptCreateMemorizedFolder',
      'saveMemorizeReport',
    ),
    offer(
      () => import('./memorized-list.ts'),
      'deleteMemorizedFolder',
      'deleteMemorizedReport',
      'loadMemorizedReports',
      'runMemorizedReport',
    ),
    offer(
      () => import('./report-names.ts'),
      'exportBalanceSheetPDF',
      'exportCashFlowPDF',
      'exportComparativeReportCSV',
      'exportIncomeStatementPDF',
      'generateAPAgingReport',
      'generateARAgingReport',
      'generateBalSheet',
      'generateBalanceSheet',
      'generateCashFlowStatement',
      'generateARAgingWithPayments',
      'generateChartOfAccounts',
      'generateCustomReport',
      'generateExpensesByVendor',
      'generatePaymentSummaryReport',
      'generateSalesByCustomer',
      'generateSalesTaxReport',
      'generateTransactionDetailByAccount',
      'generateTrendAnalysis',
      'generateUndepositedFundsReport',
      'showBSByLocationReport',
      'showCustomerTransactionReport',
      'showLoanSummaryReport',
      'showPLByClassReport',
      'showPLByLocationReport',
      'showProgressInvoicingReport',
      'showCustomerTransactions',
      'showVendorTransactionReport',
      'showVendorTransactions',
      'generateGeneralLedger',
      'generateIncomeStatement',
      'generateJournalReport',
      'generateTrialBalance',
      'printBalanceSheet',
      'printCashFlowStatement',
      'printIncomeStatement',
    ),
    offer(() => import('./balance-diagnosis.ts'), 'runBalanceDiagnostic'),
    offer(() => import('./report-view.ts'), 'exportBoardReadyPDF', 'refreshCurrentReport'),
    offer(() => import('./dashboard.ts'), 'loadDashboard', 'loadDashboardData', 'showDashboard'),
    offer(() => import('./insights.ts'), 'dismissAllInsights', 'dismissInsight', 'loadDashboardInsights'),
    offer(() => import('./business-health.ts'), 'toggleSaasWidget'),
    offer(
      () => import('./data-export.ts'),
      'exportAllDataCSV',
      'exportTransactionsCSV',
      'exportTrialBalanceCSV',
      'openDataExportModal',
    ),
    offer(
      () => import('./date-preset-fields.ts'),
      'attachDatePresetDropdown',
      'getSelectedDatePreset',
      'setDatePreset',
    ),
    offer(() => import('./report-lists.ts'), 'loadAccountsForReports'),
    offer(() => import('./report-bar.ts'), 'populateReportEntitySelect'),
    offer(() => import('./report-files.ts'), 'downloadCSV'),
  ],
};
