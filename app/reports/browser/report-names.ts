// The reports by the names under which the assistant, links and other screens ask for them.
import { showNotice } from '../../frame/browser/notice.ts';
import { reportingStandard } from '../../frame/browser/reporting-standard.ts';
import { currentView, showContent } from '../../frame/browser/view.ts';
import { ownStatements } from './places.ts';
import { findReport } from './report-list.ts';
import {
  isComparison,
  isShown,
  openReport,
  printCurrentReport,
  saveCurrentReportCsv,
  saveCurrentReportPdf,
} from './report-view.ts';

/** Whoever asks from another screen sees the report as well. */
const opener = (key: string) => (): Promise<void> =>
  currentView() === 'reports' ? openReport(key) : showContent('reports', undefined, { report: key });

/**
 * Each of these constants is a function that opens its report when called; importing the module
 * opens nothing, and the view is checked at the time of the call. This one goes straight to the
 * listed balance sheet, while generateBalanceSheet below first looks for a statement that belongs
 * to the reporting standard.
 */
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
export const generateSalesByCustomer = opener('sales-by-customer');
export const generateExpensesByVendor = opener('expenses-by-vendor');
export const showCustomerTransactionReport = opener('customer-transactions');
export const showVendorTransactionReport = opener('vendor-transactions');
export const generateCustomReport = opener('custom-report');
export const generateTrendAnalysis = opener('trend-analysis');
export const generateChartOfAccounts = opener('chart-of-accounts');
export const showPLByClassReport = opener('income-by-class');
export const showPLByLocationReport = opener('income-by-location');
export const showBSByLocationReport = opener('balance-sheet-by-location');
export const showLoanSummaryReport = opener('loan-summary');
export const showProgressInvoicingReport = opener('progress-invoicing');

/**
 * The first argument is the property looked up in the standard's own content, the second the key
 * of the listed report used when there is none.
 */
export const generateIncomeStatement = () => openStatement('incomeStatement', 'income-statement');
export const generateBalanceSheet = () => openStatement('balanceSheet', 'balance-sheet');

async function openStatement(statement: 'incomeStatement' | 'balanceSheet', key: string): Promise<void> {
  // Read on every call, so a changed standard takes effect the next time a statement is opened.
  const standard = reportingStandard();
  // The check with "in" has to come first: for a standard without an entry, reading content from
  // undefined would throw. Such a standard gives false, and an entry without content or without
  // this statement gives undefined; both lead to the listed report.
  const own = standard in ownStatements && ownStatements[standard as keyof typeof ownStatements].content?.[statement];
  if (!own) return opener(key)();
  // No report key is passed here, since the standard's own function follows. Awaiting the switch
  // keeps that function from starting before showContent has finished.
  if (currentView() !== 'reports') await showContent('reports');
  await own();
}

/** Every entry of a customer or vendor in this year. */
const partyOpener =
  (type: 'customer' | 'vendor') =>
  ({ id }: { id: number }): Promise<void> =>
    showContent('reports', undefined, { report: `${type}-transactions`, [`${type}Id`]: String(id) });

/**
 * Called with { id: 7 }, this asks for the report customer-transactions with customerId "7". The
 * id becomes a string, and showContent is called even if the reports are already on screen.
 */
export const showCustomerTransactions = partyOpener('customer');
export const showVendorTransactions = partyOpener('vendor');

/** Makes a paper of the report on screen, or says that it has to be there first. */
function paperOf(key: string, make: () => unknown): () => unknown {
  // The check runs when the paper is asked for, not when the constants below are set up.
  return () => {
    if (isShown(key)) return make();
    // The key must be one that findReport knows, or reading the title throws instead of showing
    // the notice.
    showNotice(`Please generate the ${findReport(key)!.title} first`, 'error');
    return undefined;
  };
}

/**
 * The function handed over gets no key, so the check in paperOf is what ties it to the income
 * statement.
 */
export const printIncomeStatement = paperOf('income-statement', printCurrentReport);
export const printBalanceSheet = paperOf('balance-sheet', printCurrentReport);
export const printCashFlowStatement = paperOf('cash-flow', printCurrentReport);
export const exportIncomeStatementPDF = paperOf('income-statement', saveCurrentReportPdf);
export const exportBalanceSheetPDF = paperOf('balance-sheet', saveCurrentReportPdf);
export const exportCashFlowPDF = paperOf('cash-flow', saveCurrentReportPdf);

/**
 * A comparison is recognised by isComparison instead of a report key, so paperOf doesn't fit and
 * the notice has its own wording.
 */
export function exportComparativeReportCSV(): unknown {
  if (isComparison()) return saveCurrentReportCsv();
  showNotice('Please generate the comparison first', 'error');
  return undefined;
}
