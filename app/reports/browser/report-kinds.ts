// The reports that there are: what each is for, what narrows it down, and how it is read and drawn.
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { request } from '../../frame/browser/request.ts';
import type { TrackingKind } from '../../ledger/browser/dimensions/class-location-fields.ts';
import { openAccountRegister } from '../../ledger/browser/register/register.ts';
import type { PayrollSummary } from '../../payroll/common/payroll-reports.ts';
import { describeCoverage, payrollRegisterTable, payrollSummaryTable } from '../../payroll/common/payroll-tables.ts';
import type { WaitingPayment } from '../../receivables/common/deposits.ts';
import {
  accountDetailTable,
  agingWithPaymentsTable,
  loansTable,
  openingRow,
  progressTable,
  salesTaxTable,
  stockActivityTable,
  undepositedTable,
} from '../common/activity-tables.ts';
import { cashFlowTable } from '../common/cash-flow.ts';
import {
  joinTexts,
  journalEntryRows,
  journalTable,
  ledgerSummaryTable,
  trialBalanceTable,
} from '../common/ledger-tables.ts';
import type { GeneralLedger, JournalPage, TrialBalance } from '../common/ledgers.ts';
import {
  agingSummaryTable,
  agingTable,
  chartTable,
  openDocumentsTable,
  paymentSummaryTable,
  stockStatusTable,
  stockValueTable,
  tradeByPartyTable,
} from '../common/list-tables.ts';
import { type PartyColumn, partyTransactionsTable } from '../common/party-transactions.ts';
import {
  describeDay,
  describePeriod,
  type ReportRow,
  type ReportTable,
  type TableContext,
} from '../common/report-table.ts';
import { balanceSheetTable, comparisonTable, incomeStatementTable } from '../common/statement-tables.ts';
import type { Comparison } from '../common/statements.ts';
import { diagnosisOffer } from './balance-diagnosis.ts';
import { customReportSetup, readCustomReport } from './custom-report.ts';
import {
  readAccountPart,
  readLedgerPart,
  readWholeAccount,
  readWholeJournal,
  readWholeLedger,
} from './long-reports.ts';
import { readTrends, trendSetup } from './trend-analysis.ts';

/**
 * Lists the reports in groups and gives each a way to be read and drawn. A kind turns a query into
 * an answer together with a function that makes the table from it, so the same answer can be drawn
 * again in another context without a new request. Plain lists share one reader; statements add the
 * span of days behind each column, so that figures can be opened; long reports add functions that
 * fetch further rows or the whole. The helpers above the list build these readers, and a kind is
 * looked up by its key.
 */
export interface DrawContext extends TableContext {
  showAmountChange: boolean;
  showPercentChange: boolean;
  /** Of the report on one customer. */
  customerColumns: readonly PartyColumn[];
}

/** What the figures of a column were added up from. */
export interface FigureSpan {
  /** Null for a balance, which goes back to the first entry. */
  from: string | null;
  /**
   * Set even for a balance, where it is the day that the balance is of.
   */
  to: string;
  /** Further parameters, as of a column for one class. */
  only?: Record<string, string>;
}

/** Rows that follow those on screen, and how to get the ones after them. */
export interface ReportPart {
  rows: ReportRow[];
  /**
   * Null after the last part. Each part brings the function for the one after it, so parts are
   * fetched in order.
   */
  next: (() => Promise<ReportPart>) | null;
}

export interface ReadReport {
  /** The answer itself. */
  data: unknown;
  /**
   * Works on the answer that was read and may be called again whenever the context changes, such
   * as when zeros are hidden.
   */
  draw(context: DrawContext): ReportTable;
  /** By the table's columns; empty where figures don't open anything. */
  spans?: (FigureSpan | null)[];
  /** How debits count in the figures; absent where they count as in the account's own balance. */
  sign?: 'credits' | 'by column';
  /** Of a long report: what goes on below the table. */
  next?: ReportPart['next'];
  /** The lines of an account, which open below it. */
  readLines?(accountId: number): Promise<ReportPart>;
  /** Of a long report: all of it, for paper and files. */
  readWhole?(context: DrawContext): Promise<ReportTable>;
  /** The server can make its PDF from the parameters alone. */
  isLedger?: true;
  /** What readers have to know. */
  note?: string;
  /** Its sections can be closed. */
  hasFolds?: true;
  /** What can be done with the record of a row. */
  buttonsOf?(row: ReportRow): TemplateResult;
  /** What follows from the report, such as what to do about one that can't be right. */
  below?: TemplateResult;
}

