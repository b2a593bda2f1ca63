import { query } from '../../app/frame/server/database.ts';

/** Gives the test database the table of the maker's support store, which no installation has in its own. */
export async function createSupportStore(): Promise<void> {
  await query(
    `CREATE TABLE bug_reports (
       id SERIAL PRIMARY KEY, contact_email TEXT NOT NULL, contact_name TEXT, subject TEXT NOT NULL,
       description TEXT NOT NULL, severity TEXT, category TEXT, report_type TEXT, error_hash TEXT, url_path TEXT,
       app_brand TEXT, occurrence_count INTEGER DEFAULT 1, last_occurred_at TIMESTAMPTZ,
       created_at TIMESTAMPTZ DEFAULT now()
     )`,
  );
}
