// Revenue contracts: what was promised to customers, when it becomes revenue, and which invoices billed it.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Tables are created in the order of their references: contracts first, then obligations, then
 * entries, milestones and links that point at both. IF NOT EXISTS lets the text run again, but it
 * leaves an existing table as it is, so a later column needs an ALTER TABLE like the first
 * statement. Deleting a contract takes its dependent rows along, deleting an account only empties
 * the reference, and a customer with contracts cannot be deleted. The partial indexes on entries
 * serve only queries that ask for the same status, and their INCLUDE columns spare such queries a
 * visit to the table.
 */
export const revenueSchema: SchemaSection = {
  name: 'revenue contracts',
  run: `
    ALTER TABLE companies ADD COLUMN IF NOT EXISTS default_var_consideration_constraint_pct DECIMAL(5,2);

    CREATE TABLE IF NOT EXISTS revenue_contracts (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      customer_id INTEGER REFERENCES customers,
      contract_name TEXT NOT NULL,
      description TEXT,
      contract_value DECIMAL(15,2) NOT NULL,
      transaction_price DECIMAL(15,2), -- of the latest allocation; the contract value stands for an empty one
      recognition_method TEXT NOT NULL,
      frequency TEXT NOT NULL DEFAULT 'monthly',
      start_date DATE NOT NULL,
      end_date DATE, -- only contracts by milestones may have none
      deferred_revenue_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      revenue_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      status TEXT NOT NULL DEFAULT 'active',
      recognized_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
      periods_recognized INTEGER NOT NULL DEFAULT 0,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS revenue_contracts_by_company ON revenue_contracts (company_id, created_at);
    CREATE INDEX IF NOT EXISTS revenue_contracts_by_customer ON revenue_contracts (customer_id)
      WHERE customer_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS revenue_contracts_by_deferred ON revenue_contracts (deferred_revenue_account_id)
      WHERE deferred_revenue_account_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS revenue_contracts_by_revenue ON revenue_contracts (revenue_account_id)
      WHERE revenue_account_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS performance_obligations (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      contract_id INTEGER NOT NULL REFERENCES revenue_contracts ON DELETE CASCADE,
      holds_rest BOOLEAN NOT NULL DEFAULT FALSE, -- the contract's own: gets what the others leave of the price
      name TEXT NOT NULL,
      description TEXT,
      item_id INTEGER REFERENCES products ON DELETE SET NULL,
      ssp_amount DECIMAL(15,2) NOT NULL DEFAULT 0, -- what it costs when it is sold alone
      allocated_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
      recognition_method TEXT NOT NULL,
      start_date DATE,
      end_date DATE,
      delivery_date DATE,
      deferred_revenue_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      revenue_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      display_order INTEGER NOT NULL DEFAULT 0,
      status TEXT, -- empty or 'active', else 'cancelled'
      recognized_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS performance_obligations_by_contract ON performance_obligations (contract_id);
    CREATE INDEX IF NOT EXISTS performance_obligations_by_company ON performance_obligations (company_id);
    CREATE INDEX IF NOT EXISTS performance_obligations_by_item ON performance_obligations (item_id)
      WHERE item_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS performance_obligations_by_deferred ON performance_obligations (deferred_revenue_account_id)
      WHERE deferred_revenue_account_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS performance_obligations_by_revenue ON performance_obligations (revenue_account_id)
      WHERE revenue_account_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS revenue_recognition_entries (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      contract_id INTEGER NOT NULL REFERENCES revenue_contracts ON DELETE CASCADE,
      obligation_id INTEGER REFERENCES performance_obligations ON DELETE CASCADE,
      period_number INTEGER NOT NULL,
      period_end DATE, -- the day on which it is due; empty until that is known
      recognition_amount DECIMAL(15,2) NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending', -- or 'recognized', or 'cancelled'
      is_planned BOOLEAN NOT NULL DEFAULT TRUE, -- not so: corrections, reported progress, completions that were taken back
      recognized_date DATE,
      transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
      failure_reason TEXT, -- why the latest attempt to post it failed
      notes TEXT, -- the name of its milestone
      created_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS revenue_entries_by_contract ON revenue_recognition_entries (contract_id, period_number);
    CREATE INDEX IF NOT EXISTS revenue_entries_by_company ON revenue_recognition_entries (company_id);
    CREATE INDEX IF NOT EXISTS revenue_entries_by_obligation ON revenue_recognition_entries (obligation_id);
    -- Disclosures read hundreds of thousands of entries: these two hold what most of them need.
    CREATE INDEX IF NOT EXISTS revenue_entries_due ON revenue_recognition_entries (company_id, period_end, id)
      INCLUDE (contract_id, recognition_amount) WHERE status = 'pending';
    CREATE INDEX IF NOT EXISTS revenue_entries_recognized ON revenue_recognition_entries (company_id, recognized_date)
      INCLUDE (contract_id, recognition_amount) WHERE status = 'recognized';
    CREATE INDEX IF NOT EXISTS revenue_entries_by_posting ON revenue_recognition_entries (transaction_id)
      WHERE transaction_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS revenue_milestones (
      id SERIAL PRIMARY KEY,
      contract_id INTEGER NOT NULL REFERENCES revenue_contracts ON DELETE CASCADE,
      obligation_id INTEGER NOT NULL REFERENCES performance_obligations ON DELETE CASCADE,
      milestone_name TEXT NOT NULL,
      amount DECIMAL(15,2) NOT NULL,
      target_date DATE,
      display_order INTEGER NOT NULL DEFAULT 0,
      is_completed BOOLEAN NOT NULL DEFAULT FALSE,
      completed_date DATE
    );
    CREATE INDEX IF NOT EXISTS revenue_milestones_by_contract ON revenue_milestones (contract_id);
    CREATE INDEX IF NOT EXISTS revenue_milestones_by_obligation ON revenue_milestones (obligation_id);

    CREATE TABLE IF NOT EXISTS item_ssp_history (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      item_id INTEGER NOT NULL REFERENCES products ON DELETE CASCADE,
      ssp_amount DECIMAL(15,2) NOT NULL,
      ssp_method TEXT NOT NULL DEFAULT 'manual',
      effective_from DATE NOT NULL,
      effective_to DATE, -- empty while the price is open
      notes TEXT,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS item_ssp_history_by_item ON item_ssp_history (item_id, effective_from);
    CREATE INDEX IF NOT EXISTS item_ssp_history_by_company ON item_ssp_history (company_id);
    CREATE INDEX IF NOT EXISTS item_ssp_history_by_user ON item_ssp_history (created_by) WHERE created_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS contract_modifications (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      contract_id INTEGER NOT NULL REFERENCES revenue_contracts ON DELETE CASCADE,
      modification_date DATE NOT NULL,
      modification_type TEXT NOT NULL,
      treatment TEXT NOT NULL,
      recommended_treatment TEXT NOT NULL,
      before_snapshot JSONB NOT NULL,
      after_snapshot JSONB NOT NULL, -- holds applied_at as soon as the modification is applied
      description TEXT,
      is_approved BOOLEAN NOT NULL DEFAULT FALSE,
      approved_by INTEGER REFERENCES users ON DELETE SET NULL,
      approved_at TIMESTAMPTZ,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS contract_modifications_by_contract ON contract_modifications (contract_id);
    CREATE INDEX IF NOT EXISTS contract_modifications_by_company ON contract_modifications (company_id);
    CREATE INDEX IF NOT EXISTS contract_modifications_by_author ON contract_modifications (created_by)
      WHERE created_by IS NOT NULL;
    CREATE INDEX IF NOT EXISTS contract_modifications_by_approver ON contract_modifications (approved_by)
      WHERE approved_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS variable_consideration (
      id SERIAL PRIMARY KEY,
      contract_id INTEGER NOT NULL REFERENCES revenue_contracts ON DELETE CASCADE,
      obligation_id INTEGER REFERENCES performance_obligations ON DELETE SET NULL,
      consideration_type TEXT NOT NULL,
      estimation_method TEXT,
      estimated_amount DECIMAL(15,2) NOT NULL,
      constraint_pct DECIMAL(5,2) NOT NULL DEFAULT 0,
      constraint_amount DECIMAL(15,2) NOT NULL, -- what counts of the estimate
      notes TEXT,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS variable_consideration_by_contract ON variable_consideration (contract_id);
    CREATE INDEX IF NOT EXISTS variable_consideration_by_obligation ON variable_consideration (obligation_id)
      WHERE obligation_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS contract_invoice_links (
      id SERIAL PRIMARY KEY,
      contract_id INTEGER NOT NULL REFERENCES revenue_contracts ON DELETE CASCADE,
      invoice_id INTEGER NOT NULL REFERENCES invoices ON DELETE CASCADE,
      obligation_id INTEGER REFERENCES performance_obligations ON DELETE SET NULL,
      amount DECIMAL(15,2) NOT NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      UNIQUE (invoice_id, obligation_id)
    );
    CREATE INDEX IF NOT EXISTS contract_invoice_links_by_contract ON contract_invoice_links (contract_id);
    CREATE INDEX IF NOT EXISTS contract_invoice_links_by_obligation ON contract_invoice_links (obligation_id)
      WHERE obligation_id IS NOT NULL;`,
  tables: {
    performance_obligations: { calledAs: ['obligation'] },
    item_ssp_history: { ids: { item_id: 'products' } },
  },
};
