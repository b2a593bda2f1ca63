/*
 * Joins the routes for company files, file copies, full backups and network access with the schema
 * and two jobs into one area; the copies of `accounting.db` get a route but no job.
 */
import type { Area } from '../../frame/server/area.ts';
import { companyFileRoutes } from './company/company-file-routes.ts';
import { fileCopyRoutes } from './file-copies/file-copies.ts';
import { backupRoutes } from './full/backup-routes.ts';
import { replacedTablesJob } from './full/replaced-tables.ts';
import { backupJob } from './full/schedule.ts';
import { networkRoutes } from './network-access.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'backup',
  schema,
  routes: [...companyFileRoutes, ...fileCopyRoutes, ...backupRoutes, ...networkRoutes],
  jobs: [backupJob, replacedTablesJob],
};
