/*
 * Joins the schema, the jobs and the routes of the admin area into the one object it exports. The
 * route lists are spread into a single flat array, in which each keeps its own inner order.
 */
import type { Area } from '../../frame/server/area.ts';
import { companyRoutes } from './company-routes.ts';
import { connectionProfileRoutes } from './connection-profile-routes.ts';
import { installationRoutes } from './installation-routes.ts';
import { jobs } from './jobs.ts';
import { mailSettingsRoutes } from './mail-settings-routes.ts';
import { memberRoutes } from './member-routes.ts';
import { schema } from './schema.ts';
import { signInRoutes } from './sign-in-routes.ts';
import { userRoutes } from './user-routes.ts';

export const area: Area = {
  name: 'admin',
  schema,
  routes: [
    ...signInRoutes,
    ...companyRoutes,
    ...memberRoutes,
    ...mailSettingsRoutes,
    ...userRoutes,
    ...connectionProfileRoutes,
    ...installationRoutes,
  ],
  jobs,
};
