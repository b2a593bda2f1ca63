import type { SchemaSection } from '../../../frame/server/schema.ts';

export const mileageSchema: SchemaSection = {
  name: 'mileage',
  run: `
    CREATE TABLE IF NOT EXISTS mileage_logs (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      trip_date DATE NOT NULL,
      start_location TEXT,
      end_location TEXT,
      distance DECIMAL(12,4) NOT NULL,
      distance_unit TEXT NOT NULL DEFAULT 'miles',
      purpose TEXT,
      category TEXT NOT NULL DEFAULT 'business',
      irs_rate DECIMAL(24,4) NOT NULL, -- a file may deduct anything for a few yards
      deductible_amount DECIMAL(15,2) NOT NULL,
      customer_id INTEGER REFERENCES customers,
      vehicle_name TEXT,
      is_round_trip BOOLEAN NOT NULL DEFAULT FALSE,
      notes TEXT,
      -- An expense that is deleted can be recorded anew.
      expense_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
      expense_created BOOLEAN GENERATED ALWAYS AS (expense_transaction_id IS NOT NULL) STORED,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS mileage_logs_by_date ON mileage_logs (company_id, trip_date);
    CREATE INDEX IF NOT EXISTS mileage_logs_by_customer ON mileage_logs (customer_id) WHERE customer_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS mileage_logs_by_expense ON mileage_logs (expense_transaction_id)
      WHERE expense_transaction_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS mileage_logs_by_creator ON mileage_logs (created_by) WHERE created_by IS NOT NULL;`,
};
