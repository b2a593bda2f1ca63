// What the administration of users, companies and the installation answers.
import type { Route } from '../../frame/server/routes.ts';
import { companyRoutes } from './company-routes.ts';
import { connectionProfileRoutes } from './connection-profile-routes.ts';
import { installationRoutes } from './installation-routes.ts';
import { mailSettingsRoutes } from './mail-settings-routes.ts';
import { memberRoutes } from './member-routes.ts';
import { signInRoutes } from './sign-in-routes.ts';
import { userRoutes } from './user-routes.ts';

/**
 * Spreading makes one flat array, in the order given here. A route added to one of these lists
 * becomes part of it by itself; a new list must be imported and spread in.
 */
export const routes: Route[] = [
  ...signInRoutes,
  ...companyRoutes,
  ...memberRoutes,
  ...mailSettingsRoutes,
  ...userRoutes,
  ...connectionProfileRoutes,
  ...installationRoutes,
];
