// Invoices as the server answers them.

import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

/** What a form learns of the invoice that it saved. */
export interface SavedInvoice {
  id: number;
  invoice_number: string;
  status: string;
  total_amount: string;
  updated_at: string;
  reopenedYears: ReopenedYear[];
  /** What the user should know of goods that were sold without being in stock. */
  inventory_warning: string | null;
}

export interface BatchResult {
  created: { id: number; invoice_number: string; customer_id: number }[];
  failed: { customer_id: number; error: string }[];
  reopenedYears: ReopenedYear[];
}

/** A row of the list of invoices. Amounts are in the invoice's own currency. */
export interface ListedInvoice {
  id: number;
  invoice_number: string;
  customer_id: number | null;
  customer_name: string | null;
  customer_email: string | null;
  invoice_date: string;
  due_date: string | null;
  status: string;
  total_amount: string;
  amount_paid: string;
  balance_due: string;
  base_currency_total: string | null;
  currency: string | null;
  exchange_rate: string | null;
  updated_at: string;
}

/** Sums over all pages of a list, in US dollars. Void and cancelled invoices are owed by nobody. */
export interface InvoiceSummary {
  count: number;
  billed: number;
  outstanding: number;
  overdue: number;
  paid: number;
  open_invoices: number;
}

export interface InvoiceLine {
  id: number;
  line_type: string;
  description: string | null;
  quantity: string;
  unit_price: string;
  tax_rate: string | null;
  tax_code_id: number | null;
  amount: string;
  product_id: number | null;
  product_name: string | null;
  account_id: number | null;
  account_name: string | null;
  account_number: string | null;
  from_group_id: number | null;
  time_entry_id: number | null;
  sort_order: number;
}
