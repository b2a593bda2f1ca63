// What a company sells and buys, as server and page know it.

/** What kind of item a product is. Group and assembly consist of other items. */
export const productTypes = [
  'service',
  'inventory',
  'non_inventory',
  'inventory_assembly',
  'group',
  'other_charge',
  'discount',
  'subtotal',
  'info',
  'product', // generic goods of older records
] as const;

export type ProductType = (typeof productTypes)[number];

export const productTypeNames: Record<ProductType, string> = {
  service: 'Service',
  inventory: 'Inventory part',
  non_inventory: 'Non-inventory part',
  inventory_assembly: 'Assembly',
  group: 'Group',
  other_charge: 'Other charge',
  discount: 'Discount',
  subtotal: 'Subtotal',
  info: 'Text line',
  product: 'Goods',
};

/** Levels of items and their sub-items. */
export const deepestLevel = 3;

/** One product as the API answers it. Amounts are decimal texts. */
export interface Product {
  id: number;
  company_id: number;
  product_type: ProductType;
  name: string;
  description: string | null;
  /** The percent, when the price is one. */
  unit_price: string;
  is_percentage: boolean;
  /** The standard cost of one. */
  cost: string | null;
  income_account_id: number | null;
  expense_account_id: number | null;
  sku: string | null;
  barcode: string | null;
  is_taxable: boolean;
  track_inventory: boolean;
  is_active: boolean;
  default_duration_minutes: number;
  parent_id: number | null;
  category_id: number | null;
  print_group_components: boolean | null;
  costing_method: CostingMethod | null;
  reorder_point: string | null;
  reorder_quantity: string | null;
  track_serial_numbers: boolean;
  track_lot_numbers: boolean;
  cogs_account_id: number | null;
  asset_account_id: number | null;
  updated_at: string;
}

/** A product in the company's list. */
export interface ListedProduct extends Product {
  income_account_name: string | null;
  category_name: string | null;
  category_sort_order: number | null;
  category_default_class_id: number | null;
  /** The average cost of what is on the shelves; null without any. */
  average_cost: string | null;
  group_members: ProductMember[];
  assembly_members: ProductMember[];
}

export interface ProductMember {
  member_product_id: number;
  quantity: number;
}

/** Which of the goods on a shelf are sold first, and so at which cost. */
export const costingMethods = ['FIFO', 'LIFO', 'AVERAGE'] as const;

export type CostingMethod = (typeof costingMethods)[number];

/** A line of business, with what new products in it start with. */
export interface ProductCategory {
  id: number;
  company_id: number;
  name: string;
  description: string | null;
  default_income_account_id: number | null;
  default_expense_account_id: number | null;
  default_class_id: number | null;
  sort_order: number;
  is_active: boolean;
}

/** A category in the company's list. */
export interface ListedCategory extends ProductCategory {
  default_income_account_name: string | null;
  default_expense_account_name: string | null;
  default_class_name: string | null;
  item_count: number;
}
