// Board packs, the editions that were made of them, and where they were shared.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * The tables stand in the order of their references: packs, editions, revisions. A pack has one
 * edition per period and an edition one revision per number, and both UNIQUE constraints hold even
 * when several requests generate at once. Deleting a pack takes its editions and revisions along.
 * IF NOT EXISTS leaves a table that is already there untouched, so a column added to the text
 * doesn't reach it that way. The CHECK lists have to agree with the choices that readSettings
 * accepts. The index on next_run_at holds just the packs that have a next run.
 */
export const packSchema: SchemaSection = {
  name: 'board packs',
  run: `
    CREATE TABLE IF NOT EXISTS board_packs (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      name VARCHAR(200) NOT NULL,
      template TEXT NOT NULL DEFAULT 'blank',
      period_type TEXT NOT NULL DEFAULT 'month' CHECK (period_type IN ('month', 'quarter', 'year', 'custom')),
      custom_start DATE,
      custom_end DATE,
      comparatives JSONB NOT NULL DEFAULT '[]',
      schedule_enabled BOOLEAN NOT NULL DEFAULT FALSE,
      frequency TEXT NOT NULL DEFAULT 'monthly' CHECK (frequency IN ('weekly', 'monthly', 'quarterly', 'yearly')),
      run_day INTEGER NOT NULL DEFAULT 10,
      run_time TEXT NOT NULL DEFAULT '08:00',
      period_offset INTEGER NOT NULL DEFAULT 1,
      reports JSONB NOT NULL DEFAULT '[]',
      ai_enabled BOOLEAN NOT NULL DEFAULT TRUE,
      ai_review_required BOOLEAN NOT NULL DEFAULT TRUE,
      commentary_enabled BOOLEAN NOT NULL DEFAULT FALSE,
      branding JSONB NOT NULL DEFAULT '{}',
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      next_run_at TIMESTAMPTZ, -- empty while it doesn't run by itself
      last_run_at TIMESTAMPTZ,
      last_run_status VARCHAR(10),
      last_run_error TEXT
    );
    CREATE INDEX IF NOT EXISTS board_packs_by_company ON board_packs (company_id);
    CREATE INDEX IF NOT EXISTS board_packs_by_creator ON board_packs (created_by) WHERE created_by IS NOT NULL;
    CREATE INDEX IF NOT EXISTS board_packs_due ON board_packs (next_run_at) WHERE next_run_at IS NOT NULL;

    CREATE TABLE IF NOT EXISTS board_pack_editions (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      pack_id INTEGER NOT NULL REFERENCES board_packs ON DELETE CASCADE,
      period_start DATE NOT NULL,
      period_end DATE NOT NULL,
      as_of_date DATE NOT NULL,
      latest_revision INTEGER NOT NULL DEFAULT 0,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      UNIQUE (pack_id, period_start, period_end)
    );
    CREATE INDEX IF NOT EXISTS board_pack_editions_by_company ON board_pack_editions (company_id);

    CREATE TABLE IF NOT EXISTS board_pack_revisions (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      pack_id INTEGER NOT NULL REFERENCES board_packs ON DELETE CASCADE,
      edition_id INTEGER NOT NULL REFERENCES board_pack_editions ON DELETE CASCADE,
      revision_no INTEGER NOT NULL,
      as_of_date DATE NOT NULL,
      generated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      generated_by INTEGER REFERENCES users ON DELETE SET NULL,
      data_fingerprint TEXT, -- of the rows as they are numbered here
      figures JSONB NOT NULL DEFAULT '{}',
      change_summary JSONB NOT NULL DEFAULT '[]',
      sections JSONB NOT NULL DEFAULT '[]',
      warnings JSONB NOT NULL DEFAULT '[]',
      ai_insights JSONB NOT NULL DEFAULT '[]',
      ai_reviewed_at TIMESTAMPTZ,
      commentary TEXT NOT NULL DEFAULT '',
      pack_snapshot JSONB NOT NULL DEFAULT '{}',
      snapshot_html TEXT NOT NULL DEFAULT '',
      UNIQUE (edition_id, revision_no)
    );
    CREATE INDEX IF NOT EXISTS board_pack_revisions_by_company ON board_pack_revisions (company_id);
    CREATE INDEX IF NOT EXISTS board_pack_revisions_latest ON board_pack_revisions (pack_id, generated_at, id);
    CREATE INDEX IF NOT EXISTS board_pack_revisions_by_author ON board_pack_revisions (generated_by)
      WHERE generated_by IS NOT NULL;`,
  tables: {
    // A copy makes no editions by itself, and its rows have other ids: what was hashed of them says nothing there.
    board_packs: { inCopies: { schedule_enabled: 'FALSE', next_run_at: 'NULL' } },
    board_pack_revisions: {
      ids: {
        figures: null,
        change_summary: null,
        sections: null,
        warnings: null,
        ai_insights: null,
        pack_snapshot: null,
      },
      inCopies: { data_fingerprint: 'NULL' },
    },
  },
};

