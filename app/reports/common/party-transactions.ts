// Every entry of one customer or vendor. Of a customer the reader chooses the columns.
import { formatMoney, toCents } from '../../frame/common/money.ts';
import {
  describePeriod,
  type ReportColumn,
  type ReportRow,
  type ReportTable,
  type TableContext,
} from './report-table.ts';

/**
 * Needs a customer or a vendor. A customer wins where both are there, and without either the table
 * can't be built, because the vendor is then read unchecked.
 */
export interface PartyTransactions {
  customer?: Party & { customer_name: string };
  vendor?: Party & { vendor_name: string };
  dateFrom: string;
  dateTo: string;
  transactions: PartyTransaction[];
  /**
   * The table prints these figures as they come and doesn't add up the transactions, so both must
   * cover the same entries.
   */
  summary: { transactionCount: number; totalAmount: number };
}

interface Party {
  company_name: string | null;
  /** What is owed by now. */
  balance: number;
}

interface PartyTransaction {
  id: number;
  transaction_date: string;
  description: string | null;
  reference: string | null;
  transaction_type: string | null;
  total_amount: number;
  accounts_involved: string | null;
  notes?: string | null;
}

export type PartyColumn = 'date' | 'description' | 'reference' | 'type' | 'amount' | 'accounts' | 'notes';

/**
 * The order here is the order on paper. The reader's choice only filters this list, so choosing
 * notes before date still puts the date first.
 */
export const CUSTOMER_REPORT_COLUMNS: readonly (ReportColumn & { key: PartyColumn })[] = [
  { key: 'date', title: 'Date', type: 'date' },
  { key: 'description', title: 'Description', type: 'text' },
  { key: 'reference', title: 'Reference', type: 'text' },
  { key: 'type', title: 'Type', type: 'text' },
  { key: 'amount', title: 'Amount', type: 'amount' },
  { key: 'accounts', title: 'Accounts', type: 'text' },
  { key: 'notes', title: 'Notes', type: 'text' },
];

/**
 * The fallbacks replace empty texts as well as null. The amount stays a number, so that whoever
 * draws the table can format it by the type of its column.
 */
const cells: Record<PartyColumn, (entry: PartyTransaction) => string | number> = {
  date: (entry) => entry.transaction_date,
  description: (entry) => entry.description || 'No description',
  reference: (entry) => entry.reference || '-',
  type: (entry) => entry.transaction_type || '-',
  amount: (entry) => entry.total_amount,
  accounts: (entry) => entry.accounts_involved || 'Multiple accounts',
  notes: (entry) => entry.notes || '-',
};

export function partyTransactionsTable(
  report: PartyTransactions,
  { company, filters = [], customerColumns }: TableContext & { customerColumns?: readonly PartyColumn[] },
): ReportTable {
  const { customer, vendor, dateFrom, dateTo, transactions, summary } = report;
  // Without a choice a customer's table has all columns, and a vendor's has all but the notes. At
  // least one column must remain, since the first is used below without a check.
  const isShown = ({ key }: { key: PartyColumn }) =>
    customer ? (customerColumns?.includes(key) ?? true) : key !== 'notes';
  // Whatever comes first names the rows.
  const [first, ...columns] = CUSTOMER_REPORT_COLUMNS.filter(isShown);
  // Labels are texts, so an amount that comes first is formatted here and not by its column.
  const labelOf = (value: string | number) => (typeof value === 'number' ? formatMoney(toCents(value)!, '') : value);
  // Invoices and payments alike, so it isn't what is owed.
  const totalLabel = 'Total of all entries';
  // Where the amount names the rows, no column is left for the sum, so it moves into the label.
  // With amount and notes chosen, columns holds just notes and values is [null].
  const total: ReportRow = {
    ...{ kind: 'grand', depth: 0 },
    label: first!.key === 'amount' ? `${totalLabel} ${formatMoney(toCents(summary.totalAmount)!)}` : totalLabel,
    values: columns.map(({ key }) => (key === 'amount' ? summary.totalAmount : null)),
  };
  // No total is drawn without amounts, or without entries. In the latter case rows stays empty and
  // the emptyText stands alone.
  const hasAmounts = [first!, ...columns].some(({ key }) => key === 'amount');
  const name = customer?.customer_name ?? vendor!.vendor_name;
  const { company_name, balance } = customer ?? vendor!;
  return {
    title: customer ? 'Customer Transactions' : 'Vendor Transactions',
    ...{ company, period: describePeriod(dateFrom, dateTo), basis: null },
    filters: [name, ...(company_name && company_name !== name ? [company_name] : []), ...filters],
    paperTitle: `${customer ? 'Customer' : 'Vendor'} Report - ${name}`,
    figures: [
      { title: 'Total Transactions', text: String(summary.transactionCount) },
      { title: 'Total Amount', text: formatMoney(toCents(summary.totalAmount)!) },
      { title: 'Current Balance', text: formatMoney(toCents(balance)!) },
    ],
    emptyText: `No transactions found for this ${customer ? 'customer' : 'vendor'} in the selected date range.`,
    labelTitle: first!.title,
    columns,
    rows: [
      ...transactions.map((entry): ReportRow => {
        // One value for each remaining column, in the same order; the first column's value becomes
        // the label instead.
        const values = columns.map(({ key }) => cells[key](entry));
        return { kind: 'line', label: labelOf(cells[first!.key](entry)), depth: 0, values, transactionId: entry.id };
      }),
      ...(hasAmounts && transactions.length > 0 ? [total] : []),
    ],
  };
}
