// Cash that moved from one company to another.
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

export interface IntercompanyTransfer {
  id: number;
  /** A company that was deleted since is null, with its entry. */
  source_company_id: number | null;
  source_company_name: string | null;
  source_transaction_id: number | null;
  dest_company_id: number | null;
  dest_company_name: string | null;
  dest_transaction_id: number | null;
  transfer_date: string;
  amount: string;
  description: string | null;
  reference: string | null;
  voided_at: string | null;
}

export interface SavedTransfer {
  id: number;
  source_transaction_id: number;
  dest_transaction_id: number;
  reopenedYears: ReopenedYear[];
}
