// Invoices as the server answers them.

import { sumPercentages, toCents } from '../../frame/common/money.ts';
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

/** One invoice as its view and its form read it. */
export interface InvoiceDetail extends ListedInvoice {
  subtotal: string;
  tax_rate: string | null;
  tax_code_id: number | null;
  tax_amount: string;
  discount_amount: string;
  payment_terms: string | null;
  notes: string | null;
  internal_notes: string | null;
  sales_rep_id: number | null;
  ar_account_id: number | null;
  template_id: number | null;
  custom_fields: Record<string, unknown> | null;
  restrict_payment_methods: string | null;
  pass_processing_fee_to_customer: boolean | null;
  deposit_type: DepositType | null;
  deposit_value: string | null;
  class_id: number | null;
  location_id: number | null;
  tracking_assignments: { dimension_id: number; value_id: number; value_name?: string }[];
  customer_company: string | null;
  customer_phone: string | null;
  customer_address: string | null;
  customer_city: string | null;
  customer_state: string | null;
  customer_zip: string | null;
  customer_country: string | null;
  transaction_id: number | null;
  /** Set once the customer was sent a link to pay at. */
  stripe_payment_link_id: string | null;
  items: InvoiceLine[];
}

/** What is asked for before the work begins: a part of the total, or an amount. */
export type DepositType = 'percent' | 'fixed';

export function depositCents(totalCents: number, type: DepositType, value: string | number | null): number {
  if (type === 'fixed') return toCents(value) ?? 0;
  return sumPercentages([{ cents: totalCents, percent: Number.isFinite(Number(value)) ? (value ?? 0) : 0 }]);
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
