// Credits of customers as the server answers them. Amounts are decimal texts in US dollars.

/** Why a customer gets money back, as the dialog offers it. */
export const creditReasons = {
  returned_item: 'Returned item',
  damaged_item: 'Damaged item',
  billing_error: 'Billing error',
  price_adjustment: 'Price adjustment',
  goodwill: 'Goodwill',
  other: 'Other',
} as const;

export interface CustomerCredit {
  id: number;
  customer_id: number;
  credit_number: string;
  credit_date: string;
  /** Before tax. */
  subtotal: string;
  tax_amount: string;
  /** With tax. */
  credit_amount: string;
  remaining_balance: string;
  /** The same, under the name that the list of open credits reads. */
  available_amount: string;
  status: 'open' | 'applied' | 'voided' | null;
  reason: string | null;
  reason_code: string | null;
  notes: string | null;
  tax_code_id: number | null;
  transaction_id: number | null;
  created_at: string;
}

export interface CreditItem {
  id: number;
  credit_id: number;
  product_id: number | null;
  product_name: string | null;
  sku: string | null;
  description: string | null;
  quantity: string;
  unit_price: string;
  amount: string;
}

export interface CreditDetails extends CustomerCredit {
  customer_name: string;
  /** The invoices that have used it, without those that gave it back. */
  applications: {
    invoice_id: number;
    invoice_number: string;
    currency: string | null;
    amount_applied: string;
    applied_at: string;
  }[];
}
