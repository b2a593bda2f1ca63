// Projects that hours are recorded for. What was worked on them is summed up whenever they are read.
import { type BodyColumns, readColumns, readDate, readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { decimalColumn, readId, readReference } from '../../../frame/server/routes.ts';
import { type Columns, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import type { Project, ProjectChoice, ProjectDetail } from '../../common/time-entries.ts';
import { noteLinkChanges } from '../clock/cloud-state.ts';

export const missingProject = 'Project not found';

/**
 * What creating and changing give back: the stored columns alone. The customer's name and the sums
 * come only from the two reads.
 */
type ProjectRow = Omit<Project, 'customer_name' | 'total_hours' | 'billable_hours' | 'total_amount' | 'entry_count'>;

/**
 * Both reads must call their subquery `worked` for this to fit. Projects without hours get 0
 * instead of null, and the count, a bigint in SQL, is cast so that it arrives as a number and not
 * as text.
 */
const sums = `COALESCE(total_hours, 0) AS total_hours, COALESCE(billable_hours, 0) AS billable_hours,
  COALESCE(worked.total_amount, 0) AS total_amount, COALESCE(entry_count, 0)::integer AS entry_count`;

export async function listProjects(companyId: number, query: Record<string, string | undefined>): Promise<Project[]> {
  // Hours are summed once per project before the join, so a project stays one row however many
  // entries it has. An unreadable customer id becomes 0, which matches nobody; null would switch
  // the filter off and list everything. Active projects come first, and `IS NOT TRUE` puts those
  // without a status among the rest.
  const { rows } = await database.query<Project>(
    // Joined, the customers of all companies would be read.
    `SELECT project.*, (SELECT customer_name FROM customers WHERE id = project.customer_id) AS customer_name, ${sums}
     FROM projects project
       LEFT JOIN (
         SELECT project_id, sum(hours) AS total_hours, sum(hours) FILTER (WHERE billable) AS billable_hours,
           sum(total_amount) AS total_amount, count(*) AS entry_count
         FROM time_entries WHERE company_id = $1 AND project_id IS NOT NULL GROUP BY project_id
       ) worked ON worked.project_id = project.id
     WHERE project.company_id = $1 AND ($2::integer IS NULL OR project.customer_id = $2)
       AND ($3::text IS NULL OR project.status = $3)
     ORDER BY (project.status = 'active') IS NOT TRUE, project.updated_at DESC, project.id DESC`,
    [companyId, query.customer_id ? (readId(query.customer_id) ?? 0) : null, query.status || null],
  );
  return rows;
}

export async function readProject(companyId: number, id: number): Promise<ProjectDetail> {
  // The sums have no GROUP BY and so always give one row, which is why the cross join keeps
  // projects without hours. An entry of 1.5 hours at 10 and one of 1.5 that is not billable,
  // neither invoiced, make 3 total hours, 1.5 unbilled hours and 15 unbilled.
  const { rows } = await database.query<ProjectDetail>(
    `SELECT project.*, customer_name, ${sums}, COALESCE(invoiced_amount, 0) AS invoiced_amount,
       COALESCE(unbilled_hours, 0) AS unbilled_hours, COALESCE(unbilled_amount, 0) AS unbilled_amount
     FROM projects project
       LEFT JOIN customers customer ON customer.id = project.customer_id
       CROSS JOIN LATERAL (
         SELECT sum(hours) AS total_hours, sum(hours) FILTER (WHERE billable) AS billable_hours,
           sum(total_amount) AS total_amount, count(*) AS entry_count,
           sum(total_amount) FILTER (WHERE invoiced) AS invoiced_amount,
           sum(hours) FILTER (WHERE billable AND NOT invoiced) AS unbilled_hours,
           sum(total_amount) FILTER (WHERE billable AND NOT invoiced) AS unbilled_amount
         FROM time_entries WHERE company_id = $1 AND project_id = project.id
       ) worked
     WHERE project.company_id = $1 AND project.id = $2`,
    [companyId, id],
  );
  if (!rows[0]) throw notFound(missingProject);
  return rows[0];
}

/** Those on which somebody can work now. */
export async function listOpenProjects(companyId: number): Promise<ProjectChoice[]> {
  // A project without a status counts as open. Without the COALESCE a null would match nothing in
  // the list and the project would be missing.
  const { rows } = await database.query<ProjectChoice>(
    `SELECT id, name, code FROM projects
     WHERE company_id = $1 AND COALESCE(status, '') IN ('', 'active', 'in_progress') ORDER BY name, id`,
    [companyId],
  );
  return rows;
}

export function createProject(companyId: number, userId: number | null, body: unknown): Promise<ProjectRow> {
  const fields = fieldsOf(body);
  const name = readText(fields.name);
  if (!name) throw badRequest('Project name is required');
  return saveOnce(companyId, body, async (client) => {
    // Name and status are set after the other columns because they have rules of their own: the
    // name is required and the status starts as active.
    const columns: Columns = {
      ...readColumns(fields, projectColumns),
      name,
      status: readText(fields.status) ?? 'active',
    };
    await requireOwn(client, companyId, { customers: [columns.customer_id] });
    await noteLinkChanges(client, companyId);
    return insertRow<ProjectRow>(client, 'projects', companyId, { ...columns, created_by: userId });
  });
}

/** Name and status stay where the body leaves them out; all else becomes what it says, or empty. */
export function changeProject(companyId: number, id: number, body: unknown): Promise<ProjectRow> {
  const fields = fieldsOf(body);
  // Starts each column at null and lays the body's values over it, so a column that the body
  // leaves out is cleared instead of kept.
  const emptied = Object.fromEntries(Object.keys(projectColumns).map((column) => [column, null]));
  const [name, status] = [readText(fields.name), readText(fields.status)];
  return transaction(async (client) => {
    const columns = { ...emptied, ...readColumns(fields, projectColumns) };
    await requireOwn(client, companyId, { customers: [columns.customer_id] });
    // An empty name or status spreads nothing, so the update does not touch that column. A blank
    // name therefore cannot wipe the stored one.
    const changed = { ...columns, ...(name && { name }), ...(status && { status }), updated_at: new Date() };
    return saveProject(client, companyId, id, changed);
  });
}

/** Its hours keep it. */
export async function archiveProject(companyId: number, id: number): Promise<void> {
  // Sets the status and nothing else; the time entries are not touched and still point to the
  // project.
  await transaction((client) => saveProject(client, companyId, id, { status: 'cancelled', updated_at: new Date() }));
}

async function saveProject(client: Transaction, companyId: number, id: number, columns: Columns): Promise<ProjectRow> {
  // No row back means that the company has no such project. The refusal comes before the steps
  // below, which are for real changes only.
  const project = await updateRow<ProjectRow>(client, 'projects', companyId, id, columns);
  if (!project) throw notFound(missingProject);
  // Given the same client as the update, so that both belong to one transaction.
  await noteLinkChanges(client, companyId);
  // Reports call income and costs by their projects.
  await invalidateReportCache(companyId, client);
  return project;
}

/**
 * The default for `positive`, with two decimals. The hourly rate passes its own column, as rates
 * carry four.
 */
const budget = { digits: 15, decimals: 2 };
/** A budget or rate of 0 is none. */
const positive =
  (name: string, column = budget) =>
  (value: unknown) =>
    Number(readDecimal(value, column)) === 0 ? null : decimalColumn(name, column)(value);

/**
 * The keys are also the list of what `changeProject` clears, so a column added here is emptied by
 * each change that does not send it. Name and status are left out for that reason.
 */
const projectColumns: BodyColumns = {
  customer_id: [readReference],
  code: [readText],
  description: [readText],
  budget_hours: [positive('Budget hours')],
  budget_amount: [positive('Budget amount')],
  hourly_rate: [positive('Hourly rate', { digits: 15, decimals: 4 })],
  start_date: [readDate],
  end_date: [readDate],
  color: [readText],
};
