// Sales receipts as the server answers them.
import type { NamedCustomer, StoredDocument, StoredLine } from '../../documents/common/documents.ts';

/** Who walked in may stay unnamed, or be a name on the receipt alone. */
export interface SalesReceipt extends Omit<StoredDocument, 'items'>, NamedCustomer {
  receipt_number: string;
  receipt_date: string;
  payment_method: string;
  deposit_account_id: number;
  tax_code_id: number | null;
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
  items: StoredLine[];
}
