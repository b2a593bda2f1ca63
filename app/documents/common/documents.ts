// What the server answers of documents of every kind. Their number and date come under the kind's own names. Amounts are
// decimal texts in the document's currency.
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

/** What a form learns of the document that it saved. */
export interface SavedDocument {
  id: number;
  status: string;
  total_amount: string;
  updated_at: string;
  reopenedYears: ReopenedYear[];
  /** What the user should know of goods that were sold without being in stock. */
  inventory_warning: string | null;
}

/** A row of a list. */
export interface ListedDocument {
  id: number;
  status: string;
  total_amount: string;
  /** In US dollars. */
  base_currency_total: string | null;
  currency: string | null;
  exchange_rate: string | null;
  updated_at: string;
}

/** One document as its form and its view read it. */
export interface StoredDocument extends ListedDocument {
  subtotal: string;
  tax_rate: string | null;
  tax_amount: string;
  discount_amount: string;
  notes: string | null;
  transaction_id: number | null;
  items: StoredLine[];
}

export interface StoredLine {
  id: number;
  line_type: string;
  description: string | null;
  quantity: string;
  unit_price: string;
  /** Empty takes the document's. */
  tax_rate: string | null;
  amount: string;
  product_id: number | null;
  product_name: string | null;
  account_id: number | null;
  account_name: string | null;
  account_number: string | null;
  sort_order: number;
}

/** Class, location and further dimensions, where a kind has tags. */
export interface StoredTags {
  class_id: number | null;
  location_id: number | null;
  tracking_assignments: { dimension_id: number; value_id: number; value_name?: string }[];
}

/** Whose document it is; lists have the first three. */
export interface NamedCustomer {
  customer_id: number | null;
  customer_name: string | null;
  customer_email: string | null;
}

export interface StoredCustomer extends NamedCustomer {
  customer_company: string | null;
  customer_phone: string | null;
  customer_address: string | null;
  customer_city: string | null;
  customer_state: string | null;
  customer_zip: string | null;
  customer_country: string | null;
}

export interface NamedVendor {
  vendor_id: number | null;
  vendor_name: string | null;
  vendor_email: string | null;
}

export interface StoredVendor extends NamedVendor {
  vendor_company: string | null;
  vendor_address: string | null;
  vendor_phone: string | null;
}
