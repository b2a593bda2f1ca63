// The audit log as its readers get it: searched page by page, or the history of one record.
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

const matching = `
  FROM accounting_audit_log entry
  LEFT JOIN users ON users.id = entry.user_id
  WHERE entry.company_id = $1
    AND ($2::text IS NULL OR entry.entity_type = $2)
    AND ($3::integer IS NULL OR entry.entity_id = $3)
    AND ($4::integer IS NULL OR entry.user_id = $4)
    AND ($5::text IS NULL OR entry.action = $5)
    AND ($6::date IS NULL OR entry.created_at >= $6::date)
    AND ($7::date IS NULL OR entry.created_at < $7::date + 1)`;

async function searchAuditLog({ companyId, query: asked }: CompanyCall) {
  const filters = [asked.entity_type, asked.entity_id, asked.user_id, asked.action, asked.start_date, asked.end_date];
  const values = [companyId, ...filters.map((filter) => filter || null)];
  const limit = Math.min(Number.parseInt(asked.limit ?? '', 10) || usualPage, largestPage);
  const offset = Number.parseInt(asked.offset ?? '', 10) || 0;
  const [page, total] = await Promise.all([
    query(
      `SELECT entry.*, users.username, users.email AS user_email ${matching}
       ORDER BY entry.created_at DESC, entry.id DESC LIMIT $8 OFFSET $9`,
      [...values, limit, offset],
    ),
    query<{ count: number }>(`SELECT count(*) ${matching}`, values),
  ]);
  return { entries: page.rows, total: total.rows[0]?.count ?? 0, limit, offset };
}

/** What the company's log can be filtered by. Each step leaps to the next value in the index, however long the log is. */
async function readKinds({ companyId }: CompanyCall) {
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
     SELECT ARRAY(SELECT name FROM entity_types WHERE name IS NOT NULL) AS "entityTypes",
       ARRAY(SELECT name FROM actions WHERE name IS NOT NULL) AS actions`,
    [companyId],
  );
  return rows[0];
}

async function readEntityHistory({ companyId, params }: CompanyCall) {
  const { rows } = await query(
    `SELECT entry.*, users.username
     FROM accounting_audit_log entry
     LEFT JOIN users ON users.id = entry.user_id
     WHERE entry.company_id = $1 AND entry.entity_type = $2 AND entry.entity_id = $3
     ORDER BY entry.created_at DESC, entry.id DESC
     LIMIT 50`,
    [companyId, params.entityType, readId(params.entityId) ?? 0],
  );
  return rows;
}
