// What matching adds to the lines and rules that banking keeps.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * The statements can run again on a database that has them already. They refer to the tables of
 * lines, companies, accounts, vendors and customers, so those must be there first. Lines from
 * before get `owns_entry` FALSE, so taking them back deletes no entry. Feedback is kept once for
 * each company and pattern. It goes when its account is deleted, as it would say nothing without
 * one, but outlives its vendor or customer. The indexes let such deletions find their rows
 * quickly.
 */
export const schema: SchemaSection[] = [
  {
    name: 'matching',
    run: `
      -- Whether the entry of an accepted line was written for it: taking the line back deletes such an entry, and no other.
      ALTER TABLE pending_transactions ADD COLUMN IF NOT EXISTS owns_entry BOOLEAN NOT NULL DEFAULT FALSE;
      ALTER TABLE pending_transactions ADD COLUMN IF NOT EXISTS cleaned_description TEXT; -- for people; matches go by the bank's

      -- What the company has taught the language model.
      CREATE TABLE IF NOT EXISTS ai_categorization_feedback (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        description_pattern TEXT NOT NULL,
        correct_account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
        correct_vendor_id INTEGER REFERENCES vendors ON DELETE SET NULL,
        correct_customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        times_used INTEGER NOT NULL DEFAULT 1,
        last_used_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, description_pattern)
      );
      CREATE INDEX IF NOT EXISTS ai_categorization_feedback_by_account ON ai_categorization_feedback (correct_account_id);
      CREATE INDEX IF NOT EXISTS ai_categorization_feedback_by_vendor ON ai_categorization_feedback (correct_vendor_id)
        WHERE correct_vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS ai_categorization_feedback_by_customer
        ON ai_categorization_feedback (correct_customer_id) WHERE correct_customer_id IS NOT NULL;`,
  },
];
