/*
 * Creates the tables for fixed assets and their monthly depreciation, with the indexes for looking
 * up periods by asset, by company and date, and by journal entry. Deleting an asset takes its
 * schedule with it, while deleting a journal entry only empties the link of its period.
 */
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * The statements can run again on an existing database, since each one skips what is there.
 * fixed_assets comes first because depreciation_schedules refers to it. updated_at is added
 * separately, so a table created without it gets the column too.
 */
export const assetSchema: SchemaSection = {
  name: 'fixed assets',
  run: `
    CREATE TABLE IF NOT EXISTS fixed_assets (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      asset_number VARCHAR(100),
      asset_name VARCHAR(255) NOT NULL,
      category VARCHAR(100),
      purchase_date DATE NOT NULL,
      purchase_cost DECIMAL(15,2) NOT NULL,
      salvage_value DECIMAL(15,2) NOT NULL DEFAULT 0,
      useful_life_years INTEGER NOT NULL,
      depreciation_method VARCHAR(50) NOT NULL DEFAULT 'straight-line',
      accumulated_depreciation DECIMAL(15,2) NOT NULL DEFAULT 0,
      disposal_date DATE, -- empty while it is in service
      notes TEXT,
      created_at TIMESTAMPTZ DEFAULT now()
    );
    ALTER TABLE fixed_assets ADD COLUMN IF NOT EXISTS updated_at TIMESTAMPTZ DEFAULT now();
    CREATE INDEX IF NOT EXISTS fixed_assets_by_company ON fixed_assets (company_id);

    CREATE TABLE IF NOT EXISTS depreciation_schedules (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      asset_id INTEGER NOT NULL REFERENCES fixed_assets ON DELETE CASCADE,
      period_date DATE NOT NULL, -- its month counts
      depreciation_amount DECIMAL(15,2) NOT NULL,
      posted BOOLEAN NOT NULL DEFAULT FALSE,
      journal_entry_id INTEGER REFERENCES transactions ON DELETE SET NULL
    );
    CREATE INDEX IF NOT EXISTS depreciation_schedules_by_asset ON depreciation_schedules (asset_id);
    CREATE INDEX IF NOT EXISTS depreciation_schedules_by_period ON depreciation_schedules (company_id, period_date);
    CREATE INDEX IF NOT EXISTS depreciation_schedules_by_entry ON depreciation_schedules (journal_entry_id)
      WHERE journal_entry_id IS NOT NULL;`,
};
