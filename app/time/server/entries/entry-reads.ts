// Lists of recorded hours. Those of the time clock have an employee instead of a user, whose name stands in their place.
import { readDate } from '../../../frame/common/body-columns.ts';
import { database } from '../../../frame/server/database.ts';
import { paginationOf, readPaging } from '../../../frame/server/paging.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ActiveTimer, ListedTimeEntry, TimeEntryList, TimesheetRow } from '../../common/time-entries.ts';

/** What a row of `time_entries` is worth. */
export const workValueSql = 'COALESCE(total_amount, round(hours * hourly_rate, 2), 0)';

type Query = Record<string, string | undefined>;

/**
 * The user's name comes first, then the employee's. `concat_ws` skips missing parts but yields an
 * empty text when both are missing, which `NULLIF` turns into NULL. The fragment needs the joins
 * of `people`.
 */
const personName = `COALESCE(username, NULLIF(concat_ws(' ', employee.first_name, employee.last_name), ''))`;
/**
 * Outer joins, because an entry may lack the user or the employee, and an inner join would lose
 * it. Queries that use this must call the table `entry`.
 */
const people = `LEFT JOIN users ON users.id = entry.user_id
  LEFT JOIN employees employee ON employee.id = entry.employee_id`;
const listed = `SELECT entry.*, customer_name, ${personName} AS user_name, project.name AS project_name,
    project.code AS project_code
  FROM time_entries entry
    LEFT JOIN customers customer ON customer.id = entry.customer_id
    LEFT JOIN projects project ON project.id = entry.project_id ${people}`;

/**
 * A parameter that is NULL switches its condition off, so one fixed text serves every combination
 * of filters. The numbers $1 to $6 follow the order of the array from `filterValues`; both have to
 * change together.
 */
const filter = `entry.company_id = $1 AND ($2::date IS NULL OR entry_date >= $2) AND ($3::date IS NULL OR entry_date <= $3)
  AND ($4::integer IS NULL OR entry.customer_id = $4) AND ($5::integer IS NULL OR entry.user_id = $5)
  AND ($6::boolean IS NULL OR invoiced = $6)`;
/**
 * Continues the numbering with $7 to $10, which `listEntries` appends in this order. The last is a
 * plain yes or no: false lets everything through.
 */
const listFilter = `${filter} AND ($7::integer IS NULL OR entry.project_id = $7) AND ($8::integer IS NULL OR invoice_id = $8)
  AND ($9::boolean IS NULL OR billable = $9) AND (NOT $10 OR cn_job_id IS NULL)`;

/**
 * An absent or empty value means no filter. One that can't be read becomes 0 and not NULL, since
 * NULL would switch the filter off and show everything.
 */
const idFilter = (value: string | undefined) => (value ? (readId(value) ?? 0) : null);

function filterValues(companyId: number, query: Query): unknown[] {
  const { start_date, end_date, customer_id, user_id, invoiced } = query;
  // Left out, it filters nothing; any text other than "true" asks for entries not yet invoiced.
  const isInvoiced = invoiced === undefined ? null : invoiced === 'true';
  return [companyId, readDate(start_date), readDate(end_date), idFilter(customer_id), idFilter(user_id), isInvoiced];
}

