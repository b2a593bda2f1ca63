import type { SchemaSection } from '../../frame/server/schema.ts';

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
      api_keys: 'not transferable',
    },
  },
];
