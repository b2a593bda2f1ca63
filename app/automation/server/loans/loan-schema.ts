/*
 * Creates the tables for loans and for their schedules, with one row for each payment, planned or
 * recorded. The loan row holds the terms and what is owed now; the schedule rows hold how each
 * payment splits and, once paid, which entry belongs to it. Recording a payment changes both
 * tables, so their balances have to move together.
 */
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Needs the tables of companies, accounts and transactions to be there, as it refers to them.
 * Deleting a loan takes its schedule along. Deleting an account or an entry just clears the link,
 * so code that reads these columns has to expect null. New schedule rows count on the defaults:
 * unpaid and without extra principal. IF NOT EXISTS leaves a table that is there as it is, so a
 * column added here doesn't reach it.
 */
export const loanSchema: SchemaSection = {
  name: 'loans',
  run: `
    CREATE TABLE IF NOT EXISTS loans (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      loan_name VARCHAR(255) NOT NULL,
      loan_type VARCHAR(50) DEFAULT 'term',
      lender_name VARCHAR(255),
      original_amount DECIMAL(15,2) NOT NULL,
      current_balance DECIMAL(15,2) NOT NULL, -- the principal that is still owed
      annual_interest_rate DECIMAL(7,4) NOT NULL, -- percent
      term_months INTEGER NOT NULL,
      start_date DATE NOT NULL,
      first_payment_date DATE NOT NULL,
      payment_frequency VARCHAR(20) DEFAULT 'monthly',
      monthly_payment DECIMAL(15,2),
      liability_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      interest_expense_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      payment_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      status VARCHAR(20) DEFAULT 'active', -- or 'paid_off', or 'defaulted'
      notes TEXT,
      created_at TIMESTAMPTZ DEFAULT now(),
      updated_at TIMESTAMPTZ DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS loans_by_company ON loans (company_id);
    CREATE INDEX IF NOT EXISTS loans_by_liability ON loans (liability_account_id) WHERE liability_account_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS loans_by_interest ON loans (interest_expense_account_id)
      WHERE interest_expense_account_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS loans_by_payment ON loans (payment_account_id) WHERE payment_account_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS loan_amortization (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      loan_id INTEGER NOT NULL REFERENCES loans ON DELETE CASCADE,
      payment_number INTEGER NOT NULL,
      payment_date DATE NOT NULL,
      payment_amount DECIMAL(15,2) NOT NULL,
      principal_amount DECIMAL(15,2) NOT NULL,
      interest_amount DECIMAL(15,2) NOT NULL,
      extra_principal DECIMAL(15,2) DEFAULT 0, -- paid beyond the schedule
      remaining_balance DECIMAL(15,2) NOT NULL,
      is_paid BOOLEAN DEFAULT FALSE,
      transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
      paid_date DATE,
      created_at TIMESTAMPTZ DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS loan_amortization_by_loan ON loan_amortization (loan_id);
    CREATE INDEX IF NOT EXISTS loan_amortization_by_company ON loan_amortization (company_id);
    CREATE INDEX IF NOT EXISTS loan_amortization_by_entry ON loan_amortization (transaction_id)
      WHERE transaction_id IS NOT NULL;`,
};
