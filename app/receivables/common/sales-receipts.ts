// Sales receipts as the server answers them. Amounts are decimal texts.

export interface SalesReceipt {
  id: number;
  receipt_number: string;
  receipt_date: string;
  customer_id: number | null;
  customer_name: string | null;
  payment_method: string;
  deposit_account_id: number;
  tax_rate: string | null;
  tax_code_id: number | null;
  subtotal: string;
  tax_amount: string;
  discount_amount: string;
  total_amount: string;
  notes: string | null;
  transaction_id: number | null;
}

export interface ListedReceipt extends SalesReceipt {
  linked_customer_name: string | null;
  deposit_account_name: string;
  line_count: number;
}

/** At most 500 receipts; the sums are over all that match. */
export interface ReceiptList {
  receipts: ListedReceipt[];
  summary: { count: number; collected: number; tax: number };
}

export interface ReceiptDetails extends SalesReceipt {
  linked_customer_name: string | null;
  deposit_account_name: string;
  items: {
    id: number;
    line_type: string;
    description: string | null;
    quantity: string;
    unit_price: string;
    tax_rate: string | null;
    amount: string;
    product_id: number | null;
    account_id: number | null;
  }[];
}
