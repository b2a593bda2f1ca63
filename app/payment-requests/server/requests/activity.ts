// The history of a request. What approvers have decided is read from it as well.
import type { Author } from '../../../frame/server/audit.ts';
import type { Runner } from '../../../frame/server/database.ts';

export interface Activity {
  action: string;
  details: string;
  /** What a decision was about. */
  termsVersion?: number;
}

export async function logActivity(
  client: Runner,
  { userId, actor }: Author,
  requestId: number,
  { action, details, termsVersion }: Activity,
): Promise<void> {
  await client.query(
    `INSERT INTO tamrix_activity_log (request_id, action, performed_by_user_id, performed_by_name, details, terms_version)
     VALUES ($1, $2, $3, COALESCE($4, (SELECT username FROM users WHERE id = $3)), $5, $6)`,
    [requestId, action, userId, actor.label ?? null, details, termsVersion ?? null],
  );
}
