// The calendar of a company that works by appointment, and what customers find of it online.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Statements use IF NOT EXISTS or OR REPLACE, so they can run again on a database that has them; a
 * changed column in an existing CREATE TABLE would therefore not reach it. Deleting an invoice
 * sets invoice_id to null, which fires free_appointment and puts the appointment back to
 * 'completed'. Deleting a company cascades to its settings, where end_booking_page saves the token
 * of a published page; dovari_ended_pages has no company column, so that row survives. Under
 * inCopies, booking tokens and keys become null, and unsent reminders count as sent, so a copy
 * does not remind customers a second time.
 */
export const appointmentSchema: SchemaSection[] = [
  {
    name: 'appointments',
    run: `
      -- At the company's own Stripe account: a card on file belongs to somebody there.
      ALTER TABLE customers ADD COLUMN IF NOT EXISTS stripe_customer_id TEXT;

      CREATE TABLE IF NOT EXISTS appointments (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        product_id INTEGER REFERENCES products ON DELETE SET NULL,
        assigned_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        appointment_date DATE NOT NULL,
        start_time TEXT NOT NULL, -- '09:30', so that times compare as texts
        end_time TEXT,
        duration_minutes INTEGER NOT NULL DEFAULT 60,
        title TEXT,
        description TEXT,
        location TEXT,
        notes TEXT,
        internal_notes TEXT,
        price DECIMAL(15,2),
        currency_code VARCHAR(3) NOT NULL DEFAULT 'USD',
        color VARCHAR(7) NOT NULL DEFAULT '#1976D2',
        status TEXT NOT NULL DEFAULT 'scheduled',
        payment_mode TEXT NOT NULL DEFAULT 'pay_later',
        payment_status TEXT NOT NULL DEFAULT 'pending',
        discount_type TEXT,
        discount_percent DECIMAL(5,2) NOT NULL DEFAULT 0,
        discount_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL,
        payment_id INTEGER REFERENCES customer_payments ON DELETE SET NULL, -- what its card has paid
        awaits_payment BOOLEAN NOT NULL DEFAULT FALSE, -- holds its time while the card is charged
        booking_key TEXT, -- of the request that charges the card
        booking_digest TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, booking_key)
      );
      CREATE INDEX IF NOT EXISTS appointments_by_day ON appointments (company_id, appointment_date, start_time);
      CREATE INDEX IF NOT EXISTS appointments_by_customer ON appointments (customer_id, appointment_date)
        WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS appointments_by_product ON appointments (product_id) WHERE product_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS appointments_by_user ON appointments (assigned_user_id)
        WHERE assigned_user_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS appointments_by_invoice ON appointments (invoice_id) WHERE invoice_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS appointments_by_payment ON appointments (payment_id) WHERE payment_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS appointments_awaiting_payment ON appointments (updated_at) WHERE awaits_payment;

      -- Without its invoice the work can be billed again.
      CREATE OR REPLACE FUNCTION free_appointment() RETURNS trigger LANGUAGE plpgsql AS $$
      BEGIN
        NEW.status := 'completed';
        RETURN NEW;
      END $$;
      CREATE OR REPLACE TRIGGER free_appointment BEFORE UPDATE OF invoice_id ON appointments
        FOR EACH ROW WHEN (OLD.invoice_id IS NOT NULL AND NEW.invoice_id IS NULL) EXECUTE FUNCTION free_appointment();

      CREATE TABLE IF NOT EXISTS appointment_reminders (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        appointment_id INTEGER NOT NULL UNIQUE REFERENCES appointments ON DELETE CASCADE,
        reminder_type TEXT NOT NULL DEFAULT 'email',
        remind_at TIMESTAMPTZ NOT NULL,
        sent_at TIMESTAMPTZ -- set before the mail leaves, so that nobody gets it twice
      );
      CREATE INDEX IF NOT EXISTS appointment_reminders_by_company ON appointment_reminders (company_id);
      CREATE INDEX IF NOT EXISTS appointment_reminders_due ON appointment_reminders (remind_at) WHERE sent_at IS NULL;

      CREATE TABLE IF NOT EXISTS dovari_business_hours (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        day_of_week INTEGER NOT NULL, -- 0 is Sunday
        is_open BOOLEAN NOT NULL,
        open_time TEXT NOT NULL,
        close_time TEXT NOT NULL,
        break_start TEXT,
        break_end TEXT,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, day_of_week)
      );

      CREATE TABLE IF NOT EXISTS dovari_blocked_times (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        title TEXT NOT NULL,
        blocked_date DATE NOT NULL,
        start_time TEXT,
        end_time TEXT,
        recurrence TEXT NOT NULL DEFAULT 'none',
        notes TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS dovari_blocked_times_by_day ON dovari_blocked_times (company_id, blocked_date);
      CREATE INDEX IF NOT EXISTS dovari_blocked_times_by_user ON dovari_blocked_times (created_by)
        WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS dovari_settings (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL UNIQUE REFERENCES companies ON DELETE CASCADE,
        read_only BOOLEAN NOT NULL DEFAULT FALSE,
        read_only_reason TEXT,
        auto_invoice_on_complete BOOLEAN NOT NULL DEFAULT FALSE,
        allow_public_booking BOOLEAN NOT NULL DEFAULT FALSE,
        public_booking_token TEXT UNIQUE, -- stands in a public address
        booking_page_title TEXT,
        booking_page_description TEXT,
        booking_page_color VARCHAR(7),
        default_location TEXT,
        slot_duration_minutes INTEGER NOT NULL DEFAULT 60,
        buffer_minutes INTEGER NOT NULL DEFAULT 0,
        max_daily_appointments INTEGER NOT NULL DEFAULT 20,
        default_payment_mode TEXT NOT NULL DEFAULT 'pay_later',
        default_reminder_hours INTEGER NOT NULL DEFAULT 24,
        military_discount_enabled BOOLEAN NOT NULL DEFAULT FALSE,
        military_discount_percent DECIMAL(5,2) NOT NULL DEFAULT 10,
        senior_discount_enabled BOOLEAN NOT NULL DEFAULT FALSE,
        senior_discount_percent DECIMAL(5,2) NOT NULL DEFAULT 10,
        published_digest TEXT, -- of the page as the online service has it; empty while it has none
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );

      -- Bookings from the hosted page that have arrived. They stay known when their appointment is deleted.
      CREATE TABLE IF NOT EXISTS dovari_hosted_bookings (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        arrival_key TEXT NOT NULL,
        arrived_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        PRIMARY KEY (company_id, arrival_key)
      );

      -- Booking pages of deleted companies, until the online service has closed them.
      CREATE TABLE IF NOT EXISTS dovari_ended_pages (
        booking_token TEXT PRIMARY KEY
      );
      CREATE OR REPLACE FUNCTION end_booking_page() RETURNS trigger LANGUAGE plpgsql AS $$
      BEGIN
        INSERT INTO dovari_ended_pages (booking_token) VALUES (OLD.public_booking_token) ON CONFLICT DO NOTHING;
        RETURN NULL;
      END $$;
      CREATE OR REPLACE TRIGGER end_booking_page AFTER DELETE ON dovari_settings
        FOR EACH ROW WHEN (OLD.published_digest IS NOT NULL) EXECUTE FUNCTION end_booking_page();`,
    tables: {
      customers: { inCopies: { stripe_customer_id: 'NULL' } },
      appointments: { inCopies: { booking_key: 'NULL' }, ids: { internal_notes: null } },
      appointment_reminders: { inCopies: { sent_at: 'COALESCE(sent_at, now())' } },
      dovari_settings: {
        inCopies: { allow_public_booking: 'FALSE', public_booking_token: 'NULL', published_digest: 'NULL' },
      },
      dovari_hosted_bookings: 'not transferable',
      dovari_ended_pages: 'installation',
    },
  },
  {
    name: 'service plans',
    run: `
      ALTER TABLE subscription_plans
        ADD COLUMN IF NOT EXISTS price DECIMAL(15,2), -- for one cycle
        ADD COLUMN IF NOT EXISTS currency_code VARCHAR(3) NOT NULL DEFAULT 'USD',
        ADD COLUMN IF NOT EXISTS max_bookings_per_month INTEGER,
        ADD COLUMN IF NOT EXISTS included_services JSONB,
        ADD COLUMN IF NOT EXISTS billing_cycle TEXT; -- 'monthly', 'quarterly' or 'annual'
      ALTER TABLE customer_subscriptions
        ADD COLUMN IF NOT EXISTS period_start DATE,
        ADD COLUMN IF NOT EXISTS period_end DATE, -- its last day
        ADD COLUMN IF NOT EXISTS next_billing_date DATE,
        ADD COLUMN IF NOT EXISTS bookings_used_this_period INTEGER NOT NULL DEFAULT 0;
      CREATE INDEX IF NOT EXISTS customer_subscriptions_in_period ON customer_subscriptions (period_end)
        WHERE status = 'active' AND period_end IS NOT NULL;`,
  },
];
