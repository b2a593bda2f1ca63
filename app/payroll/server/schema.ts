// Employees. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'employees',
    run: `
      CREATE TABLE IF NOT EXISTS employees (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        employee_number TEXT,
        first_name TEXT NOT NULL,
        last_name TEXT NOT NULL,
        email TEXT,
        phone TEXT,
        job_title TEXT,
        department TEXT,
        employment_type TEXT, -- 'full-time', 'part-time' or 'contractor'
        pay_type TEXT, -- 'hourly' or 'salary'
        pay_rate DECIMAL(15,2), -- for an hour, or for a year
        pay_frequency TEXT,
        hire_date DATE,
        termination_date DATE,
        date_of_birth DATE,
        ssn TEXT, -- encrypted
        user_id INTEGER REFERENCES users ON DELETE SET NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS employees_by_name ON employees (company_id, last_name, first_name);
      CREATE INDEX IF NOT EXISTS employees_by_user ON employees (user_id) WHERE user_id IS NOT NULL;`,
  },
];
