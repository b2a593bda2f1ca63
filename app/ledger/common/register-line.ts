/** A line in the register of an account, as the server answers it and the page shows it. */
export interface RegisterLine {
  id: number;
  /** The same once more, under the name that says it is a journal line's. */
  entry_id: number;
  transaction_id: number;
  transaction_date: string;
  reference: string | null;
  transaction_type: string | null;
  entity_name: string | null;
  /** The text of the whole entry; `memo` is the line's own. */
  description: string | null;
  memo: string | null;
  debit_amount: string;
  credit_amount: string;
  /** 0, 1 pending, 2 reconciled. */
  is_reconciled: number;
  is_voided: boolean;
  /** The register's account or, in the register of a parent, one below it. */
  account_id: number;
  /** The account of the only other line; "Multiple" and no id when there are several. */
  offset_account_name: string;
  offset_account_id: number | null;
  /** That of the register after this line. */
  balance: number;
}
