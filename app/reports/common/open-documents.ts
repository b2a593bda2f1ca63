// The answers of open invoices and bills, and of their aging. Amounts are in US dollars, as the books are kept.
import { type PackedRows, packRows, unpackRows } from '../../frame/common/packed-rows.ts';

export interface OpenInvoice {
  invoiceId: number;
  invoiceNumber: string;
  invoiceDate: string;
  dueDate: string | null;
  totalAmount: number;
  amountPaid: number;
  balanceDue: number;
  /** Below 0 when it isn't due yet. */
  daysOverdue: number;
  customerId: number | null;
  customerName: string | null;
  customerEmail: string | null;
  customerPhone: string | null;
}

export interface OpenBill {
  /** Null for a payment that pays no bill yet. */
  billId: number | null;
  billNumber: string | null;
  billDate: string;
  dueDate: string | null;
  totalAmount: number;
  amountPaid: number;
  balanceDue: number;
  daysOverdue: number;
  vendorId: number | null;
  vendorName: string | null;
  vendorEmail: string | null;
  vendorPhone: string | null;
}

export const agingBuckets = {
  current: 'Current',
  days1_30: '1–30 days',
  days31_60: '31–60 days',
  days61_90: '61–90 days',
  days90Plus: 'Over 90 days',
} as const;

export type AgingBucket = keyof typeof agingBuckets;

export interface Aging<Document> {
  asOfDate: string;
  agingBuckets: Record<AgingBucket, Document[]>;
  totals: Record<AgingBucket | 'total', number>;
}

/** An aging as pages ask for it: it may hold tens of thousands of documents. */
export type PackedAging = Omit<Aging<never>, 'agingBuckets'> & { agingBuckets: Record<AgingBucket, PackedRows> };

export const packAging = (aging: Aging<object>): PackedAging => ({
  ...aging,
  agingBuckets: eachBucket(aging.agingBuckets, (documents) =>
    // Only some of them have an entry to open.
    packRows(documents, Object.keys({ transactionId: null, ...documents[0] })),
  ),
});

export const unpackAging = <Document extends object>(aging: PackedAging): Aging<Document> => ({
  ...aging,
  agingBuckets: eachBucket(aging.agingBuckets, (packed) => unpackRows<Document>(packed)!),
});

const eachBucket = <From, To>(buckets: Record<AgingBucket, From>, change: (bucket: From) => To) =>
  Object.fromEntries(Object.entries<From>(buckets).map(([key, bucket]) => [key, change(bucket)])) as Record<
    AgingBucket,
    To
  >;

export interface AgedInvoice {
  /** Null for money that pays no invoice yet, whose amount is below 0, and for plain entries on receivables. */
  invoiceId: number | null;
  /** Of such a payment, credit or entry. */
  transactionId?: number | null;
  customerId: number | null;
  customerName: string | null;
  invoiceNumber: string;
  invoiceDate: string;
  dueDate: string | null;
  daysOverdue: number;
  amountDue: number;
}

export interface AgedBill {
  /** Null for a payment that pays no bill yet, whose amount is below 0, and for plain entries on payables. */
  billId: number | null;
  /** Of such a payment or entry. */
  transactionId: number | null;
  vendorId: number | null;
  vendorName: string | null;
  billNumber: string | null;
  billDate: string;
  dueDate: string | null;
  daysOverdue: number;
  amountDue: number;
}

export function bucketOf(daysOverdue: number): AgingBucket {
  if (daysOverdue <= 0) return 'current';
  if (daysOverdue <= 30) return 'days1_30';
  if (daysOverdue <= 60) return 'days31_60';
  return daysOverdue <= 90 ? 'days61_90' : 'days90Plus';
}
