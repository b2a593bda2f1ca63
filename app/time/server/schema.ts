// Hours that people worked, and the projects they worked on. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * The sections build on each other in this order: punch_id in the last one needs
 * time_clock_punches from the second, which refers to projects from the first. Every statement may
 * run again on a database that has it already. The triggers chain: when the last line for an entry
 * leaves its invoice, free_unbilled_time clears invoice_id, and that update makes free_time_entry
 * reset invoiced. Partial unique indexes allow one open punch per employee and one running timer
 * per user and company; rows with an end don't count. The update that stops earlier timers must
 * precede its index, which couldn't be built over duplicates.
 */
export const schema: SchemaSection[] = [
  {
    name: 'projects and time entries',
    run: `
      CREATE TABLE IF NOT EXISTS projects (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers,
        name TEXT NOT NULL,
        code TEXT,
        description TEXT,
        status TEXT DEFAULT 'active',
        budget_hours NUMERIC,
        budget_amount DECIMAL(15,2),
        hourly_rate NUMERIC,
        start_date DATE,
        end_date DATE,
        color TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS projects_by_company ON projects (company_id);
      CREATE INDEX IF NOT EXISTS projects_by_customer ON projects (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS projects_by_creator ON projects (created_by) WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS time_entries (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER REFERENCES users ON DELETE SET NULL,
        customer_id INTEGER REFERENCES customers,
        project_id INTEGER REFERENCES projects,
        entry_date DATE NOT NULL,
        hours NUMERIC NOT NULL DEFAULT 0,
        description TEXT,
        billable BOOLEAN NOT NULL DEFAULT TRUE,
        hourly_rate NUMERIC,
        total_amount DECIMAL(15,2),
        invoiced BOOLEAN NOT NULL DEFAULT FALSE,
        invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL, -- the invoice that billed the entry
        timer_start TIMESTAMPTZ,
        timer_end TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS time_entries_by_company ON time_entries (company_id, entry_date);
      CREATE INDEX IF NOT EXISTS time_entries_by_user ON time_entries (user_id) WHERE user_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_entries_by_customer ON time_entries (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_entries_by_project ON time_entries (project_id) WHERE project_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_entries_by_invoice ON time_entries (invoice_id) WHERE invoice_id IS NOT NULL;

      -- The hours of a deleted invoice can be billed again.
      CREATE OR REPLACE FUNCTION free_time_entry() RETURNS trigger LANGUAGE plpgsql AS $$
      BEGIN
        NEW.invoiced := FALSE;
        RETURN NEW;
      END $$;
      CREATE OR REPLACE TRIGGER free_time_entry BEFORE UPDATE OF invoice_id ON time_entries
        FOR EACH ROW WHEN (OLD.invoice_id IS NOT NULL AND NEW.invoice_id IS NULL) EXECUTE FUNCTION free_time_entry();`,
  },
  {
    name: 'time clock',
    run: `
      -- A setting that is null stands for its default.
      CREATE TABLE IF NOT EXISTS time_clock_settings (
        company_id INTEGER PRIMARY KEY REFERENCES companies ON DELETE CASCADE,
        require_photo BOOLEAN DEFAULT TRUE,
        require_geo BOOLEAN DEFAULT TRUE,
        require_project BOOLEAN DEFAULT FALSE,
        require_notes_on_clockout BOOLEAN DEFAULT FALSE,
        ot_threshold_weekly_hours DECIMAL(6,2) DEFAULT 40,
        ot_multiplier DECIMAL(6,2) DEFAULT 1.5,
        workweek_starts_on INTEGER DEFAULT 1, -- 0 is Sunday
        auto_approve_under_minutes INTEGER DEFAULT 0,
        pin_lockout_attempts INTEGER DEFAULT 5,
        pin_lockout_minutes INTEGER DEFAULT 15,
        max_shift_hours DECIMAL(6,2) DEFAULT 16,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );

      CREATE TABLE IF NOT EXISTS time_clock_kiosk_devices (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        device_name TEXT NOT NULL,
        device_token TEXT NOT NULL UNIQUE, -- a digest: who reads the table can't clock anybody in
        device_fingerprint TEXT,
        location_label TEXT,
        paired_by INTEGER REFERENCES users ON DELETE SET NULL,
        paired_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        last_seen_at TIMESTAMPTZ,
        last_ip TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE
      );
      CREATE INDEX IF NOT EXISTS time_clock_kiosk_devices_by_company ON time_clock_kiosk_devices (company_id);
      CREATE INDEX IF NOT EXISTS time_clock_kiosk_devices_by_pairer ON time_clock_kiosk_devices (paired_by)
        WHERE paired_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS time_clock_pins (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        employee_id INTEGER NOT NULL REFERENCES employees, -- whose link must end before they can go
        pin_hash TEXT NOT NULL,
        failed_attempts INTEGER NOT NULL DEFAULT 0,
        locked_until TIMESTAMPTZ,
        time_clock_enabled BOOLEAN NOT NULL DEFAULT TRUE,
        require_photo BOOLEAN, -- null follows the company, as below
        require_geo BOOLEAN,
        pin_last_reset_at TIMESTAMPTZ,
        self_punch_token TEXT, -- encrypted
        self_punch_digest TEXT UNIQUE,
        self_punch_token_created_at TIMESTAMPTZ,
        -- What the cloud service knows of the link: null for nothing, else 'current' or 'outdated'.
        cloud_state TEXT,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, employee_id)
      );
      CREATE INDEX IF NOT EXISTS time_clock_pins_by_employee ON time_clock_pins (employee_id);

      -- Links that no longer open anything. They are kept, since punches made on them may still be on their way.
      CREATE TABLE IF NOT EXISTS time_clock_ended_links (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        employee_id INTEGER NOT NULL REFERENCES employees,
        link_token TEXT NOT NULL, -- encrypted
        link_digest TEXT NOT NULL UNIQUE,
        reason TEXT NOT NULL,
        ended_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        cloud_told_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS time_clock_ended_links_by_company ON time_clock_ended_links (company_id);
      CREATE INDEX IF NOT EXISTS time_clock_ended_links_by_employee ON time_clock_ended_links (employee_id);
      CREATE INDEX IF NOT EXISTS time_clock_ended_links_untold ON time_clock_ended_links (id) WHERE cloud_told_at IS NULL;

      CREATE TABLE IF NOT EXISTS time_clock_punches (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        employee_id INTEGER NOT NULL REFERENCES employees,
        project_id INTEGER REFERENCES projects,
        punch_in_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        punch_in_latitude DOUBLE PRECISION,
        punch_in_longitude DOUBLE PRECISION,
        punch_in_accuracy_meters DOUBLE PRECISION,
        punch_in_photo BYTEA, -- JPEG
        punch_in_source TEXT NOT NULL,
        punch_in_device_id INTEGER REFERENCES time_clock_kiosk_devices ON DELETE SET NULL,
        punch_out_at TIMESTAMPTZ,
        punch_out_latitude DOUBLE PRECISION,
        punch_out_longitude DOUBLE PRECISION,
        punch_out_notes TEXT,
        punch_out_source TEXT,
        punch_out_device_id INTEGER REFERENCES time_clock_kiosk_devices ON DELETE SET NULL,
        duration_minutes INTEGER,
        approval_status TEXT NOT NULL DEFAULT 'pending', -- then 'auto_approved', 'approved' or 'rejected'
        approved_by INTEGER REFERENCES users ON DELETE SET NULL,
        approved_at TIMESTAMPTZ,
        rejection_reason TEXT,
        manager_note TEXT,
        edited_by INTEGER REFERENCES users ON DELETE SET NULL,
        edited_at TIMESTAMPTZ,
        exported_to_payroll BOOLEAN NOT NULL DEFAULT FALSE,
        exported_at TIMESTAMPTZ,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE UNIQUE INDEX IF NOT EXISTS time_clock_punches_open ON time_clock_punches (employee_id)
        WHERE punch_out_at IS NULL;
      CREATE INDEX IF NOT EXISTS time_clock_punches_by_time ON time_clock_punches (company_id, punch_in_at);
      CREATE INDEX IF NOT EXISTS time_clock_punches_by_employee ON time_clock_punches (employee_id, punch_in_at);
      CREATE INDEX IF NOT EXISTS time_clock_punches_by_project ON time_clock_punches (project_id)
        WHERE project_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_clock_punches_by_device_in ON time_clock_punches (punch_in_device_id)
        WHERE punch_in_device_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_clock_punches_by_device_out ON time_clock_punches (punch_out_device_id)
        WHERE punch_out_device_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_clock_punches_by_approver ON time_clock_punches (approved_by)
        WHERE approved_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_clock_punches_by_editor ON time_clock_punches (edited_by)
        WHERE edited_by IS NOT NULL;

      -- What came from the cloud service already, by the ids that it gave: each end of a punch is stored once.
      CREATE TABLE IF NOT EXISTS time_clock_cloud_punches (
        cloud_key TEXT PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        stored_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS time_clock_cloud_punches_by_company ON time_clock_cloud_punches (company_id);

      -- Their hours count as exported, so the files are kept: the download may have got lost.
      CREATE TABLE IF NOT EXISTS time_clock_payroll_files (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        file_name TEXT NOT NULL,
        format TEXT NOT NULL, -- 'gusto' or 'adp'
        start_date DATE NOT NULL,
        end_date DATE NOT NULL,
        punch_count INTEGER NOT NULL,
        content TEXT NOT NULL,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS time_clock_payroll_files_by_company ON time_clock_payroll_files (company_id);
      CREATE INDEX IF NOT EXISTS time_clock_payroll_files_by_creator ON time_clock_payroll_files (created_by)
        WHERE created_by IS NOT NULL;`,
    tables: {
      time_clock_kiosk_devices: {
        kind: 'not transferable',
        opens: { condition: 'is_active', end: 'is_active = FALSE' },
      },
      // They go with their employee, and back only into the company whose links they were.
      time_clock_ended_links: { encrypted: ['link_token'], reaches: ['link_digest'] },
      time_clock_cloud_punches: 'not transferable',
      time_clock_pins: {
        encrypted: ['self_punch_token'],
        opens: {
          condition: 'self_punch_digest IS NOT NULL',
          end: 'self_punch_token = NULL, self_punch_digest = NULL, self_punch_token_created_at = NULL, cloud_state = NULL',
          key: 'self_punch_digest',
        },
        inCopies: {
          self_punch_token: 'NULL',
          self_punch_digest: 'NULL',
          self_punch_token_created_at: 'NULL',
          cloud_state: 'NULL',
        },
      },
    },
  },
  {
    name: 'hours of the time clock',
    run: `
      ALTER TABLE time_entries
        ADD COLUMN IF NOT EXISTS employee_id INTEGER REFERENCES employees,
        ADD COLUMN IF NOT EXISTS approval_status TEXT,
        ADD COLUMN IF NOT EXISTS regular_hours NUMERIC,
        ADD COLUMN IF NOT EXISTS overtime_hours NUMERIC,
        ADD COLUMN IF NOT EXISTS punch_id INTEGER UNIQUE REFERENCES time_clock_punches ON DELETE CASCADE;
      CREATE INDEX IF NOT EXISTS time_entries_by_employee ON time_entries (employee_id, entry_date)
        WHERE employee_id IS NOT NULL;
      -- Of two that were started at once before there was this rule, the later one goes on.
      UPDATE time_entries entry SET timer_end = timer_start
      WHERE timer_start IS NOT NULL AND timer_end IS NULL AND EXISTS (
        SELECT FROM time_entries later
        WHERE later.company_id = entry.company_id AND later.user_id = entry.user_id AND later.id > entry.id
          AND later.timer_start IS NOT NULL AND later.timer_end IS NULL);
      CREATE UNIQUE INDEX IF NOT EXISTS time_entries_one_timer ON time_entries (company_id, user_id)
        WHERE timer_start IS NOT NULL AND timer_end IS NULL;

      -- Hours whose line was taken off their invoice can be billed again. Looked at before the commit, when all lines of
      -- the invoice are written.
      CREATE OR REPLACE FUNCTION free_unbilled_time() RETURNS trigger LANGUAGE plpgsql AS $$
      BEGIN
        UPDATE time_entries SET invoice_id = NULL, updated_at = now()
        WHERE id = OLD.time_entry_id AND company_id = OLD.company_id AND invoice_id = OLD.invoice_id AND NOT EXISTS (
          SELECT FROM invoice_items WHERE time_entry_id = OLD.time_entry_id AND invoice_id = OLD.invoice_id);
        RETURN NULL;
      END $$;
      DROP TRIGGER IF EXISTS free_unbilled_time ON invoice_items;
      CREATE CONSTRAINT TRIGGER free_unbilled_time AFTER DELETE OR UPDATE OF time_entry_id ON invoice_items
        DEFERRABLE INITIALLY DEFERRED FOR EACH ROW WHEN (OLD.time_entry_id IS NOT NULL)
        EXECUTE FUNCTION free_unbilled_time();`,
  },
];
