// How a company's checks land on their stock, which printers take them, and the trips of its mileage log.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { isNumberedCheckSql } from './checks/check-numbers.ts';
import { mileageSchema } from './mileage/mileage-schema.ts';

/**
 * The statements here can run again on a database that already has them. CREATE TABLE IF NOT
 * EXISTS leaves an existing table as it is, so a new column needs its own ALTER TABLE, as
 * transaction_id has. The index on numbered checks is dropped and built anew instead, so that its
 * condition follows isNumberedCheckSql. Claimed and spent numbers are both keyed by bank account
 * and number: two accounts can each use 1001, but a second claim of 1001 on one account breaks the
 * key. Deleting a company takes its print settings and printer routes along.
 */
export const schema: SchemaSection[] = [
  {
    name: 'check printing',
    run: `
      -- Missing values read as their defaults, which stand in common/print-settings.ts.
      CREATE TABLE IF NOT EXISTS check_print_settings (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL UNIQUE REFERENCES companies ON DELETE CASCADE,
        signature_image TEXT, -- base64
        signature_mime_type TEXT,
        check_layout TEXT,
        positions JSONB,
        print_signature BOOLEAN,
        show_dollar_sign BOOLEAN,
        font_size DECIMAL,
        fill_amount_words BOOLEAN,
        print_payee_address BOOLEAN,
        checks_per_page INTEGER,
        top_margin DECIMAL,
        slot_height DECIMAL,
        print_voucher_stubs BOOLEAN,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );

      CREATE TABLE IF NOT EXISTS print_routing_settings (
        company_id INTEGER PRIMARY KEY REFERENCES companies ON DELETE CASCADE,
        routes JSONB,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
    `,
  },
  {
    name: 'check numbers',
    run: `
      DROP INDEX IF EXISTS transactions_numbered_checks; -- older ones leave refunds out
      CREATE INDEX transactions_numbered_checks ON transactions (company_id, transaction_date, id)
        WHERE ${isNumberedCheckSql};
    `,
  },
  {
    // Two people who write checks at the same moment don't get one number.
    name: 'check numbers in use',
    run: `
      CREATE TABLE IF NOT EXISTS check_number_claims (
        bank_account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
        number TEXT NOT NULL,
        claimed_by INTEGER NOT NULL,
        claimed_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        PRIMARY KEY (bank_account_id, number)
      );
      -- The waiting check that is being printed with the number.
      ALTER TABLE check_number_claims ADD COLUMN IF NOT EXISTS transaction_id INTEGER
        REFERENCES transactions ON DELETE CASCADE;
      CREATE INDEX IF NOT EXISTS check_number_claims_transaction ON check_number_claims (transaction_id);`,
    tables: { check_number_claims: 'not transferable' },
  },
  {
    name: 'spent check numbers',
    run: `
      CREATE TABLE IF NOT EXISTS spent_check_numbers (
        bank_account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
        number TEXT NOT NULL,
        PRIMARY KEY (bank_account_id, number)
      );`,
  },
  mileageSchema,
];
