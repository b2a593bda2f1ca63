import type { Route } from '../../frame/server/routes.ts';
import { billRoutes } from './bills/bill-routes.ts';

export const routes: Route[] = [...billRoutes];
