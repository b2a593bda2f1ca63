// The lists that documents and journal entries choose from. Currencies and their rates belong to the installation,
// every other row to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { seedCurrencies } from './currencies/currency-seeds.ts';
import { completeBuiltInDimensions } from './dimensions/built-in-dimensions.ts';

/**
 * Sections stand in order of need: the built-in dimensions are completed after the tables of
 * classes, locations and dimensions, and currencies are seeded after theirs. IF NOT EXISTS lets
 * the statements run again, but it also means that a column added inside a CREATE TABLE never
 * reaches an existing table; it needs an ALTER TABLE, as `track_classes` has. Deleting a parent
 * leaves its children at the top level. `value_id` in the assignments has no ON DELETE, so a value
 * in use can't be deleted on its own. A class or location row has at most one dimension value, by
 * the index on `legacy_id`.
 */
export const listSchema: SchemaSection[] = [
  {
    name: 'classes and locations',
    run: `
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS track_classes BOOLEAN NOT NULL DEFAULT FALSE;
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS track_locations BOOLEAN NOT NULL DEFAULT FALSE;

      CREATE TABLE IF NOT EXISTS classes (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name VARCHAR(255) NOT NULL,
        parent_id INTEGER REFERENCES classes ON DELETE SET NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, name)
      );
      CREATE INDEX IF NOT EXISTS classes_by_parent ON classes (parent_id) WHERE parent_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS tracking_locations (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name VARCHAR(255) NOT NULL,
        parent_id INTEGER REFERENCES tracking_locations ON DELETE SET NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, name)
      );
      CREATE INDEX IF NOT EXISTS tracking_locations_by_parent ON tracking_locations (parent_id)
        WHERE parent_id IS NOT NULL;`,
    tables: {
      tracking_locations: { calledAs: ['location'] },
    },
  },
  {
    name: 'tracking dimensions',
    run: `
      CREATE TABLE IF NOT EXISTS tracking_dimensions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        dimension_key TEXT NOT NULL,
        label_singular TEXT NOT NULL,
        label_plural TEXT NOT NULL,
        is_built_in BOOLEAN NOT NULL DEFAULT FALSE,
        is_enabled BOOLEAN NOT NULL DEFAULT TRUE,
        is_required BOOLEAN NOT NULL DEFAULT FALSE,
        display_order INTEGER NOT NULL DEFAULT 0,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, dimension_key)
      );

      CREATE TABLE IF NOT EXISTS tracking_dimension_values (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        dimension_id INTEGER NOT NULL REFERENCES tracking_dimensions ON DELETE CASCADE,
        name VARCHAR(255) NOT NULL,
        parent_id INTEGER REFERENCES tracking_dimension_values ON DELETE SET NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        display_order INTEGER NOT NULL DEFAULT 0,
        legacy_kind TEXT, -- 'class' or 'location' when the value stands for a row of that list
        legacy_id INTEGER,
        UNIQUE (dimension_id, name)
      );
      CREATE INDEX IF NOT EXISTS tracking_dimension_values_by_company ON tracking_dimension_values (company_id);
      CREATE INDEX IF NOT EXISTS tracking_dimension_values_by_parent ON tracking_dimension_values (parent_id)
        WHERE parent_id IS NOT NULL;
      CREATE UNIQUE INDEX IF NOT EXISTS tracking_dimension_values_by_legacy
        ON tracking_dimension_values (legacy_id, legacy_kind) WHERE legacy_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS tracking_assignments (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        dimension_id INTEGER NOT NULL REFERENCES tracking_dimensions ON DELETE CASCADE,
        value_id INTEGER NOT NULL REFERENCES tracking_dimension_values,
        entity_type TEXT NOT NULL,
        entity_id INTEGER NOT NULL,
        UNIQUE (dimension_id, entity_type, entity_id)
      );
      CREATE INDEX IF NOT EXISTS tracking_assignments_by_entity ON tracking_assignments (entity_id, entity_type);
      CREATE INDEX IF NOT EXISTS tracking_assignments_by_value ON tracking_assignments (value_id);
      CREATE INDEX IF NOT EXISTS tracking_assignments_by_company ON tracking_assignments (company_id);`,
    tables: {
      tracking_dimensions: { calledAs: ['dimension'] },
      tracking_dimension_values: { calledAs: ['value'] },
    },
  },
  { name: 'class and location dimensions', run: completeBuiltInDimensions },
  {
    name: 'custom fields',
    run: `
      CREATE TABLE IF NOT EXISTS custom_field_definitions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        entity_type TEXT NOT NULL,
        field_name TEXT NOT NULL,
        field_type TEXT NOT NULL DEFAULT 'text',
        field_options JSONB,
        is_required BOOLEAN NOT NULL DEFAULT FALSE,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        display_order INTEGER NOT NULL DEFAULT 0,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, entity_type, field_name)
      );

      CREATE TABLE IF NOT EXISTS custom_field_values (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        definition_id INTEGER NOT NULL REFERENCES custom_field_definitions ON DELETE CASCADE,
        entity_type TEXT NOT NULL,
        entity_id INTEGER NOT NULL,
        field_value TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (definition_id, entity_id)
      );
      CREATE INDEX IF NOT EXISTS custom_field_values_by_entity
        ON custom_field_values (company_id, entity_type, entity_id);`,
  },
  {
    name: 'currencies and exchange rates',
    run: `
      CREATE TABLE IF NOT EXISTS currencies (
        currency_code VARCHAR(3) PRIMARY KEY,
        currency_name TEXT NOT NULL,
        currency_symbol TEXT NOT NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE
      );
      CREATE TABLE IF NOT EXISTS exchange_rates (
        id SERIAL PRIMARY KEY,
        from_currency VARCHAR(3) NOT NULL,
        to_currency VARCHAR(3) NOT NULL,
        rate NUMERIC NOT NULL CHECK (rate > 0), -- units of to_currency for one unit of from_currency
        rate_date DATE NOT NULL,
        source TEXT,
        UNIQUE (from_currency, to_currency, rate_date)
      );
      CREATE INDEX IF NOT EXISTS exchange_rates_by_day ON exchange_rates (from_currency, rate_date);`,
    tables: {
      currencies: 'not transferable',
      exchange_rates: 'not transferable',
    },
  },
  { name: 'currency list', run: seedCurrencies },
];
