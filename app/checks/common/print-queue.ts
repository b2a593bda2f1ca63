// What the lists of check writing hold, as the server answers it.
import type { StubLine } from './printed-check.ts';

/** A check that waits for its number, with all that is printed on it. */
export interface QueuedCheck {
  id: number;
  bank_account_id: number | null;
  bank_account_name: string | null;
  transaction_date: string;
  payee_name: string | null;
  /** What the check is written for. */
  total_debit: string;
  payee_address: string | null;
  memo: string | null;
  lines: StubLine[];
  /** The lines are those of a paystub. */
  is_paycheck?: true;
}

/** A name that was typed as a payee and belongs to nobody on file. */
export interface OtherPayee {
  name: string;
  transaction_count: number;
  total_amount: string;
  first_date: string;
  last_date: string;
}
