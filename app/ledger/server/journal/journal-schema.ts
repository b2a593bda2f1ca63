// The tables on which every balance stands: the chart of accounts, the journal and the closings of fiscal years.
// All of their rows belong to a company.
import type { SchemaSection } from '../../../frame/server/schema.ts';
import { markPaySql } from './journal-view.ts';

/**
 * Declares the tables of accounts, journal entries with their lines, and year closings as named
 * sections of SQL. The statements can run again on a database that has them: tables, indexes and
 * added columns are made only where missing. Order matters, since trust columns extend accounts,
 * journal lines refer to accounts, and later sections extend transactions; companies, users,
 * classes and tracking_locations must exist before them. An account name is unique beneath its
 * parent. Accounts without a parent count as beneath 0, because a unique index takes NULLs as
 * different and would admit two top-level accounts called Cash in one company.
 */
export const accountSchema: SchemaSection = {
  name: 'accounts',
  run: `
    CREATE TABLE IF NOT EXISTS accounts (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      account_number VARCHAR(50),
      account_name TEXT NOT NULL,
      account_type TEXT NOT NULL,
      account_subtype VARCHAR(50),
      detail_type VARCHAR(100),
      parent_account_id INTEGER REFERENCES accounts,
      description TEXT,
      balance DECIMAL(15,2) NOT NULL DEFAULT 0, -- moved by the journal alone, just before each commit
      is_active BOOLEAN DEFAULT TRUE,
      is_bank_account BOOLEAN DEFAULT FALSE,
      display_order INTEGER DEFAULT 0,
      system_account_type TEXT,
      functional_classification TEXT DEFAULT 'none',
      tax_line TEXT,
      currency_code VARCHAR(3),
      bank_name TEXT,
      bank_account_number TEXT,
      last_reconciled_date DATE,
      reconciled_balance DECIMAL(15,2) DEFAULT 0,
      created_at TIMESTAMPTZ DEFAULT now(),
      updated_at TIMESTAMPTZ DEFAULT now()
    );
    -- Each posting writes the balances anew: the room lets a page keep them. With more of it, PostgreSQL would tidy a page up
    -- at each visit, and postings to many accounts would take longer.
    ALTER TABLE accounts SET (fillfactor = 80);
    -- Books are kept in US dollars, whatever currency the company's record names.
    ALTER TABLE accounts ALTER COLUMN currency_code SET DEFAULT 'USD';
    UPDATE accounts SET currency_code = 'USD' WHERE currency_code IS NULL;
    CREATE UNIQUE INDEX IF NOT EXISTS accounts_name_within_parent
      ON accounts (company_id, account_name, COALESCE(parent_account_id, 0));
    CREATE INDEX IF NOT EXISTS accounts_parent ON accounts (parent_account_id) WHERE parent_account_id IS NOT NULL;
  `,
};

/** Bank accounts that hold clients' money. */
export const trustAccountSchema: SchemaSection = {
  name: 'trust accounts',
  run: `
    ALTER TABLE accounts
      ADD COLUMN IF NOT EXISTS is_trust_account BOOLEAN NOT NULL DEFAULT FALSE,
      ADD COLUMN IF NOT EXISTS trust_regulatory_state VARCHAR(2), -- whose rules of professional conduct hold
      ADD COLUMN IF NOT EXISTS trust_bank_account_number TEXT,
      ADD COLUMN IF NOT EXISTS trust_liability_account_id INTEGER REFERENCES accounts, -- what is owed to the clients
      ADD COLUMN IF NOT EXISTS trust_opening_balance DECIMAL(15,2); -- what the account held when it became one
    CREATE UNIQUE INDEX IF NOT EXISTS accounts_by_trust_liability ON accounts (trust_liability_account_id)
      WHERE trust_liability_account_id IS NOT NULL;
  `,
};

/**
 * The section that makes the journal has to precede those for approvals, partner companies, pay,
 * texts and closings, which alter or refer to its tables. Deleting an entry deletes its lines,
 * while an account that still has lines cannot be deleted. If a reversing or closing entry goes,
 * the reference to it becomes empty and the row that held it stays. The CHECK admits a line of
 * 50.00 on one side or of 0.00 on both, but none with amounts on both sides or below 0. A line's
 * transaction_date is a copy, so whoever changes an entry's date must write it there too.
 */
