import type { SchemaSection } from '../../../frame/server/schema.ts';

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
};
