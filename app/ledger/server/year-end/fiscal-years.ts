// Which fiscal years a company has behind it, and what a closing at a year end would cover.
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { type FiscalYear, fiscalYearContaining } from '../../common/fiscal-years.ts';
import { lockDateCovering } from './period-lock.ts';

/** The fiscal years that ended before today, oldest first, from that many calendar years back up to this one. */
export async function completedFiscalYearEnds(
  runner: Runner,
  companyId: number,
  yearsBack: number,
): Promise<FiscalYear[]> {
  const { rows } = await runner.query<{ fiscal_year_end: string | null }>(
    'SELECT fiscal_year_end FROM companies WHERE id = $1',
    [companyId],
  );
  const yearEnd = rows[0]?.fiscal_year_end;
  const today = todayLocal();
  const currentYear = Number(today.slice(0, 4));
  const years = Array.from({ length: yearsBack + 1 }, (_, index) => currentYear - yearsBack + index);
  // January 1 lies in the fiscal year that ends in its own calendar year, whatever the year end is.
  return years.map((year) => fiscalYearContaining(`${year}-01-01`, yearEnd)).filter(({ end }) => end < today);
}

export interface ClosePeriod {
  /** The first day that the closing covers, for people. */
  fiscalYearStart: string;
  /** The same, but null when no closing lies before: then it covers everything up to the year end. */
  coversFrom: string | null;
  /** The latest year end that is closed after this one, or null. */
  laterClose: string | null;
  /** The year end whose closing covers this one already, or null. */
  coveredBy: string | null;
}

/** A closing covers everything since the closing before it, not just one calendar year. */
export async function resolveCloseYearPeriod(runner: Runner, companyId: number, yearEnd: string): Promise<ClosePeriod> {
  const { rows } = await runner.query<Record<'earlier' | 'later' | 'covering' | 'first_day', string | null>>(
    `SELECT
       max(fiscal_year_end) FILTER (WHERE fiscal_year_end < $2) AS earlier,
       max(fiscal_year_end) FILTER (WHERE fiscal_year_end > $2) AS later,
       min(fiscal_year_end) FILTER (WHERE fiscal_year_end >= $2 AND (covers_from IS NULL OR covers_from <= $2)) AS covering,
       (SELECT min(transaction_date) FROM transactions WHERE company_id = $1 AND transaction_date <= $2) AS first_day
     FROM fiscal_year_closings WHERE company_id = $1`,
    [companyId, yearEnd],
  );
  const { earlier, later, covering, first_day } = rows[0]!;
  const coversFrom = earlier && addDays(earlier, 1);
  return {
    fiscalYearStart: coversFrom ?? first_day ?? yearEnd,
    coversFrom,
    laterClose: later,
    coveredBy: covering,
  };
}

/** Only days that end a fiscal year can be closed, or ended one before the company moved its year end. */
export async function assertYearEnd(runner: Runner, companyId: number, day: string): Promise<void> {
  const { rows } = await runner.query<{ fiscal_year_end: string | null; was_year_end: boolean }>(
    `SELECT fiscal_year_end, EXISTS (
       SELECT FROM reopened_fiscal_years WHERE company_id = $1 AND fiscal_year_end = $2
       UNION ALL SELECT FROM fiscal_year_closings WHERE company_id = $1 AND (fiscal_year_end = $2 OR covers_from - 1 = $2)
     ) AS was_year_end
     FROM companies WHERE id = $1`,
    [companyId, day],
  );
  const { fiscal_year_end, was_year_end } = rows[0]!;
  const { end } = fiscalYearContaining(day, fiscal_year_end);
  if (end !== day && !was_year_end)
    throw badRequest(`No fiscal year ends on ${day}. The one that holds this day ends on ${end}.`);
}

/** A closing always carries the year end itself and is never moved to an open day, so a locked one stays as it is. */
export async function assertYearEndOpen(
  runner: Runner,
  companyId: number,
  yearEnd: string,
  verb: 'close' | 'reopen',
): Promise<void> {
  const lockDate = await lockDateCovering(companyId, yearEnd, runner);
  if (!lockDate) return;
  throw forbidden(
    `Cannot ${verb} the fiscal year ending ${yearEnd}: its closing entry is dated on the year-end, which is on or before the lock date (${lockDate}). Move the lock date to before ${yearEnd} (Company Settings → Lock Date), ${verb} the year, then set the lock date again.`,
  );
}