export const journalSchema: SchemaSection[] = [
  {
    name: 'programs of non-profits',
    run: `
      CREATE TABLE IF NOT EXISTS nonprofit_programs (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        description TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS nonprofit_programs_by_company ON nonprofit_programs (company_id);
      ALTER TABLE accounts ADD COLUMN IF NOT EXISTS program_id INTEGER REFERENCES nonprofit_programs; -- which it is kept for
      CREATE INDEX IF NOT EXISTS accounts_by_program ON accounts (program_id) WHERE program_id IS NOT NULL;`,
    tables: {
      nonprofit_programs: { calledAs: ['program'] },
    },
  },
  {
    name: 'journal',
    run: `
      CREATE TABLE IF NOT EXISTS transactions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        transaction_date DATE NOT NULL,
        description TEXT,
        reference_number VARCHAR(100),
        transaction_type VARCHAR(100) DEFAULT 'General Journal',
        total_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        entity_type TEXT, -- the party of the whole entry
        entity_id INTEGER,
        class_id INTEGER REFERENCES classes,
        location_id INTEGER REFERENCES tracking_locations,
        owner_type TEXT, -- the record that posted the entry for itself and alone may change it
        owner_id INTEGER,
        is_voided BOOLEAN NOT NULL DEFAULT FALSE,
        void_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL, -- the entry that reverses this one
        reconciled BOOLEAN DEFAULT FALSE,
        print_later BOOLEAN NOT NULL DEFAULT FALSE, -- a check that waits for its number and its print
        review_status TEXT NOT NULL DEFAULT 'pending', -- what an accountant's review says: 'reviewed' or 'flagged' later
        reviewed_by INTEGER REFERENCES users ON DELETE SET NULL,
        reviewed_at TIMESTAMPTZ,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ DEFAULT now(),
        updated_at TIMESTAMPTZ
      );
      -- Of a check, as it was typed: it may be printed days later.
      ALTER TABLE transactions ADD COLUMN IF NOT EXISTS payee_address TEXT;
      CREATE INDEX IF NOT EXISTS transactions_by_date ON transactions (company_id, transaction_date, id);
      CREATE INDEX IF NOT EXISTS transactions_by_reference ON transactions (company_id, reference_number)
        WHERE reference_number IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_party ON transactions (entity_id, entity_type)
        WHERE entity_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_owner ON transactions (owner_id, owner_type) WHERE owner_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_class ON transactions (class_id) WHERE class_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_location ON transactions (location_id) WHERE location_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_reversal ON transactions (void_transaction_id)
        WHERE void_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_creator ON transactions (created_by) WHERE created_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_reviewer ON transactions (reviewed_by) WHERE reviewed_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_to_print ON transactions (company_id) WHERE print_later;

      CREATE TABLE IF NOT EXISTS transaction_entries (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL,
        transaction_id INTEGER NOT NULL REFERENCES transactions ON DELETE CASCADE,
        account_id INTEGER NOT NULL REFERENCES accounts,
        debit DECIMAL(15,2) NOT NULL DEFAULT 0,
        credit DECIMAL(15,2) NOT NULL DEFAULT 0,
        memo TEXT,
        transaction_date DATE NOT NULL, -- the entry's date once more: registers and reports read lines by account and date
        entity_type TEXT,
        entity_id INTEGER,
        entity_name TEXT,
        class_id INTEGER REFERENCES classes,
        location_id INTEGER REFERENCES tracking_locations,
        is_reconciled INTEGER NOT NULL DEFAULT 0, -- 1 ticked, 2 reconciled; written by bank reconciliation alone
        reconciled_date DATE,
        reconciliation_batch_id TEXT,
        CHECK (debit >= 0 AND credit >= 0 AND (debit = 0 OR credit = 0))
      );
      CREATE INDEX IF NOT EXISTS transaction_entries_by_entry ON transaction_entries (transaction_id);
      CREATE INDEX IF NOT EXISTS transaction_entries_by_account
        ON transaction_entries (account_id, transaction_date, id) INCLUDE (debit, credit);
      DROP INDEX IF EXISTS transaction_entries_by_party;
      CREATE INDEX IF NOT EXISTS transaction_entries_of_party
        ON transaction_entries (entity_id, entity_type, transaction_id) WHERE entity_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transaction_entries_by_class ON transaction_entries (class_id)
        WHERE class_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transaction_entries_by_location ON transaction_entries (location_id)
        WHERE location_id IS NOT NULL;
    `,
    tables: {
      transactions: { calledAs: ['voided transaction'] },
      transaction_entries: { foundBy: 'transaction_id' },
    },
  },
  {
    name: 'entry approvals',
    run: `
      ALTER TABLE transactions
        ADD COLUMN IF NOT EXISTS approval_status TEXT, -- 'pending', then 'approved' or 'rejected'; empty: nobody is asked
        ADD COLUMN IF NOT EXISTS approved_by INTEGER REFERENCES users ON DELETE SET NULL, -- who rejected, too
        ADD COLUMN IF NOT EXISTS approved_at TIMESTAMPTZ,
        ADD COLUMN IF NOT EXISTS approval_notes TEXT;
      CREATE INDEX IF NOT EXISTS transactions_by_approval ON transactions (company_id, approval_status, approved_at)
        WHERE approval_status IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_approver ON transactions (approved_by) WHERE approved_by IS NOT NULL;
      ALTER TABLE companies
        ADD COLUMN IF NOT EXISTS require_je_approval BOOLEAN NOT NULL DEFAULT FALSE,
        ADD COLUMN IF NOT EXISTS je_approval_min_role TEXT NOT NULL DEFAULT 'manager';`,
  },
  {
    name: 'entries between companies',
    run: `
      ALTER TABLE transactions
        ADD COLUMN IF NOT EXISTS intercompany_partner_company_id INTEGER REFERENCES companies ON DELETE SET NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_partner ON transactions (intercompany_partner_company_id)
        WHERE intercompany_partner_company_id IS NOT NULL;`,
  },
  {
    name: 'pay in the journal',
    run: `
      -- Both are empty but for payroll: how much of the entry moves on bank accounts, and whether the line does. No more
      -- is told to those who may not know what colleagues earn.
      ALTER TABLE transactions ADD COLUMN IF NOT EXISTS public_amount DECIMAL(15,2);
      ALTER TABLE transaction_entries ADD COLUMN IF NOT EXISTS is_public BOOLEAN;
      ${markPaySql('TRUE')};`,
  },
  {
    name: 'texts on journal lines',
    run: `
      -- A search looks through these lines of one company; without the index, through those of all. Only who asks for it in
      -- these words gets it: for the texts of a single entry, PostgreSQL would read it whole.
      CREATE INDEX IF NOT EXISTS transaction_entries_texts ON transaction_entries (company_id)
        WHERE COALESCE(memo, entity_name) IS NOT NULL;`,
  },
  {
    name: 'fiscal year closings',
    run: `
      CREATE TABLE IF NOT EXISTS fiscal_year_closings (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        fiscal_year_end DATE NOT NULL,
        covers_from DATE, -- the first day whose income the closing carried; empty: everything up to the year end
        net_income DECIMAL(15,2) NOT NULL DEFAULT 0,
        closing_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        closed_by INTEGER REFERENCES users ON DELETE SET NULL,
        closing_date TIMESTAMPTZ NOT NULL DEFAULT now(),
        notes TEXT
      );
      CREATE INDEX IF NOT EXISTS fiscal_year_closings_by_year ON fiscal_year_closings (company_id, fiscal_year_end);
      CREATE INDEX IF NOT EXISTS fiscal_year_closings_by_entry ON fiscal_year_closings (closing_transaction_id)
        WHERE closing_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS fiscal_year_closings_by_user ON fiscal_year_closings (closed_by)
        WHERE closed_by IS NOT NULL;

      -- Year ends whose closing a late posting took back. They can be closed again, wherever the company's years end by now.
      CREATE TABLE IF NOT EXISTS reopened_fiscal_years (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        fiscal_year_end DATE NOT NULL,
        PRIMARY KEY (company_id, fiscal_year_end)
      );

      -- Counts the closings made: a posting that began before one of them notices it at its end.
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS closings_made INTEGER NOT NULL DEFAULT 0;
    `,
    tables: {
      fiscal_year_closings: { calledAs: ['year closing', 'fiscal year'] },
    },
  },
];
