/*
 * Declares the tables of the demo as one section of SQL, together with how each is treated in a
 * transfer. A told story lies in demo_stories, one row for each of its companies, and is copied
 * into sandboxes. A row of demo_pool goes from 'ready' to 'handed out', collects the keys of its
 * stories and becomes whole once it has all of them. Visits, errors in logging them and the days
 * of posted statistics have tables of their own.
 */
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Since everything is created with IF NOT EXISTS, a repeated run changes nothing, but a column
 * added to a CREATE TABLE here doesn't reach a table that exists already. Deleting a user takes
 * the pool row along, whereas deleting its first company only empties company_id, and takeSandbox
 * passes over such rows. The primary key on day allows one row for a date. A new table needs its
 * entry under tables, too, as the five here have.
 */
export const schema: SchemaSection[] = [
  {
    name: 'Hosted demo',
    run: `
      -- Companies whose story was told today, put aside: all that visitors get are copies of these.
      CREATE TABLE IF NOT EXISTS demo_stories (
        company_id INTEGER PRIMARY KEY REFERENCES companies (id) ON DELETE CASCADE,
        story TEXT NOT NULL,
        place INTEGER NOT NULL DEFAULT 0, -- of several companies that one story is about
        told_on DATE NOT NULL,
        is_shared BOOLEAN NOT NULL DEFAULT false, -- the shared account has this telling
        UNIQUE (story, place)
      );
      -- One sandbox each. The companies are those that its user has created.
      CREATE TABLE IF NOT EXISTS demo_pool (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies (id) ON DELETE SET NULL,
        user_id INTEGER NOT NULL UNIQUE REFERENCES users (id) ON DELETE CASCADE,
        state TEXT NOT NULL CHECK (state IN ('ready', 'handed out')),
        stories TEXT[] NOT NULL DEFAULT '{}', -- whose companies it has already
        is_whole BOOLEAN NOT NULL DEFAULT false,
        made_on DATE NOT NULL,
        handed_out_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS demo_pool_company ON demo_pool (company_id);
      -- Both hold their moments in UTC, whatever zone the database has.
      CREATE TABLE IF NOT EXISTS demo_sessions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies (id) ON DELETE CASCADE, -- empty: visits outlive their sandbox
        ip_address TEXT,
        brand TEXT,
        referrer TEXT,
        user_agent TEXT,
        created_at TIMESTAMP NOT NULL DEFAULT (now() AT TIME ZONE 'UTC')
      );
      CREATE INDEX IF NOT EXISTS demo_sessions_created ON demo_sessions (created_at);
      CREATE INDEX IF NOT EXISTS demo_sessions_ip ON demo_sessions (ip_address);
      CREATE INDEX IF NOT EXISTS demo_sessions_company ON demo_sessions (company_id) WHERE company_id IS NOT NULL;
      CREATE TABLE IF NOT EXISTS demo_session_log_errors (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies (id) ON DELETE CASCADE,
        error_code TEXT,
        error_message TEXT,
        error_detail TEXT,
        attempted_ip TEXT,
        attempted_brand TEXT,
        created_at TIMESTAMP NOT NULL DEFAULT (now() AT TIME ZONE 'UTC')
      );
      CREATE TABLE IF NOT EXISTS demo_statistics_posts (day DATE PRIMARY KEY);
      CREATE INDEX IF NOT EXISTS demo_session_log_errors_company ON demo_session_log_errors (company_id)
        WHERE company_id IS NOT NULL;`,
    tables: {
      demo_stories: 'not transferable',
      demo_pool: 'not transferable',
      demo_sessions: 'not transferable',
      demo_session_log_errors: 'not transferable',
      demo_statistics_posts: 'installation',
    },
  },
];
