// Matters of law firms, what their timekeepers cost, and the money that clients have in trust. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Sections build on each other, so their order matters: costs refer to ledger rows, ledgers to
 * matters. Matters and conflict checks refer to each other, so `conflict_check_id` is added once
 * both tables exist. Every statement can run again on a database that already has its tables.
 * `signed_amount` is computed by the database: a deposit of 100 counts 100, a disbursement of 40
 * counts -40, a voided row 0. The triggers on `invoice_items` keep `billed_on_invoice_id`: a bill
 * is freed only when no other line of that invoice names it, and taken only if neither billed nor
 * reimbursed.
 */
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
  {
    name: 'conflict checks and histories of matters',
    run: `
      CREATE TABLE IF NOT EXISTS conflict_check_records (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        search_query TEXT NOT NULL,
        prospective_client_name TEXT,
        results_count INTEGER NOT NULL,
        results_summary JSONB NOT NULL, -- what was found, as it stood then
        performed_by INTEGER REFERENCES users ON DELETE SET NULL,
        performed_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        cleared_for_engagement BOOLEAN, -- empty until somebody decides
        cleared_notes TEXT,
        linked_customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        linked_matter_id INTEGER REFERENCES matters ON DELETE SET NULL
      );
      CREATE INDEX IF NOT EXISTS conflict_check_records_by_time ON conflict_check_records (company_id, performed_at);
      CREATE INDEX IF NOT EXISTS conflict_check_records_by_user ON conflict_check_records (performed_by)
        WHERE performed_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS conflict_check_records_by_customer ON conflict_check_records (linked_customer_id)
        WHERE linked_customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS conflict_check_records_by_matter ON conflict_check_records (linked_matter_id)
        WHERE linked_matter_id IS NOT NULL;

      ALTER TABLE matters ADD COLUMN IF NOT EXISTS conflict_check_id INTEGER REFERENCES conflict_check_records;
      CREATE INDEX IF NOT EXISTS matters_by_check ON matters (conflict_check_id) WHERE conflict_check_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS matters_by_opening ON matters (company_id, opened_date);

      CREATE TABLE IF NOT EXISTS matter_status_history (
        id SERIAL PRIMARY KEY,
        matter_id INTEGER NOT NULL REFERENCES matters ON DELETE CASCADE,
        old_status TEXT,
        new_status TEXT NOT NULL,
        changed_by INTEGER REFERENCES users ON DELETE SET NULL,
        changed_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        notes TEXT
      );
      CREATE INDEX IF NOT EXISTS matter_status_history_by_matter ON matter_status_history (matter_id, changed_at);
      CREATE INDEX IF NOT EXISTS matter_status_history_by_user ON matter_status_history (changed_by)
        WHERE changed_by IS NOT NULL;

      CREATE INDEX IF NOT EXISTS time_entries_unbilled ON time_entries (matter_id)
        INCLUDE (hours, total_amount, hourly_rate) WHERE matter_id IS NOT NULL AND billable AND NOT invoiced;

      ALTER TABLE invoices ADD COLUMN IF NOT EXISTS matter_id INTEGER REFERENCES matters;
      CREATE INDEX IF NOT EXISTS invoices_by_matter ON invoices (matter_id) WHERE matter_id IS NOT NULL;
      ALTER TABLE transactions ADD COLUMN IF NOT EXISTS matter_id INTEGER REFERENCES matters;
      CREATE INDEX IF NOT EXISTS transactions_by_matter ON transactions (matter_id) WHERE matter_id IS NOT NULL;`,
  },
  {
    name: "clients' ledgers",
    run: `
      -- One row for each movement of a client's money. Rows are only ever voided.
      CREATE TABLE IF NOT EXISTS trust_ledger_entries (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        posting_id INTEGER NOT NULL REFERENCES trust_ledger_entries, -- the first row of those that were posted together
        trust_account_id INTEGER NOT NULL REFERENCES accounts,
        customer_id INTEGER NOT NULL REFERENCES customers,
        matter_id INTEGER REFERENCES matters, -- empty for what the client holds for no matter
        entry_date DATE NOT NULL,
        entry_type TEXT NOT NULL CHECK (entry_type IN (
          'deposit', 'transfer_in', 'adjustment', 'disbursement', 'refund_to_client', 'transfer_to_operating', 'transfer_out')),
        amount DECIMAL(15,2) NOT NULL CHECK (amount <> 0),
        related_transaction_id INTEGER REFERENCES transactions,
        related_invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL,
        check_number TEXT,
        reference_number TEXT,
        source_of_funds TEXT,
        payee TEXT,
        memo TEXT,
        notice_method TEXT, -- how the client hears of a withdrawal
        voided BOOLEAN NOT NULL DEFAULT FALSE,
        voided_at TIMESTAMPTZ,
        voided_by INTEGER REFERENCES users ON DELETE SET NULL,
        void_reason TEXT,
        signed_amount DECIMAL(15,2) NOT NULL GENERATED ALWAYS AS (CASE
          WHEN voided THEN 0
          WHEN entry_type IN ('deposit', 'transfer_in', 'adjustment') THEN amount
          ELSE -amount
        END) STORED, -- what every balance sums
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_company ON trust_ledger_entries (company_id);
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_posting ON trust_ledger_entries (posting_id);
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_account
        ON trust_ledger_entries (trust_account_id, entry_date) INCLUDE (customer_id, signed_amount);
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_client
        ON trust_ledger_entries (customer_id, trust_account_id, entry_date) INCLUDE (matter_id, signed_amount);
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_matter
        ON trust_ledger_entries (matter_id) INCLUDE (signed_amount) WHERE matter_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS trust_ledger_adjustments
        ON trust_ledger_entries (trust_account_id) INCLUDE (customer_id, signed_amount) WHERE entry_type = 'adjustment';
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_transaction ON trust_ledger_entries (related_transaction_id)
        WHERE related_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_invoice ON trust_ledger_entries (related_invoice_id)
        WHERE related_invoice_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_voider ON trust_ledger_entries (voided_by)
        WHERE voided_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS trust_ledger_entries_by_creator ON trust_ledger_entries (created_by)
        WHERE created_by IS NOT NULL;

      CREATE OR REPLACE VIEW v_trust_client_balances AS
        SELECT company_id, trust_account_id, customer_id, matter_id,
          sum(signed_amount) AS balance, max(entry_date) AS last_activity_date
        FROM trust_ledger_entries GROUP BY company_id, trust_account_id, customer_id, matter_id;

      CREATE TABLE IF NOT EXISTS trust_three_way_reconciliations (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        trust_account_id INTEGER NOT NULL REFERENCES accounts,
        rec_as_of_date DATE NOT NULL,
        bank_statement_balance DECIMAL(15,2) NOT NULL,
        outstanding_deposits DECIMAL(15,2) NOT NULL DEFAULT 0,
        outstanding_checks DECIMAL(15,2) NOT NULL DEFAULT 0,
        other_adjustments DECIMAL(15,2) NOT NULL DEFAULT 0,
        book_balance DECIMAL(15,2) NOT NULL,
        subledger_sum DECIMAL(15,2) NOT NULL,
        variance DECIMAL(15,2) NOT NULL, -- the largest difference between any two of the three
        is_balanced BOOLEAN NOT NULL,
        variance_explanation TEXT,
        reconciled_by INTEGER REFERENCES users ON DELETE SET NULL,
        reconciled_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        signed_off_by INTEGER REFERENCES users ON DELETE SET NULL, -- empty for a remote accountant too
        signed_off_at TIMESTAMPTZ,
        signoff_notes TEXT
      );
      CREATE INDEX IF NOT EXISTS trust_reconciliations_by_date
        ON trust_three_way_reconciliations (company_id, rec_as_of_date);
      CREATE INDEX IF NOT EXISTS trust_reconciliations_by_account ON trust_three_way_reconciliations (trust_account_id);
      CREATE INDEX IF NOT EXISTS trust_reconciliations_by_user ON trust_three_way_reconciliations (reconciled_by)
        WHERE reconciled_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS trust_reconciliations_by_signer ON trust_three_way_reconciliations (signed_off_by)
        WHERE signed_off_by IS NOT NULL;

      ALTER TABLE customer_payments ADD COLUMN IF NOT EXISTS trust_posting_id INTEGER REFERENCES trust_ledger_entries;
      CREATE INDEX IF NOT EXISTS customer_payments_by_trust_posting ON customer_payments (trust_posting_id)
        WHERE trust_posting_id IS NOT NULL;`,
    tables: {
      trust_ledger_entries: { calledAs: ['trust posting'] },
    },
  },
  {
    name: 'costs of matters',
    run: `
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS soft_cost_markup_percent NUMERIC;
      CREATE INDEX IF NOT EXISTS bills_by_matter ON bills (matter_id) WHERE matter_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS contingency_recoveries (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        matter_id INTEGER NOT NULL REFERENCES matters,
        recovery_date DATE NOT NULL,
        gross_recovery DECIMAL(15,2) NOT NULL,
        case_costs_reimbursed DECIMAL(15,2) NOT NULL,
        firm_fee DECIMAL(15,2) NOT NULL,
        client_net DECIMAL(15,2) NOT NULL,
        settlement_held_in_trust BOOLEAN NOT NULL DEFAULT TRUE,
        status TEXT NOT NULL DEFAULT 'pending', -- 'distributed' while its posting stands
        distribution_date DATE,
        client_check_number TEXT,
        trust_posting_id INTEGER REFERENCES trust_ledger_entries,
        notes TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS contingency_recoveries_by_company ON contingency_recoveries (company_id);
      CREATE INDEX IF NOT EXISTS contingency_recoveries_by_matter ON contingency_recoveries (matter_id);
      CREATE INDEX IF NOT EXISTS contingency_recoveries_by_posting ON contingency_recoveries (trust_posting_id)
        WHERE trust_posting_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS contingency_recoveries_by_creator ON contingency_recoveries (created_by)
        WHERE created_by IS NOT NULL;

      -- The bills whose amounts a recovery gives back to the firm.
      CREATE TABLE IF NOT EXISTS contingency_recovery_costs (
        recovery_id INTEGER NOT NULL REFERENCES contingency_recoveries ON DELETE CASCADE,
        bill_id INTEGER NOT NULL REFERENCES bills ON DELETE CASCADE,
        amount DECIMAL(15,2) NOT NULL,
        PRIMARY KEY (recovery_id, bill_id)
      );
      CREATE INDEX IF NOT EXISTS contingency_recovery_costs_by_bill ON contingency_recovery_costs (bill_id);

      ALTER TABLE bills
        ADD COLUMN IF NOT EXISTS reimbursed_by_recovery_id INTEGER REFERENCES contingency_recoveries ON DELETE SET NULL;
      CREATE INDEX IF NOT EXISTS bills_by_recovery ON bills (reimbursed_by_recovery_id)
        WHERE reimbursed_by_recovery_id IS NOT NULL;

      -- A cost is billed as long as a line of its invoice says so. At once, not at the commit: bills are locked before accounts.
      ALTER TABLE invoice_items ADD COLUMN IF NOT EXISTS cost_bill_id INTEGER REFERENCES bills ON DELETE SET NULL;
      CREATE INDEX IF NOT EXISTS invoice_items_by_cost ON invoice_items (cost_bill_id) WHERE cost_bill_id IS NOT NULL;
      CREATE OR REPLACE FUNCTION tie_billed_costs() RETURNS trigger LANGUAGE plpgsql AS $$
      BEGIN
        IF TG_OP <> 'INSERT' THEN
          UPDATE bills SET billed_on_invoice_id = NULL
          WHERE id = OLD.cost_bill_id AND billed_on_invoice_id = OLD.invoice_id AND NOT EXISTS (
            SELECT FROM invoice_items WHERE cost_bill_id = OLD.cost_bill_id AND invoice_id = OLD.invoice_id);
        END IF;
        IF TG_OP <> 'DELETE' THEN
          UPDATE bills SET billed_on_invoice_id = NEW.invoice_id
          WHERE id = NEW.cost_bill_id AND company_id = NEW.company_id AND billed_on_invoice_id IS NULL
            AND reimbursed_by_recovery_id IS NULL;
        END IF;
        RETURN NULL;
      END $$;
      CREATE OR REPLACE TRIGGER tie_new_costs AFTER INSERT ON invoice_items
        FOR EACH ROW WHEN (NEW.cost_bill_id IS NOT NULL) EXECUTE FUNCTION tie_billed_costs();
      CREATE OR REPLACE TRIGGER tie_changed_costs AFTER UPDATE OF cost_bill_id ON invoice_items
        FOR EACH ROW WHEN (OLD.cost_bill_id IS DISTINCT FROM NEW.cost_bill_id) EXECUTE FUNCTION tie_billed_costs();
      CREATE OR REPLACE TRIGGER free_costs AFTER DELETE ON invoice_items
        FOR EACH ROW WHEN (OLD.cost_bill_id IS NOT NULL) EXECUTE FUNCTION tie_billed_costs();`,
    tables: {
      invoice_items: { ids: { cost_bill_id: 'bills' } },
    },
  },
];
