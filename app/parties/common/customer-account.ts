// What customers owe and how that came about, as the server answers it. All amounts are in US dollars.

/** Over all customers of a list. */
export interface CustomerTotals {
  count: number;
  outstanding: number;
  overdue: number;
}

/** The figures of one customer, and the invoices that are due next. */
export interface CustomerBalance {
  outstanding: number;
  overdue: number;
  paid: number;
  open_invoices: number;
  due: DueInvoice[];
}

export interface DueInvoice {
  id: number;
  invoice_number: string;
  due_date: string | null;
  balance: number;
}

export const historyTabs = ['all', 'invoices', 'payments', 'transactions'] as const;
export type HistoryTab = (typeof historyTabs)[number];

export const historySorts = {
  date_desc: 'Newest first',
  date_asc: 'Oldest first',
  amount_desc: 'Largest amount first',
  amount_asc: 'Smallest amount first',
  balance_desc: 'Largest open balance first',
  balance_asc: 'Smallest open balance first',
} as const;
export type HistorySort = keyof typeof historySorts;

export interface HistoryEntry {
  type: 'invoice' | 'payment' | 'credit' | 'refund' | 'other';
  /** Of the invoice, payment, credit, refund or journal entry. */
  record_id: number;
  date: string;
  reference: string;
  memo: string | null;
  status: string;
  /** What the journal calls an entry of type 'other'. */
  transactionType: string | null;
  /** Above zero when the customer owes more by it. */
  amount: string;
  /** What is still open of the entry itself; below zero what the customer has not used yet. */
  balance: string;
  /** An entry on none of the receivable accounts is listed, and leaves what the customer owes as it was. */
  affectsBalance: boolean;
  /** What the customer owes after it, whatever the list leaves out. */
  runningBalance: string;
}
