// Groups of companies, their runs with pairs and eliminations, and transfers between companies. A group is its owner's and
// spans companies, so none of this moves with one of them.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Documents keep the partner of their customer or vendor from the day on which they are written. Those that were there
 * before their party had one get it now, and from here on with it: whoever makes a group has billed each other before.
 */
const stampDocuments = (table: string, party: string): string => `
  UPDATE ${table} document SET intercompany_partner_company_id = party.intercompany_partner_company_id
  FROM ${party}s party
  WHERE party.id = document.${party}_id AND party.intercompany_partner_company_id IS NOT NULL
    AND document.intercompany_partner_company_id IS NULL;

  CREATE OR REPLACE FUNCTION ${table}_take_partner() RETURNS trigger LANGUAGE plpgsql AS $$
  BEGIN
    UPDATE ${table} SET intercompany_partner_company_id = NEW.intercompany_partner_company_id
    WHERE ${party}_id = NEW.id AND intercompany_partner_company_id IS NULL;
    RETURN NULL;
  END $$;
  CREATE OR REPLACE TRIGGER ${table}_take_partner AFTER UPDATE OF intercompany_partner_company_id ON ${party}s
    FOR EACH ROW WHEN (OLD.intercompany_partner_company_id IS NULL AND NEW.intercompany_partner_company_id IS NOT NULL)
    EXECUTE FUNCTION ${table}_take_partner();`;

/**
 * Sections and tables stand in the order of their references: groups before runs, pairs before
 * entries, entries before lines. The statements can be run again, but IF NOT EXISTS passes over a
 * table that is there, so a column added to its text doesn't reach it. Deleting a group takes its
 * runs, pairs and entries along. Deleting a company removes its entry lines, and the trigger then
 * removes the whole entries, with the lines of the others. Transfers only lose the reference, so
 * their record outlives a company, a user or a journal entry.
 */
