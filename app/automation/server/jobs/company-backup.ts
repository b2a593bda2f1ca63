// All data of the company as a file, beside those that its administrators export by hand.
import { basename, dirname, join } from 'node:path';
import { exportCompanyData } from '../../../backup/server/company/company-export.ts';
import { findCompanyFolder } from '../../../backup/server/company/company-folders.ts';
import type { JobResult } from '../../common/jobs.ts';
import { readCompany } from './job-company.ts';

/**
 * Failures are thrown, not answered: resultOf in run-jobs.ts turns them into a failed result.
 */
export async function executeCompanyBackupJob(companyId: number, userId: number | null): Promise<JobResult> {
  const folder = await findCompanyFolder(await readCompany(companyId));
  // The time is in UTC. 2027-01-20T10:05:09.123Z becomes 2027-01-20T10-05-09, since Windows allows
  // no colons in file names.
  const moment = new Date().toISOString().slice(0, 19).replaceAll(':', '-');
  const wanted = join(folder, `${basename(folder)}-backup-${moment}.json`);
  // The details take the path that the export reports, not the wanted one.
  const { file_path: path, tables_exported, records_exported } = await exportCompanyData(companyId, userId, wanted);
  return {
    success: true,
    message: `Company backup saved to ${dirname(folder)}`,
    details: { filename: basename(path), path, tables_exported, records_exported },
  };
}
