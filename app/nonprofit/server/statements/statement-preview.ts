// Who gets a statement for a year, and which ones have left.
import { centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import type { PreviewedDonor, StatementPreview, StatementRun } from '../../common/contribution-statements.ts';
import { daysOfYear } from '../years.ts';

/** Donors with gifts in the year, those put aside as well. A gift of goods counts whatever the least amount is. */
export async function previewStatements(companyId: number, year: number, leastCents = 0): Promise<StatementPreview> {
  // Gifts are summed per donor before the join, so a donor without a valid gift in the year has no
  // row. Both ends of the date range are included. For a donor who gave only goods the filtered
  // sum is null, which COALESCE turns into 0.00. Runs are counted for the same tax year, and
  // failed ones are left out.
  const { rows: donors } = await database.query<PreviewedDonor>(
    `SELECT donor.id AS donor_id, donor_name, email, statement_delivery, donor_type, total_cash, gift_count, noncash_count,
       quid_pro_quo_count, (
         SELECT count(*) FROM contribution_statement_runs run
         WHERE run.donor_id = donor.id AND tax_year = $4 AND status = 'sent'
       ) AS already_sent
     FROM (
       SELECT donor_id, COALESCE(sum(amount) FILTER (WHERE NOT is_noncash), 0.00) AS total_cash, count(*) AS gift_count,
         count(*) FILTER (WHERE is_noncash) AS noncash_count, count(*) FILTER (WHERE is_quid_pro_quo) AS quid_pro_quo_count
       FROM contribution_details
       WHERE company_id = $1 AND contribution_date BETWEEN $2 AND $3 AND NOT is_voided
       GROUP BY donor_id
     ) given JOIN donors donor ON donor.id = donor_id
     ORDER BY donor_name, donor.id`,
    [companyId, ...daysOfYear(year), year],
  );
  // Compared in cents. With a least amount of 250, a donor who gave 200 in money drops out unless
  // there is also a gift of goods.
  const kept = donors.filter((donor) => toCents(donor.total_cash)! >= leastCents || donor.noncash_count > 0);
  // The summary is counted over the kept donors, so it agrees with the list beside it and changes
  // with the least amount.
  return {
    year,
    donors: kept,
    summary: {
      donor_count: kept.length,
      total_cash: centsToNumber(sumCents(kept.map((donor) => donor.total_cash))),
      missing_email: kept.filter((donor) => donor.statement_delivery === 'email' && !donor.email).length,
      already_sent: kept.filter((donor) => donor.already_sent > 0).length,
    },
  };
}

/**
 * Older runs beyond this number are not returned.
 */
const mostRuns = 500;

/**
 * Newest first, with the id deciding between runs of the same moment. A null year switches the
 * filter off and gives the runs of all years.
 */
export async function readStatementRuns(companyId: number, year: number | null): Promise<StatementRun[]> {
  const { rows } = await database.query<StatementRun>(
    `SELECT run.*, donor_name FROM contribution_statement_runs run JOIN donors donor ON donor.id = donor_id
     WHERE run.company_id = $1 AND ($2::integer IS NULL OR tax_year = $2)
     ORDER BY run.created_at DESC, run.id DESC LIMIT $3`,
    [companyId, year, mostRuns],
  );
  return rows;
}
