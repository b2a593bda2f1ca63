// Trips that agents sold for suppliers, and the runs in which agents are paid. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * The order counts: the last section alters travel_bookings and refers to commission_payout_runs,
 * so both must exist before it. Statements use IF NOT EXISTS or IF EXISTS and can run again;
 * columns added by ALTER TABLE also reach tables already there. Deleting a journal entry only
 * clears the links of bookings and runs, but removes its rows in travel_booking_entries. A run
 * cannot be deleted while a booking points to it, as that reference has no delete rule. An
 * imported entry can be 'earned' for one booking only, yet 'received' or 'paid' for several.
 */
export const schema: SchemaSection[] = [
  {
    name: 'travel bookings',
    run: `
      CREATE TABLE IF NOT EXISTS travel_bookings (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers,
        sales_rep_id INTEGER REFERENCES sales_reps,
        supplier_value_id INTEGER REFERENCES tracking_dimension_values,
        booking_reference TEXT,
        travel_start DATE,
        travel_end DATE,
        commission_period DATE, -- the first day of its month
        gross_trip_cost DECIMAL(15,2),
        commissionable_amount DECIMAL(15,2),
        commission_amount DECIMAL(15,2),
        agent_commission_percent DECIMAL(5,2),
        status TEXT NOT NULL DEFAULT 'booked', -- then 'commission_received', then 'paid'; or 'void'
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      -- In the order of the list.
      CREATE INDEX IF NOT EXISTS travel_bookings_by_start
        ON travel_bookings (company_id, travel_start DESC NULLS LAST, created_at DESC);
      DROP INDEX IF EXISTS travel_bookings_by_company;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_customer ON travel_bookings (customer_id)
        WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_rep ON travel_bookings (sales_rep_id)
        WHERE sales_rep_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_supplier ON travel_bookings (supplier_value_id)
        WHERE supplier_value_id IS NOT NULL;`,
  },
  {
    name: 'supplier commission rates',
    run: `
      CREATE TABLE IF NOT EXISTS supplier_commission_rates (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        supplier_value_id INTEGER NOT NULL REFERENCES tracking_dimension_values ON DELETE CASCADE,
        default_commission_percent DECIMAL(5,2),
        notes TEXT,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, supplier_value_id)
      );
      CREATE INDEX IF NOT EXISTS supplier_commission_rates_by_supplier ON supplier_commission_rates (supplier_value_id);`,
  },
  {
    name: 'commission payout runs',
    run: `
      CREATE TABLE IF NOT EXISTS commission_payout_runs (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        sales_rep_id INTEGER NOT NULL REFERENCES sales_reps,
        period_start DATE, -- the months of travel from which the bookings were taken
        period_end DATE,
        payment_date DATE NOT NULL,
        bank_account_id INTEGER NOT NULL REFERENCES accounts,
        payment_method TEXT,
        reference_number TEXT,
        notes TEXT,
        base_payout DECIMAL(15,2) NOT NULL,
        adjustments_total DECIMAL(15,2) NOT NULL,
        total_payout DECIMAL(15,2) NOT NULL,
        transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        status TEXT NOT NULL DEFAULT 'paid', -- or 'voided'
        voided_at TIMESTAMPTZ,
        voided_by_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS commission_payout_runs_by_date ON commission_payout_runs (company_id, payment_date);
      CREATE INDEX IF NOT EXISTS commission_payout_runs_by_rep ON commission_payout_runs (sales_rep_id);
      CREATE INDEX IF NOT EXISTS commission_payout_runs_by_account ON commission_payout_runs (bank_account_id);
      CREATE INDEX IF NOT EXISTS commission_payout_runs_by_entry ON commission_payout_runs (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS commission_payout_runs_by_voider ON commission_payout_runs (voided_by_user_id)
        WHERE voided_by_user_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS commission_payout_run_adjustments (
        id SERIAL PRIMARY KEY,
        run_id INTEGER NOT NULL REFERENCES commission_payout_runs ON DELETE CASCADE,
        description TEXT NOT NULL,
        amount DECIMAL(15,2) NOT NULL, -- above 0 adds to the payment
        expense_account_id INTEGER REFERENCES accounts
      );
      CREATE INDEX IF NOT EXISTS commission_payout_run_adjustments_by_run ON commission_payout_run_adjustments (run_id);
      CREATE INDEX IF NOT EXISTS commission_payout_run_adjustments_by_account
        ON commission_payout_run_adjustments (expense_account_id) WHERE expense_account_id IS NOT NULL;`,
  },
  {
    name: 'money of travel bookings',
    run: `
      ALTER TABLE travel_bookings
        ADD COLUMN IF NOT EXISTS commission_received_date DATE,
        ADD COLUMN IF NOT EXISTS commission_paid_date DATE,
        ADD COLUMN IF NOT EXISTS booked_commission DECIMAL(15,2), -- what it was before the supplier's payment was entered
        ADD COLUMN IF NOT EXISTS transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS commission_receipt_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS commission_payout_run_id INTEGER REFERENCES commission_payout_runs,
        ADD COLUMN IF NOT EXISTS books_differ BOOLEAN NOT NULL DEFAULT FALSE, -- the journal could not follow an edit
        ADD COLUMN IF NOT EXISTS synthesized_from_import BOOLEAN NOT NULL DEFAULT FALSE,
        ADD COLUMN IF NOT EXISTS synthesis_batch_id INTEGER REFERENCES qb_import_batches ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS source_receipt_id INTEGER REFERENCES receipts ON DELETE SET NULL;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_entry ON travel_bookings (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_commission_receipt
        ON travel_bookings (commission_receipt_transaction_id) WHERE commission_receipt_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_run ON travel_bookings (commission_payout_run_id)
        WHERE commission_payout_run_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_batch ON travel_bookings (synthesis_batch_id)
        WHERE synthesis_batch_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_document ON travel_bookings (source_receipt_id)
        WHERE source_receipt_id IS NOT NULL;

      -- The imported entries behind a booking that was made of them.
      CREATE TABLE IF NOT EXISTS travel_booking_entries (
        booking_id INTEGER NOT NULL REFERENCES travel_bookings ON DELETE CASCADE,
        transaction_id INTEGER NOT NULL REFERENCES transactions ON DELETE CASCADE,
        role TEXT NOT NULL, -- 'earned', 'received' or 'paid': one check may have paid many
        PRIMARY KEY (booking_id, transaction_id, role)
      );
      CREATE INDEX IF NOT EXISTS travel_booking_entries_by_entry ON travel_booking_entries (transaction_id);
      CREATE UNIQUE INDEX IF NOT EXISTS travel_booking_entries_earned_once
        ON travel_booking_entries (transaction_id) WHERE role = 'earned';`,
  },
];