/** Fields of a report's own, for what doesn't fit into the line of filters. They stand where the report will. */
export interface ReportSetup {
  /** The report's type among memorized ones. */
  type: string;
  /** Draws the fields with what the last report was made from. `run` makes the next one. */
  open(place: HTMLElement, run: () => unknown): Promise<void>;
  /** Takes over what the fields say; false, with a word to the user, when that makes no report. */
  take(): boolean;
  /** What the report on screen was made from. */
  capture(): Record<string, unknown>;
  /**
   * Takes settings in the form that capture gives.
   */
  restore(stored: Record<string, unknown>): void;
}

/** What users are told about a report, where that isn't made of its title. */
export interface ReportWords {
  /** As in 'Please select a company before using sales report'. */
  name?: string;
  /** Before the server's reason. */
  refused?: string;
  /** When the server says nothing; empty where the reason is told all the same. */
  noAnswer?: string;
  /** When there is nothing to print yet. */
  missing?: string;
  /** When the browser opens no window for the paper. */
  noPaper?: string;
}

export interface ReportKind {
  /** Names the report in the page's address. */
  key: string;
  title: string;
  text: string;
  /**
   * Decides what a reader can count on in its query: dateFrom and dateTo for a period, asOfDate
   * for a day. The readers below take these without checking.
   */
  dates: 'period' | 'day' | 'none';
  /** Where its period begins as long as nobody has chosen one; otherwise that is the year. */
  startsWith?: 'month';
  words?: ReportWords;
  hasBasis?: boolean;
  /**
   * The query may then hold compareMode, and the kind's own reader has to send that to the
   * comparison.
   */
  isCompared?: boolean;
  isFiltered?: boolean;
  /**
   * For kinds without a basis, since those with one are offered the choice anyway.
   */
  hidesZeros?: boolean;
  /** Offered while the company tracks these. */
  tracks?: TrackingKind;
  /** Whom or what it is about, to be chosen first. */
  subject?: 'customer' | 'vendor' | 'account';
  /** The reader chooses its columns. */
  hasColumnChoice?: boolean;
  /**
   * Stands in for the dates as well: the kinds below that have one set dates to 'none'.
   */
  setup?: ReportSetup;
  read(query: URLSearchParams): Promise<ReadReport>;
}

/**
 * Placing the query in the text encodes it. The type of the answer is the caller's word and isn't
 * checked at run time.
 */
const get = <Answer>(name: string, query: URLSearchParams) => request<Answer>('GET', `/api/reports/${name}?${query}`);

/** A report whose figures open nothing but the records that its rows name. */
function listReport<Answer>(
  path: string,
  draw: (answer: Answer, context: DrawContext) => ReportTable,
  note?: string,
): ReportKind['read'] {
  // The answer is read once and kept by the drawing function. No spans are given, which is what
  // keeps the figures from opening anything.
  return async (query) => {
    const data = await get<Answer>(path, query);
    return { data, draw: (context) => draw(data, context), note };
  };
}

const paidByNow = (query: URLSearchParams, read: ReportKind['read']): Promise<ReadReport> =>
  read(query).then((report) => {
    // Dates written year first can be compared as texts: '2024-05-16' comes before '2024-05-17'. A
    // missing date is the empty text and comes before all of them, so it counts as past. For today
    // or later the report is returned without the note.
    const isPast = (query.get('asOfDate') ?? '') < todayLocal();
    return isPast ? { ...report, note: 'Payments count as they are today, not as they were on that day.' } : report;
  });

async function readComparison(report: Comparison['report'], query: URLSearchParams): Promise<ReadReport> {
  // The whole query goes along, compareMode and filters included, with the name of the statement
  // added.
  const data = await get<Comparison>('comparison', new URLSearchParams([...query, ['report', report]]));
  // A balance reaches back to the first entry, so its columns have no beginning, while those of an
  // income statement cover their own period. Two compared years give two spans, such as 2023-01-01
  // to 2023-12-31 and the same days of 2024, in the order of the answer's periods.
  const isSheet = report === 'balance-sheet';
  return {
    data,
    draw: (context) => comparisonTable(data, context),
    spans: data.periods.map(({ dateFrom, dateTo }) => ({ from: isSheet ? null : dateFrom, to: dateTo })),
  };
}

