// What the connectors know: services that can be connected, each company's connections, what those report, and which outside
// record became which record here.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Sections build on those before: the first creates integration_connections, to which later tables
 * refer, and later ones add columns to its tables. IF NOT EXISTS and ON CONFLICT DO NOTHING let
 * the statements run again over existing data. Values under inCopies are SQL text, hence the inner
 * quotes; relay_install_id becomes NULL there because its unique index allows one holder per
 * reference but any number of NULLs. The primary key of integration_payment_names ties a name to
 * one payment per company. The last section links a payment to an invoice by reference number only
 * when exactly one fits; with two matches it adds none.
 */
export const integrationSchema: SchemaSection[] = [
  {
    name: 'integrations',
    run: `
      CREATE TABLE IF NOT EXISTS integration_providers (
        slug TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        category TEXT NOT NULL,
        vertical_slug TEXT, -- the edition that it is for; empty: for everybody
        auth_type TEXT NOT NULL,
        direction TEXT NOT NULL,
        icon TEXT,
        short_description TEXT,
        docs_url TEXT,
        status TEXT NOT NULL DEFAULT 'coming_soon', -- or 'available'
        sort_order INTEGER NOT NULL DEFAULT 0,
        setup_hint TEXT -- where it is set up, unless here
      );

      CREATE TABLE IF NOT EXISTS integration_connections (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        provider_slug TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'pending', -- begun; then 'active', and in the end 'disconnected'
        display_name TEXT,
        external_account TEXT, -- the account there: connected again, it continues this connection
        relay_install_id TEXT, -- by which the relay knows the connection
        access_token_encrypted TEXT,
        refresh_token_encrypted TEXT,
        settings JSONB NOT NULL DEFAULT '{}',
        activated_at TIMESTAMPTZ,
        last_synced_at TIMESTAMPTZ,
        last_error TEXT,
        error_count INTEGER NOT NULL DEFAULT 0,
        created_by_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS integration_connections_by_company ON integration_connections (company_id, provider_slug);
      CREATE INDEX IF NOT EXISTS integration_connections_by_user ON integration_connections (created_by_user_id)
        WHERE created_by_user_id IS NOT NULL;
      -- Nobody reads another company's shop by bringing its reference in a file.
      CREATE UNIQUE INDEX IF NOT EXISTS integration_connections_by_reference ON integration_connections (relay_install_id);

      CREATE TABLE IF NOT EXISTS integration_events (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        connection_id INTEGER NOT NULL REFERENCES integration_connections ON DELETE CASCADE,
        relay_event_id TEXT NOT NULL,
        event_type TEXT NOT NULL,
        payload JSONB,
        occurred_at TIMESTAMPTZ,
        status TEXT NOT NULL DEFAULT 'pending', -- then 'processed', 'skipped' or 'failed'
        attempts INTEGER NOT NULL DEFAULT 0,
        error_message TEXT,
        reason TEXT, -- a word for why it was refused last
        record_key TEXT, -- the outside record that it is about
        processed_at TIMESTAMPTZ,
        is_emptied BOOLEAN NOT NULL DEFAULT FALSE, -- of its payload, a month after it was processed
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (connection_id, relay_event_id)
      );
      CREATE INDEX IF NOT EXISTS integration_events_by_company ON integration_events (company_id);
      CREATE INDEX IF NOT EXISTS integration_events_pending ON integration_events (connection_id, id) WHERE status = 'pending';
      CREATE INDEX IF NOT EXISTS integration_events_listed ON integration_events (connection_id, record_key)
        WHERE status IN ('skipped', 'failed');
      CREATE INDEX IF NOT EXISTS integration_events_by_payment_method
        ON integration_events (connection_id, (payload #>> '{order,payment_method}'))
        WHERE payload #>> '{order,payment_method}' > '';
      CREATE INDEX IF NOT EXISTS integration_events_to_empty ON integration_events (processed_at)
        WHERE status = 'processed' AND NOT is_emptied;

      CREATE TABLE IF NOT EXISTS integration_object_map (
        id SERIAL PRIMARY KEY,
        connection_id INTEGER NOT NULL REFERENCES integration_connections ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        external_type TEXT NOT NULL,
        external_id TEXT NOT NULL,
        local_type TEXT NOT NULL,
        local_id INTEGER, -- empty until the record here is written, and where none was needed
        external_updated_at TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (connection_id, external_type, external_id)
      );
      CREATE INDEX IF NOT EXISTS integration_object_map_by_company ON integration_object_map (company_id);

      CREATE TABLE IF NOT EXISTS integration_settings (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        provider_slug TEXT NOT NULL,
        account_mapping JSONB NOT NULL DEFAULT '{}',
        options JSONB NOT NULL DEFAULT '{}',
        updated_by_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, provider_slug)
      );
      CREATE INDEX IF NOT EXISTS integration_settings_by_user ON integration_settings (updated_by_user_id)
        WHERE updated_by_user_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS integration_sync_log (
        id SERIAL PRIMARY KEY,
        connection_id INTEGER NOT NULL REFERENCES integration_connections ON DELETE CASCADE,
        sync_type TEXT NOT NULL,
        sync_direction TEXT NOT NULL,
        trigger_source TEXT NOT NULL,
        status TEXT NOT NULL,
        records_processed INTEGER NOT NULL DEFAULT 0,
        records_created INTEGER NOT NULL DEFAULT 0,
        records_skipped INTEGER NOT NULL DEFAULT 0,
        records_failed INTEGER NOT NULL DEFAULT 0,
        error_message TEXT,
        started_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        completed_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS integration_sync_log_latest ON integration_sync_log (connection_id, started_at DESC);

      CREATE TABLE IF NOT EXISTS integration_client_matches (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        connection_id INTEGER NOT NULL REFERENCES integration_connections ON DELETE CASCADE,
        provider_slug TEXT NOT NULL,
        external_id TEXT NOT NULL,
        external_name TEXT,
        external_email TEXT,
        external_postcode TEXT,
        external_payload JSONB,
        candidates JSONB NOT NULL DEFAULT '[]',
        basis TEXT,
        status TEXT NOT NULL DEFAULT 'pending', -- then 'linked' or 'created'
        resolved_customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        resolved_by_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        resolved_at TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS integration_client_matches_by_company
        ON integration_client_matches (company_id, provider_slug, status);
      CREATE INDEX IF NOT EXISTS integration_client_matches_by_contact
        ON integration_client_matches (connection_id, external_id);
      -- People are asked about each client once.
      CREATE UNIQUE INDEX IF NOT EXISTS integration_client_matches_open
        ON integration_client_matches (connection_id, external_id) WHERE status = 'pending';
      CREATE INDEX IF NOT EXISTS integration_client_matches_by_customer
        ON integration_client_matches (resolved_customer_id) WHERE resolved_customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS integration_client_matches_by_user
        ON integration_client_matches (resolved_by_user_id) WHERE resolved_by_user_id IS NOT NULL;`,
    tables: {
      integration_providers: 'installation',
      integration_connections: {
        ids: { settings: null },
        inCopies: {
          status: "'disconnected'",
          relay_install_id: 'NULL',
          access_token_encrypted: 'NULL',
          refresh_token_encrypted: 'NULL',
        },
      },
      integration_events: { ids: { payload: null } },
      tracking_dimension_values: { calledAs: ['tracking_value'] },
      // The customers that a contact resembles are looked for anew.
      integration_client_matches: { ids: { external_payload: null }, inCopies: { candidates: "'[]'" } },
    },
  },
  {
    // A sale reaches the books from the shop and from the service that took the money. Both name the payment, so that it counts
    // once, and payouts find where its money lies.
    name: 'payments of connected services',
    run: `
      CREATE TABLE IF NOT EXISTS integration_payments (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        connection_id INTEGER REFERENCES integration_connections ON DELETE CASCADE, -- which reported the sale
        is_sold BOOLEAN NOT NULL DEFAULT FALSE, -- its sale is booked; a refund may come first
        is_itemized BOOLEAN NOT NULL DEFAULT FALSE, -- by an order, which alone knows tax and shipping
        transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        account_id INTEGER REFERENCES accounts ON DELETE SET NULL, -- where the money lies until it is paid out
        amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        holder_id INTEGER REFERENCES integration_connections ON DELETE SET NULL, -- the service that will pay it out
        unbooked_fee DECIMAL(15,2), -- what that keeps, where it has said so before the payout
        available_on DATE, -- from then on a payout may contain it
        paid_out_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS integration_payments_by_company ON integration_payments (company_id);
      CREATE INDEX IF NOT EXISTS integration_payments_by_entry ON integration_payments (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS integration_payments_by_account ON integration_payments (account_id)
        WHERE account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS integration_payments_by_holder ON integration_payments (holder_id) WHERE holder_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS integration_payments_by_connection ON integration_payments (connection_id);

      CREATE TABLE IF NOT EXISTS integration_payment_names (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL, -- a charge, a payment intent, …
        payment_id INTEGER NOT NULL REFERENCES integration_payments ON DELETE CASCADE,
        PRIMARY KEY (company_id, name)
      );
      CREATE INDEX IF NOT EXISTS integration_payment_names_by_payment ON integration_payment_names (payment_id);

      -- Who reports refunds gives them names that nobody else knows. Of equal ones, the second is everybody's second.
      CREATE TABLE IF NOT EXISTS integration_payment_refunds (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        payment_id INTEGER NOT NULL REFERENCES integration_payments ON DELETE CASCADE,
        connection_id INTEGER REFERENCES integration_connections ON DELETE CASCADE, -- empty for what is no connection
        amount DECIMAL(15,2) NOT NULL,
        place INTEGER NOT NULL, -- among the equal ones that this connection has reported
        is_itemized BOOLEAN NOT NULL DEFAULT FALSE,
        transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        amended_at TIMESTAMPTZ, -- when its entry got the tax of an order that came later; people's changes are of other moments
        UNIQUE (payment_id, amount, connection_id, place)
      );
      ALTER TABLE integration_payment_refunds ALTER COLUMN connection_id DROP NOT NULL;
      CREATE INDEX IF NOT EXISTS integration_payment_refunds_by_company ON integration_payment_refunds (company_id);
      CREATE INDEX IF NOT EXISTS integration_payment_refunds_by_connection ON integration_payment_refunds (connection_id);
      CREATE INDEX IF NOT EXISTS integration_payment_refunds_by_entry ON integration_payment_refunds (transaction_id)
        WHERE transaction_id IS NOT NULL;`,
    tables: {
      integration_payments: { calledAs: ['shop payment'] },
    },
  },
  {
    name: 'fees that are booked with sales',
    run: `
      ALTER TABLE integration_payments ADD COLUMN IF NOT EXISTS booked_fee DECIMAL(15,2) NOT NULL DEFAULT 0;`,
  },
  {
    name: 'skipped items that people have put away',
    run: `
      ALTER TABLE integration_events ADD COLUMN IF NOT EXISTS put_away_at TIMESTAMPTZ;
      CREATE INDEX IF NOT EXISTS integration_events_put_away ON integration_events (connection_id, record_key)
        WHERE put_away_at IS NOT NULL;`,
  },
  {
    name: 'entries that wait for something',
    run: `
      CREATE TABLE IF NOT EXISTS integration_waiting_entries (
        transaction_id INTEGER PRIMARY KEY REFERENCES transactions ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        connection_id INTEGER NOT NULL REFERENCES integration_connections ON DELETE CASCADE,
        client TEXT, -- as the service names it, where nobody knows yet which customer that is
        entry JSONB NOT NULL, -- what the connector knows of it beside its lines
        is_told BOOLEAN NOT NULL DEFAULT FALSE -- the connector has added what it can without the customer
      );
      CREATE INDEX IF NOT EXISTS integration_waiting_entries_by_company ON integration_waiting_entries (company_id);
      CREATE INDEX IF NOT EXISTS integration_waiting_entries_by_client ON integration_waiting_entries (connection_id, client);`,
    tables: { integration_waiting_entries: { ids: { entry: null } } },
  },
  {
    // Payments that were recorded before anybody asked what they pay bear the number of their invoice.
    name: 'paid invoices of connected services',
    run: `
      INSERT INTO outside_invoices (transaction_id, company_id, name)
      SELECT entry.id, entry.company_id, concat_ws(' ', provider_slug, external_type, external_id)
      FROM integration_object_map link
      JOIN integration_connections connection ON connection.id = connection_id
      JOIN transactions entry ON entry.id = local_id AND entry.company_id = link.company_id
      WHERE local_type = 'transaction' AND (provider_slug, external_type) IN (('clio', 'bill'), ('jobber', 'invoice'))
      ON CONFLICT DO NOTHING;

      INSERT INTO outside_invoice_payments (transaction_id, company_id, invoice_name, amount)
      SELECT payment.id, payment.company_id, min(name), payment.total_amount
      FROM integration_object_map link
      JOIN integration_connections connection ON connection.id = connection_id
      JOIN transactions payment ON payment.id = local_id AND payment.company_id = link.company_id
      JOIN transactions invoice
        ON invoice.company_id = payment.company_id AND invoice.reference_number = payment.reference_number
      JOIN outside_invoices ON outside_invoices.transaction_id = invoice.id AND starts_with(name, provider_slug || ' ')
      WHERE local_type = 'transaction' AND external_type = 'payment' AND provider_slug IN ('clio', 'jobber')
      GROUP BY payment.id HAVING count(*) = 1
      ON CONFLICT DO NOTHING;`,
  },
];
