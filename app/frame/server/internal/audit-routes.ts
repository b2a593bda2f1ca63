// The audit log as its readers get it: searched page by page, or the history of one record.
import { hiddenAuditKinds } from '../audit.ts';
import { query } from '../database.ts';
import { type CompanyCall, type Route, readId } from '../routes.ts';

const failure = 'Failed to fetch audit log';
const usualPage = 100;
const largestPage = 500;

export const auditRoutes: Route[] = [
  { method: 'GET', path: '/api/audit-log', failure, handle: searchAuditLog },
  { method: 'GET', path: '/api/audit-log/kinds', failure, handle: readKinds },
  { method: 'GET', path: '/api/audit-log/:entityType/:entityId', failure, handle: readEntityHistory },
];

/**
 * Shared by the page and its count, so both use $1 to $8 for the same values. A filter that is
 * null lets every entry pass, and the casts tell PostgreSQL the type of such a parameter. The end
 * date counts as a whole day: 2024-03-31 takes entries before midnight at the start of 2024-04-01.
 * The left join keeps entries without a matching user.
 */
const matching = `
  FROM accounting_audit_log entry
  LEFT JOIN users ON users.id = entry.user_id
  WHERE entry.company_id = $1 AND entry.entity_type <> ALL ($8)
    AND ($2::text IS NULL OR entry.entity_type = $2)
    AND ($3::integer IS NULL OR entry.entity_id = $3)
    AND ($4::integer IS NULL OR entry.user_id = $4)
    AND ($5::text IS NULL OR entry.action = $5)
    AND ($6::date IS NULL OR entry.created_at >= $6::date)
    AND ($7::date IS NULL OR entry.created_at < $7::date + 1)`;

async function searchAuditLog({ companyId, userRole, query: asked }: CompanyCall) {
  // The order is that of $2 to $7 in the shared condition.
  const filters = [asked.entity_type, asked.entity_id, asked.user_id, asked.action, asked.start_date, asked.end_date];
  // A filter left empty in the form arrives as an empty text and must become null, or it would be
  // compared as a value.
  const values = [companyId, ...filters.map((filter) => filter || null), hiddenAuditKinds(userRole)];
  // Missing, unreadable or 0 gives 100; 2000 is cut to 500.
  const limit = Math.min(Number.parseInt(asked.limit ?? '', 10) || usualPage, largestPage);
  const offset = Number.parseInt(asked.offset ?? '', 10) || 0;
  // The id settles the order of entries with the same time, so that pages neither repeat nor skip
  // them. The count ignores limit and offset.
  const [page, total] = await Promise.all([
    query(
      `SELECT entry.*, users.username, users.email AS user_email ${matching}
       ORDER BY entry.created_at DESC, entry.id DESC LIMIT $9 OFFSET $10`,
      [...values, limit, offset],
    ),
    query<{ count: number }>(`SELECT count(*) ${matching}`, values),
  ]);
  return { entries: page.rows, total: total.rows[0]?.count ?? 0, limit, offset };
}

/** What the company's log can be filtered by. Each step leaps to the next value in the index, however long the log is. */
async function readKinds({ companyId, userRole }: CompanyCall) {
  // With the types "company" and "invoice" the steps give company, invoice and null; the null ends
  // the recursion and is filtered out. An empty log starts with null and gives two empty lists.
  const { rows } = await query<{ entityTypes: string[]; actions: string[] }>(
    `WITH RECURSIVE entity_types AS (
       SELECT min(entity_type) AS name FROM accounting_audit_log WHERE company_id = $1
       UNION ALL
       SELECT (SELECT min(entity_type) FROM accounting_audit_log WHERE company_id = $1 AND entity_type > name)
       FROM entity_types WHERE name IS NOT NULL
     ), actions AS (
       SELECT min(action) AS name FROM accounting_audit_log WHERE company_id = $1
       UNION ALL
       SELECT (SELECT min(action) FROM accounting_audit_log WHERE company_id = $1 AND action > name)
       FROM actions WHERE name IS NOT NULL
     )
     SELECT ARRAY(SELECT name FROM entity_types WHERE name IS NOT NULL AND name <> ALL ($2)) AS "entityTypes",
       ARRAY(SELECT name FROM actions WHERE name IS NOT NULL) AS actions`,
    [companyId, hiddenAuditKinds(userRole)],
  );
  // The outer SELECT has no FROM, so there is exactly one row.
  return rows[0];
}

async function readEntityHistory({ companyId, userRole, params }: CompanyCall) {
  // An id that can't be read is looked up as 0, and a kind hidden from this role gives an empty
  // list, just like a record without history.
  const { rows } = await query(
    `SELECT entry.*, users.username
     FROM accounting_audit_log entry
     LEFT JOIN users ON users.id = entry.user_id
     WHERE entry.company_id = $1 AND entry.entity_type = $2 AND entry.entity_id = $3 AND entry.entity_type <> ALL ($4)
     ORDER BY entry.created_at DESC, entry.id DESC
     LIMIT 50`,
    [companyId, params.entityType, readId(params.entityId) ?? 0, hiddenAuditKinds(userRole)],
  );
  return rows;
}