export const schema: SchemaSection[] = [
  {
    name: 'partners of older documents',
    run: stampDocuments('invoices', 'customer') + stampDocuments('bills', 'vendor'),
  },
  {
    name: 'consolidation groups',
    run: `
      CREATE TABLE IF NOT EXISTS consolidation_groups (
        id SERIAL PRIMARY KEY,
        name TEXT NOT NULL,
        owner_user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE, -- nobody else sees the group
        parent_company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE, -- is a member, too
        group_type TEXT NOT NULL DEFAULT 'standard', -- 'government_entity' for the funds of a government
        reporting_currency VARCHAR(3) NOT NULL DEFAULT 'USD',
        match_amount_tolerance DECIMAL(15,2) NOT NULL DEFAULT 1.00,
        match_date_window_days INTEGER NOT NULL DEFAULT 7,
        fund_accounting_enabled BOOLEAN NOT NULL DEFAULT FALSE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS consolidation_groups_by_owner ON consolidation_groups (owner_user_id);
      CREATE INDEX IF NOT EXISTS consolidation_groups_by_parent ON consolidation_groups (parent_company_id);

      CREATE TABLE IF NOT EXISTS consolidation_group_members (
        id SERIAL PRIMARY KEY,
        group_id INTEGER NOT NULL REFERENCES consolidation_groups ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        ownership_pct DECIMAL(5,2) NOT NULL DEFAULT 100,
        acquired_date DATE,
        UNIQUE (group_id, company_id)
      );
      CREATE INDEX IF NOT EXISTS consolidation_group_members_by_company ON consolidation_group_members (company_id);`,
    tables: {
      consolidation_groups: 'not transferable',
      consolidation_group_members: 'not transferable',
    },
  },
  {
    name: 'consolidation runs',
    run: `
      CREATE TABLE IF NOT EXISTS consolidation_runs (
        id SERIAL PRIMARY KEY,
        group_id INTEGER NOT NULL REFERENCES consolidation_groups ON DELETE CASCADE,
        period_start DATE NOT NULL,
        period_end DATE NOT NULL,
        status TEXT NOT NULL DEFAULT 'draft', -- 'scanned', 'posted' or 'locked' later
        notes TEXT,
        posted_at TIMESTAMPTZ,
        posted_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS consolidation_runs_by_group ON consolidation_runs (group_id);
      CREATE INDEX IF NOT EXISTS consolidation_runs_by_poster ON consolidation_runs (posted_by)
        WHERE posted_by IS NOT NULL;

      -- An invoice of a and the bill that b has for it. Figures and numbers are those of the scan.
      CREATE TABLE IF NOT EXISTS consolidation_match_pairs (
        id SERIAL PRIMARY KEY,
        run_id INTEGER NOT NULL REFERENCES consolidation_runs ON DELETE CASCADE,
        a_company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        a_source_type TEXT NOT NULL DEFAULT 'invoice',
        a_source_id INTEGER NOT NULL,
        b_company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        b_source_type TEXT NOT NULL DEFAULT 'bill',
        b_source_id INTEGER NOT NULL,
        number_a TEXT,
        number_b TEXT,
        date_a DATE NOT NULL,
        date_b DATE NOT NULL,
        amount_a DECIMAL(15,2) NOT NULL, -- both in US dollars
        amount_b DECIMAL(15,2) NOT NULL,
        is_discrepancy BOOLEAN NOT NULL DEFAULT FALSE, -- the amounts differ, but by no more than the group tolerates
        UNIQUE (run_id, a_source_id),
        UNIQUE (run_id, b_source_id)
      );
      CREATE INDEX IF NOT EXISTS consolidation_match_pairs_by_seller ON consolidation_match_pairs (a_company_id);
      CREATE INDEX IF NOT EXISTS consolidation_match_pairs_by_buyer ON consolidation_match_pairs (b_company_id);

      CREATE TABLE IF NOT EXISTS elimination_entries (
        id SERIAL PRIMARY KEY,
        run_id INTEGER NOT NULL REFERENCES consolidation_runs ON DELETE CASCADE,
        pair_id INTEGER REFERENCES consolidation_match_pairs ON DELETE CASCADE, -- empty for entries made by hand
        description TEXT,
        entry_type TEXT NOT NULL,
        is_approved BOOLEAN NOT NULL DEFAULT FALSE,
        approved_by INTEGER REFERENCES users ON DELETE SET NULL,
        approved_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS elimination_entries_by_run ON elimination_entries (run_id);
      CREATE INDEX IF NOT EXISTS elimination_entries_by_pair ON elimination_entries (pair_id) WHERE pair_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS elimination_entries_by_approver ON elimination_entries (approved_by)
        WHERE approved_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS elimination_entry_lines (
        id SERIAL PRIMARY KEY,
        entry_id INTEGER NOT NULL REFERENCES elimination_entries ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
        debit DECIMAL(15,2) NOT NULL DEFAULT 0,
        credit DECIMAL(15,2) NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS elimination_entry_lines_by_entry ON elimination_entry_lines (entry_id);
      CREATE INDEX IF NOT EXISTS elimination_entry_lines_by_company ON elimination_entry_lines (company_id);
      CREATE INDEX IF NOT EXISTS elimination_entry_lines_by_account ON elimination_entry_lines (account_id);

      -- When a company or an account is deleted, whatever it had with others goes whole: half an entry doesn't balance.
      CREATE OR REPLACE FUNCTION elimination_entries_stay_whole() RETURNS trigger LANGUAGE plpgsql AS $$
      BEGIN
        DELETE FROM elimination_entries WHERE id IN (SELECT entry_id FROM gone);
        RETURN NULL;
      END $$;
      CREATE OR REPLACE TRIGGER elimination_entries_stay_whole AFTER DELETE ON elimination_entry_lines
        REFERENCING OLD TABLE AS gone FOR EACH STATEMENT EXECUTE FUNCTION elimination_entries_stay_whole();`,
    tables: {
      consolidation_runs: 'not transferable',
      consolidation_match_pairs: 'not transferable',
      elimination_entries: 'not transferable',
      elimination_entry_lines: 'not transferable',
    },
  },
  {
    name: 'transfers between companies',
    run: `
      -- Owns the entry on either side, so that nobody changes one of them alone.
      CREATE TABLE IF NOT EXISTS intercompany_transfers (
        id SERIAL PRIMARY KEY,
        source_company_id INTEGER REFERENCES companies ON DELETE SET NULL,
        source_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        dest_company_id INTEGER REFERENCES companies ON DELETE SET NULL,
        dest_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        transfer_date DATE NOT NULL,
        amount DECIMAL(15,2) NOT NULL,
        description TEXT,
        reference TEXT,
        voided_at TIMESTAMPTZ,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS intercompany_transfers_by_source ON intercompany_transfers (source_company_id)
        WHERE source_company_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS intercompany_transfers_by_destination ON intercompany_transfers (dest_company_id)
        WHERE dest_company_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS intercompany_transfers_by_source_entry ON intercompany_transfers (source_transaction_id)
        WHERE source_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS intercompany_transfers_by_dest_entry ON intercompany_transfers (dest_transaction_id)
        WHERE dest_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS intercompany_transfers_by_creator ON intercompany_transfers (created_by)
        WHERE created_by IS NOT NULL;`,
    tables: { intercompany_transfers: { kind: 'not transferable', ownsWhile: 'voided_at IS NULL' } },
  },
];
