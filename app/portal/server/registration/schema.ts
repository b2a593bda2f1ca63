// Sign-up forms, and the registrations that came through them. The online service shows the forms; here is what counts.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Creates the tables of forms and registrations with statements that can be run again, and states
 * how their rows are treated in copies. Deleting a form, even by the cascade from its company,
 * fires a trigger that keeps its share token in a table without a company, unless settled_at is
 * set. The unique pair of company and arrival key stops a registration that arrives twice from
 * being stored twice. Deleting a customer or reviewer only empties the reference. Copied forms
 * start inactive with a new token: two UUIDs without their hyphens, 64 characters.
 */
export const registrationSchema: SchemaSection = {
  name: 'sign-up forms',
  run: `
    CREATE TABLE IF NOT EXISTS registration_portals (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      name VARCHAR(255) NOT NULL,
      description TEXT,
      confirmation_message TEXT,
      share_token TEXT NOT NULL UNIQUE, -- stands on posters: whoever has it may register, no more
      fields JSONB NOT NULL,
      closes_at TIMESTAMPTZ,
      is_active BOOLEAN NOT NULL DEFAULT TRUE,
      auto_create BOOLEAN NOT NULL DEFAULT FALSE,
      max_submissions_per_day INTEGER NOT NULL DEFAULT 200,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      needs_publish BOOLEAN NOT NULL DEFAULT TRUE,
      last_published_at TIMESTAMPTZ,
      live_until TIMESTAMPTZ,
      deactivated_at TIMESTAMPTZ,
      archived_at TIMESTAMPTZ, -- since then the company is, and its forms are closed
      deleted_at TIMESTAMPTZ,
      settled_at TIMESTAMPTZ, -- when the last registrations of a deleted form had arrived
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS registration_portals_by_company ON registration_portals (company_id);
    CREATE INDEX IF NOT EXISTS registration_portals_by_creator ON registration_portals (created_by)
      WHERE created_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS registration_portal_retired_tokens (
      share_token TEXT PRIMARY KEY
    );

    -- The forms of a deleted company would go on collecting people's data.
    CREATE OR REPLACE FUNCTION retire_form() RETURNS trigger LANGUAGE plpgsql AS $$
    BEGIN
      INSERT INTO registration_portal_retired_tokens (share_token) VALUES (OLD.share_token) ON CONFLICT DO NOTHING;
      RETURN NULL;
    END $$;
    CREATE OR REPLACE TRIGGER retire_deleted_forms AFTER DELETE ON registration_portals
      FOR EACH ROW WHEN (OLD.settled_at IS NULL) EXECUTE FUNCTION retire_form();

    CREATE TABLE IF NOT EXISTS registration_submissions (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      portal_id INTEGER NOT NULL REFERENCES registration_portals ON DELETE CASCADE,
      arrival_key TEXT NOT NULL, -- the online service's own id of it
      status TEXT NOT NULL DEFAULT 'pending', -- or 'approved', 'merged', 'rejected'
      answers JSONB NOT NULL,
      submitted_at TIMESTAMPTZ NOT NULL,
      customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
      reviewed_at TIMESTAMPTZ,
      reviewed_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      UNIQUE (company_id, arrival_key)
    );
    CREATE INDEX IF NOT EXISTS registration_submissions_by_company
      ON registration_submissions (company_id, status, submitted_at);
    CREATE INDEX IF NOT EXISTS registration_submissions_by_portal ON registration_submissions (portal_id, status);
    CREATE INDEX IF NOT EXISTS registration_submissions_by_customer ON registration_submissions (customer_id)
      WHERE customer_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS registration_submissions_by_reviewer ON registration_submissions (reviewed_by)
      WHERE reviewed_by IS NOT NULL;

    -- People who register or book are looked for among the customers by their names.
    CREATE INDEX IF NOT EXISTS customers_by_plain_name ON customers (company_id, lower(btrim(customer_name)));`,
  tables: {
    registration_portals: {
      inCopies: {
        share_token: "replace(gen_random_uuid()::text || gen_random_uuid()::text, '-', '')",
        is_active: 'FALSE',
        needs_publish: 'FALSE',
        live_until: 'NULL',
      },
    },
    registration_portal_retired_tokens: 'installation',
    registration_submissions: { ids: { answers: null } },
  },
};
