// Vendor credits as the server answers them.
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

/**
 * Money stands here as decimal text, not as a number, so whoever adds or compares amounts turns
 * them into cents first, as `creditUses` expects of `remainingCents`.
 */
export interface VendorCredit {
  id: number;
  vendor_id: number;
  vendor_name: string;
  credit_number: string | null;
  credit_date: string;
  /** With its tax. */
  amount: string;
  tax_code_id: number | null;
  tax_amount: string;
  account_id: number | null;
  reason: string | null;
  remaining_amount: string;
  status: 'open' | 'applied';
  created_by: number | null;
  created_by_name: string | null;
  created_at: string;
  updated_at: string;
}

/** One credit as its view reads it, with all that it was used for. */
export interface VendorCreditDetail extends VendorCredit {
  account_name: string | null;
  items: VendorCreditItem[];
  /**
   * The credit is not named again, since all of these belong to the one that holds them: `id` is
   * the application's and `bill_id` that of the bill it pays.
   */
  applications: { id: number; bill_id: number; bill_number: string | null; date: string; amount: string }[];
  refunds: VendorCreditRefund[];
}

export interface VendorCreditItem {
  id: number;
  product_id: number | null;
  product_name: string | null;
  sku: string | null;
  description: string | null;
  quantity: string;
  unit_cost: string;
  remove_from_inventory: boolean;
  sort_order: number;
}

export interface VendorCreditRefund {
  id: number;
  credit_id: number;
  refund_date: string;
  amount: string;
  payment_method: string | null;
  deposit_to_account_id: number | null;
  deposit_account_name: string | null;
  reference_number: string | null;
  memo: string | null;
  transaction_id: number | null;
}

/**
 * A warning about stock comes along with `success: true`, so a caller that looks at `success`
 * alone would miss it.
 */
export interface SavedVendorCredit {
  success: true;
  id: number;
  amount: string;
  inventory_warning: string | null;
  reopenedYears: ReopenedYear[];
}

/** What remains of a credit after it was used. */
export interface UsedVendorCredit {
  success: true;
  id: number;
  transaction_id: number;
  remaining_amount: string;
  /**
   * Plain text here, while `VendorCredit` allows only 'open' and 'applied': code that needs those
   * two has to narrow it.
   */
  status: string;
  reopenedYears: ReopenedYear[];
}
