// What customers owe, what is owed to vendors, and how that came about, as the server answers it. All amounts are in US
// dollars.

/** Over all customers or vendors of a list. */
export interface PartyTotals {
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

/** The figures of one vendor, and the bills that are due next. */
export interface VendorBalance {
  /** What the ledger says: open bills less what was paid and pays no bill yet. */
  outstanding: number;
  overdue: number;
  /** What remains of the vendor's credits. It lowers what is owed once it is used. */
  credits: number;
  open_bills: number;
  due: DueBill[];
}

export interface DueBill {
  id: number;
  bill_number: string | null;
  due_date: string | null;
  balance: number;
}

export const historySorts = {
  date_desc: 'Newest first',
  date_asc: 'Oldest first',
  amount_desc: 'Largest amount first',
  amount_asc: 'Smallest amount first',
  balance_desc: 'Largest open balance first',
  balance_asc: 'Smallest open balance first',
} as const;
export type HistorySort = keyof typeof historySorts;

export type CustomerEntryType = 'invoice' | 'payment' | 'credit' | 'refund';

/** An 'unposted payment' has no journal entry; imports bring such. A 'credit use' is a vendor's credit that pays a bill. */
export type VendorEntryType =
  'bill' | 'bill payment' | 'unposted payment' | 'vendor credit' | 'credit use' | 'vendor refund';

export interface HistoryEntry {
  type: CustomerEntryType | VendorEntryType | 'other';
  /** Of the document, payment, credit, refund or journal entry. A payment to a vendor is its journal entry. */
  record_id: number;
  date: string;
  reference: string;
  memo: string | null;
  status: string;
  /** What the journal calls an entry of type 'other'. */
  transactionType: string | null;
  /** Above zero when more is owed by it. */
  amount: string;
  /** What is still open of the entry itself; below zero what has not been used yet. */
  balance: string;
  /** An entry that changes nothing of what is owed is listed, and leaves the running balance as it was. */
  affectsBalance: boolean;
  /** What is owed after it, whatever the list leaves out. */
  runningBalance: string;
}
