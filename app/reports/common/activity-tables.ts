// What happened with one account, with taxes, payments, stock and estimates, as tables for every way in
// which they leave the system.
import { centsToNumber, formatMoney, toCents } from '../../frame/common/money.ts';
import type { WaitingPayment } from '../../receivables/common/deposits.ts';
import type { LedgerLine } from './ledgers.ts';
import { agingBuckets } from './open-documents.ts';
import type { CustomerAging } from './payments.ts';
import { describeDay, describePeriod, type ReportRow, type ReportTable, type TableContext } from './report-table.ts';
import { columnsOf, grand, headOf, line } from './table-parts.ts';

/** The head of an account's lines; its rows come part by part. */
export function accountDetailTable(
  { account, from, to }: { account: string; from: string; to: string },
  context: TableContext,
): ReportTable {
  // Rows start empty and are added by the caller from openingRow and accountDetailRow. Both fill
  // the seven columns listed here in this order, with their label below Date, so a change of
  // columns has to be made in all three places.
  return {
    ...headOf('Transaction Detail by Account', describePeriod(from, to), context, [account]),
    labelTitle: 'Date',
    columns: [
      ...columnsOf('text', 'Type', 'Number', 'Name', 'Memo'),
      ...columnsOf('amount', 'Decrease', 'Increase', 'Balance'),
    ],
    rows: [],
  };
}

/**
 * Six empty cells, from Type to Increase, push the amount into the seventh column, Balance.
 */
export const openingRow = (balance: number): ReportRow => ({
  kind: 'total',
  label: 'Opening Balance',
  depth: 0,
  values: [null, null, null, null, null, null, balance],
});

export function accountDetailRow(entry: LedgerLine, growsWithDebits: boolean): ReportRow {
  const { date, type, number, name, memo, debit, credit, balance, transactionId } = entry;
  // Debit and credit become decrease and increase according to the kind of account. A debit of 50
  // is an increase of 50 where debits make the account grow, and a decrease of 50 where they
  // don't.
  const [decrease, increase] = growsWithDebits ? [credit, debit] : [debit, credit];
  // A zero on either side becomes an empty cell, so a line shows just the side that moved. The
  // balance is passed on as it is, because a balance of zero is worth reading.
  return line(date, [type, number, name, memo, decrease || null, increase || null, balance], { transactionId });
}

export interface SalesTax {
  from_date: string;
  to_date: string;
  /**
   * One row for each tax component with the account it belongs to; the account's id goes along
   * with the table row.
   */
  rows: (TaxFigures & { account_id: number; account_name: string; component: string })[];
  /**
   * Comes ready with the data and isn't added up from the rows here.
   */
  total: TaxFigures;
  /** Before tax. */
  sales: { taxable: number; exempt: number };
}

interface TaxFigures {
  collected: number;
  taken_back: number;
  claimed: number;
  owed: number;
}

export function salesTaxTable(
  { from_date, to_date, rows, total, sales }: SalesTax,
  context: TableContext,
): ReportTable {
  // Fixes the order of the four amounts for the tax rows and the total alike. It has to match the
  // amount columns below: Collected, Credited, Paid on Purchases, Owed.
  const figures = ({ collected, taken_back, claimed, owed }: TaxFigures) => [collected, taken_back, claimed, owed];
  return {
    ...headOf('Sales Tax Report', describePeriod(from_date, to_date), context),
    figures: [
      { title: 'Taxable sales', text: formatMoney(toCents(sales.taxable)!) },
      { title: 'Exempt sales', text: formatMoney(toCents(sales.exempt)!) },
    ],
    labelTitle: 'Tax',
    columns: [
      ...columnsOf('text', 'Account'),
      ...columnsOf('amount', 'Collected', 'Credited', 'Paid on Purchases', 'Owed'),
    ],
    rows: [
      ...rows.map((tax) => line(tax.component, [tax.account_name, ...figures(tax)], { accountId: tax.account_id })),
      grand([null, ...figures(total)]),
    ],
  };
}

export function agingWithPaymentsTable(
  { asOfDate, customers, totals }: CustomerAging,
  context: TableContext,
): ReportTable {
  // Keys and values of one object come in the same order, so the amounts picked by these keys
  // stand below the titles taken from its values. A bucket added there gets its column, its cells
  // and its total without a change here.
  const ages = Object.keys(agingBuckets) as (keyof typeof agingBuckets)[];
  return {
    ...headOf('Receivables Aging with Payments', describeDay(asOfDate), context),
    labelTitle: 'Customer',
    columns: [
      ...columnsOf('amount', ...Object.values(agingBuckets), 'Total'),
      ...columnsOf('date', 'Last Payment'),
      ...columnsOf('amount', 'Its Amount', 'Paid in a Year'),
    ],
    rows: [
      ...customers.map(({ customerId, customerName, buckets, lastPaymentDate, lastPaymentAmount, paidLastYear }) => {
        // Same order as the columns: the buckets, their total, then the three about payments. The
        // last row leaves those three empty, since only the buckets and their total are summed up
        // in the totals.
        const values = [
          ...ages.map((age) => buckets[age]),
          buckets.total,
          lastPaymentDate,
          lastPaymentAmount,
          paidLastYear,
        ];
        // Amounts without a customer share the label "No customer" if no name is given, and have
        // no record to open.
        const opens = customerId === null ? {} : { record: { type: 'customer', id: customerId } };
        return line(customerName ?? 'No customer', values, opens);
      }),
      grand([...ages.map((age) => totals[age]), totals.total, null, null, null]),
    ],
  };
}

