// Estimates among the kinds of documents. They promise and post nothing; what is made from them are invoices.
import type { DocumentKind } from '../../../documents/server/document-kind.ts';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { decimalColumn, readId } from '../../../frame/server/routes.ts';
import { isOwedSql, readObject } from '../invoices/invoice-kind.ts';
import { deleteSchedule } from '../payment-schedule.ts';

/** What a row of `estimates` has been billed so far. It follows from the invoices, however they change. */
export const totalInvoicedSql = `(
  SELECT COALESCE(sum(billed.total_amount), 0)::numeric(15,2)
  FROM estimate_invoices link JOIN invoices billed ON billed.id = link.invoice_id
  WHERE link.estimate_id = estimates.id AND ${isOwedSql('billed')})`;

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
  // Whoever has the token of its link can sign an estimate, so it is for the customer alone.
  columnsOfReaders: `${totalInvoicedSql} AS total_invoiced, acceptance_token IS NOT NULL AS has_link,
    NULL AS acceptance_token`,
  /** Sending, signing and converting change it, never the form. */
  statusAfter: (_asked, stored) => stored ?? 'draft',
  release: async (client, companyId, { id, status }) => {
    if (status === 'converted') throw badRequest('Cannot delete a converted estimate');
    await deleteSchedule(client, companyId, 'estimate', id);
  },
};
