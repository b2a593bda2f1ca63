// What a signed-in customer sees of what the company has billed and received. Every statement is limited to them.
import { database, query } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { invoiceBalanceSql } from '../../../parties/server/customers.ts';
import { readPublicInvoice } from '../../../receivables/server/payers/public-invoice.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import type { PortalInvoice, PortalPayment } from '../../common/portal.ts';
import type { PortalCall, PortalCustomer } from '../accounts/activity.ts';
import { makePaymentLink } from '../payments/payment-links.ts';
import { pagesOf, readPage } from './paging.ts';

const recentInvoices = 5;

/**
 * Serves the dashboard and the list, so both show the same columns. A null as $3 switches the
 * filter by status off, and the cast gives that null a type. Invoices of one day are ordered by
 * id, or one of them could appear on two pages and another on none.
 */
const listedInvoiceSql = `SELECT id, invoice_number, invoice_date, due_date, status,
    COALESCE(NULLIF(currency, ''), 'USD') AS currency, subtotal, tax_amount, total_amount, amount_paid, payment_terms, notes
  FROM invoices WHERE company_id = $1 AND customer_id = $2 AND ($3::text IS NULL OR status = $3)
  ORDER BY invoice_date DESC, id DESC LIMIT $4 OFFSET $5`;

/** Sums are in US dollars, as the books are kept. */
export async function readDashboard({ customer: { companyId, customerId } }: PortalCall) {
  // The order matters: in each statement below $1 is the company and $2 the customer.
  const ids = [companyId, customerId];
  // The sum is null without matching invoices, hence the COALESCE to 0. It is cast to float8
  // because the driver would hand a numeric over as text.
  const [customer, sums, subscriptions, recent] = await Promise.all([
    query('SELECT id, customer_name, company_name, email FROM customers WHERE company_id = $1 AND id = $2', ids),
    query<{ total: number; unpaid: number }>(
      `SELECT count(*)::integer AS total,
         COALESCE(sum(${invoiceBalanceSql}) FILTER (WHERE total_amount > amount_paid AND ${isOwedSql()}), 0)::float8 AS unpaid
       FROM invoices WHERE company_id = $1 AND customer_id = $2`,
      ids,
    ),
    query<{ active: number }>(
      `SELECT count(*)::integer AS active
       FROM customer_subscriptions subscription JOIN subscription_plans plan ON plan.id = subscription_plan_id
       WHERE subscription.company_id = $1 AND customer_id = $2 AND status = 'active'
         AND billing_interval IS NOT NULL AND current_period_end IS NOT NULL`,
      ids,
    ),
    query<PortalInvoice>(listedInvoiceSql, [...ids, null, recentInvoices, 0]),
  ]);
  // An aggregate without GROUP BY gives one row even for a customer without invoices, so the first
  // row is there.
  const { total: totalInvoices, unpaid: unpaidAmount } = sums.rows[0]!;
  return {
    customer: customer.rows[0],
    summary: { totalInvoices, unpaidAmount, activeSubscriptions: subscriptions.rows[0]!.active },
    recentInvoices: recent.rows,
  };
}

export async function listInvoices({ customer: { companyId, customerId }, query: asked }: PortalCall) {
  const page = readPage(asked);
  // No status, an empty one and 'all' become null, which the statements read as no filter.
  const status = asked.status && asked.status !== 'all' ? asked.status : null;
  // The count must use the same conditions as `listedInvoiceSql`. If one is changed alone, the
  // number of pages no longer fits the list.
  const [counted, { rows: invoices }] = await Promise.all([
    query<{ total: number }>(
      `SELECT count(*)::integer AS total FROM invoices
       WHERE company_id = $1 AND customer_id = $2 AND ($3::text IS NULL OR status = $3)`,
      [companyId, customerId, status],
    ),
    query<PortalInvoice>(listedInvoiceSql, [companyId, customerId, status, page.limit, page.offset]),
  ]);
  const { total } = counted.rows[0]!;
  const pagination = {
    currentPage: page.page,
    totalPages: pagesOf(total, page),
    totalInvoices: total,
    limit: page.limit,
  };
  return { invoices, pagination };
}

