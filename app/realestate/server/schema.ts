// Deals of brokers, and the flats that they let. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * The order matters: Postgres refuses a foreign key to a table that does not exist yet, so
 * properties come before units, units before leases, and leases before rent invoices and the lease
 * column of the trust ledger. IF NOT EXISTS makes a second run harmless, but it also skips a table
 * that is already there, so a column added to CREATE TABLE would not reach it;
 * difference_transaction_id therefore comes by ALTER TABLE. The partial unique index
 * pm_leases_active lets a flat have many ended leases but one active: a second active row for unit
 * 7 fails, even when two requests race.
 */
export const schema: SchemaSection[] = [
  {
    name: 'real-estate deals',
    run: `
      CREATE TABLE IF NOT EXISTS re_deals (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        deal_number TEXT NOT NULL,
        property_address TEXT NOT NULL,
        side TEXT NOT NULL DEFAULT 'listing',
        customer_id INTEGER REFERENCES customers,
        sales_rep_id INTEGER REFERENCES sales_reps,
        sale_price DECIMAL(15,2),
        commission_rate NUMERIC,
        gross_commission DECIMAL(15,2), -- goes before price and rate; a closing writes what it has posted
        gross_before_closing DECIMAL(15,2), -- what the deal goes back to when it is reopened
        agent_split_percent NUMERIC,
        referral_fee DECIMAL(15,2) NOT NULL DEFAULT 0,
        referral_vendor_id INTEGER REFERENCES vendors,
        earnest_money_amount DECIMAL(15,2),
        contract_date DATE,
        expected_closing_date DATE,
        closed_date DATE,
        notes TEXT,
        status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'closed', 'fell_through')),
        closing_transaction_id INTEGER REFERENCES transactions,
        commission_received_transaction_id INTEGER REFERENCES transactions,
        commission_received_date DATE,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, deal_number)
      );
      CREATE INDEX IF NOT EXISTS re_deals_by_customer ON re_deals (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS re_deals_by_agent ON re_deals (sales_rep_id) WHERE sales_rep_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS re_deals_by_referrer ON re_deals (referral_vendor_id) WHERE referral_vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS re_deals_by_closing ON re_deals (closing_transaction_id)
        WHERE closing_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS re_deals_by_receipt ON re_deals (commission_received_transaction_id)
        WHERE commission_received_transaction_id IS NOT NULL;
      ALTER TABLE re_deals ADD COLUMN IF NOT EXISTS difference_transaction_id INTEGER REFERENCES transactions;
      CREATE INDEX IF NOT EXISTS re_deals_by_difference ON re_deals (difference_transaction_id)
        WHERE difference_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS re_deals_by_creator ON re_deals (created_by) WHERE created_by IS NOT NULL;`,
    tables: { re_deals: { calledAs: ['deal'] } },
  },
  {
    name: 'properties and leases',
    run: `
      CREATE TABLE IF NOT EXISTS pm_properties (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        address TEXT,
        property_dimension_value_id INTEGER REFERENCES tracking_dimension_values ON DELETE SET NULL,
        owner_customer_id INTEGER REFERENCES customers,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        UNIQUE (company_id, name)
      );
      CREATE INDEX IF NOT EXISTS pm_properties_by_value ON pm_properties (property_dimension_value_id)
        WHERE property_dimension_value_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pm_properties_by_owner ON pm_properties (owner_customer_id)
        WHERE owner_customer_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS pm_units (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        property_id INTEGER NOT NULL REFERENCES pm_properties,
        unit_label TEXT NOT NULL,
        UNIQUE (property_id, unit_label)
      );
      CREATE INDEX IF NOT EXISTS pm_units_by_company ON pm_units (company_id);

      CREATE TABLE IF NOT EXISTS pm_leases (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        unit_id INTEGER NOT NULL REFERENCES pm_units,
        tenant_customer_id INTEGER NOT NULL REFERENCES customers,
        rent_amount DECIMAL(15,2) NOT NULL CHECK (rent_amount >= 0),
        rent_due_day INTEGER NOT NULL DEFAULT 1 CHECK (rent_due_day BETWEEN 1 AND 31), -- where a month has no such day, its last
        lease_start DATE NOT NULL,
        lease_end DATE,
        security_deposit_amount DECIMAL(15,2) NOT NULL DEFAULT 0 CHECK (security_deposit_amount >= 0),
        notes TEXT,
        status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'ended')),
        moved_out_date DATE,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS pm_leases_by_company ON pm_leases (company_id, status);
      CREATE INDEX IF NOT EXISTS pm_leases_by_unit ON pm_leases (unit_id);
      CREATE INDEX IF NOT EXISTS pm_leases_by_tenant ON pm_leases (tenant_customer_id);
      CREATE INDEX IF NOT EXISTS pm_leases_by_creator ON pm_leases (created_by) WHERE created_by IS NOT NULL;
      CREATE UNIQUE INDEX IF NOT EXISTS pm_leases_active ON pm_leases (unit_id) WHERE status = 'active';

      -- A lease is billed once for a month. A deleted invoice frees it.
      CREATE TABLE IF NOT EXISTS pm_rent_invoices (
        invoice_id INTEGER PRIMARY KEY REFERENCES invoices ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        lease_id INTEGER NOT NULL REFERENCES pm_leases,
        billed_month DATE NOT NULL, -- its first day
        UNIQUE (lease_id, billed_month)
      );
      CREATE INDEX IF NOT EXISTS pm_rent_invoices_by_company ON pm_rent_invoices (company_id);

      ALTER TABLE trust_ledger_entries ADD COLUMN IF NOT EXISTS lease_id INTEGER REFERENCES pm_leases;
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_lease ON trust_ledger_entries (lease_id)
        INCLUDE (trust_account_id, signed_amount) WHERE lease_id IS NOT NULL;`,
    tables: { pm_leases: { calledAs: ['lease'] } },
  },
];
