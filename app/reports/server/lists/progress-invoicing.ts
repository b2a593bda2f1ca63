// How far estimates are billed and paid.
import { centsToNumber, shareCents, sumCents, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { totalInvoicedSql } from '../../../sales/server/estimates/estimate-kind.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import type { ReportCall } from '../engine/report-scope.ts';

/**
 * Just the columns that are calculated with; the query returns more, and they pass through
 * untyped. All fields must stay numbers, because sum below accepts any of their names.
 */
interface EstimateRow {
  total_amount: number;
  total_invoiced: number;
  total_collected: number;
}

export async function progressInvoicingHandler({ companyId }: ReportCall) {
  // Payments are summed in a subquery, so an estimate billed by three invoices remains one row.
  // Without a counted invoice COALESCE gives 0. The LEFT JOIN keeps estimates that have no
  // customer.
  const { rows } = await database.query<EstimateRow>(
    `SELECT estimates.id, estimate_number, estimate_date, estimates.total_amount::float8 AS total_amount, estimates.status,
       ${totalInvoicedSql}::float8 AS total_invoiced, retainage_percent::float8 AS retainage_percent, customer_name, (
         SELECT COALESCE(sum(billed.amount_paid), 0)::float8
         FROM estimate_invoices link JOIN invoices billed ON billed.id = link.invoice_id
         WHERE link.estimate_id = estimates.id AND ${isOwedSql('billed')}
       ) AS total_collected
     FROM estimates LEFT JOIN customers customer ON customer.id = customer_id
     WHERE estimates.company_id = $1 ORDER BY estimate_date DESC, estimates.id DESC`,
    [companyId],
  );
  // Collected is measured against what was invoiced, not against the estimate: 1000 estimated, 400
  // invoiced and 100 paid give 600 remaining, '40.0' invoiced and '25.0' collected.
  const estimates = rows.map((row) => ({
    ...row,
    remaining: difference(row.total_amount, row.total_invoiced),
    pct_invoiced: percentOf(row.total_invoiced, row.total_amount),
    pct_collected: percentOf(row.total_collected, row.total_invoiced),
  }));
  // Adds in whole cents, so that long lists gather no floating-point error.
  const sum = (name: keyof EstimateRow) => centsToNumber(sumCents(rows.map((row) => row[name])));
  const [estimated, invoiced, collected] = [sum('total_amount'), sum('total_invoiced'), sum('total_collected')];
  return {
    estimates,
    summary: {
      total_estimates: rows.length,
      total_estimated: estimated,
      total_invoiced: invoiced,
      total_collected: collected,
      total_remaining: difference(estimated, invoiced),
      total_uncollected: difference(invoiced, collected),
    },
  };
}

/**
 * Subtracts in cents: 0.3 less 0.1 is 0.2 here, where plain numbers give 0.19999999999999998. The
 * result is negative when more was invoiced than estimated.
 */
const difference = (amount: number, less: number) => centsToNumber(toCents(amount)! - toCents(less)!);

/** '62.5', or 0 where there is no whole. */
const percentOf = (part: number, whole: number): string | 0 =>
  whole > 0 ? (shareCents(1000, part, whole) / 10).toFixed(1) : 0;
