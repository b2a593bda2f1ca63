// The reports that a customer brings for the migration. They stay on this computer, beside the backups.
import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { defaultFullBackupsDir } from '../../../backup/server/full/backup-folders.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database, query, transaction } from '../../../frame/server/database.ts';
import { establishSecret } from '../../../frame/server/installation-secrets.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route, type UploadCall } from '../../../frame/server/routes.ts';
import { isFileKind, WHITE_GLOVE_FILE_KINDS } from '../../common/migration/file-kinds.ts';
import { type OperatorGrant, revokeWhiteGloveGrant } from './grants.ts';
import { alreadyDelivered, holdJob } from './jobs.ts';
import { postWhiteGloveTicketNote } from './thread.ts';

/**
 * 52,428,800 bytes. The upload route below passes it on as its limit for one file.
 */
const largestFile = 50 * 1024 * 1024;
/**
 * 86,400,000 milliseconds: the age that a file without a row must exceed before the nightly job
 * deletes it.
 */
const dayMs = 24 * 60 * 60 * 1000;

/** Several databases may share the place, and each clears up after itself only. */
async function folder(): Promise<string> {
  const place = process.env.WHITE_GLOVE_FOLDER
    ? resolve(process.env.WHITE_GLOVE_FOLDER)
    : join(dirname(defaultFullBackupsDir()), 'migration-files');
  // Rows keep only a file's name and not its folder, so this last part has to come out the same on
  // each call for one database. Otherwise stored files would no longer be found.
  return join(place, (await establishSecret(query, 'migration_files', randomUUID()))!);
}

/** The name may come from a backup that somebody else has written. */
export async function storedFile(name: string): Promise<string> {
  // Only letters, digits, underscores and hyphens pass. The UUIDs that addFile makes do, while
  // '../x', 'a.pdf' and an empty name throw before they become part of a path.
  if (!/^[\w-]+$/.test(name)) throw new Error('This is no stored file');
  return join(await folder(), name);
}

/**
 * Copies the file first and writes its row second, so that no committed row names a file that was
 * never stored. If the row can't be written, the copy is removed again.
 */
async function addFile(call: UploadCall) {
  const { companyId, files, body } = call;
  const [file] = files;
  if (!file) throw badRequest('No file uploaded');
  // A missing or empty kind counts as 'other'; an unknown one is refused before anything is
  // written to disk.
  const kind = body?.fileKind || 'other';
  if (!isFileKind(kind)) throw badRequest('Unknown file kind');
  // The name on disk is random, so two uploads of the same report don't overwrite each other. The
  // customer's own file name is kept in original_name only.
  const name = randomUUID();
  const target = await storedFile(name);
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  await copyFile(file.path, target);
  try {
    const { size } = await stat(target);
    const { added, job } = await transaction(async (client) => {
      const job = await holdJob(client, companyId);
      if (!job) throw badRequest('Start the migration before uploading files');
      if (job.status === 'delivered') throw alreadyDelivered();
      const { rows } = await client.query(
        `INSERT INTO white_glove_files (job_id, company_id, file_kind, original_name, stored_path, size_bytes, uploaded_by)
         VALUES ($1, $2, $3, $4, $5, $6, $7)
         RETURNING id, file_kind, original_name, size_bytes::integer AS size_bytes, uploaded_at`,
        [job.id, companyId, kind, file.filename, name, size, call.localUserId],
      );
      // The first file moves a job from 'intake' to 'uploaded'; any other status stays. A final
      // trial balance also sets through_date to today or the cutover date, whichever is later:
      // with a cutover 40 days ago it becomes today.
      await client.query(
        `UPDATE white_glove_jobs SET updated_at = now(), status = CASE status WHEN 'intake' THEN 'uploaded' ELSE status END,
           through_date = CASE WHEN $2 THEN GREATEST($3::date, cutover_date) ELSE through_date END
         WHERE id = $1`,
        [job.id, kind === 'trial-balance-final', todayLocal()],
      );
      return { added: rows[0]!, job };
    });
    // Runs after the commit, so a rolled-back upload leaves no note. The job was read before the
    // update, but that update doesn't touch these two statuses.
    if (job.status === 'submitted' || job.status === 'in_progress') {
      const { label } = WHITE_GLOVE_FILE_KINDS[kind];
      const note = `Uploaded a file: ${label} (${file.filename}, ${size} bytes, file id ${added.id}).`;
      // Not awaited: the answer to the upload doesn't wait for the note to be posted.
      void postWhiteGloveTicketNote(job, call.user.id, note);
    }
    return { file: added };
  } catch (error) {
    await rm(target, { force: true });
    throw error;
  }
}

async function removeFile(call: CompanyCall) {
  // The company is part of the condition, so the id of another company's file deletes nothing and
  // is answered as not found.
  const { rows } = await database.query<{ stored_path: string }>(
    'DELETE FROM white_glove_files WHERE id = $1 AND company_id = $2 RETURNING stored_path',
    [pathId(call, 'File not found'), call.companyId],
  );
  if (!rows[0]) throw notFound('File not found');
  // The row is gone by now, so a failure here is only logged and the customer still gets a
  // success. The nightly job deletes what stays behind, because no row names it any more.
  await rm(await storedFile(rows[0].stored_path), { force: true }).catch((error) =>
    console.error('A file of a migration could not be deleted:', error),
  );
  return { success: true };
}

/** Files go with their company or their job, and access with its window, whether or not anybody asks for it again. */
export const migrationJob: Job = {
  name: 'What migrations leave behind',
  schedule: '40 3 * * *',
  async run() {
    const place = await folder();
    // Names are read before the folder is listed. A file that is added in between is missing from
    // this set, and only its young age keeps it from being deleted below.
    const { rows } = await database.query<{ stored_path: string }>('SELECT stored_path FROM white_glove_files');
    const known = new Set(rows.map((row) => row.stored_path));
    for (const name of await readdir(place).catch(() => [])) {
      // One that is just being stored has no row yet.
      const isOld = async () => Date.now() - (await stat(join(place, name))).mtimeMs > dayMs;
      // A file whose age can't be read counts as young and is left for the next run.
      if (!known.has(name) && (await isOld().catch(() => false))) await rm(join(place, name), { force: true });
    }
    // Revoking closes all open grants of a company, a live one included. That is why a company
    // with a lapsed grant is passed over while it also has a live one.
    const lapsed = await database.query<Pick<OperatorGrant, 'id'> & { company_id: number }>(
      `SELECT DISTINCT company_id FROM accountant_invitations invitation
       WHERE grant_kind = 'white-glove' AND status IN ('pending', 'accepted') AND access_expires_at <= now()
         AND NOT EXISTS (
           SELECT FROM accountant_invitations newer WHERE newer.company_id = invitation.company_id
             AND newer.grant_kind = 'white-glove' AND newer.status IN ('pending', 'accepted') AND newer.access_expires_at > now()
         )`,
    );
    // No user is behind these revocations, so the audit gets the id -1 as their actor.
    for (const { company_id: companyId } of lapsed.rows)
      await revokeWhiteGloveGrant(companyId, 'The access window has ended', { id: -1, ip: '' });
  },
};

const path = '/api/white-glove/job/files';

export const fileRoutes: Route[] = [
  {
    method: 'POST',
    path,
    access: 'upload',
    accepts: { field: 'file', most: 1 },
    fileLimit: largestFile,
    failure: 'Failed to upload that file',
    handle: addFile,
  },
  { method: 'DELETE', path: `${path}/:id`, failure: 'Failed to remove that file', handle: removeFile },
];
