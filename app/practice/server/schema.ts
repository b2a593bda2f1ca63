/*
 * Three sections of SQL and table descriptions set up the tables that tie accountants to the
 * companies they work for. The statements are written to run again on a database that has them:
 * tables, indexes and added columns are skipped where they exist, dropped columns where they are
 * gone. Order matters, because accountant_client_assignments refers to accountant_connections, and
 * both refer to companies or users, which have to exist before. The names under tables, encrypted
 * and opens repeat names from the SQL as plain strings, so that a renamed table or column has to
 * be changed in both places.
 */
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * An invitation code is unique among pending rows alone: a revoked one frees its code, while one
 * past expires_at holds it as long as its status stays pending. A connection keeps its triple of
 * credential, installation and company after it ends, so that connecting again has to revive the
 * row, as a second insert would break the UNIQUE rule. invitation_id has no foreign key and may
 * outlive its invitation. relay_config can hold one row, with id 1. Deleting a user removes their
 * assignments, but those that they gave to others stay, with assigned_by emptied.
 */
export const schema: SchemaSection[] = [
  {
    // Rows belong to the installation and name the company that they open. The credential columns hold digests of what an
    // accountant's installation proves itself with: nobody who reads them could use it.
    name: 'Accountant invitations and connections',
    run: `
      CREATE TABLE IF NOT EXISTS accountant_invitations (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
        company_name TEXT NOT NULL,
        accountant_email TEXT NOT NULL,
        invitation_code TEXT NOT NULL,
        tailscale_ip TEXT,
        client_installation_id TEXT NOT NULL,
        access_level TEXT NOT NULL DEFAULT 'full',
        notes TEXT,
        status TEXT NOT NULL DEFAULT 'pending',
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        expires_at TIMESTAMPTZ NOT NULL,
        accepted_at TIMESTAMPTZ,
        accepted_by_credential TEXT,
        grant_kind TEXT DEFAULT 'accountant',
        access_expires_at TIMESTAMPTZ,
        access_reason TEXT
      );
      CREATE INDEX IF NOT EXISTS accountant_invitations_company ON accountant_invitations (company_id, created_at DESC);
      CREATE UNIQUE INDEX IF NOT EXISTS accountant_invitations_open_code ON accountant_invitations (invitation_code)
        WHERE status = 'pending';
      -- On the client's installation a row is the grant and has its invitation here. On the accountant's it is an entry of
      -- the address book and has an own_company_id (below); its company_id is one of the client's database, so that it can't
      -- be a foreign key. Where both share a database, a row is both.
      CREATE TABLE IF NOT EXISTS accountant_connections (
        id SERIAL PRIMARY KEY,
        accountant_credential TEXT NOT NULL,
        accountant_email TEXT NOT NULL DEFAULT '',
        client_installation_id TEXT NOT NULL,
        client_tailscale_ip TEXT,
        company_id INTEGER NOT NULL,
        company_name TEXT NOT NULL,
        invitation_id INTEGER,
        access_level TEXT NOT NULL DEFAULT 'full',
        is_active BOOLEAN NOT NULL DEFAULT true,
        connected_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        last_accessed_at TIMESTAMPTZ,
        disconnected_at TIMESTAMPTZ,
        transport TEXT,
        access_expires_at TIMESTAMPTZ,
        UNIQUE (accountant_credential, client_installation_id, company_id)
      );
      CREATE INDEX IF NOT EXISTS accountant_connections_invitation ON accountant_connections (invitation_id)
        WHERE invitation_id IS NOT NULL;
      ALTER TABLE accountant_connections ADD COLUMN IF NOT EXISTS credential_hint TEXT;
      ALTER TABLE accountant_connections ADD COLUMN IF NOT EXISTS relay_connection_id TEXT;
      ALTER TABLE accountant_connections ADD COLUMN IF NOT EXISTS
        own_company_id INTEGER REFERENCES companies (id) ON DELETE CASCADE;
      CREATE INDEX IF NOT EXISTS accountant_connections_own_company ON accountant_connections (own_company_id)
        WHERE own_company_id IS NOT NULL;
      ALTER TABLE accountant_connections DROP COLUMN IF EXISTS paired_by;`,
    tables: {
      accountant_invitations: {
        kind: 'not transferable',
        opens: { condition: `status = 'pending'`, end: `status = 'revoked'` },
      },
      accountant_connections: {
        kind: 'not transferable',
        opens: { condition: 'is_active', end: 'is_active = false, disconnected_at = now()' },
      },
    },
  },
  {
    // Moves to a new computer with a backup, so that accountants and clients find each other there.
    name: 'Connection relay',
    run: `
      CREATE TABLE IF NOT EXISTS relay_config (
        id INTEGER PRIMARY KEY CHECK (id = 1),
        enabled BOOLEAN NOT NULL DEFAULT false,
        connection_id TEXT NOT NULL,
        pairing_secret TEXT NOT NULL,
        credential_secret TEXT NOT NULL, -- behind the credentials that clients get
        home TEXT, -- the database in which the relay was switched on
        relay_url TEXT,
        last_connected_at TIMESTAMPTZ,
        last_disconnected_at TIMESTAMPTZ,
        last_error VARCHAR(500),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      -- When somebody last asked for the line. Access that ended before doesn't close it.
      ALTER TABLE relay_config ADD COLUMN IF NOT EXISTS wanted_at TIMESTAMPTZ NOT NULL DEFAULT now();
      ALTER TABLE relay_config DROP COLUMN IF EXISTS rests;`,
    tables: { relay_config: { kind: 'not transferable', encrypted: ['pairing_secret', 'credential_secret'] } },
  },
  {
    name: 'Clients of staff members',
    run: `
      CREATE TABLE IF NOT EXISTS accountant_client_assignments (
        user_id INTEGER NOT NULL REFERENCES users (id) ON DELETE CASCADE,
        connection_id INTEGER NOT NULL REFERENCES accountant_connections (id) ON DELETE CASCADE,
        assigned_by INTEGER REFERENCES users (id) ON DELETE SET NULL,
        PRIMARY KEY (user_id, connection_id)
      );
      CREATE INDEX IF NOT EXISTS accountant_client_assignments_connection ON accountant_client_assignments (connection_id);
      CREATE INDEX IF NOT EXISTS accountant_client_assignments_assigned_by ON accountant_client_assignments (assigned_by)
        WHERE assigned_by IS NOT NULL;`,
    tables: { accountant_client_assignments: 'not transferable' },
  },
];
