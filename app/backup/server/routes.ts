/*
 * Joins the routes for company files, file copies, full backups and network access into one list,
 * in that order.
 */
import type { Route } from '../../frame/server/routes.ts';
import { companyFileRoutes } from './company/company-file-routes.ts';
import { fileCopyRoutes } from './file-copies/file-copies.ts';
import { backupRoutes } from './full/backup-routes.ts';
import { networkRoutes } from './network-access.ts';

export const routes: Route[] = [...companyFileRoutes, ...fileCopyRoutes, ...backupRoutes, ...networkRoutes];
