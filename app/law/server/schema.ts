// Matters of law firms, and what their timekeepers cost. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'matters and billing rates',
    run: `
      CREATE TABLE IF NOT EXISTS matters (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER NOT NULL REFERENCES customers,
        matter_number VARCHAR(100) NOT NULL,
        matter_name VARCHAR(255) NOT NULL,
        description TEXT,
        matter_type TEXT,
        practice_area TEXT,
        referral_source TEXT,
        notes TEXT,
        billing_method TEXT NOT NULL DEFAULT 'hourly',
        flat_fee_amount DECIMAL(15,2),
        contingency_percent NUMERIC,
        hourly_rate_override DECIMAL(15,2), -- goes before the rates of timekeepers
        responsible_attorney_id INTEGER REFERENCES users ON DELETE SET NULL,
        originating_attorney_id INTEGER REFERENCES users ON DELETE SET NULL,
        status TEXT NOT NULL DEFAULT 'active',
        opened_date DATE,
        closed_date DATE,
        settlement_date DATE,
        statute_of_limitations_date DATE,
        conflict_check_cleared BOOLEAN,
        opposing_party_name TEXT,
        opposing_counsel_name TEXT,
        opposing_counsel_firm TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, matter_number)
      );
      CREATE INDEX IF NOT EXISTS matters_by_customer ON matters (customer_id);
      CREATE INDEX IF NOT EXISTS matters_by_attorney ON matters (responsible_attorney_id)
        WHERE responsible_attorney_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS matters_by_originator ON matters (originating_attorney_id)
        WHERE originating_attorney_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS matters_by_creator ON matters (created_by) WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS billing_rates (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
        role TEXT,
        hourly_rate DECIMAL(15,2) NOT NULL,
        effective_from DATE NOT NULL,
        effective_to DATE, -- the last day
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, user_id, role, effective_from)
      );
      CREATE INDEX IF NOT EXISTS billing_rates_by_user ON billing_rates (user_id);
      CREATE INDEX IF NOT EXISTS billing_rates_by_creator ON billing_rates (created_by) WHERE created_by IS NOT NULL;

      ALTER TABLE time_entries ADD COLUMN IF NOT EXISTS matter_id INTEGER REFERENCES matters;
      CREATE INDEX IF NOT EXISTS time_entries_by_matter ON time_entries (matter_id) WHERE matter_id IS NOT NULL;`,
  },
];
