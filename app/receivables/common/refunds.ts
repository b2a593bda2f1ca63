/** Money paid back from an account of the company's own, outside any gateway. */
export interface CustomerRefund {
  id: number;
  customer_id: number;
  customer_name: string;
  refund_number: string;
  refund_date: string;
  refund_amount: string;
  refund_method: string | null;
  refund_from_account_id: number;
  refund_account_name: string;
  /** What it has used up: this credit, or what was left of this payment. */
  credit_id: number | null;
  payment_id: number | null;
  refund_reason: string | null;
  check_number: string | null;
  memo: string | null;
  transaction_id: number | null;
  created_at: string;
}
