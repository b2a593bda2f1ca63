/*
 * Gathers the routes for companies, groups, runs, transfers and reports into one list and hands
 * them out with the area's name and database schema as a single value.
 */
import type { Area } from '../../frame/server/area.ts';
import { companyRoutes } from './groups/company-routes.ts';
import { groupRoutes } from './groups/group-routes.ts';
import { reportRoutes } from './reports/report-routes.ts';
import { runRoutes } from './runs/run-routes.ts';
import { schema } from './schema.ts';
import { transferRoutes } from './transfers/transfer-routes.ts';

export const area: Area = {
  name: 'consolidation',
  schema,
  routes: [...companyRoutes, ...groupRoutes, ...runRoutes, ...transferRoutes, ...reportRoutes],
};
