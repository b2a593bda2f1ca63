// What reports keep of their own. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'computed reports',
    run: `
      CREATE TABLE IF NOT EXISTS report_cache (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        report_type TEXT NOT NULL,
        cache_key TEXT NOT NULL,
        report_data JSONB NOT NULL,
        data_version INTEGER NOT NULL, -- the company's when the report was computed: any other makes it stale
        query_time_ms INTEGER NOT NULL,
        generated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, report_type, cache_key)
      );

      -- Few entries, which net income leaves out: reports sum them apart.
      CREATE INDEX IF NOT EXISTS transactions_between_years ON transactions (company_id, transaction_date)
        WHERE transaction_type IN ('Year-End Close', 'Opening Balance');`,
  },
];
