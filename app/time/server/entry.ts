/*
 * Gathers the schema, routes, background job and contractor rules for time recording into one
 * `Area` object; a new route list takes effect in this area only once it is spread into `routes`.
 */
import type { Area } from '../../frame/server/area.ts';
import { billingDetailRoutes } from './billing-detail.ts';
import { clockRoutes } from './clock/clock-routes.ts';
import { cloudPunchJob } from './clock/cloud-punches.ts';
import { contractorRules } from './contractors.ts';
import { entryRoutes } from './entries/entry-routes.ts';
import { projectRoutes } from './projects/project-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'time',
  schema,
  routes: [...billingDetailRoutes, ...projectRoutes, ...entryRoutes, ...clockRoutes],
  jobs: [cloudPunchJob],
  callers: contractorRules,
};
