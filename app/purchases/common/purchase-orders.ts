// Purchase orders as the server answers them.
export type OrderStatus = 'draft' | 'sent' | 'partial' | 'received' | 'converted' | 'cancelled';

export interface SavedOrder {
  id: number;
  po_number: string;
  status: OrderStatus;
  total_amount: string;
  updated_at: string;
}

export interface ListedOrder {
  id: number;
  po_number: string;
  vendor_id: number | null;
  vendor_name: string | null;
  vendor_email: string | null;
  po_date: string;
  expected_date: string | null;
  status: OrderStatus;
  subtotal: string;
  tax_rate: string | null;
  tax_amount: string;
  shipping_amount: string;
  discount_amount: string;
  total_amount: string;
  base_currency_total: string | null;
  currency_code: string;
  exchange_rate: string | null;
  notes: string | null;
  ship_to_address: string | null;
  /** What the order was turned into. */
  bill_id: number | null;
  encumbrance_status: string;
  encumbrance_transaction_id: number | null;
  created_at: string;
  updated_at: string;
}

/** Over all that match, in US dollars. */
export interface OrderSummary {
  count: number;
  value: number;
  /** What isn't all there yet. */
  pending: number;
  converted: number;
}

export interface OrderDetail extends ListedOrder {
  vendor_company: string | null;
  vendor_address: string | null;
  vendor_phone: string | null;
  items: OrderLine[];
}

export interface OrderLine {
  id: number;
  description: string | null;
  quantity: string;
  quantity_received: string;
  unit_price: string;
  /** Empty takes the order's rate. */
  tax_rate: string | null;
  amount: string;
  product_id: number | null;
  product_name: string | null;
  account_id: number | null;
  account_name: string | null;
  account_number: string | null;
  encumbered_amount: string;
  sort_order: number;
}
