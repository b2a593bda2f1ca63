// The job of an assisted migration, of which a company has one.
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { MigrationFile, MigrationJob } from '../../common/migration/answers.ts';

export interface StoredJob extends MigrationJob {
  company_name: string;
  ticket_key: string;
  sent_invitation_id: number | null;
}

const jobSql = `SELECT job.*, company.fiscal_year_end, company.name AS company_name
  FROM white_glove_jobs job JOIN companies company ON company.id = job.company_id WHERE job.company_id = $1`;

export async function findJob(companyId: number, client: Runner = database): Promise<StoredJob | null> {
  const { rows } = await client.query<StoredJob>(jobSql, [companyId]);
  return rows[0] ?? null;
}

/** Changes of one job come one after the other. */
export async function holdJob(client: Transaction, companyId: number): Promise<StoredJob | null> {
  const { rows } = await client.query<StoredJob>(`${jobSql} FOR UPDATE OF job`, [companyId]);
  return rows[0] ?? null;
}

/** What was proved and handed over stays as it is. */
export const alreadyDelivered = (): Refusal => new Refusal(409, 'This migration has already been delivered');

/** For the page. The ticket's key is between this server and the service. */
export function shownJob(job: StoredJob | null): MigrationJob | null {
  if (!job) return null;
  const { ticket_key, company_name, sent_invitation_id, ...shown } = job;
  return shown;
}

export async function listFiles(jobId: number | undefined): Promise<MigrationFile[]> {
  if (jobId === undefined) return [];
  const { rows } = await database.query<MigrationFile>(
    `SELECT id, file_kind, original_name, size_bytes::integer AS size_bytes, uploaded_at
     FROM white_glove_files WHERE job_id = $1 ORDER BY uploaded_at, id`,
    [jobId],
  );
  return rows;
}

/** The latest day on which the work begins, by how many others wait. */
export async function whiteGloveStartBy(
  client: Runner = database,
): Promise<{ startBy: string; inFlight: number; maxConcurrent: number }> {
  const { rows } = await client.query<{ in_flight: number; booking_from: string | null; capacity: number | null }>(
    `SELECT count(*)::integer AS in_flight,
       (SELECT booking_from FROM white_glove_config WHERE id = 1) AS booking_from,
       (SELECT max_concurrent FROM white_glove_config WHERE id = 1) AS capacity
     FROM white_glove_jobs WHERE status IN ('submitted', 'in_progress')`,
  );
  const { in_flight: inFlight, booking_from: bookingFrom, capacity } = rows[0]!;
  const maxConcurrent = Math.max(capacity || 5, 1);
  const today = todayLocal();
  const base = bookingFrom && bookingFrom > today ? bookingFrom : today;
  const startBy = addDays(base, 2 + 7 * Math.floor(inFlight / maxConcurrent));
  return { startBy, inFlight, maxConcurrent };
}
