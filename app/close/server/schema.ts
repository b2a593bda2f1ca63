// The checklist by which a company closes its months.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Templates and periods are created before the tasks that refer to them. A table that exists is
 * left as it is, so a column added to a CREATE TABLE here doesn't reach older databases by that
 * statement. Tasks hold their own title and category, so they outlive their template, whose
 * deletion just empties template_id. A month takes one task per template, but PostgreSQL treats
 * NULLs as distinct, so tasks without a template can be many. A deleted user leaves NULL behind,
 * and labels such as done_by_label still say who it was.
 */
export const monthEndSchema: SchemaSection = {
  name: 'month-end close',
  run: `
    CREATE TABLE IF NOT EXISTS cfo_close_settings (
      company_id INTEGER PRIMARY KEY REFERENCES companies ON DELETE CASCADE,
      templates_seeded_at TIMESTAMPTZ -- an emptied checklist stays empty
    );

    CREATE TABLE IF NOT EXISTS cfo_close_task_templates (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      title VARCHAR(200) NOT NULL,
      description VARCHAR(2000),
      default_owner_user_id INTEGER REFERENCES users ON DELETE SET NULL,
      day_offset INTEGER NOT NULL DEFAULT 5 CHECK (day_offset BETWEEN 0 AND 60), -- business days after the month
      category VARCHAR(60) NOT NULL DEFAULT 'General',
      auto_check_key TEXT,
      sort_order INTEGER NOT NULL DEFAULT 0,
      active BOOLEAN NOT NULL DEFAULT TRUE,
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS cfo_close_task_templates_by_company ON cfo_close_task_templates (company_id);
    CREATE INDEX IF NOT EXISTS cfo_close_task_templates_by_owner ON cfo_close_task_templates (default_owner_user_id)
      WHERE default_owner_user_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cfo_close_periods (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      period_start DATE NOT NULL,
      period_end DATE NOT NULL,
      status TEXT NOT NULL DEFAULT 'open' CHECK (status IN ('open', 'closed', 'reopened')),
      closed_at TIMESTAMPTZ,
      closed_by INTEGER REFERENCES users ON DELETE SET NULL,
      closed_by_label VARCHAR(200), -- remote accountants have no row among the users
      reopened_at TIMESTAMPTZ,
      reopened_by INTEGER REFERENCES users ON DELETE SET NULL,
      reopened_by_label VARCHAR(200),
      reopen_reason TEXT,
      lock_date_before DATE, -- the company's lock date just before the month was locked
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      UNIQUE (company_id, period_end)
    );
    CREATE INDEX IF NOT EXISTS cfo_close_periods_by_closer ON cfo_close_periods (closed_by) WHERE closed_by IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cfo_close_periods_by_reopener ON cfo_close_periods (reopened_by)
      WHERE reopened_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cfo_close_tasks (
      id SERIAL PRIMARY KEY,
      close_period_id INTEGER NOT NULL REFERENCES cfo_close_periods ON DELETE CASCADE,
      template_id INTEGER REFERENCES cfo_close_task_templates ON DELETE SET NULL,
      title VARCHAR(200) NOT NULL,
      description VARCHAR(2000),
      category VARCHAR(60) NOT NULL,
      owner_user_id INTEGER REFERENCES users ON DELETE SET NULL,
      due_date DATE,
      done_at TIMESTAMPTZ,
      done_by INTEGER REFERENCES users ON DELETE SET NULL,
      done_by_label VARCHAR(200),
      note VARCHAR(2000),
      auto_check_key TEXT,
      auto_check_status TEXT, -- as it was at the sign-off, or when the month was last looked at
      auto_check_detail TEXT,
      overridden BOOLEAN NOT NULL DEFAULT FALSE, -- signed off over a failing check
      sort_order INTEGER NOT NULL DEFAULT 0,
      UNIQUE (close_period_id, template_id)
    );
    CREATE INDEX IF NOT EXISTS cfo_close_tasks_by_template ON cfo_close_tasks (template_id) WHERE template_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cfo_close_tasks_by_owner ON cfo_close_tasks (owner_user_id) WHERE owner_user_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cfo_close_tasks_by_signer ON cfo_close_tasks (done_by) WHERE done_by IS NOT NULL;`,
};
