// Purchase orders as the server answers them.
import type {
  NamedVendor,
  SavedDocument,
  StoredDocument,
  StoredLine,
  StoredVendor,
} from '../../documents/common/documents.ts';
import type { EncumbranceStatus } from './encumbrances.ts';

export type OrderStatus = 'draft' | 'sent' | 'partial' | 'received' | 'converted' | 'cancelled';

export interface SavedOrder extends SavedDocument {
  po_number: string;
}

export interface ListedOrder extends Omit<StoredDocument, 'items'>, NamedVendor {
  po_number: string;
  po_date: string;
  expected_date: string | null;
  status: OrderStatus;
  shipping_amount: string;
  ship_to_address: string | null;
  /** What the order was turned into. */
  bill_id: number | null;
  encumbrance_status: EncumbranceStatus;
  encumbrance_transaction_id: number | null;
}

/** Over all that match, in US dollars. */
export interface OrderSummary {
  count: number;
  value: number;
  /** What isn't all there yet. */
  pending: number;
  converted: number;
}

export interface OrderDetail extends ListedOrder, StoredVendor {
  items: OrderLine[];
}

export interface OrderLine extends StoredLine {
  quantity_received: string;
  encumbered_amount: string;
}
