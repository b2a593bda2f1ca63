/*
 * Creates the tables behind the job list and its run history. The first holds the schedule and the
 * outcome of the latest run, the second a row for each run. A run starts as 'running', and
 * recordEnd in run-jobs.ts closes it and updates the job in one transaction.
 */
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * IF NOT EXISTS lets these statements run again, but a column added to CREATE TABLE doesn't reach
 * a table that exists already. The partial indexes match the queries for due jobs and for
 * unfinished runs, and UNIQUE keeps a company to one job of each type.
 */
export const jobSchema: SchemaSection = {
  name: 'Automated jobs',
  run: `
    CREATE TABLE IF NOT EXISTS automated_jobs (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      job_type TEXT NOT NULL,
      job_name TEXT NOT NULL,
      schedule_time TEXT NOT NULL DEFAULT '02:00', -- by the server's clock
      schedule_days TEXT NOT NULL DEFAULT 'daily', -- or 'weekly', or 'monthly'
      is_enabled BOOLEAN NOT NULL DEFAULT FALSE,
      config JSONB,
      next_run_at TIMESTAMPTZ,
      last_run_at TIMESTAMPTZ,
      last_run_status TEXT,
      last_run_message TEXT,
      run_count INTEGER NOT NULL DEFAULT 0,
      error_count INTEGER NOT NULL DEFAULT 0,
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      UNIQUE (company_id, job_type)
    );
    CREATE INDEX IF NOT EXISTS automated_jobs_due ON automated_jobs (next_run_at) WHERE is_enabled;

    CREATE TABLE IF NOT EXISTS automated_job_runs (
      id SERIAL PRIMARY KEY,
      job_id INTEGER NOT NULL REFERENCES automated_jobs ON DELETE CASCADE,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      status TEXT NOT NULL DEFAULT 'running', -- then 'success' or 'failed'
      started_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      completed_at TIMESTAMPTZ,
      message TEXT,
      details JSONB NOT NULL DEFAULT '{}'
    );
    CREATE INDEX IF NOT EXISTS automated_job_runs_by_job ON automated_job_runs (job_id, started_at);
    CREATE INDEX IF NOT EXISTS automated_job_runs_by_company ON automated_job_runs (company_id);
    CREATE INDEX IF NOT EXISTS automated_job_runs_unfinished ON automated_job_runs (job_id) WHERE status = 'running';`,
  // They write files on this computer and ask its banks, and go on doing so when a file replaces the company's books.
  tables: { automated_jobs: 'not transferable', automated_job_runs: 'not transferable' },
};
