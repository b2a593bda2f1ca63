/*
 * Gathers what support adds to the server into one object for the frame: the schema, four groups
 * of routes in one list, the daily integrity job, and the preparation of the store under connect.
 */
import type { Area } from '../../frame/server/area.ts';
import { discordRoutes } from './community/discord-routes.ts';
import { integrityJob } from './health/data-integrity.ts';
import { healthRoutes } from './health/health-routes.ts';
import { backOfficeRoutes } from './reports/back-office-routes.ts';
import { intakeRoutes } from './reports/intake-routes.ts';
import { prepareSupportStore } from './reports/report-tables.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'support',
  schema,
  routes: [...intakeRoutes, ...backOfficeRoutes, ...discordRoutes, ...healthRoutes],
  jobs: [integrityJob],
  connect: prepareSupportStore,
};
