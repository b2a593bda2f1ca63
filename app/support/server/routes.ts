// What the way to the maker's support answers.
import type { Route } from '../../frame/server/routes.ts';
import { discordRoutes } from './community/discord-routes.ts';
import { healthRoutes } from './health/health-routes.ts';
import { backOfficeRoutes } from './reports/back-office-routes.ts';
import { intakeRoutes } from './reports/intake-routes.ts';

/**
 * Each area keeps its own list, and a route of a new area is part of this one only when its list
 * is spread in here.
 */
export const routes: Route[] = [...intakeRoutes, ...backOfficeRoutes, ...discordRoutes, ...healthRoutes];
