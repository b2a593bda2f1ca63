// Trips that agents sold for suppliers. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'travel bookings',
    run: `
      CREATE TABLE IF NOT EXISTS travel_bookings (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers,
        sales_rep_id INTEGER REFERENCES sales_reps,
        supplier_value_id INTEGER REFERENCES tracking_dimension_values,
        booking_reference TEXT,
        travel_start DATE,
        travel_end DATE,
        commission_period DATE, -- the first day of its month
        gross_trip_cost DECIMAL(15,2),
        commissionable_amount DECIMAL(15,2),
        commission_amount DECIMAL(15,2),
        agent_commission_percent DECIMAL(5,2),
        status TEXT NOT NULL DEFAULT 'booked', -- then 'commission_received', then 'paid'; or 'void'
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS travel_bookings_by_company ON travel_bookings (company_id);
      CREATE INDEX IF NOT EXISTS travel_bookings_by_customer ON travel_bookings (customer_id)
        WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_rep ON travel_bookings (sales_rep_id)
        WHERE sales_rep_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS travel_bookings_by_supplier ON travel_bookings (supplier_value_id)
        WHERE supplier_value_id IS NOT NULL;`,
  },
];
