// What clients have done in the portal, as the firm reads it.
import { query } from '../../../frame/server/database.ts';
import type { FirmCall } from '../firm-access.ts';

interface Event {
  companyId: number;
  actorId: number;
  actorName: string | null;
  action: 'register' | 'login' | 'document_upload';
  details?: string;
  ip: string;
}

/** Never rejects: what the client did has happened, whether or not it could be written down. */
export async function logFirmPortalActivity({
  companyId,
  actorId,
  actorName,
  action,
  details,
  ip,
}: Event): Promise<void> {
  // The insert is awaited inside the try, as a promise returned from here unawaited would reject
  // past the catch. Registration and sign-in call this after their transactions have committed, so
  // a throw would turn a finished sign-in into an error.
  try {
    await query(
      `INSERT INTO firm_portal_activity_log (company_id, actor_type, actor_id, actor_name, action, details, ip_address)
       VALUES ($1, 'client', $2, $3, $4, $5, $6)`,
      [companyId, actorId, actorName, action, details ?? null, ip || null],
    );
  } catch (error) {
    console.error('The activity of a client could not be written:', (error as Error).message);
  }
}

const usualRows = 50;
const mostRows = 500;

export async function listActivity({ companyId, query: asked }: FirmCall) {
  // A missing, unreadable or zero limit is falsy after parsing and becomes 50; "-5" is raised to 1
  // and "9999" is cut to 500.
  const limit = Math.min(Math.max(Number.parseInt(asked.limit ?? '', 10) || usualRows, 1), mostRows);
  const offset = Math.max(Number.parseInt(asked.offset ?? '', 10) || 0, 0);
  // The total counts all rows of the company, not just the page. Ordering by id as well keeps rows
  // with equal times in one fixed order between pages.
  const [{ rows: activities }, { rows: counted }] = await Promise.all([
    query(
      `SELECT * FROM firm_portal_activity_log WHERE company_id = $1 ORDER BY created_at DESC, id DESC LIMIT $2 OFFSET $3`,
      [companyId, limit, offset],
    ),
    query<{ total: number }>('SELECT count(*)::integer AS total FROM firm_portal_activity_log WHERE company_id = $1', [
      companyId,
    ]),
  ]);
  return { success: true, activities, total: counted[0]!.total };
}