/** The id in the path, once it is known to be one of the customer's own invoices. */
async function ownInvoiceId({ customer: { companyId, customerId }, params }: PortalCall): Promise<number> {
  // Company and customer are part of the condition, so somebody else's invoice gives no row and
  // the same 404 as one that does not exist. The answer does not reveal which it was.
  const { rows } = await query<{ id: number }>(
    'SELECT id FROM invoices WHERE id = $1 AND company_id = $2 AND customer_id = $3',
    [readId(params.id), companyId, customerId],
  );
  if (!rows[0]) throw notFound('Invoice not found');
  return rows[0].id;
}

// The memos of payments are the company's own, so nobody outside reads them.
const paymentColumns = `payment.id, payment.amount, payment_date, payment_method, reference_number, NULL AS notes`;

export async function readInvoice(call: PortalCall) {
  const { companyId } = call.customer;
  // Has to come before the reads below: they go by company and invoice and do not ask whose
  // invoice it is, so without it a customer could read those of others.
  const id = await ownInvoiceId(call);
  // The items are taken out of the invoice here, because the answer carries them beside it and not
  // inside.
  const [{ items, ...invoice }, { rows: payments }] = await Promise.all([
    readPublicInvoice(companyId, id),
    database.query<PortalPayment>(
      `SELECT ${paymentColumns} FROM invoice_payment_rows payment
       WHERE invoice_id = $1 AND company_id = $2 ORDER BY payment_date DESC, id DESC`,
      [id, companyId],
    ),
  ]);
  return { invoice, items, payments };
}

/** Leads to the page on which the customer pays the invoice. */
export async function payInvoice(call: PortalCall) {
  // The ownership check is awaited as an argument, so it is done before a link is made, and a
  // foreign id leaves no link behind. A link made for the payer also keeps the count of declined
  // cards of earlier ones, which a link made by the company does not.
  const { url } = await makePaymentLink(call.customer.companyId, await ownInvoiceId(call), { isForPayer: true });
  return { success: true, url };
}

export async function listPayments({ customer, query: asked }: PortalCall) {
  const page = readPage(asked);
  // Both statements take their condition from `ofCustomer`, which keeps total and pages in step.
  const [total, payments] = await Promise.all([countPayments(customer), readPayments(customer, page)]);
  const pagination = {
    currentPage: page.page,
    totalPages: pagesOf(total, page),
    totalPayments: total,
    limit: page.limit,
  };
  return { payments, pagination };
}

// As a list of ids: joined with the view, the planner reads all payments of the company.
const ofCustomer = `company_id = $1
  AND invoice_id = ANY (ARRAY (SELECT id FROM invoices WHERE company_id = $1 AND customer_id = $2))`;

/**
 * Without invoices the list of ids is empty, nothing matches it, and the count is 0.
 */
async function countPayments({ companyId, customerId }: PortalCustomer): Promise<number> {
  const { rows } = await query<{ total: number }>(
    `SELECT count(*)::integer AS total FROM invoice_payment_rows WHERE ${ofCustomer}`,
    [companyId, customerId],
  );
  return rows[0]!.total;
}

async function readPayments(
  { companyId, customerId }: PortalCustomer,
  { limit, offset }: { limit: number; offset: number },
): Promise<PortalPayment[]> {
  // The page is cut out first and joined with the invoices afterwards, so they are looked up for
  // its rows alone. The order is given twice: inside it decides which rows belong to the page, and
  // outside it restores their sequence, which a join need not keep. `ofCustomer` takes $1 and $2,
  // so limit and offset must be $3 and $4.
  const { rows } = await query<PortalPayment>(
    `SELECT ${paymentColumns}, invoice_number, invoice_date, total_amount AS invoice_total,
       COALESCE(NULLIF(currency, ''), 'USD') AS currency
     FROM (
       SELECT * FROM invoice_payment_rows WHERE ${ofCustomer}
       ORDER BY payment_date DESC, id DESC LIMIT $3 OFFSET $4
     ) payment JOIN invoices ON invoices.id = invoice_id
     ORDER BY payment_date DESC, payment.id DESC`,
    [companyId, customerId, limit, offset],
  );
  return rows;
}
