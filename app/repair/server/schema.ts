// What older versions left behind is mended once, at the first start that knows how.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { reviewSchema } from './review/schema.ts';

/** Documents kept class and location in columns alone, before these became two tracking dimensions among others. */
const backfillAssignments = (entityType: string, table: string): string =>
  ['class', 'location']
    .map(
      (kind) => `
        INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
        SELECT document.company_id, dimension.id, value.id, '${entityType}', document.id
        FROM ${table} document
        JOIN tracking_dimension_values value ON value.legacy_kind = '${kind}' AND value.legacy_id = document.${kind}_id
        JOIN tracking_dimensions dimension ON dimension.id = value.dimension_id
          AND dimension.company_id = document.company_id AND dimension.dimension_key = '${kind}'
        ON CONFLICT DO NOTHING;`,
    )
    .join('');

/** Without an owner an entry could be voided behind its document's back. One that several documents name stays as it is. */
const giveEntries = (ownerType: string, table: string): string => `
  UPDATE transactions entry SET owner_type = '${ownerType}', owner_id = document.id
  FROM ${table} document
  WHERE document.transaction_id = entry.id AND document.company_id = entry.company_id
    AND entry.owner_type IS NULL AND NOT entry.is_voided
    AND NOT EXISTS (SELECT FROM ${table} other WHERE other.transaction_id = entry.id AND other.id <> document.id);`;

export const schema: SchemaSection[] = [
  {
    name: 'classes and locations of older documents',
    run: [
      backfillAssignments('transaction', 'transactions'),
      backfillAssignments('invoice', 'invoices'),
      backfillAssignments('bill', 'bills'),
    ].join(''),
  },
  reviewSchema,
  {
    name: 'entries of older documents',
    run: [
      giveEntries('invoice', 'invoices'),
      giveEntries('bill', 'bills'),
      giveEntries('payment', 'customer_payments'),
      // One payment may be of several bills.
      `UPDATE transactions SET owner_type = 'bill payment', owner_id = id
       WHERE owner_type IS NULL AND NOT is_voided AND id IN (SELECT transaction_id FROM bill_payments);`,
    ].join(''),
  },
];
