// Children in care, their classrooms and what is billed for them each month. Families and agencies are ordinary customers.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Creates the tables of the preschool, in an order where each table stands after those of this
 * section that it refers to. Children point to a family, a classroom and a tuition plan, and
 * charges point to children. ps_billed_invoices marks an invoice as the one of a customer, month
 * and kind, and its unique key keeps a second from being written, even by two runs at once. When
 * an invoice is deleted, its marks in ps_billed_invoices and ps_billed_children go with it, while
 * its charges stay and wait again. Tables and indexes are made only where they don't exist, so the
 * section can run repeatedly.
 */
export const schema: SchemaSection[] = [
  {
    name: 'preschool records',
    run: `
      CREATE TABLE IF NOT EXISTS ps_settings (
        company_id INTEGER PRIMARY KEY REFERENCES companies ON DELETE CASCADE,
        sibling_discount_percent NUMERIC NOT NULL DEFAULT 0 CHECK (sibling_discount_percent BETWEEN 0 AND 100),
        registration_fee DECIMAL(15,2) NOT NULL DEFAULT 0 CHECK (registration_fee >= 0),
        late_pickup_grace_minutes INTEGER NOT NULL DEFAULT 5 CHECK (late_pickup_grace_minutes >= 0),
        late_pickup_fee_per_minute DECIMAL(15,2) NOT NULL DEFAULT 1 CHECK (late_pickup_fee_per_minute >= 0),
        invoice_due_day INTEGER NOT NULL DEFAULT 1 CHECK (invoice_due_day BETWEEN 1 AND 28),
        provider_license_number TEXT,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );

      CREATE TABLE IF NOT EXISTS ps_classrooms (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        age_group TEXT,
        capacity INTEGER NOT NULL DEFAULT 0 CHECK (capacity >= 0),
        ratio_children_per_staff INTEGER NOT NULL DEFAULT 10 CHECK (ratio_children_per_staff >= 1),
        staff_assigned INTEGER NOT NULL DEFAULT 1 CHECK (staff_assigned >= 0),
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        UNIQUE (company_id, name)
      );

      CREATE TABLE IF NOT EXISTS ps_tuition_plans (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        monthly_amount DECIMAL(15,2) NOT NULL CHECK (monthly_amount >= 0),
        schedule_description TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        UNIQUE (company_id, name)
      );

      CREATE TABLE IF NOT EXISTS ps_children (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        family_customer_id INTEGER NOT NULL REFERENCES customers,
        first_name TEXT NOT NULL,
        last_name TEXT NOT NULL,
        date_of_birth DATE,
        classroom_id INTEGER REFERENCES ps_classrooms,
        tuition_plan_id INTEGER REFERENCES ps_tuition_plans,
        tuition_override DECIMAL(15,2) CHECK (tuition_override >= 0), -- goes before the amount of the plan
        status TEXT NOT NULL CHECK (status IN ('enrolled', 'waitlist', 'withdrawn')),
        waitlist_date DATE,
        start_date DATE,
        withdraw_date DATE, -- the last day of care
        subsidy_agency_customer_id INTEGER REFERENCES customers,
        subsidy_monthly_amount DECIMAL(15,2) NOT NULL DEFAULT 0 CHECK (subsidy_monthly_amount >= 0),
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        CHECK (subsidy_monthly_amount = 0 OR subsidy_agency_customer_id IS NOT NULL)
      );
      CREATE INDEX IF NOT EXISTS ps_children_by_company ON ps_children (company_id, status);
      CREATE INDEX IF NOT EXISTS ps_children_by_family ON ps_children (family_customer_id);
      CREATE INDEX IF NOT EXISTS ps_children_by_agency ON ps_children (subsidy_agency_customer_id)
        WHERE subsidy_agency_customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS ps_children_by_classroom ON ps_children (classroom_id) WHERE classroom_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS ps_children_by_plan ON ps_children (tuition_plan_id) WHERE tuition_plan_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS ps_charges (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        child_id INTEGER NOT NULL REFERENCES ps_children,
        charge_date DATE NOT NULL,
        charge_type TEXT NOT NULL,
        description TEXT NOT NULL,
        amount DECIMAL(15,2) NOT NULL CHECK (amount > 0),
        minutes_late INTEGER,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL -- empty until it is billed, and again when that is taken back
      );
      CREATE INDEX IF NOT EXISTS ps_charges_by_date ON ps_charges (company_id, charge_date);
      CREATE INDEX IF NOT EXISTS ps_charges_by_child ON ps_charges (child_id);
      CREATE INDEX IF NOT EXISTS ps_charges_by_invoice ON ps_charges (invoice_id) WHERE invoice_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS ps_charges_by_creator ON ps_charges (created_by) WHERE created_by IS NOT NULL;

      -- Each family and each agency is billed once for a month. A deleted invoice frees it.
      CREATE TABLE IF NOT EXISTS ps_billed_invoices (
        invoice_id INTEGER PRIMARY KEY REFERENCES invoices ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        billed_customer_id INTEGER NOT NULL REFERENCES customers,
        kind TEXT NOT NULL CHECK (kind IN ('family', 'subsidy')),
        billed_month DATE NOT NULL, -- its first day
        UNIQUE (company_id, billed_month, billed_customer_id, kind)
      );
      CREATE INDEX IF NOT EXISTS ps_billed_invoices_by_customer ON ps_billed_invoices (billed_customer_id);

      -- Whose tuition a family's invoice carries. The child may have moved to another family since.
      CREATE TABLE IF NOT EXISTS ps_billed_children (
        invoice_id INTEGER NOT NULL REFERENCES invoices ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        child_id INTEGER NOT NULL REFERENCES ps_children,
        PRIMARY KEY (invoice_id, child_id)
      );
      CREATE INDEX IF NOT EXISTS ps_billed_children_by_company ON ps_billed_children (company_id);
      CREATE INDEX IF NOT EXISTS ps_billed_children_by_child ON ps_billed_children (child_id);`,
  },
];
