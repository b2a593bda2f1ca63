// Tax codes and their components.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { isTaxLineSql } from './sales-tax-report.ts';

/**
 * Codes come before components, which refer to them; companies, accounts and the journal's tables
 * must exist already. A code is unique within its company, inactive ones included. Rates keep
 * three decimals, the thousandths that sumRates counts in. An account that a component still names
 * can't be deleted, as those references don't cascade. The journal index is partial: Postgres uses
 * it only where a query's condition implies the index's own, hence the text shared with the
 * report. IF NOT EXISTS goes by name, so editing that text or a column leaves an existing index or
 * table as it was.
 */
export const schema: SchemaSection[] = [
  {
    name: 'tax codes',
    run: `
      CREATE TABLE IF NOT EXISTS tax_codes (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        code TEXT NOT NULL,
        name TEXT NOT NULL,
        description TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        is_default BOOLEAN DEFAULT FALSE, -- for one code of the company at most
        UNIQUE (company_id, code)
      );

      CREATE TABLE IF NOT EXISTS tax_code_components (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        tax_code_id INTEGER NOT NULL REFERENCES tax_codes ON DELETE CASCADE,
        name TEXT NOT NULL,
        rate DECIMAL(9,3) NOT NULL DEFAULT 0, -- percent of the net amount
        liability_account_id INTEGER REFERENCES accounts, -- owes the tax collected on sales
        sort_order INTEGER NOT NULL DEFAULT 0,
        recoverable BOOLEAN NOT NULL DEFAULT FALSE,
        itc_account_id INTEGER REFERENCES accounts -- holds the tax on purchases that is claimed back
      );
      CREATE INDEX IF NOT EXISTS tax_code_components_by_code ON tax_code_components (tax_code_id);
      CREATE INDEX IF NOT EXISTS tax_code_components_by_company ON tax_code_components (company_id);
      CREATE INDEX IF NOT EXISTS tax_code_components_by_liability ON tax_code_components (liability_account_id)
        WHERE liability_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS tax_code_components_by_credit ON tax_code_components (itc_account_id)
        WHERE itc_account_id IS NOT NULL;`,
  },
  {
    name: 'tax in the journal',
    run: `
      CREATE INDEX IF NOT EXISTS transaction_entries_of_tax ON transaction_entries (company_id, transaction_date)
        WHERE ${isTaxLineSql};`,
  },
];
