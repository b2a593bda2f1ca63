// Requests for money, who has to approve them, and the portal through which outsiders send theirs.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Statement order matters: a referenced table must exist first, so profiles precede portal users,
 * and both precede requests. IF NOT EXISTS lets the script run again, but a column added to a
 * CREATE TABLE won't reach a table that exists; that takes an ALTER, as for vendors. Deleting a
 * company removes its rows by cascade, whereas deleting a user, vendor or account just empties the
 * reference, so requests survive. Partial unique index tamrix_approval_chains_one_default allows
 * one default chain per company. Under tables, inCopies gives replacement values: share_digest and
 * company_identifier are UNIQUE, so a second row with the same value would be refused.
 */
export const schema: SchemaSection[] = [
  {
    name: 'payment requests',
    run: `
      ALTER TABLE vendors ADD COLUMN IF NOT EXISTS preferred_payment_method TEXT;

      CREATE TABLE IF NOT EXISTS tamrix_approval_chains (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        description TEXT,
        is_default BOOLEAN NOT NULL DEFAULT FALSE,
        min_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        max_amount DECIMAL(15,2), -- empty: no upper bound
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS tamrix_approval_chains_by_company ON tamrix_approval_chains (company_id);
      CREATE UNIQUE INDEX IF NOT EXISTS tamrix_approval_chains_one_default ON tamrix_approval_chains (company_id)
        WHERE is_default;

      CREATE TABLE IF NOT EXISTS tamrix_approval_steps (
        id SERIAL PRIMARY KEY,
        chain_id INTEGER NOT NULL REFERENCES tamrix_approval_chains ON DELETE CASCADE,
        step_order INTEGER NOT NULL,
        approver_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        approver_label TEXT,
        is_required BOOLEAN NOT NULL DEFAULT TRUE
      );
      CREATE INDEX IF NOT EXISTS tamrix_approval_steps_by_chain ON tamrix_approval_steps (chain_id, step_order);
      CREATE INDEX IF NOT EXISTS tamrix_approval_steps_by_approver ON tamrix_approval_steps (approver_user_id)
        WHERE approver_user_id IS NOT NULL;

      -- Tokens are encrypted, since whoever has one may send requests. Their digests find them again.
      CREATE TABLE IF NOT EXISTS tamrix_portal_profiles (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        description TEXT,
        access_mode TEXT NOT NULL DEFAULT 'login', -- or 'link'
        share_token TEXT,
        share_digest TEXT UNIQUE,
        share_token_expires_at TIMESTAMPTZ,
        max_submissions_per_day INTEGER NOT NULL DEFAULT 50,
        receipt_policy TEXT NOT NULL DEFAULT 'off',
        show_payment_method BOOLEAN NOT NULL DEFAULT FALSE,
        payment_method_label TEXT,
        payment_method_note TEXT,
        zelle_field_mode TEXT NOT NULL DEFAULT 'optional',
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        is_default BOOLEAN NOT NULL DEFAULT FALSE,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        ended_at TIMESTAMPTZ, -- since when it is inactive
        cloud_state TEXT -- what the cloud service has: nothing as long as it is empty, 'outdated' or 'current'
      );
      CREATE INDEX IF NOT EXISTS tamrix_portal_profiles_by_company ON tamrix_portal_profiles (company_id);
      CREATE INDEX IF NOT EXISTS tamrix_portal_profiles_by_creator ON tamrix_portal_profiles (created_by)
        WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS tamrix_portal_users (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        email TEXT NOT NULL,
        name TEXT NOT NULL,
        role TEXT NOT NULL DEFAULT 'submitter',
        invite_token TEXT,
        invite_expires_at TIMESTAMPTZ,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        last_login TIMESTAMPTZ,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        portal_profile_id INTEGER REFERENCES tamrix_portal_profiles ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        ended_at TIMESTAMPTZ, -- since when it is inactive
        cloud_state TEXT, -- as that of profiles
        is_mailed BOOLEAN NOT NULL DEFAULT FALSE -- the invitation has left
      );
      CREATE UNIQUE INDEX IF NOT EXISTS tamrix_portal_users_by_email ON tamrix_portal_users (company_id, lower(email));
      CREATE INDEX IF NOT EXISTS tamrix_portal_users_by_profile ON tamrix_portal_users (portal_profile_id)
        WHERE portal_profile_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS tamrix_portal_users_by_creator ON tamrix_portal_users (created_by)
        WHERE created_by IS NOT NULL;

      -- Deleted people and profiles, and replaced links: the cloud service has to hear of them, and what came through them
      -- after their end is left out.
      CREATE TABLE IF NOT EXISTS tamrix_ended_access (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        kind TEXT NOT NULL, -- 'portal-users' or 'portal-profiles'
        record_encrypted TEXT NOT NULL, -- what the service is told, as JSON
        email TEXT,
        share_digest TEXT,
        profile_number INTEGER, -- the id that the deleted profile had
        ended_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        cloud_told_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS tamrix_ended_access_by_company ON tamrix_ended_access (company_id);

      CREATE TABLE IF NOT EXISTS tamrix_requests (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        request_number TEXT NOT NULL,
        title TEXT NOT NULL,
        description TEXT,
        amount DECIMAL(15,2) NOT NULL,
        category TEXT,
        priority TEXT NOT NULL DEFAULT 'normal',
        status TEXT NOT NULL DEFAULT 'pending',
        vendor_id INTEGER REFERENCES vendors ON DELETE SET NULL,
        account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        due_date DATE,
        pay_to_type TEXT NOT NULL DEFAULT 'submitter',
        pay_to_name TEXT,
        pay_to_zelle_email TEXT,
        pay_to_zelle_phone TEXT,
        pay_to_vendor_id INTEGER REFERENCES vendors ON DELETE SET NULL,
        preferred_payment_method TEXT,
        additional_notify_emails TEXT[],
        notify_payee_on_paid BOOLEAN, -- empty: as the company's settings say
        submitted_by_name TEXT,
        submitted_by_email TEXT,
        submitted_by_portal_user_id INTEGER REFERENCES tamrix_portal_users ON DELETE SET NULL,
        portal_profile_id INTEGER REFERENCES tamrix_portal_profiles ON DELETE SET NULL,
        approval_chain_id INTEGER REFERENCES tamrix_approval_chains ON DELETE SET NULL,
        terms_version INTEGER NOT NULL DEFAULT 1, -- rises when amount, payee or Zelle contact change: what was approved is another
        transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_date ON tamrix_requests (company_id, created_at, id);
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_number ON tamrix_requests (company_id, request_number);
      -- The figures are read from it alone.
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_status ON tamrix_requests (company_id, status) INCLUDE (amount);
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_category ON tamrix_requests (company_id, category)
        WHERE category IS NOT NULL;
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_entry ON tamrix_requests (transaction_id) WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_vendor ON tamrix_requests (vendor_id) WHERE vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_payee ON tamrix_requests (pay_to_vendor_id)
        WHERE pay_to_vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_account ON tamrix_requests (account_id) WHERE account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_portal_user ON tamrix_requests (submitted_by_portal_user_id)
        WHERE submitted_by_portal_user_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_profile ON tamrix_requests (portal_profile_id)
        WHERE portal_profile_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS tamrix_requests_by_chain ON tamrix_requests (approval_chain_id)
        WHERE approval_chain_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS tamrix_request_approvals (
        id SERIAL PRIMARY KEY,
        request_id INTEGER NOT NULL REFERENCES tamrix_requests ON DELETE CASCADE,
        approver_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        step_order INTEGER NOT NULL,
        is_required BOOLEAN NOT NULL DEFAULT TRUE,
        status TEXT NOT NULL DEFAULT 'pending',
        asked_version INTEGER, -- of the terms about which the approver got the alert
        notes TEXT,
        decided_at TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS tamrix_request_approvals_by_request ON tamrix_request_approvals (request_id);
      CREATE INDEX IF NOT EXISTS tamrix_request_approvals_by_approver ON tamrix_request_approvals (approver_user_id)
        WHERE approver_user_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS tamrix_activity_log (
        id SERIAL PRIMARY KEY,
        request_id INTEGER NOT NULL REFERENCES tamrix_requests ON DELETE CASCADE,
        action TEXT NOT NULL,
        performed_by_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        performed_by_name TEXT,
        details TEXT,
        terms_version INTEGER, -- what a decision was about
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS tamrix_activity_log_by_request ON tamrix_activity_log (request_id, id);
      CREATE INDEX IF NOT EXISTS tamrix_activity_log_by_user ON tamrix_activity_log (performed_by_user_id)
        WHERE performed_by_user_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS tamrix_messages (
        id SERIAL PRIMARY KEY,
        request_id INTEGER NOT NULL REFERENCES tamrix_requests ON DELETE CASCADE,
        sender_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        sender_name TEXT,
        message TEXT NOT NULL,
        is_internal BOOLEAN NOT NULL DEFAULT FALSE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS tamrix_messages_by_request ON tamrix_messages (request_id);
      CREATE INDEX IF NOT EXISTS tamrix_messages_by_sender ON tamrix_messages (sender_user_id)
        WHERE sender_user_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS tamrix_attachments (
        id SERIAL PRIMARY KEY,
        request_id INTEGER NOT NULL REFERENCES tamrix_requests ON DELETE CASCADE,
        file_name TEXT NOT NULL,
        file_type TEXT NOT NULL,
        file_size INTEGER NOT NULL,
        file_data BYTEA NOT NULL,
        uploaded_by_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        uploaded_by_name TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      -- Photos and PDFs are packed already: trying again takes most of the time.
      ALTER TABLE tamrix_attachments ALTER COLUMN file_data SET STORAGE EXTERNAL;
      CREATE INDEX IF NOT EXISTS tamrix_attachments_by_request ON tamrix_attachments (request_id);
      CREATE INDEX IF NOT EXISTS tamrix_attachments_by_user ON tamrix_attachments (uploaded_by_user_id)
        WHERE uploaded_by_user_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS tamrix_quick_links (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        label TEXT NOT NULL,
        url TEXT NOT NULL,
        icon TEXT NOT NULL DEFAULT 'external-link',
        color TEXT NOT NULL DEFAULT '#1a73e8',
        display_order INTEGER NOT NULL DEFAULT 0,
        is_active BOOLEAN NOT NULL DEFAULT TRUE
      );
      CREATE INDEX IF NOT EXISTS tamrix_quick_links_by_company ON tamrix_quick_links (company_id);

      CREATE TABLE IF NOT EXISTS tamrix_settings (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL UNIQUE REFERENCES companies ON DELETE CASCADE,
        zelle_send_enabled BOOLEAN,
        zelle_unsupported_institutions TEXT[] NOT NULL DEFAULT '{}',
        default_notify_payee_on_paid BOOLEAN,
        company_identifier TEXT UNIQUE, -- what the cloud service calls the company, whatever its name is later
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );

      -- Submissions that have arrived. They stay known when their request is deleted.
      CREATE TABLE IF NOT EXISTS tamrix_submissions (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        submission_key TEXT NOT NULL,
        arrived_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        PRIMARY KEY (company_id, submission_key)
      );`,
    tables: {
      tamrix_requests: { calledAs: ['payment request'] },
      tamrix_portal_profiles: {
        encrypted: ['share_token'],
        opens: { condition: 'is_active', end: 'is_active = FALSE', key: 'share_digest' },
        inCopies: { share_token: 'NULL', share_digest: 'NULL', is_active: 'FALSE', cloud_state: 'NULL' },
      },
      tamrix_portal_users: {
        encrypted: ['invite_token'],
        opens: { condition: 'is_active', end: 'is_active = FALSE' },
        inCopies: { invite_token: 'NULL', invite_expires_at: 'NULL', is_active: 'FALSE', cloud_state: 'NULL' },
      },
      tamrix_ended_access: 'not transferable',
      tamrix_submissions: 'not transferable',
      tamrix_settings: { inCopies: { company_identifier: 'NULL' } },
    },
  },
];
