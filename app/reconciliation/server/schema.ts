// One row for each attempt to prove an account against one of its statements. What was ticked stands on the journal lines.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Each statement has IF NOT EXISTS, so it can run again without harm, but a column edited here
 * doesn't change a table that already exists. A session is open while completed_at is null;
 * completion sets that and the status in one UPDATE, and is_balanced stays null until then.
 * Deleting a company or an account takes its sessions along, while deleting a user only empties
 * reconciled_by. A line's is_reconciled is 0, 1 for ticked or 2 for reconciled, so the last index
 * holds the first two; a query can use it only if its condition implies is_reconciled < 2, as = 1
 * does.
 */
export const schema: SchemaSection[] = [
  {
    name: 'reconciliation sessions',
    run: `
      -- Balances are debits less credits whatever the account's type: a card on which money is owed stands below zero.
      CREATE TABLE IF NOT EXISTS reconciliation_sessions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
        reconciliation_date DATE NOT NULL,
        statement_date DATE NOT NULL,
        statement_balance DECIMAL(15,2) NOT NULL,
        beginning_balance DECIMAL(15,2) NOT NULL, -- what the books said when the session was started
        starting_balance DECIMAL(15,2) NOT NULL,
        ending_balance DECIMAL(15,2) NOT NULL, -- the statement's, and from completion on what was cleared
        difference DECIMAL(15,2) NOT NULL,
        status TEXT NOT NULL DEFAULT 'in_progress' CHECK (status IN ('in_progress', 'completed')),
        is_balanced BOOLEAN,
        reconciled_by INTEGER REFERENCES users ON DELETE SET NULL,
        session_name TEXT,
        session_date DATE,
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        completed_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS reconciliation_sessions_by_company ON reconciliation_sessions (company_id, statement_date);
      CREATE INDEX IF NOT EXISTS reconciliation_sessions_by_account ON reconciliation_sessions (account_id, statement_date);
      CREATE INDEX IF NOT EXISTS reconciliation_sessions_by_user ON reconciliation_sessions (reconciled_by)
        WHERE reconciled_by IS NOT NULL;

      -- Finds the lines of a session. New lines carry no mark, so postings pay nothing for it.
      CREATE INDEX IF NOT EXISTS transaction_entries_by_mark ON transaction_entries (company_id, reconciliation_batch_id)
        WHERE reconciliation_batch_id IS NOT NULL;
      -- Of an account with 500,000 lines few are open. It costs postings about a fiftieth.
      CREATE INDEX IF NOT EXISTS transaction_entries_open ON transaction_entries (account_id) WHERE is_reconciled < 2;`,
    tables: {
      transaction_entries: { ids: { reconciliation_batch_id: 'reconciliation_sessions' } },
    },
  },
];
