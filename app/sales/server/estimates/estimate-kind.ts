// Estimates among the kinds of documents. They promise and post nothing; what is made from them are invoices.
import type { DocumentKind } from '../../../documents/server/document-kind.ts';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { decimalColumn, readId } from '../../../frame/server/routes.ts';
import { readObject } from '../invoices/invoice-kind.ts';

export const estimateKind: DocumentKind = {
  type: 'estimate',
  tagged: 'estimate',
  table: 'estimates',
  itemTable: 'estimate_items',
  itemOwner: 'estimate_id',
  number: { column: 'estimate_number', prefix: 'EST-' },
  dateColumn: 'estimate_date',
  party: { column: 'customer_id', table: 'customers', type: 'customer' },
  columns: {
    expiration_date: [readDate],
    notes: [readText],
    sales_rep_id: [readId],
    tax_code_id: [readId],
    template_id: [readId],
    custom_fields: [readObject],
    retainage_percent: [decimalColumn('The retainage', { digits: 7, decimals: 4 })],
  },
  itemColumns: { tax_code_id: [readId], from_group_id: [readId] },
  references: { sales_rep_id: 'sales_reps', tax_code_id: 'tax_codes', from_group_id: 'products' },
  /** Sending, signing and converting change it, never the form. */
  statusAfter: (_asked, stored) => stored ?? 'draft',
};
