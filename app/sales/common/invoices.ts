// Invoices as the server answers them.

import type {
  ListedDocument,
  NamedCustomer,
  SavedDocument,
  StoredCustomer,
  StoredDocument,
  StoredLine,
  StoredTags,
} from '../../documents/common/documents.ts';
import { sumPercentages, toCents } from '../../frame/common/money.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

export interface SavedInvoice extends SavedDocument {
  invoice_number: string;
}

export interface BatchResult {
  created: { id: number; invoice_number: string; customer_id: number }[];
  failed: { customer_id: number; error: string }[];
  reopenedYears: ReopenedYear[];
}

export interface ListedInvoice extends ListedDocument, NamedCustomer {
  invoice_number: string;
  invoice_date: string;
  due_date: string | null;
  amount_paid: string;
  balance_due: string;
}

/** One invoice as its view and its form read it. */
export interface InvoiceDetail extends ListedInvoice, StoredDocument, StoredCustomer, StoredTags {
  tax_code_id: number | null;
  payment_terms: string | null;
  internal_notes: string | null;
  sales_rep_id: number | null;
  ar_account_id: number | null;
  template_id: number | null;
  custom_fields: Record<string, unknown> | null;
  restrict_payment_methods: string | null;
  pass_processing_fee_to_customer: boolean | null;
  deposit_type: DepositType | null;
  deposit_value: string | null;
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

export interface InvoiceLine extends StoredLine {
  tax_code_id: number | null;
  from_group_id: number | null;
  time_entry_id: number | null;
  cost_bill_id: number | null;
}
