/*
 * Gathers what a reader outside the company sees of one invoice: its head with the customer and
 * the company, its lines, and how much is still to be paid. Head and lines are read by listed
 * columns, so a new column stays inside until somebody adds it here. The balance and the payment
 * status come from readPayableState, which also counts money that waits to be booked.
 */
import { database } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { PublicInvoice, PublicInvoiceLine } from '../../common/public-invoice.ts';
import { readPayableState } from './payer-payments.ts';

/** Only what is named here leaves the company. The caller has found out that the reader may see this invoice. */
export async function readPublicInvoice(
  companyId: number,
  invoiceId: number,
): Promise<PublicInvoice & { items: PublicInvoiceLine[] }> {
  // The three reads do not depend on each other and run side by side. An invoice without a
  // customer still appears, with empty customer fields, and a missing or empty currency is shown
  // as USD.
  const [{ rows }, { rows: items }, state] = await Promise.all([
    database.query<Omit<PublicInvoice, 'balance_due' | 'payment_status'>>(
      `SELECT invoices.id, invoice_number, invoice_date, due_date, status, COALESCE(NULLIF(currency, ''), 'USD') AS currency,
         subtotal, tax_amount, discount_amount, total_amount, amount_paid, payment_terms, invoices.notes,
         customer_name, customer.email AS customer_email, customer.address AS customer_address,
         customer.city AS customer_city, customer.state AS customer_state, customer.zip AS customer_zip,
         company.name AS company_name, company.address AS company_address, company.phone AS company_phone,
         company.email AS company_email, company.website AS company_website
       FROM invoices JOIN companies company ON company.id = invoices.company_id
         LEFT JOIN customers customer ON customer.id = customer_id
       WHERE invoices.id = $1 AND invoices.company_id = $2`,
      [invoiceId, companyId],
    ),
    database.query<PublicInvoiceLine>(
      `SELECT id, line_type, description, quantity, unit_price, tax_rate, amount FROM invoice_items
       WHERE invoice_id = $1 AND company_id = $2 ORDER BY sort_order, id`,
      [invoiceId, companyId],
    ),
    readPayableState(companyId, invoiceId),
  ]);
  if (!rows[0]) throw notFound('Invoice not found');
  // With 100 owed and 40 taken but not yet booked, the reader sees a balance of 60.00 and the
  // status partial.
  return { ...rows[0], ...state, items };
}
