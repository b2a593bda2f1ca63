// By what a company's books can be broken down: what nobody ever used is not offered.
import type { Runner } from '../../../frame/server/database.ts';
import type { DimensionChoice } from '../../common/profitability/profitability.ts';
import { projectDimensionsSql } from './line-members.ts';

/** Each looks for a single row. */
export async function availableDimensions(client: Runner, companyId: number): Promise<DimensionChoice[]> {
  const { rows } = await client.query<DimensionChoice>(
    `SELECT used.key, COALESCE(NULLIF(label_singular, ''), initcap(used.key)) AS label
     FROM (VALUES
       (1, 'class', ${isTaggedSql('classes', 'class_id')}),
       (2, 'location', ${isTaggedSql('tracking_locations', 'location_id')}),
       (3, 'customer', EXISTS (SELECT FROM invoices WHERE company_id = $1)
         OR EXISTS (SELECT FROM transactions WHERE company_id = $1 AND entity_type = 'customer')),
       (4, 'product', EXISTS (SELECT FROM invoice_items WHERE company_id = $1 AND product_id IS NOT NULL)
         OR EXISTS (SELECT FROM sales_receipt_items WHERE company_id = $1 AND product_id IS NOT NULL)
         OR EXISTS (SELECT FROM bill_items WHERE company_id = $1 AND product_id IS NOT NULL)),
       (5, 'project', EXISTS (SELECT FROM tracking_assignments WHERE dimension_id IN (${projectDimensionsSql}))
         OR EXISTS (SELECT FROM invoice_items item JOIN time_entries hours ON hours.id = time_entry_id
           WHERE item.company_id = $1 AND project_id IS NOT NULL))
     ) used (place, key, is_used)
     LEFT JOIN tracking_dimensions ON company_id = $1 AND dimension_key = used.key
     WHERE is_used ORDER BY place`,
    [companyId],
  );
  return rows;
}

/** Each value of the list is looked up in the tags of lines and entries. */
const isTaggedSql = (table: string, column: string) => `EXISTS (SELECT FROM ${table} value WHERE company_id = $1 AND (
  EXISTS (SELECT FROM transaction_entries WHERE ${column} = value.id)
  OR EXISTS (SELECT FROM transactions WHERE ${column} = value.id)))`;
