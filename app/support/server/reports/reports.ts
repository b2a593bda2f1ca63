// The reports that people send, and what the back office does with them.
import type pg from 'pg';
import { withSupportStore } from '../../../frame/server/health/support-store.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { ReportCounts, StoredReport } from '../../common/reports.ts';
import { type TextFields, textOf } from './report-texts.ts';

/**
 * A report without a picture gets the same words in findPicture as a report that does not exist,
 * so the answer does not tell the two apart.
 */
const missing = 'Bug report not found';

/** Answers the report's number. The picture is kept as it came: strangers send it, so nobody trusts what it says it is. */
export async function saveReport(body: TextFields): Promise<number> {
  // An empty text becomes null so that COALESCE in the insert can put the default: a severity of
  // two spaces is trimmed to nothing, turns null and is stored as normal. Nothing is refused here,
  // so required fields have to be checked before the call.
  const text = (column: Parameters<typeof textOf>[1]) => textOf(body[column], column) || null;
  // Decoded before the store is opened. A value that is no usable picture gives null, and the
  // report is saved without one.
  const picture = readPicture(body.screenshot_data);
  return withSupportStore(async (store) => {
    // Report, picture and the address of the picture belong together: until the COMMIT nobody else
    // sees a report whose picture is still to come.
    await store.query('BEGIN');
    // The twelve values must stand in the order of the columns. Type and status are written into
    // the statement, so a sender cannot choose them.
    const { rows } = await store.query<{ id: number }>(
      `INSERT INTO bug_reports
         (contact_email, contact_name, subject, description, severity, category, app_version, os_info,
          steps_to_reproduce, expected_behavior, actual_behavior, console_logs, report_type, status)
       VALUES ($1, $2, $3, $4, COALESCE($5, 'normal'), COALESCE($6, 'general'), $7, $8, $9, $10, $11, $12,
               'manual', 'new')
       RETURNING id`,
      [
        text('contact_email'),
        text('contact_name'),
        text('subject'),
        text('description'),
        text('severity'),
        text('category'),
        text('app_version'),
        text('os_info'),
        text('steps_to_reproduce'),
        text('expected_behavior'),
        text('actual_behavior'),
        text('console_logs'),
      ],
    );
    const { id } = rows[0]!;
    // The picture needs the number that the insert has just given out, so it cannot go first.
    if (picture) await storePicture(store, id, picture);
    await store.query('COMMIT');
    return id;
  });
}

/** Null for what is no data address with a content. */
function readPicture(address: unknown): Buffer | null {
  if (typeof address !== 'string' || !address.startsWith('data:')) return null;
  const comma = address.indexOf(',');
  // The part before the comma tells the encoding: data:image/png;base64,AAAA passes, while an
  // address whose content is percent-encoded gives null.
  if (!address.slice(0, comma).endsWith(';base64')) return null;
  // Buffer.from does not throw on characters that are not base64 but skips them, so the length is
  // what shows that nothing usable came.
  const content = Buffer.from(address.slice(comma + 1), 'base64');
  return content.length > 0 ? content : null;
}

/**
 * Runs on the caller's connection, inside its transaction. The address is set only here, so a
 * report saved without a picture gets none from saveReport.
 */
async function storePicture(store: pg.Client, id: number, content: Buffer): Promise<void> {
  await store.query('INSERT INTO bug_report_pictures (report_id, content) VALUES ($1, $2)', [id, content]);
  await store.query('UPDATE bug_reports SET screenshot_url = $2 WHERE id = $1', [
    id,
    `/api/admin/bug-reports/${id}/screenshot`,
  ]);
}

/**
 * Limit and offset go into the query as they are, so the caller has to keep them in range.
 */
interface ReportFilter {
  status?: string;
  severity?: string;
  limit: number;
  offset: number;
}

