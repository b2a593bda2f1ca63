/*
 * Gathers the database schema, the route lists of the home, setup and migration modules, and the
 * nightly clean-up job into one Area object. It handles no request itself: a handler is reachable
 * through this area only if its list is spread in here.
 */
import type { Area } from '../../frame/server/area.ts';
import { homeRoutes } from './home-routes.ts';
import { fileRoutes, migrationJob } from './migration/files.ts';
import { grantRoutes } from './migration/grants.ts';
import { jobRoutes } from './migration/job-routes.ts';
import { operatorRoutes } from './migration/operator-routes.ts';
import { threadRoutes } from './migration/thread.ts';
import { tieoutRoutes } from './migration/tieout.ts';
import { schema } from './schema.ts';
import { setupRoutes } from './setup/setup-routes.ts';
import { templateRoutes } from './setup/templates.ts';

export const area: Area = {
  name: 'onboarding',
  schema,
  routes: [
    ...homeRoutes,
    ...setupRoutes,
    ...templateRoutes,
    ...grantRoutes,
    ...jobRoutes,
    ...fileRoutes,
    ...threadRoutes,
    ...operatorRoutes,
    ...tieoutRoutes,
  ],
  jobs: [migrationJob],
};