/** Whole, or page by page where the query asks for one. */
export async function listEntries(companyId: number, query: Query): Promise<TimeEntryList> {
  const isBillable = query.billable ? query.billable === 'true' : null;
  const values = [
    ...filterValues(companyId, query),
    idFilter(query.project_id),
    idFilter(query.invoice_id),
    isBillable,
    // Whoever tags hours to jobs asks for those that have none yet.
    query.cn_job_id === 'none',
  ];
  // Either parameter is enough to ask for pages.
  const paging = query.page || query.limit ? readPaging(query) : null;
  // LIMIT NULL means no limit in PostgreSQL, so the same query serves the whole list. Page 3 at 50
  // a page skips 100 rows. The id settles the order among entries of one day, without which rows
  // could repeat or go missing between pages. The count shares the filter and the first ten
  // values, and is run only for pages.
  const [{ rows: timeEntries }, count] = await Promise.all([
    database.query<ListedTimeEntry>(
      `${listed} WHERE ${listFilter} ORDER BY entry_date DESC, entry.id DESC LIMIT $11 OFFSET $12`,
      [...values, paging?.pageSize ?? null, paging ? (paging.page - 1) * paging.pageSize : 0],
    ),
    paging &&
      database.query<{ count: number }>(
        `SELECT count(*)::integer AS count FROM time_entries entry WHERE ${listFilter}`,
        values,
      ),
  ]);
  // Without paging the spread adds nothing, and the answer has no `pagination` key at all.
  return { timeEntries, ...(paging && count && { pagination: paginationOf(paging, count.rows[0]!.count) }) };
}

/**
 * A `projectId` of null compares as NULL with every row, so the list comes back empty.
 */
export async function listProjectEntries(companyId: number, projectId: number | null): Promise<ListedTimeEntry[]> {
  const { rows } = await database.query<ListedTimeEntry>(
    `${listed} WHERE entry.company_id = $1 AND entry.project_id = $2 ORDER BY entry_date DESC, entry.id DESC`,
    [companyId, projectId],
  );
  return rows;
}

/**
 * As with projects, a null customer gives an empty list, not the entries that have no customer.
 */
export async function listUnbilled(companyId: number, customerId: number | null): Promise<ListedTimeEntry[]> {
  const { rows } = await database.query<ListedTimeEntry>(
    `${listed} WHERE entry.company_id = $1 AND entry.customer_id = $2 AND billable AND NOT invoiced
     ORDER BY entry_date DESC, entry.id DESC`,
    [companyId, customerId],
  );
  return rows;
}

export async function readEntry(companyId: number, id: number): Promise<ListedTimeEntry> {
  const { rows } = await database.query<ListedTimeEntry>(`${listed} WHERE entry.company_id = $1 AND entry.id = $2`, [
    companyId,
    id,
  ]);
  // An entry of another company gets the same answer as one that doesn't exist.
  if (!rows[0]) throw notFound('Time entry not found');
  return rows[0];
}

/** One row for each person's day. */
export async function readTimesheet(companyId: number, query: Query): Promise<TimesheetRow[]> {
  // Grouping by both ids keeps people with the same name apart. Three billable hours and one that
  // isn't give a total of 4 and 3 billable; a day without billable hours gives 0 there, while
  // `total_amount` stays NULL if no entry has an amount. Only the six filters of `filterValues`
  // apply here.
  const { rows } = await database.query<TimesheetRow>(
    `SELECT entry_date, entry.user_id, entry.employee_id, ${personName} AS username, count(*)::integer AS entry_count,
       sum(hours) AS total_hours, COALESCE(sum(hours) FILTER (WHERE billable), 0) AS billable_hours,
       sum(total_amount) AS total_amount
     FROM time_entries entry ${people} WHERE ${filter}
     GROUP BY entry_date, entry.user_id, entry.employee_id, username, employee.first_name, employee.last_name
     ORDER BY entry_date DESC, username, entry.user_id, entry.employee_id`,
    filterValues(companyId, query),
  );
  return rows;
}

/**
 * A timer runs while it has a start and no end. Several can run at once for one user, and the
 * latest started comes first.
 */
export async function listActiveTimers(companyId: number, userId: number): Promise<ActiveTimer[]> {
  const { rows } = await database.query<ActiveTimer>(
    `SELECT entry.*, customer_name FROM time_entries entry LEFT JOIN customers customer ON customer.id = customer_id
     WHERE entry.company_id = $1 AND user_id = $2 AND timer_start IS NOT NULL AND timer_end IS NULL
     ORDER BY timer_start DESC, entry.id DESC`,
    [companyId, userId],
  );
  return rows;
}
