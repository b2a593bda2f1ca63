// What lies where, and the records that move it, as server and page know them. Amounts and quantities are decimal texts
// unless they say otherwise.
import type { Pagination } from '../../frame/common/pagination.ts';
import type { CostingMethod } from './products.ts';

/** The account on which goods wait for the bill of their vendor. */
export const receivedNotBilled = 'Received, not billed';

export interface InventoryLocation {
  id: number;
  company_id: number;
  location_name: string;
  location_code: string | null;
  location_type: string | null;
  address_line1: string | null;
  city: string | null;
  state: string | null;
  postal_code: string | null;
  contact_person: string | null;
  phone: string | null;
  is_default: boolean;
  is_active: boolean;
}

export interface ListedLocation extends InventoryLocation {
  /** Takes in and gives goods where nobody names another. */
  is_usual: boolean;
}

/** One product at one location. */
export interface StockRow {
  product_id: number;
  location_id: number;
  product_name: string;
  sku: string | null;
  location_name: string;
  quantity_on_hand: string;
  quantity_allocated: number;
  quantity_available: string;
  quantity_on_order: number;
  /** What one has cost that is there. */
  average_cost: string;
  total_value: number;
  /** Of this location; null where the product's own counts. */
  reorder_point: string | null;
  needs_reorder: boolean;
}

export interface StockPage {
  stock: StockRow[];
  pagination: Pagination;
  summary: StockSummary;
}

/** Over all rows that match; the locations are all there are. */
export interface StockSummary {
  total_value: number;
  products: number;
  locations: number;
  needing_reorder: number;
}

export interface StockMovement {
  id: number;
  product_id: number;
  location_id: number;
  product_name: string;
  location_name: string;
  movement_type: string;
  quantity: string;
  unit_cost: string;
  movement_date: string;
  reference_type: string;
  reference_id: number;
  reference_number: string | null;
  created_by_username: string | null;
}

export interface InventorySettings {
  company_id: number;
  inventory_asset_account_id: number | null;
  cogs_account_id: number | null;
  inventory_adjustment_account_id: number | null;
  inventory_shrinkage_account_id: number | null;
  default_location_id: number | null;
  costing_method: CostingMethod;
  allow_negative_inventory: boolean;
  auto_calculate_reorder: boolean;
}

export interface InventoryReceipt {
  id: number;
  company_id: number;
  vendor_id: number | null;
  receipt_date: string;
  reference_number: string;
  notes: string | null;
  total_value: string;
  transaction_id: number | null;
  created_by: number | null;
}

export interface ListedReceipt extends InventoryReceipt {
  vendor_name: string | null;
  item_count: number;
}

export interface StoredReceipt extends InventoryReceipt {
  vendor_name: string | null;
  created_by_name: string | null;
  items: {
    product_id: number;
    product_name: string;
    sku: string | null;
    location_name: string;
    quantity: number;
    unit_cost: number;
  }[];
}

export interface InventoryAdjustment {
  id: number;
  company_id: number;
  adjustment_number: string;
  adjustment_date: string;
  location_id: number;
  adjustment_type: string | null;
  reason: string | null;
  reference_number: string | null;
  notes: string | null;
  total_value: string;
  status: 'draft' | 'posted';
}

export interface ListedAdjustment extends InventoryAdjustment {
  location_name: string;
  created_by_username: string | null;
}

export interface StoredAdjustment extends ListedAdjustment {
  items: {
    id: number;
    product_id: number;
    product_name: string;
    sku: string | null;
    quantity_change: number;
    unit_cost: number;
  }[];
}
