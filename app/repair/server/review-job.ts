// Looks through all books once after each update, so that the page can tell of findings without a scan at every sign-in.
import { appVersion } from '../../frame/server/branding.ts';
import { database } from '../../frame/server/database.ts';
import type { Job } from '../../frame/server/jobs.ts';
import { scanBooks } from './review/scan.ts';

export const reviewJob: Job = {
  name: 'Review of all books after an update',
  schedule: '30 4 * * *',
  run: async () => {
    const { rows } = await database.query<{ id: number }>(
      `SELECT id FROM companies WHERE NOT EXISTS (
         SELECT FROM review_repair_notices WHERE company_id = companies.id AND program_version = $1
       ) ORDER BY id`,
      [appVersion],
    );
    for (const { id: companyId } of rows) {
      try {
        await scanBooks({ companyId, userId: null, actor: { id: 0, ip: '' } });
      } catch (error) {
        console.error(`The books of company ${companyId} could not be reviewed:`, (error as Error).message);
      }
    }
  },
};
