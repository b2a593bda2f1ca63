// Reading estimates: their list with its figures, one estimate for its view and form, and how far it is billed.
import {
  type ListQuery,
  listDocuments,
  type Matching,
  readDocument,
} from '../../../documents/server/document-reads.ts';
import { query, type Runner } from '../../../frame/server/database.ts';
import type { EstimateProgress, EstimateSummary, StoredEstimate } from '../../common/estimates.ts';
import { readSchedule } from '../payment-schedule.ts';
import { estimateKind, totalInvoicedSql } from './estimate-kind.ts';

/** The signature is a picture: only the estimate's own view needs it. */
export const listEstimates = (companyId: number, query: ListQuery) =>
  listDocuments(estimateKind, companyId, query, {
    columns: 'NULL AS signature_data',
    summarize: summarizeEstimates,
  });

/**
 * `condition` and `values` belong together: the placeholders in the one are numbered by the order
 * of the other, so this query adds none of its own.
 */
async function summarizeEstimates(client: Runner, { condition, values }: Matching): Promise<EstimateSummary> {
  // An estimate counts as billed once its invoices reach a total above zero. With a total of 1000,
  // 400 invoiced leaves a sent estimate pending, while 1000 makes it converted whatever its status
  // says. Without `total_amount > 0`, an empty draft would be billed at once, as 0 >= 0. A partly
  // billed accepted estimate is in `count` only.
  const { rows } = await client.query<EstimateSummary>(
    `SELECT count(*)::integer AS count, COALESCE(sum(COALESCE(base_currency_total, total_amount)), 0)::float AS total,
       (count(*) FILTER (WHERE status IN ('draft', 'sent') AND NOT is_billed))::integer AS pending,
       (count(*) FILTER (WHERE status = 'converted' OR is_billed))::integer AS converted
     FROM estimates CROSS JOIN LATERAL (SELECT total_amount > 0 AND ${totalInvoicedSql} >= total_amount AS is_billed) billing
     WHERE ${condition}`,
    [...values],
  );
  // An aggregate without GROUP BY gives one row even when no estimate matches.
  return rows[0]!;
}

export const readEstimate = (companyId: number, id: number) =>
  readDocument<StoredEstimate>(estimateKind, companyId, id, async (client) => ({
    scheduleItems: await readSchedule(client, companyId, 'estimate', id),
  }));

/** An estimate that the company doesn't have is billed by nobody. */
export async function readProgress(companyId: number, id: number | null): Promise<EstimateProgress> {
  const { rows: invoices } = await query<EstimateProgress['invoices'][number]>(
    `SELECT link.*, invoice_number, invoices.status AS invoice_status, total_amount AS invoice_total, amount_paid
     FROM estimate_invoices link JOIN invoices ON invoices.id = link.invoice_id
     WHERE link.estimate_id = $1 AND link.company_id = $2 ORDER BY link.created_at, link.id`,
    [id, companyId],
  );
  // The inner select works out `total_invoiced` once, so that the outer one can subtract it: 1000
  // less 250 invoiced leaves 750. Nothing stops `remaining` at zero when more was invoiced.
  const { rows } = await query<Omit<EstimateProgress, 'invoices'>>(
    `SELECT total_amount::float, total_invoiced::float, (total_amount - total_invoiced)::float AS remaining,
       COALESCE(retainage_percent, 0)::float AS retainage_percent
     FROM (SELECT *, ${totalInvoicedSql} AS total_invoiced FROM estimates WHERE id = $1 AND company_id = $2) estimate`,
    [id, companyId],
  );
  // Also the answer for a null id, because `id = NULL` matches no row.
  const nothing = { total_amount: 0, total_invoiced: 0, remaining: 0, retainage_percent: 0 };
  return { invoices, ...(rows[0] ?? nothing) };
}