/**
 * Needs the tables of packSchema, which it references. A notice goes with its pack but outlives
 * its edition, whose id is then emptied; pack_id may be empty too, which is why listNotices uses a
 * LEFT JOIN. An empty read_at means unread. A new kind has to be added to the CHECK and fit into
 * 20 characters: recordNotice swallows the refusal of the database, so such a notice would be
 * missing without any error for the caller.
 */
export const noticeSchema: SchemaSection = {
  name: 'board pack notices',
  run: `
    CREATE TABLE IF NOT EXISTS board_pack_notices (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      pack_id INTEGER REFERENCES board_packs ON DELETE CASCADE,
      edition_id INTEGER REFERENCES board_pack_editions ON DELETE SET NULL,
      kind VARCHAR(20) NOT NULL CHECK (kind IN ('generated', 'caught_up', 'failed', 'review_needed')),
      message TEXT NOT NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      read_at TIMESTAMPTZ
    );
    CREATE INDEX IF NOT EXISTS board_pack_notices_by_company ON board_pack_notices (company_id, read_at, created_at DESC);
    CREATE INDEX IF NOT EXISTS board_pack_notices_by_pack ON board_pack_notices (pack_id) WHERE pack_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS board_pack_notices_by_edition ON board_pack_notices (edition_id)
      WHERE edition_id IS NOT NULL;`,
};

/**
 * Also comes after packSchema. The references to pack, edition and revisions are emptied on
 * deletion instead of cascading, because the row holds the relay_token that is needed to take the
 * link back. revoked_at ends a link here, and revoke_pending says that the sharing service has
 * still to be told; ending an open share sets both. The index of waiting shares covers just those
 * with something left to send. board_pack_links has neither company nor references, so a token
 * stays known there even when no share row mentions it, and can still be taken back.
 */
export const shareSchema: SchemaSection = {
  name: 'board pack shares',
  run: `
    CREATE TABLE IF NOT EXISTS board_pack_shares (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      pack_id INTEGER REFERENCES board_packs ON DELETE SET NULL, -- the link is revoked after its pack is gone
      edition_id INTEGER REFERENCES board_pack_editions ON DELETE SET NULL,
      revision_id INTEGER REFERENCES board_pack_revisions ON DELETE SET NULL,
      scope VARCHAR(10) NOT NULL DEFAULT 'edition' CHECK (scope IN ('edition', 'pack')),
      follow_latest BOOLEAN NOT NULL DEFAULT TRUE,
      relay_token VARCHAR(200) NOT NULL UNIQUE,
      url TEXT NOT NULL,
      label VARCHAR(200),
      has_pin BOOLEAN NOT NULL DEFAULT FALSE,
      expires_at TIMESTAMPTZ,
      revoked_at TIMESTAMPTZ,
      revoke_pending BOOLEAN NOT NULL DEFAULT FALSE,
      locked_until TIMESTAMPTZ,
      view_count INTEGER NOT NULL DEFAULT 0,
      last_viewed_at TIMESTAMPTZ,
      published_revision_id INTEGER REFERENCES board_pack_revisions ON DELETE SET NULL,
      published_at TIMESTAMPTZ,
      published_digest TEXT,
      pending_revision_id INTEGER REFERENCES board_pack_revisions ON DELETE SET NULL,
      pending_reason VARCHAR(10) CHECK (pending_reason IN ('review', 'retry')),
      last_error TEXT,
      last_attempt_at TIMESTAMPTZ,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS board_pack_shares_by_company ON board_pack_shares (company_id, pack_id, created_at DESC);
    CREATE INDEX IF NOT EXISTS board_pack_shares_by_pack ON board_pack_shares (pack_id) WHERE pack_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS board_pack_shares_by_edition ON board_pack_shares (edition_id) WHERE edition_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS board_pack_shares_by_revision ON board_pack_shares (revision_id)
      WHERE revision_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS board_pack_shares_by_published ON board_pack_shares (published_revision_id)
      WHERE published_revision_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS board_pack_shares_by_pending ON board_pack_shares (pending_revision_id)
      WHERE pending_revision_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS board_pack_shares_by_creator ON board_pack_shares (created_by) WHERE created_by IS NOT NULL;
    CREATE INDEX IF NOT EXISTS board_pack_shares_waiting ON board_pack_shares (company_id)
      WHERE revoke_pending OR pending_reason IS NOT NULL;

    -- What is public right now, whatever the books say: a restore takes back the shares, and no link that was made since.
    CREATE TABLE IF NOT EXISTS board_pack_links (
      relay_token TEXT PRIMARY KEY,
      content_digest TEXT, -- of the copy that it shows; empty while nobody knows
      created_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );`,
  tables: {
    board_pack_shares: {
      kind: 'not transferable',
      opens: { condition: 'revoked_at IS NULL', end: 'revoked_at = now(), revoke_pending = TRUE' },
    },
    board_pack_links: 'installation',
  },
};