/**
 * Has the sections and summary of a comparison, which is why the same function can draw it. Only
 * the columns differ: they carry an id and a label in place of dates, and the id is null where a
 * column is no single class or location.
 */
interface StatementByTag extends Pick<Comparison, 'accountingMethod' | 'sections' | 'summary'> {
  columns: { id: number | null; label: string }[];
}

type IncomeByTag = StatementByTag & Record<'dateFrom' | 'dateTo', string>;

/**
 * Made once for each kind of tag. The tag names the address, the title and, by way of tagColumns,
 * the parameter that a figure is opened with.
 */
function incomeByTag(tag: TrackingKind): ReportKind['read'] {
  return async (query) => {
    // The dates go out under both pairs of names: 2024-01-01 is sent as dateFrom and as
    // start_date. The rest of the query, such as the accounting method, is kept.
    const period = [
      ['start_date', query.get('dateFrom')!],
      ['end_date', query.get('dateTo')!],
    ];
    const data = await get<IncomeByTag>(`profit-loss-by-${tag}`, new URLSearchParams([...query, ...period]));
    // Title and spans go by the dates in the answer, not by those asked for.
    const { dateFrom: from, dateTo: to } = data;
    const title = `Profit & Loss by ${tag === 'class' ? 'Class' : 'Location'}`;
    return tagColumns(data, tag, { from, to }, { report: 'income-statement', title, period: describePeriod(from, to) });
  };
}

/**
 * Unlike the income statement it sends the query as it stands, and its columns have no beginning
 * because they are balances.
 */
async function readBalanceByLocation(query: URLSearchParams): Promise<ReadReport> {
  const data = await get<StatementByTag & { asOfDate: string }>('balance-sheet-by-location', query);
  const { asOfDate: to } = data;
  const head = { title: 'Balance Sheet by Location', period: describeDay(to) };
  return tagColumns(data, 'location', { from: null, to }, { report: 'balance-sheet', ...head });
}

/** A column for each class or location, then what has none, and the total. */
function tagColumns(
  data: StatementByTag,
  tag: TrackingKind,
  span: FigureSpan,
  { report, ...head }: Pick<Comparison, 'report'> & Pick<ReportTable, 'title' | 'period'>,
): ReadReport {
  const { columns } = data;
  // Columns are passed off as periods, since that is what comparisonTable draws. A class has no
  // dates of its own, so these stay empty.
  const periods = columns.map(({ label }) => ({ label, dateFrom: '', dateTo: '' }));
  return {
    data,
    draw(context) {
      // Columns for the change are switched off whatever the reader chose: two classes side by
      // side are no before and after.
      const options = { ...context, showAmountChange: false, showPercentChange: false };
      // The head is spread last, so that its title and period replace those made for a comparison.
      return { ...comparisonTable({ ...data, report, periods }, options), ...head };
    },
    spans: columns.map(({ id }, index) => {
      // With the ids 4, null and null, the first column opens the entries of class 4, the second
      // opens nothing, and the last is the total and opens everything in the span. The total is
      // recognized by its place, so it has to stay the last column.
      if (id !== null) return { ...span, only: { [`${tag}Id`]: String(id) } };
      return index === columns.length - 1 ? span : null;
    }),
  };
}

/** Of reports that say how things are now. */
const today =
  <Answer>(draw: (answer: Answer, today: string, context: TableContext) => ReportTable) =>
  (answer: Answer, context: TableContext) =>
    draw(answer, todayLocal(), context);

/** Customers' and vendors' reports are drawn by the same functions. */
const forParty =
  <Answer>(draw: (answer: Answer, kind: 'customer' | 'vendor', context: TableContext) => ReportTable) =>
  (kind: 'customer' | 'vendor') =>
  (answer: Answer, context: TableContext) =>
    draw(answer, kind, context);

const noPaper = 'Pop-up blocked! Please allow pop-ups for this site to print reports.';

/**
 * For 'customer' the first of these reads 'Error loading customer report: ', with the server's
 * reason to follow.
 */
const wordsOfParty = (kind: 'customer' | 'vendor'): ReportWords => ({
  refused: `Error loading ${kind} report: `,
  noAnswer: `Failed to load ${kind} report. Please try again.`,
  missing: `No ${kind} report data available for printing`,
  noPaper,
});

/**
 * The empty text is meant: the reason is then told although the server gave no answer of its own.
 */
