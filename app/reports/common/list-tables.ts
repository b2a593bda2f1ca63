// What customers and vendors are owed, what they bought and sold, and what is in stock, as tables for every way in which
// they leave the system.
import { centsToNumber, toCents } from '../../frame/common/money.ts';
import { assetTypes, expenseTypes, incomeTypes, liabilityTypes } from '../../ledger/common/account-types.ts';
import { arrangeAccounts } from './account-tree.ts';
import {
  type AgedBill,
  type AgedInvoice,
  type Aging,
  type AgingBucket,
  agingBuckets,
  bucketOf,
  type OpenBill,
  type OpenInvoice,
} from './open-documents.ts';
import type { PaymentSummary } from './payments.ts';
import {
  describeDay,
  describePeriod,
  type ReportColumn,
  type ReportRow,
  type ReportTable,
  type TableContext,
} from './report-table.ts';
import { grand, headOf, line, total } from './table-parts.ts';

type PartyKind = 'customer' | 'vendor';

/**
 * `document` is also put into running text in lower case with an 's' for the plural, so a word
 * with an irregular plural would not work here.
 */
const words = {
  customer: { party: 'Customer', of: 'Receivables', documents: 'Open Invoices', document: 'Invoice' },
  vendor: { party: 'Vendor', of: 'Payables', documents: 'Open Bills', document: 'Bill' },
} as const;

/**
 * Short makers of columns. Several callbacks below take fields called `date`, `count` or `amount`
 * out of a row, which hides these functions inside them, so columns have to be built outside of
 * such callbacks.
 */
const text = (title: string): ReportColumn => ({ title, type: 'text' });
const date = (title: string): ReportColumn => ({ title, type: 'date' });
const count = (title: string): ReportColumn => ({ title, type: 'count' });
const amount = (title: string): ReportColumn => ({ title, type: 'amount' });

/**
 * The common shape that `readAged` gives to invoices and bills, so that both aging tables are
 * written once for customers and vendors.
 */
interface AgedDocument {
  partyId: number | null;
  party: string;
  number: string;
  date: string;
  dueDate: string | null;
  daysOverdue: number;
  amountDue: number;
  /**
   * What the row leads to: a `record` for an invoice or bill, a `transactionId` for money that
   * pays nothing yet, or nothing. `agingTable` counts the documents by whether `record` is there.
   */
  opens: Partial<ReportRow>;
}

/** Every document below the age that it has. */
export function agingTable(
  aging: Aging<AgedInvoice> | Aging<AgedBill>,
  kind: PartyKind,
  context: TableContext,
): ReportTable {
  const word = words[kind].document;
  // The sections follow the order of `agingBuckets`. An age without documents gets neither heading
  // nor total.
  const rows = Object.entries(agingBuckets).flatMap(([bucket, label]): ReportRow[] => {
    const documents = aging.agingBuckets[bucket as AgingBucket].map(readAged);
    if (documents.length === 0) return [];
    // Money that pays nothing yet stands among them.
    const owed = documents.filter(({ opens }) => opens.record).length;
    // Three invoices give ' (3 invoices)' and one gives ' (1 invoice)'. An age that holds nothing
    // but unapplied money gets no count at all.
    const counted = owed > 0 ? ` (${owed} ${word.toLowerCase()}${owed === 1 ? '' : 's'})` : '';
    // A document that isn't late shows '-' instead of 0 or a negative number of days. The total is
    // the one the report brings along, not a sum of these rows.
    return [
      { kind: 'section', label: label + counted, depth: 0, values: [] },
      ...documents.map(({ party, number, date, dueDate, daysOverdue, amountDue, opens }) =>
        line(party, [number, date, dueDate, daysOverdue > 0 ? daysOverdue : '-', amountDue], opens),
      ),
      total(`Total ${label}`, [null, null, null, null, aging.totals[bucket as AgingBucket]]),
    ];
  });
  return {
    ...headOf(`${words[kind].of} Aging Detail`, describeDay(aging.asOfDate), context),
    labelTitle: words[kind].party,
    columns: [text(`${word} #`), date('Date'), date('Due Date'), count('Days Overdue'), amount('Amount Due')],
    rows: [...rows, grand([null, null, null, null, aging.totals.total])],
    emptyText: nothingOwed(kind),
  };
}

const nothingOwed = (kind: PartyKind): string => `No outstanding ${words[kind].document.toLowerCase()}s`;

