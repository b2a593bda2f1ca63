// What customers and vendors owe, bought and paid.
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import type { WaitingPayment } from '../../../receivables/common/deposits.ts';
import { agingWithPaymentsTable, progressTable, undepositedTable } from '../../common/activity-tables.ts';
import {
  agingSummaryTable,
  agingTable,
  openDocumentsTable,
  paymentSummaryTable,
  tradeByPartyTable,
} from '../../common/list-tables.ts';
import { type AgedInvoice, type Aging, type PackedAging, unpackAging } from '../../common/open-documents.ts';
import { partyTransactionsTable } from '../../common/party-transactions.ts';
import type { ReportTable, TableContext } from '../../common/report-table.ts';
import { drawnToday, listReport, noPaper, type ReportKind, type ReportWords, readReport } from './report-kind.ts';

/** Customers' and vendors' reports are drawn by the same functions. */
const forParty =
  <Answer>(draw: (answer: Answer, kind: 'customer' | 'vendor', context: TableContext) => ReportTable) =>
  (kind: 'customer' | 'vendor') =>
  (answer: Answer, context: TableContext) =>
    draw(answer, kind, context);

/**
 * `refused` ends in a space because the server's reason follows it: for a vendor, 'Error loading
 * vendor report: ' and then the reason.
 */
const wordsOfParty = (kind: 'customer' | 'vendor'): ReportWords => ({
  refused: `Error loading ${kind} report: `,
  noAnswer: `Failed to load ${kind} report. Please try again.`,
  missing: `No ${kind} report data available for printing`,
  noPaper,
});

/**
 * An empty `noAnswer` is not the same as none: it says that the reason is told even when the
 * server gives nothing.
 */
const wordsOfPayments: ReportWords = { refused: 'Error: ', noAnswer: '' };

/**
 * These four still wait for the party. Calling one with 'customer' or 'vendor' gives the function
 * of answer and context that listReport and agingReport take.
 */
const drawAging = forParty(agingSummaryTable);
const drawAgingDetail = forParty(agingTable);
const drawOpenDocuments = forParty(openDocumentsTable);
const drawTrade = forParty(tradeByPartyTable);

/**
 * agingReport is called while this object is being built. That works because function declarations
 * are hoisted; the constants above are not, so they have to stay above.
 */
export const reports: Record<string, ReportKind> = {
  'customer-transactions': {
    dates: 'period',
    words: wordsOfParty('customer'),
    subject: 'customer',
    hasColumnChoice: true,
    read: listReport('customer-transactions', partyTransactionsTable),
  },
  'ar-aging-with-payments': {
    dates: 'none',
    words: wordsOfPayments,
    read: listReport('ar-aging-with-payments', agingWithPaymentsTable),
  },
  'undeposited-funds': {
    dates: 'none',
    words: wordsOfPayments,
    // Takes no query, since what waits for deposit is asked for as it stands now. The two requests
    // run side by side, and if either fails the whole read fails, so half a list is never drawn.
    async read() {
      const [payments, receipts] = await Promise.all([
        request<WaitingPayment[]>('GET', '/api/payments/undeposited'),
        request<WaitingPayment[]>('GET', '/api/sales-receipts/undeposited'),
      ]);
      const data = { payments, receipts };
      // The day is taken at each drawing, not at reading, so a page left open past midnight is
      // redrawn with the new day.
      return { data, draw: (context) => undepositedTable(data, todayLocal(), context) };
    },
  },
  'progress-invoicing': {
    dates: 'none',
    read: listReport('progress-invoicing', drawnToday(progressTable)),
  },
  'ar-aging': agingReport('ar-aging', drawAging('customer')),
  'ar-aging-detail': agingReport('ar-aging', drawAgingDetail('customer')),
  'open-invoices': {
    dates: 'day',
    read: listReport('open-invoices', drawOpenDocuments('customer')),
  },
  'sales-by-customer': {
    dates: 'period',
    words: { name: 'Sales by Customer report' },
    isFiltered: true,
    read: listReport('sales-by-customer', drawTrade('customer')),
  },
  'payment-summary': {
    dates: 'period',
    startsWith: 'month',
    words: wordsOfPayments,
    // This endpoint knows the dates as date_from and date_to. The parameters are built anew from
    // these two, so whatever else stands in the query is not sent.
    read: (query) => {
      const period = [
        ['date_from', query.get('dateFrom')!],
        ['date_to', query.get('dateTo')!],
      ];
      // listReport only makes a reader; the second pair of brackets runs it with the renamed dates
      // in place of the query.
      return listReport('payment-summary', paymentSummaryTable)(new URLSearchParams(period));
    },
  },
  'vendor-transactions': {
    dates: 'period',
    words: wordsOfParty('vendor'),
    subject: 'vendor',
    read: listReport('vendor-transactions', partyTransactionsTable),
  },
  'ap-aging': { ...agingReport('ap-aging', drawAging('vendor')), isOfBills: true },
  'ap-aging-detail': { ...agingReport('ap-aging', drawAgingDetail('vendor')), isOfBills: true },
  'open-bills': {
    dates: 'day',
    read: listReport('open-bills', drawOpenDocuments('vendor')),
  },
  'expenses-by-vendor': {
    dates: 'period',
    words: { name: 'Expenses by Vendor report' },
    isFiltered: true,
    isOfBills: true,
    read: listReport('expenses-by-vendor', drawTrade('vendor')),
  },
};

/** Customers' and vendors' documents alike. */
function agingReport(
  path: string,
  draw: (aging: Aging<AgedInvoice>, context: TableContext) => ReportTable,
): ReportKind {
  // Summary and detail of a party ask the same path and differ only in `draw`. Those on vendors
  // spread this result and add `isOfBills`, so what is set here holds for both parties.
  return {
    dates: 'day',
    isFiltered: true,
    async read(query) {
      // `packed` asks for the compact form of the answer, and goes into a copy to leave the
      // caller's query unchanged.
      const packed = await readReport<PackedAging>(path, new URLSearchParams([...query, ['packed', 'true']]));
      // Unpacked once, at reading. `data` and every later drawing use the unpacked form, which is
      // the one that the table functions expect.
      const data = unpackAging<AgedInvoice>(packed);
      return { data, draw: (context) => draw(data, context) };
    },
  };
}
