// Which hours an invoice billed: an internal report, never shown to the customer.
import { readSnapshot } from '../../frame/server/database.ts';
import { notFound } from '../../frame/server/refusal.ts';
import { pathId, type Route } from '../../frame/server/routes.ts';

export const billingDetailRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/invoices/:id/billing-detail',
    failure: 'Failed to fetch billing detail',
    // The company comes from the call and not from the address, so the id of another company's
    // invoice is refused just like one that doesn't exist.
    handle: (call) => readBillingDetail(call.companyId, pathId(call, 'Invoice not found')),
  },
];

/**
 * DISTINCT ON keeps the first row of each entry in the order of item.id: an entry that two lines
 * of this invoice bill comes once, with the line of the lower id. A timer from 09:00 to 10:30
 * gives derived_hours 1.5 beside the stored hours, and null if either end is missing.
 */
function readBillingDetail(companyId: number, invoiceId: number) {
  return readSnapshot(async (client) => {
    const { rows: invoices } = await client.query(
      `SELECT invoices.id, invoice_number, invoice_date, total_amount, currency AS currency_code, customer_name,
         customer.company_name AS customer_company
       FROM invoices LEFT JOIN customers customer ON customer.id = customer_id
       WHERE invoices.id = $1 AND invoices.company_id = $2`,
      [invoiceId, companyId],
    );
    // Without this stop the answer would have no invoice and still look like a success, since the
    // next query can run for an id that matches nothing.
    if (!invoices[0]) throw notFound('Invoice not found');
    // An entry is linked through the line that bills it, or through the invoice that it names itself.
    const { rows: entries } = await client.query(
      `SELECT DISTINCT ON (entry.id) entry.id, entry_date, entry.description, timer_start, timer_end, hours,
         entry.hourly_rate, entry.total_amount, entry.user_id, username AS user_name, item.id AS invoice_item_id,
         item.quantity AS invoice_quantity, item.unit_price AS invoice_unit_price, item.amount AS invoice_amount,
         item.description AS invoice_line_description, project.name AS project_name, project.code AS project_code,
         round(EXTRACT(EPOCH FROM timer_end - timer_start) / 3600, 4)::float AS derived_hours
       FROM time_entries entry
         LEFT JOIN invoice_items item ON item.time_entry_id = entry.id AND item.invoice_id = $1
         LEFT JOIN users ON users.id = entry.user_id
         LEFT JOIN projects project ON project.id = entry.project_id
       WHERE entry.company_id = $2 AND (item.id IS NOT NULL OR entry.invoice_id = $1)
       ORDER BY entry.id, item.id`,
      [invoiceId, companyId],
    );
    // An invoice without linked time is no failure: entries is then an empty list.
    return { invoice: invoices[0], entries };
  });
}