/** One row for each customer or vendor, with a column for each age. */
export function agingSummaryTable(
  aging: Aging<AgedInvoice> | Aging<AgedBill>,
  kind: PartyKind,
  context: TableContext,
): ReportTable {
  const buckets = Object.keys(agingBuckets) as AgingBucket[];
  // The ages are flattened here and worked out again below with `bucketOf`. The columns add up to
  // the grand total, which comes from the report, only as long as `bucketOf` agrees with the ages
  // under which the report filed the documents.
  const documents = buckets.flatMap((bucket) => aging.agingBuckets[bucket].map(readAged));
  // Grouped by id, not by name, so two customers of the same name keep a row each. Documents
  // without a party share the key null and end up in one row.
  const byParty = Map.groupBy(documents, ({ partyId }) => partyId);
  const rows = [...byParty.values()].map((owed) => {
    // A group exists only because some document fell into it, so there is a first one. Its name
    // stands for the whole group.
    const { partyId, party } = owed[0]!;
    const sums = buckets.map((bucket) => sumOf(owed.filter((each) => bucketOf(each.daysOverdue) === bucket)));
    // The row for documents without a party has no record that it could open.
    return line(party, [...sums, sumOf(owed)], partyId === null ? {} : { record: { type: kind, id: partyId } });
  });
  return {
    ...headOf(`${words[kind].of} Aging`, describeDay(aging.asOfDate), context),
    labelTitle: words[kind].party,
    columns: [...Object.values(agingBuckets), 'Total'].map(amount),
    rows: [
      ...rows.sort((one, other) => one.label.localeCompare(other.label)),
      grand([...buckets.map((bucket) => aging.totals[bucket]), aging.totals.total]),
    ],
    emptyText: nothingOwed(kind),
  };
}

/**
 * Gives an empty object where there is no entry, so the result can be spread into a row either
 * way.
 */
const entryOf = ({ transactionId }: Pick<AgedInvoice, 'transactionId'>) => (transactionId ? { transactionId } : {});

function readAged(document: AgedInvoice | AgedBill): AgedDocument {
  const { dueDate, daysOverdue, amountDue } = document;
  const rest = { dueDate, daysOverdue, amountDue };
  // The presence of the key tells invoices from bills, not its value: unapplied money of a
  // customer has `invoiceId` too, but set to null. Leaving the key out there would send it down
  // the path for bills.
  if ('invoiceId' in document) {
    const { invoiceId, customerId, customerName, invoiceNumber, invoiceDate } = document;
    // Without an invoice there is only the ledger entry to open.
    const opens = invoiceId === null ? entryOf(document) : { record: { type: 'invoice', id: invoiceId } };
    return {
      ...rest,
      partyId: customerId,
      party: customerName ?? 'No customer',
      number: invoiceNumber,
      date: invoiceDate,
      opens,
    };
  }
  const { billId, transactionId, vendorId, vendorName, billNumber, billDate } = document;
  // As with invoices: null marks money that belongs to no bill, and the row leads to its entry
  // instead.
  const opens = billId === null ? entryOf({ transactionId }) : { record: { type: 'bill', id: billId } };
  return {
    ...rest,
    partyId: vendorId,
    party: vendorName ?? 'No vendor',
    number: billNumber ?? '',
    date: billDate,
    opens,
  };
}

/**
 * Adds in cents, because 0.1 + 0.2 as fractions gives 0.30000000000000004, while 10 + 20 cents
 * comes back as 0.3. No documents give 0, which is what an age without any shows in the summary.
 */
const sumOf = (documents: readonly AgedDocument[]): number =>
  centsToNumber(documents.reduce((sum, each) => sum + toCents(each.amountDue)!, 0));

/**
 * Holds either invoices or bills. The rows come from the list that is there, while `kind` only
 * picks the title and the first column's name, so the caller has to pass the kind that fits the
 * list.
 */
export interface OpenDocuments {
  asOfDate: string;
  invoices?: OpenInvoice[];
  bills?: OpenBill[];
  totals: { totalAmount: number; totalPaid: number; totalDue: number };
}

