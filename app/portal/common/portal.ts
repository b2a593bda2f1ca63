// What the customer portal shows, as the server answers it.

export interface PortalInvoice {
  id: number;
  invoice_number: string;
  invoice_date: string;
  due_date: string | null;
  status: string;
  currency: string;
  /**
   * Amounts are strings here and in the types below. Convert them before calculating, since +
   * would join two of them as text.
   */
  subtotal: string;
  tax_amount: string;
  total_amount: string;
  amount_paid: string;
  payment_terms: string | null;
  notes: string | null;
}

export interface PortalPayment {
  id: number;
  amount: string;
  payment_date: string;
  payment_method: string | null;
  reference_number: string | null;
  /**
   * The type admits nothing but null, so a payment can't carry a note to the customer.
   */
  notes: null;
  /** In the list of all payments. */
  invoice_number?: string;
  invoice_date?: string;
  invoice_total?: string;
  currency?: string;
}

export interface PortalSubscription {
  id: number;
  status: string;
  current_period_start: string;
  current_period_end: string;
  amount: string | null;
  cancel_at_period_end: boolean;
  canceled_at: string | null;
  created_at: string;
  plan_name: string;
  plan_description: string | null;
  billing_interval: string;
  /**
   * These are the subscription's own bills, with a period and no invoice number, not PortalInvoice
   * entries.
   */
  recentInvoices: SubscriptionBill[];
}

export interface SubscriptionBill {
  id: number;
  period_start: string;
  period_end: string;
  amount: string;
  status: string;
  created_at: string;
  payment_succeeded_at: string | null;
  /**
   * May be absent as well as null, so a check against null alone would take a missing value for a
   * failure.
   */
  payment_failed_at?: string | null;
}
