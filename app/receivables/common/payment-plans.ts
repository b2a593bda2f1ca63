// Payment plans and terms as the server answers them. Amounts are decimal texts.

export const planFrequencies = ['weekly', 'biweekly', 'monthly', 'quarterly'] as const;

/**
 * Customer, invoice and name may each be null, so a list needs a fallback text for them.
 */
export interface PaymentPlan {
  id: number;
  customer_id: number | null;
  customer_name: string | null;
  invoice_id: number | null;
  invoice_number: string | null;
  plan_name: string | null;
  total_amount: string;
  installment_amount: string | null;
  number_of_installments: number | null;
  frequency: string | null;
  start_date: string | null;
  next_due_date: string | null;
  status: 'active' | 'completed';
  late_fee_type: string | null;
  late_fee_amount: string | null;
  grace_period_days: number;
  memo: string | null;
  created_at: string;
}

/**
 * Belongs to the plan whose `id` is in `payment_plan_id`.
 */
export interface Installment {
  id: number;
  payment_plan_id: number;
  installment_number: number;
  due_date: string | null;
  /**
   * Both amounts are texts and need converting before they are compared: as strings, '100.00'
   * sorts before '40.00'.
   */
  amount_due: string;
  amount_paid: string;
  paid_date: string | null;
  payment_id: number | null;
  status: 'pending' | 'partial' | 'paid';
}

/**
 * For days and percentages null differs from zero, so test for null: a plain truth test would
 * treat 0 days as missing.
 */
export interface PaymentTerm {
  id: number;
  term_name: string | null;
  net_days: number | null;
  discount_percentage: string | null;
  discount_days: number | null;
  late_fee_enabled: boolean;
  late_fee_type: string | null;
  late_fee_amount: string | null;
  grace_period_days: number;
  is_default: boolean;
}