const wordsOfPayments: ReportWords = { refused: 'Error: ', noAnswer: '' };
const wordsOfTags: ReportWords = { refused: 'Failed to load report: ', noAnswer: 'Failed to load report' };

/**
 * These four still lack the party. Calling one with 'customer' or 'vendor' gives the function that
 * a list's reader draws with.
 */
const drawAging = forParty(agingSummaryTable);
const drawAgingDetail = forParty(agingTable);
const drawOpenDocuments = forParty(openDocumentsTable);
const drawTrade = forParty(tradeByPartyTable);

/**
 * Built when the module loads, so the constants used in it must stand above. The functions
 * agingKind and accountButtons may follow below, because declared functions exist from the start.
 * Keys must differ, since a lookup takes the first that fits.
 */
export const reportGroups: { title: string; kinds: ReportKind[] }[] = [
  {
    title: 'Statements',
    kinds: [
      {
        key: 'income-statement',
        title: 'Income Statement',
        text: 'What was earned and spent in a period',
        dates: 'period',
        hasBasis: true,
        isCompared: true,
        isFiltered: true,
        async read(query) {
          // Present only when a comparison was chosen. That has an address and a table of its own,
          // so the rest here is for a single column.
          if (query.has('compareMode')) return readComparison('income-statement', query);
          const data = await get<Parameters<typeof incomeStatementTable>[0]>('income-statement', query);
          // One column of figures, hence one span, with the dates that the server worked with.
          const spans = [{ from: data.dateFrom, to: data.dateTo }];
          return { data, spans, draw: (context) => incomeStatementTable(data, context) };
        },
      },
      {
        key: 'balance-sheet',
        title: 'Balance Sheet',
        text: 'What the company owns and owes on a day',
        dates: 'day',
        hasBasis: true,
        isCompared: true,
        isFiltered: true,
        async read(query) {
          // As with the income statement, but each span of the comparison then begins with null.
          if (query.has('compareMode')) return readComparison('balance-sheet', query);
          const data = await get<Parameters<typeof balanceSheetTable>[0]>('balance-sheet', query);
          return {
            data,
            spans: [{ from: null, to: data.asOfDate }],
            draw: (context) => balanceSheetTable(data, context),
          };
        },
      },
      {
        key: 'cash-flow',
        title: 'Cash Flow Statement',
        text: 'Where the money in the bank came from and went',
        dates: 'period',
        words: { noPaper },
        isFiltered: true,
        async read(query) {
          const data = await get<Parameters<typeof cashFlowTable>[0]>('cash-flow', query);
          const spans = [{ from: data.dateFrom, to: data.dateTo }];
          // Money that comes in is a credit on the other account: a loan of 500 is credited to the
          // loan and adds 500 to the cash. Credits therefore count as plus here, whatever side the
          // account is usually on.
          return { data, spans, sign: 'credits', draw: (context) => cashFlowTable(data, context) };
        },
      },
      {
        key: 'income-by-class',
        title: 'Profit & Loss by Class',
        text: 'The income statement with a column for each class',
        dates: 'period',
        words: wordsOfTags,
        hasBasis: true,
        tracks: 'class',
        read: incomeByTag('class'),
      },
      {
        key: 'income-by-location',
        title: 'Profit & Loss by Location',
        text: 'The income statement with a column for each location',
        dates: 'period',
        words: wordsOfTags,
        hasBasis: true,
        tracks: 'location',
        read: incomeByTag('location'),
      },
      {
        key: 'balance-sheet-by-location',
        title: 'Balance Sheet by Location',
        text: 'What each location owns and owes on a day',
        dates: 'day',
        words: wordsOfTags,
        hasBasis: true,
        tracks: 'location',
        read: readBalanceByLocation,
      },
      {
        key: 'trend-analysis',
        title: 'Trend Analysis',
        text: 'How revenue, expenses and assets grew over periods of your own',
        dates: 'none',
        setup: trendSetup,
        read: readTrends,
      },
    ],
  },
  {
    title: 'Ledgers',
    kinds: [
      {
        key: 'trial-balance',
        title: 'Trial Balance',
        text: 'Every account with its debit or credit balance',
        dates: 'day',
        hidesZeros: true,
        isFiltered: true,
        async read(query) {
          const data = await get<TrialBalance>('trial-balance', query);
          // The debit and the credit column hold balances of the same day, so both use this span,
          // and the sign depends on which of the two a figure stands in.
          const span = { from: null, to: data.asOfDate };
          const draw = (context: DrawContext) => trialBalanceTable(data, context);
          const { difference } = data.totals;
          // Debits and credits that agree leave nothing below the table. Any other difference, in
          // either direction, brings the offer to look for its cause, with the amount and the day
          // to start from.
          const below = difference === 0 ? undefined : diagnosisOffer(difference, data.asOfDate);
          return { data, spans: [span, span], sign: 'by column', draw, below };
        },
      },
      {
        key: 'general-ledger',
        title: 'General Ledger',
        text: 'Every account with its entries in a period',
        dates: 'period',
        isFiltered: true,
        async read(query) {
          const data = await get<GeneralLedger>('general-ledger', query);
          // The first answer has what the summary needs. Lines are read for one account when it is
          // opened, and all of them when the report goes to paper or a file; both use the same
          // query, so the filters hold there too.
          return {
            data,
            draw: (context) => ledgerSummaryTable(data, context),
            readLines: (accountId) => readLedgerPart(query, accountId),
            readWhole: (context) => readWholeLedger(query, data, context),
            isLedger: true,
          };
        },
      },
      {
        key: 'journal',
        title: 'Journal',
        text: 'Every entry of a period with all its lines',
        dates: 'period',
        words: {
          refused: 'Error generating Journal Report: ',
          noAnswer: 'Failed to generate Journal Report. Please try again.',
        },
        async read(query) {
          const data = await get<JournalPage>('journal', query);
          // Calls itself for each page. If the first page ends with the mark A, the function asks
          // for what comes after A and returns those rows with a function made from the second
          // page's own mark. A page without a mark ends the chain.
          const next = (page: JournalPage): ReportPart['next'] => {
            if (!page.next) return null;
            return async () => {
              // The mark goes into a copy. Added to the query itself, it would still be there for
              // the following pages and for reading the whole journal.
              const more = await get<JournalPage>('journal', new URLSearchParams([...query, ['after', page.next!]]));
              // One entry gives several rows, which are put into a single flat list.
              return { rows: more.transactions.flatMap(journalEntryRows), next: next(more) };
            };
          };
          return {
            data,
            // The table shows the first page; later pages come through next and are not part of
            // what is drawn here.
            draw: (context) => ({ ...journalTable(data, context), rows: data.transactions.flatMap(journalEntryRows) }),
            next: next(data),
            readWhole: (context) => readWholeJournal(query, context),
            isLedger: true,
          };
        },
      },
      {
        key: 'account-detail',
        title: 'Transaction Detail by Account',
        text: 'What moved one account, line by line',
        dates: 'period',
        isFiltered: true,
        subject: 'account',
        async read(query) {
          const data = await readAccountPart(query);
          // A kind with a period has both dates in its query.
          const [from, to] = [query.get('dateFrom')!, query.get('dateTo')!];
          const { accountNumber, accountName } = data.account;
          const about = { account: joinTexts(accountNumber, accountName, ' '), from, to };
          // Takes the mark rather than the page, unlike the journal, because the opening balance
          // and the account matter only in the first answer.
          const next = (after: string | null): ReportPart['next'] => {
            if (after === null) return null;
            return async () => {
              const part = await readAccountPart(query, after);
              return { rows: part.rows, next: next(part.next) };
            };
          };
          // Makes the table's frame, which has two uses: the screen puts the first rows into it,
          // and reading the whole account receives it to fill.
          const draw = (context: DrawContext) => accountDetailTable(about, context);
          return {
            data,
            // The opening balance stands above the first part alone. Parts that follow bring just
            // their entries, so it isn't repeated further down.
            draw: (context) => ({ ...draw(context), rows: [openingRow(data.openingBalance), ...data.rows] }),
            next: next(data.next),
            readWhole: (context) => readWholeAccount(query, draw(context)),
            isLedger: true,
          };
        },
      },
      {
        key: 'chart-of-accounts',
        title: 'Chart of Accounts',
        text: 'All accounts with their type and balance',
        dates: 'none',
        read: async (query) => {
          // Read like other lists and then extended, since listReport itself knows neither folds
          // nor buttons.
          const report = await listReport('chart-of-accounts', today(chartTable))(query);
          return { ...report, hasFolds: true, buttonsOf: accountButtons };
        },
      },
      {
        key: 'custom-report',
        title: 'Custom Report',
        text: 'The accounts, days and entries that you choose',
        dates: 'none',
        setup: customReportSetup,
        read: readCustomReport,
      },
    ],
  },
  {
    title: 'Customers',
    kinds: [
      {
        key: 'customer-transactions',
        title: 'Customer Transactions',
        text: 'Every entry of one customer',
        dates: 'period',
        words: wordsOfParty('customer'),
        subject: 'customer',
        hasColumnChoice: true,
        read: listReport('customer-transactions', partyTransactionsTable),
      },
      {
        key: 'ar-aging-with-payments',
        title: 'Receivables Aging with Payments',
        text: 'What each customer owes, and when they last paid',
        dates: 'none',
        words: wordsOfPayments,
        read: listReport('ar-aging-with-payments', agingWithPaymentsTable),
      },
      {
        key: 'undeposited-funds',
        title: 'Undeposited Funds',
        text: 'Payments and cash sales that wait to be taken to the bank',
        dates: 'none',
        words: wordsOfPayments,
        // Takes no query, as what waits for the bank doesn't depend on any choice. Both lists are
        // asked for at once, and if either request fails there is no report rather than half of
        // one.
        async read() {
          const [payments, receipts] = await Promise.all([
            request<WaitingPayment[]>('GET', '/api/payments/undeposited'),
            request<WaitingPayment[]>('GET', '/api/sales-receipts/undeposited'),
          ]);
          const data = { payments, receipts };
          // Today is worked out when the table is drawn, so a redraw after midnight goes by the
          // new day.
          return { data, draw: (context) => undepositedTable(data, todayLocal(), context) };
        },
      },
      {
        key: 'progress-invoicing',
        title: 'Progress Invoicing',
        text: 'How far estimates are billed and paid',
        dates: 'none',
        read: listReport('progress-invoicing', today(progressTable)),
      },
      agingKind(
        'ar-aging',
        'Receivables Aging',
        'What each customer owes, by how late it is',
        'ar-aging',
        drawAging('customer'),
      ),
      agingKind(
        'ar-aging-detail',
        'Receivables Aging Detail',
        'Every open invoice by how late it is',
        'ar-aging',
        drawAgingDetail('customer'),
      ),
      {
        key: 'open-invoices',
        title: 'Open Invoices',
        text: 'Invoices that are not paid in full, by due date',
        dates: 'day',
        // Wrapped so that a day in the past brings the note on payments.
        read: (query) => paidByNow(query, listReport('open-invoices', drawOpenDocuments('customer'))),
      },
      {
        key: 'sales-by-customer',
        title: 'Sales by Customer',
        text: 'Who bought how much, and paid how much of it',
        dates: 'period',
        words: { name: 'Sales by Customer report' },
        isFiltered: true,
        read: listReport('sales-by-customer', drawTrade('customer')),
      },
      {
        key: 'payment-summary',
        title: 'Payments Received',
        text: 'What customers paid in a period, and how',
        dates: 'period',
        startsWith: 'month',
        words: wordsOfPayments,
        // This address has its own names for the dates, and gets nothing but these two: the query
        // is replaced here, not extended as in the income statement by class.
        read: (query) => {
          const period = [
            ['date_from', query.get('dateFrom')!],
            ['date_to', query.get('dateTo')!],
          ];
          return listReport('payment-summary', paymentSummaryTable)(new URLSearchParams(period));
        },
      },
    ],
  },
  {
    title: 'Vendors',
    kinds: [
      {
        key: 'vendor-transactions',
        title: 'Vendor Transactions',
        text: 'Every entry of one vendor',
        dates: 'period',
        words: wordsOfParty('vendor'),
        subject: 'vendor',
        read: listReport('vendor-transactions', partyTransactionsTable),
      },
      agingKind(
        'ap-aging',
        'Payables Aging',
        'What each vendor is owed, by how late it is',
        'ap-aging',
        drawAging('vendor'),
      ),
      agingKind(
        'ap-aging-detail',
        'Payables Aging Detail',
        'Every open bill by how late it is',
        'ap-aging',
        drawAgingDetail('vendor'),
      ),
      {
        key: 'open-bills',
        title: 'Open Bills',
        text: 'Bills that are not paid in full, by due date',
        dates: 'day',
        read: (query) => paidByNow(query, listReport('open-bills', drawOpenDocuments('vendor'))),
      },
      {
        key: 'expenses-by-vendor',
        title: 'Expenses by Vendor',
        text: 'What was bought from whom, and how much of it is paid',
        dates: 'period',
        words: { name: 'Expenses by Vendor report' },
        isFiltered: true,
        read: listReport('expenses-by-vendor', drawTrade('vendor')),
      },
    ],
  },
  {
    title: 'Taxes and Loans',
    kinds: [
      {
        key: 'sales-tax',
        title: 'Sales Tax Report',
        text: 'What was collected, and what is owed for the period',
        dates: 'period',
        words: { name: 'Sales Tax report' },
        // Again the dates alone, under a third pair of names. What else the query holds is not
        // passed on.
        read(query) {
          const period = { from_date: query.get('dateFrom')!, to_date: query.get('dateTo')! };
          return listReport('sales-tax', salesTaxTable)(new URLSearchParams(period));
        },
      },
      {
        key: 'loan-summary',
        title: 'Loan Summary',
        text: 'What is left of each loan',
        dates: 'none',
        read: listReport('loan-summary', today(loansTable)),
      },
    ],
  },
  {
    title: 'Payroll',
    kinds: [
      {
        key: 'payroll-register',
        title: 'Payroll Register',
        text: 'Every payroll run with what each employee got',
        dates: 'period',
        read: listReport('payroll-register', payrollRegisterTable),
      },
      {
        key: 'payroll-summary',
        title: 'Payroll Wage & Tax Summary',
        text: 'What each employee has earned, and what was withheld',
        dates: 'period',
        // The note depends on the answer, so this can't go through listReport, whose note is fixed
        // before anything is read.
        async read(query) {
          const data = await get<PayrollSummary>('payroll-summary', query);
          return { data, draw: (context) => payrollSummaryTable(data, context), note: describeCoverage(data) };
        },
      },
    ],
  },
  {
    title: 'Inventory',
    kinds: [
      {
        key: 'inventory-activity',
        title: 'Inventory Activity',
        text: 'How adjustments changed the stock',
        dates: 'period',
        read: listReport('inventory-activity', stockActivityTable),
      },
      {
        key: 'inventory-valuation',
        title: 'Inventory Valuation',
        text: 'What the stock at each location is worth',
        dates: 'none',
        // The kind offers no date, yet the request carries one. It is today, taken when the report
        // is read.
        read: (query) =>
          listReport(
            'inventory-valuation',
            stockValueTable,
          )(new URLSearchParams([...query, ['asOfDate', todayLocal()]])),
      },
      {
        key: 'stock-status',
        title: 'Stock Status',
        text: 'What is on hand, and what has to be ordered again',
        dates: 'none',
        read: listReport('stock-status', today(stockStatusTable)),
      },
    ],
  },
];

