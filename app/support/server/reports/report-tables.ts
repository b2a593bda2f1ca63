// The tables of the support store. It is a database of its own, so they stand outside of the areas' schema and are
// brought up to date whenever a server starts that has such a store.
import { hasSupportStore, withSupportStore } from '../../../frame/server/health/support-store.ts';

/** Every statement may run again. The columns that are added belong to automatic reports, which came later. */
export const reportTables = `
  CREATE TABLE IF NOT EXISTS bug_reports (
    id SERIAL PRIMARY KEY,
    contact_email VARCHAR(255) NOT NULL,
    contact_name VARCHAR(255),
    subject VARCHAR(500) NOT NULL,
    description TEXT NOT NULL,
    severity VARCHAR(50) DEFAULT 'normal',
    category VARCHAR(100) DEFAULT 'general',
    app_version VARCHAR(50),
    os_info VARCHAR(255),
    steps_to_reproduce TEXT,
    expected_behavior TEXT,
    actual_behavior TEXT,
    screenshot_url TEXT,
    status VARCHAR(50) DEFAULT 'new',
    admin_notes TEXT,
    response_sent BOOLEAN DEFAULT false,
    resolved_at TIMESTAMPTZ,
    created_at TIMESTAMPTZ DEFAULT now(),
    updated_at TIMESTAMPTZ DEFAULT now()
  );
  ALTER TABLE bug_reports
    ADD COLUMN IF NOT EXISTS report_type VARCHAR(20) DEFAULT 'manual',
    ADD COLUMN IF NOT EXISTS error_hash VARCHAR(64),
    ADD COLUMN IF NOT EXISTS occurrence_count INTEGER DEFAULT 1,
    ADD COLUMN IF NOT EXISTS last_occurred_at TIMESTAMPTZ,
    ADD COLUMN IF NOT EXISTS is_auto_suppressed BOOLEAN DEFAULT false,
    ADD COLUMN IF NOT EXISTS console_logs TEXT,
    ADD COLUMN IF NOT EXISTS stack_trace TEXT,
    ADD COLUMN IF NOT EXISTS url_path VARCHAR(500),
    ADD COLUMN IF NOT EXISTS user_agent TEXT,
    ADD COLUMN IF NOT EXISTS app_brand TEXT;
  CREATE INDEX IF NOT EXISTS idx_bug_reports_error_hash ON bug_reports (error_hash);
  CREATE INDEX IF NOT EXISTS idx_bug_reports_report_type ON bug_reports (report_type);
  -- Apart from the reports, so that lists never read them.
  CREATE TABLE IF NOT EXISTS bug_report_pictures (
    report_id INTEGER PRIMARY KEY REFERENCES bug_reports (id) ON DELETE CASCADE,
    content BYTEA NOT NULL
  );`;

/** Answers whether the tables are there. */
export async function ensureBugReportsTable(): Promise<boolean> {
  try {
    await withSupportStore((store) => store.query(reportTables));
    console.log('✓ bug_reports table ready (with auto-reporting columns)');
    return true;
  } catch (error) {
    console.error('Failed to create bug_reports table:', error);
    return false;
  }
}

/** At the server's start, which doesn't wait for it. */
export function prepareSupportStore(): void {
  if (hasSupportStore()) void ensureBugReportsTable();
}
