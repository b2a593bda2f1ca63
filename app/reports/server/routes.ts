// What reports answer. Those with a path below `/api/reports/` can also be run from within the server, see `report-runner.ts`.
import type { Route } from '../../frame/server/routes.ts';
import { dashboardHandler } from './dashboard/dashboard.ts';
import { insightsHandler } from './dashboard/insights.ts';
import { forgetReports } from './engine/report-cache.ts';
import type { ReportCall } from './engine/report-scope.ts';
import { customReportHandler } from './ledger/custom-report.ts';
import { balanceDiagnosticsHandler } from './ledger/diagnostics.ts';
import { countedLinesHandler, generalLedgerHandler, ledgerLinesHandler } from './ledger/general-ledger.ts';
import { journalHandler } from './ledger/journal.ts';
import { trialBalanceHandler } from './ledger/trial-balance.ts';
import { inventoryActivityHandler, inventoryValuationHandler, stockStatusHandler } from './lists/inventory-reports.ts';
import { loanSummaryHandler, progressInvoicingHandler } from './lists/loans-and-estimates.ts';
import {
  openBillsHandler,
  openInvoicesHandler,
  payablesAgingHandler,
  receivablesAgingHandler,
} from './lists/open-documents.ts';
import { agingWithPaymentsHandler, paymentSummaryHandler } from './lists/payment-reports.ts';
import {
  chartReportHandler,
  customerTransactionsHandler,
  expensesByVendorHandler,
  salesByCustomerHandler,
  vendorTransactionsHandler,
} from './lists/record-reports.ts';
import { balanceSheetHandler } from './statements/balance-sheet.ts';
import { balanceByLocationHandler, incomeByClassHandler, incomeByLocationHandler } from './statements/by-tag.ts';
import { cashFlowHandler } from './statements/cash-flow.ts';
import { comparisonHandler } from './statements/comparison.ts';
import { incomeStatementHandler } from './statements/income-statement.ts';
import { trendsHandler } from './statements/trends.ts';

type ReportHandler = (call: ReportCall) => unknown;

/** By the last part of their path. They read nothing of a call but its company, query and body. */
const reports: Record<string, ReportHandler> = {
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
  'loan-summary': loanSummaryHandler,
  'progress-invoicing': progressInvoicingHandler,
};

/** These take what they are about in their body, and change nothing either. */
const postedReports: Record<string, ReportHandler> = {
  'custom-report': customReportHandler,
  'trend-analysis': trendsHandler,
};

const base = '/api/reports/';

/** The handler of a report's path, for whoever runs it with `runReportHandlerInternally`. */
export function findReportHandler(path: string): ReportHandler {
  const name = path.startsWith(base) ? path.slice(base.length) : '';
  const handler = new Map(Object.entries({ ...reports, ...postedReports })).get(name);
  if (!handler) throw new Error(`Report route ${path} is not registered`);
  return handler;
}

export const reportRoutes: Route[] = [
  { method: 'GET', path: '/api/dashboard', handle: dashboardHandler },
  { method: 'GET', path: '/api/dashboard/ai-insights', handle: insightsHandler },
  ...Object.entries(reports).map(([name, handle]): Route => ({ method: 'GET', path: base + name, handle })),
  ...Object.entries(postedReports).map(([name, handle]): Route => {
    return { method: 'POST', path: base + name, writes: 'viewersToo', handle };
  }),
  {
    method: 'POST',
    path: `${base}invalidate-cache`,
    writes: 'viewersToo',
    handle: async ({ companyId }) => {
      await forgetReports(companyId);
      return { message: 'Reports will be computed anew' };
    },
  },
];
