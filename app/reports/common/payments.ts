// The answers of the reports about money that came in. Amounts are in US dollars.
import type { AgingBucket } from './open-documents.ts';

export interface ReceivedPayment {
  type: 'payment' | 'older payment' | 'sales receipt';
  id: number;
  number: string | null;
  date: string;
  customerId: number | null;
  customerName: string | null;
  method: string;
  reference: string | null;
  amount: number;
}

export interface PaymentSummary {
  dateFrom: string;
  dateTo: string;
  /** Oldest first. */
  payments: ReceivedPayment[];
  /** The largest sum first. */
  byMethod: { method: string; count: number; total: number }[];
  totals: { count: number; total: number };
}

export interface CustomerAging {
  asOfDate: string;
  /** Whoever owes most comes first. */
  customers: {
    customerId: number | null;
    customerName: string | null;
    invoiceCount: number;
    buckets: Record<AgingBucket | 'total', number>;
    lastPaymentDate: string | null;
    lastPaymentAmount: number | null;
    /** In the last 365 days. */
    paidLastYear: number;
  }[];
  totals: Record<AgingBucket | 'total', number>;
}
