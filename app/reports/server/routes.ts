// What reports answer.
import type { Route } from '../../frame/server/routes.ts';
import { dashboardHandler } from './dashboard/dashboard.ts';
import { insightsHandler } from './dashboard/insights.ts';
import { forgetReports } from './engine/report-cache.ts';
import { registerReports } from './engine/report-runner.ts';
import { customReportHandler } from './ledger/custom-report.ts';
import { balanceDiagnosticsHandler } from './ledger/diagnostics.ts';
import { countedLinesHandler, generalLedgerHandler, ledgerLinesHandler } from './ledger/general-ledger.ts';
import { journalHandler } from './ledger/journal.ts';
import { trialBalanceHandler } from './ledger/trial-balance.ts';
import { inventoryActivityHandler, inventoryValuationHandler, stockStatusHandler } from './lists/inventory-reports.ts';
import {
  openBillsHandler,
  openInvoicesHandler,
  payablesAgingHandler,
  receivablesAgingHandler,
} from './lists/open-documents.ts';
import { agingWithPaymentsHandler, paymentSummaryHandler } from './lists/payment-reports.ts';
import { progressInvoicingHandler } from './lists/progress-invoicing.ts';
import {
  chartReportHandler,
  customerTransactionsHandler,
  expensesByVendorHandler,
  salesByCustomerHandler,
  vendorTransactionsHandler,
} from './lists/record-reports.ts';
import { salesTaxHandler } from './lists/sales-tax.ts';
import { balanceSheetHandler } from './statements/balance-sheet.ts';
import { balanceByLocationHandler, incomeByClassHandler, incomeByLocationHandler } from './statements/by-tag.ts';
import { cashFlowHandler } from './statements/cash-flow.ts';
import { comparisonHandler } from './statements/comparison.ts';
import { incomeStatementHandler } from './statements/income-statement.ts';
import { trendsHandler } from './statements/trends.ts';

/**
 * Each key names a report and is paired with the handler that computes it. A key may contain a
 * slash, as the two below general-ledger do, which give lines instead of the whole ledger. No
 * method is passed here, unlike for the posted reports below. A new report needs its import and
 * one entry here; it then reaches reportRoutes through the spread.
 */
const reports = registerReports({
  'income-statement': incomeStatementHandler,
  'balance-sheet': balanceSheetHandler,
  comparison: comparisonHandler,
  'cash-flow': cashFlowHandler,
  'profit-loss-by-class': incomeByClassHandler,
  'profit-loss-by-location': incomeByLocationHandler,
  'balance-sheet-by-location': balanceByLocationHandler,
  'trial-balance': trialBalanceHandler,
  'balance-diagnostics': balanceDiagnosticsHandler,
  'general-ledger': generalLedgerHandler,
  'general-ledger/lines': ledgerLinesHandler,
  'general-ledger/cash-lines': countedLinesHandler,
  journal: journalHandler,
  'ar-aging': receivablesAgingHandler,
  'ap-aging': payablesAgingHandler,
  'ar-aging-with-payments': agingWithPaymentsHandler,
  'payment-summary': paymentSummaryHandler,
  'open-invoices': openInvoicesHandler,
  'open-bills': openBillsHandler,
  'chart-of-accounts': chartReportHandler,
  'customer-transactions': customerTransactionsHandler,
  'vendor-transactions': vendorTransactionsHandler,
  'sales-by-customer': salesByCustomerHandler,
  'expenses-by-vendor': expensesByVendorHandler,
  'inventory-valuation': inventoryValuationHandler,
  'stock-status': stockStatusHandler,
  'inventory-activity': inventoryActivityHandler,
  'progress-invoicing': progressInvoicingHandler,
  'sales-tax': salesTaxHandler,
});

/**
 * Kept apart from the others because registerReports takes one method for a whole group. These two
 * are asked for with POST.
 */
const postedReports = registerReports(
  { 'custom-report': customReportHandler, 'trend-analysis': trendsHandler },
  'POST',
);

/**
 * Joins both groups of reports with the routes that are written out by hand. The dashboard's
 * handlers stand here directly and don't pass through registerReports, so whatever that adds to a
 * handler doesn't reach them.
 */
export const reportRoutes: Route[] = [
  { method: 'GET', path: '/api/dashboard', handle: dashboardHandler },
  { method: 'GET', path: '/api/dashboard/ai-insights', handle: insightsHandler },
  ...reports,
  ...postedReports,
  {
    method: 'POST',
    path: '/api/reports/invalidate-cache',
    writes: 'viewersToo',
    // Forgets the reports of the caller's own company and leaves those of others alone. The answer
    // waits for forgetReports, so that its message is true once it arrives, and a failure there
    // reaches the caller instead of the message. Nothing is computed here.
    handle: async ({ companyId }) => {
      await forgetReports(companyId);
      return { message: 'Reports will be computed anew' };
    },
  },
];
