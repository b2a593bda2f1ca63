// Payments of customers as the server answers them. Amounts are decimal texts.

export interface CustomerPayment {
  id: number;
  customer_id: number | null;
  customer_name: string | null;
  payment_number: string;
  payment_date: string;
  payment_amount: string;
  currency: string;
  /** What nobody has used yet, in US dollars. */
  unapplied_amount: string;
  payment_method: string | null;
  reference_number: string | null;
  deposit_to_account_id: number | null;
  deposit_account_name: string | null;
  /** Set once the payment was taken to the bank: then only its memo and what it pays can change. */
  bank_deposit_id: number | null;
  memo: string | null;
  status: 'unapplied' | 'partial' | 'applied';
  /** Set for money that a gateway took: it is refunded, never deleted. */
  gateway_provider: 'stripe' | 'paypal' | null;
  gateway_transaction_id: string | null;
  gateway_status: 'partially_refunded' | 'refunded' | null;
  transaction_id: number | null;
  voided_at: string | null;
  created_at: string;
  /** To be sent back with an edit. */
  updated_at: string;
}

export interface PaymentApplication {
  id: number;
  invoice_id: number;
  invoice_number: string;
  invoice_date: string;
  due_date: string | null;
  currency: string | null;
  exchange_rate: string | null;
  total_amount: string;
  amount_paid: string;
  balance_due: string;
  /** In the invoice's currency. */
  amount_applied: string;
  /** A reversed one no longer counts. */
  is_reversed: boolean;
  applied_at: string;
}

export interface PaymentDetails extends CustomerPayment {
  applications: PaymentApplication[];
}

/** An invoice that a payment or credit could pay, with all of its columns. */
export interface UnpaidInvoice {
  id: number;
  invoice_number: string;
  invoice_date: string;
  due_date: string | null;
  currency: string | null;
  exchange_rate: string | null;
  total_amount: string;
  amount_paid: string;
  balance_due: string;
  /** What the invoice is for. */
  display_description: string | null;
  [column: string]: unknown;
}

/** What was paid on one invoice. */
export interface InvoicePayment {
  id: number;
  /** Empty for payments of the older model. */
  payment_id: number | null;
  payment_number: string | null;
  amount: string;
  payment_date: string;
  payment_method: string | null;
  reference_number: string | null;
  notes: string | null;
  transaction_id: number | null;
  /** What a refund is issued against; empty when no gateway took the money. */
  gateway_payment_id: string | null;
  gateway_provider: 'stripe' | 'paypal' | null;
}

export interface CustomerBankAccount {
  id: number;
  bank_name: string | null;
  account_holder_name: string | null;
  last_4: string;
  routing_number_last_4: string | null;
  account_type: string | null;
  is_verified: boolean;
  is_default: boolean;
  created_at: string;
}

/** Sums over all pages of a list of payments, in US dollars. */
export interface PaymentSummary {
  count: number;
  received: number;
  unapplied: number;
}
