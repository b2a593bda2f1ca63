// What the page asks of the tax center; each group has its own module.
import type { Route } from '../../frame/server/routes.ts';
import { contractorRoutes } from './contractors/contractor-routes.ts';
import { packageRoutes } from './package/package-routes.ts';
import { returnRoutes } from './returns/return-routes.ts';

export const routes: Route[] = [...returnRoutes, ...packageRoutes, ...contractorRoutes];