export function openDocumentsTable(report: OpenDocuments, kind: PartyKind, context: TableContext): ReportTable {
  const invoices = (report.invoices ?? []).map((each) =>
    line(each.customerName ?? '', [each.invoiceNumber, each.invoiceDate, ...owedOf(each)], {
      record: { type: 'invoice', id: each.invoiceId },
    }),
  );
  const bills = (report.bills ?? []).map((each) =>
    line(each.vendorName ?? '', [each.billNumber, each.billDate, ...owedOf(each)], {
      record: { type: 'bill', id: each.billId! },
    }),
  );
  const { totalAmount, totalPaid, totalDue } = report.totals;
  return {
    ...headOf(words[kind].documents, describeDay(report.asOfDate), context),
    labelTitle: words[kind].party,
    columns: [text('Number'), date('Date'), date('Due Date'), amount('Total'), amount('Paid'), amount('Balance Due')],
    rows: [...invoices, ...bills, grand([null, null, null, totalAmount, totalPaid, totalDue])],
  };
}

/**
 * In the order of the last four columns of `openDocumentsTable`, which both of its lists share.
 */
const owedOf = ({ dueDate, totalAmount, amountPaid, balanceDue }: OpenInvoice | OpenBill) => [
  dueDate,
  totalAmount,
  amountPaid,
  balanceDue,
];

export interface TradeByParty {
  dateFrom: string;
  dateTo: string;
  customers?: (PartyTrade & { customerId: number; customerName: string; invoiceCount: number; totalSales: number })[];
  vendors?: (PartyTrade & { vendorId: number; vendorName: string; billCount: number; totalExpenses: number })[];
  /**
   * `tradeByPartyTable` takes the customers' figures first and falls back to those of vendors, so
   * one of each pair has to be set.
   */
  totals: PartyTrade & { invoiceCount?: number; billCount?: number; totalSales?: number; totalExpenses?: number };
}

interface PartyTrade {
  totalPaid: number;
  totalOutstanding: number;
}

export function tradeByPartyTable(report: TradeByParty, kind: PartyKind, context: TableContext): ReportTable {
  // The rows open a record of the type `kind`. Customers passed with the kind 'vendor' would
  // therefore lead to vendors that happen to have the same ids.
  const customers = (report.customers ?? []).map((each) =>
    line(each.customerName, [each.invoiceCount, each.totalSales, each.totalPaid, each.totalOutstanding], {
      record: { type: kind, id: each.customerId },
    }),
  );
  const vendors = (report.vendors ?? []).map((each) =>
    line(each.vendorName, [each.billCount, each.totalExpenses, each.totalPaid, each.totalOutstanding], {
      record: { type: kind, id: each.vendorId },
    }),
  );
  const { invoiceCount, billCount, totalSales, totalExpenses, totalPaid, totalOutstanding } = report.totals;
  const isSales = kind === 'customer';
  return {
    ...headOf(
      isSales ? 'Sales by Customer' : 'Expenses by Vendor',
      describePeriod(report.dateFrom, report.dateTo),
      context,
    ),
    labelTitle: words[kind].party,
    columns: [
      count(isSales ? 'Invoices' : 'Bills'),
      amount(isSales ? 'Sales' : 'Expenses'),
      amount('Paid'),
      amount('Outstanding'),
    ],
    rows: [
      ...customers,
      ...vendors,
      grand([invoiceCount ?? billCount!, totalSales ?? totalExpenses!, totalPaid, totalOutstanding]),
    ],
  };
}

export function paymentSummaryTable(report: PaymentSummary, context: TableContext): ReportTable {
  // Which type of record each type of payment opens; null means that the row opens nothing.
  const opens = { payment: 'payment', 'sales receipt': 'sales receipt', 'older payment': null } as const;
  // Below the payments stands one total for each method, with the number of payments in its label,
  // such as 'Check (3)', and then the grand total. All of these sums come ready from the report.
  return {
    ...headOf('Payments Received', describePeriod(report.dateFrom, report.dateTo), context),
    labelTitle: 'Customer',
    columns: [date('Date'), text('Number'), text('Method'), amount('Amount')],
    rows: [
      ...report.payments.map(({ type, id, number, date, customerName, method, amount }) => {
        const owner = opens[type];
        return line(customerName ?? '', [date, number, method, amount], owner ? { record: { type: owner, id } } : {});
      }),
      ...report.byMethod.map(({ method, count, total: sum }) => total(`${method} (${count})`, [null, null, null, sum])),
      grand([null, null, null, report.totals.total]),
    ],
  };
}

export interface StockValue {
  asOfDate: string;
  locations: {
    locationName: string;
    products: { productName: string; sku: string | null; quantity: number; unitCost: number; totalValue: number }[];
    subtotal: number;
  }[];
  totalValue: number;
}

