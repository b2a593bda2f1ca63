// What a company sells and buys, what lies on its shelves and what that cost. All rows belong to a company, those of
// adjustment lines through their adjustment.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Within a section tables stand after those they refer to, as inventory_layer_uses does after
 * inventory_layers. IF NOT EXISTS lets the statements run again, but it leaves an existing table
 * unchanged, which is why later columns of inventory_movements are added by ALTER TABLE.
 * References without a delete rule block deletion: a product with movements stays, while its
 * inventory_stock row would go with it. When stock rows are merged, quantity and value are added
 * up, and the generated average_cost follows: 3 pieces worth 10.00 give 3.333333, and a quantity
 * of 0 or less gives 0.
 */
export const schema: SchemaSection[] = [
  {
    name: 'products and categories',
    run: `
      CREATE TABLE IF NOT EXISTS product_categories (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        description TEXT,
        default_income_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        default_expense_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        default_class_id INTEGER REFERENCES classes ON DELETE SET NULL,
        sort_order INTEGER NOT NULL DEFAULT 0,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, name)
      );
      CREATE INDEX IF NOT EXISTS product_categories_by_income_account ON product_categories (default_income_account_id)
        WHERE default_income_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS product_categories_by_expense_account ON product_categories (default_expense_account_id)
        WHERE default_expense_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS product_categories_by_class ON product_categories (default_class_id)
        WHERE default_class_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS products (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        product_type TEXT NOT NULL DEFAULT 'service',
        name TEXT NOT NULL,
        description TEXT,
        unit_price DECIMAL(15,2) NOT NULL, -- of a percentage item the percent
        is_percentage BOOLEAN NOT NULL DEFAULT FALSE,
        cost DECIMAL(15,2), -- the standard cost of one
        income_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        expense_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        sku TEXT,
        barcode TEXT,
        is_taxable BOOLEAN NOT NULL DEFAULT TRUE,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        default_duration_minutes INTEGER NOT NULL DEFAULT 60,
        parent_id INTEGER REFERENCES products ON DELETE SET NULL,
        category_id INTEGER REFERENCES product_categories ON DELETE SET NULL,
        print_group_components BOOLEAN, -- empty means yes
        track_inventory BOOLEAN NOT NULL DEFAULT FALSE,
        inventory_type TEXT,
        costing_method TEXT, -- empty means the company's
        reorder_point DECIMAL(15,4),
        reorder_quantity DECIMAL(15,4),
        track_serial_numbers BOOLEAN NOT NULL DEFAULT FALSE,
        track_lot_numbers BOOLEAN NOT NULL DEFAULT FALSE,
        current_cost DECIMAL(19,6), -- what one cost when goods last came in
        cogs_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        asset_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE UNIQUE INDEX IF NOT EXISTS products_sku ON products (company_id, sku) WHERE sku IS NOT NULL;
      CREATE INDEX IF NOT EXISTS products_by_company ON products (company_id);
      CREATE INDEX IF NOT EXISTS products_by_parent ON products (parent_id) WHERE parent_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS products_by_category ON products (category_id) WHERE category_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS products_by_income_account ON products (income_account_id)
        WHERE income_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS products_by_expense_account ON products (expense_account_id)
        WHERE expense_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS products_by_cost_account ON products (cogs_account_id) WHERE cogs_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS products_by_asset_account ON products (asset_account_id)
        WHERE asset_account_id IS NOT NULL;`,
    tables: {
      products: { calledAs: ['item'] },
    },
  },
  {
    name: 'what groups and assemblies consist of',
    run: `
      CREATE TABLE IF NOT EXISTS product_group_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        group_product_id INTEGER NOT NULL REFERENCES products ON DELETE CASCADE,
        member_product_id INTEGER NOT NULL REFERENCES products,
        default_quantity DECIMAL(15,4) NOT NULL DEFAULT 1,
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS product_group_items_by_group ON product_group_items (group_product_id);
      CREATE INDEX IF NOT EXISTS product_group_items_by_member ON product_group_items (member_product_id);
      CREATE INDEX IF NOT EXISTS product_group_items_by_company ON product_group_items (company_id);

      CREATE TABLE IF NOT EXISTS product_assembly_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        assembly_product_id INTEGER NOT NULL REFERENCES products ON DELETE CASCADE,
        component_product_id INTEGER NOT NULL REFERENCES products,
        quantity_per_unit DECIMAL(15,4) NOT NULL DEFAULT 1,
        yield_percent DECIMAL(7,4), -- the share of the component that ends in the product; empty means all of it
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS product_assembly_items_by_assembly ON product_assembly_items (assembly_product_id);
      CREATE INDEX IF NOT EXISTS product_assembly_items_by_component ON product_assembly_items (component_product_id);
      CREATE INDEX IF NOT EXISTS product_assembly_items_by_company ON product_assembly_items (company_id);`,
  },
  {
    name: 'stock locations and settings',
    run: `
      CREATE TABLE IF NOT EXISTS inventory_locations (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        location_name TEXT NOT NULL,
        location_code TEXT,
        location_type TEXT,
        address_line1 TEXT,
        address_line2 TEXT,
        city TEXT,
        state TEXT,
        postal_code TEXT,
        country TEXT,
        phone TEXT,
        email TEXT,
        contact_person TEXT,
        is_default BOOLEAN NOT NULL DEFAULT FALSE,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        notes TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_by INTEGER REFERENCES users ON DELETE SET NULL,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        CONSTRAINT unique_location_name UNIQUE (company_id, location_name),
        CONSTRAINT unique_location_code UNIQUE (company_id, location_code)
      );
      CREATE UNIQUE INDEX IF NOT EXISTS inventory_locations_default ON inventory_locations (company_id) WHERE is_default;
      CREATE INDEX IF NOT EXISTS inventory_locations_by_creator ON inventory_locations (created_by)
        WHERE created_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS inventory_locations_by_editor ON inventory_locations (updated_by)
        WHERE updated_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS inventory_settings (
        company_id INTEGER PRIMARY KEY REFERENCES companies ON DELETE CASCADE,
        inventory_asset_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        cogs_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        inventory_adjustment_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        inventory_shrinkage_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        default_location_id INTEGER REFERENCES inventory_locations ON DELETE SET NULL,
        costing_method TEXT NOT NULL DEFAULT 'FIFO',
        allow_negative_inventory BOOLEAN NOT NULL DEFAULT FALSE, -- kept for the form; sales are never refused
        auto_calculate_reorder BOOLEAN NOT NULL DEFAULT FALSE,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS inventory_settings_by_asset_account ON inventory_settings (inventory_asset_account_id);
      CREATE INDEX IF NOT EXISTS inventory_settings_by_cost_account ON inventory_settings (cogs_account_id);
      CREATE INDEX IF NOT EXISTS inventory_settings_by_adjustment_account
        ON inventory_settings (inventory_adjustment_account_id);
      CREATE INDEX IF NOT EXISTS inventory_settings_by_shrinkage_account
        ON inventory_settings (inventory_shrinkage_account_id);
      CREATE INDEX IF NOT EXISTS inventory_settings_by_location ON inventory_settings (default_location_id);`,
  },
  {
    name: 'stock and its cost',
    run: `
      -- One row for each change of stock; it goes when its document is deleted.
      CREATE TABLE IF NOT EXISTS inventory_movements (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        product_id INTEGER NOT NULL REFERENCES products,
        location_id INTEGER NOT NULL REFERENCES inventory_locations,
        movement_type TEXT NOT NULL,
        quantity DECIMAL(15,4) NOT NULL, -- above 0 into the location, below 0 out of it
        unit_cost DECIMAL(19,6) NOT NULL DEFAULT 0,
        value DECIMAL(15,2) NOT NULL DEFAULT 0, -- what goods that came in were worth then
        cost_account_id INTEGER REFERENCES accounts, -- carries what the goods cost; empty when the document's own entry does
        reference_type TEXT NOT NULL, -- with reference_id the document that moved the goods
        reference_id INTEGER NOT NULL,
        reference_number TEXT,
        movement_date DATE NOT NULL,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      -- The document's class and location, which its cost entries carry too.
      ALTER TABLE inventory_movements ADD COLUMN IF NOT EXISTS class_id INTEGER REFERENCES classes;
      ALTER TABLE inventory_movements ADD COLUMN IF NOT EXISTS tracking_location_id INTEGER REFERENCES tracking_locations;
      -- Of a sale that has no document here, only its journal entry: the goods come back when that goes.
      ALTER TABLE inventory_movements ADD COLUMN IF NOT EXISTS entry_id INTEGER REFERENCES transactions;
      CREATE INDEX IF NOT EXISTS inventory_movements_by_entry ON inventory_movements (entry_id) WHERE entry_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS inventory_movements_by_class ON inventory_movements (class_id) WHERE class_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS inventory_movements_by_tracking_location ON inventory_movements (tracking_location_id)
        WHERE tracking_location_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS inventory_movements_by_date ON inventory_movements (company_id, movement_date, id);
      CREATE INDEX IF NOT EXISTS inventory_movements_by_product
        ON inventory_movements (product_id, location_id, movement_date, id);
      CREATE INDEX IF NOT EXISTS inventory_movements_by_location ON inventory_movements (location_id);
      CREATE INDEX IF NOT EXISTS inventory_movements_by_document ON inventory_movements (reference_id, reference_type);
      CREATE INDEX IF NOT EXISTS inventory_movements_by_account ON inventory_movements (cost_account_id)
        WHERE cost_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS inventory_movements_by_creator ON inventory_movements (created_by)
        WHERE created_by IS NOT NULL;

      -- Goods that came in together, and how many of them are still there at which value.
      CREATE TABLE IF NOT EXISTS inventory_layers (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        product_id INTEGER NOT NULL REFERENCES products,
        location_id INTEGER NOT NULL REFERENCES inventory_locations,
        receipt_date DATE NOT NULL,
        layer_date DATE NOT NULL, -- the same day: layers are used up in its order
        original_quantity DECIMAL(15,4) NOT NULL,
        quantity_remaining DECIMAL(15,4) NOT NULL CHECK (quantity_remaining >= 0),
        unit_cost DECIMAL(19,6) NOT NULL,
        value_remaining DECIMAL(15,2) NOT NULL, -- to the cent what the asset account holds for the rest
        asset_account_id INTEGER NOT NULL REFERENCES accounts,
        reference_type TEXT NOT NULL,
        reference_id INTEGER NOT NULL,
        movement_id INTEGER NOT NULL REFERENCES inventory_movements ON DELETE CASCADE,
        lot_number TEXT,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      ) WITH (fillfactor = 80); -- room for the updates of each sale
      CREATE INDEX IF NOT EXISTS inventory_layers_open ON inventory_layers (product_id, location_id, layer_date, id)
        WHERE quantity_remaining > 0;
      CREATE INDEX IF NOT EXISTS inventory_layers_by_movement ON inventory_layers (movement_id);
      CREATE INDEX IF NOT EXISTS inventory_layers_by_company ON inventory_layers (company_id);
      CREATE INDEX IF NOT EXISTS inventory_layers_by_product ON inventory_layers (product_id);
      CREATE INDEX IF NOT EXISTS inventory_layers_by_location ON inventory_layers (location_id);
      CREATE INDEX IF NOT EXISTS inventory_layers_by_account ON inventory_layers (asset_account_id);

      -- Which layers the goods that went out came from, and at which cost. Those that were not there have no layer yet:
      -- they wait for the next goods that come in.
      CREATE TABLE IF NOT EXISTS inventory_layer_uses (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        movement_id INTEGER NOT NULL REFERENCES inventory_movements ON DELETE CASCADE,
        product_id INTEGER NOT NULL REFERENCES products,
        location_id INTEGER NOT NULL REFERENCES inventory_locations,
        layer_id INTEGER REFERENCES inventory_layers ON DELETE SET NULL,
        quantity DECIMAL(15,4) NOT NULL CHECK (quantity > 0),
        cost DECIMAL(15,2) NOT NULL,
        asset_account_id INTEGER NOT NULL REFERENCES accounts
      );
      CREATE INDEX IF NOT EXISTS inventory_layer_uses_by_movement ON inventory_layer_uses (movement_id);
      CREATE INDEX IF NOT EXISTS inventory_layer_uses_by_layer ON inventory_layer_uses (layer_id)
        WHERE layer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS inventory_layer_uses_short ON inventory_layer_uses (product_id, location_id)
        WHERE layer_id IS NULL;
      CREATE INDEX IF NOT EXISTS inventory_layer_uses_by_product ON inventory_layer_uses (product_id);
      CREATE INDEX IF NOT EXISTS inventory_layer_uses_by_location ON inventory_layer_uses (location_id);
      CREATE INDEX IF NOT EXISTS inventory_layer_uses_by_account ON inventory_layer_uses (asset_account_id);
      CREATE INDEX IF NOT EXISTS inventory_layer_uses_by_company ON inventory_layer_uses (company_id);

      -- Whoever moves goods locks this row first: it keeps the sums, so that nobody adds up all movements.
      CREATE TABLE IF NOT EXISTS inventory_stock (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        product_id INTEGER NOT NULL REFERENCES products ON DELETE CASCADE,
        location_id INTEGER NOT NULL REFERENCES inventory_locations ON DELETE CASCADE,
        quantity_on_hand DECIMAL(15,4) NOT NULL DEFAULT 0,
        value_on_hand DECIMAL(15,2) NOT NULL DEFAULT 0, -- of the open layers, less what was sold short
        average_cost DECIMAL(19,6) NOT NULL GENERATED ALWAYS AS (
          CASE WHEN quantity_on_hand > 0 THEN round(value_on_hand / quantity_on_hand, 6) ELSE 0 END
        ) STORED,
        reorder_point DECIMAL(15,4), -- empty means the product's
        last_movement_date TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        PRIMARY KEY (product_id, location_id)
      ) WITH (fillfactor = 70);
      CREATE INDEX IF NOT EXISTS inventory_stock_by_company ON inventory_stock (company_id);
      CREATE INDEX IF NOT EXISTS inventory_stock_by_location ON inventory_stock (location_id);`,
    tables: {
      inventory_stock: {
        inMerges: {
          quantity_on_hand: 'mine.quantity_on_hand + excluded.quantity_on_hand',
          value_on_hand: 'mine.value_on_hand + excluded.value_on_hand',
        },
      },
    },
  },
  {
    // Goods that come in correct what others had cost that were sold before them. The entries of these sales that do so
    // are known by the document that brought the goods, and stand on its day.
    name: 'corrections of costs',
    run: `
      CREATE TABLE IF NOT EXISTS inventory_cost_corrections (
        transaction_id INTEGER PRIMARY KEY REFERENCES transactions ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        reference_type TEXT NOT NULL,
        reference_id INTEGER NOT NULL
      );
      CREATE INDEX IF NOT EXISTS inventory_cost_corrections_by_company ON inventory_cost_corrections (company_id);
      CREATE INDEX IF NOT EXISTS inventory_cost_corrections_by_document
        ON inventory_cost_corrections (reference_id, reference_type);

      -- By how much each correction has changed the value of which goods.
      CREATE TABLE IF NOT EXISTS inventory_value_corrections (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        transaction_id INTEGER NOT NULL REFERENCES transactions ON DELETE CASCADE,
        product_id INTEGER NOT NULL REFERENCES products,
        location_id INTEGER NOT NULL REFERENCES inventory_locations,
        movement_id INTEGER REFERENCES inventory_movements ON DELETE CASCADE, -- with which the goods had left
        value DECIMAL(15,2) NOT NULL
      );
      CREATE INDEX IF NOT EXISTS inventory_value_corrections_by_company ON inventory_value_corrections (company_id);
      CREATE INDEX IF NOT EXISTS inventory_value_corrections_by_entry ON inventory_value_corrections (transaction_id);
      CREATE INDEX IF NOT EXISTS inventory_value_corrections_by_product ON inventory_value_corrections (product_id);
      CREATE INDEX IF NOT EXISTS inventory_value_corrections_by_location ON inventory_value_corrections (location_id);
      CREATE INDEX IF NOT EXISTS inventory_value_corrections_by_movement ON inventory_value_corrections (movement_id)
        WHERE movement_id IS NOT NULL;`,
  },
  {
    name: 'receipts and adjustments of stock',
    run: `
      CREATE TABLE IF NOT EXISTS inventory_receipts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        vendor_id INTEGER REFERENCES vendors, -- empty for goods that were simply put on the shelf
        receipt_date DATE NOT NULL,
        reference_number TEXT NOT NULL,
        notes TEXT,
        total_value DECIMAL(15,2) NOT NULL DEFAULT 0,
        transaction_id INTEGER REFERENCES transactions,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS inventory_receipts_by_date ON inventory_receipts (company_id, receipt_date, id);
      CREATE INDEX IF NOT EXISTS inventory_receipts_by_vendor ON inventory_receipts (vendor_id) WHERE vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS inventory_receipts_by_entry ON inventory_receipts (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS inventory_receipts_by_creator ON inventory_receipts (created_by)
        WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS inventory_receipt_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        receipt_id INTEGER NOT NULL REFERENCES inventory_receipts ON DELETE CASCADE,
        product_id INTEGER NOT NULL REFERENCES products,
        location_id INTEGER NOT NULL REFERENCES inventory_locations,
        quantity DECIMAL(15,4) NOT NULL,
        unit_cost DECIMAL(19,6) NOT NULL
      );
      CREATE INDEX IF NOT EXISTS inventory_receipt_items_by_receipt ON inventory_receipt_items (receipt_id);
      CREATE INDEX IF NOT EXISTS inventory_receipt_items_by_product ON inventory_receipt_items (product_id);
      CREATE INDEX IF NOT EXISTS inventory_receipt_items_by_location ON inventory_receipt_items (location_id);
      CREATE INDEX IF NOT EXISTS inventory_receipt_items_by_company ON inventory_receipt_items (company_id);

      CREATE TABLE IF NOT EXISTS inventory_adjustments (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        adjustment_number TEXT NOT NULL,
        adjustment_date DATE NOT NULL,
        location_id INTEGER NOT NULL REFERENCES inventory_locations,
        adjustment_type TEXT,
        reason TEXT,
        reference_number TEXT,
        notes TEXT,
        total_value DECIMAL(15,2) NOT NULL DEFAULT 0,
        status TEXT NOT NULL DEFAULT 'draft', -- 'posted' is for good
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS inventory_adjustments_by_date ON inventory_adjustments (company_id, adjustment_date, id);
      CREATE INDEX IF NOT EXISTS inventory_adjustments_by_location ON inventory_adjustments (location_id);
      CREATE INDEX IF NOT EXISTS inventory_adjustments_by_creator ON inventory_adjustments (created_by)
        WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS inventory_adjustment_items (
        id SERIAL PRIMARY KEY,
        adjustment_id INTEGER NOT NULL REFERENCES inventory_adjustments ON DELETE CASCADE,
        product_id INTEGER NOT NULL REFERENCES products,
        quantity_change DECIMAL(15,4) NOT NULL,
        unit_cost DECIMAL(19,6) NOT NULL
      );
      CREATE INDEX IF NOT EXISTS inventory_adjustment_items_by_adjustment ON inventory_adjustment_items (adjustment_id);
      CREATE INDEX IF NOT EXISTS inventory_adjustment_items_by_product ON inventory_adjustment_items (product_id);`,
    tables: {
      inventory_receipts: { calledAs: ['receipt'] },
      inventory_adjustments: { calledAs: ['adjustment'] },
    },
  },
  {
    name: 'builds of assemblies',
    run: `
      CREATE TABLE IF NOT EXISTS inventory_builds (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        build_number TEXT NOT NULL,
        assembly_product_id INTEGER NOT NULL REFERENCES products,
        build_date DATE NOT NULL,
        quantity DECIMAL(15,4) NOT NULL,
        total_cost DECIMAL(15,2) NOT NULL DEFAULT 0,
        notes TEXT,
        transaction_id INTEGER REFERENCES transactions,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS inventory_builds_by_company ON inventory_builds (company_id);
      CREATE INDEX IF NOT EXISTS inventory_builds_by_assembly ON inventory_builds (assembly_product_id);
      CREATE INDEX IF NOT EXISTS inventory_builds_by_entry ON inventory_builds (transaction_id);
      CREATE INDEX IF NOT EXISTS inventory_builds_by_creator ON inventory_builds (created_by)
        WHERE created_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_of_assemblies ON transactions (company_id, transaction_date, id)
        WHERE transaction_type IN ('Assembly Build', 'Assembly Unbuild');`,
    tables: {
      inventory_builds: { calledAs: ['build'] },
    },
  },
];
