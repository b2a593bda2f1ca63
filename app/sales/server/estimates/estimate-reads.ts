// Reading estimates: lists with their figures, one estimate for its view, form and paper, and how far it is billed.
import type { Pagination } from '../../../frame/common/pagination.ts';
import { query, type Runner, readSnapshot } from '../../../frame/server/database.ts';
import { type Paging, paginationOf } from '../../../frame/server/paging.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { readTags } from '../../../ledger/server/dimensions/tags.ts';
import type {
  EstimateLine,
  EstimateProgress,
  EstimateSummary,
  ListedEstimate,
  StoredEstimate,
} from '../../common/estimates.ts';
import { isOwedSql } from '../invoices/invoice-kind.ts';
import { readSchedule } from '../payment-schedule.ts';

type Query = Record<string, string | undefined>;

/** What a row of `estimates` has been billed so far. It follows from the invoices, however they change. */
export const totalInvoicedSql = `(
  SELECT COALESCE(sum(billed.total_amount), 0)::numeric(15,2)
  FROM estimate_invoices link JOIN invoices billed ON billed.id = link.invoice_id
  WHERE link.estimate_id = estimates.id AND ${isOwedSql('billed')})`;

/** Whoever has the token of its link can sign an estimate, so it is for the customer alone. */
const withoutToken = 'estimates.*, acceptance_token IS NOT NULL AS has_link, NULL AS acceptance_token';

/** The signature is a picture: only the estimate's own view needs it. */
const listed = `${withoutToken}, NULL AS signature_data, ${totalInvoicedSql} AS total_invoiced,
  customer.customer_name, customer.email AS customer_email`;

const parametersOf = (companyId: number, query: Query) => [
  companyId,
  query.status || null,
  readId(query.customer_id),
  query.search?.trim() ? `%${query.search.trim().replace(/[\\%_]/g, '\\$&')}%` : null,
];

const matches = `estimates.company_id = $1
  AND ($2::text IS NULL OR estimates.status = $2) AND ($3::integer IS NULL OR estimates.customer_id = $3)
  AND ($4::text IS NULL OR estimate_number ILIKE $4 OR estimates.notes ILIKE $4
    OR estimates.customer_id IN (SELECT id FROM customers WHERE company_id = $1 AND customer_name ILIKE $4))`;

/** Every estimate that matches, newest first. */
export async function listEstimates(companyId: number, filters: Query): Promise<ListedEstimate[]> {
  const { rows } = await query<ListedEstimate>(
    `SELECT ${listed} FROM estimates LEFT JOIN customers customer ON customer.id = estimates.customer_id
     WHERE ${matches} ORDER BY estimate_date DESC, estimate_number DESC`,
    parametersOf(companyId, filters),
  );
  return rows;
}

export interface EstimatePage {
  estimates: ListedEstimate[];
  pagination: Pagination;
  summary: EstimateSummary;
}

export function readEstimatePage(companyId: number, filters: Query, paging: Paging): Promise<EstimatePage> {
  return readSnapshot(async (client) => {
    const { rows: sums } = await client.query<EstimateSummary>(
      `SELECT count(*)::integer AS count, COALESCE(sum(COALESCE(base_currency_total, total_amount)), 0)::float AS total,
         (count(*) FILTER (WHERE status IN ('draft', 'sent')))::integer AS pending,
         (count(*) FILTER (WHERE status = 'converted'))::integer AS converted
       FROM estimates WHERE ${matches}`,
      parametersOf(companyId, filters),
    );
    const summary = sums[0]!;
    const pagination = paginationOf(paging, summary.count);
    const page = Math.min(paging.page, Math.max(pagination.totalPages, 1));
    const { rows } = await client.query<ListedEstimate>(
      `SELECT ${listed} FROM estimates LEFT JOIN customers customer ON customer.id = estimates.customer_id
       WHERE ${matches} ORDER BY estimate_date DESC, estimate_number DESC LIMIT $5 OFFSET $6`,
      [...parametersOf(companyId, filters), paging.pageSize, (page - 1) * paging.pageSize],
    );
    return { estimates: rows, pagination: { ...pagination, page }, summary };
  });
}

/** One estimate with its customer, lines, schedule and tags. */
export function readEstimate(companyId: number, id: number): Promise<StoredEstimate> {
  return readSnapshot(async (client) => {
    const { rows } = await client.query<StoredEstimate>(
      `SELECT ${withoutToken}, ${totalInvoicedSql} AS total_invoiced, customer_name,
         customer.company_name AS customer_company, customer.email AS customer_email, customer.phone AS customer_phone,
         customer.address AS customer_address, customer.city AS customer_city, customer.state AS customer_state,
         customer.zip AS customer_zip, customer.country AS customer_country
       FROM estimates LEFT JOIN customers customer ON customer.id = estimates.customer_id
       WHERE estimates.id = $1 AND estimates.company_id = $2`,
      [id, companyId],
    );
    if (!rows[0]) throw notFound('Estimate not found');
    const tags = await readTags(client, companyId, 'estimate', id);
    const items = await readEstimateLines(client, id);
    const scheduleItems = await readSchedule(client, companyId, 'estimate', id);
    return { ...rows[0], ...tags, items, scheduleItems };
  });
}

export async function readEstimateLines(client: Runner, estimateId: number): Promise<EstimateLine[]> {
  const { rows } = await client.query<EstimateLine>(
    `SELECT item.*, product.name AS product_name, account_name, account_number
     FROM estimate_items item LEFT JOIN products product ON product.id = item.product_id
       LEFT JOIN accounts account ON account.id = item.account_id
     WHERE estimate_id = $1 ORDER BY sort_order, item.id`,
    [estimateId],
  );
  return rows;
}

/** An estimate that the company doesn't have is billed by nobody. */
export async function readProgress(companyId: number, id: number | null): Promise<EstimateProgress> {
  const { rows: invoices } = await query<EstimateProgress['invoices'][number]>(
    `SELECT link.*, invoice_number, invoices.status AS invoice_status, total_amount AS invoice_total, amount_paid
     FROM estimate_invoices link JOIN invoices ON invoices.id = link.invoice_id
     WHERE link.estimate_id = $1 AND link.company_id = $2 ORDER BY link.created_at, link.id`,
    [id, companyId],
  );
  const { rows } = await query<Omit<EstimateProgress, 'invoices'>>(
    `SELECT total_amount::float, total_invoiced::float, (total_amount - total_invoiced)::float AS remaining,
       COALESCE(retainage_percent, 0)::float AS retainage_percent
     FROM (SELECT *, ${totalInvoicedSql} AS total_invoiced FROM estimates WHERE id = $1 AND company_id = $2) estimate`,
    [id, companyId],
  );
  const nothing = { total_amount: 0, total_invoiced: 0, remaining: 0, retainage_percent: 0 };
  return { invoices, ...(rows[0] ?? nothing) };
}
