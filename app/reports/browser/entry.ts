// What the reports offer to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { companyIsKnown } from '../../frame/browser/state.ts';
import { showStockReports } from '../../inventory/browser/places.ts';
import { reports } from './kinds/entry.ts';

const stockReports = () => companyIsKnown().then(() => import('./inventory-reports.ts'));

export const entry: AreaEntry = {
  views: [
    {
      view: 'dashboard',
      contentId: 'dashboardContent',
      title: 'Dashboard',
      icon: 'home',
      group: '',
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
    { names: ['loadInventoryReportsView'], load: stockReports },
    {
      names: [
        'closeMemorizeReportModal',
        'openMemorizeReportModal',
        'promptCreateMemorizedFolder',
        'saveMemorizeReport',
      ],
      load: () => import('./memorize-form.ts'),
    },
    {
      names: ['deleteMemorizedFolder', 'deleteMemorizedReport', 'loadMemorizedReports', 'runMemorizedReport'],
      load: () => import('./memorized-list.ts'),
    },
    {
      names: [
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
      ],
      load: () => import('./report-names.ts'),
    },
    { names: ['runBalanceDiagnostic'], load: () => import('./balance-diagnosis.ts') },
    { names: ['exportBoardReadyPDF', 'refreshCurrentReport'], load: () => import('./report-view.ts') },
    { names: ['loadDashboard', 'loadDashboardData', 'showDashboard'], load: () => import('./dashboard.ts') },
    {
      names: ['dismissAllInsights', 'dismissInsight', 'loadDashboardInsights'],
      load: () => import('./insights.ts'),
    },
    { names: ['toggleSaasWidget'], load: () => import('./business-health.ts') },
    {
      names: ['exportAllDataCSV', 'exportTransactionsCSV', 'exportTrialBalanceCSV', 'openDataExportModal'],
      load: () => import('./data-export.ts'),
    },
    {
      names: ['attachDatePresetDropdown', 'getSelectedDatePreset', 'setDatePreset'],
      load: () => import('./date-preset-fields.ts'),
    },
    { names: ['loadAccountsForReports'], load: () => import('./report-lists.ts') },
    { names: ['populateReportEntitySelect'], load: () => import('./report-bar.ts') },
    { names: ['downloadCSV'], load: () => import('./report-files.ts') },
  ],
};