/** Payments, and sales that were paid at once. */
export interface UndepositedFunds {
  /**
   * Both lists have the same shape, so undepositedTable can merge them and tell them apart by an
   * added type.
   */
  payments: readonly WaitingPayment[];
  receipts: readonly WaitingPayment[];
}

export function undepositedTable(
  { payments, receipts }: UndepositedFunds,
  today: string,
  context: TableContext,
): ReportTable {
  // The type is added before merging because it later decides which kind of record a row opens.
  // Sorting goes by date across both lists and is stable, so on the same day payments stand before
  // sales receipts.
  const waiting = [
    ...payments.map((payment) => ({ ...payment, type: 'payment' })),
    ...receipts.map((receipt) => ({ ...receipt, type: 'sales receipt' })),
  ].toSorted((a, b) => a.payment_date.localeCompare(b.payment_date));
  // Adding whole cents avoids the rounding errors of fractions: 0.10 and 0.20 are summed as 10 and
  // 20 and give exactly 0.30. With nothing waiting the total is 0.
  const cents = waiting.reduce((sum, { payment_amount }) => sum + toCents(payment_amount)!, 0);
  return {
    ...headOf('Undeposited Funds', describeDay(today), context),
    labelTitle: 'Customer',
    columns: [
      ...columnsOf('date', 'Date'),
      ...columnsOf('text', 'Number', 'Method', 'Reference'),
      ...columnsOf('amount', 'Amount'),
    ],
    rows: [
      ...waiting.map((each) => {
        const {
          payment_date: date,
          payment_number: number,
          payment_method: method,
          reference_number: reference,
        } = each;
        // Number makes sure that the cell holds a number even if the amount arrives as text.
        return line(each.customer_name ?? '', [date, number, method, reference, Number(each.payment_amount)], {
          record: { type: each.type, id: each.id },
        });
      }),
      grand([null, null, null, null, centsToNumber(cents)]),
    ],
  };
}

export interface StockActivity {
  dateFrom: string;
  dateTo: string;
  activities: {
    adjustmentDate: string;
    adjustmentType: string;
    reason: string | null;
    /**
     * Shown in a count column, not as an amount of money.
     */
    quantityChange: number;
    productName: string;
    sku: string | null;
    locationName: string;
  }[];
}

export function stockActivityTable(
  { dateFrom, dateTo, activities }: StockActivity,
  context: TableContext,
): ReportTable {
  // Activities keep the order in which they are given. There is no total row: the changes belong
  // to different products, and their sum would say nothing.
  return {
    ...headOf('Inventory Activity', describePeriod(dateFrom, dateTo), context),
    labelTitle: 'Date',
    columns: [...columnsOf('text', 'Product', 'SKU', 'Location', 'Type', 'Reason'), ...columnsOf('count', 'Change')],
    rows: activities.map((each) => {
      const { adjustmentDate, productName, sku, locationName, adjustmentType, reason, quantityChange } = each;
      return line(adjustmentDate, [productName, sku, locationName, adjustmentType, reason, quantityChange]);
    }),
  };
}

export interface ProgressInvoicing {
  estimates: {
    id: number;
    estimate_number: string;
    estimate_date: string;
    customer_name: string | null;
    status: string;
    total_amount: number;
    total_invoiced: number;
    total_collected: number;
    remaining: number;
  }[];
  /**
   * Totals over the estimates, delivered with them; progressTable shows them without adding up
   * again.
   */
  summary: { total_estimated: number; total_invoiced: number; total_collected: number; total_remaining: number };
}

export function progressTable(
  { estimates, summary }: ProgressInvoicing,
  today: string,
  context: TableContext,
): ReportTable {
  // The four totals fill the amount columns of the last row, after two empty cells for Estimate
  // and Date.
  const { total_estimated, total_invoiced, total_collected, total_remaining } = summary;
  return {
    ...headOf('Progress Invoicing', describeDay(today), context),
    labelTitle: 'Customer',
    columns: [
      ...columnsOf('text', 'Estimate'),
      ...columnsOf('date', 'Date'),
      ...columnsOf('amount', 'Estimated', 'Invoiced', 'Collected', 'Remaining'),
    ],
    rows: [
      ...estimates.map((each) => {
        // What remains is taken from the data, not worked out from total and invoiced. An estimate
        // without a customer gets an empty label.
        const { estimate_number: number, estimate_date: date, total_amount: total, total_invoiced: invoiced } = each;
        return line(each.customer_name ?? '', [number, date, total, invoiced, each.total_collected, each.remaining]);
      }),
      grand([null, null, total_estimated, total_invoiced, total_collected, total_remaining]),
    ],
  };
}
