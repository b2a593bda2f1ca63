// Bank deposits as the server answers them. Amounts are decimal texts in US dollars.

/** A payment that waits in Undeposited Funds, or a sales receipt under the same names. */
export interface WaitingPayment {
  id: number;
  payment_number: string;
  payment_date: string;
  /** What the deposit will bring: a gateway has kept its fee already. */
  payment_amount: string;
  payment_method: string | null;
  reference_number: string | null;
  customer_name: string | null;
}

export interface BankDeposit {
  id: number;
  deposit_number: string;
  deposit_date: string;
  bank_account_id: number;
  memo: string | null;
  total_amount: string;
  transaction_id: number | null;
  created_at: string;
  /** To be sent back with an edit. */
  updated_at: string;
}

export interface ListedDeposit extends BankDeposit {
  bank_account_name: string;
  /** Payments and sales receipts. */
  payment_count: number;
}

export interface DepositItem extends Omit<WaitingPayment, 'id'> {
  id: number;
  payment_id: number;
}

export interface DepositDetails extends BankDeposit {
  bank_account_name: string;
  items: DepositItem[];
  /** Sales that were paid at once. */
  receipts: WaitingPayment[];
}