function accountButtons({ accountId, label }: ReportRow): TemplateResult {
  // The editor is loaded with the first click, not with the reports. Rows of the chart are
  // expected to have an account's id; the exclamation mark doesn't check that.
  const edit = async () => (await import('../../ledger/browser/accounts/account-edit.ts')).editAccount(accountId!);
  const openRegister = () => openAccountRegister(accountId!, label);
  return html`<button type="button" class="btn-link" title="View Register" aria-label="Register of ${label}" @click=${openRegister}>Register</button>
    <button type="button" class="btn-link writes" title="Edit Account" aria-label="Edit ${label}" @click=${edit}>Edit</button>`;
}

/**
 * Taken from the detailed table. The summary is drawn from the same answer and has to accept this
 * type as well.
 */
type AgingAnswer = Parameters<typeof agingTable>[0];

/**
 * The key and the path are separate because summary and detail ask the same address: 'ar-aging'
 * and 'ar-aging-detail' both read 'ar-aging' and differ in how they draw it. All four kinds made
 * here can be filtered, are for one day, and carry the note on payments when that day is past.
 */
function agingKind(
  key: string,
  title: string,
  text: string,
  path: string,
  draw: (answer: AgingAnswer, context: DrawContext) => ReportTable,
): ReportKind {
  const read = (query: URLSearchParams) => paidByNow(query, listReport(path, draw));
  return { key, title, text, dates: 'day', isFiltered: true, read };
}

/**
 * Undefined for a key that no kind has, and for no key at all, so callers need something to fall
 * back on. The list of memorized reports then makes a title from the type.
 */
export const findReport = (key: string | undefined): ReportKind | undefined =>
  reportGroups.flatMap((group) => group.kinds).find((kind) => kind.key === key);
