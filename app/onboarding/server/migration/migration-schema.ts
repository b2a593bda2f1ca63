// Migrations that the maker's team does for the customer. A company that moves as a file leaves its job behind: the copy would
// open a second one.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * The statements run in order, as later tables refer to `white_glove_jobs` and
 * `white_glove_files`, and they can run again on a database that already has them. Uniqueness
 * carries the main rules: one job per company, one import per file and part, one baseline amount
 * per job, kind and line. Deleting a company or job takes its files, baseline and reports along,
 * but deleting a file only empties `source_file_id`, so the compared amount survives. The check on
 * `id` keeps the configuration to a single row. `sent_invitation_id` has no foreign key; only
 * `tables` names its target.
 */
export const migrationSchema: SchemaSection = {
  name: 'assisted migrations',
  run: `
    CREATE TABLE IF NOT EXISTS white_glove_jobs (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL UNIQUE REFERENCES companies ON DELETE CASCADE,
      status TEXT NOT NULL DEFAULT 'intake', -- 'uploaded', 'submitted', 'in_progress', 'delivered'
      platform TEXT,
      cutover_date DATE,
      history_depth TEXT,
      record_detail TEXT,
      connected_systems TEXT,
      customer_notes TEXT,
      through_date DATE,
      start_by DATE,
      submitted_at TIMESTAMPTZ,
      started_at TIMESTAMPTZ,
      delivered_at TIMESTAMPTZ,
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      ticket_id TEXT,
      ticket_key UUID NOT NULL DEFAULT gen_random_uuid() -- the service opens one ticket for it, however often it is asked
    );
    ALTER TABLE white_glove_jobs
      ADD COLUMN IF NOT EXISTS sent_invitation_id INTEGER; -- the access that the team has heard of
    CREATE INDEX IF NOT EXISTS white_glove_jobs_by_creator ON white_glove_jobs (created_by) WHERE created_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS white_glove_files (
      id SERIAL PRIMARY KEY,
      job_id INTEGER NOT NULL REFERENCES white_glove_jobs ON DELETE CASCADE,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      file_kind TEXT NOT NULL,
      original_name TEXT NOT NULL,
      stored_path TEXT NOT NULL, -- within the folder of such files
      size_bytes BIGINT NOT NULL,
      uploaded_by INTEGER REFERENCES users ON DELETE SET NULL,
      uploaded_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS white_glove_files_by_job ON white_glove_files (job_id);
    CREATE INDEX IF NOT EXISTS white_glove_files_by_company ON white_glove_files (company_id);
    CREATE INDEX IF NOT EXISTS white_glove_files_by_uploader ON white_glove_files (uploaded_by)
      WHERE uploaded_by IS NOT NULL;

    -- One file may hold several lists, each of which is imported once.
    CREATE TABLE IF NOT EXISTS white_glove_imports (
      file_id INTEGER NOT NULL REFERENCES white_glove_files ON DELETE CASCADE,
      part TEXT NOT NULL,
      worked_on_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      outcome JSONB, -- empty while the import runs
      PRIMARY KEY (file_id, part)
    );

    ALTER TABLE white_glove_imports ADD COLUMN IF NOT EXISTS asked TEXT; -- a digest of what was asked for

    CREATE TABLE IF NOT EXISTS white_glove_config (
      id INTEGER PRIMARY KEY CHECK (id = 1),
      booking_from DATE,
      max_concurrent INTEGER DEFAULT 5
    );

    CREATE TABLE IF NOT EXISTS white_glove_baseline (
      id SERIAL PRIMARY KEY,
      job_id INTEGER NOT NULL REFERENCES white_glove_jobs ON DELETE CASCADE,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      check_kind TEXT NOT NULL,
      line_key VARCHAR(255) NOT NULL,
      label VARCHAR(255),
      amount DECIMAL(15,2) NOT NULL,
      explanation TEXT,
      source_file_id INTEGER REFERENCES white_glove_files ON DELETE SET NULL,
      UNIQUE (job_id, check_kind, line_key)
    );
    CREATE INDEX IF NOT EXISTS white_glove_baseline_by_company ON white_glove_baseline (company_id);
    CREATE INDEX IF NOT EXISTS white_glove_baseline_by_file ON white_glove_baseline (source_file_id)
      WHERE source_file_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS white_glove_tieout (
      id SERIAL PRIMARY KEY,
      job_id INTEGER NOT NULL REFERENCES white_glove_jobs ON DELETE CASCADE,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      passed BOOLEAN NOT NULL,
      payload JSONB NOT NULL,
      generated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS white_glove_tieout_by_job ON white_glove_tieout (job_id, generated_at DESC);
    CREATE INDEX IF NOT EXISTS white_glove_tieout_by_company ON white_glove_tieout (company_id);`,
  tables: {
    white_glove_jobs: { kind: 'not transferable', ids: { sent_invitation_id: 'accountant_invitations' } },
    white_glove_files: 'not transferable',
    white_glove_imports: 'not transferable',
    white_glove_config: 'installation',
    white_glove_baseline: 'not transferable',
    white_glove_tieout: 'not transferable',
  },
};
