/*
 * Declares the database tables for API keys and webhooks, and joins them with the sections for
 * integrations, the catalogue and the platform into one ordered list. The sections written out
 * here pair the SQL that creates or alters tables with notes on how those tables are treated in
 * transfers and copies. Keys and webhook endpoints belong to a company, and deliveries to an
 * endpoint, so deleting a company removes all three by cascade. A delivery starts as pending and
 * due at once, and a partial index covers just the pending ones by endpoint and due time.
 */
import type { SchemaSection } from '../../frame/server/schema.ts';
import { catalogSeed } from './connections/providers.ts';
import { platformSchema } from './platform/platform-schema.ts';
import { integrationSchema } from './records/integration-schema.ts';

/**
 * The order counts: the bridge section alters webhook_endpoints and refers to api_keys, so it has
 * to follow the sections that create them. IF NOT EXISTS lets the statements run again, but for
 * the same reason a column added inside an existing CREATE TABLE would not reach a database that
 * already has the table. A new column needs its own ALTER TABLE, as bridge_key_id has. Its UNIQUE
 * allows a key one endpoint at most, while many endpoints may hold NULL there, and deleting the
 * key deletes its endpoint.
 */
export const schema: SchemaSection[] = [
  {
    // A key belongs to one company. The key itself is never stored: key_hash proves it, key_prefix finds it.
    name: 'API keys',
    run: `
      CREATE TABLE IF NOT EXISTS api_keys (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
        name VARCHAR(120) NOT NULL,
        key_prefix TEXT NOT NULL UNIQUE,
        key_hash TEXT NOT NULL,
        scopes TEXT NOT NULL,
        created_by_user_id INTEGER REFERENCES users (id) ON DELETE SET NULL,
        expires_at TIMESTAMPTZ,
        revoked_at TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        last_used_at TIMESTAMPTZ,
        last_used_ip VARCHAR(45),
        request_count INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS api_keys_company ON api_keys (company_id, created_at DESC);
      CREATE INDEX IF NOT EXISTS api_keys_created_by ON api_keys (created_by_user_id) WHERE created_by_user_id IS NOT NULL;`,
    tables: {
      api_keys: { kind: 'not transferable', opens: { condition: 'revoked_at IS NULL', end: 'revoked_at = now()' } },
    },
  },
  {
    name: 'webhooks',
    run: `
      CREATE TABLE IF NOT EXISTS webhook_endpoints (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
        url TEXT NOT NULL,
        description VARCHAR(255) NOT NULL DEFAULT '',
        signing_secret_encrypted TEXT NOT NULL,
        subscribed_events TEXT NOT NULL, -- types of events between commas, or '*'
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        consecutive_failures INTEGER NOT NULL DEFAULT 0,
        rests_until TIMESTAMPTZ, -- set by a failed attempt
        disabled_reason TEXT,
        created_by_user_id INTEGER REFERENCES users (id) ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        last_delivery_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS webhook_endpoints_company ON webhook_endpoints (company_id, created_at DESC);
      CREATE INDEX IF NOT EXISTS webhook_endpoints_created_by ON webhook_endpoints (created_by_user_id)
        WHERE created_by_user_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS webhook_deliveries (
        id SERIAL PRIMARY KEY,
        endpoint_id INTEGER NOT NULL REFERENCES webhook_endpoints (id) ON DELETE CASCADE,
        company_id INTEGER NOT NULL, -- the endpoint's
        event_id TEXT NOT NULL, -- the same at each attempt, so that receivers recognise a repetition
        event_type TEXT NOT NULL,
        payload TEXT NOT NULL DEFAULT '{}',
        status TEXT NOT NULL DEFAULT 'pending', -- then 'delivered', 'abandoned' after the last attempt, or 'failed' with its endpoint
        attempts INTEGER NOT NULL DEFAULT 0,
        response_status INTEGER,
        response_body TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        delivered_at TIMESTAMPTZ,
        next_attempt_at TIMESTAMPTZ DEFAULT now() -- empty when there is none
      );
      CREATE INDEX IF NOT EXISTS webhook_deliveries_by_endpoint ON webhook_deliveries (endpoint_id, id);
      CREATE INDEX IF NOT EXISTS webhook_deliveries_due ON webhook_deliveries (endpoint_id, next_attempt_at, id)
        WHERE status = 'pending';`,
    tables: {
      webhook_endpoints: { inCopies: { is_active: 'false' } },
      webhook_deliveries: 'not transferable',
    },
  },
  {
    // An endpoint with a key is the relay's, through which automation tools hear of events.
    name: 'webhooks of the automation bridge',
    run: `
      ALTER TABLE webhook_endpoints
        ADD COLUMN IF NOT EXISTS bridge_key_id INTEGER UNIQUE REFERENCES api_keys (id) ON DELETE CASCADE;`,
    tables: { webhook_endpoints: { inCopies: { bridge_key_id: 'NULL' } } },
  },
  ...integrationSchema,
  catalogSeed,
  platformSchema,
];
