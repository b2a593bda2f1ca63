// What somebody has chosen for a report of a pack: as the report's own parameters, and in words.
import type { BuilderEnvironment } from '../../../cfo/server/board-reports/board-report.ts';
import type { Runner } from '../../../frame/server/database.ts';
import type { BoardReport } from '../../../reports/common/board-packs/table-model.ts';
import { type ReportCall, readReportCompany, readScope } from '../../../reports/server/engine/report-scope.ts';
import type { EntryFilters } from '../../common/packs.ts';

/** As the CFO center's builders, which know a few of these choices. */
export type BuildPackReport = (env: BuilderEnvironment, filters?: EntryFilters) => Promise<BoardReport>;

/**
 * Turns the choices into the string parameters that a report request has. What isn't chosen,
 * including an empty list, is left out altogether instead of being sent empty, and hasFilters
 * relies on that. The year-to-date choice isn't passed on, so it doesn't count as a filter.
 */
export function filterQuery(filters: EntryFilters): ReportCall['query'] {
  const { accountingMethod, classId, locationId, tracking_filters: pairs = [], sales_rep_ids: reps = [] } = filters;
  // A class 7 with the reps 3 and 5 becomes classId '7' and sales_rep_ids '3,5'.
  return {
    ...(accountingMethod && { accountingMethod }),
    ...(classId && { classId: String(classId) }),
    ...(locationId && { locationId: String(locationId) }),
    ...(pairs.length > 0 && { tracking_filters: JSON.stringify(pairs) }),
    ...(reps.length > 0 && { sales_rep_ids: reps.join(',') }),
  };
}

/** Whether it shows less than the whole company, or on another basis. */
export const hasFilters = (filters: EntryFilters): boolean => Object.keys(filterQuery(filters)).length > 0;

/**
 * Works on the caller's connection, so that scope and amounts come from the same snapshot. The
 * company's own basis goes in beside the query, which holds an accounting method only if one was
 * chosen.
 */
export async function readPackScope(client: Runner, companyId: number, filters: EntryFilters) {
  const { basis, fiscalYearEnd } = await readReportCompany(client, companyId);
  return { scope: readScope({ companyId, query: filterQuery(filters), body: undefined }, basis), fiscalYearEnd };
}

/**
 * The basis isn't among these words; the profit and loss and the balance sheet add it to their
 * subtitles themselves.
 */
export async function filterDescription(client: Runner, companyId: number, filters: EntryFilters): Promise<string[]> {
  // Two subselects without a FROM around them give exactly one row, even if neither name is found.
  // Both look within the company, so an id of another company finds no name.
  const { rows } = await client.query<{ class: string | null; location: string | null }>(
    `SELECT (SELECT name FROM classes WHERE company_id = $1 AND id = $2) AS class,
       (SELECT name FROM tracking_locations WHERE company_id = $1 AND id = $3) AS location`,
    [companyId, filters.classId ?? null, filters.locationId ?? null],
  );
  const { class: className, location } = rows[0]!;
  // A class without a name is shown by its number, as in "Class: #7", so the reader still learns
  // that the report is narrowed. The filter at the end removes the choices that weren't made.
  return [
    filters.classId && `Class: ${className ?? `#${filters.classId}`}`,
    filters.locationId && `Location: ${location ?? `#${filters.locationId}`}`,
    filters.tracking_filters && 'Filtered by tracking dimension',
    filters.sales_rep_ids && 'Filtered by sales rep',
  ].filter((line) => typeof line === 'string');
}
