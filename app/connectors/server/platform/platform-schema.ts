/*
 * Declares the tables behind the link to the sales platform: one configuration per company, a
 * queue of outgoing events, a log of syncs, and copies of the platform's subscriptions, payouts
 * and commissions. The columns and indexes for accounts are generated from one list of names,
 * which the routes also use to save and check them; the three tables of copies share one block of
 * columns. The tables refer to companies, accounts and transactions, so those must exist before
 * this runs. Every statement has IF NOT EXISTS: running it again is harmless, but a column added
 * here doesn't reach a table that already exists.
 */
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Deleting an account empties the column and keeps the configuration. readAccounts then finds a
 * gap, and no sales are posted until another account is chosen.
 */
const accountOf = (column: string) => `${column} INTEGER REFERENCES accounts ON DELETE SET NULL`;

/**
 * PostgreSQL doesn't index a foreign key by itself, and deleting an account has to find the rows
 * that refer to it. Rows without an account are left out.
 */
const indexOfAccount = (column: string) =>
  `CREATE INDEX IF NOT EXISTS platform_config_by_${column} ON platform_config (${column}) WHERE ${column} IS NOT NULL;`;

/**
 * A name added here gets a column and an index in a new table and is accepted by saveConfig. The
 * queries of readConfig and readAccounts name their accounts by hand and don't follow.
 */
export const accountColumns = [
  'sales_income_account_id',
  'commission_expense_account_id',
  'payout_liability_account_id',
  'stripe_fees_account_id',
] as const;

/** A record as the platform has it, and when it was copied. */
const copied = `
  id SERIAL PRIMARY KEY,
  company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
  platform_org TEXT NOT NULL,
  platform_record TEXT NOT NULL,
  status TEXT NOT NULL,
  platform_updated_at TIMESTAMPTZ,
  synced_at TIMESTAMPTZ NOT NULL DEFAULT now(),
  UNIQUE (company_id, platform_org, platform_record)`;

/**
 * Other code leans on these constraints: saveConfig on the single row per company, for its ON
 * CONFLICT. The partial indexes repeat conditions of the queries they serve, status = 'pending'
 * for claiming events and posted_at IS NULL for posting sales, and should change with them. Six
 * attempts by default leave five waits between them, as many as the queue has listed.
 */
export const platformSchema: SchemaSection = {
  name: 'sales platform',
  run: `
    CREATE TABLE IF NOT EXISTS platform_config (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL UNIQUE REFERENCES companies ON DELETE CASCADE,
      api_key TEXT, -- encrypted
      is_connected BOOLEAN NOT NULL DEFAULT FALSE,
      platform_org_id TEXT,
      platform_org_name TEXT,
      ${accountColumns.map(accountOf).join(',\n      ')},
      auto_create_journal_entries BOOLEAN,
      sync_enabled BOOLEAN NOT NULL DEFAULT TRUE, -- syncs run by themselves
      last_sync_at TIMESTAMPTZ,
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    ${accountColumns.map(indexOfAccount).join('\n    ')}

    CREATE TABLE IF NOT EXISTS platform_sync_queue (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      event_key UUID NOT NULL DEFAULT gen_random_uuid(), -- the same at each attempt: the platform takes it once
      event_type TEXT NOT NULL,
      payload TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending', -- then 'completed' or 'failed'
      attempts INTEGER NOT NULL DEFAULT 0,
      max_attempts INTEGER NOT NULL DEFAULT 6,
      last_error TEXT,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      completed_at TIMESTAMPTZ,
      next_retry_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS platform_sync_queue_by_company ON platform_sync_queue (company_id, created_at DESC);
    CREATE INDEX IF NOT EXISTS platform_sync_queue_due ON platform_sync_queue (next_retry_at) WHERE status = 'pending';

    CREATE TABLE IF NOT EXISTS platform_sync_log (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      sync_type TEXT NOT NULL,
      status TEXT NOT NULL, -- 'success', 'partial' when some sales were not posted, 'failed'
      records_synced INTEGER NOT NULL DEFAULT 0,
      entries_posted INTEGER NOT NULL DEFAULT 0,
      error_message TEXT,
      started_at TIMESTAMPTZ NOT NULL,
      completed_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS platform_sync_log_latest ON platform_sync_log (company_id, started_at DESC);

    CREATE TABLE IF NOT EXISTS platform_subscriptions (${copied}, amount DECIMAL(15,2));
    CREATE TABLE IF NOT EXISTS platform_payouts (${copied}, amount DECIMAL(15,2));
    CREATE TABLE IF NOT EXISTS platform_commissions (${copied},
      commission_amount DECIMAL(15,2),
      sale_amount DECIMAL(15,2),
      fee_amount DECIMAL(15,2),
      currency TEXT,
      sold_on DATE,
      payment_reference TEXT,
      posted_at TIMESTAMPTZ, -- its sale is in the books
      transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
      reversed_at TIMESTAMPTZ,
      problem TEXT -- why it could not be posted
    );
    CREATE INDEX IF NOT EXISTS platform_commissions_by_entry ON platform_commissions (transaction_id)
      WHERE transaction_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS platform_commissions_to_post ON platform_commissions (company_id, id) WHERE posted_at IS NULL;
    CREATE INDEX IF NOT EXISTS platform_subscriptions_latest ON platform_subscriptions (company_id, synced_at DESC);
    CREATE INDEX IF NOT EXISTS platform_commissions_latest ON platform_commissions (company_id, synced_at DESC);
    CREATE INDEX IF NOT EXISTS platform_payouts_latest ON platform_payouts (company_id, synced_at DESC);`,
  tables: {
    platform_config: {
      ids: { platform_org_id: null },
      encrypted: ['api_key'],
      inCopies: { api_key: 'NULL', is_connected: 'FALSE', platform_org_id: 'NULL', platform_org_name: 'NULL' },
    },
    platform_sync_queue: 'not transferable',
  },
};
