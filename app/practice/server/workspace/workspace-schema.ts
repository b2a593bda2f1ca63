// What accountants keep beside the books of their clients. Most of it is one user's own and none of the client's business,
// so it never moves with a company.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Spread or used whole for the tables whose rows carry their owner in user_id, and a table may add
 * to it, as client_notes does with ids and vpn_connections with encrypted. The column named by
 * private must exist in the table that uses this object. client_documents belongs to its owner
 * through note_id, and accountant_messages has a sender and a recipient instead of a user_id, so
 * both take the plain string. The const assertion keeps the literal types, which would otherwise
 * widen to string.
 */
const ownRecords = { kind: 'not transferable', private: 'user_id' } as const;

/**
 * Statements in a section run from top to bottom, and the order matters: client_notes precedes
 * client_documents and working_paper_folders precedes working_papers, because a foreign key needs
 * its target. The unique index on system template names must exist before the INSERT, since ON
 * CONFLICT DO NOTHING relies on it to skip the five templates on a second run. It covers system
 * rows alone, so users may reuse those names. IF NOT EXISTS also means that a column added to a
 * CREATE TABLE here does not reach a table that already exists. Deleting a company empties
 * company_id in templates but removes notes, tasks and papers.
 */
export const workspaceSchema: SchemaSection[] = [
  {
    name: 'templates for adjusting entries',
    run: `
      CREATE TABLE IF NOT EXISTS adjusting_entry_templates (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies ON DELETE SET NULL, -- in whose books it was written; it serves all of them
        user_id INTEGER REFERENCES users ON DELETE CASCADE, -- empty for those of the system
        template_name TEXT,
        template_type TEXT NOT NULL DEFAULT 'adjusting_entry',
        description TEXT,
        category TEXT,
        template_data JSONB,
        is_system_template BOOLEAN NOT NULL DEFAULT FALSE,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS adjusting_entry_templates_by_user ON adjusting_entry_templates (user_id);
      CREATE INDEX IF NOT EXISTS adjusting_entry_templates_by_company ON adjusting_entry_templates (company_id)
        WHERE company_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS adjusting_entry_templates_by_author ON adjusting_entry_templates (created_by)
        WHERE created_by IS NOT NULL;
      CREATE UNIQUE INDEX IF NOT EXISTS adjusting_entry_templates_of_system ON adjusting_entry_templates (template_name)
        WHERE is_system_template;
      -- Their accounts are those of a new company's chart, where it has them.
      INSERT INTO adjusting_entry_templates (template_name, description, category, is_system_template, template_data)
      SELECT name, description, category, TRUE, jsonb_build_object('entries', jsonb_build_array(
        jsonb_build_object('account_name', debited, 'debit', '{amount}', 'credit', ''),
        jsonb_build_object('account_name', credited, 'debit', '', 'credit', '{amount}')))
      FROM (VALUES
        ('Monthly Depreciation', 'One month of what fixed assets lose in value', 'depreciation',
          'Depreciation', 'Accumulated Depreciation'),
        ('Prepaid Expense Amortization', 'The share of a prepaid insurance that belongs to this month', 'deferrals',
          'Insurance', 'Prepaid Expenses'),
        ('Accrued Revenue', 'Services rendered that are not invoiced yet', 'accruals', 'Accrued Revenue', 'Services'),
        ('Accrued Expenses', 'Wages of this month that are paid in the next one', 'accruals',
          'Salaries and Wages', 'Payroll Liabilities'),
        ('Bad Debt Expense', 'Receivables that will probably not be paid', 'adjustments',
          'Bad Debt Expense', 'Allowance for Doubtful Accounts')
      ) AS template (name, description, category, debited, credited)
      ON CONFLICT DO NOTHING;`,
    tables: { adjusting_entry_templates: ownRecords },
  },
  {
    name: 'notes and tasks of accountants',
    run: `
      CREATE TABLE IF NOT EXISTS client_notes (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
        note_category TEXT,
        note_text TEXT,
        reference_type TEXT,
        reference_id INTEGER,
        tags TEXT[] NOT NULL DEFAULT '{}',
        is_resolved BOOLEAN NOT NULL DEFAULT FALSE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS client_notes_by_user ON client_notes (user_id);
      CREATE INDEX IF NOT EXISTS client_notes_by_company ON client_notes (company_id);

      CREATE TABLE IF NOT EXISTS client_documents (
        id SERIAL PRIMARY KEY,
        note_id INTEGER NOT NULL REFERENCES client_notes ON DELETE CASCADE,
        file_name TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS client_documents_by_note ON client_documents (note_id);

      CREATE TABLE IF NOT EXISTS accountant_tasks (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
        task_name TEXT,
        task_type TEXT,
        frequency TEXT,
        due_date DATE,
        status TEXT,
        checklist_items JSONB NOT NULL DEFAULT '[]',
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS accountant_tasks_by_user ON accountant_tasks (user_id);
      CREATE INDEX IF NOT EXISTS accountant_tasks_by_company ON accountant_tasks (company_id);`,
    tables: {
      client_notes: { ...ownRecords, ids: { reference_id: null } },
      client_documents: 'not transferable',
      accountant_tasks: ownRecords,
    },
  },
  {
    name: 'review of entries',
    run: `
      -- Finds what is new in all companies at once. Unlike an ordinary index it costs postings nothing.
      CREATE INDEX IF NOT EXISTS transactions_by_creation ON transactions USING brin (created_at);
      CREATE INDEX IF NOT EXISTS transactions_flagged ON transactions (company_id) WHERE review_status = 'flagged';`,
  },
  {
    name: 'records of a practice',
    run: `
      CREATE TABLE IF NOT EXISTS vpn_connections (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
        connection_name TEXT,
        vpn_type TEXT,
        vpn_server TEXT,
        vpn_port INTEGER,
        vpn_username TEXT,
        vpn_password_encrypted TEXT,
        vpn_config TEXT, -- may hold private keys
        notes TEXT,
        status TEXT,
        last_connected TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS vpn_connections_by_user ON vpn_connections (user_id);
      CREATE INDEX IF NOT EXISTS vpn_connections_by_company ON vpn_connections (company_id);

      CREATE TABLE IF NOT EXISTS working_paper_folders (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
        folder_name TEXT,
        parent_folder_id INTEGER REFERENCES working_paper_folders ON DELETE CASCADE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS working_paper_folders_by_user ON working_paper_folders (user_id);
      CREATE INDEX IF NOT EXISTS working_paper_folders_by_company ON working_paper_folders (company_id);
      CREATE INDEX IF NOT EXISTS working_paper_folders_by_parent ON working_paper_folders (parent_folder_id);
      CREATE TABLE IF NOT EXISTS working_papers (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
        folder_id INTEGER REFERENCES working_paper_folders ON DELETE CASCADE,
        paper_name TEXT,
        uploaded_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS working_papers_by_user ON working_papers (user_id);
      CREATE INDEX IF NOT EXISTS working_papers_by_company ON working_papers (company_id);
      CREATE INDEX IF NOT EXISTS working_papers_by_folder ON working_papers (folder_id);

      CREATE TABLE IF NOT EXISTS tax_planning_data (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        tax_year INTEGER NOT NULL,
        taxable_income DECIMAL(15,2),
        estimated_tax DECIMAL(15,2),
        total_deductions DECIMAL(15,2),
        effective_rate DECIMAL(7,2), -- percent
        deductions JSONB,
        projections JSONB,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, tax_year)
      );

      CREATE TABLE IF NOT EXISTS accountant_messages (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        from_user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
        to_user_id INTEGER REFERENCES users ON DELETE CASCADE, -- empty: everybody who belongs to the company
        subject TEXT,
        message_text TEXT,
        parent_message_id INTEGER REFERENCES accountant_messages ON DELETE SET NULL,
        is_read BOOLEAN NOT NULL DEFAULT FALSE,
        read_at TIMESTAMPTZ,
        sent_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS accountant_messages_by_company ON accountant_messages (company_id, sent_at);
      CREATE INDEX IF NOT EXISTS accountant_messages_by_sender ON accountant_messages (from_user_id);
      CREATE INDEX IF NOT EXISTS accountant_messages_by_recipient ON accountant_messages (to_user_id);
      CREATE INDEX IF NOT EXISTS accountant_messages_by_parent ON accountant_messages (parent_message_id)
        WHERE parent_message_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS accountant_time_entries (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
        entry_date DATE,
        hours DECIMAL(8,2),
        description TEXT,
        hourly_rate DECIMAL(15,2),
        is_billed BOOLEAN DEFAULT FALSE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS accountant_time_entries_by_user ON accountant_time_entries (user_id);
      CREATE INDEX IF NOT EXISTS accountant_time_entries_by_company ON accountant_time_entries (company_id);`,
    tables: {
      vpn_connections: { ...ownRecords, encrypted: ['vpn_config'] },
      working_paper_folders: ownRecords,
      working_papers: ownRecords,
      accountant_messages: 'not transferable',
      accountant_time_entries: ownRecords,
    },
  },
];
