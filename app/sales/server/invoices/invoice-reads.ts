// The list of invoices with what it comes to.
import { type ListQuery, listDocuments, type Matching } from '../../../documents/server/document-reads.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import type { InvoiceSummary } from '../../common/invoices.ts';
import { invoiceKind } from './invoice-kind.ts';

/**
 * The summary is handed the same condition as the list's filter, so the sums describe what was
 * asked for.
 */
export const listInvoices = (companyId: number, query: ListQuery) =>
  listDocuments(invoiceKind, companyId, query, { summarize: summarizeInvoices });

/**
 * `values` has to fill $1 to $6, because today's date is appended as $7; a filter with another
 * count of values would shift it. An invoice due today is not overdue yet, and one without a due
 * date never is.
 */
async function summarizeInvoices(client: Runner, { condition, values }: Matching): Promise<InvoiceSummary> {
  // Sums are divided by their rate and rounded once at the end: 90.00 at a rate of 0.9 counts as
  // 100.00. A missing or zero rate counts as 1. Drafts count as open here.
  const { rows } = await client.query<InvoiceSummary>(
    `SELECT COALESCE(sum(count), 0)::integer AS count,
       COALESCE(round(sum(billed / rate), 2), 0)::float AS billed,
       COALESCE(round(sum(outstanding / rate), 2), 0)::float AS outstanding,
       COALESCE(round(sum(overdue / rate), 2), 0)::float AS overdue,
       COALESCE(round(sum(paid / rate), 2), 0)::float AS paid,
       COALESCE(sum(open_invoices), 0)::integer AS open_invoices
     FROM (
       -- By exchange rate, so that a few sums are divided instead of every invoice.
       SELECT COALESCE(NULLIF(exchange_rate, 0), 1) AS rate, count(*), sum(total_amount) AS billed,
         sum(total_amount - amount_paid) FILTER (WHERE is_open) AS outstanding,
         sum(total_amount - amount_paid) FILTER (WHERE is_open AND due_date < $7) AS overdue,
         sum(total_amount) FILTER (WHERE status = 'paid') AS paid,
         count(*) FILTER (WHERE is_open AND total_amount > amount_paid) AS open_invoices
       FROM invoices CROSS JOIN LATERAL (SELECT status NOT IN ('paid', 'void', 'voided', 'cancelled') AS is_open) state
       WHERE ${condition}
       GROUP BY exchange_rate
     ) by_rate`,
    [...values, todayLocal()],
  );
  // An aggregate without GROUP BY yields one row even when no invoice matches, and COALESCE makes
  // its sums zero.
  return rows[0]!;
}
