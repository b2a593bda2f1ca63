// What customers reach without an account of the books: links to pay invoices, and accounts of the portal. All rows belong to
// a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Creates the tables behind payment links and portal accounts, in an order that matters: sessions
 * refer to the accounts' customer_id, so that table must exist first and the column must be
 * unique. Deleting a customer removes the account and, through it, the sessions. Tokens are stored
 * as digests, so a lookup has to hash the presented token first. The partial indexes leave out
 * accounts with no token waiting. Under `opens`, each condition is paired with the assignment that
 * makes it false: a session set to expire at now() no longer passes "expires_at > now()".
 */
export const schema: SchemaSection[] = [
  {
    name: 'payment links of the portal',
    run: `
      CREATE TABLE IF NOT EXISTS payment_portal_tokens (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL REFERENCES invoices ON DELETE CASCADE,
        token TEXT NOT NULL UNIQUE, -- its digest
        expires_at TIMESTAMPTZ NOT NULL,
        declined_payments INTEGER NOT NULL DEFAULT 0, -- cards that were refused, and those that are being tried
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS payment_portal_tokens_by_company ON payment_portal_tokens (company_id);
      CREATE INDEX IF NOT EXISTS payment_portal_tokens_by_invoice ON payment_portal_tokens (invoice_id);`,
    tables: { payment_portal_tokens: 'not transferable' },
  },
  {
    name: 'accounts of the customer portal',
    run: `
      CREATE TABLE IF NOT EXISTS customer_portal_users (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER NOT NULL UNIQUE REFERENCES customers ON DELETE CASCADE,
        email TEXT NOT NULL UNIQUE, -- in the whole installation: it says which company somebody signs in to
        password_hash TEXT NOT NULL,
        verification_token TEXT, -- the digest, until the address is verified
        email_verified BOOLEAN NOT NULL DEFAULT FALSE,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        reset_token TEXT, -- the digest
        reset_token_expires TIMESTAMPTZ,
        last_login TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS customer_portal_users_by_company ON customer_portal_users (company_id);
      CREATE INDEX IF NOT EXISTS customer_portal_users_by_verification ON customer_portal_users (verification_token)
        WHERE verification_token IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_portal_users_by_reset ON customer_portal_users (reset_token)
        WHERE reset_token IS NOT NULL;

      CREATE TABLE IF NOT EXISTS customer_portal_sessions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER NOT NULL REFERENCES customer_portal_users (customer_id) ON DELETE CASCADE,
        token TEXT NOT NULL UNIQUE, -- its digest
        expires_at TIMESTAMPTZ NOT NULL,
        ip_address TEXT,
        user_agent TEXT,
        last_activity TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS customer_portal_sessions_by_company ON customer_portal_sessions (company_id);
      CREATE INDEX IF NOT EXISTS customer_portal_sessions_by_customer ON customer_portal_sessions (customer_id);

      CREATE TABLE IF NOT EXISTS customer_activity_log (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER NOT NULL REFERENCES customers ON DELETE CASCADE,
        action_type TEXT NOT NULL,
        action_description TEXT NOT NULL,
        ip_address TEXT,
        user_agent TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS customer_activity_log_by_company ON customer_activity_log (company_id, created_at);
      CREATE INDEX IF NOT EXISTS customer_activity_log_by_customer ON customer_activity_log (customer_id, created_at);`,
    tables: {
      customer_portal_users: {
        inCopies: { verification_token: 'NULL', reset_token: 'NULL' },
        reaches: ['email'],
        opens: { condition: 'is_active', end: 'is_active = FALSE' },
      },
      customer_portal_sessions: {
        kind: 'not transferable',
        opens: { condition: 'expires_at > now()', end: 'expires_at = now()' },
      },
    },
  },
];
