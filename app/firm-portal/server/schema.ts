// The portal that an accounting firm opens for the people of a company whose books it keeps.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Tables stand in the order of their references: invitations before users, users before sessions.
 * IF NOT EXISTS lets the statements run again, but a column changed here doesn't reach a table
 * that already exists. The columns actor_id, uploaded_by_id and sender_id have no foreign key, so
 * nothing clears them when the person is deleted; for documents and messages, the type beside the
 * id decides whose id it is. The conditions under "opens" repeat what the queries test, such as
 * is_active or expires_at > now(), and have to change along with them.
 */
export const schema: SchemaSection[] = [
  {
    name: "accounts of the firm's portal",
    run: `
      CREATE TABLE IF NOT EXISTS firm_portal_settings (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL UNIQUE REFERENCES companies ON DELETE CASCADE,
        is_portal_enabled BOOLEAN NOT NULL DEFAULT FALSE,
        firm_name TEXT,
        firm_logo_path TEXT,
        firm_tagline TEXT,
        primary_color TEXT NOT NULL DEFAULT '#667eea',
        secondary_color TEXT NOT NULL DEFAULT '#764ba2',
        welcome_message TEXT,
        show_financials BOOLEAN DEFAULT TRUE,
        show_documents BOOLEAN DEFAULT TRUE,
        show_messages BOOLEAN DEFAULT TRUE,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );

      CREATE TABLE IF NOT EXISTS firm_portal_invitations (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invited_by INTEGER REFERENCES users ON DELETE SET NULL,
        invitation_code TEXT NOT NULL, -- encrypted, since the firm copies the link again later
        code_digest TEXT NOT NULL UNIQUE,
        client_name TEXT,
        email TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'pending', -- later 'accepted' or 'revoked'
        expires_at TIMESTAMPTZ NOT NULL DEFAULT now() + interval '14 days',
        accepted_at TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS firm_portal_invitations_by_company ON firm_portal_invitations (company_id, created_at);
      CREATE INDEX IF NOT EXISTS firm_portal_invitations_by_user ON firm_portal_invitations (invited_by)
        WHERE invited_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS firm_portal_users (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invitation_id INTEGER REFERENCES firm_portal_invitations ON DELETE SET NULL,
        email TEXT NOT NULL,
        client_name TEXT,
        password_hash TEXT NOT NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        last_login TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE UNIQUE INDEX IF NOT EXISTS firm_portal_users_by_company ON firm_portal_users (company_id, lower(email));
      CREATE INDEX IF NOT EXISTS firm_portal_users_by_email ON firm_portal_users (lower(email));
      CREATE INDEX IF NOT EXISTS firm_portal_users_by_invitation ON firm_portal_users (invitation_id)
        WHERE invitation_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS firm_portal_sessions (
        id SERIAL PRIMARY KEY,
        firm_portal_user_id INTEGER NOT NULL REFERENCES firm_portal_users ON DELETE CASCADE,
        token TEXT NOT NULL UNIQUE, -- its digest
        expires_at TIMESTAMPTZ NOT NULL,
        ip_address TEXT,
        user_agent TEXT,
        last_activity TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS firm_portal_sessions_by_user ON firm_portal_sessions (firm_portal_user_id);

      CREATE TABLE IF NOT EXISTS firm_portal_activity_log (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        actor_type TEXT NOT NULL,
        actor_id INTEGER,
        actor_name TEXT,
        action TEXT NOT NULL,
        details TEXT,
        ip_address TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS firm_portal_activity_log_by_company ON firm_portal_activity_log (company_id, created_at);`,
    tables: {
      firm_portal_settings: { inCopies: { is_portal_enabled: 'FALSE' } },
      firm_portal_invitations: {
        encrypted: ['invitation_code'],
        reaches: ['code_digest'],
        opens: { condition: `status = 'pending'`, end: `status = 'revoked'` },
      },
      firm_portal_users: { reaches: ['email'], opens: { condition: 'is_active', end: 'is_active = FALSE' } },
      firm_portal_sessions: {
        kind: 'not transferable',
        opens: { condition: 'expires_at > now()', end: 'expires_at = now()' },
      },
      firm_portal_activity_log: { ids: { actor_id: null }, inCopies: { actor_id: 'NULL' } },
    },
  },
  {
    name: "documents and messages of the firm's portal",
    run: `
      CREATE TABLE IF NOT EXISTS firm_portal_documents (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        uploaded_by_type TEXT NOT NULL, -- 'accountant' or 'client', whose id stands beside it
        uploaded_by_id INTEGER,
        file_name TEXT NOT NULL,
        file_type TEXT NOT NULL,
        file_size BIGINT NOT NULL,
        file_data BYTEA NOT NULL,
        description TEXT,
        is_visible_to_client BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS firm_portal_documents_by_company ON firm_portal_documents (company_id, created_at);

      CREATE TABLE IF NOT EXISTS firm_portal_messages (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        sender_type TEXT NOT NULL, -- 'accountant' or 'client', whose id stands beside it
        sender_id INTEGER,
        sender_name TEXT,
        message TEXT NOT NULL,
        is_read BOOLEAN NOT NULL DEFAULT FALSE, -- by the other side
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS firm_portal_messages_by_company ON firm_portal_messages (company_id, created_at);
      CREATE INDEX IF NOT EXISTS firm_portal_messages_unread ON firm_portal_messages (company_id, sender_type)
        WHERE NOT is_read;`,
    tables: {
      firm_portal_documents: { ids: { uploaded_by_id: null }, inCopies: { uploaded_by_id: 'NULL' } },
      firm_portal_messages: { ids: { sender_id: null }, inCopies: { sender_id: 'NULL' } },
    },
  },
];
