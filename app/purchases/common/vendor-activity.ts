// What was spent with a vendor without a bill, as the server answers it.
export interface VendorEntry {
  transaction_id: number;
  transaction_date: string;
  description: string | null;
  reference_number: string | null;
  /** Of the line that says most of the entry. */
  memo: string | null;
  debit_amount: string;
  credit_amount: string;
  account_name: string;
}

export interface DirectExpenses {
  total: number;
  transactionCount: number;
}
