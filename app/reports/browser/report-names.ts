// The reports by the names under which the assistant, links and other screens ask for them.
import { showNotice } from '../../frame/browser/notice.ts';
import { publishedFunction } from '../../frame/browser/publish.ts';
import { reportingStandard } from '../../frame/browser/reporting-standard.ts';
import { showContent } from '../../frame/browser/view.ts';
import { findReport } from './report-kinds.ts';
import { isShown, openReport, printCurrentReport, saveCurrentReportCsv, saveCurrentReportPdf } from './report-view.ts';

const opener = (key: string) => () => openReport(findReport(key)!);

export const generateIncomeStatement = opener('income-statement');
export const generateBalSheet = opener('balance-sheet');
export const generateCashFlowStatement = opener('cash-flow');
export const generateTrialBalance = opener('trial-balance');
export const generateGeneralLedger = opener('general-ledger');
export const generateJournalReport = opener('journal');
export const generateARAgingReport = opener('ar-aging-detail');
export const generateAPAgingReport = opener('ap-aging-detail');
export const generateTransactionDetailByAccount = opener('account-detail');
export const generateSalesTaxReport = opener('sales-tax');
export const generatePaymentSummaryReport = opener('payment-summary');
export const generateUndepositedFundsReport = opener('undeposited-funds');
export const generateARAgingWithPayments = opener('ar-aging-with-payments');
export const generateSalesByCustomerReport = opener('sales-by-customer');
export const generateExpensesByVendorReport = opener('expenses-by-vendor');
export const showCustomerTransactionReport = opener('customer-transactions');
export const showVendorTransactionReport = opener('vendor-transactions');
export const generateCustomReport = opener('custom-report');
export const generateTrendAnalysis = opener('trend-analysis');
export const generateChartOfAccountsReport = opener('chart-of-accounts');

/** Non-profits and governments have balance sheets of their own. */
const ownSheets: Record<string, [view: string, report: string]> = {
  fasb_958: ['nonprofit-reports', 'financial-position'],
  gasb: ['government-reports', 'balance-sheet-by-fund'],
};

export async function generateBalanceSheet(): Promise<void> {
  const [view, report] = ownSheets[reportingStandard()] ?? [];
  const select = publishedFunction(view === 'nonprofit-reports' ? 'selectNonprofitReport' : 'selectGovernmentReport');
  if (!view || !select) {
    await generateBalSheet();
    return;
  }
  await showContent(view);
  await select(report);
}

/** Makes a paper of the report on screen, or says that it has to be there first. */
function paperOf(key: string, make: () => unknown): () => unknown {
  return () => {
    if (isShown(key)) return make();
    showNotice(`Please generate the ${findReport(key)!.title} first`, 'error');
    return undefined;
  };
}

export const printIncomeStatement = paperOf('income-statement', printCurrentReport);
export const printBalanceSheet = paperOf('balance-sheet', printCurrentReport);
export const printCashFlowStatement = paperOf('cash-flow', printCurrentReport);
export const exportIncomeStatementPDF = paperOf('income-statement', saveCurrentReportPdf);
export const exportBalanceSheetPDF = paperOf('balance-sheet', saveCurrentReportPdf);
export const exportCashFlowPDF = paperOf('cash-flow', saveCurrentReportPdf);
export const exportComparativeReportCSV = saveCurrentReportCsv;
