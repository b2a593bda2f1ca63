// Errors that pages report by themselves. The same error counts up one record instead of filling the list, and conditions
// that are no fault of the program are not kept at all.
import { createHash } from 'node:crypto';
import { withSupportStore } from '../../../frame/server/health/support-store.ts';
import { type TextFields, textOf } from './report-texts.ts';

const SUPPRESSED_ERROR_PATTERNS = [
  /token.*expired/i,
  /unauthorized/i,
  /401/,
  /network.*error/i,
  /failed to fetch/i,
  /load failed/i,
  /aborted/i,
  /timeout/i,
  /offline/i,
  /connection refused/i,
  /ResizeObserver/i,
  /cors/i,
  /net::ERR_/i,
  /canceled/i,
  /cancelled/i,
];

export function shouldSuppressError(errorMessage: unknown): boolean {
  return !errorMessage || SUPPRESSED_ERROR_PATTERNS.some((pattern) => pattern.test(String(errorMessage)));
}

/** Tells errors apart by how their message begins and where they arose. */
export function generateErrorHash(errorMessage?: string | null, stackTrace?: string | null): string {
  const message = (errorMessage ?? '').slice(0, 200);
  const frames = (stackTrace ?? '').split('\n').slice(0, 3).join('');
  return createHash('sha256')
    .update(message + frames)
    .digest('hex');
}

/** Answers whether the report was kept. */
export async function saveAutomaticReport(body: TextFields): Promise<boolean> {
  const message = textOf(body.message, 'description');
  if (shouldSuppressError(message)) return false;
  const stack = textOf(body.stack_trace, 'stack_trace');
  const hash = generateErrorHash(message, stack);
  await withSupportStore(async (store) => {
    await store.query('BEGIN');
    // The same error often arises in many windows at once.
    await store.query('SELECT pg_advisory_xact_lock(hashtextextended($1, 0))', [hash]);
    const { rowCount } = await store.query(
      `UPDATE bug_reports SET occurrence_count = occurrence_count + 1, last_occurred_at = now()
       WHERE id = (SELECT max(id) FROM bug_reports WHERE error_hash = $1 AND report_type = 'auto')`,
      [hash],
    );
    if (!rowCount)
      await store.query(
        `INSERT INTO bug_reports
           (contact_email, contact_name, subject, description, severity, category, report_type, error_hash,
            last_occurred_at, stack_trace, url_path, user_agent, console_logs, app_version)
         VALUES ('error-report@system', 'Automatic report', $1, $2, $3, 'auto_captured', 'auto', $4,
                 now(), $5, $6, $7, $8, $9)`,
        [
          textOf(`[Auto] ${message.split('\n', 1)[0]}`, 'subject'),
          message,
          textOf(body.severity, 'severity') || 'normal',
          hash,
          stack || null,
          textOf(body.url_path, 'url_path') || null,
          textOf(body.user_agent, 'user_agent') || null,
          textOf(body.console_logs, 'console_logs') || null,
          textOf(body.app_version, 'app_version') || null,
        ],
      );
    await store.query('COMMIT');
  });
  return true;
}
