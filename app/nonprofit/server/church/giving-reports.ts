// How giving compares with the year before, where it goes, and who has stopped. Loose cash of posted offerings is giving too, though
// nobody's.
import { dayInMonth } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import type { GivingByFund, GivingSummary, LapsedMember } from '../../common/giving-reports.ts';
import { daysOfYear } from '../years.ts';

/**
 * One row per calendar month that has any giving. Both amounts are decimal text and are turned
 * into cents before they are added.
 */
interface MonthlyGiving {
  month: string;
  total: string;
  /** Up to the same day of the year as the year that is asked for. */
  to_date: string;
}

/**
 * Reads two years in one query, then derives the sums to date, the twelve months of each year and
 * the average from those rows.
 */
export async function summarizeGiving(companyId: number, year: number): Promise<GivingSummary> {
  const today = todayLocal();
  const [, month, day] = today.split('-').map(Number) as [number, number, number];
  const isCurrent = today.startsWith(`${year}-`);
  // Asked for 2026 on May 10 of that year, both years are cut off at May 10, so that like is
  // compared with like. For any other year both run to December 31.
  const cutoffs = [year - 1, year].map((each) => (isCurrent ? dayInMonth(each, month, day) : `${each}-12-31`));
  // The start of the asked year, $3, decides which cutoff a day is held against. The month totals
  // ignore the cutoffs and run to the year's end. UNION ALL matters: plain UNION would merge gifts
  // of 50 and loose cash of 50 on the same day into one.
  const { rows } = await database.query<MonthlyGiving>(
    `SELECT to_char(day, 'YYYY-MM') AS month, sum(amount) AS total,
       COALESCE(sum(amount) FILTER (WHERE day <= CASE WHEN day < $3 THEN $4::date ELSE $5::date END), 0) AS to_date
     FROM (
       SELECT contribution_date AS day, sum(amount) AS amount FROM contribution_details
       WHERE company_id = $1 AND contribution_date BETWEEN $2 AND $6 AND NOT is_noncash AND NOT is_voided
       GROUP BY contribution_date
       UNION ALL
       SELECT batch_date, loose_cash FROM ch_offering_batches
       WHERE company_id = $1 AND batch_date BETWEEN $2 AND $6 AND status = 'posted'
     ) given GROUP BY month`,
    [companyId, `${year - 1}-01-01`, `${year}-01-01`, ...cutoffs, `${year}-12-31`],
  );
  const sumOfYear = (each: number) =>
    sumCents(rows.filter((row) => row.month.startsWith(`${each}-`)).map((row) => row.to_date));
  const [last, current] = [sumOfYear(year - 1), sumOfYear(year)];
  // Uses the same cutoff as the year's sum, so the average divides amounts and givers of the same
  // period. Loose cash has no donor and adds nobody here.
  const givers = await database.query<{ count: number }>(
    `SELECT count(DISTINCT donor_id) AS count FROM contribution_details
     WHERE company_id = $1 AND contribution_date BETWEEN $2 AND $3 AND NOT is_noncash AND NOT is_voided`,
    [companyId, `${year}-01-01`, cutoffs[1]],
  );
  const units = givers.rows[0]!.count;
  const monthsOf = (each: number) =>
    Array.from({ length: 12 }, (_, index) => {
      // The padded month must match the form that the query returns, such as 2025-03. Months
      // without a row become 0, so there are always twelve.
      const name = `${each}-${String(index + 1).padStart(2, '0')}`;
      return centsToNumber(toCents(rows.find((row) => row.month === name)?.total) ?? 0);
    });
  // The percentage keeps two decimals: from 150 to 200 is a third more, 3333.3 rounds to 3333 and
  // gives 33.33. It is null when nothing was given the year before, as there is nothing to divide
  // by.
  return {
    year,
    months: { [year - 1]: monthsOf(year - 1), [year]: monthsOf(year) },
    this_ytd: centsToNumber(current),
    last_ytd: centsToNumber(last),
    change_percent: last > 0 ? Math.round(((current - last) / last) * 10_000) / 100 : null,
    giving_units: units,
    average_per_unit: units > 0 ? centsToNumber(Math.round(current / units)) : 0,
  };
}

export async function readGivingByFund(companyId: number, from: string, to: string): Promise<GivingByFund> {
  // Gifts and loose cash are summed in separate subqueries; joined directly, each gift would
  // repeat for each offering and inflate both sums. Funds that received nothing stay in with
  // zeros.
  const { rows: funds } = await database.query<GivingByFund['funds'][number]>(
    `SELECT fund.id, name, donor_restriction_id IS NOT NULL AS restricted, COALESCE(given, 0) + COALESCE(loose, 0.00) AS total,
       COALESCE(gifts, 0) AS gifts, COALESCE(donors, 0) AS donors, COALESCE(loose, 0.00) AS loose_cash
     FROM ch_funds fund
     LEFT JOIN LATERAL (
       SELECT sum(amount) AS given, count(*) AS gifts, count(DISTINCT donor_id) AS donors FROM contribution_details
       WHERE church_fund_id = fund.id AND contribution_date BETWEEN $2 AND $3 AND NOT is_voided
     ) gift ON TRUE
     LEFT JOIN LATERAL (
       SELECT sum(loose_cash) AS loose FROM ch_offering_batches
       WHERE loose_cash_fund_id = fund.id AND batch_date BETWEEN $2 AND $3 AND status = 'posted'
     ) plate ON TRUE
     WHERE fund.company_id = $1 ORDER BY sort_order, name`,
    [companyId, from, to],
  );
  return { from, to, funds, total: centsToNumber(sumCents(funds.map((fund) => fund.total))) };
}

/** Active members who gave the year before and not in this one, the most generous first. */
export async function readLapsedMembers(companyId: number, year: number): Promise<LapsedMember[]> {
  // Compares whole calendar years, so during the current year a member leaves the list with the
  // first gift. Voided gifts count in neither year: someone whose only gift this year was voided
  // is still listed.
  const { rows } = await database.query<LapsedMember>(
    `SELECT donor.id, donor_name, envelope_number, email, phone, last_year_total, last_gift_date
     FROM (
       SELECT donor_id, sum(amount) AS last_year_total, max(contribution_date) AS last_gift_date
       FROM contribution_details WHERE company_id = $1 AND contribution_date BETWEEN $2 AND $3 AND NOT is_voided
       GROUP BY donor_id
     ) given JOIN donors donor ON donor.id = donor_id
     WHERE is_active AND NOT EXISTS (
       SELECT FROM contribution_details
       WHERE donor_id = donor.id AND contribution_date BETWEEN $4 AND $5 AND NOT is_voided
     )
     ORDER BY last_year_total DESC, donor_name`,
    [companyId, ...daysOfYear(year - 1), ...daysOfYear(year)],
  );
  return rows;
}
