// What a customer owes, told to the customer. All amounts are in US dollars, as the books are kept.

export interface OwingCustomer {
  id: number;
  name: string;
  email: string | null;
  customer_company: string | null;
  outstanding_balance: number;
  open_invoices: number;
  /** Paid or credited, but not applied to an invoice yet. Their statement takes it off. */
  unused_money: number;
}

export interface OwingCustomers {
  customers: OwingCustomer[];
  date_range: { start_date: string; end_date: string };
  total_outstanding: number;
}

/** 'activity': all that changed the balance in the period. 'open': what is to be paid, and money not used yet. */
export type StatementType = 'activity' | 'open';

export interface StatementParty {
  name: string;
  company_name: string | null;
  address: string | null;
  city: string | null;
  state: string | null;
  zip: string | null;
  country: string | null;
  email: string | null;
  phone: string | null;
}

export interface StatementEntry {
  date: string;
  /** 'Invoice', 'Customer Payment', 'Credit Memo' and the other types of entries. */
  type: string | null;
  reference: string | null;
  description: string | null;
  /** Above 0 where the customer owes more by it. */
  amount: number;
  balance: number;
}

export interface OpenItem {
  type: 'invoice' | 'payment' | 'credit';
  date: string;
  due_date: string | null;
  reference: string;
  /** Below 0 for money that the customer has not used. */
  amount: number;
  days_overdue: number;
}

export interface CustomerStatement {
  statement_type: StatementType;
  company: StatementParty;
  customer: StatementParty;
  start_date: string;
  end_date: string;
  /** Of an 'activity' statement. */
  opening_balance: number;
  entries: StatementEntry[];
  /** Of an 'open' one. */
  items: OpenItem[];
  /** What the customer owes in the end. */
  balance: number;
}
