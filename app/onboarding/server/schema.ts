// What newcomers have said of their business, and the templates that stand in for an analysis.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { migrationSchema } from './migration/migration-schema.ts';
import { addTemplatesSql } from './setup/use-cases.ts';

/**
 * Two tables. A submission goes when its company goes, but outlives its user: user_id then becomes
 * null, and the by-user index leaves such rows out. A slug is unique among active templates only,
 * so retired rows may share it, while a second active row with the same slug is refused. The
 * templates are added in the same run, after the table and that index are there. As each CREATE is
 * skipped when its name exists, a column changed here doesn't reach a database that already has
 * the table.
 */
export const schema: SchemaSection[] = [
  {
    name: 'setup assistant',
    run: `
      CREATE TABLE IF NOT EXISTS accounting_flow_wizard_submissions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER REFERENCES users ON DELETE SET NULL, -- empty for remote accountants
        answers JSONB NOT NULL,
        business_description TEXT,
        recommendations JSONB NOT NULL,
        accounts_added JSONB,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS accounting_flow_wizard_submissions_by_company
        ON accounting_flow_wizard_submissions (company_id, created_at);
      CREATE INDEX IF NOT EXISTS accounting_flow_wizard_submissions_by_user
        ON accounting_flow_wizard_submissions (user_id) WHERE user_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS accounting_flow_templates (
        id SERIAL PRIMARY KEY,
        slug TEXT NOT NULL,
        name TEXT NOT NULL,
        description TEXT,
        icon TEXT,
        workflow JSONB NOT NULL DEFAULT '{}',
        accounts JSONB NOT NULL DEFAULT '[]',
        tips JSONB NOT NULL DEFAULT '[]',
        products_services JSONB,
        times_used INTEGER DEFAULT 0,
        is_active BOOLEAN NOT NULL DEFAULT true,
        display_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE UNIQUE INDEX IF NOT EXISTS accounting_flow_templates_one_active
        ON accounting_flow_templates (slug) WHERE is_active;
      ${addTemplatesSql}`,
    tables: { accounting_flow_templates: 'installation' },
  },
  migrationSchema,
];