export function stockValueTable(report: StockValue, context: TableContext): ReportTable {
  // Each location is a section with its own subtotal. Quantities aren't totalled, since pieces of
  // different products don't add up to anything useful.
  return {
    ...headOf('Inventory Valuation', describeDay(report.asOfDate), context),
    labelTitle: 'Product',
    columns: [text('SKU'), count('Quantity'), amount('Unit Cost'), amount('Value')],
    rows: [
      ...report.locations.flatMap(({ locationName, products, subtotal }): ReportRow[] => [
        { kind: 'section', label: locationName, depth: 0, values: [] },
        ...products.map((each) => line(each.productName, [each.sku, each.quantity, each.unitCost, each.totalValue])),
        total(`Total ${locationName}`, [null, null, null, subtotal]),
      ]),
      grand([null, null, null, report.totalValue]),
    ],
  };
}

export interface StockStatus {
  products: {
    productName: string;
    sku: string | null;
    locationName: string;
    quantityOnHand: number;
    reorderPoint: number | null;
    reorderQuantity: number | null;
  }[];
}

export function stockStatusTable({ products }: StockStatus, today: string, context: TableContext): ReportTable {
  // Has no total row, so without products the table has no rows at all.
  return {
    ...headOf('Stock Status', describeDay(today), context),
    labelTitle: 'Product',
    columns: [text('SKU'), text('Location'), count('On Hand'), count('Reorder Point'), text('Status')],
    rows: products.map(({ productName, sku, locationName, quantityOnHand, reorderPoint }) => {
      // Reaching the point is enough: with a reorder point of 10, a stock of 10 is marked and 11
      // is not. Products whose point is null or 0 are never marked, even when nothing is left.
      const isLow = (reorderPoint ?? 0) > 0 && quantityOnHand <= reorderPoint!;
      return line(productName, [sku, locationName, quantityOnHand, reorderPoint, isLow ? 'Reorder' : null]);
    }),
  };
}

export interface ChartReport {
  accounts: {
    accountId: number;
    accountNumber: string | null;
    accountName: string;
    accountType: string;
    description: string | null;
    isActive: boolean;
    parentAccountId: number | null;
    currentBalance: number;
  }[];
}

/**
 * The order of the sections in the chart. A type listed under two titles would show its accounts
 * twice.
 */
const chartSections: readonly [title: string, types: readonly string[]][] = [
  ['Assets', assetTypes],
  ['Liabilities', liabilityTypes],
  ['Equity', ['Equity']],
  ['Income', incomeTypes],
  ['Expenses', expenseTypes],
];
/**
 * `chartTable` puts every account whose type isn't among these under 'Other', so that none drops
 * out of the chart.
 */
const chartTypes = chartSections.flatMap(([, types]) => types);

/** Each account with its own balance, below its parent. Types that nobody knows any more come last. */
export function chartTable({ accounts }: ChartReport, today: string, context: TableContext): ReportTable {
  return {
    ...headOf('Chart of Accounts', describeDay(today), context),
    labelTitle: 'Account',
    columns: [text('Type'), text('Description'), text('Status'), amount('Balance')],
    rows: [
      ...chartSections.flatMap(([title, types]) =>
        chartRows(
          title,
          accounts.filter((each) => types.includes(each.accountType)),
        ),
      ),
      ...chartRows(
        'Other',
        accounts.filter((each) => !chartTypes.includes(each.accountType)),
      ),
    ],
  };
}

/**
 * Arranges one section by itself. Only the accounts of that section are handed over, so a parent
 * of a type from another section isn't among them.
 */
function chartRows(title: string, accounts: ChartReport['accounts']): ReportRow[] {
  if (accounts.length === 0) return [];
  // The tree is used for order, depth and whether an account is a parent; everything else is read
  // back from this map by id. That is why `accountId` is handed over as `id`.
  const byId = new Map(accounts.map((each) => [each.accountId, each]));
  const tree = arrangeAccounts(
    accounts.map((each) => ({ ...each, id: each.accountId })),
    () => [],
  );
  return [
    { kind: 'section', label: title, depth: 0, values: [] },
    ...tree.map(({ id, depth, isParent }): ReportRow => {
      const { accountId, accountNumber, accountName, accountType, description, isActive, currentBalance } = byId.get(
        id as number,
      )!;
      // Only inactive accounts are marked; the status of the others stays empty.
      const values = [accountType, description, isActive ? null : 'Inactive', currentBalance];
      return { kind: 'account', label: accountName, number: accountNumber, depth, isParent, values, accountId };
    }),
  ];
}