/** What is new and urgent stands first. The counts are those of all reports, whatever the filter. */
export async function listReports({ status, severity, limit, offset }: ReportFilter) {
  // Missing, empty and all become null, and a null switches its condition off in the WHERE clause.
  const chosen = (value?: string) => (!value || value === 'all' ? null : value);
  return withSupportStore(async (store) => {
    // Status ranks before severity, so a new report of low severity stands above a critical one in
    // progress. A value outside the arrays has no position, and PostgreSQL puts it last. The id
    // settles equal times, which keeps the order the same from page to page.
    const { rows } = await store.query<StoredReport>(
      `SELECT id, contact_email, contact_name, subject, description, severity, category, app_version, status,
              admin_notes, response_sent, resolved_at, created_at, updated_at, report_type, occurrence_count,
              last_occurred_at, screenshot_url
       FROM bug_reports
       WHERE ($1::text IS NULL OR status = $1) AND ($2::text IS NULL OR severity = $2)
       ORDER BY array_position(ARRAY['new', 'in_progress', 'awaiting_info', 'resolved', 'closed'], status::text),
                array_position(ARRAY['critical', 'high', 'normal', 'low'], severity::text),
                created_at DESC, id DESC
       LIMIT $3 OFFSET $4`,
      [chosen(status), chosen(severity), limit, offset],
    );
    // The casts matter: count gives a bigint, which pg hands over as a string, while an integer
    // arrives as a number.
    const counted = await store.query<ReportCounts>(
      `SELECT count(*)::integer AS total,
              count(*) FILTER (WHERE status = 'new')::integer AS new_count,
              count(*) FILTER (WHERE status = 'in_progress')::integer AS in_progress_count,
              count(*) FILTER (WHERE status = 'awaiting_info')::integer AS awaiting_info_count,
              count(*) FILTER (WHERE status = 'resolved')::integer AS resolved_count,
              count(*) FILTER (WHERE status = 'closed')::integer AS closed_count,
              count(*) FILTER (WHERE severity = 'critical')::integer AS critical_count,
              count(*) FILTER (WHERE severity = 'high')::integer AS high_count,
              count(*) FILTER (WHERE created_at > now() - interval '24 hours')::integer AS last_24h_count,
              count(*) FILTER (WHERE created_at > now() - interval '7 days')::integer AS last_7d_count
       FROM bug_reports`,
    );
    // An aggregate without GROUP BY gives one row even for an empty table, with zeros in it.
    const counts = counted.rows[0]!;
    return { bug_reports: rows, counts, pagination: { limit, offset, total: counts.total } };
  });
}

/**
 * Unlike the list, this reads every column, the long logs and steps included, and has no limit.
 */
export async function exportReports(): Promise<StoredReport[]> {
  const { rows } = await withSupportStore((store) =>
    store.query<StoredReport>('SELECT * FROM bug_reports ORDER BY created_at DESC, id DESC'),
  );
  return rows;
}

export async function findReport(id: number): Promise<StoredReport> {
  const { rows } = await withSupportStore((store) =>
    store.query<StoredReport>('SELECT * FROM bug_reports WHERE id = $1', [id]),
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

export async function findPicture(id: number): Promise<Buffer> {
  const { rows } = await withSupportStore((store) =>
    store.query<{ content: Buffer }>('SELECT content FROM bug_report_pictures WHERE report_id = $1', [id]),
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0].content;
}

/** What the body leaves out stays. A report that is taken up again keeps the day on which it was last resolved. */
export async function changeReport(id: number, body: TextFields): Promise<StoredReport> {
  // An empty status counts as left out, since a report cannot be without one.
  const status = textOf(body.status, 'status') || null;
  // Only undefined leaves the notes alone. An empty string clears them, and so does null, which
  // textOf turns into an empty string.
  const notes = body.admin_notes === undefined ? null : textOf(body.admin_notes, 'admin_notes');
  // False is a change like any other, so null has to stand for a field that was left out.
  const wasAnswered = typeof body.response_sent === 'boolean' ? body.response_sent : null;
  // Compared with null and not by truth, because an empty note and false are both real updates.
  if (status === null && notes === null && wasAnswered === null) throw badRequest('No updates provided');
  const { rows } = await withSupportStore((store) =>
    store.query<StoredReport>(
      `UPDATE bug_reports SET
         status = COALESCE($2, status),
         resolved_at = CASE WHEN $2 = 'resolved' THEN now() ELSE resolved_at END,
         admin_notes = COALESCE($3, admin_notes),
         response_sent = COALESCE($4, response_sent),
         updated_at = now()
       WHERE id = $1
       RETURNING *`,
      [id, status, notes, wasAnswered],
    ),
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

export async function deleteReport(id: number): Promise<void> {
  const { rowCount } = await withSupportStore((store) => store.query('DELETE FROM bug_reports WHERE id = $1', [id]));
  // Deleting a row that is gone raises no error in SQL, so the count of rows is what tells it: a
  // second deletion ends here with 404.
  if (!rowCount) throw notFound(missing);
}
