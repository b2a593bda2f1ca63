// What older versions left behind is mended once, at the first start that knows how.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { giveEntriesSql, settleClosingsSql } from './older-books.ts';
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
  { name: 'entries of older documents', run: giveEntriesSql() },
  { name: 'closings of older books', run: settleClosingsSql() },
];
