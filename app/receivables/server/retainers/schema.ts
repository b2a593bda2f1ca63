/*
 * Lays down the two tables behind retainers: one row for each agreement with its running balance
 * and totals, and one row for each deposit or draw. The running figures are stored and not summed
 * up from the moves, so code that writes a move has to update the retainer in the same
 * transaction. The statements refer to companies, customers, users and invoices, which must exist
 * before they run.
 */
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * The retainers' table comes first because the moves refer to it. IF NOT EXISTS lets the section
 * run again without harm to the data, but it also means that a column added inside CREATE TABLE
 * never reaches a database that already has the table; that takes an ALTER TABLE. Deleting a
 * retainer deletes its moves. A customer with retainers can't be deleted, since that reference has
 * no ON DELETE rule. The partial indexes leave out rows whose reference is empty.
 */
export const retainerSchema: SchemaSection = {
  name: 'retainers',
  run: `
    CREATE TABLE IF NOT EXISTS client_retainers (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      customer_id INTEGER NOT NULL REFERENCES customers,
      retainer_name TEXT NOT NULL,
      retainer_amount DECIMAL(15,2) NOT NULL,
      billing_frequency TEXT NOT NULL DEFAULT 'monthly',
      balance DECIMAL(15,2) NOT NULL DEFAULT 0,
      total_collected DECIMAL(15,2) NOT NULL DEFAULT 0,
      total_drawn DECIMAL(15,2) NOT NULL DEFAULT 0,
      auto_replenish BOOLEAN NOT NULL DEFAULT FALSE,
      replenish_threshold DECIMAL(15,2),
      start_date DATE NOT NULL,
      next_billing_date DATE,
      status TEXT NOT NULL DEFAULT 'active', -- or 'paused', or 'completed'
      notes TEXT,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS client_retainers_by_company ON client_retainers (company_id);
    CREATE INDEX IF NOT EXISTS client_retainers_by_customer ON client_retainers (customer_id);
    CREATE INDEX IF NOT EXISTS client_retainers_by_user ON client_retainers (created_by) WHERE created_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS retainer_transactions (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      retainer_id INTEGER NOT NULL REFERENCES client_retainers ON DELETE CASCADE,
      transaction_type TEXT NOT NULL, -- 'deposit' or 'draw'
      amount DECIMAL(15,2) NOT NULL,
      description TEXT NOT NULL,
      invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL, -- what a draw was for
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS retainer_transactions_by_company ON retainer_transactions (company_id);
    CREATE INDEX IF NOT EXISTS retainer_transactions_by_retainer ON retainer_transactions (retainer_id);
    CREATE INDEX IF NOT EXISTS retainer_transactions_by_invoice ON retainer_transactions (invoice_id)
      WHERE invoice_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS retainer_transactions_by_user ON retainer_transactions (created_by)
      WHERE created_by IS NOT NULL;`,
};
