/*
 * Creates the two tables behind accrual schedules. One holds each schedule with its progress, the
 * other a row per posted period that links it to its journal entry and, once taken back, to the
 * reversing entry. Deleting a journal entry removes its posting row, while deleting a reversing
 * entry only empties the link. The SQL can run again on a database that has the tables already.
 * Companies, accounts, users and transactions must exist before it, because the foreign keys refer
 * to them.
 */
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * The missing `last_failure` column is what shows that `auto_post` has not been reset yet. Adding
 * the column and switching `auto_post` off happen in one block, so later runs skip both and leave
 * the users' choices alone; a column added elsewhere first would skip the reset. In a new database
 * the block runs on an empty table, and new schedules get the default TRUE. Accounts have no ON
 * DELETE rule, so one that a schedule uses can't be deleted. `inCopies` gives FALSE for
 * `auto_post`, so that a copy doesn't post by itself.
 */
export const accrualSchema: SchemaSection = {
  name: 'accrual schedules',
  run: `
    CREATE TABLE IF NOT EXISTS accrual_schedules (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      schedule_name TEXT NOT NULL,
      schedule_type TEXT NOT NULL,
      source_account_id INTEGER NOT NULL REFERENCES accounts,
      target_account_id INTEGER NOT NULL REFERENCES accounts,
      total_amount DECIMAL(15,2) NOT NULL,
      per_period_amount DECIMAL(15,2) NOT NULL,
      periods_total INTEGER NOT NULL,
      periods_posted INTEGER NOT NULL DEFAULT 0,
      frequency TEXT NOT NULL DEFAULT 'monthly',
      start_date DATE NOT NULL,
      end_date DATE,
      next_accrual_date DATE NOT NULL,
      description TEXT,
      auto_post BOOLEAN NOT NULL DEFAULT TRUE,
      is_active BOOLEAN NOT NULL DEFAULT TRUE,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    -- Before schedules went on by themselves, nobody had chosen what stood in auto_post.
    DO $$ BEGIN
      IF NOT EXISTS (
        SELECT FROM information_schema.columns
        WHERE table_schema = current_schema AND table_name = 'accrual_schedules' AND column_name = 'last_failure'
      ) THEN
        ALTER TABLE accrual_schedules ADD COLUMN last_failure TEXT; -- why the latest period is not posted yet
        UPDATE accrual_schedules SET auto_post = FALSE;
      END IF;
    END $$;
    CREATE INDEX IF NOT EXISTS accrual_schedules_by_company ON accrual_schedules (company_id);
    CREATE INDEX IF NOT EXISTS accrual_schedules_by_source ON accrual_schedules (source_account_id);
    CREATE INDEX IF NOT EXISTS accrual_schedules_by_target ON accrual_schedules (target_account_id);
    CREATE INDEX IF NOT EXISTS accrual_schedules_by_creator ON accrual_schedules (created_by) WHERE created_by IS NOT NULL;

    -- The entries are ordinary ones, which people may void or delete: what still counts is looked up here.
    CREATE TABLE IF NOT EXISTS accrual_postings (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      accrual_schedule_id INTEGER NOT NULL REFERENCES accrual_schedules ON DELETE CASCADE,
      period INTEGER NOT NULL,
      transaction_id INTEGER NOT NULL REFERENCES transactions ON DELETE CASCADE,
      reversal_id INTEGER REFERENCES transactions ON DELETE SET NULL -- the entry that takes it back
    );
    CREATE INDEX IF NOT EXISTS accrual_postings_by_company ON accrual_postings (company_id);
    CREATE INDEX IF NOT EXISTS accrual_postings_by_schedule ON accrual_postings (accrual_schedule_id, id);
    CREATE INDEX IF NOT EXISTS accrual_postings_by_entry ON accrual_postings (transaction_id);
    CREATE INDEX IF NOT EXISTS accrual_postings_by_reversal ON accrual_postings (reversal_id) WHERE reversal_id IS NOT NULL;`,
  tables: { accrual_schedules: { inCopies: { auto_post: 'FALSE' } } },
};
