import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    // Rows belong to the installation and name the company that they open. The credential columns hold what an
    // accountant's installation proves itself with: no route answers them whole.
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
      -- On the client's installation a row is the grant, on the accountant's an entry of the address book, whose
      -- company_id and invitation_id are those of the client's database: neither can be a foreign key.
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
        WHERE invitation_id IS NOT NULL;`,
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
];
