// Reading invoices: lists with their sums, one invoice for its view, form and paper.
import type { Pagination } from '../../../frame/common/pagination.ts';
import { query, type Runner, readSnapshot } from '../../../frame/server/database.ts';
import { type Paging, paginationOf } from '../../../frame/server/paging.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { todayLocal } from '../../../frame/server/today.ts';
import { readTags } from '../../../ledger/server/dimensions/tags.ts';
import type { InvoiceLine, InvoiceSummary, ListedInvoice } from '../../common/invoices.ts';

export interface InvoicePage {
  invoices: ListedInvoice[];
  pagination: Pagination;
  summary: InvoiceSummary;
}

type Query = Record<string, string | undefined>;

const parametersOf = (companyId: number, query: Query) => [
  companyId,
  query.status || null,
  readId(query.customer_id),
  query.from_date || null,
  query.to_date || null,
  query.search?.trim() ? `%${query.search.trim().replace(/[\\%_]/g, '\\$&')}%` : null,
];

/** The filters of every list of invoices, over the parameters above. */
const matches = `invoices.company_id = $1
  AND ($2::text IS NULL OR invoices.status = $2) AND ($3::integer IS NULL OR invoices.customer_id = $3)
  AND ($4::date IS NULL OR invoice_date >= $4) AND ($5::date IS NULL OR invoice_date <= $5)
  AND ($6::text IS NULL OR invoice_number ILIKE $6 OR invoices.notes ILIKE $6
    OR invoices.customer_id IN (SELECT id FROM customers WHERE company_id = $1 AND customer_name ILIKE $6))`;

/** Every invoice that matches, newest first, with all of its columns. */
export async function listInvoices(companyId: number, filters: Query): Promise<ListedInvoice[]> {
  const { rows } = await query<ListedInvoice>(
    `SELECT invoices.*, customer.customer_name, customer.email AS customer_email
     FROM invoices LEFT JOIN customers customer ON customer.id = invoices.customer_id
     WHERE ${matches} ORDER BY invoice_date DESC, invoice_number DESC`,
    parametersOf(companyId, filters),
  );
  return rows;
}

export function readInvoicePage(companyId: number, filters: Query, paging: Paging): Promise<InvoicePage> {
  return readSnapshot(async (client) => {
    const summary = await summarizeInvoices(client, companyId, filters);
    const pagination = paginationOf(paging, summary.count);
    const page = Math.min(paging.page, Math.max(pagination.totalPages, 1));
    const { rows } = await client.query<ListedInvoice>(
      `SELECT invoices.*, customer.customer_name, customer.email AS customer_email
       FROM invoices LEFT JOIN customers customer ON customer.id = invoices.customer_id
       WHERE ${matches} ORDER BY invoice_date DESC, invoice_number DESC LIMIT $7 OFFSET $8`,
      [...parametersOf(companyId, filters), paging.pageSize, (page - 1) * paging.pageSize],
    );
    return { invoices: rows, pagination: { ...pagination, page }, summary };
  });
}

async function summarizeInvoices(client: Runner, companyId: number, filters: Query): Promise<InvoiceSummary> {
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
       WHERE ${matches}
       GROUP BY exchange_rate
     ) by_rate`,
    [...parametersOf(companyId, filters), todayLocal()],
  );
  return rows[0]!;
}

/** One invoice with its customer, lines and tags. */
export async function readInvoice(companyId: number, id: number) {
  return readSnapshot(async (client) => {
    const { rows } = await client.query<Record<string, unknown>>(
      `SELECT invoices.*, customer_name, customer.company_name AS customer_company, customer.email AS customer_email,
         customer.phone AS customer_phone, customer.address AS customer_address, customer.city AS customer_city,
         customer.state AS customer_state, customer.zip AS customer_zip, customer.country AS customer_country
       FROM invoices LEFT JOIN customers customer ON customer.id = invoices.customer_id
       WHERE invoices.id = $1 AND invoices.company_id = $2`,
      [id, companyId],
    );
    if (!rows[0]) throw notFound('Invoice not found');
    const tags = await readTags(client, companyId, 'invoice', id);
    return { ...rows[0], ...tags, items: await readInvoiceLines(client, id) };
  });
}

export async function readInvoiceLines(client: Runner, invoiceId: number): Promise<InvoiceLine[]> {
  const { rows } = await client.query<InvoiceLine>(
    `SELECT item.*, product.name AS product_name, account_name, account_number
     FROM invoice_items item LEFT JOIN products product ON product.id = item.product_id
       LEFT JOIN accounts account ON account.id = item.account_id
     WHERE invoice_id = $1 ORDER BY sort_order, item.id`,
    [invoiceId],
  );
  return rows;
}

/** The invoice that a journal entry belongs to. */
export async function findInvoiceOfEntry(companyId: number, transactionId: number | null): Promise<number> {
  const { rows } = await query<{ id: number }>(
    'SELECT id FROM invoices WHERE company_id = $1 AND transaction_id = $2 ORDER BY id LIMIT 1',
    [companyId, transactionId],
  );
  if (!rows[0]) throw notFound('No invoice found for this transaction');
  return rows[0].id;
}
